// The row with the number `n` twice: as this query finds it, and a moment later, as a library does.
#include "editions.h"

#include <unistd.h>

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(issue) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return issue; }
};

struct OneAfterAnother : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned) override
    {
        ctx->queryCodeContext()->executeGraph("own", false, 0, nullptr);
        usleep(20000);
        ctx->queryCodeContext()->executeGraph("library", false, 0, nullptr);
    }
};

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_RESULT(4, 0, "Own", issue)
QUIRN_HELPER(6, Call)
QUIRN_RESULT(7, 1, "ByLibrary", issue)
QUIRN_EXPORT IOxtProcess *createProcess() { return new OneAfterAnother; }
