// Counts the words of the request's `text`, without regard to case, and gives the most frequent ones first.
#include <querylib.h>

static const RowFormat word("string word; unsigned4 count");

static RtlFieldOrder orderBy(const char *fields)
{
    return RtlFieldOrder(*static_cast<IOutputMetaData *>(word)->queryTypeInfo(), fields);
}
static RtlFieldOrder byWord = orderBy("word"), byCount = orderBy("-count");

struct Words : CVundArgOf<IHVundInlineTableArg>
{
    Words() : CVundArgOf(word) {}
    uint64_t getRowCount() override
    {
        words.assign(1, "");
        for (unsigned char c : requestText(ctx, "text")) {
            if (isalnum(c) || c >= 0x80) // all letters beyond ASCII are bytes of UTF-8 from 0x80 on
                words.back() += char(tolower(c));
            else if (!words.back().empty())
                words.emplace_back();
        }
        return words.size() - words.back().empty();
    }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return word.write(out).put(words[i]).put(1).finish(); }

    std::vector<std::string> words;
};

struct CountWords : CVundArgOf<IHVundHashAggregateArg>
{
    CountWords() : CVundArgOf(word) {}
    IHash *queryHash() override { return &byWord; }
    IHash *queryGroupHash() override { return &byWord; }
    ICompare *queryRowGroupCompare() override { return &byWord; }
    ICompare *queryGroupCompare() override { return &byWord; }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, word); }
    size32_t processNext(ARowBuilder &out, const void *row) override
    {
        uint64_t count = word.read(out.row()).getUInt(1) + word.read(row).getUInt(1);
        return word.write(out).put(word.read(row).getText(0)).put(count).finish();
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return processNext(out, partial); }
};

struct MostFrequentFirst : CVundArgOf<IHVundSortArg>
{
    MostFrequentFirst() : CVundArgOf(word) {}
    ICompare *queryRowCompare() override { return &byCount; }
};

QUIRN_HELPER(2, Words)
QUIRN_HELPER(3, CountWords)
QUIRN_HELPER(4, MostFrequentFirst)
QUIRN_RESULT(5, 0, "Words", word)
QUIRN_PROCESS("graph1")
