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
    void takeNumber(unsigned given) { id = given; } // the number of the child query
    void onCreate(ICodeContext *, IHVundArg *, MemoryBuffer *) override
    {
        childQuery.take(ctx->resolveChildQuery(id, this));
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
    unsigned id = 0;
    Owned<IVundChildGraph> childQuery;
};

QUIRN_QUERY
{
    const auto numbers = STEPS(Numbers, WithDivisors);
    numbers.runs([&] { STEPS(Numbers, Divides, GraphOutput(0)); });
    numbers >> STEPS(QueryResult("Numbers"));
};
