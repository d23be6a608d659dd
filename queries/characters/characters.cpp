// The characters whose names begin with `name`, or the one with the hexadecimal `code`.
#include "characters.h"

struct ByName : IndexRead
{
    ByName() : IndexRead("characters::by_name", byName, character) { fromRequest("name", name); }
    bool canMatchAny() override { return !name.empty(); }
    void choose(Conditions &conditions) override { conditions.beginsWith("name", name); }
    std::string name;
};

struct ByCode : IndexRead
{
    ByCode() : IndexRead("characters::by_code", byCode, character) { fromRequest("code", code); }
    bool canMatchAny() override { return !code.empty(); }
    void choose(Conditions &conditions) override { conditions.equals("code", code); }
    std::string code;
};

QUIRN_QUERY { inputs(STEPS(ByName), STEPS(ByCode)) >> STEPS(Concatenate, QueryResult("Characters")); };
