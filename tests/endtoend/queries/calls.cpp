// Calls one library four times, in two pairs at once, each time with `rows` rows of a letter.
#include "letters.h"

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(letter) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return letter; }
};

struct One : CVundArgOf<IHVundSequentialArg>
{
    unsigned numBranches() override { return 1; }
};

struct Calls : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        ctx->queryCodeContext()->executeGraph(wfid == 2 ? "branches" : "actions", false, 0, nullptr);
    }
};

QUIRN_HELPER(1, Letters('a'))
QUIRN_HELPER(2, Call)
QUIRN_HELPER(3, Extension)
QUIRN_HELPER(4, Letters('b'))
QUIRN_HELPER(5, Call)
QUIRN_HELPER(6, Extension)
QUIRN_HELPER(11, Letters('c'))
QUIRN_HELPER(12, Call)
QUIRN_HELPER(13, Extension)
QUIRN_HELPER(14, Letters('d'))
QUIRN_HELPER(15, Call)
QUIRN_HELPER(16, Extension)
QUIRN_HELPER(17, CVundArgOf<IHVundArg>)
QUIRN_HELPER(18, One)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Calls; }
