// The row with the number `n`, as an index and the file behind it have it.
#include "editions.h"

struct Wanted : CTakesValues<IHVundInlineTableArg>
{
    Wanted() : CTakesValues(issue) { fromRequest("n", n); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return issue.write(out).put(n).put(0).finish(); }
    int64_t n = 0;
};

struct Found : KeyedJoin
{
    Found() : KeyedJoin(issue, "editions::by_number", byNumber, "editions::all", issue, issue) {}
    void choose(Conditions &conditions, const void *row) override { conditions.equals("n", issue.read(row).getInt(0)); }
};

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_RESULT(4, 0, "Found", issue)
QUIRN_PROCESS("graph1")
