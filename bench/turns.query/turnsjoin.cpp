#include "table.h"

// With `most`, rows with more matches have none. With `first`, only the first match counts.
struct Join : JoinRows
{
    Join() : JoinRows("key", row)
    {
        fromRequest("most", most);
        fromRequest("first", first);
    }
    unsigned getJoinFlags() override { return JoinRows::getJoinFlags() & ~(first ? unsigned(JFmanylookup) : 0); }
    unsigned getAtMostLimit() override { return unsigned(most); }
    uint64_t most = 0;
    bool first = false;
};

struct Keys : Table
{
    uint64_t getRowCount() override { return 20000; }
};

QUIRN_QUERY { inputs(STEPS(Keys), STEPS(Table)) >> STEPS(Join, COUNTED); };
