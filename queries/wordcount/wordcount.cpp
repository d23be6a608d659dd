// Counts the words of the request's `text`, without regard to case, and gives the most frequent ones first.
#include <querylib.h>

static const RowFormat word("string word; unsigned4 count");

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

QUIRN_QUERY { STEPS(Words, TotalsBy("word", word), Sort("-count"), QueryResult("Words")); };
