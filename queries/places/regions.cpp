// The regions with all the codes of a request, in its order: {"regions": {"codes": [{"code": "LU-CA"}, {"code":
// "AR-J"}]}}. With "type": "Province" beside the codes only provinces are found.
#include "places.h"

static const RowFormat wanted("string code");

struct Regions : KeyedJoin
{
    Regions() : KeyedJoin("places::regions", regionByCode, region) { fromRequest("type", type); }
    unsigned getJoinFlags() override { return JFleftouter; } // also codes that no region has
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("code", wanted.read(row).getText(0));
        if (!type.empty())
            conditions.equals("type", type);
    }
    std::string type;
};

QUIRN_QUERY { STEPS(RequestRows(wanted, "codes"), Regions, QueryResult("Regions")); };
