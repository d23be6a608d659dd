#include "table.h"

// Counts the matches of each row.
struct CountMatches : JoinRows
{
    static constexpr auto kind = VAKlookupdenormalizegroup;
    CountMatches() : JoinRows("key", total) {}
    size32_t transformGroup(ARowBuilder &out, const void *, const void *, unsigned count, const void **,
                            unsigned) override
    {
        return total.write(out).put(count).skip().skip().finish();
    }
};

struct Keys : Table
{
    uint64_t getRowCount() override { return 20000; }
};

QUIRN_QUERY { inputs(STEPS(Keys), STEPS(Table)) >> STEPS(CountMatches, COUNTED); };
