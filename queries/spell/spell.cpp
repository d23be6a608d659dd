// The letters of `text`, each with what the Unicode character database has about it: rows of the request, joined to an
// index, which leads to the whole records.
#include "../characters/characters.h"

static const RowFormat letter("string letter; string code");
static const RowFormat spelt("string letter; string name; string category");

struct Letters : CTakesValues<IHVundInlineTableArg>
{
    Letters() : CTakesValues(letter) { fromRequest("text", text); }
    void onStart(const byte *, MemoryBuffer *) override
    {
        starts.clear();
        for (size_t i = 0; i < text.size(); i++)
            if ((text[i] & 0xC0) != 0x80) // no byte within a letter
                starts.push_back(i);
        starts.push_back(text.size());
    }
    uint64_t getRowCount() override { return starts.size() - 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        const std::string bytes = text.substr(starts[i], starts[i + 1] - starts[i]);
        unsigned code = byte(bytes[0]) & (bytes.size() > 1 ? 0x7F >> std::min<size_t>(bytes.size(), 7) : 0x7F);
        for (size_t at = 1; at < bytes.size(); at++)
            code = code << 6 | (bytes[at] & 0x3F);
        char hex[9];
        snprintf(hex, sizeof(hex), "%04X", code);
        return letter.write(out).put(bytes).put(hex).finish();
    }
    std::string text;
    std::vector<size_t> starts;
};

struct Names : KeyedJoin
{
    Names() : KeyedJoin("characters::by_code", byCode, "characters::all", character, spelt) {}
    unsigned getJoinFlags() override { return JFleftouter; } // also letters without a name
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("code", letter.read(row).getText(1));
    }
};

QUIRN_QUERY { STEPS(Letters, Names, QueryResult("Letters")); };
