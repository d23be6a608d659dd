// Finds the row with the request's `id` in an index; or those with its `name`, by reading all of it.
#include <querylib.h>

static const RowFormat indexed("bigunsigned4 id; payload: string name; bigunsigned8 place @fileposition");
static const RowFormat found("unsigned4 id; string name");

struct Lookup : IndexRead
{
    Lookup() : IndexRead("bench::rows", indexed, found)
    {
        fromRequest("id", id);
        fromRequest("name", name);
    }
    void choose(Conditions &conditions) override
    {
        if (name.empty())
            conditions.equals("id", id);
        else
            conditions.equals("name", name);
    }
    int64_t id = 0;
    std::string name;
};

QUIRN_HELPER(2, Lookup)
QUIRN_RESULT(3, 0, "Row", found)
QUIRN_PROCESS("graph1")
