// Finds the rows whose ids the request has as `wanted`.
#include <querylib.h>

static const RowFormat wanted("unsigned4 id");
static const RowFormat indexed("bigunsigned4 id; payload: string name; bigunsigned8 place @fileposition");
static const RowFormat found("unsigned4 id; string name");

struct Names : KeyedJoin
{
    Names() : KeyedJoin(wanted, "bench::rows", indexed, found) {}
    void choose(Conditions &conditions, const void *row) override
    {
        // `row` has the layout of `wanted`, whose field 0 is the id, so a change of that format
        // has to be followed here. The condition keeps the indexed rows with an equal id.
        conditions.equals("id", wanted.read(row).getUInt(0));
    }
};

QUIRN_HELPER(2, RequestRows(wanted, "wanted"))
QUIRN_HELPER(3, Names)
QUIRN_RESULT(4, 0, "Found", found)
QUIRN_PROCESS("graph1")
