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
    UsedWords() : FirstInputs() { fromRequest("text", text); }
    unsigned countInputs() override
    {
        const size_t count = wordsOf(text).size();
        if (count > 4)
            throwError(1409, "text can have four words");
        return count;
    }
    std::string text;
};

/// Adds up the scores of the words.
struct Ranked : MatchAll
{
    Ranked() : MatchAll("code") {}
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
    Regions() : KeyedJoin("places::regions", regionByCode, region) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("code", word.read(row).getText(1));
    }
};

QUIRN_QUERY
{
    const auto words = inputs(STEPS(OneWord(0)), STEPS(OneWord(1)), STEPS(OneWord(2)), STEPS(OneWord(3)));
    const auto found = words >> STEPS(UsedWords, Ranked, Split);
    found >> STEPS(Totals(total, "regions = rows"), QueryResult("Total"));
    found >> STEPS(Sort("-score, code"), Page(10), Regions, QueryResult("Regions"));
};
