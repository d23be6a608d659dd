// Writes a file on the node that has got the request.
#include <querylib.h>

static const RowFormat price("string title; unsigned4 cents");

struct Prices : CVundArgOf<IHVundInlineTableArg>
{
    Prices() : CVundArgOf(price) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return price.write(out).put("Tea").put(i).finish(); }
};

QUIRN_QUERY { STEPS(Prices, CsvWrite("prices::export", ",", "title,cents")); };
