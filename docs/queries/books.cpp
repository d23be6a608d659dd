// Returns the books whose author begins with the parameter `author`.
#include "books.h"

struct ByAuthor : IndexRead
{
    ByAuthor() : IndexRead("books::by_author", byAuthor, book) { fromRequest("author", author); }
    bool canMatchAny() override { return !author.empty(); } // otherwise all books would be found
    void choose(Conditions &conditions) override { conditions.beginsWith("author", author); }
    std::string author;
};

QUIRN_QUERY { STEPS(ByAuthor, QueryResult("Books")); };
