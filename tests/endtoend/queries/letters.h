#include <querylib.h>

static const RowFormat letter("string t");

/// `rows` rows of one letter.
struct Letters : CTakesValues<IHVundInlineTableArg>
{
    explicit Letters(char first) : CTakesValues(letter), text(600, first) { fromRequest("rows", rows); }
    uint64_t getRowCount() override { return uint64_t(rows); }
    size32_t buildRow(ARowBuilder &out, uint64_t) override { return letter.write(out).put(text).finish(); }

private:
    const std::string text;
    int64_t rows = 0;
};

/// Several write it.
struct Extension : QueryResult
{
    Extension() : QueryResult(letter, 0, "Letters") {}
    unsigned getFlags() override { return POFextend; }
};
