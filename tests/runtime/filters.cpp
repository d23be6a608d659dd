#include "platform/runtime/fieldranges.h"
#include "platform/runtime/filter.h"
#include "platform/runtime/order.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/storedfilter.h"
#include "platform/runtime/textwriters.h"
#include "platform/runtime/transform.h"
#include "platform/runtime/translate.h"
#include "support.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <random>

using quirnmem::OwnedRow;

TEST(FieldFilter, ConditionsAreNormalized)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("unsigned1 n; string s; string3 f; real4 r; decimal5_2 d; bool b; data2 x; bigint2 g"));
    const char *cases[][2] = {
        {"n=5,1..3,(3..7),9", "n=1..7),9"},
        {"n = *", "n=*"},
        {"N=(3..3),7..2", "n="},
        {"n=300", "n="},
        {"n=-5..2.5", "n=..2"},
        {"n=250..300", "n=250.."},
        {"n=2.5", "n="},
        {"n=2.5..9", "n=(2..9"},
        {"n=..,5", "n=*"},
        {"s='a,b''c',..m", "s=..m"},
        {"s='a,b''c'", "s='a,b''c'"},
        {"f=abcd..", "f=(abc.."},
        {"f=abcd", "f="},
        {"r=0.1", "r=0.1"},
        {"d=1.005..2", "d=1.01..2.00"},
        {"b=true", "b=true"},
        {"b=-1..3", "b=false..true"},
        {"b=-3..0.5", "b=false"},
        {"b=0.5", "b="},
        {"b=2", "b="},
        {"x=01ab", "x=01AB"},
        {"g=-3..(", nullptr},
        {"n", nullptr},
        {"q=1", nullptr},
        {"n=a", nullptr},
        {"n=1-2", nullptr},
        {"n=1 2", nullptr},
        {"n=1...5", nullptr},
        {"n=(5)", nullptr},
        {"s='a", nullptr},
        {"x=0", nullptr},
    };
    for (auto &[condition, described] : cases) {
        StringBuffer text;
        std::string error = errorOf([&, given = condition] {
            Owned<IFieldFilter> filter(createFieldFilter(*meta->queryTypeInfo(), given));
            filter->describe(text);
            MemoryBuffer stored, cut;
            serializeFilter(*meta->queryTypeInfo(), *filter, stored);
            cut.append(stored.length() - 1, stored.toByteArray());
            StringBuffer restored;
            Owned<IFieldFilter>(deserializeFilter(*meta->queryTypeInfo(), stored))->describe(restored);
            EXPECT_STREQ(restored.text(), text.text());
            EXPECT_NE(errorOf([&] { deserializeFilter(*meta->queryTypeInfo(), cut)->Release(); }), "") << given;
        });
        if (described)
            EXPECT_STREQ(text.text(), described) << condition << " " << error;
        else
            EXPECT_EQ(error.find(": Field filter"), 4) << condition;
    }
}

// Sorted rows in memory, as an index keeps them
class SortedRows : public ISourceRowCursor
{
public:
    SortedRows(const RtlRecord &record, std::vector<const byte *> rows) : view(record), rows(std::move(rows)) {}
    const byte *findNext(const RowCursor &cursor) override
    {
        seeks++;
        size_t low = at + 1, high = rows.size();
        while (low < high) {
            size_t middle = (low + high) / 2;
            view.setRow(rows[middle], cursor.countFieldsNeeded());
            if (cursor.compareWithWanted(view) < 0)
                low = middle + 1;
            else
                high = middle;
        }
        at = low;
        return at < rows.size() ? rows[at] : nullptr;
    }
    const byte *next() override { return ++at < rows.size() ? rows[at] : nullptr; }
    void reset() override { at = size_t(-1); }
    unsigned seeks = 0;

private:
    RtlDynRow view;
    std::vector<const byte *> rows;
    size_t at = size_t(-1);
};

TEST_F(RowTest, SearchFindsExactlyTheMatchingRows)
{
    Owned<IOutputMetaData> meta(createRecordMeta("int4 a; string b; unsigned1 c"));
    const RtlRecord &record = *meta->queryTypeInfo();
    std::mt19937 random(1);
    std::vector<OwnedRow> all;
    for (int i = 0; i < 3000; i++)
        all.push_back(make(meta.get(), [&](RtlRowWriter &out) {
            return out.put(int(random() % 20))
                .put(std::string(random() % 3, char('a' + random() % 5)))
                .put(random() % 10)
                .finish();
        }));
    RtlFieldOrder order(record, "a,b,c");
    std::sort(all.begin(), all.end(),
              [&](const OwnedRow &l, const OwnedRow &r) { return order.docompare(l.get(), r.get()) < 0; });
    std::vector<const byte *> rows;
    for (const OwnedRow &row : all)
        rows.push_back(static_cast<const byte *>(row.get()));

    const char *as[] = {"a=*", "a=3", "a=2,5..7,(9..12)", "a=..4,19", "a=25", "a=(18.."};
    const char *bs[] = {"b=*", "b=a,cc", "b=(a..c)", "b=''", "b=dd.."};
    const char *cs[] = {"c=*", "c=0", "c=3..5,9", "c=(9.."};
    for (const char *a : as)
        for (const char *b : bs)
            for (const char *c : cs) {
                RowFilter filter;
                for (const char *condition : {c, a, b})
                    filter.addFilter(createFieldFilter(record, condition));
                std::vector<const byte *> wanted, found;
                RtlDynRow view(record);
                for (const byte *row : rows) {
                    view.setRow(row, filter.countFieldsNeeded());
                    if (filter.matches(view))
                        wanted.push_back(row);
                }
                SortedRows source(record, rows);
                UnsignedArray fields;
                for (unsigned f : {0, 1, 2})
                    fields.append(f);
                KeySearcher searcher(record, fields, filter, &source);
                while (searcher.next())
                    found.push_back(searcher.queryRow());
                ASSERT_EQ(found, wanted) << a << " " << b << " " << c;
                // A seek for each range begin, not for each row: at most one a step of the leading fields
                EXPECT_LE(source.seeks, 20u * 12 * 3 + 2) << a << " " << b << " " << c;
            }

    RowFilter filter, leading;
    filter.addFilter(createFieldFilter(record, "c=1"));
    filter.addFilter(createFieldFilter(record, "a=1"));
    UnsignedArray fields;
    fields.append(0);
    fields.append(1);
    fields.append(2);
    filter.extractMemKeyFilter(fields, leading);
    EXPECT_EQ(leading.numFilters(), 1u); // b has no condition
    EXPECT_EQ(filter.countFieldsNeeded(), 3u);
}

// ---- Translation -----------------------------------------------------------------------------------------------

class Positions : public UnexpectedVirtualFieldCallback
{
    uint64_t getFilePosition(const void *) override { return 1234; }
    const char *queryLogicalFilename(const void *) override { return "file"; }
};

TEST_F(RowTest, RowsAreTranslatedByName)
{
    Owned<IOutputMetaData> stored(
        createRecordMeta("bigunsigned4 id; string3 code; payload: int2 n; string text; inline{int4 x} rows"));
    OwnedRow row = make(stored.get(), [](RtlRowWriter &out) {
        return out.put(9)
            .put(std::string_view("abc"))
            .put(-3)
            .put(std::string_view("long"))
            .putInline(4, "\5\0\0\0")
            .finish();
    });
    struct
    {
        const char *wanted, *xml;
        bool possible, needed, keyed, missing;
    } cases[] = {
        {"bigunsigned4 id; string3 code; payload: int2 n; string text; inline{int4 x} rows",
         "<id>9</id><code>abc</code><n>-3</n><text>long</text><rows><Row><x>5</x></Row></rows>", true, false, false,
         false},
        {"bigunsigned4 id; string3 code; payload: string text; int8 n; bool extra",
         "<id>9</id><code>abc</code><text>long</text><n>-3</n><extra>false</extra>", true, true, false, true},
        {"string4 id; unsigned8 pos @fileposition; string name @filename; dataset{string x; int4 y} rows",
         "<id>9</id><pos>1234</pos><name>file</name><rows><Row><x>5</x><y>0</y></Row></rows>", true, true, true, false},
        {"data4 id", nullptr, false, true, true, false},
        {"int4 rows", nullptr, false, true, true, false},
    };
    Positions positions;
    for (auto &c : cases) {
        Owned<IOutputMetaData> wanted(createRecordMeta(c.wanted));
        Owned<IDynamicTransform> translator(createRecordTranslator(*stored->queryTypeInfo(), *wanted->queryTypeInfo()));
        EXPECT_EQ(translator->isPossible(), c.possible) << c.wanted;
        EXPECT_EQ(translator->isNeeded(), c.needed) << c.wanted;
        EXPECT_EQ(translator->changesKeyedFields(), c.keyed) << c.wanted;
        EXPECT_EQ(translator->addsMissingFields(), c.missing) << c.wanted;
        if (!c.possible)
            continue;
        RtlDynamicRowBuilder builder(&allocatorOf(wanted.get()));
        OwnedRow made(builder.finish(translator->translate(builder, positions, static_cast<const byte *>(row.get()))));
        CommonXmlWriter xml(XWFnoindent);
        wanted->toXML(static_cast<const byte *>(made.get()), xml);
        EXPECT_STREQ(xml.str(), c.xml);

        MemoryBuffer buffer;
        buffer.append('x');
        size32_t size = translator->translate(buffer, positions, static_cast<const byte *>(row.get()));
        ASSERT_EQ(buffer.length(), size + 1);
        EXPECT_EQ(std::string(reinterpret_cast<const char *>(buffer.toByteArray()) + 1, size),
                  storedBytes(wanted.get(), made.get()));
    }
}

TEST(Filters, OfNumbersAreThoseOfTheirText)
{
    Owned<IOutputMetaData> meta(createRecordMeta("unsigned1 a; int2 b; bigunsigned4 c; real8 d; string e; bigint8 f"));
    const RtlRecord &record = *meta->queryTypeInfo();
    const int64_t values[] = {0, 7, 255, 256, -1, INT64_MIN, INT64_MAX};
    for (int64_t low : values)
        for (int64_t high : values)
            for (const char *field : {"a", "b", "c", "d", "e", "f"}) {
                const std::string condition =
                    field + ("=" + std::to_string(low)) + (low == high ? "" : ".." + std::to_string(high));
                SCOPED_TRACE(condition);
                Owned<IFieldFilter> direct(createIntegerFilter(record, field, low, high));
                Owned<IFieldFilter> parsed(createFieldFilter(record, condition.c_str()));
                ASSERT_EQ(direct->getNumRanges(), parsed->getNumRanges());
                bool included, isOpen = false; // as the field has no number that is so low or high
                if (parsed->getNumRanges()) {
                    for (const byte *end : {parsed->queryLow(0, included), parsed->queryHigh(0, included)}) {
                        EXPECT_TRUE(!end || direct->compareWithRange(end, 0) == 0);
                        isOpen |= !end;
                    }
                }
                StringBuffer directText, parsedText;
                direct->describe(directText);
                EXPECT_TRUE(isOpen || !strcmp(directText.text(), parsed->describe(parsedText).text()))
                    << directText.text();
                for (int64_t value : {0L, 6L, 7L, 8L, 254L, 255L, 256L, -1L, -32768L, 32767L, 4294967295L, INT64_MAX}) {
                    Owned<IFieldFilter> equal(
                        createFieldFilter(record, (field + ("=" + std::to_string(value))).c_str()));
                    bool included;
                    const byte *stored = equal->getNumRanges() ? equal->queryLow(0, included) : nullptr;
                    EXPECT_TRUE(!stored || direct->matches(stored) == parsed->matches(stored)) << value;
                }
            }
    EXPECT_TRUE(errorOf([&] { createIntegerFilter(record, "missing", 1, 1); }).starts_with("3103: Field filter"));
}

TEST(Filters, OfTextsAreThoseOfTheirCondition)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("string4 fixed; string open; unsigned1 number; data2 bytes; data all"));
    const RtlRecord &record = *meta->queryTypeInfo();
    const struct
    {
        const char *field, *low, *high, *condition;
    } cases[] = {{"fixed", "ab", "ab\xff", "='ab'..'ab\xff'"},
                 {"fixed", "it's", "it's", "='it''s'"},
                 {"fixed", "abcde", "abcde", "='abcde'"}, // longer than the field: nothing equals it
                 {"fixed", "abcde", "b", "='abcde'..'b'"},
                 {"fixed", "b", "a", "='b'..'a'"},
                 {"open", "", "", "=''"},
                 {"open", "a ", "abcdef", "='a '..'abcdef'"},
                 {"number", "5", "300", "=5..300"},
                 {"bytes", "00AB", "00AB", "=00AB"}};
    for (const auto &[field, low, high, condition] : cases) {
        SCOPED_TRACE(condition);
        Owned<IFieldFilter> direct(createTextFilter(record, field, low, high));
        Owned<IFieldFilter> parsed(createFieldFilter(record, (std::string(field) + condition).c_str()));
        StringBuffer directText, parsedText;
        EXPECT_STREQ(direct->describe(directText).text(), parsed->describe(parsedText).text());
        ASSERT_EQ(direct->getNumRanges(), parsed->getNumRanges());
    }
    const char *prefixes[][3] = {{"fixed", "ab", "fixed=ab*"},
                                 {"open", "ab", "open=ab*"},
                                 {"bytes", "a", "bytes=A000..AFFF"},
                                 {"bytes", "00ab", "bytes=00AB"},
                                 {"all", "00a", "all=00A0..00AFFFFFFFFFFFFFFFFF"}};
    for (const auto &[field, begin, condition] : prefixes) {
        StringBuffer text;
        Owned<IFieldFilter>(createPrefixFilter(record, field, begin))->describe(text);
        EXPECT_STREQ(text.text(), condition);
    }
    constexpr const char *withEmptyData = "all='',6666,66666677"; // as other nodes are sent it
    StringBuffer sent;
    EXPECT_STREQ(Owned<IFieldFilter>(createFieldFilter(record, withEmptyData))->describe(sent).text(), withEmptyData);
    EXPECT_TRUE(errorOf([&] { createTextFilter(record, "missing", "a", "b"); }).starts_with("3103: Field filter"));
}

// A join fills the same ones for one row after another, mostly with values of the same fields.
TEST(FieldRanges, AreThoseThatWereAddedLast)
{
    Owned<IOutputMetaData> meta(createRecordMeta("bigunsigned4 a; string6 b; bigint2 c; string120 wide; unsigned4 far; "
                                                 "string open; int4 behind; unsigned1 last"));
    const RtlRecord &record = *meta->queryTypeInfo();
    std::mt19937 random(3);
    FieldRanges used;
    std::vector<unsigned> fields;
    for (unsigned round = 0; round < 2000; round++) {
        if (random() % 3 == 0) {
            fields.clear();
            for (unsigned i = random() % 7; i; i--)
                fields.push_back(unsigned(random() % record.countFields()));
            if (random() % 2)
                std::sort(fields.begin(), fields.end());
        }
        std::vector<std::string> wanted;
        used.clear();
        for (const unsigned field : fields) {
            const char *name = record.nameOf(field);
            const unsigned low = random() % 100, high = low + random() % 2;
            const std::string lowText = std::to_string(100 + low), highText = std::to_string(100 + high);
            const bool isText = record.typeOf(field).isText();
            const bool isAdded =
                isText ? used.addTexts(record, name, lowText, highText) : used.addIntegers(record, name, low, high);
            if (!isAdded) // no room, or a text of any length
                continue;
            Owned<IFieldFilter> filter(isText ? createTextFilter(record, name, lowText, highText)
                                              : createIntegerFilter(record, name, low, high));
            StringBuffer text;
            const auto place = std::upper_bound(wanted.begin(), wanted.end(), char('0' + field),
                                                [](char sign, const std::string &other) { return sign < other[0]; });
            wanted.insert(place, char('0' + field) + std::string(filter->describe(text).text()));
        }
        const FieldRanges copy(used);
        for (const FieldRanges *ranges : {static_cast<const FieldRanges *>(&used), &copy}) {
            ASSERT_EQ(ranges->count(), wanted.size());
            for (unsigned i = 0; i < ranges->count(); i++) {
                StringBuffer text;
                Owned<IFieldFilter>(ranges->createFilter(record, i))->describe(text);
                ASSERT_EQ(char('0' + ranges->fieldOf(i)) + std::string(text.text()), wanted[i]) << "round " << round;
            }
        }
    }
}

// Numbers with fractions are those of the condition that names them.
TEST(FieldRanges, OfRealsAcceptWhatTheirTextsDo)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("decimal9_2 a; udecimal6_3 b; real4 c; real8 d; int2 e; bigunsigned1 f; "
                         "decimal20_18 g; decimal15_15 h; bigint8 i"));
    const RtlRecord &record = *meta->queryTypeInfo();
    std::mt19937 random(5);
    const auto number = [&] {
        const double scale = std::pow(10, random() % 5);
        return (int(random() % 61) - 30) / scale * (random() % 9 ? 1 : 1000);
    };
    const auto textOf = [](double value) {
        char text[40];
        return std::string(text, std::to_chars(text, std::end(text), value).ptr);
    };
    unsigned numAdded = 0, numMatches = 0;
    FieldRanges ranges;
    for (unsigned round = 0; round < 20000; round++) {
        const unsigned field = unsigned(random() % record.countFields());
        const RtlFieldType &type = record.typeOf(field);
        const double low = number(), high = random() % 3 ? low + std::fabs(number()) : low;
        ranges.clear();
        if (!ranges.addReals(record, record.nameOf(field), low, high))
            continue;
        ++numAdded;
        const std::string condition = record.nameOf(field) + ("=" + textOf(low)) + ".." + textOf(high);
        const Owned<IFieldFilter> made(ranges.createFilter(record, 0)),
            wanted(createFieldFilter(record, condition.c_str()));
        for (const double near : {low, high, (low + high) / 2, low - 0.001, high + 0.01, number()}) {
            byte value[16];
            if (!rtlStoreNumber(type, value, near))
                continue;
            ASSERT_EQ(made->matches(value), wanted->matches(value)) << type.text << " " << condition << " " << near;
            numMatches += made->matches(value);
        }
    }
    EXPECT_GT(numAdded, 5000u);
    EXPECT_GT(numMatches, 5000u);
}

// So do those of a condition with one range, whose ends may be open or left out.
TEST(FieldRanges, OfAConditionAcceptWhatItDoes)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("int1 a; unsigned1 b; int4 c; unsigned8 d; bigint3 e; bigunsigned8 f; "
                         "decimal4_1 g; udecimal5_2 h; decimal32_0 i; string2 j; data2 k; bool l; real8 m"));
    const RtlRecord &record = *meta->queryTypeInfo();
    std::mt19937 random(7);
    const char *const numbers[] = {"-128", "-1",  "0",   "1",    "1.5",   "127",      "128",
                                   "255",  "256", "300", "1e10", "-8e99", "-8388608", "18446744073709551615"};
    const char *const texts[] = {"00", "01", "30", "3031", "ff", "FFFF"}; // of data, too
    const auto any = [&](const RtlFieldType &type) {
        return type.isNumber() ? numbers[random() % std::size(numbers)] : texts[random() % std::size(texts)];
    };
    std::vector<unsigned> numAdded(record.countFields());
    FieldRanges ranges;
    for (unsigned round = 0; round < 20000; round++) {
        const auto field = unsigned(random() % record.countFields());
        const RtlFieldType &type = record.typeOf(field);
        const unsigned form = unsigned(random() % 16);
        const std::string condition = record.nameOf(field) + std::string(form & 1 ? "=(" : "=") +
                                      (form & 2 ? any(type) : "") + ".." + (form & 4 ? any(type) : "") +
                                      (form & 8 ? ")" : "");
        const Owned<IFieldFilter> wanted(createFieldFilter(record, condition.c_str()));
        ranges.clear();
        if (!ranges.add(record, *wanted))
            continue;
        ++numAdded[field];
        const Owned<IFieldFilter> made(ranges.createFilter(record, 0));
        for (unsigned i = 0; i < 5; i++) {
            byte value[MaxDecimalBytes + 1];
            if (type.kind == RtlTypeKind::decimal || random() % 2) {
                if (!rtlStoreFixed(type, value, any(type)))
                    continue;
            } else {
                for (byte &each : value)
                    each = byte(random() % 3 - 1);
            }
            ASSERT_EQ(made->matches(value), wanted->matches(value)) << type.text << " " << condition;
        }
    }
    for (unsigned field = 0; field + 2 < record.countFields(); field++)
        EXPECT_GT(numAdded[field], 100u) << record.nameOf(field);
}

TEST(Filters, OfRangesAcceptWhatOthersDo)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string2 text"));
    const RtlRecord &record = *meta->queryTypeInfo();
    const std::string some("\0 !a\xFF", 5);
    std::vector<std::string> texts(1);
    for (size_t i = 0; texts[i].size() < 3; i++)
        for (const char c : some)
            texts.push_back(texts[i] + c);
    unsigned added = 0;
    const auto compare = [&](const FieldRanges &ranges, IFieldFilter *plain, const std::string &low,
                             const std::string &high) {
        const Owned<IFieldFilter> wanted(plain), made(ranges.createFilter(record, 0));
        for (const std::string &text : texts) {
            const auto *value = reinterpret_cast<const byte *>(text.data());
            EXPECT_TRUE(text.size() != 2 || made->matches(value) == wanted->matches(value))
                << '"' << low << "\" to \"" << high << "\": \"" << text << '"';
        }
        ++added;
    };
    for (const std::string &low : texts) {
        FieldRanges beginning;
        if (beginning.addPrefix(record, "text", low))
            compare(beginning, createPrefixFilter(record, "text", low), low, "");
        for (const std::string &high : texts) {
            FieldRanges ranges;
            if (ranges.addTexts(record, "text", low, high))
                compare(ranges, createTextFilter(record, "text", low, high), low, high);
        }
    }
    EXPECT_GT(added, texts.size() * texts.size() / 3);
}

TEST(KeyTranslator, ConditionsMoveToTheStoredFields)
{
    Owned<IOutputMetaData> stored(createRecordMeta("string3 s; unsigned1 n")),
        expected(createRecordMeta("int4 n; string s; int4 missing; string5 t"));
    Owned<IKeyTranslator> translator(createKeyTranslator(*stored->queryTypeInfo(), *expected->queryTypeInfo()));
    const char *cases[][2] = {{"n=-7..300", "n=*"}, {"n=5,400", "n=5"},         {"s=ab..abcd", "s=ab..abc"},
                              {"n=*", "n=*"},       {"missing=-1..1", nullptr}, {"missing=5", "s="}};
    for (auto &[condition, wanted] : cases) {
        Owned<const IFieldFilter> filter(createFieldFilter(*expected->queryTypeInfo(), condition));
        Owned<const IFieldFilter> translated(translator->translate(filter.get()));
        ASSERT_EQ(translated.get() != nullptr, wanted != nullptr) << condition;
        StringBuffer text;
        if (wanted) {
            EXPECT_STREQ(translated->describe(text).text(), wanted);
        }
    }
    RowFilter filters;
    filters.addFilter(createFieldFilter(*expected->queryTypeInfo(), "missing=0"));
    filters.addFilter(createFieldFilter(*expected->queryTypeInfo(), "n=1"));
    translator->translate(filters);
    ASSERT_EQ(filters.numFilters(), 1u);
    EXPECT_EQ(filters.queryFilter(0)->getField(), 1u);
}
