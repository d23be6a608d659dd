// Five outputs write one result at once, each `rows` rows of its letter. The first attempt breaks off in an action.
#include "letters.h"

struct Both : CVundArgOf<IHVundSequentialArg>
{
    unsigned numBranches() override { return 2; }
};

struct Break : CVundArgOf<IHVundActionArg>
{
    void action() override { throwError(MSGAUD_user, 77, "broken off"); }
};

struct Attempts : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        ICodeContext &values = *ctx->queryCodeContext();
        if (wfid == 2) {
            values.executeGraph("mend", false, 0, nullptr);
            isMended = true;
            return;
        }
        values.setResultInt("attempt", 1, isMended ? 2 : 1, 4);
        values.executeGraph("write", false, 0, nullptr);
        if (!isMended)
            values.executeGraph("break", false, 0, nullptr);
    }

private:
    bool isMended = false;
};

QUIRN_HELPER(1, Letters('a'))
QUIRN_HELPER(2, Extension)
QUIRN_HELPER(3, Letters('b'))
QUIRN_HELPER(4, Extension)
QUIRN_HELPER(5, Letters('c'))
QUIRN_HELPER(6, Extension)
QUIRN_HELPER(7, CVundArgOf<IHVundArg>)
QUIRN_HELPER(8, Letters('d'))
QUIRN_HELPER(9, Extension)
QUIRN_HELPER(10, Both)
QUIRN_HELPER(11, Letters('e'))
QUIRN_HELPER(12, Extension)
QUIRN_HELPER(21, Break)
QUIRN_HELPER(22, Both)
QUIRN_HELPER(31, Letters('f'))
QUIRN_RESULT(32, ResultSequenceInternal, "mended", letter)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Attempts; }
