/*
 * Exercises trees through their calls, often by writing a tree out as text and comparing that with
 * an expected string. The cases change values, share one element between several holders, remove,
 * merge and serialize, and read one tree from several threads. Many expectations rest on who holds
 * an element, since that decides whether it is taken as it is, renamed or copied. Live counts, a
 * time limit and damaged input cover what the text of a tree can't show.
 */
#include "platform/tree/packed.h"
#include "tests/tree/helpers.h"

#include <atomic>
#include <cmath>
#include <ctime>
#include <thread>

TEST(Elements, ValuesAsNumbers)
{
    struct Case
    {
        const char *text;
        // Words count as well as numbers: "yes" and "ON" are true though both read as the integer
        // 0. "0.5" is true while its integer part is 0, and "1e-999" is false because it is 0 as a
        // real number.
        bool asBool;
        // Up to the largest unsigned 32-bit number the bits are kept, so 4294967295 reads as -1.
        // One more doesn't fit and gives INT32_MAX, and -2147483649 gives INT32_MIN.
        int asInt;
        // The same rule at 64 bits: 18446744073709551615 reads as -1, while a number far below the
        // range ends at INT64_MIN.
        int64_t asInt64;
        // Integers stop at an exponent and reals use it: "1e999" is 1 as an integer but HUGE_VAL
        // here.
        double asReal;
    };
    const Case cases[] = {
        {"", true, -7, -7, -7.5}, // the defaults
        {"  ", true, -7, -7, -7.5},
        {"12abc", true, 12, 12, 12},
        {" -5", true, -5, -5, -5},
        {"+5.75", true, 5, 5, 5.75},
        {"0", false, 0, 0, 0},
        {"0.5", true, 0, 0, 0.5},
        {"abc", false, 0, 0, 0},
        {"True", true, 1, 1, 1},
        {"yes", true, 0, 0, 0},
        {"ON", true, 0, 0, 0},
        {"false", false, 0, 0, 0},
        {"4294967295", true, -1, 4294967295, 4294967295.0},
        {"4294967296", true, INT32_MAX, 4294967296, 4294967296.0},
        {"-2147483648", true, INT32_MIN, -2147483648LL, -2147483648.0},
        {"-2147483649", true, INT32_MIN, -2147483649LL, -2147483649.0},
        {"18446744073709551615", true, INT32_MAX, -1, 18446744073709551615.0},
        {"-99999999999999999999", true, INT32_MIN, INT64_MIN, -1e20},
        {"1e999", true, 1, 1, HUGE_VAL},
        {"1e-999", false, 1, 1, 0},
    };
    Owned<IPropertyTree> tree(createPTree("t"));
    for (const Case &c : cases) {
        // One attribute is overwritten for all rows, so a value or a default left over from the
        // row before would show as well.
        tree->writeText("@v", c.text);
        EXPECT_EQ(tree->readBool("@v", true), c.asBool) << c.text;
        EXPECT_EQ(tree->readInt("@v", -7), c.asInt) << c.text;
        EXPECT_EQ(tree->readInt64("@v", -7), c.asInt64) << c.text;
        EXPECT_EQ(tree->readReal("@v", -7.5), c.asReal) << c.text;
    }
    EXPECT_EQ(tree->readInt("none/@v", 3), 3);
    // Reals have to be written with enough digits to give back the same double. 1.0 / 3 would fail
    // with a shortened text.
    for (double value : {0.1, 1.0 / 3, 1e300, -2.5}) {
        tree->writeReal("r", value);
        EXPECT_EQ(tree->readReal("r"), value);
    }
}

TEST(Elements, BinaryContentGrowsAndKeepsZeros)
{
    Owned<IPropertyTree> tree(createPTree("t"));
    std::string expected;
    // Lengths run from 0 to 6 and bytes from 0 to 2, which makes 897 bytes in all. The first piece
    // is empty, and zero bytes lie inside the content, so neither may end it.
    for (int i = 0; i < 300; ++i) {
        std::string piece(size_t(i % 7), char(i % 3));
        tree->appendBinary("data", unsigned(piece.size()), piece.data());
        expected += piece;
    }
    MemoryBuffer bytes;
    ASSERT_TRUE(tree->readBinary("data", bytes));
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(bytes.toByteArray()), bytes.length()), expected);
    EXPECT_TRUE(tree->isBinary("data"));

    // Written as XML, binary content carries a mark that tells the reader to decode it. The reader
    // takes the mark in and doesn't leave it behind as an attribute.
    auto copy = fromXML(xmlOf(tree.get()));
    EXPECT_EQ(xmlOf(copy.get()), xmlOf(tree.get()));
    EXPECT_TRUE(copy->isBinary("data"));
    EXPECT_FALSE(copy->exists("data/@__binary__"));
    EXPECT_EQ(jsonOf(fromJSON(jsonOf(tree.get())).get()), jsonOf(tree.get()));

    // Plain text replaces the content together with its binary state; otherwise the text would
    // later be written as if it were bytes.
    tree->writeText("data", "text");
    EXPECT_FALSE(tree->isBinary("data"));
}

TEST(Elements, AddingRenamesOrCopiesWhatOthersHold)
{
    Owned<IPropertyTree> tree(createPTree("t"));
    Owned<IPropertyTree> shared(createPTree("s"));
    shared->writeText("inner", "x");

    // addChild takes over the reference it gets, hence getLink() for an element that the test goes
    // on using. Without a path the element keeps its name and is itself put into the tree.
    EXPECT_EQ(tree->addChild(nullptr, shared.getLink()), shared.get());
    // The path asks for the name "other", but renaming would also change the <s> that is already
    // in the tree. So a copy gets the new name, and it shares the children of the original.
    EXPECT_NE(tree->addChild("sets/other", shared.getLink()), shared.get());
    // Nobody else holds this one, so it can be renamed to "other" in place.
    tree->addChild("sets/other", createPTree("third"));
    EXPECT_STREQ(shared->queryName(), "s");
    shared->writeText("inner", "y"); // one object below both
    EXPECT_EQ(xmlOf(tree.get()), "<t><s><inner>y</inner></s><sets><other><inner>y</inner></other><other/></sets></t>");

    // Either call would make an element its own descendant. Such a ring would never be released,
    // and writing it would never end, so an error has to come instead.
    IPropertyTree *inner = shared->queryChild("inner");
    EXPECT_NE(errorOf([&] { inner->addChild("loop", shared.getLink()); }), "");
    EXPECT_NE(errorOf([&] { tree->addChild(nullptr, tree.getLink()); }), "");

    // The new element takes the name that the path gives, not "fresh".
    tree->replaceChild("s", createPTree("fresh"));
    EXPECT_EQ(xmlOf(tree->queryChildNamed("s")), "<s/>");
}

TEST(Elements, ManyChildrenAreFoundAndRemovedByName)
{
    constexpr int count = 60000;
    Owned<IPropertyTree> tree(createPTree("Files", ipt_caseInsensitive));
    for (int i = 0; i < count; ++i)
        tree->ensureChild(("File" + std::to_string(i)).c_str())->setAttribute("@n", std::to_string(i).c_str());
    EXPECT_EQ(tree->countMatches("*"), unsigned(count));
    // The even numbers go, which leaves 30000 children with gaps between them. The spelling
    // differs from the stored one on purpose, as lookups in a large list must ignore case too.
    for (int i = 0; i < count; i += 2)
        ASSERT_TRUE(tree->remove(("fILE" + std::to_string(i)).c_str()));
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(tree->readInt(("file" + std::to_string(i) + "/@n").c_str(), -1), i % 2 ? i : -1);

    // A new name is found although the list cannot hear of it.
    tree->queryChildNamed("file1")->rename("renamed");
    EXPECT_EQ(tree->queryChildNamed("file1"), nullptr);
    EXPECT_EQ(tree->readInt("RENAMED/@n"), 1);
    // Adding a child after the rename must not bring back a lookup by the old name.
    tree->ensureChild("again");
    EXPECT_EQ(tree->readInt("renamed/@n"), 1);

    for (int i = 0; i < 50000; ++i)
        tree->addChild("same", createPTree("same"));
    // All 50000 children of that name give way to a single one. With the 30000 odd files, the
    // renamed one among them, and "again", this makes count / 2 + 2.
    tree->replaceChild("same", createPTree("same"));
    EXPECT_EQ(tree->countMatches("same"), 1u);
    EXPECT_EQ(tree->countMatches("*"), unsigned(count / 2 + 2));
}

TEST(Elements, RemovingFromTheFrontTakesLinearTime)
{
    auto secondsFor = [](int count) {
        Owned<IPropertyTree> tree(createPTree("rows"));
        for (int i = 0; i < count; ++i)
            tree->addChild(nullptr, createPTree(i % 2 ? "a" : "b"));
        // The clock starts after the tree is built and is read before the tree is released, so it
        // measures the removals alone.
        clock_t begun = clock();
        int removed = 0;
        while (tree->remove("*"))
            ++removed;
        EXPECT_EQ(removed, count);
        return double(clock() - begun) / CLOCKS_PER_SEC; // of the processor, whoever else uses it
    };
    double few = secondsFor(10000);
    EXPECT_LT(secondsFor(160000), 100 * few); // 16 times as many; quadratic: 256
}

TEST(Elements, IterationSurvivesRemoval)
{
    auto tree = fromXML("<r><q id='1'/><x/><q id='2'/><q id='3'/></r>");
    std::string seen;
    for (IPropertyTree &query : eachMatch(tree.get(), "q")) {
        // The tree gives up the element while the loop still stands on it. Its attribute is read
        // afterwards, so the iteration has to hold the element and still find the way to the next.
        tree->removeChild(&query);
        seen += query.queryAttribute("@id");
    }
    EXPECT_EQ(seen, "123");
    EXPECT_EQ(xmlOf(tree.get()), "<r><x/></r>");
}

TEST(Elements, AttributesByNameWithAndWithoutCase)
{
    for (unsigned flags : {unsigned(ipt_caseInsensitive), unsigned(ipt_caseInsensitive | ipt_liveAttributes)}) {
        auto tree = fromXML("<r traceLevel='1' b='2' B='3' a='4'/>", flags);
        EXPECT_EQ(tree->readInt("@TRACELEVEL"), 1);
        EXPECT_EQ(tree->readInt("@b"), 3); // the later one stands
        // The value changes but the spelling stays as first written, so the output below says
        // traceLevel. A null value, as for "@A", removes the attribute whatever its case.
        tree->setAttribute("@tracelevel", "5");
        tree->setAttribute("@c", "6");
        tree->setAttribute("@A", nullptr);
        EXPECT_EQ(xmlOf(tree.get()), R"(<r B="3" c="6" traceLevel="5"/>)");
    }
    // With case, b and B are two attributes. They are written in the order of their bytes, so the
    // capital comes first.
    EXPECT_EQ(xmlOf(fromXML("<r b='2' B='3' a='4'/>").get()), R"(<r B="3" a="4" b="2"/>)");
}

TEST(Elements, LiveAttributesChangeUnderReaders)
{
    auto tree = fromXML("<r level='0' other='x'/>", ipt_liveAttributes);
    // Borrowed before the writes begin and compared after the last of them. The final value is 49,
    // so an overwritten buffer would show.
    const char *borrowed = tree->queryText("@level");
    std::atomic<bool> stop{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            while (!stop) {
                int level = tree->readInt("@level", -1);
                // The writer stays between 0 and 49. The default of -1 would mean that a reader
                // had caught the attribute missing in the middle of a change.
                EXPECT_TRUE(level >= 0 && level < 50);
                EXPECT_STREQ(tree->queryText("@other"), "x");
                StringBuffer out;
                toXML(tree.get(), out);
            }
        });
    for (int i = 0; i < 3000; ++i) {
        tree->writeInt("@level", i % 50);
        // Ten names come and go: each third step removes one with a null value and the others set
        // it. Readers therefore meet a changing list of attributes, not just changing values.
        tree->writeText(("@added" + std::to_string(i % 10)).c_str(), i % 3 ? "1" : nullptr);
    }
    stop = true;
    for (std::thread &reader : readers)
        reader.join();
    EXPECT_STREQ(borrowed, "0");
}

TEST(Elements, MergeByKeyLeavesTheSourceAlone)
{
    auto target = fromXML(R"(<s a="1" b="1"><File id="x" v="old"><p/></File><rule>r1</rule><File name="n"/></s>)");
    auto source =
        fromXML(R"(<s b="2">txt<File id="x" v="new"><q/></File><File id="y"/><rule>r1</rule><rule>r2</rule></s>)");
    std::string sourceBefore = xmlOf(source.get());
    // This second holder must not see the merge. The target has to put a changed copy in place of
    // the element, and the old one keeps v="old" and its single child.
    Linked<IPropertyTree> held(target->queryChild("File"));

    // Elements are matched by their id, or by their text as with the rules: File x is merged, r1
    // isn't doubled, and File y and r2 are appended. Attributes of the source win, and "a", which
    // it lacks, stays.
    mergePTree(target.get(), source.get());
    EXPECT_EQ(xmlOf(target.get()), R"(<s a="1" b="2">txt<File id="x" v="new"><p/><q/></File><rule>r1</rule>)"
                                   R"(<File name="n"/><File id="y"/><rule>r2</rule></s>)");
    EXPECT_EQ(xmlOf(held.get()), R"(<File id="x" v="old"><p/></File>)");

    auto third = fromXML(R"(<s><File id="y" more="1"/></s>)"); // changes an element that the source holds too
    // The merge before may have put File y into both trees as one object, so changing it now needs
    // a copy. The text of the source, taken at the start, proves that it stayed as it was.
    mergePTree(target.get(), third.get());
    EXPECT_EQ(xmlOf(source.get()), sourceBefore);
    EXPECT_TRUE(target->exists("File[@id='y'][@more='1']"));
}

TEST(Elements, BinaryFormComesBackAndDamageIsRefused)
{
    auto tree = fromXML(R"(<r a="1">t<c x="y"><d/></c><e __binary__="base64">AAEC</e></r>)");
    MemoryBuffer stored;
    // A missing tree has a form of its own, one byte long. It is read back first as null, and
    // reading then goes on with the real tree behind it.
    serializePTree(nullptr, stored);
    serializePTree(tree.get(), stored);
    EXPECT_EQ(deserializePTree(stored), nullptr);
    Owned<IPropertyTree> back(deserializePTree(stored));
    EXPECT_EQ(xmlOf(back.get()), xmlOf(tree.get()));
    EXPECT_EQ(stored.remaining(), 0u);

    // Leaves out the byte of the null tree and tries each shorter beginning of the rest. The
    // complete form has stored.length() - 1 bytes, so the loop ends one before that.
    for (unsigned length = 1; length < stored.length() - 1; ++length) {
        MemoryBuffer cut(length, stored.toByteArray() + 1);
        EXPECT_EQ(errorOf([&] { Owned<IPropertyTree> any(deserializePTree(cut)); }).substr(0, 5), "3001:") << length;
    }
    std::string bytes(reinterpret_cast<const char *>(stored.toByteArray()) + 1, stored.length() - 1);
    for (size_t at = 0; at < bytes.size(); ++at)
        for (char change : {'\xFF', '\x01', '\x80'}) {
            std::string damaged = bytes;
            // Flips all bits, the lowest or the highest bit of one byte. The result may still be a
            // valid tree, so no particular outcome is expected.
            damaged[at] = char(damaged[at] ^ change);
            MemoryBuffer in(damaged.size(), damaged.data());
            (void)errorOf([&] { Owned<IPropertyTree> any(deserializePTree(in)); }); // neither crash nor endless memory
        }
}

TEST(Elements, ReportsHideSecretsAndCountsReturn)
{
    unsigned localBefore, atomBefore, local, atom;
    // Other trees may be alive at this point, so all that follows compares differences from these
    // counts.
    countPTrees(localBefore, atomBefore);
    {
        auto tree = fromXML(R"(<r ldapPassword="p" id="1"><Passphrase>x</Passphrase><k clientSecret="s">v</k>)"
                            R"(<k a="user=u Password = 'p q'" b="postgresql://u:p@h/d" c="http://h:80/a@b" d="x=y"/>)"
                            R"(<k name="MAIL_PASSWORD" value="p"/></r>)");
        // Values are emptied, not dropped, so the report keeps its shape. A telling name of an
        // element or attribute is enough, and so is a password inside a value. "c" stays, as its @
        // belongs to the path and not to a login.
        Owned<IPropertyTree> shown(copyPTreeWithoutSecrets(tree.get()));
        EXPECT_EQ(xmlOf(shown.get()), R"(<r id="1" ldapPassword=""><Passphrase/><k clientSecret="">v</k>)"
                                      R"(<k a="" b="" c="http://h:80/a@b" d="x=y"/>)"
                                      R"(<k name="MAIL_PASSWORD" value=""/></r>)");

        std::string many = "<r>";
        for (int i = 0; i < 20000; ++i)
            many += "<i>1</i>";
        auto large = fromXML(many + "</r>");
        auto frugal = fromXML("<r><i/></r>", ipt_lowmem);
        countPTrees(local, atom);
        // The small tree has 5 elements, its copy 5 more and the large one 20001. The two made
        // with ipt_lowmem are counted apart, as the other number.
        EXPECT_EQ(local - localBefore, 20011u);
        EXPECT_EQ(atom - atomBefore, 2u);
        // One child outlives its tree and must keep its text, even if elements were allocated
        // together.
        Linked<IPropertyTree> survivor(large->queryChild("i[15000]"));
        large.clear();
        EXPECT_STREQ(survivor->queryText(nullptr), "1");
    }
    countPTrees(local, atom);
    EXPECT_EQ(local, localBefore);
    EXPECT_EQ(atom, atomBefore);
}

TEST(Elements, PackedRowsAreElementsForWhoeverAsks)
{
    std::string text = "<d a='1'>";
    // Each 50th row differs by an attribute, text of its own and a deeper child, and another
    // element follows it. The rows before it are alike, so both kinds stand next to each other.
    for (int i = 0; i < 200; ++i)
        text += i % 50 == 49 ? "<Row k='v'>own<x><y>" + std::to_string(i) + "</y></x></Row><other/>"
                             : "<Row><x>" + std::to_string(i) + "</x><n/></Row>";
    text += "</d>";
    using Use = std::string (*)(IPropertyTree &);
    // Each use reads or changes a tree and returns what it saw. Several write the whole tree
    // afterwards, to show that the first access has changed nothing else.
    const Use uses[] = {
        [](IPropertyTree &tree) { return xmlOf(&tree); },
        [](IPropertyTree &tree) { return std::to_string(tree.countMatches("row")); },
        [](IPropertyTree &tree) { return std::string(tree.queryText("Row[100]/x/y")); },
        [](IPropertyTree &tree) { return xmlOf(tree.queryChildNamed("other")); },
        [](IPropertyTree &tree) {
            return std::to_string(anyName(tree, [](const char *name) { return *name == 'o'; }));
        },
        [](IPropertyTree &tree) { return xmlOf(tree.queryChildNamed("Row")) + xmlOf(&tree); },
        [](IPropertyTree &tree) { return xmlOf(Owned(copyElement(tree, "copy")).get()) + xmlOf(&tree); },
        [](IPropertyTree &tree) {
            tree.addChild("Row", createPTree("Row"));
            return xmlOf(&tree);
        },
        [](IPropertyTree &tree) { return std::to_string(tree.remove("Row")) + xmlOf(&tree); },
    };
    for (const Use use : uses) {
        // Both trees are made anew for each use, as some uses change them and the first access may
        // alter how packed rows are kept.
        const Owned<IPropertyTree> whole = fromXML(text, ipt_caseInsensitive),
                                   packed = fromXML(text, ipt_caseInsensitive, ptr_ignoreWhiteSpace | ptr_packRows);
        EXPECT_EQ(use(*packed), use(*whole)) << &use - uses;
    }

    const Owned<IPropertyTree> shared = fromXML(text, ipt_none, ptr_ignoreWhiteSpace | ptr_packRows);
    std::atomic<unsigned> found{0};
    {
        std::vector<std::jthread> readers;
        for (int i = 0; i < 4; ++i)
            readers.emplace_back([&] { found += shared->queryChildNamed("Row") ? shared->countMatches("Row") : 0; });
    }
    EXPECT_EQ(found, 4u * 200);
}

// The leak checker tells whether what trees keep for a thread goes with it.
TEST(Elements, MayBeReleasedByTheLastObjectOfAThread)
{
    std::string text = "<d>";
    for (int i = 0; i < 3000; ++i)
        text += "<x a='1'/>";
    text += "</d>";
    // A thread of its own starts with nothing kept for it. The temporary object joins at the end
    // of the statement, so the lambda may refer to the text.
    std::jthread([&] {
        static thread_local Owned<IPropertyTree> kept; // there before trees keep anything, and released after that
        kept.take(createPTree("t"));
        // This tree is released at once, which gives the thread thousands of freed elements to
        // keep. The next one lives until the thread ends.
        fromXML(text);
        kept = fromXML(text);
    });
}
