// The 20 newest books that have all words of `q`, and how many there are.
#include "catalogue.h"

static const RowFormat total("unsigned8 count"), found("bigunsigned4 id; string title; string author; unsigned2 year");

struct Count : CVundArgOf<IHVundAggregateArg>
{
    Count() : CVundArgOf(total) {}
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, total); }
    size32_t processNext(ARowBuilder &out, const void *) override { return add(out, 1); }
    size32_t mergeAggregate(ARowBuilder &out, const void *more) override
    {
        return add(out, total.read(more).getUInt(0));
    }
    size32_t add(ARowBuilder &out, uint64_t more)
    {
        return total.write(out).put(total.read(out.row()).getUInt(0) + more).finish();
    }
};
struct Books : KeyedJoin
{
    Books() : KeyedJoin(byWord, "library::by_id", byId, found) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", byWord.read(row).getUInt(1));
    }
};

FIND_ALL_WORDS
QUIRN_HELPER(8, Split(byWord, 2))
QUIRN_HELPER(9, Count)
QUIRN_RESULT(10, 0, "Total", total)
QUIRN_HELPER(11, Top(byWord, "-year, id", 20))
QUIRN_HELPER(12, Books)
QUIRN_RESULT(13, 1, "Books", found)
QUIRN_PROCESS("graph1")
