// The countries with the most regions.
#include "places.h"

static const RowFormat counted("string2 country; unsigned4 regions");
static const RowFormat ranked("string name; unsigned4 regions");

struct Names : KeyedJoin
{
    Names() : KeyedJoin(counted, "places::countries", countryByCode, ranked) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("alpha_2", counted.read(row).getText(0));
    }
};

QUIRN_HELPER(2, IndexTotals("places::regions", regionByCode, "country", counted))
QUIRN_HELPER(3, TopRows(counted, "-regions, country", 5))
QUIRN_HELPER(4, Names)
QUIRN_RESULT(5, 0, "Countries", ranked)
QUIRN_PROCESS("graph1")
