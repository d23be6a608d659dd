// The stock that the first workunit builds, out of its `version`, and later ones of that version read.
#include <querylib.h>

static const RowFormat item("string name; unsigned8 count");

struct Count : CVundArgOf<IHVundInlineTableArg>
{
    Count() : CVundArgOf(item) {}
    uint64_t getRowCount() override { return 2; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return item.write(out).put(i ? "nuts" : "bolts").put(requestInt(ctx, "count") + int64_t(i)).finish();
    }
};

struct Items : CVundArgOf<IHVundWorkunitReadArg>
{
    Items() : CVundArgOf(item) {}
    const char *queryName() override { return "stock::items"; }
    int querySequence() override { return ResultSequencePersist; }
};

struct Stock : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        ICodeContext &values = *ctx->queryCodeContext();
        if (wfid == 3)
            ctx->returnPersistVersion("~stock::items", 1, uint64_t(requestInt(&values, "version")), false);
        else
            values.executeGraph(wfid == 2 ? "build" : "read", false, 0, nullptr);
    }
};

QUIRN_HELPER(2, Count)
QUIRN_RESULT(3, ResultSequencePersist, "stock::items", item)
QUIRN_HELPER(5, Items)
QUIRN_RESULT(6, 0, "Stock", item)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Stock; }
