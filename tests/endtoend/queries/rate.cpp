// A library that returns the number in the file rate.txt. A step that all runs share reads it, and takes longer than a
// request may, or as many hundredths of a second as a second number says.
#include <querylib.h>

#include <chrono>
#include <fstream>
#include <thread>

static const RowFormat row("unsigned4 rate");
constexpr unsigned shared = unsigned(ResultSequenceOnce);

struct Rate : CVundArgOf<IHVundInlineTableArg>
{
    Rate() : CVundArgOf(row) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        return row.write(out).put(ctx->getResultInt("rate", shared)).finish();
    }
};

struct Steps : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned item) override
    {
        if (item != 2)
            return;
        ICodeContext &values = *ctx->queryCodeContext();
        int rate = 0, hundredths = 30;
        std::ifstream("rate.txt") >> rate >> hundredths;
        for (int i = 0; i < hundredths; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10)))
            values.getResultInt("rate", shared); // a run that reads values looks at its limits
        if (!rate)
            throwError(1, "There is no rate");
        values.setResultInt("rate", shared, rate, 8);
    }
};

QUIRN_HELPER(2, Rate)
QUIRN_HELPER(3, GraphOutput(row, 0))
QUIRN_EXPORT IOxtProcess *createProcess() { return new Steps; }
