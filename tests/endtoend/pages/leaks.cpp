// Each request that fails leaves something behind.
#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Leaks : CTakesValues<IHVundInlineTableArg>
{
    Leaks() : CTakesValues(number) { fromRequest("n", n); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        // The exception passes the delete below, so a request with n = 6 keeps its string of 100
        // characters for as long as the process runs, while n = 5 frees it.
        auto *const text = new std::string(100, 'x');
        if (n > 5)
            throwError(1409, "The number is too large");
        delete text;
        return number.write(out).put(n).finish();
    }
    int64_t n = 0;
};

QUIRN_QUERY { STEPS(Leaks, QueryResult("Numbers")); };
