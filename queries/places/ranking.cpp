// The countries with the most regions.
#include "places.h"

static const RowFormat counted("string2 country; unsigned4 regions");
static const RowFormat ranked("string name; unsigned4 regions");

struct Names : KeyedJoin
{
    Names() : KeyedJoin("places::countries", countryByCode, ranked) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("alpha_2", counted.read(row).getText(0));
    }
};

QUIRN_QUERY
{
    STEPS(IndexTotals("places::regions", regionByCode, "country", counted, "regions = rows"),
          TopRows("-regions, country", 5), Names, QueryResult("Countries"));
};
