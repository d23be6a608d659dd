// A query of 100 activities that do as little as they can: an empty table and 99 that pass on its first row.
#include <querylib.h>

static const RowFormat row("unsigned4 id");

struct Rows : CVundArgOf<IHVundInlineTableArg>
{
    Rows() : CVundArgOf(row) {}
    uint64_t getRowCount() override { return 0; }
    // Not reached for any row, as the table says that it has none. The 99 activities behind it
    // therefore only pass on the end of the data.
    size32_t buildRow(ARowBuilder &, uint64_t) override { return 0; }
};
struct First : CVundArgOf<IHVundFirstNArg>
{
    First() : CVundArgOf(row) {}
    uint64_t getLimit() override { return 1; }
};

#define FIRST(id) QUIRN_HELPER(id, First)
// Pastes a digit behind `tens`, so 1 gives the ids 11 to 19 and 10 gives 101 to 109.
#define NINE_FIRST(tens)                                                                                               \
    FIRST(tens##1)                                                                                                     \
    FIRST(tens##2)                                                                                                     \
    FIRST(tens##3)                                                                                                     \
    FIRST(tens##4)                                                                                                     \
    FIRST(tens##5)                                                                                                     \
    FIRST(tens##6)                                                                                                     \
    FIRST(tens##7)                                                                                                     \
    FIRST(tens##8)                                                                                                     \
    FIRST(tens##9)
#define TEN_FIRST(tens) FIRST(tens##0) NINE_FIRST(tens)

// Rows takes the id 10, so the first group leaves out its zero and has nine. The ids 11 to 19 and
// 20 to 109 are 9 + 90 = 99 activities, 100 with the table. A change here has to keep the ids
// distinct.
QUIRN_HELPER(10, Rows)
NINE_FIRST(1)
TEN_FIRST(2)
TEN_FIRST(3)
TEN_FIRST(4)
TEN_FIRST(5)
TEN_FIRST(6)
TEN_FIRST(7)
TEN_FIRST(8)
TEN_FIRST(9)
TEN_FIRST(10)
QUIRN_PROCESS("graph1")
