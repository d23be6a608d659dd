/*
 * Adds up the matches of the requested parts and sends the sum as one number. doProcess fetches
 * the limits first, lets checkKeyedLimit refuse the read early, and then counts part by part with
 * countKeys or countRows. Both add to the same count and check the limits as they go.
 */
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznplan/partialcounts.h"

namespace {

/// Counts rows. If the helper has no condition of its own, no row is read, because the index knows their number.
class CQuirnIndexCountActivity final : public CQuirnIndexActivity
{
public:
    using Helper = IHVundIndexCountArg;
    using CQuirnIndexActivity::CQuirnIndexActivity;

private:
    const char *kindName() const override { return "IndexCount"; }
    void doProcess(IMessagePacker &output) override
    {
        REQUIRE(!resent);
        keyedLimit = keyedLimitOf(countHelper);
        rowLimit = countHelper.getRowLimit();
        stopAfter = countHelper.getChooseNLimit();
        const bool hasOtherLimit = rowLimit != NoLimit64 || stopAfter != NoChooseLimit;
        // A large limit is checked in advance only if rows have to be read and no other limit
        // could end the read sooner. Without a filter, countKeys is cheap enough to find the
        // excess itself.
        if (!checkKeyedLimit(keyedLimit, countHelper.hasFilter() && !hasOtherLimit))
            return;
        forEachPart([this] { return count < stopAfter && (countHelper.hasFilter() ? countRows() : countKeys()); });
        if (isAborted())
            return;
        noteStats();
        if (count)
            writeCount(output, count, highestLimit(rowLimit, keyedLimit));
    }
    bool countKeys()
    {
        add(keys->countMatches());
        // Without a filter each key is a row, so the same number is checked against both limits.
        return isWithin(rowLimit, count, false) && isWithin(keyedLimit, count, true);
    }
    bool countRows()
    {
        while (count < stopAfter && nextMatch()) {
            if (!isWithin(keyedLimit, keyprocessed, true))
                return false;
            const uint64_t valid = countHelper.numValid(keys->queryRow());
            callback.finishedRow();
            // A key with no valid row is counted as skipped, once, while a valid one may add more
            // than 1 to the count.
            skipped += !valid;
            add(valid);
            if (!isWithin(rowLimit, count, false))
                return false;
        }
        return true;
    }
    // The cap comes before the row limit is checked: with 70 counted, 50 more and a stop at 80,
    // the count is 80, and a row limit of 100 is kept.
    void add(uint64_t more) { count = std::min(count + more, stopAfter); }
    bool isWithin(uint64_t limit, uint64_t number, bool isKeyed)
    {
        if (number <= limit)
            return true;
        failLimit(isKeyed);
        return false;
    }

    Helper &countHelper = static_cast<Helper &>(indexHelper);
    uint64_t keyedLimit = NoLimit64, rowLimit = NoLimit64, stopAfter = NoChooseLimit;
    uint64_t count = 0;
};

} // namespace

AgentActivityCreator *const createQuirnIndexCountActivityFactory =
    [](const ActivityNode &node) -> IAgentActivityFactory * {
    return new SimpleIndexFactory<CQuirnIndexCountActivity>(node, "INDEXCOUNT ");
};
