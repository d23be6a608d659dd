#include <querylib.h>

static const RowFormat word("string text");

struct Capital : CVundArgOf<IHVundProjectArg>
{
    Capital() : CVundArgOf(word) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        std::string text(word.read(row).getText(0));
        if (!text.empty())
            text[0] = char(toupper(text[0]));
        return word.write(out).put(text).finish();
    }
};

QUIRN_HELPER(2, GraphInput(word, 0))
QUIRN_HELPER(3, Capital)
QUIRN_HELPER(4, GraphOutput(word, 1))
QUIRN_PROCESS("graph1")
