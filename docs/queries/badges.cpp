#include <querylib.h>

static const RowFormat word("string text");

struct Titlecase : CVundArgOf<IHVundLibraryCallArg>
{
    Titlecase() : CVundArgOf(word) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return word; }
};

QUIRN_QUERY { STEPS(RequestRows(word, "names"), Titlecase).calls("titlecase", "1") >> STEPS(QueryResult("Badges")); };
