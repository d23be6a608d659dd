#include <querylib.h>

static const RowFormat word("string text");

struct Titlecase : CVundArgOf<IHVundLibraryCallArg>
{
    Titlecase() : CVundArgOf(word) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return word; }
};

QUIRN_HELPER(2, RequestRows(word, "names"))
QUIRN_HELPER(3, Titlecase)
QUIRN_RESULT(4, 0, "Badges", word)
QUIRN_PROCESS("graph1")
