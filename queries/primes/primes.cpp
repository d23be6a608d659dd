// The primes up to the request's `limit`: one activity makes the numbers, the next keeps those without a divisor.
#include <algorithm>
#include <querylib.h>

static const RowFormat number("unsigned4 n");

struct Numbers : CTakesValues<IHVundInlineTableArg>
{
    Numbers() : CTakesValues(number) { fromRequest("limit", limit); }
    uint64_t getRowCount() override { return std::clamp<uint64_t>(limit, 1, 1000000) - 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return number.write(out).put(i + 2).finish(); }
    uint64_t limit = 0;
};

struct IsPrime : CVundArgOf<IHVundFilterArg>
{
    IsPrime() : CVundArgOf(number) {}
    bool accepts(const void *row) override
    {
        uint64_t n = number.read(row).getUInt(0), divisor = 2;
        while (divisor * divisor <= n && n % divisor)
            divisor++;
        return divisor * divisor > n;
    }
};

QUIRN_QUERY { STEPS(Numbers, IsPrime, QueryResult("Primes")); };
