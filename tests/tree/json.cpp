/*
 * Reads JSON into trees and compares what is written back, as JSON and partly as XML, which shows
 * the elements behind it. Long lists are read twice, packed and unpacked, and both ways must agree
 * on the result and on errors. Refused texts are checked by the beginning of their message with
 * its position. The last test builds trees from the parameters and paths of requests.
 */
#include "platform/tree/packed.h"
#include "tests/tree/helpers.h"

TEST(JSON, ReadsAndWrites)
{
    struct Case
    {
        const char *text;
        // Null where only the JSON is compared. Objects and arrays without a name show here as
        // __object__, __array__ and __item__.
        const char *asXML;
        // Scalars come back as strings, and null as an empty one. Members of the same name are
        // gathered into a list at the place of the first, and a member with an empty list leaves
        // nothing behind.
        const char *asJSON;
    };
    const Case cases[] = {
        {R"({"foo": {"x": 1.50, "y": true, "z": null}})",
         "<__object__><foo><x>1.50</x><y>true</y><z/></foo></__object__>",
         R"({"foo": {"x": "1.50","y": "true","z": ""}})"},
        {R"({"q": {"r": [{"a": "1"}, {"a": "2"}], "s": "t", "@id": "7"}})",
         R"(<__object__><q id="7"><r><a>1</a></r><r><a>2</a></r><s>t</s></q></__object__>)",
         R"({"q": {"@id": "7","r": [{"a": "1"},{"a": "2"}],"s": "t"}})"},
        {R"({"a": {"@k": 1, "#value": "text"}})", R"(<__object__><a k="1">text</a></__object__>)",
         R"({"a": {"@k": "1","#value": "text"}})"},
        {R"([1, {"b": 2}, [3, []]])",
         "<__array__><__item__>1</__item__><__object__><b>2</b></__object__><__array__><__item__>3</__item__>"
         "<__array__/></__array__></__array__>",
         R"(["1",{"b": "2"},["3",[]]])"},
        {R"({"m": [[1, 2], [3]]})",
         "<__object__><m><__item__>1</__item__><__item__>2</__item__></m><m><__item__>3</__item__></m></__object__>",
         R"({"m": [["1","2"],["3"]]})"},
        {R"({"m": [[1]]})", "<__object__><m><__item__>1</__item__></m></__object__>", R"({"m": [["1"]]})"},
        {R"({"a/b": "\u00e9\"\\\n", "e": [], "a/b": 2})", nullptr, R"({"a/b": ["é\"\\\n","2"]})"},
        {R"([-0, 10 ,-7,0.5,1e3])", nullptr, R"(["-0","10","-7","0.5","1e3"])"},
        {"{}", "<__object__/>", "{}"},
        {"[]", "<__array__/>", "[]"},
    };
    for (const Case &c : cases) {
        auto tree = fromJSON(c.text);
        Owned<IPropertyTree> shown(createPTree("shown")); // the anonymous root itself is not written
        // Passes a further link, since the tree itself is written again below.
        shown->addChild(nullptr, tree.getLink());
        if (c.asXML) {
            EXPECT_EQ(xmlOf(shown.get()), std::string("<shown>") + c.asXML + "</shown>");
        }
        EXPECT_EQ(jsonOf(tree.get()), c.asJSON);
        // Written text has to be a fixed point: reading it and writing it again changes nothing.
        // The next line asks the same of text with layout.
        EXPECT_EQ(jsonOf(fromJSON(jsonOf(tree.get())).get()), c.asJSON);
        EXPECT_EQ(jsonOf(fromJSON(jsonOf(tree.get(), ptw_format)).get()), c.asJSON);
    }
    // The members of the root become elements side by side, so this output has no single top
    // element.
    EXPECT_EQ(xmlOf(fromJSON(R"({"a": 1, "b": 2})").get()), "<a>1</a><b>2</b>");
}

TEST(JSON, LongListsAreReadAsShortOnes)
{
    const char *const items[] = {R"({"a": 1, "b": "x"})",
                                 R"( { "a" : -12.50 , "b" : "x y" } )",
                                 R"({"b": true, "a": null, "c": false})",
                                 R"({"a": "é\n", "b": ""})",
                                 R"({"a": "é Ř Ω € 😀", "ň": "ß"})",
                                 R"({"a": 1e3})",
                                 R"({"@k": 1, "#value": "own", "a/b": 2})",
                                 R"({"a": {"b": 1}, "b": [1, 2]})",
                                 R"({"a": 1, "A": 2, "a": 3})",
                                 R"({"a": 1, "b": 2, "": 3})",
                                 "{}",
                                 "17",
                                 "null",
                                 "[4]"};
    std::string text = R"({"q": {"first": 1, "list": [{"a": 0})";
    // The first 80 entries alternate between two regular shapes. After that each fifth entry is
    // taken from the whole list, for example i = 80 gives 80 / 5 % 14 = 2, the third one. So odd
    // shapes turn up in the middle of a long regular run.
    for (unsigned i = 0; i < 600; ++i)
        text.append(i % 7 ? "," : " ,\n").append(i < 80 || i % 5 ? items[i % 2] : items[i / 5 % std::size(items)]);
    text += R"(], "other": {"x": [1, 2]}, "list": [5]}})";
    const auto read = [&](PTreeReaderOptions options) {
        return Owned<IPropertyTree>(createPTreeFromJSONString(text.c_str(), ipt_caseInsensitive, options));
    };
    // Packing is only a way of storing, so it must not show in the output. Names ignore case here,
    // which makes "a" and "A" of one entry the same name.
    EXPECT_EQ(xmlOf(read(ptr_packRows).get()), xmlOf(read(ptr_none).get()));

    const Owned<IPropertyTree> packed = read(ptr_packRows);
    EXPECT_EQ(packed->readInt("q/other/x[2]", 0), 2);
    // One entry from the start, 600 from the loop and the one in the second "list" further down.
    // An entry that is itself an array counts once.
    EXPECT_EQ(packed->countMatches("q/list"), 602u);

    // Cuts after the last complete entry within 2000 characters, so that the wrong entry follows a
    // run of regular ones.
    const std::string start = text.substr(0, 2000);
    // The first three hold bytes that are no valid UTF-8: a letter cut short, a surrogate, and a
    // zero in two bytes. The others break the grammar, the last ones by ending too early.
    for (const char *wrong : {"{\"a\": \"\xC3\"}", "{\"a\": \"\xED\xA0\x80\"}", "{\"\xC0\x80\": 1}", "{\"a\": 01}",
                              "{\"a\": -}", "{\"a\": -true}", "{\"a\": 1.}", "{\"a\": truer}", "{\"a\" 1}",
                              "{\"a\": 1 \"b\": 2}", "{\"a\": 1,}", "{a: 1}", "{\"a\": \"x}", "{\"a\": 1"}) {
        const std::string list = start.substr(0, start.rfind('}') + 1) + "," + wrong;
        const auto errorWith = [&](PTreeReaderOptions options) {
            return errorOf([&] { createPTreeFromJSONString(list.c_str(), ipt_none, options); });
        };
        EXPECT_FALSE(errorWith(ptr_none).empty()) << wrong;
        // The message includes the position, so the packed way must also stop at the same
        // character.
        EXPECT_EQ(errorWith(ptr_packRows), errorWith(ptr_none)) << wrong;
    }
}

TEST(JSON, RefusesWithPosition)
{
    // The column is that of the first character that doesn't fit: in {"a": 12abc} the letter a is
    // the ninth. Where a row gives only the beginning of a message, the rest is left open.
    const std::pair<std::string, const char *> cases[] = {
        {"", "line 1, column 1: the text is empty"},
        {"\"scalar\"", "line 1, column 1: the root is not an object or an array"},
        {"{}\n {}", "line 2, column 2: text after the root"},
        {"{\"a\": 12abc}", "line 1, column 9: invalid number"},
        {"{\"a\": 012}", "line 1, column 8: invalid number"},
        {"{\"a\": -}", "line 1, column "},
        {"{\"a\": 1,}", "line 1, column 9: missing name of a member"},
        {"[1,]", "line 1, column 4: "},
        {"[1 2]", "line 1, column 4: missing , or ]"},
        {"{\"a\"\n 1}", "line 2, column 2: missing :"},
        {"{\"a\": \"\\u0000\"}", "line 1, column 15: zero character in a string"},
        {"{\"a\": \"\\ud83d\"}", "line 1, column 14: The surrogate pair in string is invalid."},
        {"{\"a\": \"\\ud83d\\ude00 \\ude00\"}", "line 1, column 28: The surrogate pair in string is invalid."},
        {"{\"a\": \"\xC3(\"}", "line 1, column "},
        {"{\"a\": {\"@b\": {}}}", "line 1, column 14: an attribute or #value has to be a single value"},
        {"{\"a\": ", "line 1, column 7: "},
        {"[", "line 1, column 2: "},
    };
    for (auto &[text, expected] : cases) {
        std::string start = std::string("3011: JSON error at ") + expected;
        EXPECT_EQ(errorOf([&, &text = text] { fromJSON(text); }).substr(0, start.size()), start) << text;
    }
    // Reading has to stop at a limit of depth before the nesting can use up the stack.
    EXPECT_EQ(errorOf([&] { fromJSON(std::string(100000, '[')); }), "3013: Tree nested too deeply or too large");
}

TEST(JSON, LongNamesOfArraysAreNotRepeatedWithoutEnd)
{
    std::string items;
    for (int i = 0; i < 100000; ++i)
        items += "1,";
    // A name of 100000 letters for 100001 items would come to 10 billion bytes if each item had
    // its own copy. The same list under a short name is read below, so the refusal is due to the
    // name.
    EXPECT_EQ(errorOf([&] { fromJSON("{\"" + std::string(100000, 'n') + "\": [" + items + "1]}"); }),
              "3013: Tree nested too deeply or too large");
    EXPECT_EQ(fromJSON("{\"name\": [" + items + "1]}")->countMatches("name"), 100001u);
}

TEST(JSON, RequestsInAURL)
{
    NameValueSet parameters;
    for (auto [name, value] : {std::pair{"x", "1"}, {"a/b[1]", "y"}, {"x", "2"}, {"@log", "true"}, {".trim", "0"}})
        parameters.add(name, value);
    Owned<IPropertyTree> request(createPTreeFromHttpParameters("search", parameters, true, ipt_none));
    // A repeated parameter becomes a list and one with @ an attribute, while ".trim" doesn't get
    // into the tree. "a/b[1]" is taken as a plain name, not as a path.
    EXPECT_EQ(jsonOf(request.get()), R"({"@log": "true","x": ["1","2"],"a/b[1]": "y"})");

    // Builds the path search/json/node and hands the body over with detach(), as the call takes
    // ownership of it.
    auto withBody = [&](const char *node, const char *body) {
        StringArray path;
        path.append("search");
        path.append("json");
        path.append(node);
        Owned<IPropertyTree> tree(createPTreeFromHttpPath(path, fromJSON(body).detach(), ipt_none));
        return xmlOf(tree.get());
    };
    // The name in the brackets becomes an element around the body. With empty brackets the members
    // go straight into the root, and "@k" becomes its attribute.
    EXPECT_EQ(withBody("input(req)", R"({"a": 1})"), "<search><req><a>1</a></req></search>");
    EXPECT_EQ(withBody("input()", R"({"a": 1, "@k": 2})"), R"(<search k="2"><a>1</a></search>)");
}
