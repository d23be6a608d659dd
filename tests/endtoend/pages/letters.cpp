// The text in lower case, also letters other than A to Z.
#include <querylib.h>

#include <unicode/unistr.h>

static const RowFormat word("string text");

struct Lower : CTakesValues<IHVundInlineTableArg>
{
    Lower() : CTakesValues(word) { fromRequest("text", text); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        std::string lower;
        icu::UnicodeString::fromUTF8(text).toLower().toUTF8String(lower);
        return word.write(out).put(lower).finish();
    }
    std::string text;
};

QUIRN_QUERY { STEPS(Lower, QueryResult("Word")); };
