// Calls a library that has a shared value of the same name.
#include <querylib.h>

static const RowFormat row("unsigned4 rate");
constexpr unsigned shared = unsigned(ResultSequenceOnce);

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(row) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return row; }
};

struct Steps : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned item) override
    {
        ICodeContext &values = *ctx->queryCodeContext();
        if (item == 2)
            return values.setResultInt("rate", shared, 7, 8);
        values.executeGraph("graph1", false, 0, nullptr);
        values.setResultInt("Own", 1, values.getResultInt("rate", shared), 8);
    }
};

QUIRN_HELPER(2, Call)
QUIRN_RESULT(3, 0, "Librarys", row)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Steps; }
