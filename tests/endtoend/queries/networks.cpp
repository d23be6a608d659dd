// The query that docs/recipes.md shows under "Find the range that holds a value".
#include <querylib.h>

static const RowFormat network("unsigned4 first; unsigned4 last; string owner");
static const RowFormat byLast("bigunsigned4 last; payload: unsigned4 first; string owner");

struct EndsAfter : IndexRead
{
    EndsAfter() : IndexRead("networks::by_last", byLast, network) { fromRequest("address", address); }
    void choose(Conditions &conditions) override { conditions.between("last", address, UINT32_MAX); }
    uint64_t getChooseNLimit() override { return 1; }
    int64_t address = 0;
};

struct BeginsBefore : CTakesValues<IHVundFilterArg>
{
    BeginsBefore() : CTakesValues(network) { fromRequest("address", address); }
    bool accepts(const void *row) override { return network.read(row).getInt(0) <= address; }
    int64_t address = 0;
};

QUIRN_QUERY { STEPS(EndsAfter, BeginsBefore, QueryResult("Networks")); };
