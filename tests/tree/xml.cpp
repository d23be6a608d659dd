/*
 * Tests reading and writing XML, both as whole trees and as single events from a pull reader.
 * Events turns the calls of a reader into one line of text, and SlowStream cuts the input into
 * single bytes, so the same document can be compared over both ways of feeding it. Writing is
 * checked by reading the result again or by comparing two ways of writing. Random input at the end
 * covers damaged XML and JSON.
 */
#include "tests/tree/helpers.h"

#include <random>

namespace {

// Notes each event as a word: <b@10 for a beginning with its offset, @a=1 for an attribute, b> for
// the start of the content, /b:x@18 for the end. A # instead of the colon marks binary content.
class Events : public CInterfaceOf<IPTreeNotifyEvent>
{
public:
    std::string seen;
    void beginNode(const char *tag, offset_t at) override { add("<" + std::string(tag) + "@" + std::to_string(at)); }
    void newAttribute(const char *name, const char *value) override { add(std::string(name) + "=" + value); }
    void beginNodeContent(const char *tag) override { add(std::string(tag) + ">"); }
    // The content comes with a length, which is used here so that zero bytes in binary content are
    // kept.
    void endNode(const char *tag, size32_t len, const void *content, bool binary, offset_t at) override
    {
        add("/" + std::string(tag) + (binary ? "#" : ":") + std::string(static_cast<const char *>(content), len) + "@" +
            std::to_string(at));
    }

private:
    void add(const std::string &event) { seen += (seen.empty() ? "" : " ") + event; }
};

class SlowStream : public CInterfaceOf<ISimpleReadStream> // a byte at a time
{
public:
    explicit SlowStream(std::string text) : text(std::move(text)) {}
    // Returning 1 although more was asked for is allowed; only 0 means the end. A reader that
    // takes a short read for the end would fail here.
    size_t read(size_t length, void *data) override
    {
        if (at == text.size() || !length)
            return 0;
        *static_cast<char *>(data) = text[at++];
        return 1;
    }

private:
    std::string text;
    size_t at = 0;
};

// Takes ownership of the reader. The events must outlive it, as it reports to them. An error is
// added behind the events that came before it, so one string shows both.
std::string pullAll(IPTreePullReader *taken, Events &events)
{
    Owned<IPTreePullReader> reader(taken);
    std::string error = errorOf([&] {
        while (reader->next()) {
        }
    });
    return error.empty() ? events.seen : events.seen + " " + error;
}

} // namespace

TEST(XML, WhiteSpaceOfLayoutGoes)
{
    // White space at the start and from the last line break on is layout, so "\n  12 \n  " becomes
    // "12 ". Blanks on the same line as the text stay, and so do characters written as references.
    const std::pair<const char *, const char *> cases[] = {
        {"<a>Fred  </a>", "Fred  "},
        {"<a>\n  12 \n  </a>", "12 "},
        {"<a>  <b/>  </a>", ""},
        {"<a>one <b/>\n two\r\n</a>", "one \n two"},
        {"<a>&#10; x&#10;\n</a>", "\n x\n"}, // written as part of the value
        {"<a>&#32;</a>", " "},
        {"<a> <![CDATA[<x>]]>&amp;</a>", "<x>&"},
    };
    for (auto &[text, expected] : cases)
        EXPECT_STREQ(fromXML(text)->queryText(nullptr), expected) << text;
    // Without the option all of it is kept, except that \r\n becomes \n as XML demands.
    EXPECT_STREQ(fromXML("<a> \r\n<b/> x </a>", ipt_none, ptr_none)->queryText(nullptr), " \n x ");
}

TEST(XML, ReadsWideTextWithItsLastByte)
{
    std::string wide;
    for (char c : std::string("<a>b</a>"))
        wide += {c, '\0'};
    // The byte order mark announces UTF-16 with the low byte first. The final zero byte is half of
    // the last >, so it must not be dropped as a terminator.
    wide.insert(0, "\xFF\xFE");
    Owned<IPropertyTree> tree(createPTreeFromXMLString(unsigned(wide.size()), wide.data(), ipt_none, ptr_none));
    EXPECT_STREQ(tree->queryText(nullptr), "b");
}

TEST(XML, WritesWhatItReads)
{
    const char *text =
        R"(<control:lock a="1&amp;&#10;" m:b="&quot;" xmlns:m="u">it&apos;s<x/>&lt;<y>é</y></control:lock>)";
    auto tree = fromXML(text);
    EXPECT_EQ(xmlOf(fromXML(xmlOf(tree.get())).get()), xmlOf(tree.get()));
    EXPECT_STREQ(tree->queryText("@a"), "1&\n");
    EXPECT_STREQ(tree->queryText("@xmlns:m"), "u");
    // Ignoring name spaces shortens the names of elements only; attributes keep their prefix.
    auto local = fromXML(text, ipt_none, ptr_ignoreWhiteSpace | ptr_ignoreNameSpaces);
    EXPECT_STREQ(local->queryName(), "lock");
    EXPECT_TRUE(local->exists("@m:b"));

    auto layout = fromXML("<r>t<a><b/></a><c>x</c></r>");
    EXPECT_EQ(xmlOf(layout.get(), ptw_format), "<r>t\n  <a>\n    <b/>\n  </a>\n  <c>x</c>\n</r>\n");
    // Layout goes again on reading, so it may only be put where it can't become part of a value.
    EXPECT_EQ(xmlOf(fromXML(xmlOf(layout.get(), ptw_format)).get()), xmlOf(layout.get()));
    EXPECT_EQ(xmlOf(layout.get(), ptw_format | ptw_oneLine), "<r>t<a><b/></a><c>x</c></r>");

    auto secret = fromXML("<r id='1'>t<a k='v'>x</a><b/></r>");
    // Texts and the attributes of children are masked, while the attributes of the root and empty
    // elements stay as they are.
    EXPECT_EQ(xmlOf(secret.get(), 40), R"(<r id="1">***<a k="***">***</a><b/></r>)");

    // JSON allows names that XML doesn't. Each byte that isn't allowed becomes an underscore: "1<"
    // turns into two, and so does ×, which has two bytes.
    auto odd = fromJSON(R"({"a/b c": {"@1<": "x"}, "é": "", "×": ""})");
    EXPECT_EQ(xmlOf(odd.get()), R"(<a_b_c __="x"/><é/><__/>)");
}

/// Short elements are written on a way of their own, but not with a layout around them.
TEST(XML, WritesTheSameWithoutLayout)
{
    const char *pieces[] = {"a", "B7", "&", "<",    ">", "\"", "'",
                            " ", "\n", "é", "\x01", "_", ":",  "0123456789abcdefghijklmnop"};
    // With a fixed seed the same trees are made on each run, so a failure can be repeated.
    std::mt19937 random(1);
    auto text = [&](unsigned most) {
        std::string made;
        for (size_t n = random() % most; n; n--)
            made += pieces[random() % std::size(pieces)];
        return made;
    };
    for (int i = 0; i < 5000; i++) {
        Owned<IPropertyTree> tree(createPTree("r"));
        for (size_t n = random() % 4; n; n--) {
            IPropertyTree *child = tree->addChild(nullptr, createPTree(("n" + text(3)).c_str()));
            child->writeText(nullptr, text(8).c_str());
            if (random() % 4 == 0)
                child->setAttribute("@id", text(3).c_str());
        }
        std::string lines = xmlOf(tree.get(), ptw_format), expected;
        for (std::string_view rest = lines; !rest.empty();) {
            const std::string_view line = rest.substr(0, rest.find('\n'));
            // Also skips the line break, which has to be there for the last line too.
            rest.remove_prefix(line.size() + 1);
            // Taking indentation and line breaks away from the formatted text must give the text
            // without layout. A blank in a value isn't at the start of a line, and a line break in
            // a value is written as a reference, so neither is lost. The minimum covers a line of
            // blanks alone.
            expected += line.substr(std::min(line.find_first_not_of(' '), line.size()));
        }
        ASSERT_EQ(xmlOf(tree.get()), expected);
    }
}

/// The pieces of a long text need little memory. But if it gets very long, its memory counts, so that it has an end.
TEST(XML, PassesOnPieces)
{
    constexpr size_t overlap = 10;
    const Owned<IPropertyTree> value(createPTree("v"));
    // Made before the watch begins, so that its own million bytes aren't counted. The same element
    // is then added many times through links, which keeps the trees small.
    value->writeText(nullptr, std::string(1000000, '&').replace(500000, 4, "\u00E9x").c_str());
    size_t noted = 0;
    TreeMemoryWatch watch([&noted](size_t bytes) { noted += bytes; });
    auto forEachPiece = [&value](unsigned numValues, auto take) {
        Owned<IPropertyTree> tree(createPTree("q"));
        while (numValues--)
            tree->addChild(nullptr, linked(value.get()));
        writeXMLPieces(tree.get(), ptw_oneLine | ptw_plainValues, overlap, take);
        return tree;
    };
    std::string joined;
    const Owned<IPropertyTree> tree = forEachPiece(3, [&joined](std::string_view piece) {
        // A piece starts with the last 10 bytes of what came before, so that a search over single
        // pieces misses nothing short at a border. The repeated part is cut off when joining.
        EXPECT_TRUE(joined.empty() || joined.ends_with(piece.substr(0, overlap)));
        joined += piece.substr(joined.empty() ? 0 : overlap);
        return true;
    });
    // Checked before the whole text is built for comparison, as that needs far more memory.
    EXPECT_LT(noted, 200000u);
    StringBuffer whole;
    EXPECT_TRUE(joined == toXML(tree.get(), whole, 0, ptw_oneLine | ptw_plainValues).text());
    noted = 0;
    // With 70 values the text is so long that its memory has to be reported, which lets a limit
    // take effect.
    forEachPiece(70, [](std::string_view) { return true; });
    EXPECT_GT(noted, 1000000u);
}

TEST(XML, RefusesWithPosition)
{
    // Declared entities and default attributes are refused where they are declared, before
    // anything can use them. The end of a message is left open, as just the given beginning is
    // compared.
    const std::pair<const char *, const char *> cases[] = {
        {"", "3010: XML error at line 1, column 1: no element found"},
        {"<a>\n <b></a>", "3010: XML error at line 2, column 7: mismatched tag"},
        {"<a/>x", "3010: XML error at line 1, column 5: "},
        {"<a/><b/>", "3010: XML error at line 1, column 5: junk after document element"},
        {"<a>&secret;</a>", "3010: XML error at line 1, column 4: undefined entity"},
        {"<!DOCTYPE a SYSTEM 'x'><a>&e;</a>", "3010: XML error at line 1, column 27: unknown entity"},
        {"<!DOCTYPE a [<!ENTITY e 'x'>]><a>&e;</a>", "3010: XML error at line 1, column 25: entity declarations"},
        {"<!DOCTYPE a [<!ATTLIST a b CDATA 'long'>]><a/>", "3010: XML error at line 1, column 34: attribute defaults"},
        {"<a __binary__='base64'>AB</a>", "3010: XML error at line 1, column 26: invalid base64 content"},
        {"<a __binary__='base64'>AA======</a>", "3010: XML error at line 1, column 32: invalid base64 content"},
    };
    for (auto &[text, expected] : cases)
        EXPECT_EQ(errorOf([&, text = text] { fromXML(text); }).substr(0, strlen(expected)), expected) << text;

    std::string deep;
    for (unsigned i = 0; i < maxPTreeDepth; ++i)
        deep += "<a>";
    // The outer elements reach the limit exactly, and one more is too many.
    EXPECT_EQ(errorOf([&] { fromXML(deep + "<a/>"); }), "3013: Tree nested too deeply or too large");
    EXPECT_EQ(tryPTreeFromXMLString(3, "<a>"), nullptr);
    // The length of 5 includes the terminating zero of the literal, which is accepted.
    Owned<IPropertyTree> terminated(tryPTreeFromXMLString(5, "<a/>"));
    EXPECT_TRUE(bool(terminated));
    EXPECT_NE(errorOf([] { createPTreeFromXMLFile("/nonexistent/file.xml"); }).find("/nonexistent/file.xml"),
              std::string::npos);
}

TEST(XML, LongTokensAcrossPieces)
{
    std::string value;
    // Running numbers make each part different, so a piece that is lost, doubled or swapped
    // changes the comparison.
    for (int i = 0; value.size() < 3000000; ++i)
        value += std::to_string(i) + ",";
    auto tree = fromXML("<a x='" + value + "'><b>" + value + "</b></a>");
    EXPECT_EQ(tree->queryText("@x"), value);
    EXPECT_EQ(tree->queryText("b"), value);
}

TEST(XML, PullReaderTellsOneEventAtATime)
{
    const std::string text = "<q a='1'>\n<b>x</b></q>";
    // The end is told with the offset behind the closing tag: </b> covers 14 to 17, so 18 is
    // noted. The line break at 9 is layout and doesn't appear in the content of q.
    const char *expected = "<q@0 @a=1 q> <b@10 b> /b:x@18 /q:@22";
    Events events;
    EXPECT_EQ(pullAll(createXMLPullReader(unsigned(text.size()), text.data(), events, ptr_ignoreWhiteSpace), events),
              expected);
    Events slow;
    Owned<ISimpleReadStream> stream(new SlowStream(text));
    EXPECT_EQ(pullAll(createXMLPullReader(stream.get(), slow, ptr_ignoreWhiteSpace), slow), expected);

    // The caller stops after the name: an error behind it never shows.
    Events first;
    std::string broken = "<q>" + std::string(100000, 'x') + "</wrong>";
    Owned<IPTreePullReader> reader(
        createXMLPullReader(unsigned(broken.size()), broken.data(), first, ptr_ignoreWhiteSpace));
    // One call brings one event. The mismatched tag lies 100000 characters further on and must not
    // be reported before the caller gets there.
    EXPECT_TRUE(reader->next());
    EXPECT_EQ(first.seen, "<q@0");
}

TEST(XML, SeveralTopElements)
{
    const std::string text = "<?xml version='1.0'?><a/> <b>1</b>\n<a/>";
    auto pull = [](const std::string &from) {
        Events events;
        return pullAll(
            createXMLPullReader(unsigned(from.size()), from.data(), events, ptr_ignoreWhiteSpace | ptr_noRoot), events);
    };
    // Offsets count from the start of the input with its declaration of 21 bytes, whatever the
    // reader does to accept several top elements.
    EXPECT_EQ(pull(text), "<a@21 a> /a:@25 <b@26 b> /b:1@34 <a@35 a> /a:@39");
    EXPECT_EQ(pull(""), "");
    // The start of the input needs care when it arrives byte by byte: with a declaration, with a
    // byte order mark before it, or with an element at once. The text read as a whole gives the
    // expected events.
    for (const std::string &slow : {text, "\xEF\xBB\xBF" + text, text.substr(21)}) {
        Owned<ISimpleReadStream> stream(new SlowStream(slow));
        Events events;
        EXPECT_EQ(pullAll(createXMLPullReader(stream.get(), events, ptr_ignoreWhiteSpace | ptr_noRoot), events),
                  pull(slow));
    }
    // A stray end tag must be an error even if a matching start follows it.
    EXPECT_NE(pull("<a/></r><r>").find("3010:"), std::string::npos);
    EXPECT_NE(pull("<a/>text").find("text outside of an element"), std::string::npos);
}

TEST(XML, DamagedInputRaisesOrReadsNeverCrashes)
{
    const std::string seeds[] = {
        R"(<?xml version="1.0"?><!DOCTYPE r [<!ELEMENT r ANY>]><r a="1&lt;" b='2'>t&#10;<c __binary__="base64">AAEC</c><!--x--><![CDATA[y]]></r>)",
        R"({"a": {"@x": "1", "b": [1, -2.5e3, true, null, [2, {"c": "\u00e9\n"}]], "#value": "v"}, "d": []})"};
    // The zero is added separately, because it would end the literal.
    const std::string alphabet = "<>/&;'\"[]{}:,\\=!-#@ ax0\n\x80\xC3" + std::string(1, '\0');
    std::mt19937 random(1);
    for (int round = 0; round < 30000; ++round) {
        bool isXML = round % 2 == 0;
        std::string text = seeds[isXML ? 0 : 1];
        // The limit is drawn anew on each pass, which makes one to four changes, more often few
        // than many.
        for (unsigned change = 0; change <= random() % 4; ++change) {
            size_t at = random() % text.size();
            switch (random() % 4) {
            case 0:
                text[at] = alphabet[random() % alphabet.size()];
                break;
            case 1:
                text.erase(at, random() % 8);
                break;
            case 2:
                text.insert(at, text.substr(random() % text.size(), random() % 12));
                break;
            default:
                text.insert(at, 1, alphabet[random() % alphabet.size()]);
            }
            // An empty text would make the next change divide by zero when it picks a position.
            if (text.empty())
                text = "x";
        }
        Owned<IPropertyTree> tree;
        std::string error = errorOf([&] { tree = isXML ? fromXML(text) : fromJSON(text); });
        // Damage may lead to a syntax error and to no other kind; the number tells which reader
        // raised it.
        if (!tree) {
            ASSERT_TRUE(error.starts_with(isXML ? "3010:" : "3011:")) << error;
            continue;
        }
        // What was read can be written, and reads again.
        std::string json = jsonOf(tree.get());
        // An element with nothing but text is written as a single string, which isn't accepted as
        // the root of a JSON text.
        if (json[0] != '"') {
            ASSERT_EQ(errorOf([&] { fromJSON(json); }), "") << json;
        }
        // Left out for JSON, where the members of the root can come out as several top elements.
        if (isXML) {
            ASSERT_EQ(xmlOf(fromXML(xmlOf(tree.get())).get()), xmlOf(tree.get())) << text;
        }
    }
}
