// The helpers of all queries beside this file. A query is its graph, NAME.xml, which chooses from them by their ids.
//
// All rows carry the version of their data, so an answer shows whether it mixes two of them. Most results are totals:
// their rows, and their lowest and highest version.
#include <querylib.h>

static const RowFormat row("unsigned4 id; unsigned4 version");
static const RowFormat longRow("unsigned4 id; unsigned4 version; string text");
static const RowFormat key("bigunsigned4 id; payload: unsigned4 version; string text; "
                           "bigunsigned8 place @fileposition");
static const RowFormat wanted("unsigned4 id");
static const RowFormat total("unsigned8 rows; unsigned4 version; unsigned4 latest");
static const RowFormat nested("unsigned4 id; dataset{unsigned4 id; unsigned4 version} found");

struct Ids : CVundArgOf<IHVundInlineTableArg>
{
    explicit Ids(unsigned count, const RowFormat &format = wanted) : CVundArgOf(format), count(count), format(format) {}
    uint64_t getRowCount() override { return count; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return &format == &wanted ? format.write(out).put(i + 1).finish()
                                  : format.write(out).put(i + 1).put(0).finish();
    }
    const unsigned count;
    const RowFormat &format;
};

// ---- Files -------------------------------------------------------------------------------------------------------

struct Stock : IndexRead
{
    explicit Stock(const char *file = "corpus::stock", const RowFormat &output = row) : IndexRead(file, key, output) {}
};
struct Optional : IndexRead
{
    Optional() : IndexRead("corpus::small", key, row) {}
    unsigned getFlags() override { return IndexRead::getFlags() | VIRoptional; }
};
struct Named : IndexRead // by the request
{
    Named() : IndexRead("", key, row) { fromRequest("file", name); }
    unsigned getFlags() override { return IndexRead::getFlags() | VIRdynamicfilename; }
    char *getFileName() override { return rtlCopyText(name.c_str()); }
    std::string name;
};
struct Lookup : KeyedJoin
{
    explicit Lookup(const char *file, unsigned flags = 0, const RowFormat &left = wanted)
        : KeyedJoin(left, file, key, row), left(left), flags(flags)
    {
    }
    unsigned getJoinFlags() override { return KeyedJoin::getJoinFlags() | flags; }
    void choose(Conditions &conditions, const void *given) override
    {
        conditions.equals("id", left.read(given).getInt(0));
    }
    const RowFormat &left;
    const unsigned flags;
};

struct Records : KeyedJoin // the index has their places in a flat file
{
    Records() : KeyedJoin(wanted, "corpus::stock", key, "corpus::flat", row, row) {}
    void choose(Conditions &conditions, const void *given) override
    {
        conditions.equals("id", wanted.read(given).getInt(0));
    }
};

QUIRN_HELPER(2, Stock)
QUIRN_HELPER(4, Optional)
QUIRN_HELPER(5, Stock("corpus::all"))
QUIRN_HELPER(6, Named)
QUIRN_HELPER(7, Stock("corpus::big", longRow))
QUIRN_HELPER(20, Ids(100))
QUIRN_HELPER(21, Lookup("corpus::small", JFindexoptional))
QUIRN_HELPER(22, Ids(3000))
QUIRN_HELPER(23, Lookup("corpus::all"))
QUIRN_HELPER(24, RequestRows(wanted, "ids"))
QUIRN_HELPER(25, Lookup("corpus::stock"))
QUIRN_HELPER(26, Stock("corpus::stock", longRow))
QUIRN_HELPER(27, Records)

// ---- Libraries and shared values ---------------------------------------------------------------------------------

struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    Call() : CVundArgOf(row) {}
    IOutputMetaData *queryOutputMeta(unsigned) override { return row; }
};
struct Shared : CVundArgOf<IHVundWorkunitReadArg>
{
    Shared() : CVundArgOf(row) {}
    const char *queryName() override { return "shared"; }
    int querySequence() override { return ResultSequenceOnce; }
};
struct Steps : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *context, unsigned item) override
    {
        context->queryCodeContext()->executeGraph(item == 2 ? "build" : "graph1", false, 0, nullptr);
    }
};
QUIRN_EXPORT IOxtProcess *createProcess() { return new Steps; }

QUIRN_HELPER(3, Shared)
QUIRN_HELPER(8, GraphOutput(row, 0)) // of a library
QUIRN_RESULT(9, ResultSequenceOnce, "shared", row)
QUIRN_HELPER(10, Call)
QUIRN_HELPER(11, Call)
QUIRN_HELPER(12, Call)
QUIRN_HELPER(13, Call)
QUIRN_HELPER(70, Stock) // in the step that makes the shared value
QUIRN_HELPER(71, Optional)
QUIRN_HELPER(72, Stock("corpus::all"))
QUIRN_HELPER(73, Call)

// ---- Graphs in graphs, splits, sorts -------------------------------------------------------------------------------

struct Parent : CVundArgOf<IHVundInlineTableArg> // the row that the child query runs for
{
    Parent() : CVundArgOf(wanted) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return wanted.write(out).put(wanted.read(parentExtract).getInt(0) + int64_t(i)).finish();
    }
};
struct Times : CVundArgOf<IHVundLoopArg>
{
    Times() : CVundArgOf(row) {}
    int getIterationCount() override { return 12; }
};
struct Next : Lookup
{
    Next() : Lookup("corpus::stock", 0, row) {}
    void choose(Conditions &conditions, const void *given) override
    {
        conditions.equals("id", row.read(given).getInt(0) + 1);
    }
};
struct Many : CTakesValues<IHVundInlineTableArg> // as many rows as the request says, which need much memory
{
    Many() : CTakesValues(longRow) { fromRequest("count", count); }
    uint64_t getRowCount() override { return uint64_t(count); }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return longRow.write(out).put(uint32_t(i * 2654435761u)).put(1).put(std::string(500, 'x')).finish();
    }
    int64_t count = 0;
};

QUIRN_HELPER(30, Split(row, 2))
QUIRN_HELPER(31, Sort(row, "-id"))
QUIRN_HELPER(32, Sort(row, "version, -id"))
QUIRN_HELPER(40, Ids(40))
QUIRN_HELPER(41, WithChildren(wanted, 42, nested))
QUIRN_HELPER(43, Parent)
QUIRN_HELPER(44, Lookup("corpus::stock"))
QUIRN_HELPER(45, GraphOutput(row, 0))
QUIRN_RESULT(46, 1, "Children", nested)
QUIRN_HELPER(50, Ids(20, row))
QUIRN_HELPER(51, Times)
QUIRN_HELPER(53, GraphInput(row, LoopInput))
QUIRN_HELPER(54, Next)
QUIRN_HELPER(55, GraphOutput(row, LoopOutput))
QUIRN_HELPER(60, Sort(longRow, "text, -id"))
QUIRN_HELPER(61, Sort(longRow, "id"))
QUIRN_RESULT(62, 0, "Rows", longRow)
QUIRN_HELPER(80, Many)
QUIRN_HELPER(81, Sort(longRow, "id"))

// ---- Results -----------------------------------------------------------------------------------------------------

#define TOTALS(id, writer, number, name, format)                                                                       \
    QUIRN_HELPER(id, Totals(format, total, "version = lowest version, latest = highest version"))                      \
    QUIRN_RESULT(writer, number, name, total)
TOTALS(90, 91, 0, "A", row)
TOTALS(92, 93, 1, "B", row)
TOTALS(94, 95, 2, "C", row)
TOTALS(96, 97, 3, "D", row)
TOTALS(98, 99, 0, "Long", longRow)
