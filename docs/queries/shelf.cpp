#include <querylib.h>

static const RowFormat article("string name; unsigned4 cents");

struct ByChoice : CTakesValues<IHVundSortArg>
{
    ByChoice() : CTakesValues(article) { fromRequest("by", by); }
    ICompare *queryRowCompare() override { return (by == "price" ? byPrice : byName).queryRowCompare(); }
    std::string by;
    Sort byPrice{article, "cents, name"}, byName{article, "name"};
};

QUIRN_QUERY { STEPS(RequestRows(article, "articles"), ByChoice, Page(10), QueryResult("Articles")); };
