// Reads a file of one data program, and calls a library that reads one of another.
#include "chain.h"

static const RowFormat issue("unsigned4 n; unsigned4 edition");

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(issue) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return issue; }
};

QUIRN_HELPER(2, IndexRead("chain::by_id", byId, line))
QUIRN_RESULT(3, 0, "Lines", line)
QUIRN_HELPER(4, Call)
QUIRN_RESULT(5, 1, "Issues", issue)
QUIRN_PROCESS("graph1")
