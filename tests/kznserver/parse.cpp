/*
 * Runs the parse activity over rows of text with a pattern for runs of digits or an x. For each
 * row the helper hands out a copy of the text, and for each match transform turns the matched
 * digits into an id.
 */
#include "platform/runtime/activities/result.h"
#include "tests/kznserver/ids.h"

namespace {

/// The numbers in a text. "x" fails.
struct Numbers : CVundArgOf<IHVundParseArg>
{
    using CVundArgOf::CVundArgOf;
    const char *queryPattern() override { return "[0-9]+|x"; }
    bool mustFreeSearchText() override { return true; }
    void getSearchText(size32_t &length, char *&text, const void *row) override
    {
        memcpy(&length, row, sizeof length); // a variable text: its length, then its bytes
        // The activity frees this copy, as mustFreeSearchText asks it to. The extra byte keeps the
        // request above zero for an empty text.
        text = static_cast<char *>(malloc(length + 1));
        memcpy(text, static_cast<const char *>(row) + sizeof length, length);
    }
    size32_t transform(ARowBuilder &out, const void *, IMatchedResults *results, IMatchWalker *) override
    {
        size32_t length = 0;
        const char *text = nullptr;
        results->getMatch("", length, text);
        if (*text == 'x')
            throwError(78, "no number");
        return writeId(out, unsigned(std::stoul(std::string(text, length))));
    }
};

TEST(Parse, GivesARowForEachMatch)
{
    auto parse = [](const char *rows, const char *attributes = "") {
        return runActivity(
            VAKparse, [=] { return new Numbers(idMeta(rows)); }, {{"string text", rows}}, attributes);
    };
    EXPECT_EQ(parse("a1b22 3; none; 4"), "1; 22; 3; 4");
    // A group without a match leaves no empty group behind.
    EXPECT_EQ(parse("1 | none | 2 3"), "1 | 2; 3");
    EXPECT_EQ(parse("none | 2"), "2");
    EXPECT_EQ(parse("none"), "");
    EXPECT_EQ(parse("1; x"), "ERROR 78: no number (in parse 100)");
    // Three rows may be parsed at once, but the output keeps their order.
    EXPECT_EQ(parse("1 2; 3; none; 4 5; 6", "parallel='3'"), "1; 2; 3; 4; 5; 6");
}

} // namespace
