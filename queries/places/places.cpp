// The regions whose names have all words of `text`: how many there are, and a page of them, the best matches first,
// ?text=san+juan&limit=5&offset=5
#include "places.h"

static const RowFormat total("unsigned4 regions");

struct OneWord : SteppedRead
{
    explicit OneWord(unsigned number) : SteppedRead("places::words", word, "code"), number(number)
    {
        fromRequest("text", text);
    }
    bool canMatchAny() override { return wordsOf(text).size() > number; }
    void choose(Conditions &conditions) override { conditions.equals("word", wordsOf(text)[number]); }
    const unsigned number;
    std::string text;
};

struct UsedWords : FirstInputs
{
    UsedWords() : FirstInputs(word) { fromRequest("text", text); }
    unsigned countInputs() override
    {
        const size_t count = wordsOf(text).size();
        if (count > 4)
            throwError(10001, "text can have four words");
        return count;
    }
    std::string text;
};

/// Adds up the scores of the words.
struct Ranked : MatchAll
{
    Ranked() : MatchAll(word, "code") {}
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        uint64_t score = 0;
        for (unsigned i = 0; i < count; ++i)
            score += word.read(rows[i]).getUInt(2);
        return word.write(out).skip().put(word.read(rows[0]).getText(1)).put(score).finish();
    }
};

struct Regions : KeyedJoin
{
    Regions() : KeyedJoin(word, "places::regions", regionByCode, region) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("code", word.read(row).getText(1));
    }
};

QUIRN_HELPER(2, OneWord(0))
QUIRN_HELPER(3, OneWord(1))
QUIRN_HELPER(4, OneWord(2))
QUIRN_HELPER(5, OneWord(3))
QUIRN_HELPER(6, UsedWords)
QUIRN_HELPER(7, Ranked)
QUIRN_HELPER(8, Split(word, 2))
QUIRN_HELPER(9, Totals(word, total))
QUIRN_RESULT(10, 0, "Total", total)
QUIRN_HELPER(14, Sort(word, "-score, code"))
QUIRN_HELPER(11, Page(word, 10))
QUIRN_HELPER(12, Regions)
QUIRN_RESULT(13, 1, "Regions", region)
QUIRN_PROCESS("graph1")
