#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "platform/streams/inputreaders.h"
#include "platform/streams/limitedjoin.h"

// JOIN and DENORMALIZE: both sides in key order, merged.
//
// `right` is a window on the right rows: those of one key, or in a sliding join those that may still be in the range of
// a left row. It moves on with each left row. Rows that leave it have met all the left rows that they could match.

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
        limitedhelper.clear(); // reads the others
        sortedLeft.clear();
        groupedSortedRight.clear();
    }

    // ---- The window ----

    /// No later left row can match this right row.
    bool isPassed(const void *row) const { return !left || collateupper->docompare(left.get(), row) > 0; }

    /// Moves the window to the left row, or past the end. Returns a row that this makes; null when it has arrived.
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
    /// A group beyond the match limit is cut behind the row that breaks it, except in a sliding join, where the limit
    /// holds for the range of each left row.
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
    /// The first rows leave the window: those of one key, or one row where each makes a row of its own.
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

    /// Returns the ONFAIL row when there are too many candidates.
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
        JSleft,   // the next left row is to be read
        JSright,  // the window is moving to it
        JScompare // its candidates are being compared
    } state = JSleft;
    bool betweenjoin = false;
    const bool forceSpill;
    // Left against right row. Before the reach of the left row: collateupper > 0; beyond it: collate < 0.
    ICompare *collate = nullptr, *collateupper = nullptr;
    ICompare *rightCompare = nullptr;
    RightRows right;
    quirnmem::OwnedRow pendingRight; // the first row of the next group
    Owned<IRowStream> sortedLeft;    // ungrouped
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

IQuirnServerActivityFactory *createQuirnServerJoinActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerMergeJoinFactory(node);
}
