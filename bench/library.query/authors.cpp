// The first ten authors whose names begin with `name`, with their number of books.
#include "catalogue.h"

struct Authors : IndexRead
{
    Authors() : IndexRead("library::by_author", byAuthor, byAuthor) { fromRequest("name", name); }
    void choose(Conditions &conditions) override { conditions.beginsWith("author", name); }
    uint64_t getChooseNLimit() override { return 10; }
    std::string name;
};

QUIRN_HELPER(2, Authors)
QUIRN_RESULT(3, 0, "Authors", byAuthor)
QUIRN_PROCESS("graph1")
