#include <querylib.h>

static const RowFormat article("string name; unsigned4 cents");

struct ByChoice : CTakesValues<IHVundSortArg>
{
    ByChoice() : CTakesValues(article) { fromRequest("by", by); }
    ICompare *queryRowCompare() override { return (by == "price" ? byPrice : byName).queryRowCompare(); }
    std::string by;
    Sort byPrice{article, "cents, name"}, byName{article, "name"};
};

QUIRN_HELPER(2, RequestRows(article, "articles"))
QUIRN_HELPER(3, ByChoice)
QUIRN_HELPER(4, Page(article, 10))
QUIRN_RESULT(5, 0, "Articles", article)
QUIRN_PROCESS("graph1")
