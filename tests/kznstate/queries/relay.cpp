// A library that passes on what another one gives back.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(number) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return number; }
};

QUIRN_HELPER(2, GraphInput(number, 0))
QUIRN_HELPER(3, Call)
QUIRN_HELPER(4, GraphOutput(number, 1))
QUIRN_PROCESS("graph1")
