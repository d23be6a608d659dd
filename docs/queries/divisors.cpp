#include <querylib.h>

static const RowFormat number("unsigned4 n");
static const RowFormat divided("unsigned4 n; dataset{unsigned4 n} divisors");

/// In the child query, returns the numbers from 1 to that of the parent row. Outside, returns 10 to 12.
struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return parentExtract ? extractValue<uint32_t>(0) : 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return number.write(out).put(parentExtract ? i + 1 : i + 10).finish();
    }
};

struct Divides : CVundArgOf<IHVundFilterArg>
{
    Divides() : CVundArgOf(number) {}
    bool accepts(const void *row) override { return extractValue<uint32_t>(0) % number.read(row).getUInt(0) == 0; }
};

struct WithDivisors : CVundArgOf<IHVundProjectArg>
{
    WithDivisors() : CVundArgOf(divided) {}
    void onCreate(ICodeContext *context, IHVundArg *parent, MemoryBuffer *extra) override
    {
        CVundArgOf::onCreate(context, parent, extra);
        childQuery.take(ctx->resolveChildQuery(20, this));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        rtlRowBuilder extract; // what the child query's helpers see as their parentExtract
        extract.appendValue(uint32_t(number.read(row).getUInt(0)));
        Owned<IOxtGraphResults> results(childQuery->evaluate(extract.size(), extract.bytes()));
        unsigned count;
        const byte **rows;
        results->getLinkedResult(count, rows, 0);
        return divided.write(out).put(number.read(row).getUInt(0)).putRows(count, rows).finish();
    }
    Owned<IVundChildGraph> childQuery;
};

QUIRN_HELPER(2, Numbers)
QUIRN_HELPER(3, WithDivisors)
QUIRN_RESULT(4, 0, "Numbers", divided)
QUIRN_HELPER(21, Numbers)
QUIRN_HELPER(22, Divides)
QUIRN_HELPER(23, GraphOutput(number, 0))
QUIRN_PROCESS("graph1")
