// Values that all runs share, and that agents find: in an index that is spread over the channels. Each step on an agent
// uses one that was computed before, also below a graph that itself runs on an agent.
#include <querylib.h>

static const RowFormat number("unsigned4 key");
static const RowFormat indexed("bigunsigned4 key; payload: string name; bigunsigned8 place @fileposition");
static const RowFormat named("unsigned4 key; string name");
constexpr unsigned shared = unsigned(ResultSequenceOnce);

struct Names : IndexRead
{
    Names() : IndexRead("census::names", indexed, indexed) {}
    void choose(Conditions &conditions) override { conditions.equals("key", ctx->getResultInt("key", shared)); }
    bool canMatch(const void *row) override { return indexed.read(row).getUInt(2) % 10 == 0; }
};

struct Keys : CVundArgOf<IHVundInlineTableArg>
{
    Keys() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return number.write(out).put(i + 6).finish(); }
};

struct AllNames : IndexRead
{
    AllNames() : IndexRead("census::names", indexed, indexed) {}
};

struct Join : KeyedJoin
{
    Join() : KeyedJoin(number, "census::names", indexed, named) {}
    unsigned getJoinFlags() override { return JFnewfilters | JFindexfromactivity; }
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("key", int64_t(number.read(row).getUInt(0)));
    }
    bool indexMatches(const void *, const void *row, IVundIndexCallback *) override
    {
        return indexed.read(row).getUInt(0) == uint64_t(ctx->getResultInt("key", shared)) &&
               indexed.read(row).getUInt(2) % 10 == 0;
    }
};

struct OnAgent : CVundArgOf<IHVundRemoteArg>
{
    OnAgent() : CVundArgOf(indexed) {}
};

struct Known : CVundArgOf<IHVundWorkunitReadArg>
{
    Known(const char *name, IOutputMetaData *format) : CVundArgOf(format), name(name) {}
    const char *queryName() override { return name; }
    int querySequence() override { return ResultSequenceOnce; }
    const char *const name;
};

struct Steps : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned item) override
    {
        ICodeContext &values = *ctx->queryCodeContext();
        if (item == 2)
            values.setResultInt("key", shared, 7, 8);
        values.executeGraph(item == 2 ? "find" : "show", false, 0, nullptr);
    }
};

QUIRN_HELPER(2, Names)
QUIRN_RESULT(3, ResultSequenceOnce, "Read", indexed)
QUIRN_HELPER(5, Keys)
QUIRN_HELPER(6, AllNames)
QUIRN_HELPER(7, Join)
QUIRN_RESULT(8, ResultSequenceOnce, "Joined", named)
QUIRN_HELPER(10, OnAgent)
QUIRN_HELPER(12, Names)
QUIRN_HELPER(13, GraphOutput(indexed, 0))
QUIRN_RESULT(14, ResultSequenceOnce, "Remote", indexed)
QUIRN_HELPER(16, Known("Read", indexed))
QUIRN_RESULT(17, 0, "Read", indexed)
QUIRN_HELPER(18, Known("Joined", named))
QUIRN_RESULT(19, 1, "Joined", named)
QUIRN_HELPER(20, Known("Remote", indexed))
QUIRN_RESULT(21, 2, "Remote", indexed)
QUIRN_EXPORT IOxtProcess *createProcess() { return new Steps; }
