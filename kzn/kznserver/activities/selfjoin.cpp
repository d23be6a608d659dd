/*
 * Reads the input one key group at a time, sorting it first if needed, and lets the rows of the
 * group act as left rows in turn while the same group serves as the right side. nextRow() is a
 * state machine over `left`, `isTooLarge`, `leftIndex` and `eof`: each pass either continues the
 * current left row, starts another, or fetches the next group. With a limited prefix join, a dual
 * cache supplies left rows and candidates separately, and `group` is refilled for each left row.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "platform/streams/inputreaders.h"
#include "platform/streams/limitedjoin.h"

// SELF JOIN: joins each row of the input with all rows that have the same key, including itself.

namespace {

class CQuirnServerSelfJoinActivity : public LimitedJoinActivity<CQuirnServerActivity, IHVundJoinArg>
{
public:
    CQuirnServerSelfJoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager, bool forceSpill)
        : LimitedJoinActivity(ctx, factory, probeManager), forceSpill(forceSpill)
    {
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            const void *row = nullptr;
            // A left row in progress comes first, because its scan of `group` must end before
            // another row or group replaces it.
            if (left) {
                row = nextOfLeft(group);
            } else if (limitedhelper)
                row = startLimited();
            else if (isTooLarge)
                row = nextUnjoined();
            else if (leftIndex < group.length()) {
                // `group` keeps its own reference, since the row is still needed as a right row,
                // and startLeft() is given another one.
                quirnmem::linkRow(group.item(leftIndex));
                startLeft(group.item(leftIndex++));
                group.startScan(group.length());
            } else if (rightOuterJoin && group.length()) {
                row = rightOnly(group, 1);
                leftIndex = group.length();
            } else
                fillGroup();
            if (row)
                return returned(row);
        }
        return nullptr;
    }
    void reset() override
    {
        LimitedJoinActivity::reset();
        forgetRows();
    }

protected:
    // Clears what an earlier run left before the new readers are made. A non-null `limitedhelper`
    // is what switches nextRow() to the limited join, so it is created only for that case.
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        forgetRows();
        LimitedJoinActivity::doStart(parentExtractSize, parentExtract, paused);
        IOutputMetaData *inputMeta = input->queryOutputMeta();
        startLimitedJoin(inputMeta, inputMeta);
        REQUIRE(!(joinFlags & (JFfirst | JFfirstleft | JFfirstright)));
        if (joinFlags & JFslidingmatch)
            throwError(errorKeepRight, "Internal Error: Sliding self join not supported");
        const bool hasAtmost = atmostLimit != UINT32_MAX;
        REQUIRE(!(hasAtmost && rightOuterJoin));

        ICompare *compare = helper.queryLeftCompare();
        // The reader returns null after each run of equal keys, which fillGroup() relies on.
        // Sorted input skips the sort.
        groupedInput.take(helper.isLeftAlreadySorted()
                              ? createGroupedInputReader(inputStream, compare)
                              : createSortedGroupedInputReader(inputStream, compare,
                                                               createSortAlgorithm(getJoinSort(forceSpill, joinFlags),
                                                                                   compare, ctx->queryRowManager(),
                                                                                   inputMeta, queryCodeContext(),
                                                                                   spillDirectory.text(), activityId)));
        if (joinFlags & JFlimitedprefixjoin && hasAtmost) {
            dualcache.take(new CRHDualCache);
            dualcache->init(groupedInput.get());
            limitedhelper.take(createRHLimitedCompareHelper());
            limitedhelper->init(atmostLimit, dualcache->queryOut2(), helper.queryLeftRightCompare(),
                                helper.queryPrefixCompare());
        }
    }

private:
    void forgetRows()
    {
        eof = false;
        forgetGroup();
        limitedhelper.clear(); // clear it first, because it reads the other two
        dualcache.clear();
        groupedInput.clear();
    }
    void forgetGroup()
    {
        group.clear();
        leftIndex = 0;
        isTooLarge = false;
        failingLimit.clear();
    }
    [[noreturn]] void failLimit(const void *row)
    {
        LimitedJoinActivity::failLimit(row, input->queryOutputMeta(), XWFtrim | XWFopt, "self-join");
    }

    /// Reads the next group, or sets `eof`. If the group has too many rows, only the first ones are read, or the whole
    /// group is dropped.
    void fillGroup()
    {
        forgetGroup();
        // The smaller limit decides. With a limit of 3 and a group of 5 rows, the fourth row sets
        // `isTooLarge` and the loop stops; nextUnjoined() then returns the four stored rows and
        // reads the fifth from the input.
        const size_t most = std::min(abortLimit, atmostLimit);
        while (const void *row = groupedInput->nextRow()) {
            group.append(row);
            if (group.length() <= most)
                continue;
            isTooLarge = true;
            if (!keepsUnjoined(row)) {
                // Reads up to the null that ends the group, so that the next call starts with a
                // new key and not with leftovers of this one.
                while (quirnmem::OwnedRow(groupedInput->nextRow()))
                    ;
                forgetGroup();
                return;
            }
            break;
        }
        // A group has at least one row, so a null straight away means the end of the input. A
        // dropped group returns earlier and leaves `eof` false, which makes nextRow() try the next
        // one.
        eof = !group.length();
    }
    /// Returns whether the rows of a group that is too large are returned without a join, one by one.
    bool keepsUnjoined(const void *breakingRow)
    {
        // A smaller atmost limit is no failure: the rows come back unmatched in a left outer join
        // and are dropped otherwise. If both limits are equal, the abort limit applies.
        if (atmostLimit < abortLimit) {
            noteAtmost();
            return leftOuterJoin;
        }
        failingLimit.take(limitExceeded([&] { failLimit(breakingRow); }));
        return bool(failingLimit);
    }
    const void *nextUnjoined()
    {
        const void *next = groupedInputRow();
        if (!next) {
            forgetGroup();
            return nullptr;
        }
        startLeft(next);
        // The row carries the failure if there is one, otherwise it is a plain left-only row. A
        // null result just makes nextRow() go on.
        quirnmem::OwnedRow row(failingLimit ? joinException(left.get(), failingLimit.get()) : leftOnly());
        // Without this, nextRow() would take the row for a left row in progress and join it with
        // the group.
        left.clear();
        return row.detach();
    }
    const void *groupedInputRow()
    {
        // Stored rows go out first, then the unread rest of the group. The null from the reader
        // ends the group.
        if (leftIndex == group.length())
            return groupedInput->nextRow();
        quirnmem::linkRow(group.item(leftIndex));
        return group.item(leftIndex++);
    }

    /// Starts the next left row, which has its own candidates. Returns the ONFAIL row if there are too many.
    const void *startLimited()
    {
        const void *next = dualcache->queryOut1()->nextRow();
        // A null may only separate groups, so it is read once more. If that is null too, `left`
        // stays empty and the join ends.
        if (!next)
            next = dualcache->queryOut1()->nextRow();
        startLeft(next);
        group.clear();
        eof = !left;
        if (eof)
            return nullptr;
        quirnmem::RowArray candidates;
        limitedhelper->readCandidates(candidates, left.get());
        while (candidates.length())
            group.append(candidates.takeFirst());
        group.startScan(group.length());
        if (group.length() <= abortLimit)
            return nullptr;
        // The failure is made while `left` still holds the row that it reports.
        Owned<IException> failure(limitExceeded([this] { failLimit(left.get()); }));
        // Moving the row out empties `left`, so nextRow() continues with the next left row instead
        // of joining this one. `failed` keeps the row alive for joinException().
        const LeftRow failed(std::move(left));
        return failure ? joinException(failed.get(), failure.get()) : nullptr;
    }

    const bool forceSpill;
    bool eof = false;
    bool isTooLarge = false;        // the rest of the group is still in the input
    RightRows group;                // in a limited join, the candidates for the left row
    size_t leftIndex = 0;           // number of rows in the group that were left rows already
    Owned<IException> failingLimit; // failure for ONFAIL, for the current group
    Owned<IRowStream> groupedInput;
    Owned<CRHDualCache> dualcache; // provides the left rows and the candidates
    Owned<IRHLimitedCompareHelper> limitedhelper;
};

class CQuirnServerSelfJoinActivityFactory : public CQuirnServerActivityFactory
{
public:
    // Spilling is fixed once for all activities of this factory, by the query's option or by a
    // hint on the node.
    explicit CQuirnServerSelfJoinActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node, joinStatistics),
          forceSpill(node.queryFactory.queryOptions().allSortsMaySpill ||
                     node.tree.readBool("hint[@name='spill']/@value"))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerSelfJoinActivity(ctx, this, probeManager, forceSpill);
    }

private:
    const bool forceSpill;
};

} // namespace

ServerActivityCreator *const createQuirnServerSelfJoinActivityFactory =
    createFactory<CQuirnServerSelfJoinActivityFactory>;
