// Finds countries even if their name has a typing mistake: ?name=Germnay
#include "similar.h"

struct Similar : IndexRead
{
    Similar() : IndexRead("similar::by_form", byForm, country) { fromRequest("name", name); }
    void choose(Conditions &conditions) override
    {
        std::string list;
        for (const std::string &form : formsOf(name))
            list += form + ",";
        conditions.anyOf("form", list);
    }
    std::string name;
};

QUIRN_QUERY { STEPS(Similar, BestOf("alpha_2", "name"), Sort("name"), QueryResult("Countries")); };
