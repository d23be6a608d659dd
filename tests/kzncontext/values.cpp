// Stored values as generated code reads them, and what a client may try with them.

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kzncontext/resultstore.h"
#include "tests/kzncontext/support.h"

#include "platform/loader/queryvalues.h"
#include "platform/rowmem/rowmem.h"

#include <random>

using namespace std::string_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {
constexpr unsigned internal = unsigned(ResultSequenceInternal);

// The runtime allocates the text and the caller has to free it, which `owner` does on return.
// Copying by length keeps zero bytes inside the text. A null text becomes an empty string, which
// requires that its length is 0.
std::string stringOf(ICodeContext &code, const char *name, unsigned sequence = stored)
{
    unsigned len;
    char *text;
    code.getResultString(len, text, name, sequence);
    RtlText owner(text);
    return std::string(text ? text : "", len);
}

// The format of the rows that most dataset tests read: a 4-byte id and a name of variable length.
// It holds nothing of a run, so one object serves several contexts; the allocator is asked of the
// context that is passed in each time.
class Formats
{
public:
    Owned<IOutputMetaData> meta{createRecordMeta("unsigned4 id; string name")};
    IXmlToRowTransformer *xml() { return queryXmlTransformer(meta.get()); }
    Owned<IEngineRowAllocator> allocator(ICodeContext &code)
    {
        return Owned<IEngineRowAllocator>(code.getRowAllocator(meta.get(), 1));
    }
    // Gives the rows as one text, such as "1,Ann; 2,". A null row is the end of a group and
    // becomes " |" without a separator before it, so the entries 1,a then null then 3,c read "1,a
    // |; 3,c".
    std::string read(ICodeContext &code, const char *name, unsigned sequence = stored, bool isGrouped = false)
    {
        size32_t count;
        const byte **rows;
        code.getResultRowset(count, rows, name, sequence, allocator(code).get(), isGrouped, xml(), nullptr);
        std::string text;
        for (size32_t i = 0; i < count; ++i) {
            if (i)
                text += rows[i] ? "; " : "";
            if (rows[i])
                appendRow(text, *meta, rows[i]);
            else
                text += " |";
        }
        // Without rows the array itself can be null. Otherwise the caller owns both the array and
        // the rows, and this call gives up both.
        if (rows)
            rtlReleaseRowset(count, rows);
        return text;
    }
};

TEST(StoredValues, ComeInTheTypeThatIsAskedFor)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    RequestRun run(*query,
                   "<Query><yes>true</yes><n>-42x</n><r>2.5</r><s>Gr\xc3\xbc\xc3\x9f</s><d> 0aFf\n</d><half>0aF</half>"
                   "<bad>0g</bad><dec>12.34</dec></Query>");
    ICodeContext &code = run.code();
    // These getters are lenient. A name that the request lacks gives false, 0 or an empty text
    // instead of an error, and "-42x" below is read up to the first character that does not belong
    // to a number. The request functions in the next test are the strict counterpart.
    EXPECT_TRUE(code.getResultBool("yes", stored));
    EXPECT_FALSE(code.getResultBool("none", stored));
    EXPECT_EQ(code.getResultInt("n", stored), -42);
    EXPECT_EQ(code.getResultInt("none", stored), 0);
    EXPECT_EQ(code.getResultReal("r", stored), 2.5);
    EXPECT_EQ(code.getResultReal("none", stored), 0);
    EXPECT_EQ(stringOf(code, "none"), "");

    // The fixed-length getter fills exactly the 6 characters it is told of, padding "2.5" with
    // three blanks. The seventh element is still the zero of the initializer, and EXPECT_STREQ
    // depends on it.
    char fixed[7] = "xxxxxx";
    code.getResultStringF(6, fixed, "r", stored);
    EXPECT_STREQ(fixed, "2.5   ");
    unsigned len;
    UChar *wide;
    code.getResultUnicode(len, wide, "s", stored);
    std::unique_ptr<UChar, RtlFreer> owner(wide);
    // The length counts UTF-16 units: the text takes 6 bytes of UTF-8 in the request but 4 units
    // here.
    EXPECT_EQ(std::u16string(wide, len), u"Gr\u00fc\u00df");

    void *data;
    code.getResultData(len, data, "d", stored);
    // Hex digits may be in either case and have white space around them. An odd number of digits,
    // as in "0aF", or a letter beyond f is an error instead of a shortened value.
    EXPECT_EQ(std::string(static_cast<char *>(data), len), "\x0a\xff");
    rtlFree(data);
    for (const char *name : {"bad", "half"})
        EXPECT_THAT(errorOf([&] { code.getResultData(len, data, name, stored); }), StartsWith("1409")) << name;

    // The expected bytes come from the runtime's own conversion of the same five characters, so
    // the test does not depend on how a decimal is laid out.
    byte decimal[4], expected[4];
    rtlTextToDecimal(expected, 4, 2, true, 5, "12.34");
    code.getResultDecimal(4, 2, true, decimal, "dec", stored);
    EXPECT_EQ(memcmp(decimal, expected, 4), 0);
}

TEST(StoredValues, NumbersOfARequestAreNumbers)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // What counts as a whole number: an empty text is 0, blanks around it are ignored, and a
    // fraction or exponent is fine as long as the value is whole, as in "+5.0" and "1e3". The
    // smallest 64-bit value is included because its magnitude has no positive 64-bit counterpart.
    const std::tuple<const char *, int64_t, double> numbers[] = {
        {"", 0, 0}, {" 7 ", 7, 7}, {"-9223372036854775808", INT64_MIN, -0x1p63}, {"+5.0", 5, 5}, {"1e3", 1000, 1000}};
    for (auto &[text, integer, real] : numbers) {
        RequestRun run(*query, ("<Query><n>" + std::string(text) + "</n></Query>").c_str());
        EXPECT_EQ(requestInt(&run.code(), "n"), integer) << text;
        EXPECT_EQ(requestReal(&run.code(), "n"), real) << text;
        EXPECT_EQ(requestInt(&run.code(), "none"), 0);
    }
    // Two different refusals. "1.5" is no whole number at all, whereas 9223372036854775808 is one,
    // but exceeds the largest 64-bit value by 1.
    const std::string noNumber = "a whole number", tooLarge = "a whole number that fits into 64 bits";
    const std::pair<const char *, std::string> refused[] = {
        {"abc", noNumber},  {"12abc", noNumber}, {"12                      x", noNumber}, {"true", noNumber},
        {"0x10", noNumber}, {"1.5", noNumber},   {"9223372036854775808", tooLarge},       {"-1e30", tooLarge}};
    for (auto &[text, wanted] : refused) {
        RequestRun run(*query, ("<Query><n>" + std::string(text) + "</n></Query>").c_str());
        EXPECT_EQ(errorOf([&] { requestInt(&run.code(), "n"); }),
                  std::string("1409: Parameter \"n\": \"") + text + "\" is not " + wanted);
    }
    // "1e999" has the form of a number but is beyond the range of a double; it is refused and does
    // not become infinity. A trailing letter is refused after seven digits as well as after eight.
    for (const char *text : {"abc", "1,5", "1e999", "12345678x", "1234567x"}) {
        RequestRun run(*query, ("<Query><n>" + std::string(text) + "</n></Query>").c_str());
        EXPECT_THAT(errorOf([&] { requestReal(&run.code(), "n"); }), EndsWith("\" is not a number"));
    }
    // A null second member means that the text is refused. Accepted decimals keep their digits, so
    // 12.30 does not become 12.3, and "+.05" gains its leading zero. An exponent is refused here,
    // though requestInt takes one.
    const std::pair<const char *, const char *> decimals[] = {
        {"", "0"},          {" 12.30\n", "12.30"}, {"-5", "-5"},   {"+.05", "0.05"}, {"12,3x", nullptr},
        {"12.3x", nullptr}, {"1.2.3", nullptr},    {".", nullptr}, {"1e3", nullptr}};
    for (auto &[text, digits] : decimals) {
        RequestRun run(*query, ("<Query><n>" + std::string(text) + "</n></Query>").c_str());
        StringBuffer value;
        const std::string error = errorOf([&] { requestDecimal(&run.code(), "n").appendText(value); });
        EXPECT_EQ(digits ? value.text() : error,
                  digits ? digits
                         : "1409: Parameter \"n\": \"" + std::string(text) + "\" is not a decimal such as 12.30");
    }
    RequestRun negative(*query, "<Query><n>-1</n></Query>");
    EXPECT_EQ(errorOf([&] { requestCount(&negative.code(), "n"); }),
              "1409: Parameter \"n\" has to be 0 or more, not -1");
    // An element with a Row inside is a dataset, which none of the single-value functions may
    // flatten into text. The value "own" was set by the run as a double and has to come back as
    // exactly 0.1.
    RequestRun run(*query, "<Query><n><Row><a>1</a></Row></n></Query>");
    run.code().setResultReal("own", stored, 0.1);
    EXPECT_EQ(requestReal(&run.code(), "own"), 0.1);
    const std::function<void()> reads[] = {[&] { requestInt(&run.code(), "n"); },
                                           [&] { requestBool(&run.code(), "n"); },
                                           [&] { requestText(&run.code(), "n"); }};
    for (auto &read : reads)
        EXPECT_EQ(errorOf(read), "1409: n has to be a single value");
    bool isAll;
    unsigned length;
    void *data;
    EXPECT_THAT(errorOf([&] { run.code().getResultSet(isAll, length, data, "n", stored, nullptr, nullptr); }),
                HasSubstr("n is a set: each of its items has to be a single value"));
    // As JSON has [""], which is no less a value than ["a"] is
    EXPECT_EQ(requestInt(&RequestRun(*query, "<Query><n><Item/></n></Query>").code(), "n"), 0);
}

TEST(StoredValues, TheRunReadsBackWhatItWrote)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // The request already has an "n" whose attributes claim that it refers to kept rows. The first
    // write under that name has to replace the attributes along with the value, or the read after
    // it would follow the stale id.
    RequestRun run(*query, "<Query><n format='deserialized' id='0'>1</n></Query>");
    ICodeContext &code = run.code();
    for (unsigned sequence : {stored, internal, unsigned(ResultSequencePersist)}) {
        code.setResultInt("n", sequence, INT64_MIN, 8);
        EXPECT_EQ(code.getResultInt("n", sequence), INT64_MIN);
        code.setResultReal("r", sequence, 0.1);
        EXPECT_EQ(code.getResultReal("r", sequence), 0.1);
        // The byte ff cannot occur in UTF-8, so this shows that a string's bytes come back as they
        // were, without being checked or converted.
        code.setResultVarString("s", sequence, "a\xff");
        EXPECT_EQ(stringOf(code, "s", sequence), "a\xff");
        code.setResultVarUnicode("u", sequence, u"\u00fc");
        EXPECT_EQ(stringOf(code, "u", sequence), "\xc3\xbc");
        code.setResultData("d", sequence, 2, "\x0a\xff");
        // Binary data that is read as a string becomes upper-case hex digits, two for each byte.
        EXPECT_EQ(stringOf(code, "d", sequence), "0AFF");

        code.setResultSet("set", sequence, true, 3, "abc", nullptr);
        bool isAll;
        unsigned len;
        void *data;
        code.getResultSet(isAll, len, data, "set", sequence, nullptr, nullptr);
        EXPECT_TRUE(isAll);
        EXPECT_EQ(std::string(static_cast<char *>(data), len), "abc");
        rtlFree(data);

        // Each round first replaces the rows and then extends them. The second round must not see
        // the first: the result is "b+", where extending throughout would give "a+b+".
        for (const char *rows : {"a", "b"}) { // as a build that is tried again
            run.context->queryGlobalCodeContext()->setResultDataset("rows", sequence, 1, rows, 1, false);
            run.context->queryGlobalCodeContext()->setResultDataset("rows", sequence, 1, "+", 1, true);
        }
        code.getResultRaw(len, data, "rows", sequence, nullptr, nullptr);
        EXPECT_EQ(std::string(static_cast<char *>(data), len), "b+");
        rtlFree(data);

        // A decimal is kept as its bytes, without a conversion between sizes. Reading 3 stored
        // bytes into 4 has to fail, and the message quotes the condition on the lengths.
        byte decimal[3] = {1, 2, 0x3c};
        code.setResultDecimal("dec", sequence, 3, 0, true, decimal);
        byte longer[4];
        EXPECT_THAT(errorOf([&] { code.getResultDecimal(4, 0, true, longer, "dec", sequence); }),
                    HasSubstr("m.length() == tlen"));
    }
    // None of the three sequences is meant for the client, so writing to them must leave the reply
    // empty.
    EXPECT_EQ(run.reply->sent, "");
}

TEST(StoredValues, DatasetsComeAsRows)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    RequestRun run(*query, "<Query><people><Row><id>1</id><name>Ann</name></Row><Row><id>2</id></Row></people>"
                           "<odd format='zip'/><lines format='csv'>7,Bob\n</lines></Query>");
    ICodeContext &code = run.code();
    Formats formats;
    EXPECT_EQ(formats.read(code, "people"), "1,Ann; 2,");

    // Here the rows have no Row element around them; each repetition of a name is a row. Fields
    // that are missing get 0 or an empty text, so <late/> is the row "0,". An element with plain
    // text next to one with fields, as in "mixed", makes the whole read fail.
    RequestRun plain(*query, "<Query><two><id>1</id></two><two><name>Ann</name></two><late/><late><id>2</id></late>"
                             "<mixed><id>1</id></mixed><mixed>DE</mixed>"
                             "<bad><id>1</id></bad><bad><id>x</id></bad><set>x</set><set>y</set><one>x</one><no/>"
                             "<wrapped><Item>x</Item><Item/></wrapped></Query>");
    EXPECT_EQ(formats.read(plain.code(), "two"), "1,; 0,Ann");
    EXPECT_EQ(formats.read(plain.code(), "late"), "0,; 2,");
    EXPECT_THAT(errorOf([&] { formats.read(plain.code(), "bad"); }),
                HasSubstr("bad: Field \"id\": \"x\" is not a valid unsigned4"));
    EXPECT_THAT(errorOf([&] { formats.read(plain.code(), "mixed"); }), HasSubstr("one of its values is not a row"));
    Owned<IOutputMetaData> item(createRecordMeta("string item"));
    // The items of a string set follow each other as a 4-byte length and the characters, so "x"
    // takes 5 bytes and an empty Item 4 zero bytes. One element, repeated ones and Item children
    // all form a set; an empty or missing one has no bytes. The s suffix keeps the zeros, at which
    // a plain C string would end.
    for (auto [name, bytes] : {std::pair{"set", "\1\0\0\0x\1\0\0\0y"s},
                               {"one", "\1\0\0\0x"s},
                               {"no", ""s},
                               {"wrapped", "\1\0\0\0x\0\0\0\0"s},
                               {"none", ""s}}) {
        bool isAll;
        unsigned len;
        void *data;
        plain.code().getResultSet(isAll, len, data, name, stored, queryXmlTransformer(item.get()), nullptr);
        EXPECT_EQ(std::string(static_cast<char *>(data), len), bytes) << name;
        EXPECT_FALSE(isAll);
        rtlFree(data);
    }

    unsigned len;
    void *data;
    code.getResultRaw(len, data, "people", stored, formats.xml(), nullptr);
    // The first row takes 4 bytes for the id, 4 for the length and 3 for "Ann"; the second has an
    // empty name and takes 8. That makes 19.
    EXPECT_EQ(len, 8 + 3 + 8u);
    run.context->appendResultRawContext("copy", 5, int(len), data, 2, false, true);
    rtlFree(data);
    EXPECT_EQ(formats.read(code, "copy", 5), "1,Ann; 2,");
    // Unlike a single value, a missing dataset is an error. The text tells the client how to send
    // no rows on purpose.
    EXPECT_THAT(errorOf([&] { formats.read(code, "none"); }),
                StartsWith("1409: Failed to retrieve data value \"none\".  [Failed to retrieve data value none.  [the "
                           "request does not have it. To send no rows, send []]]"));
}

/// Agents cannot check them, because access rules hold for clients, and servers do not know the format.
TEST(StoredValues, AgentsOnlyGetRowsThatTheClientMaySend)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // The cast goes from one interface of the context to another. As it is a cast to a reference,
    // a context without the agent interface would throw here instead of giving null.
    const auto sendToAgents = [](RequestRun &run) {
        MemoryBuffer values;
        dynamic_cast<IQuirnAgentContext &>(*run.code().queryEngineContext()).serializeValues(values, true);
    };
    RequestRun readable(*query, "<Query><people><Row><id>1</id></Row></people></Query>");
    sendToAgents(readable);
    // Inside this test the name `stored` is this run and hides the sequence constant. Its rows are
    // raw bytes, which ReplyRecord::checkRows cannot read and therefore refuses with 1418.
    RequestRun stored(*query, "<Query><people format='raw'/></Query>");
    EXPECT_EQ(codeOf([&] { sendToAgents(stored); }), 1418);
}

/// Not as a value that does not fit, for which the client would be to blame.
TEST(StoredValues, ReadingThemAfterTheTimeLimitFailsAsLate)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    query->options.timeLimit = 1;
    RequestRun run(*query, "<Query><people><Row><id>1</id></Row></people></Query>");
    // The limit of 1 has passed before the first read begins, so the failure does not depend on
    // how fast the reads are.
    sleepMs(3);
    Formats formats;
    EXPECT_THAT(errorOf([&] {
                    for (int i = 0; i < 100; ++i) // the clock is not read each time
                        formats.read(run.code(), "people");
                }),
                StartsWith("1407: "));
}

TEST(StoredValues, KeptRowsAreExtendedAndReplaced)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    query->options.failOnLeaks = true;
    RequestRun run(*query, "<Query/>");
    Formats formats;
    // Hands rows to the context as a graph would. `parsed` gives up its references when the lambda
    // ends, so each row in the array needs one of its own; null entries, which end groups, have
    // none. The lambda does not release the array, as it passes to the context.
    auto append = [&](const char *text, bool extend) {
        auto allocator = formats.allocator(run.code());
        quirnmem::RowArray parsed;
        parseRows(parsed, *allocator, text);
        const byte **rows = allocator->allocateRowset(parsed.length());
        for (unsigned i = 0; i < parsed.length(); ++i) {
            rows[i] = static_cast<const byte *>(parsed.item(i));
            if (rows[i])
                quirnmem::linkRow(rows[i]);
        }
        run.context->appendResultDeserialized("kept", 2, parsed.length(), rows, extend, formats.meta.get());
    };
    // Extending a result that does not exist yet creates it, so the first of several writers needs
    // no special case.
    append("1,a; 2,b", true);
    append("3,c", true);
    EXPECT_EQ(formats.read(run.code(), "kept", 2), "1,a; 2,b; 3,c");
    append("4,d", false);
    EXPECT_EQ(formats.read(run.code(), "kept", 2), "4,d");

    // The same two fields in the other order. Kept rows are passed on as they are in memory, so a
    // reader that expects another layout has to be refused instead of misreading them.
    Owned<IOutputMetaData> other(createRecordMeta("string name; unsigned4 id"));
    Owned<IEngineRowAllocator> allocator(run.code().getRowAllocator(other.get(), 1));
    size32_t count;
    const byte **rows;
    EXPECT_THAT(errorOf([&] {
                    run.code().getResultRowset(count, rows, "kept", 2, allocator.get(), false, formats.xml(), nullptr);
                }),
                HasSubstr("do not have the expected format"));
}

TEST(StoredValues, GroupedRowsAsBytes)
{
    Owned<IOutputMetaData> meta(createRecordMeta("unsigned1 id", true));
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    RequestRun run(*query, "<Query/>");
    Owned<IEngineRowAllocator> allocator(run.code().getRowAllocator(meta.get(), 1));
    Owned<IDeserializedResultStore> store(createDeserializedResultStore());
    quirnmem::RowArray parsed;
    // The text gives four entries: 1, 2, a null that ends the group, and 3. The array has a fifth,
    // which stands for the end of the second group.
    parseRows(parsed, *allocator, "1; 2 | 3");
    const byte **rows = allocator->allocateRowset(5);
    for (unsigned i = 0; i < 4; ++i) {
        rows[i] = static_cast<const byte *>(parsed.item(i));
        if (rows[i])
            quirnmem::linkRow(rows[i]);
    }
    ASSERT_EQ(store->addResult(5, rows, meta.get()), 0);
    unsigned len;
    void *data;
    store->serialize(len, data, 0, &run.code());
    // From the second entry on, a byte precedes each: 0 before a row, 1 for the end of a group. So
    // the entries 1, 2, null, 3, null become 1, then 0 2, then 1, then 0 3, then 1, seven bytes in
    // all. The raw format read below differs: its flag follows the row.
    EXPECT_EQ(std::string(static_cast<char *>(data), len), std::string("\1\0\2\1\0\3\1", 7));
    rtlFree(data);
    EXPECT_NE(errorOf([&] { store->serialize(len, data, 1, &run.code()); }), "");

    // Behind each row stands whether its group ends
    run.context->appendResultRawContext("raw", 1, 6, "\1\0\2\1\3\1", 3, false, true);
    size32_t count;
    run.code().getResultRowset(count, rows, "raw", 1, allocator.get(), true, nullptr, nullptr);
    // Three rows were stored, but two of them have a flag of 1 behind them, and each of these adds
    // a null entry: 1, 2, null, 3, null.
    ASSERT_EQ(count, 5u);
    EXPECT_TRUE(rows[0] && rows[1] && !rows[2] && rows[3] && !rows[4]);
    rtlReleaseRowset(count, rows);
}

TEST(StoredValues, AClientCannotPassBytesForWhatTheyAreNot)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // "AQAAAP////8=": id 1, and a name of 4 GB
    RequestRun run(*query, "<Query><kept format='deserialized' id='0'/><far format='deserialized' id='99'/>"
                           "<bytes format='raw' __binary__='base64'>AQAAAP////8=</bytes>"
                           "<short __binary__='base64'>AQ==</short><streamed id='x'/></Query>");
    ICodeContext &code = run.code();
    Formats formats;
    unsigned len;
    void *data;
    bool isAll;
    // Each of these elements claims in its attributes to be something that a run makes itself. The
    // read has to end with 1409, without looking up the id or believing the length that the bytes
    // state.
    for (const char *name : {"kept", "far", "bytes", "streamed"})
        EXPECT_THAT(errorOf([&] { formats.read(code, name); }), StartsWith("1409")) << name;
    for (const char *name : {"kept", "far", "bytes", "short"}) {
        EXPECT_THAT(errorOf([&] { code.getResultRaw(len, data, name, stored, formats.xml(), nullptr); }),
                    StartsWith("1409: Failed to retrieve data value"))
            << name;
        EXPECT_THAT(errorOf([&] { code.getResultSet(isAll, len, data, name, stored, formats.xml(), nullptr); }),
                    StartsWith("1409: Failed to retrieve set"))
            << name;
    }
    EXPECT_EQ(codeOf([&] { code.getResultReal("short", stored); }), errorBadData);
}

/// Whatever the bytes are, reading them gives rows or an error. Run it under the address sanitizer.
TEST(StoredValues, DamagedBytesFailTheReadAlone)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    RequestRun run(*query, "<Query/>");
    ICodeContext &code = run.code();
    // The format has a fixed field, a string, a set and a nested dataset, so that damage can hit
    // lengths at several depths as well as plain values.
    Owned<IOutputMetaData> meta(
        createRecordMeta("unsigned2 id; string name; set<string> tags; dataset{string2 code; data value} parts", true));
    Owned<IEngineRowAllocator> allocator(code.getRowAllocator(meta.get(), 1));

    const char *xml =
        "<all><Row><id>1</id><name>Ann</name><tags><Item>x</Item><Item>yz</Item></tags><parts><Row><code>ab"
        "</code><value>0102</value></Row><Row/></parts></Row></all>";
    run.context->setResultXml("all", 1, xml);
    size32_t count;
    const byte **rows;
    code.getResultRowset(count, rows, "all", 1, allocator.get(), false, queryXmlTransformer(meta.get()), nullptr);
    ASSERT_EQ(count, 1u);
    MemoryBuffer good;
    CVundDemoRowSerializer target(good);
    Owned<IOutputRowSerializer> serializer(allocator->createDiskSerializer(&code));
    // Three copies of the row, each followed by its group flag. The middle one has the flag set,
    // so intact bytes hold a group of two rows and one of a single row.
    for (int i = 0; i < 3; ++i) {
        serializer->serialize(target, rows[0]);
        good.append(byte(i == 1));
    }
    rtlReleaseRowset(count, rows);

    // The seed is fixed, and the standard defines the numbers of this generator, so a failing
    // attempt is the same one in the next run.
    std::mt19937 random(4711);
    unsigned read = 0, refused = 0;
    for (unsigned attempt = 0; attempt < 20000; ++attempt) {
        std::string bytes(reinterpret_cast<const char *>(good.toByteArray()), good.length());
        // One attempt in four is cut to a shorter length, which can be 0. Then up to three bytes
        // change, a third of them to values from 0 to 3, which fit a length or a flag and so get
        // further into the reader than random ones. About 3 of 16 attempts, some 3750, stay
        // undamaged.
        if (random() % 4 == 0)
            bytes.resize(random() % bytes.size());
        for (unsigned changes = random() % 4; changes && !bytes.empty(); --changes)
            bytes[random() % bytes.size()] = char(random() % 3 ? random() : random() % 4);
        run.request->writeBinary("damaged", size32_t(bytes.size()), bytes.data());
        run.request->writeText("damaged/@format", "raw");
        try {
            // Whether the bytes are read as grouped is random too, so the flags are also met by a
            // reader that does not expect them.
            code.getResultRowset(count, rows, "damaged", stored, allocator.get(), random() % 2, nullptr, nullptr);
            if (rows)
                rtlReleaseRowset(count, rows);
            ++read;
        } catch (IException *e) {
            EXPECT_EQ(e->errorCode(), 1409);
            e->Release();
            ++refused;
        }
    }
    // Both outcomes have to be frequent. If nearly all attempts ended the same way, the loop would
    // say little about the other path.
    EXPECT_GT(read, 1000u);
    EXPECT_GT(refused, 1000u);
    // A read that fails halfway has already built some rows or parts of them. These have to be
    // released by the read itself, as the caller gets no array to release.
    EXPECT_FALSE(run.context->queryRowManager().hasLiveRows());
}
} // namespace
