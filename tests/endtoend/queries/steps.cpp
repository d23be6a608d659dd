// Makes `rows` rows, and keeps them when `keep` is set: both need a limit when there are many. Without `rows` it fails
// at first, and is repaired.
#include <querylib.h>

static const RowFormat number("unsigned8 n; string filler");

constexpr unsigned internal = unsigned(ResultSequenceInternal);

struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return uint64_t(requestInt(ctx, "rows")); }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return number.write(out).put(i).put(std::string(100, 'x')).finish();
    }
};

struct IsKept : CVundArgOf<IHVundFilterArg>
{
    IsKept() : CVundArgOf(number) {}
    bool accepts(const void *) override { return keep; }
    void onStart(const byte *, MemoryBuffer *) override { keep = requestInt(ctx, "keep") != 0; }
    bool keep = false;
};

struct Steps : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        ICodeContext &values = *ctx->queryCodeContext();
        switch (wfid) {
        case 2:
            ctx->setWorkflowCondition(requestInt(&values, "rows") != 0);
            break;
        case 3:
            values.executeGraph("graph1", false, 0, nullptr);
            values.setResultVarString("step", 0, "counted");
            break;
        case 4:
            if (!ctx->isResult("repaired", internal))
                throwError(MSGAUD_user, 77, "a part is missing");
            values.setResultVarString("step", 0, ("repaired: " + readInternal(values, "repaired")).c_str());
            break;
        case 5: {
            unsigned length;
            char *reason;
            ctx->getLastFailMessage(length, reason, "");
            values.setResultString("repaired", internal, int(length), reason);
            free(reason);
        }
        }
    }

private:
    static std::string readInternal(ICodeContext &values, const char *name)
    {
        unsigned length;
        char *text;
        values.getResultString(length, text, name, internal);
        std::string value(text, length);
        free(text);
        return value;
    }
};

QUIRN_HELPER(2, Numbers)
QUIRN_HELPER(3, IsKept)
QUIRN_RESULT(4, ResultSequenceStored, "kept", number)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Steps; }
