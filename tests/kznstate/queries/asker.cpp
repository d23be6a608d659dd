// Calls a library.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Nothing : CVundArgOf<IHVundInlineTableArg>
{
    Nothing() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 0; }
};

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(number) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return number; }
};

QUIRN_HELPER(2, Nothing)
QUIRN_HELPER(3, Call)
QUIRN_RESULT(4, 0, "Numbers", number)
QUIRN_PROCESS("graph1")
