/*
 * Tests the text classes and the functions that parse, split, match and encode text. Many cases
 * sit at borders: lengths around a change of storage, sources inside the text being changed, input
 * cut off in the middle, and numbers just past the range. Results are compared with std::string or
 * with literals, and refusals by the code of the thrown error.
 */
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <limits>

namespace {

TEST(StringBuffer, GrowsWithPartsOfItself)
{
    StringBuffer text("0123456789");
    std::string expected = text.text();
    for (int i = 0; i < 6; ++i) { // from the object's own room into blocks
        // Each call reads from the buffer it is changing, which may move to a larger block or
        // shift its bytes meanwhile. The calls run from left to right, each seeing the result of
        // the one before: 10 characters become 20, then 20 + 17 = 37, then 39.
        text.append(text).append(text.text() + 3).insert(2, text.text() + text.length() - 2);
        expected += expected;
        expected += expected.substr(3);
        expected.insert(2, expected.substr(expected.length() - 2));
        ASSERT_EQ(expected, std::string(text.text(), text.length()));
    }
}

TEST(StringBuffer, FormatsTextsOfAnyLength)
{
    std::string expected;
    StringBuffer out;
    for (size_t length : {10, 34, 100, 5000}) {
        std::string part(length, 'p');
        // The buffer is not cleared between rounds, so each text is formatted behind the earlier
        // ones: 13 characters, then 50, 153 and 5156.
        out.appendFormat("%s%03d", part.c_str(), 7);
        expected += part + "007";
        ASSERT_EQ(out.text(), expected);
    }
}

TEST(StringBuffer, WritesNumbers)
{
    StringBuffer out;
    // The smallest int64_t has no positive counterpart, so a conversion that simply negates it
    // would overflow.
    out.append(-5).append(' ').append(std::numeric_limits<int64_t>::min()).append(' ');
    out.append(std::numeric_limits<uint64_t>::max()).append(' ').append(0.1).append(' ').append(true).append(false);
    EXPECT_STREQ(out.text(), "-5 -9223372036854775808 18446744073709551615 0.1 truefalse");
    double awkward = 1.0 / 3;
    out.clear();
    // A double has to be written with enough digits to read back as the same value.
    EXPECT_EQ(strtod(out.append(awkward).text(), nullptr), awkward);
}

TEST(StringBuffer, MovesAndDetachesShortAndLongTexts)
{
    for (size_t length : {0, 5, 47, 48, 500}) {
        std::string expected(length, 'x');
        StringBuffer first(expected.c_str());
        StringBuffer second(std::move(first));
        // A buffer that was moved from is empty and can be filled again.
        EXPECT_TRUE(first.isEmpty());
        first.append("again");
        first = std::move(second);
        second = first;
        EXPECT_EQ(second.text(), expected);
        // The caller owns the detached block and frees it with free, for short texts as well. The
        // buffer starts again from empty.
        char *block = first.detach();
        EXPECT_EQ(block, expected);
        free(block);
        EXPECT_STREQ(first.append("new").text(), "new");
    }
}

TEST(StringBuffer, CutsBackOnly)
{
    StringBuffer text("abc");
    text.setLength(1);
    EXPECT_STREQ(text.text(), "a");
    // The length is 1 by now, so 2 lies past the end for setLength and insert alike.
    EXPECT_EQ(codeOf([&] { text.setLength(2); }), errorInternal);
    EXPECT_EQ(codeOf([&] { text.insert(2, "x"); }), errorInternal);
    // Must be refused by its length before anything is copied, as the source has only two bytes.
    EXPECT_EQ(codeOf([&] { text.append(size_t(1) << 32, "x"); }), errorOutOfMemory);
    EXPECT_STREQ(text.text(), "a");
}

TEST(StringAttr, TellsNullFromEmpty)
{
    StringAttr text;
    EXPECT_EQ(text.get(), nullptr);
    text.set("");
    EXPECT_STREQ(text.get(), "");
    text.set("value");
    // The source lies inside the old text, so that text has to last until the new one is made.
    text.set(text.get() + 2);
    StringAttr copy = text;
    EXPECT_STREQ(copy.get(), "lue");
}

TEST(StringAttr, MovesTextsOfAnyLength)
{
    for (size_t length : {0, 1, 19, 20, 300}) {
        const std::string expected(length, 'x');
        std::vector<StringAttr> texts; // moves them as it grows
        for (int i = 0; i < 5; ++i)
            texts.emplace_back(expected.c_str());
        // Starts with a long text, which the move has to replace.
        StringAttr moved("another, which is too long to live inside");
        moved = std::move(texts[0]);
        // Moving leaves null behind and not an empty text.
        EXPECT_EQ(texts[0].get(), nullptr);
        texts[0] = std::move(texts[1]);
        // `moved` must not depend on the object it came from, which is destroyed here.
        texts.clear();
        EXPECT_EQ(moved.get(), expected);
        // For 19 characters this skips 9 and keeps 10.
        moved.set(moved.get() + length / 2); // a part of itself
        EXPECT_EQ(moved.get(), expected.substr(length / 2));
        EXPECT_EQ(moved.length(), length - length / 2);
    }
}

TEST(Text, ParsesSizes)
{
    // Null and blank text count as 0, and units are powers of 1024 in either case: 1.5k is 1.5 *
    // 1024 = 1536. Fractions of a byte are dropped: a tenth of 2^50 is 112589990684262.4.
    struct
    {
        const char *text;
        uint64_t size;
    } const good[] = {{nullptr, 0},
                      {" \n", 0},
                      {"123\n", 123},
                      {"1.5k", 1536},
                      {"2GiB", 2ull << 30},
                      {"3mb", 3 << 20},
                      {"0.1P", 112589990684262},
                      {"18446744073709551615", UINT64_MAX}};
    for (auto &c : good)
        EXPECT_EQ(parseSize(c.text), c.size) << c.text;
    // A point needs digits on both sides, and nothing may follow the unit. The two large ones miss
    // the range by one: 16777216T is 2^24 * 2^40 = 2^64.
    for (const char *bad : {"max", "-1", "1x", "1 2", "1.", ".5", "18446744073709551616", "16777216T", "1KiBx"})
        EXPECT_EQ(codeOf([&] { parseSize(bad); }), errorBadText) << bad;
}

TEST(Text, SplitsLists)
{
    StringArray items;
    // The pieces are trimmed, and both the empty ones and the second "a" are left out.
    splitList(" a, b ,,a,\n", ',', items, true);
    StringBuffer joined;
    EXPECT_STREQ(items.join("|", joined).text(), "a|b");
}

TEST(Text, SplitsFilenames)
{
    // Only the last dot of the name starts the extension. A dot in a directory or at the start of
    // the name does not.
    struct
    {
        const char *path, *drive, *directory, *name, *extension;
    } const cases[] = {{"//host/data/a.b.idx", "//host", "/data/", "a.b", ".idx"},
                       {"/data.d/file", "", "/data.d/", "file", ""},
                       {".hidden", "", "", ".hidden", ""},
                       {"//host", "//host", "", "", ""},
                       {"dir/", "", "dir/", "", ""}};
    for (auto &c : cases) {
        StringBuffer drive, directory, name, extension, whole;
        splitFilename(c.path, &drive, &directory, &name, &extension);
        EXPECT_STREQ(drive.text(), c.drive) << c.path;
        EXPECT_STREQ(directory.text(), c.directory) << c.path;
        EXPECT_STREQ(name.text(), c.name) << c.path;
        EXPECT_STREQ(extension.text(), c.extension) << c.path;
        // Parts that are not wanted are passed as null. Without a place for the extension, it
        // stays with the name.
        splitFilename(c.path, nullptr, nullptr, &whole, nullptr);
        EXPECT_EQ(whole.text(), std::string(c.name) + c.extension) << c.path;
    }
}

TEST(Text, AddsSeparatorsOfThePathsKind)
{
    // The path shows which separator it uses: a backslash or a drive with its colon asks for "\",
    // anything else here for "/". One that is already there is not doubled.
    for (auto [path, expected] : {std::pair("/a", "/a/"), std::pair("/a/", "/a/"), std::pair("c:\\a", "c:\\a\\"),
                                  std::pair("c:", "c:\\"), std::pair("a", "a/")}) {
        StringBuffer text(path);
        addPathSeparator(text);
        EXPECT_STREQ(text.text(), expected);
    }
}

TEST(Text, MatchesWildcards)
{
    // In "abcbcd" the first "bc" is followed by "b", so the star has to give up that attempt and
    // take in more text. The pattern must cover the whole text, hence "*a*b" fails on the "y"
    // behind.
    struct
    {
        const char *text, *pattern;
        bool matches;
    } const cases[] = {{"abcbcd", "a*bcd", true}, {"abc", "a?c", true},  {"abc", "a?", false},
                       {"", "*", true},           {"", "?", false},      {"ab", "ab*", true},
                       {"xaby", "*a*b", false},   {"ABC", "abc", false}, {"mississippi", "m*iss*ip*", true}};
    for (auto &c : cases)
        EXPECT_EQ(WildMatch(c.text, c.pattern), c.matches) << c.text << " " << c.pattern;
    EXPECT_TRUE(WildMatch("ABC", "a*c", true));
}

TEST(Markup, XmlComesBackAsItWas)
{
    std::string text = "a<b> & \"c\" 'd'\r\n\t\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80 z";
    StringBuffer encoded, decoded;
    encodeXML(text.length(), text.data(), encoded);
    // Quotes and line breaks are encoded too, since XML readers change bare white space in
    // attributes and line ends.
    EXPECT_EQ(strpbrk(encoded.text(), "<>\"'\r\n\t"), nullptr);
    decodeXML(encoded.length(), encoded.text(), decoded);
    EXPECT_EQ(decoded.text(), text);
}

TEST(Markup, XmlReplacesWhatItCannotHold)
{
    // A control character, a cut-off character, an overlong "/", a surrogate, U+FFFF, and a start at the very end.
    StringBuffer out;
    encodeXML("\x01|\xC3|\xC0\xAF|\xED\xA0\x80|\xEF\xBF\xBF|\xE2\x82", out);
    std::string shown = out.text();
    // Turns each U+FFFD, three bytes in UTF-8, into a "?" so that they can be counted. There is
    // one for each byte that could not be kept: two for the overlong "/", three for the surrogate.
    for (size_t at; (at = shown.find("\xEF\xBF\xBD")) != shown.npos;)
        shown.replace(at, 3, "?");
    EXPECT_EQ(shown, "?|?|??|???|???|??");
}

TEST(Markup, DecodesOnlySoundEntities)
{
    // What is no known entity or no valid character stays as written: an unknown or empty name, a
    // surrogate, zero, a number beyond Unicode, and a name without its semicolon.
    const char *text = "&lt;&#65;&#x20ac;&unknown;&;&#xD800;&#0;&#99999999999;&amp";
    StringBuffer out;
    decodeXML(strlen(text), text, out);
    EXPECT_STREQ(out.text(), "<A\xE2\x82\xAC&unknown;&;&#xD800;&#0;&#99999999999;&amp");
}

TEST(Markup, WritesJson)
{
    StringBuffer out("{");
    // No comma is written right behind the opening brace, but one comes before the second name.
    appendJSONName(out, "a\"b").append(1);
    appendJSONName(out, "c").append('"');
    // The eight bytes include a sound two-byte character, which is kept, and a lone 0xFF, which
    // becomes U+FFFD.
    encodeJSON(8, "x\\\n\x02\xC3\xA9\xFFy", out).append("\"}");
    EXPECT_STREQ(out.text(), "{\"a\\\"b\": 1,\"c\": \"x\\\\\\n\\u0002\xC3\xA9\xEF\xBF\xBDy\"}");
}

TEST(Markup, FindsWhatToEscapeAnywhere)
{
    // The cast chooses among the overloads of encodeXML.
    for (auto *encode : {static_cast<StringBuffer &(*)(size_t, const char *, StringBuffer &)>(encodeXML), encodeJSON})
        for (unsigned c = 0; c < 0x100; ++c)
            for (unsigned at = 0; at < 20; ++at) {
                // Puts each byte value at each of 20 places among plain characters. Encoding the
                // three parts one by one must give the same text, so a search that takes several
                // bytes at a time may miss none, wherever it stands.
                const std::string before(at, '~'), special(1, char(c)), behind(19 - at, ' ');
                StringBuffer whole, parts;
                encode(20, (before + special + behind).data(), whole);
                for (const std::string &part : {before, special, behind})
                    encode(part.size(), part.data(), parts);
                ASSERT_STREQ(whole.text(), parts.text()) << c << " at " << at;
            }
}

TEST(Markup, DecodesUrls)
{
    StringBuffer path, form, value;
    // A plus sign means a space only in forms. An escape that is cut off or has no hex digits is
    // kept as it is.
    EXPECT_STREQ(decodeURL("a%20b+c%2", path, false).text(), "a b+c%2");
    EXPECT_STREQ(decodeURL("a+%zz%C3%a9", form, true).text(), "a %zz\xC3\xA9");
    // The value reaches to the last parenthesis, so it may contain pairs of its own.
    EXPECT_TRUE(checkParseUrlPathNodeValue("tag(x(1))", "tag", value));
    EXPECT_STREQ(value.text(), "x(1)");
    for (const char *bad : {"tag(x", "tag", "tags(x)", "result(x)"})
        EXPECT_FALSE(checkParseUrlPathNodeValue(bad, "tag", value)) << bad;
}

TEST(Markup, DecodesLongFormsInLinearTime) // else it takes many minutes
{
    constexpr unsigned length = 10000000; // bytes of the largest request
    // The percent signs never form an escape, so each must be passed over without another look at
    // the rest.
    for (char c : {'+', '%'}) {
        StringBuffer out;
        EXPECT_EQ(decodeURL(std::string(length, c), out, true).length(), length);
        EXPECT_EQ(out[length - 1], c == '+' ? ' ' : c);
    }
}

} // namespace
