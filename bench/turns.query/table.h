// What the queries here read: 100,000 rows with 1,000 different keys, or as many as the parameters `rows` and `keys`
// say.
#include <querylib.h>

static const RowFormat row("unsigned4 id; unsigned4 key; string text");
static const RowFormat total("unsigned8 n; unsigned8 id; unsigned8 key");

struct Table : CTakesValues<IHVundInlineTableArg>
{
    Table() : CTakesValues(row)
    {
        fromRequest("rows", rows);
        fromRequest("keys", keys);
    }
    uint64_t getRowCount() override { return rows ? rows : 100000; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return row.write(out).put(i).put(i * 2654435761 % (keys ? keys : 1000)).put("some text").finish();
    }
    uint64_t rows = 0, keys = 0;
};

#define COUNTED Totals(total, "n = rows"), QueryResult("Total")
