// Rows that say of which edition they are.
#include <querylib.h>

static const RowFormat issue("unsigned4 n; unsigned4 edition");
static const RowFormat placed("unsigned4 n; unsigned4 edition; unsigned8 place @fileposition");
static const RowFormat byNumber("bigunsigned4 n; payload: unsigned4 edition; bigunsigned8 place @fileposition");

static const RowFormat number("unsigned4 wanted");

struct Wanted : CTakesValues<IHVundInlineTableArg>
{
    Wanted() : CTakesValues(number) { fromRequest("n", n); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return number.write(out).put(n).finish(); }
    int64_t n = 0;
};

struct Found : KeyedJoin
{
    Found() : KeyedJoin(number, "editions::by_number", byNumber, "editions::all", issue, issue) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("n", number.read(row).getInt(0));
    }
};
