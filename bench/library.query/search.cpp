// The 20 newest books that have all words of `q`, and how many there are.
#include "catalogue.h"

static const RowFormat hit("string16 word; bigint2 newest; bigunsigned4 id"), total("unsigned8 count"),
    found("bigunsigned4 id; string title; string author; unsigned2 year");

struct Books : KeyedJoin
{
    Books() : KeyedJoin(hit, "library::by_id", byId, found) {}
    void choose(Conditions &conditions, const void *row) override { conditions.equals("id", hit.read(row).getUInt(2)); }
};

FIND_ALL_WORDS(hit)
QUIRN_HELPER(8, Split(hit, 2))
QUIRN_HELPER(9, FirstRows(hit, 20))
QUIRN_HELPER(10, Books)
QUIRN_RESULT(11, 1, "Books", found)
QUIRN_HELPER(12, Totals(hit, total, "count = rows")) // behind the books: the rest of the hits is for it alone
QUIRN_RESULT(13, 0, "Total", total)
QUIRN_PROCESS("graph1")
