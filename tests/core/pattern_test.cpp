/*
 * Checks TextPattern with a few fixed texts, then with random expressions and texts. The random
 * tests compare find, which can report spans through the caller's array, with found, which answers
 * only yes or no, and take any difference as a failure. Their generators have fixed seeds, so a
 * failing round comes back on the next run.
 */
#include "platform/core/pattern.h"

#include <gtest/gtest.h>
#include <random>

namespace {

TEST(TextPattern, GivesGroupsAndContinues)
{
    // The second argument makes the search ignore case, which is why [a-z]+ takes "ABC".
    Owned<TextPattern> pattern(new TextPattern("(?P<name>[a-z]+)=(\\d+)?", true));
    const char *text = "x; ABC=12, d=";
    unsigned length = unsigned(strlen(text));
    TextSpan groups[4];
    ASSERT_TRUE(pattern->find(length, text, 0, groups, 4));
    EXPECT_EQ(groups[0].start, 3u);
    EXPECT_EQ(groups[0].length, 6u);
    int name = pattern->groupNumber("name");
    ASSERT_EQ(name, 1);
    EXPECT_EQ(groups[name].length, 3u);
    // The expression has groups 0 to 2, so the fourth span has no group and is set to NotFound.
    EXPECT_EQ(groups[3].start, NotFound);
    // Continues behind the first match, at 3 + 6 = 9, and finds "d=" at 11. No digits follow, so
    // the optional group 2 took no part and has no start.
    ASSERT_TRUE(pattern->find(length, text, groups[0].start + groups[0].length, groups, 3));
    EXPECT_EQ(groups[0].start, 11u);
    EXPECT_EQ(groups[2].start, NotFound);
    EXPECT_FALSE(pattern->find(length, text, length, groups, 3));
    // A start beyond the end is an ordinary miss.
    EXPECT_FALSE(pattern->find(length, text, length + 1, groups, 3));
    EXPECT_EQ(pattern->groupNumber("none"), -1);
}

TEST(TextPattern, EmptyTextAndBadExpression)
{
    EXPECT_TRUE(Owned<TextPattern>(new TextPattern("^$", false))->found(0, nullptr));
    EXPECT_FALSE(Owned<TextPattern>(new TextPattern("A", false))->found(1, "a"));
    try {
        TextPattern bad("(", false);
        FAIL();
    } catch (IException *e) {
        EXPECT_EQ(e->errorCode(), errorBadPattern);
        e->Release();
    }
}

/// What it says of a text without reading it holds for short texts of each beginning.
TEST(TextPattern, KnowsWhereNothingIsFound)
{
    EXPECT_FALSE(Owned<TextPattern>(new TextPattern("^(control|debug):", true))->mayFindBehind('<'));
    std::vector<std::string> texts = {"", "a", "B", "<"};
    // Entries 1 to 39 are the texts of one to three letters. Extending each by three letters gives
    // every text over a, B and < of up to four: 1 + 3 + 9 + 27 + 81 = 121.
    for (size_t i = 1; i < 40; i++)
        for (char next : {'a', 'B', '<'})
            texts.push_back(texts[i] + next);
    const char *pieces[] = {"^", "a",   "b",    "<",   "(",   ")", "|", "*",   "?",
                            "+", "{2}", "[^a]", "\\b", "\\|", ".", "$", "(?m)"};
    std::mt19937 random(1);
    unsigned numExcluded = 0, numLimited = 0;
    for (int i = 0; i < 20000; i++) {
        std::string expression = i % 4 ? "^" : "";
        for (size_t n = 1 + random() % 7; n; n--)
            expression += pieces[random() % std::size(pieces)];
        Owned<TextPattern> pattern;
        try {
            pattern.take(new TextPattern(expression.c_str(), i % 2));
        } catch (IException *e) {
            e->Release();
            continue;
        }
        numExcluded += !pattern->mayFindBehind('<');
        const size_t longest = pattern->longestMatch();
        numLimited += longest != SIZE_MAX;
        for (const std::string &text : texts) {
            TextSpan match;
            const bool isFound = pattern->find(text.size(), text.data(), 0, &match, 1);
            ASSERT_EQ(pattern->found(text.size(), text.data()), isFound) << expression << " in " << text;
            if (longest == SIZE_MAX)
                continue;
            // A limit promises that the answer depends on the matched bytes alone. So the match
            // must be found again by itself, and a miss must stay a miss with one byte cut from
            // either end. An expression like "^a" can have no limit: it misses in "Ba" but is
            // found in "a".
            if (isFound) {
                ASSERT_LE(match.length, longest) << expression << " in " << text;
                ASSERT_TRUE(pattern->found(match.length, text.data() + match.start)) << expression << " in " << text;
            } else if (!text.empty()) {
                ASSERT_FALSE(pattern->found(text.size() - 1, text.data())) << expression << " in " << text;
                ASSERT_FALSE(pattern->found(text.size() - 1, text.data() + 1)) << expression << " in " << text;
            }
        }
    }
    // Without enough such expressions the checks above would prove little.
    EXPECT_GT(numExcluded, 500u);
    EXPECT_GT(numLimited, 500u);
}

/// Long words are looked for without the expression. They are also found in other cases, some of which take more bytes.
TEST(TextPattern, FindsWordsWhereTheExpressionMatches)
{
    const char *const letters[][3] = {{"a", "A", "a"}, {"s", "S", "\u017F"}, {"k", "K", "\u212A"}, {"&", "&", "&"}};
    std::mt19937 random(1);
    unsigned numFound = 0;
    constexpr unsigned rounds = 20000;
    for (unsigned i = 0; i < rounds; i++) {
        std::string word, text(random() % 150, 'a');
        for (size_t n = 1 + random() % 9; n; n--) {
            // Three draws in four choose only between "a" and "&", so that words repeat themselves
            // and almost match at many places.
            const auto &letter = letters[random() % 8 < 6 ? random() % 2 * 3 : random() % 4];
            word += letter[random() % 2];
            text += letter[random() % 3];
        }
        // One text in three loses its last byte, which may cut a longer character in two.
        text.resize(text.size() - (random() % 3 == 0));
        text.append(random() % 150, 'A');
        const Owned<TextPattern> pattern(new TextPattern(word.c_str(), i % 4));
        const bool isFound = pattern->find(text.size(), text.data(), 0, nullptr, 0);
        ASSERT_EQ(pattern->found(text.size(), text.data()), isFound) << word << " in " << text;
        numFound += isFound;
    }
    EXPECT_GT(std::min(numFound, rounds - numFound), rounds / 10);
}

} // namespace
