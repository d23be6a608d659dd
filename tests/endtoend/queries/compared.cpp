// The row with the number `n` three times: as this query finds it, and a moment later, as a library and an index that
// is only named by the run do.
#include "editions.h"

#include <unistd.h>

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(issue) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return issue; }
};

struct ReadByName : IndexRead
{
    ReadByName() : IndexRead("", byNumber, issue) { fromRequest("n", n); }
    void choose(Conditions &conditions) override { conditions.equals("n", n); }
    unsigned getFlags() override { return IndexRead::getFlags() | VIRdynamicfilename; }
    char *getFileName() override { return rtlCopyText("editions::by_number"); }
    int64_t n = 0;
};

struct OneAfterAnother : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned) override
    {
        ctx->queryCodeContext()->executeGraph("own", false, 0, nullptr);
        usleep(20000);
        ctx->queryCodeContext()->executeGraph("library", false, 0, nullptr);
        ctx->queryCodeContext()->executeGraph("named", false, 0, nullptr);
    }
};

QUIRN_HELPER(2, Wanted)
QUIRN_HELPER(3, Found)
QUIRN_RESULT(4, 0, "Own", issue)
QUIRN_HELPER(6, Call)
QUIRN_RESULT(7, 1, "ByLibrary", issue)
QUIRN_HELPER(9, ReadByName)
QUIRN_RESULT(10, 2, "ByName", issue)
QUIRN_EXPORT IOxtProcess *createProcess() { return new OneAfterAnother; }
