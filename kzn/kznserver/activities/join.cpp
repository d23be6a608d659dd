#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "platform/streams/inputreaders.h"
#include "platform/streams/limitedjoin.h"

// JOIN and DENORMALIZE: merge both inputs in the order of the key.
//
// `right` is a window on the right rows. It holds the rows of one key or, in a sliding join, the rows that may still be
// in the range of a left row. It moves on with each left row. When a row leaves the window, it has been compared with
// all left rows that it could match.

namespace {

class CQuirnServerJoinActivity : public LimitedJoinActivity<JoinInputs, IHVundJoinArg>
{
public:
    CQuirnServerJoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                             IProbeManager *probeManager, bool forceSpill)
        : LimitedJoinActivity(ctx, factory, probeManager), forceSpill(forceSpill)
    {
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            const void *row = nullptr;
            switch (state) {
            case JSleft:
                startLeft(sortedLeft->nextRow());
                state = JSright;
                break;
            case JSright:
                row = moveRight();
                if (!row) {
                    if (!left)
                        return nullptr;
                    row = startCompare();
                }
                break;
            case JScompare:
                row = nextMatched(right);
                if (!row) {
                    row = leftOnly();
                    state = JSleft;
                }
                break;
            }
            if (row)
                return returned(row);
        }
    }
    void reset() override
    {
        LimitedJoinActivity::reset();
        forgetRows();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        forgetRows();
        LimitedJoinActivity::doStart(parentExtractSize, parentExtract, paused);
        startLimitedJoin(input->queryOutputMeta(), input1->queryOutputMeta());
        betweenjoin = joinFlags & JFslidingmatch;
        REQUIRE(!(joinFlags & (JFfirst | JFfirstleft | JFfirstright)));
        REQUIRE(atmostLimit == UINT32_MAX || !(rightOuterJoin || betweenjoin));
        collate = betweenjoin ? helper.queryLowerCompare() : helper.queryLeftRightCompare();
        collateupper = betweenjoin ? helper.queryUpperCompare() : collate;
        rightCompare = helper.queryRightCompare();

        sortedLeft.take(helper.isLeftAlreadySorted()
                            ? createDegroupedInputReader(inputStream)
                            : createSortedInputReader(inputStream, createSort(helper.queryLeftCompare(), *input)));
        groupedSortedRight.take(
            helper.isRightAlreadySorted()
                ? createGroupedInputReader(inputStream1, rightCompare)
                : createSortedGroupedInputReader(inputStream1, rightCompare, createSort(rightCompare, *input1)));
        if (joinFlags & JFlimitedprefixjoin && atmostLimit != UINT32_MAX) {
            limitedhelper.take(createRHLimitedCompareHelper());
            limitedhelper->init(atmostLimit, groupedSortedRight.get(), collate, helper.queryPrefixCompare());
        }
    }

private:
    ISortAlgorithm *createSort(ICompare *compare, IFinalQuirnInput &sorted)
    {
        return createSortAlgorithm(getJoinSort(forceSpill, joinFlags), compare, ctx->queryRowManager(),
                                   sorted.queryOutputMeta(), queryCodeContext(), spillDirectory.text(), activityId);
    }
    void forgetRows()
    {
        state = JSleft;
        right.clear();
        pendingRight.clear();
        limitedhelper.clear(); // clear it first, because it reads the other two
        sortedLeft.clear();
        groupedSortedRight.clear();
    }

    // ---- The window ----

    /// Returns whether no later left row can match this right row.
    bool isPassed(const void *row) const { return !left || collateupper->docompare(left.get(), row) > 0; }

    /// Moves the window to the left row, or past the end of the right rows. If this makes a row for the output, it is
    /// returned. Null means that the window has arrived.
    const void *moveRight()
    {
        if (limitedhelper) {
            right.clear();
            if (left)
                readCandidates();
            return nullptr;
        }
        for (;;) {
            while (right.length() && isPassed(right.item(0)))
                if (const void *row = leaveRight())
                    return row;
            if (right.length() && !betweenjoin)
                return nullptr;
            if (!pendingRight)
                pendingRight.take(groupedSortedRight->nextRow());
            if (!pendingRight || (left && betweenjoin && collate->docompare(left.get(), pendingRight.get()) < 0))
                return nullptr;
            if (!rightOuterJoin && isPassed(pendingRight.get()))
                skipGroup();
            else
                readGroup();
        }
    }
    void readCandidates()
    {
        quirnmem::RowArray candidates;
        limitedhelper->readCandidates(candidates, left.get());
        while (candidates.length())
            right.append(candidates.takeFirst());
    }
    void skipGroup()
    {
        do
            pendingRight.take(groupedSortedRight->nextRow());
        while (pendingRight);
    }
    /// Reads the next group into the window. If the group exceeds the match limit, only the rows up to the first one
    /// beyond the limit are kept. In a sliding join, the limit is for the range of each left row, so the whole group is
    /// kept.
    void readGroup()
    {
        for (size_t count = 0; pendingRight; ++count) {
            if (count == abortLimit && !betweenjoin) {
                if (limitFail && rightOuterJoin)
                    failLimit();
                right.append(pendingRight.detach());
                skipGroup();
                return;
            }
            if (count == atmostLimit) {
                noteAtmost();
                right.clear();
                skipGroup();
                return;
            }
            right.append(pendingRight.detach());
            pendingRight.take(groupedSortedRight->nextRow());
        }
    }
    /// Removes the first rows from the window: the rows of one key, or a single row if each makes a row of its own.
    const void *leaveRight()
    {
        const bool isCut = !betweenjoin && right.length() > abortLimit;
        if (!rightOuterJoin || (isCut && left)) {
            right.removeFirst(firstGroup());
            return nullptr;
        }
        return rightOnly(right, form == JoinForm::rows ? 1 : firstGroup());
    }
    size_t firstGroup()
    {
        if (!betweenjoin)
            return right.length();
        size_t count = 1;
        while (count < right.length() && rightCompare->docompare(right.item(0), right.item(count)) == 0)
            ++count;
        return count;
    }

    // ---- The left row ----

    /// Returns the ONFAIL row if there are too many candidates.
    const void *startCompare()
    {
        const size_t count = countCandidates();
        if (count <= abortLimit) {
            right.startScan(count);
            state = JScompare;
            return nullptr;
        }
        right.markAll(count);
        state = JSleft;
        Owned<IException> failure(limitExceeded([this] { failLimit(); }));
        return failure ? joinException(left.get(), failure.get()) : nullptr;
    }
    size_t countCandidates()
    {
        auto isInReach = [this](const void *row) { return collate->docompare(left.get(), row) >= 0; };
        if (limitedhelper || !right.length())
            return right.length();
        if (!betweenjoin)
            return isInReach(right.item(0)) ? right.length() : 0;
        const void **first = right.begin();
        return size_t(std::partition_point(first, first + right.length(), isInReach) - first);
    }
    [[noreturn]] void failLimit() { LimitedJoinActivity::failLimit(left.get(), input->queryOutputMeta(), 0); }

    enum
    {
        JSleft,   // the next left row has to be read
        JSright,  // the window is moving to the left row
        JScompare // the candidates for the left row are being compared
    } state = JSleft;
    bool betweenjoin = false;
    const bool forceSpill;
    // These compare the left row with a right row. If the right row is before the range, collateupper > 0. If it is
    // after the range, collate < 0.
    ICompare *collate = nullptr, *collateupper = nullptr;
    ICompare *rightCompare = nullptr;
    RightRows right;
    quirnmem::OwnedRow pendingRight; // the first row of the next group
    Owned<IRowStream> sortedLeft;    // without groups
    Owned<IRowStream> groupedSortedRight;
    Owned<IRHLimitedCompareHelper> limitedhelper;
};

class CQuirnServerMergeJoinFactory : public CQuirnServerJoinActivityFactory
{
public:
    using CQuirnServerJoinActivityFactory::CQuirnServerJoinActivityFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerJoinActivity(ctx, this, probeManager, forceSpill);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerJoinActivityFactory = createFactory<CQuirnServerMergeJoinFactory>;
