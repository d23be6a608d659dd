// The first ten authors whose names begin with `name`, with their number of books.
#include "catalogue.h"

static const RowFormat found("string author; unsigned4 books");

struct Authors : IndexRead
{
    Authors() : IndexRead("library::by_author", byAuthor, found) { fromRequest("name", name); }
    void choose(Conditions &conditions) override { conditions.beginsWith("author", name); }
    uint64_t getChooseNLimit() override { return 10; }
    std::string name;
};

QUIRN_HELPER(2, Authors)
QUIRN_RESULT(3, 0, "Authors", found)
QUIRN_PROCESS("graph1")
