/*
 * Checks how paths find, create and refuse. One document serves for a table of reads, and other
 * trees cover deep steps, wrong paths and writes. The last test turns arbitrary values into path
 * literals, finds elements with them, and looks into a parsed path directly.
 */
#include "tests/tree/helpers.h"

TEST(Paths, FindTheFirstCompleteMatch)
{
    auto tree = fromXML(R"(<g name="root">own
        <att name="_kind" value="7"/><att name="signedBy" value="it's"/>
        <att><graph id="g1"><node id="n1"><att name="_kind" value="9"/></node><node id="n2"/></graph></att>
        <Query/><Query id="q2"/><Query id="q3" wuid="w3"/>
        <Files><F.sales::people..idx-2>f</F.sales::people..idx-2></Files>
        <WorkUnit>W1</WorkUnit><WorkUnit>W2</WorkUnit>
        <deep><a><b><c>outer-inner</c></b><c>late</c></a></deep>
        </g>)");
    // A null result means that nothing was found. Predicates work one after the other, so
    // Query[@id='q3'][1] is the first among those that passed, though it is the third Query.
    const std::pair<const char *, const char *> cases[] = {
        {nullptr, "own"},
        {".", "own"},
        {"@name", "root"},
        {"@missing", nullptr},
        {"att/@value", "7"},
        {"att[@name='_kind']/@value", "7"},
        {"att[ @name = \"signedBy\" ]/@value", "it's"},
        {"att[@name='signedBy'][@value='it'\"'\"'s']/@name", "signedBy"},
        {"att/graph/@id", "g1"}, // below the third att
        {"att/graph/node[2]/@id", "n2"},
        {"Query/@id", "q2"}, // the first that has it
        {"Query[3]/@id", "q3"},
        {"Query[4]", nullptr},
        {"Query[@id='q3'][1]/@wuid", "w3"},
        {"*[4]/@id", nullptr},
        {"*[6]/@id", "q3"},
        {"./Files/F.sales::people..idx-2", "f"},
        {"/Files/*", "f"},
        {".//node/@id", "n1"},
        {"//node/att/@value", "9"},
        {".//att[@value='9']/@name", "_kind"},
        {"deep//c", "outer-inner"}, // document order, not the order of depth
        {"deep//a//c", "outer-inner"},
        {"//c[2]", "late"},
        {"WorkUnit[.='W2']", "W2"},
    };
    for (auto &[path, expected] : cases)
        EXPECT_STREQ(tree->queryText(path), expected) << (path ? path : "(null)");

    // Counts all elements below the root at any depth, and the next line just its direct children.
    EXPECT_EQ(tree->countMatches("//*"), 19u);
    EXPECT_EQ(tree->countMatches("*"), 10u);
}

TEST(Paths, NestedMatchesOfDeepStepsDoNotMultiply)
{
    std::string text;
    for (int i = 0; i < 400; ++i)
        text.insert(0, "<a>").append("</a>");
    auto tree = fromXML(text);
    // Below the root are 399 elements, and the sixth step needs five more above it, which leaves
    // 394. They can be reached in more than five trillion ways, so each element must be visited
    // once per step and not once per way.
    EXPECT_EQ(tree->countMatches("//a//a//a//a//a//a"), 394u);
}

TEST(Paths, RefuseWhatIsNoPath)
{
    auto tree = fromXML("<r><a/></r>");
    for (const char *path : {"a/",  "a//",     "/",     "//",    "a b/@",   "@",        "@a/b",  "a[",
                             "a[]", "a[0]",    "a[x]",  "a[@x]", "a[@x=y]", "a[@x='y]", "a[-1]", "a[99999999999]",
                             "..",  "../a",    "a/./b", "a|b]",  "a&b",     "./@x",     "a=b",   "[1]",
                             "a[1", "a[.='x'", "//@x"})
        EXPECT_EQ(errorOf([&] { (void)tree->exists(path); }), std::string("3012: Invalid tree path: ") + path);
    // These are valid paths, but they name an attribute where an element is asked for.
    for (const char *path : {"a/@x", "@x"}) {
        EXPECT_NE(errorOf([&] { Owned<IPTreeIterator> matches(tree->getMatches(path)); }), "") << path;
        EXPECT_NE(errorOf([&] { (void)tree->queryChild(path); }), "") << path;
        EXPECT_NE(errorOf([&] { tree->addChild(path, createPTree("x")); }), "") << path;
    }
}

TEST(Paths, WritingMakesPlainStepsBelowWhatExists)
{
    auto tree = fromXML("<r><a/><a><b/></a></r>");
    // Only the second <a> has a <b>. Writing finds that one and doesn't create another below the
    // first <a>.
    tree->writeInt("a/b/@x", 1);
    tree->writeText("a/b/c/d", "deep");
    tree->writeBool("new/@flag", true);
    EXPECT_EQ(xmlOf(tree.get()), R"(<r><a/><a><b x="1"><c><d>deep</d></c></b></a><new flag="true"/></r>)");

    // A position, a condition, a wildcard or a deep step doesn't say what to create, so nothing is
    // made when such a path finds no element.
    for (const char *path : {"q[1]", "q[@id='1']/@x", "*/zz[1]", "a//nowhere"})
        EXPECT_EQ(errorOf([&] { tree->writeText(path, "x"); }), std::string("3012: Invalid tree path: ") + path);

    // The attribute that a read would find is the one that is written.
    auto second = fromXML(R"(<r><q/><q id="old"/></r>)");
    second->writeText("q/@id", "new");
    EXPECT_EQ(xmlOf(second.get()), R"(<r><q/><q id="new"/></r>)");
    second->writeText("q/@id", nullptr);
    // Removing what isn't there must not create <nothing/> on the way.
    second->writeText("nothing/@id", nullptr);
    EXPECT_EQ(xmlOf(second.get()), "<r><q/><q/></r>");
}

TEST(Paths, AnyValueIsALiteral)
{
    auto tree = fromXML("<r/>");
    for (const char *value : {"", "plain", "it's", "\"", "'\"'\"''", "a]/b[@c='1']", "ends'", "\"begins"}) {
        Owned<IPropertyTree> item(createPTree("item"));
        item->setAttribute("@id", value);
        IPropertyTree *added = tree->addChild(nullptr, item.detach());
        StringBuffer path("item[@id=");
        appendPathValue(path, value).append(']');
        // All items added before are still in the tree, so the literal has to select exactly this
        // one. A value with both kinds of quotes is written in several quoted parts side by side.
        EXPECT_EQ(tree->queryChild(path.text()), added) << path.text();
        EXPECT_EQ(tree->findChild("item", "@id", value), added) << value;
    }

    PTreePath parsed;
    parsePTreePath(parsed, ".//a[@k='it'\"'\"'s'][2]/*[.='t']/@x");
    // The leading .// is no step of its own but marks the first one as matching at any depth. The
    // attribute at the end is kept apart from the steps.
    ASSERT_EQ(parsed.steps.size(), 2u);
    EXPECT_TRUE(parsed.steps[0].anyDepth);
    ASSERT_EQ(parsed.steps[0].predicates.size(), 2u);
    EXPECT_STREQ(parsed.steps[0].predicates[0].name.get(), "@k");
    EXPECT_STREQ(parsed.steps[0].predicates[0].value.get(), "it's");
    EXPECT_EQ(parsed.steps[0].predicates[1].number, 2u);
    EXPECT_STREQ(parsed.steps[1].name.get(), "*");
    EXPECT_STREQ(parsed.attribute.get(), "@x");
}
