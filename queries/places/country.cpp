// The country with the `code`, and its regions: ?code=LU
#include "places.h"

static const RowFormat part("string code; string name; string type");
static const RowFormat whole("string alpha_2; string name; dataset{string code; string name; string type} regions");

struct Country : IndexRead
{
    Country() : IndexRead("places::countries", countryByCode, country) { fromRequest("code", code); }
    void choose(Conditions &conditions) override { conditions.equals("alpha_2", code); }
    std::string code;
};

struct Regions : IndexRead // of the row that the child query runs for
{
    Regions() : IndexRead("places::regions", regionByCode, part) {}
    void choose(Conditions &conditions) override
    {
        conditions.beginsWith("code", std::string(country.read(parentExtract).getText(0)) + "-");
    }
};

QUIRN_QUERY
{
    const auto found = STEPS(Country, WithChildren(whole));
    found.runs([&] { STEPS(Regions, GraphOutput(0)); });
    found >> STEPS(QueryResult("Country"));
};
