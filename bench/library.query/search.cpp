// The 20 newest books that have all words of `q`, and how many there are.
#include "catalogue.h"

static const RowFormat total("unsigned8 count"), hit("string16 word; bigunsigned4 id; unsigned2 year"),
    found("bigunsigned4 id; string title; string author; unsigned2 year");

struct Books : KeyedJoin
{
    Books() : KeyedJoin(hit, "library::by_id", byId, found) {}
    void choose(Conditions &conditions, const void *row) override { conditions.equals("id", hit.read(row).getUInt(1)); }
};

FIND_ALL_WORDS(hit)
QUIRN_HELPER(8, Split(hit, 2))
QUIRN_HELPER(9, Totals(hit, total))
QUIRN_RESULT(10, 0, "Total", total)
QUIRN_HELPER(11, TopRows(hit, "-year, id", 20))
QUIRN_HELPER(12, Books)
QUIRN_RESULT(13, 1, "Books", found)
QUIRN_PROCESS("graph1")
