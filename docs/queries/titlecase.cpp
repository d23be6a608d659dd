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

QUIRN_QUERY
{
    query.serveAsLibrary("1");
    STEPS(GraphInput(word, 0)).as(VAKlocalstreamread) >> STEPS(Capital, GraphOutput(1));
};
