// A query that docs/queries.md shows: the example `books` with the number of all books.
#include "docs/queries/books.h"

static const RowFormat total("unsigned4 rows");

struct ByAuthor : IndexRead
{
    ByAuthor() : IndexRead("books::by_author", byAuthor, book) {}
};

QUIRN_QUERY
{
    const auto found = STEPS(ByAuthor, Split);
    found >> STEPS(Totals(total), QueryResult("Total"));
    found >> STEPS(Sort("-year, title"), Page(10), QueryResult("Books"));
};
