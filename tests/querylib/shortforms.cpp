// The short forms for authors of queries on fields of all types, against plain loops.

#include "platform/loader/querylib.h"
#include "platform/runtime/contextbases.h"
#include "tests/kit/datafile.h"
#include "tests/kit/graph.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"
#include "tests/kit/rows.h"
#include "tests/kznpilk/node.h"

#include <random>
#include <thread>

namespace {

struct Value // of a field: a number, or a text
{
    Value(long double number) : number(number) {}
    Value(const char *text) : text(text), isText(true) {}
    // A long double, because 2^64 - 1 has to stay apart from 2^64, which a double with its 53 bits
    // cannot do. This needs a platform whose long double has at least 64 bits of mantissa.
    long double number = 0;
    std::string text;
    bool isText = false;

    /// Texts are as if blanks went on behind them.
    int compare(const Value &other) const
    {
        // The left side decides how to compare, so both have to be of one kind: a number compared
        // with a text would meet the unused 0 in the text's number.
        if (!isText)
            return (number > other.number) - (number < other.number);
        // "ab" against "ab\t" becomes "ab " against "ab\t", and as the tab sorts below the blank,
        // "ab" is the greater one. Bytes compare as unsigned, so "\xc3\xa9" comes after the
        // letters.
        const size_t size = std::max(text.size(), other.text.size());
        const auto padded = [size](std::string value) { return value.append(size - value.size(), ' '); };
        const int order = padded(text).compare(padded(other.text));
        return (order > 0) - (order < 0);
    }
    void put(RtlRowWriter &out) const
    {
        // Picks a C++ type that holds the value: fractions and numbers beyond 2^64 go as double,
        // -2^63 just fits int64_t, and 2^64 - 1 needs uint64_t.
        if (isText)
            out.put(text);
        else if (number != std::trunc(number) || std::fabs(number) > 0x1p64L)
            out.put(double(number));
        else if (number < 0)
            out.put(int64_t(number));
        else
            out.put(uint64_t(number));
    }
};
using Values = std::vector<Value>;

// The first value tells whether the type is one of texts, so the list must not be empty.
struct Column
{
    std::string type;
    Values values; // that it can hold, the lowest and the highest among them
};

Column wholeNumbers(const char *type, unsigned size)
{
    const std::string name = type + std::to_string(size);
    // For size 1 this is 256: the unsigned types get 0, 1, 100, 128 and 255, the signed ones
    // values from -128 to 127.
    const long double end = std::pow(2.0L, 8 * size);
    if (name.find("unsigned") != name.npos)
        return {name, {0.0L, 1.0L, 100.0L, end / 2, end - 1}};
    return {name, {-end / 2, -100.0L, -1.0L, 0.0L, 1.0L, end / 2 - 1}};
}

// No text is longer than three bytes, so string3 holds them uncut, and none ends in a blank, which
// padding would hide. Some sort below a blank, one is beyond ASCII, and some hold characters that
// CSV, XML or JSON have to escape.
const Values texts{"", "a", "ab", "abc", "ab\t", "b", " b", "\x01", "\xc3\xa9", "\",<", "\\\n&"};

/// Key fields are of fixed size, and have the order of their bytes.
std::vector<Column> columns(bool areKeys)
{
    std::vector<Column> all{{"bool", {0.0L, 1.0L}}, {"string3", texts}};
    // Keys take bigint and bigunsigned, the two names that begin with b. That makes 18 types for
    // keys and 39 for other fields, or 702 pairs, of which the tests below take a part by chance.
    for (unsigned size = 1; size <= 8; ++size)
        for (const char *type : {"bigint", "bigunsigned", "int", "unsigned"})
            if (!areKeys || type[0] == 'b')
                all.push_back(wholeNumbers(type, size));
    if (areKeys)
        return all;
    all.push_back({"string", texts});
    all.push_back({"real8", {-1.5, 0.0L, 0.841635742, 0.8416357420000001, 1e-300, 1.7e308, -1.7e308}});
    // These values are exact in a float: -1.5, 0.25 and 0.375 are sums of powers of two, and 1e30f
    // is already rounded to one. So what is read back equals the value here.
    all.push_back({"real4", {-1.5, 0.0L, 0.25, 0.375, 1e30f, -1e30f}});
    all.push_back({"decimal8_4", {-9999.9999, -0.004, 0.0L, 0.0001, 1.5, 9999.9999}});
    all.push_back({"udecimal15_0", {0.0L, 7.0L, 999999999999999.0L}});
    return all;
}

// One condition on one field in two forms: accepts applies it to a Value by plain comparison, and
// choose hands it to a query's Conditions. The tests expect both to pick the same rows.
struct Choice
{
    enum
    {
        // The order counts: Random::choice draws the kind by its number, and beginning, which is
        // for texts, has to stay last.
        none,
        equal,
        range,
        beginning
    } kind = none;
    Value low = 0.0L, high = 0.0L;

    bool accepts(const Value &value) const
    {
        switch (kind) {
        case equal:
            return value.compare(low) == 0;
        case range:
            // Both ends belong to the range. They are drawn independently, so low can be above
            // high, and then no value is accepted.
            return value.compare(low) >= 0 && value.compare(high) <= 0;
        case beginning:
            return value.text.starts_with(low.text);
        default:
            return true;
        }
    }
    void choose(Conditions &conditions, const char *field) const
    {
        // Texts go as they are. Numbers go as double if areReal says so, else as int64_t if an end
        // in use is negative, else as uint64_t. With the kind none nothing is handed over, as
        // chooseNumber has no branch for it.
        if (kind == beginning)
            conditions.beginsWith(field, low.text);
        else if (kind != none && low.isText)
            kind == equal ? conditions.equals(field, low.text) : conditions.between(field, low.text, high.text);
        else if (areReal(low, high))
            chooseNumber<double>(conditions, field);
        else if (low.number < 0 || (kind == range && high.number < 0))
            chooseNumber<int64_t>(conditions, field);
        else
            chooseNumber<uint64_t>(conditions, field);
    }
    /// No type of whole numbers holds both.
    static bool areReal(const Value &low, const Value &high)
    {
        // -1 and 2^63 are such a pair: int64_t ends at 2^63 - 1 and uint64_t begins at 0. A
        // fraction, or a number from 2^64 on, needs a double as well.
        const bool isNegative = low.number < 0 || high.number < 0;
        return !isWhole(low) || !isWhole(high) || (isNegative && std::max(low.number, high.number) >= 0x1p63L);
    }
    static bool isWhole(const Value &value)
    {
        return value.number == std::trunc(value.number) && std::fabs(value.number) < 0x1p64L;
    }
    template <class N> void chooseNumber(Conditions &conditions, const char *field) const
    {
        if (kind == equal)
            conditions.equals(field, N(low.number));
        else if (kind == range)
            conditions.between(field, N(low.number), N(high.number));
    }
};

class Random
{
public:
    unsigned below(size_t end) { return unsigned(generator() % end); }
    template <class T> const T &oneOf(const std::vector<T> &all) { return all[below(all.size())]; }
    /// With values that no field of the type holds among them.
    Choice choice(const Column &column)
    {
        // Among the numbers are -1 for unsigned types, a fraction for whole ones, 256 for a single
        // byte, and 0.00005 with more digits than decimal8_4 has. The texts are longer than
        // string3. About one draw in five comes from these lists.
        static const Values numbers{-1.0L, 2.5, 256.0L, 0.00005, 1e300, -1e300}, longTexts{"abcd", "ab\xff\xff"};
        const auto value = [&] {
            return oneOf(below(5) ? column.values : column.values[0].isText ? longTexts : numbers);
        };
        Choice made;
        made.low = value();
        made.high = value();
        // choose will hand such ends over as doubles, and rounding them here lets accepts use the
        // same numbers. With -1 as the other end, 2^64 - 1 becomes 2^64 in both places.
        if (Choice::areReal(made.low, made.high))
            for (Value *end : {&made.low, &made.high})
                end->number = double(end->number);
        made.kind = decltype(made.kind)(below(made.low.isText ? 4 : 3));
        return made;
    }

private:
    // The fixed seed repeats the same draws in each run, so a failure can be repeated. The
    // standard defines the numbers of mt19937, and below does without the library's distributions,
    // whose results may differ between platforms.
    std::mt19937 generator{4711};
};

struct Row
{
    Value key, more;
    unsigned id;
};

class ShortForms : public NodeTest
{
protected:
    /// An index of random rows with the two fields.
    void makeIndex(const Column &keys, const Column &others)
    {
        rows.clear();
        // Thirty rows with at most eleven different keys: keys have to repeat, so joins, groups
        // and lookups meet several rows with one key.
        for (unsigned id = 0; id < 30; ++id)
            rows.push_back({random.oneOf(keys.values), random.oneOf(others.values), id});
        // An index takes its rows in the order of the key. The sort is stable, so rows with equal
        // keys stay in the order of their ids, and the expected results can rely on that.
        std::stable_sort(rows.begin(), rows.end(),
                         [](const Row &left, const Row &right) { return left.key.compare(right.key) < 0; });
        layout = keys.type + " key; payload: " + others.type + " more; unsigned4 id";
        writeIndex(layout, [](const Row &row, RtlRowWriter &out) {
            row.key.put(out);
            row.more.put(out);
            out.put(row.id);
        });
    }
    void writeIndex(const std::string &fields, const std::function<void(const Row &, RtlRowWriter &)> &put)
    {
        // The position goes behind the other fields, and put gives no value for it: finish()
        // completes the row.
        const std::string stored = fields + "; bigunsigned8 place @fileposition";
        // The helpers of a graph use this format, so a graph has to be finished before the next
        // writeIndex replaces it.
        key = std::make_unique<RowFormat>(stored.c_str());
        std::vector<std::string> bytes;
        for (const Row &row : rows) {
            MemoryBuffer buffer;
            RtlBufferRowBuilder builder(buffer);
            RtlRowWriter writer = key->write(builder);
            put(row, writer);
            builder.finish(writer.finish());
            bytes.emplace_back(reinterpret_cast<const char *>(buffer.toByteArray()), buffer.length());
        }
        package.files["index"].take(TestIndex(stored.c_str(), bytes).write(directory).detach());
    }
    std::string idsOf(const Choice &ofKey, const Choice &ofOther) const
    {
        // Builds the text that a graph gives for rows of single ids, such as "0; 4; 17". It
        // follows the order of the index, so comparing with it checks the order of the rows, too.
        std::string ids;
        for (const Row &row : rows)
            if (ofKey.accepts(row.key) && ofOther.accepts(row.more))
                ids += (ids.empty() ? "" : "; ") + std::to_string(row.id);
        return ids;
    }

    Random random;
    TestPackage package;
    std::vector<Row> rows; // as in the index
    std::string layout;
    std::unique_ptr<RowFormat> key;
};

const RowFormat number("unsigned4 id");

// Cuts rows down to their id, whatever else their format holds and wherever id stands in it, so
// that the output of a graph can be compared with a list of ids.
struct OnlyId : CVundArgOf<IHVundProjectArg>
{
    explicit OnlyId(IOutputMetaData *from) : CVundArgOf(number), from(from) {}
    size32_t transform(ARowBuilder &out, const void *row) override { return rtlConvertRow(out, number, from, row); }
    IOutputMetaData *const from;
};

} // namespace

TEST_F(ShortForms, ChooseRowsByFieldsOfAllTypes)
{
    struct Chosen : IndexRead
    {
        Chosen(IOutputMetaData *key, const Choice &ofKey, const Choice &ofOther)
            : IndexRead("index", key, number), ofKey(ofKey), ofOther(ofOther)
        {
        }
        void choose(Conditions &conditions) override
        {
            // The payload field comes before the key here, so Conditions has to bring them into
            // the order of the fields.
            ofOther.choose(conditions, "more");
            ofKey.choose(conditions, "key");
        }
        const Choice ofKey, ofOther;
    };
    for (const Column &keys : columns(true))
        for (const Column &others : columns(false)) {
            if (random.below(8))
                continue;
            makeIndex(keys, others);
            // HasFailure speaks for the whole test, so after the first mismatch no further
            // condition is tried.
            for (int i = 0; i < 4 && !HasFailure(); ++i) {

                const Choice ofKey = random.choice(keys), ofOther = random.choice(others);
                TestGraph graph("<Activity id='1' kind='indexread'/><Activity id='2' kind='workunitwrite' in='1'/>");
                graph.helper(1, [&] { return rtlShowClass(new Chosen(*key, ofKey, ofOther)); }).files(package);
                EXPECT_EQ(graph.run(), idsOf(ofKey, ofOther))
                    << layout << "\nkey: " << ofKey.kind << " " << ofKey.low.text << double(ofKey.low.number) << " "
                    << ofKey.high.text << double(ofKey.high.number) << "\nmore: " << ofOther.kind << " "
                    << ofOther.low.text << double(ofOther.low.number) << " " << ofOther.high.text
                    << double(ofOther.high.number);
            }
        }
}

TEST_F(ShortForms, MatchRowsInStepWhereverTheirFieldsStand)
{
    struct Word : SteppedRead
    {
        // Both inputs of the join read the same index, each with a fixed word. As word is the
        // leading field, the rows of one word come in the order of key, by which the join steps.
        Word(const char *word, IOutputMetaData *key, IOutputMetaData *output)
            : SteppedRead("index", key, "key", output), word(word)
        {
        }
        void choose(Conditions &conditions) override { conditions.equals("word", std::string(word)); }
        const char *const word;
    };
    for (const Column &keys : columns(true)) {
        Values values = keys.values;
        // Keys of numbers get 2 to 59 in addition, which gives longer runs to step through. These
        // values fit in one byte, signed or not, and are not in the lists yet.
        for (unsigned i = 2; i < 60 && !values[0].isText && keys.type != "bool"; ++i)
            values.emplace_back(i + 0.0L);
        std::sort(values.begin(), values.end(), [](auto &left, auto &right) { return left.compare(right) < 0; });
        const std::string field = keys.type + " key";
        rows.clear();
        std::string matches;
        // Each value is kept for a word in about two of three draws, so some keys have a partner
        // and others do not. Going by word first and value second gives the order that the index
        // needs.
        for (const char *word : {"a", "b"})
            for (const Value &value : values)
                if (random.below(3)) {
                    // Has to come before push_back, which may move the rows and leave this
                    // iterator dangling. For the word b it finds the row of a with the same key,
                    // whose id the join gives for a match.
                    const auto same =
                        std::find_if(rows.begin(), rows.end(), [&](auto &row) { return !row.key.compare(value); });
                    if (word[0] == 'b' && same != rows.end())
                        matches += (matches.empty() ? "" : "; ") + std::to_string(same->id);
                    rows.push_back({value, word, unsigned(rows.size())});
                }
        writeIndex("string1 word; " + field + "; payload: unsigned4 id", [](const Row &row, RtlRowWriter &out) {
            row.more.put(out);
            row.key.put(out);
            out.put(row.id);
        });
        std::vector<std::string> outputs{field + "; unsigned4 id", "unsigned4 id; " + field,
                                         "string1 word; " + field + "; unsigned4 id"};
        // Cutting three letters turns "bigint4 key" into "int4 key", whose bytes do not sort like
        // its values.
        if (keys.type.starts_with("big"))
            outputs.push_back("unsigned4 id; " + field.substr(3)); // in the other order of bytes
        for (const std::string &output : outputs) {
            const RowFormat kept(output.c_str());
            // Both reads step by key whatever fields the join gets, so "key" has to give the
            // matches and "id" an error text instead of rows.
            const auto matchBy = [&](const char *fields) {
                TestGraph graph(R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='indexread'/>
                    <Activity id='3' kind='nwaymergejoin' in='1,2'/><Activity id='4' kind='project' in='3'/>
                    <Activity id='5' kind='workunitwrite' in='4'/>)");
                graph.helper(1, [&] { return rtlShowClass(new Word("a", *key, kept)); })
                    .helper(2, [&] { return rtlShowClass(new Word("b", *key, kept)); })
                    .helper(3, [&] { return new MatchAll(kept, fields); })
                    .helper(4, [&] { return new OnlyId(kept); })
                    .files(package);
                return graph.run();
            };
            EXPECT_EQ(matchBy("key"), matches) << output;
            EXPECT_THAT(matchBy("id"), testing::HasSubstr("steps by other fields than the join")) << output;
        }
    }
}

namespace {

/// What a field of a row holds.
Value valueOf(const RtlDynRow &row, unsigned field)
{
    const RtlFieldType &type = row.queryRecord().typeOf(field);
    // The Value is made before the temporary string goes. A zero byte would cut the text short,
    // but the lists have none.
    if (type.isText())
        return std::string(row.getText(field)).c_str();
    if (type.kind == RtlTypeKind::real || type.kind == RtlTypeKind::decimal)
        return row.getReal(field);
    // An unsigned8 can be above the highest signed number, so the sign of the type picks the
    // getter.
    return type.isSigned ? Value(row.getInt(field) + 0.0L) : Value(row.getUInt(field) + 0.0L);
}

bool same(const RtlDynRow &row, unsigned field, const Value &expected)
{
    const Value value = valueOf(row, field);
    // Compares as double, because valueOf gets reals and decimals as doubles. Whole numbers beyond
    // 2^53 can therefore pass as equal to a close neighbour.
    return expected.isText ? !value.compare(expected) : double(value.number) == double(expected.number);
}

/// The fields in their order, under other names.
struct Renamed : CVundArgOf<IHVundProjectArg>
{
    Renamed(const RowFormat &from, const RowFormat &to) : CVundArgOf(to), from(from), to(to) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow given = from.read(row);
        RtlRowWriter writer = to.write(out);
        // Goes by position and not by name: field i of one format goes to field i of the other, so
        // both need the same types in the same order.
        for (unsigned i = 0; i < given.queryRecord().countFields(); ++i)
            writer.putField(given.queryRecord().typeOf(i), given.queryField(i));
        return writer.finish();
    }
    const RowFormat &from, &to;
};

/// Gives the number of the rows that a total is made of, or 0 when something in it is wrong.
struct CheckedTotal : CVundArgOf<IHVundProjectArg>
{
    CheckedTotal(const RowFormat &totals, const std::vector<Row> &rows, bool isByKey)
        : CVundArgOf(number), totals(totals), rows(rows), isByKey(isByKey)
    {
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // By position the fields are the key, rows, least, most and, for numbers, the sum and the
        // mean.
        const RtlDynRow total = totals.read(row);
        const Value key = valueOf(total, 0);
        Value lowest = 0.0L, highest = 0.0L;
        unsigned count = 0;
        long double sum = 0, size = 0;
        // Without grouping all rows count, and the key of the total is not checked.
        for (const Row &one : rows)
            if (!isByKey || one.key.compare(key) == 0) {
                // While count is 0 the value is taken as it is, so the initial 0 cannot pass for a
                // lowest or highest value.
                lowest = count && lowest.compare(one.more) < 0 ? lowest : one.more;
                highest = count && highest.compare(one.more) > 0 ? highest : one.more;
                sum += one.more.number;
                // The tolerance follows the magnitudes and not the sum: -2^63 and 2^63 - 1 nearly
                // cancel each other out, but their rounding errors stay.
                size += std::fabs(one.more.number);
                ++count;
            }
        bool isRight = total.getUInt(1) == count && same(total, 2, lowest) && same(total, 3, highest);
        if (isRight && !lowest.isText)
            isRight = std::fabs(total.getReal(4) - sum) <= size * 1e-15L &&
                      std::fabs(total.getReal(5) - sum / count) <= size * 1e-15L;
        // The count is the sign of success: a right total of 30 rows gives 30, and a wrong one
        // gives 0, which no group can have.
        return number.write(out).put(isRight ? count : 0).finish();
    }
    const RowFormat &totals;
    const std::vector<Row> &rows;
    const bool isByKey;
};

/// A type for the sums of many such values.
std::string sumType(const std::string &type)
{
    // Thirty values of at most 20 digits sum up to 22 digits at most, so decimal30_0 has room for
    // them. decimal16_4 keeps the four digits that decimal8_4 has after the point.
    if (type.starts_with("real"))
        return "real8";
    return type == "decimal8_4" ? "decimal16_4" : "decimal30_0";
}

} // namespace

TEST_F(ShortForms, TotalFieldsOfAllTypes)
{
    for (const Column &keys : columns(true))
        for (Column others : columns(false)) {
            const bool isText = others.values[0].isText;
            // Three of four pairs are left out by chance. Of the texts string3 remains, whose
            // totals have a least and a most but neither sum nor mean.
            if (random.below(4) || others.type == "string" || others.type == "bool")
                continue;
            // others is a copy for this reason: sums with 1.7e308 in them could leave the range of
            // a double.
            std::erase_if(others.values, [](auto &value) { return std::fabs(value.number) > 1e100L; });
            makeIndex(keys, others);
            const RowFormat row((keys.type + " key; " + others.type + " more; unsigned4 id").c_str());
            const std::string common = " key; unsigned4 rows; " + others.type + " least; " + others.type + " most";
            const RowFormat totals(
                (keys.type + common + (isText ? "" : "; " + sumType(others.type) + " more; real8 mean")).c_str());
            // The fields rows and more have no rule here: rows is a count, and more, which has the
            // name of a field of the rows, is its sum.
            const std::string made =
                std::string("least = lowest more, most = highest more") + (isText ? "" : ", mean = more / rows");
            std::multiset<std::string> counts;
            // The rows are sorted by key, so a group ends where the next key differs or the rows
            // end. The keys 5, 5, 8 give the counts 2 and 1.
            for (size_t i = 0, begin = 0; i < rows.size(); ++i)
                if (i + 1 == rows.size() || rows[i].key.compare(rows[i + 1].key)) {
                    counts.insert(std::to_string(i + 1 - begin));
                    begin = i + 1;
                }
            TestGraph all(R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='aggregate' in='1'/>
                <Activity id='3' kind='project' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>)"),
                byKey(R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='hashaggregate' in='1'/>
                <Activity id='3' kind='project' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>)"),
                ofIndex(R"(<Activity id='2' kind='indexgroupaggregate'/><Activity id='3' kind='project' in='2'/>
                <Activity id='4' kind='workunitwrite' in='3'/>)");
            const auto read = [&] { return rtlShowClass(new IndexRead("index", *key, row)); };
            // Nothing is grouped here, so key needs a rule of its own in front of the others.
            all.helper(1, read).helper(2,
                                       [&] { return new Totals(row, totals, ("key = lowest key, " + made).c_str()); });
            all.helper(3, [&] { return new CheckedTotal(totals, rows, false); }).files(package);
            byKey.helper(1, read).helper(2, [&] { return new TotalsBy(row, "key", totals, made.c_str()); });
            byKey.helper(3, [&] { return new CheckedTotal(totals, rows, true); }).files(package);
            ofIndex.helper(2, [&] { return new IndexTotals("index", *key, "key", totals, made.c_str()); });
            ofIndex.helper(3, [&] { return new CheckedTotal(totals, rows, true); }).files(package);
            EXPECT_EQ(all.run(), std::to_string(rows.size())) << layout;
            // The order of the groups does not matter, so both sides are compared as multisets. A
            // wrong total shows up as a 0.
            EXPECT_EQ(rowsOf(byKey.run()), counts) << layout;
            EXPECT_EQ(rowsOf(ofIndex.run()), counts) << layout;
        }
}

TEST_F(ShortForms, OrderAndJoinRowsOfAllTypes)
{
    struct Lookup : KeyedJoin
    {
        Lookup(const RowFormat &left, IOutputMetaData *key, IOutputMetaData *output)
            : KeyedJoin(left, "index", key, output), left(left)
        {
        }
        void choose(Conditions &conditions, const void *row) override
        {
            Choice same;
            same.kind = Choice::equal;
            // The first field of the left row holds the wanted key, under whatever name.
            same.low = valueOf(left.read(row), 0);
            same.choose(conditions, "key");
        }
        const RowFormat &left;
    };
    for (const Column &keys : columns(true)) {
        // A copy, because oneOf returns a reference into the temporary list, which is gone after
        // this line.
        const Column others = random.oneOf(columns(false));
        makeIndex(keys, others);
        // Each field of pair is in one input of the joins: partner comes from the left row and id
        // from the right one.
        const RowFormat row((keys.type + " key; " + others.type + " more; unsigned4 id").c_str()),
            other((keys.type + " place; " + others.type + " rest; unsigned4 partner").c_str()),
            pair("unsigned4 partner; unsigned4 id");
        const auto read = [&] { return rtlShowClass(new IndexRead("index", *key, row)); };
        // Has to say the same as "more, -key, id" below: the sides are swapped for the descending
        // key. The id decides between rows that are equal in both, so there is just one right
        // order.
        const auto isBefore = [](const Row &left, const Row &right) {
            const int first = left.more.compare(right.more), second = right.key.compare(left.key);
            return first ? first < 0 : second ? second < 0 : left.id < right.id;
        };
        const auto idsOf = [](const std::vector<Row> &some) {
            std::string ids;
            for (const Row &one : some)
                ids += (ids.empty() ? "" : "; ") + std::to_string(one.id);
            return ids;
        };
        std::vector<Row> sorted = rows, best;
        std::sort(sorted.begin(), sorted.end(), isBefore);
        for (const Row &one : sorted)
            if (std::none_of(best.begin(), best.end(), [&](auto &its) { return !its.key.compare(one.key); }))
                best.push_back(one);
        const auto run = [&](const char *kind, const HelperMaker &helper) {
            TestGraph graph(
                ("<Activity id='1' kind='indexread'/><Activity id='2' in='1' kind='" + std::string(kind) +
                 "'/><Activity id='3' kind='project' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>")
                    .c_str());
            graph.helper(1, read).helper(2, helper).helper(3, [&] { return new OnlyId(row); }).files(package);
            return graph.run();
        };
        const char *const fields = "more, -key, id";
        EXPECT_EQ(run("sort", [&] { return new Sort(row, fields); }), idsOf(sorted)) << layout;
        EXPECT_EQ(run("topn", [&] { return new TopRows(row, fields, 7); }),
                  idsOf(std::vector<Row>(sorted.begin(), sorted.begin() + 7)))
            << layout;
        // Which row stays for a key is fixed, namely the first in the sorted order, but the order
        // of the results is not.
        EXPECT_EQ(rowsOf(run("hashdedup", [&] { return new BestOf(row, "key", fields); })), rowsOf(idsOf(best)))
            << layout;

        std::string pairs;
        // Both sides are read in the order of the index, so the pairs come by left row and within
        // it by right row. The comparison below includes this order.
        for (const Row &left : rows)
            for (const Row &right : rows)
                if (!left.key.compare(right.key))
                    pairs += (pairs.empty() ? "" : "; ") + std::to_string(left.id) + "," + std::to_string(right.id);
        for (const char *kind : {"lookupjoin", "join", "keyedjoin"}) {
            // A keyed join looks into the index itself and has one input. The others get an index
            // read as activity 3 for their right side.
            const bool isKeyed = kind[0] == 'k';
            TestGraph graph((R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='project' in='1'/>
                <Activity id='5' kind='workunitwrite' in='4'/><Activity id='4' in=')" +
                             std::string(isKeyed ? "2" : "2,3") + "' kind='" + kind + "'/>" +
                             (isKeyed ? "" : "<Activity id='3' kind='indexread'/>"))
                                .c_str());
            graph.helper(1, read).helper(2, [&] { return new Renamed(row, other); }).files(package);
            if (!isKeyed)
                graph.helper(3, read);
            graph.helper(4, [&]() -> IHVundArg * {
                if (isKeyed)
                    return rtlShowClass(new Lookup(other, *key, pair));
                return rtlShowClass(new JoinRows(other, row, "place = key", pair));
            });
            EXPECT_EQ(graph.run(), pairs) << kind << ": " << layout;
        }
    }
}

TEST_F(ShortForms, JoinedRowsHaveTheirKeyWhicheverInputTheyAreOf)
{
    const char *const warm = "string day; string note; int4 warm", *const cold = "string date; string note; int4 cold";
    // warm and cold are texts here although the inputs have int4, so a missing side shows as an
    // empty field and not as 0.
    const RowFormat left(warm), right(cold), output("string day; string warm; string cold; string note");
    const auto join = [&](const char *fields) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='join' in='1,2'/><Activity id='4' kind='workunitwrite' in='3'/>");
        graph.rows(1, warm, "a,l,1; b,l,2").rows(2, cold, "b,r,-2; c,r,-3");
        graph.helper(
            3, [&] { return rtlShowClass(new JoinRows(left, right, fields, output, JFleftouter | JFrightouter)); });
        return graph.run();
    };
    // The row of c has no left side, and day is filled from date all the same. note comes from the
    // left input, so it stays empty there though the right one has "r".
    EXPECT_EQ(join("day = date"), "a,1,,l; b,2,-2,l; c,,-3,");
    // The inputs come in ascending order, so the join has to turn them itself. The minus on the
    // left field decides: with or without one on the right the result is the same.
    for (const char *descending : {"-day = date", "-day = -date"})
        EXPECT_EQ(join(descending), "c,,-3,; b,2,-2,l; a,1,,l");
}

namespace {

/// Of a row that was joined: the number of the left one and that of its partner, which is 0 without one. Nothing when a
/// field is wrong.
struct CheckedPair : CVundArgOf<IHVundProjectArg>
{
    CheckedPair(const RowFormat &format, const RowFormat &pair, const std::vector<Row> &rows)
        : CVundArgOf(pair), format(format), pair(pair), rows(rows)
    {
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow found = format.read(row);
        const auto id = found.getUInt(1);
        // For the id 0 this finds row 0, which makeIndex has put in, so the iterator is valid. Its
        // values are not used, as isRight then expects empty fields.
        const auto expected = std::find_if(rows.begin(), rows.end(), [id](auto &one) { return one.id == id; });
        const auto isRight = [&](unsigned field, const Value &value) {
            return same(found, field, id ? value : value.isText ? Value("") : Value(0.0L));
        };
        // A size of 0 gives no row, so a wrong pair is missing from the output.
        if (!isRight(2, expected->more) || !isRight(3, expected->key))
            return 0;
        return pair.write(out).put(found.getUInt(0)).put(id).finish();
    }
    const RowFormat &format, &pair;
    const std::vector<Row> &rows;
};

} // namespace

TEST_F(ShortForms, KeepRowsWithoutAPartner)
{
    // 0 is not among the partners, because in the output it stands for a row without one.
    constexpr int first = 1, last = 9; // the partners by their numbers
    struct Some : IndexRead
    {
        using IndexRead::IndexRead;
        void choose(Conditions &conditions) override { conditions.between("id", first, last); }
    };
    struct Lookup : KeyedJoin
    {
        Lookup(const RowFormat &left, IOutputMetaData *key, IOutputMetaData *output, unsigned flags)
            : KeyedJoin(left, "index", key, output), left(left), flags(flags)
        {
        }
        // flags is JFleftouter, which keeps rows without a partner beside the others, or
        // JFleftonly, which gives just those.
        unsigned getJoinFlags() override { return JFnewfilters | flags; }
        void chooseKey(Conditions &conditions, const void *row) const
        {
            Choice same;
            same.kind = Choice::equal;
            same.low = valueOf(left.read(row), 0);
            same.choose(conditions, "key");
        }
        void choose(Conditions &conditions, const void *row) override
        {
            chooseKey(conditions, row);
            conditions.between("id", first, last);
        }
        const RowFormat &left;
        const unsigned flags;
    };
    struct TestingLookup : Lookup // looks at the rows itself
    {
        using Lookup::Lookup;
        // This finds rows of the key with ids outside of 1 to 9 as well, which indexMatches then
        // refuses. A left row whose finds are all refused has to count as one without a partner.
        void choose(Conditions &conditions, const void *row) override { chooseKey(conditions, row); }
        bool indexMatches(const void *, const void *found, IVundIndexCallback *) override
        {
            const RtlRecord &stored = *key_->queryTypeInfo();
            const uint64_t id = RtlDynRow(stored, found).getUInt(stored.findField("id"));
            return id >= first && id <= last;
        }
    };
    struct ItsNumber : CVundArgOf<IHVundProjectArg>
    {
        explicit ItsNumber(const RowFormat &left) : CVundArgOf(number), left(left) {}
        size32_t transform(ARowBuilder &out, const void *row) override
        {
            return number.write(out).put(left.read(row).getUInt(2)).finish();
        }
        const RowFormat &left;
    };
    for (const Column &keys : columns(true))
        for (const Column &others : columns(false)) {
            if (random.below(8))
                continue;
            makeIndex(keys, others);
            // The joined rows have the key in another type than the index, as "int4" for "bigint4"
            // or "string" for "string3", so the join has to convert it. bool stays as it is.
            const std::string ofRow = others.type + " more; unsigned4 id",
                              unpacked = keys.type.starts_with("big") ? keys.type.substr(3)
                                         : keys.type == "string3"     ? "string"
                                                                      : keys.type;
            const RowFormat row((keys.type + " key; " + ofRow).c_str()),
                left((keys.type + " place; " + others.type + " rest; unsigned4 partner").c_str()),
                joined(("unsigned4 partner; unsigned4 id; " + others.type + " more; " + unpacked + " key").c_str()),
                pair("unsigned4 partner; unsigned4 id");
            std::multiset<std::string> pairs, alone;
            // If the left row 12 shares its key with the rows 3 and 14, pairs gets "12,3", as 14
            // is no partner. Without row 3 it gets "12,0", and alone gets "12".
            for (const Row &one : rows) {
                const std::string id = std::to_string(one.id);
                const size_t before = pairs.size();
                for (const Row &other : rows)
                    if (other.id >= first && other.id <= last && !one.key.compare(other.key))
                        pairs.insert(id + "," + std::to_string(other.id));
                if (pairs.size() == before) {
                    pairs.insert(id + ",0");
                    alone.insert(id);
                }
            }
            for (const char *kind : {"lookupjoin", "join", "keyedjoin"})
                for (const bool isOuter : {true, false}) {
                    const bool isKeyed = kind[0] == 'k';
                    const unsigned flags = isOuter ? JFleftouter : JFleftonly;
                    const RowFormat &output = isOuter ? joined : left;
                    TestGraph graph((R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='project' in='1'/>
                        <Activity id='4' in=')" +
                                     std::string(isKeyed ? "2" : "2,3") + "' kind='" + kind + "'/>" +
                                     (isKeyed ? "" : "<Activity id='3' kind='indexread'/>") +
                                     "<Activity id='5' kind='project' in='4'/><Activity id='6' kind='workunitwrite' "
                                     "in='5'/>")
                                        .c_str());
                    graph.helper(1, [&] { return rtlShowClass(new IndexRead("index", *key, row)); });
                    graph.helper(2, [&] { return new Renamed(row, left); }).files(package);
                    if (!isKeyed)
                        graph.helper(3, [&] { return rtlShowClass(new Some("index", *key, row)); });
                    graph.helper(4, [&]() -> IHVundArg * {
                        // About half of the keyed joins test the ids in indexMatches and the
                        // others by a condition. Both have to give the same rows.
                        if (isKeyed && random.below(2))
                            return rtlShowClass(new TestingLookup(left, *key, output, flags));
                        if (isKeyed)
                            return rtlShowClass(new Lookup(left, *key, output, flags));
                        return rtlShowClass(new JoinRows(left, row, "place = key", output, flags));
                    });
                    graph.helper(5, [&]() -> IHVundArg * {
                        if (isOuter)
                            return new CheckedPair(joined, pair, rows);
                        return new ItsNumber(left);
                    });
                    EXPECT_EQ(rowsOf(graph.run()), isOuter ? pairs : alone) << kind << ": " << layout;
                }
        }
}

namespace {

/// Gives the id of a row that has the key and the value of the test's row, else none.
struct CheckedRow : CVundArgOf<IHVundProjectArg>
{
    CheckedRow(const RowFormat &format, const std::vector<Row> &rows) : CVundArgOf(number), format(format), rows(rows)
    {
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow found = format.read(row);
        const auto id = found.getUInt(2);
        const auto expected = std::find_if(rows.begin(), rows.end(), [id](auto &one) { return one.id == id; });
        const bool isRight = expected != rows.end() && same(found, 0, expected->key) && same(found, 1, expected->more);
        // An unknown id is caught before the iterator is used. A size of 0 drops the row, so an
        // error shows as a gap in the list of ids.
        return isRight ? number.write(out).put(id).finish() : 0;
    }
    const RowFormat &format;
    const std::vector<Row> &rows;
};

std::string textOf(const Value &value)
{
    if (value.isText)
        return value.text;
    char text[100];
    // Whole numbers below 2^64 are printed in full, with at most 20 digits. Others, such as 1e30,
    // take the shortest form that reads back as the same double, so 100 characters are enough.
    // to_chars sets no end, hence the 0 behind its output.
    if (Choice::isWhole(value))
        snprintf(text, sizeof(text), "%.0Lf", value.number);
    else
        *std::to_chars(text, std::end(text), double(value.number)).ptr = 0;
    return text;
}

std::string replaced(std::string text, std::initializer_list<std::pair<char, const char *>> characters)
{
    std::string out;
    // One pass over the given characters, so that what is put in is not replaced again: a
    // backslash set before a quote is not doubled in turn.
    for (char c : text) {
        const auto found =
            std::find_if(characters.begin(), characters.end(), [c](auto &one) { return one.first == c; });
        found == characters.end() ? out += c : out += found->second;
    }
    return out;
}

// Numbers are quoted, too. Commas and line breaks inside of the quotes belong to the value, and a
// quote inside is doubled.
std::string csvOf(const Value &value) { return '"' + replaced(textOf(value), {{'"', "\"\""}}) + '"'; }
std::string xmlOf(const Value &value) { return replaced(textOf(value), {{'<', "&lt;"}, {'&', "&amp;"}}); }
std::string jsonOf(const Value &value)
{
    const std::string text =
        replaced(textOf(value), {{'"', "\\\""}, {'\\', "\\\\"}, {'\n', "\\n"}, {'\t', "\\t"}, {'\1', "\\u0001"}});
    return value.isText ? '"' + text + '"' : text;
}

} // namespace

TEST_F(ShortForms, WriteAndReadFilesOfAllTypes)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    for (const Column &keys : columns(true)) {
        const Column others = random.oneOf(columns(false));
        makeIndex(keys, others);
        const std::string fields = keys.type + " key; " + others.type + " more; unsigned4 id";
        const RowFormat row(fields.c_str()), placed((fields + "; unsigned8 place @fileposition").c_str()),
            byId("bigunsigned4 id; payload: bigunsigned8 place @fileposition");

        const auto source = [&] { return rtlShowClass(new IndexRead("index", *key, row)); };
        // Runs the activities with reader as number 1 and writer as number 3, then adds the
        // written file to the package under its name, so that the reads below can open it.
        const auto write = [&](const std::string &activities, const char *name, const HelperMaker &reader,
                               const HelperMaker &writer) {
            TestGraph graph(activities.c_str());
            // Just the graph that writes the index has an activity 2, which sorts by id. The
            // others do not use this helper.
            graph.helper(1, reader).helper(2, [&] { return new Sort(placed, "id"); }).helper(3, writer).files(package);
            EXPECT_EQ(graph.run(), "") << layout;
            package.files[name].take(
                queryRootQuirnPackage().lookupFileName(name, false, false, false, nullptr, true, true));
        };
        const auto read = [&](const char *kind, const HelperMaker &reader, bool isChecked = true) {
            TestGraph graph(("<Activity id='1' kind='" + std::string(kind) + "'/>" +
                             (isChecked ? "<Activity id='2' kind='project' in='1'/>" : "") +
                             "<Activity id='3' kind='workunitwrite' in='" + (isChecked ? "2'/>" : "1'/>"))
                                .c_str());
            graph.helper(1, reader).helper(2, [&] { return new CheckedRow(row, rows); }).files(package);
            return graph.run();
        };
        const std::string indexTo = "<Activity id='1' kind='indexread'/><Activity id='3' in='1' kind=";

        // Written by plain loops
        std::string csv = "a heading\n", xml = "<Some>", json = "{\"rows\": [", all, allOfXml;
        for (const Row &one : rows) {
            const std::string id = std::to_string(one.id);
            // Neither the heading, which the read skips, nor the last column, for which there is
            // no field, may get into the rows.
            csv += csvOf(one.key) + "," + csvOf(one.more) + "," + id + ",further\n";
            // all is still empty at the first row and decides about the comma, so the id is added
            // to it after this.
            json += (all.empty() ? "{\"key\": " : ",\n{\"key\": ") + jsonOf(one.key) +
                    ",\"more\": " + jsonOf(one.more) + ",\"id\": " + id + "}";
            all += (all.empty() ? "" : "; ") + id;
            if (one.key.text != "\1" && one.more.text != "\1") { // which XML has not
                xml += "<row><key>" + xmlOf(one.key) + "</key><more>" + xmlOf(one.more) + "</more><id>" + id +
                       "</id></row>";
                allOfXml += (allOfXml.empty() ? "" : "; ") + id;
            }
        }
        package.files["csv"].take(writeDataFile(directory, {csv}).detach());
        package.files["xml"].take(writeDataFile(directory, {xml + "</Some>"}).detach());
        package.files["json"].take(writeDataFile(directory, {json + "]}"}).detach());
        EXPECT_EQ(read("csvread", [&] { return new CsvRead("csv", ",", 1, row); }), all) << layout << "\n" << csv;
        EXPECT_EQ(read("xmlread", [&] { return new XmlRead("xml", "/Some/row", row); }), allOfXml) << xml;
        EXPECT_EQ(read("jsonread", [&] { return new JsonRead("json", "/rows", row); }), all) << json;

        if (random.below(4)) // each write waits for the disk
            continue;
        write(indexTo + "'csvwrite'/>", "a::csv", source, [&] { return new CsvWrite("a::csv", ";", "k;m;i", row); });
        // The 1 skips the heading "k;m;i" that CsvWrite has put above the rows.
        EXPECT_EQ(read("csvread", [&] { return new CsvRead("a::csv", ";", 1, row); }), all) << layout;

        // And an index over the positions of a flat file
        write(indexTo + "'diskwrite'/>", "a::flat", source, [&] { return new DiskWrite("a::flat", row); });
        EXPECT_EQ(read("diskread", [&] { return rtlShowClass(new DiskRead("a::flat", row, row)); }), all) << layout;
        // The rows come from the flat file with their positions. The sort is needed because they
        // are stored by key, and this index has its order by id.
        write(
            "<Activity id='1' kind='diskread'/><Activity id='2' kind='sort' in='1'/>"
            "<Activity id='3' kind='indexwrite' in='2'/>",
            "a::index", [&] { return rtlShowClass(new DiskRead("a::flat", row, placed)); },
            [&] { return rtlShowClass(new IndexWrite("a::index", byId, placed)); });
        const RowFormat ofIndex("unsigned4 id; unsigned8 place"), ofFile("unsigned4 id; unsigned8 place @fileposition");
        // Index and file have to agree on the position of each id. One comes by id and the other
        // by key, hence the comparison without order.
        EXPECT_EQ(rowsOf(read(
                      "indexread", [&] { return rtlShowClass(new IndexRead("a::index", byId, ofIndex)); }, false)),
                  rowsOf(read(
                      "diskread", [&] { return rtlShowClass(new DiskRead("a::flat", row, ofFile)); }, false)))
            << layout;
    }
}

TEST_F(ShortForms, GiveRowsWhatTheirChildQueryFinds)
{
    struct Same : IndexRead // rows with the key of the parent's
    {
        Same(IOutputMetaData *key, const RowFormat &parent) : IndexRead("index", key, number), parent(parent) {}
        void choose(Conditions &conditions) override
        {
            Choice same;
            same.kind = Choice::equal;
            // parentExtract holds the row for which the child query runs; reading it in the
            // parent's format gives the key to look for.
            same.low = valueOf(parent.read(parentExtract), 0);
            same.choose(conditions, "key");
        }
        const RowFormat &parent;
    };
    for (const Column &keys : columns(true)) {
        makeIndex(keys, random.oneOf(columns(false)));
        const RowFormat row((keys.type + " key; unsigned4 id").c_str()),
            whole("dataset{unsigned4 id} same; unsigned4 id");
        std::string expected;
        for (const Row &one : rows) {
            Choice same;
            same.kind = Choice::equal;
            same.low = one.key;
            // A row finds itself and the others with its key. If the rows 4 and 9 share one, row 4
            // gives "{4; 9},4". The empty Choice puts no condition on the other field.
            expected += (expected.empty() ? "{" : "; {") + idsOf(same, {}) + "}," + std::to_string(one.id);
        }
        // The number 20 ties the parts together: the child query has it as its id, and
        // WithChildren below names it. Activity 22 gives the children as output 0.
        TestGraph graph(R"(<Activity id='1' kind='indexread'/><Activity id='2' kind='project' in='1'/>
            <ChildQuery id='20' of='2'><Activity id='21' kind='indexread'/>
            <Activity id='22' kind='localresultwrite' in='21'/></ChildQuery>
            <Activity id='3' kind='workunitwrite' in='2'/>)");
        graph.helper(1, [&] { return rtlShowClass(new IndexRead("index", *key, row)); })
            .helper(2, [&] { return new WithChildren(row, 20, whole); })
            .helper(21, [&] { return rtlShowClass(new Same(*key, row)); })
            .helper(22, [] { return new GraphOutput(number, 0); })
            .files(package);
        EXPECT_EQ(graph.run(), expected) << layout;
    }
}

TEST_F(ShortForms, LookUpRowsThatHaveChildren)
{
    constexpr char parents[] = "dataset{unsigned4 id} kids; string name; unsigned4 wanted";
    // Static, because the local class below cannot use automatic variables of the function.
    static const RowFormat parent(parents), found("string name; dataset{unsigned4 id} kids; unsigned4 id");
    struct Lookup : KeyedJoin
    {
        explicit Lookup(IOutputMetaData *key) : KeyedJoin(parent, "index", key, found) {}
        void choose(Conditions &conditions, const void *row) override
        {
            const RtlDynRow from = parent.read(row);
            unsigned count;
            from.queryRows(0, count);
            conditions.equals("key", from.getInt(2) + count);
        }
    };
    rows = {{1.0L, "a", 10}, {2.0L, "b", 20}, {2.0L, "c", 21}};
    writeIndex("bigunsigned4 key; payload: unsigned4 id", [](const Row &row, RtlRowWriter &out) {
        row.key.put(out);
        out.put(row.id);
    });
    for (const bool isSimple : {true, false}) {
        simpleLocalKeyedJoins = isSimple;
        TestGraph graph(R"(<Activity id='1' kind='inlinetable'/><Activity id='2' kind='keyedjoin' in='1'/>
            <Activity id='3' kind='workunitwrite' in='2'/>)");
        graph.rows(1, parents, "{5; 6},Ada,2; {},Tim,1; {7},Eve,3")
            .helper(2, [&] { return rtlShowClass(new Lookup(*key)); })
            .files(package);
        EXPECT_EQ(graph.run(), "Ada,{5; 6},20; Ada,{5; 6},21; Tim,{},10");
    }
    // The loop ends with false, so this sets the switch back to true for what runs later.
    simpleLocalKeyedJoins = true;
}

TEST_F(ShortForms, KeepRowsWithTheirChildrenInFiles)
{
    // given is the input and also the expected output: the files have to return the rows
    // unchanged, with an empty word and a row without children among them.
    constexpr char parents[] = "unsigned4 id; dataset{unsigned4 n; string word} kids; string name",
                   given[] = "1,{5,a; 6,},Ada; 2,{},Tim; 3,{7,c},Eve";
    static const RowFormat parent(parents), wanted("unsigned4 wanted"), perName("string name; unsigned4 rows"),
        whole("bigunsigned4 id; payload: dataset{unsigned4 n; string word} kids; string name");
    struct Lookup : KeyedJoin
    {
        using KeyedJoin::KeyedJoin;
        void choose(Conditions &conditions, const void *row) override
        {
            conditions.equals("id", wanted.read(row).getInt(0));
        }
        unsigned getJoinFlags() override { return JFnewfilters | JFleftouter; }
    };
    Owned<IQuirnPilkHelper> pilk(connectToPilk(60000));
    const auto write = [&](const char *kind, const char *name, const HelperMaker &helper) {
        TestGraph graph(
            ("<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='" + std::string(kind) + "'/>")
                .c_str());
        EXPECT_EQ(graph.rows(1, parents, given).helper(2, helper).files(package).run(), "");
        package.files[name].take(
            queryRootQuirnPackage().lookupFileName(name, false, false, false, nullptr, true, true));
    };
    write("diskwrite", "a::flat", [] { return new DiskWrite("a::flat", parent); });
    write("indexwrite", "a::whole", [] { return rtlShowClass(new IndexWrite("a::whole", whole, parent)); });
    const auto read = [&](const char *kind, const HelperMaker &helper) {
        const bool isJoin = kind[0] == 'k';
        TestGraph graph(((isJoin ? "<Activity id='1' kind='inlinetable'/>" : "") +
                         ("<Activity id='2' kind='" + std::string(kind)) + (isJoin ? "' in='1'/>" : "'/>") +
                         "<Activity id='3' kind='workunitwrite' in='2'/>")
                            .c_str());
        if (isJoin)
            graph.rows(1, "unsigned4 wanted", "3; 9; 1");
        return graph.helper(2, helper).files(package).run();
    };
    EXPECT_EQ(read("diskread", [] { return rtlShowClass(new DiskRead("a::flat", parent, parent)); }), given);
    EXPECT_EQ(read("indexread", [] { return rtlShowClass(new IndexRead("a::whole", whole, parent)); }), given);
    // The rows come in the order of the wanted ids 3, 9 and 1. The index has no 9, and the outer
    // join gives 0, no children and an empty name for it.
    const char found[] = "3,{7,c},Eve; 0,{},; 1,{5,a; 6,},Ada";
    EXPECT_EQ(read("keyedjoin", [] { return rtlShowClass(new Lookup(wanted, "a::whole", whole, parent)); }), found);
    EXPECT_EQ(rowsOf(read("indexgroupaggregate", [] { return new IndexTotals("a::whole", whole, "name", perName); })),
              rowsOf("Ada,1; Tim,1; Eve,1"));
}

TEST(ShortFormChecks, ConditionsComeInTheOrderOfTheirFields)
{
    // Writes down the filters in the order in which they come, each followed by a blank. The using
    // line keeps the other overloads of append visible, which the overrides would hide.
    struct Taker : IIndexReadContext
    {
        using IIndexReadContext::append;
        void append(IKeySegmentMonitor *) override { throwUnexpectedCall("append"); }
        void append(FFoption, const IFieldFilter *taken) override
        {
            Owned<const IFieldFilter>(taken)->describe(text).append(' ');
        }
        StringBuffer text;
    } taker;
    const RowFormat row("bigunsigned4 a; bigunsigned4 b; bigunsigned4 c");
    Conditions conditions(*static_cast<IOutputMetaData *>(row)->queryTypeInfo());
    // The conditions are made for c, b and a, but have to be handed over as a, b, c, the order of
    // the fields in the format.
    conditions.where("c", "1,3").where("b", "5,7").equals("a", 2);
    conditions.handOver(taker);
    EXPECT_STREQ(taker.text.text(), "a=2 b=5,7 c=1,3 ");

    const RowFormat region("string8 code; bigunsigned4 size");
    // Blanks around an entry and empty entries are dropped. Entries are plain texts: "A'..'Z" is
    // no range and "*" no wildcard, so both come out quoted. An empty list still gives a filter,
    // one without a value.
    const std::pair<const char *, const char *> lists[] = {{"AT, DE", "code=AT,DE "}, {" AT ", "code=AT "},
                                                           {"AT,", "code=AT "},       {"A'..'Z", "code='A''..''Z' "},
                                                           {"*", "code='*' "},        {"", "code= "}};
    for (auto &[list, filter] : lists) {
        Conditions chosen(*static_cast<IOutputMetaData *>(region)->queryTypeInfo());
        taker.text.clear();
        chosen.anyOf("code", list).handOver(taker);
        EXPECT_STREQ(taker.text.text(), filter);
    }
}

TEST(ShortFormChecks, GroupsAreThoseThatASortPutsTogether)
{
    const RowFormat note("string author; unsigned4 day");
    const auto make = [&](const char *author, int day) {
        MemoryBuffer row;
        RtlBufferRowBuilder builder(row);
        note.write(builder).put(author).put(day).finish();
        return row;
    };
    // "Eco" and "Eco " are one author, as blanks at the end do not count, while "Echo" is another.
    // With day as a second field the first two rows part, because 1 and 2 differ; the minus does
    // not matter for equality.
    const MemoryBuffer first = make("Eco", 1), second = make("Eco ", 2), third = make("Echo", 2);
    GroupBy byAuthor(note, "author"), byBoth(note, "author, -day");
    EXPECT_TRUE(byAuthor.sameGroup(first.toByteArray(), second.toByteArray()));
    EXPECT_FALSE(byAuthor.sameGroup(second.toByteArray(), third.toByteArray()));
    EXPECT_FALSE(byBoth.sameGroup(first.toByteArray(), second.toByteArray()));
}

TEST(ShortFormChecks, RefuseChildrenOfAnotherFormat)
{
    // turned has the fields of kid in the other order, and this alone is enough for a refusal.
    static const RowFormat row("unsigned4 id"), whole("unsigned4 id; dataset{unsigned4 n; string2 name} kids"),
        kid("unsigned4 n; string2 name"), turned("string2 name; unsigned4 n");
    const auto load = [](const RowFormat &found) {
        TestGraph graph(R"(<Activity id='1' kind='workunitread'/><Activity id='2' kind='project' in='1'/>
            <ChildQuery id='20' of='2'><Activity id='21' kind='workunitread'/>
            <Activity id='22' kind='localresultwrite' in='21'/></ChildQuery>
            <Activity id='3' kind='workunitwrite' in='2'/>)");
        graph.helper(1, [] { return new RequestRows(row, "rows"); })
            .helper(2, [] { return rtlShowClass(new WithChildren(row, 20, whole)); })
            .helper(21, [&] { return new RequestRows(found, "kids"); })
            .helper(22, [&] { return new GraphOutput(found, 0); });
        return graph.run();
    };
    EXPECT_EQ(load(kid).find("has rows of"), std::string::npos);
    EXPECT_NE(load(turned).find("has rows of \"unsigned4 n; string2 name\", but gets \"string2 name; unsigned4 n\""),
              std::string::npos)
        << load(turned);
}

TEST(ShortFormChecks, MatchAllCallsTheTransformOfTheQuery)
{
    static const RowFormat word("string8 word; bigunsigned4 book");
    struct Rank : MatchAll
    {
        Rank() : MatchAll(word, "book") {}
        size32_t transform(ARowBuilder &, unsigned, const void **) override { return 0; }
    };
    struct AnyWord : Rank
    {
        // Sets the flags by hand and so leaves out MJFtransform, although Rank has a transform of
        // its own. checkWhenLoaded has to refuse this.
        unsigned getJoinFlags() override { return MJFmofn; }
    };
    // The flags follow the class: a plain MatchAll is MJFinner, and one with its own transform
    // becomes MJFtransform without saying so itself.
    EXPECT_EQ(Owned<MatchAll>(rtlShowClass(new MatchAll(word, "book")))->getJoinFlags(), MJFinner);
    EXPECT_EQ(Owned<MatchAll>(rtlShowClass(new Rank))->getJoinFlags(), MJFtransform);
    EXPECT_EQ(errorOf([] { Owned<IHVundArg>(rtlShowClass(new Rank))->checkWhenLoaded(); }), "");
    EXPECT_NE(errorOf([] { Owned<IHVundArg>(rtlShowClass(new AnyWord))->checkWhenLoaded(); }), "");
}

TEST(ShortFormChecks, RefuseFieldsThatWouldStayEmpty)
{
    // misspelt has a field that no input has, cut shortens name, tight narrows people, and taken
    // uses the name town for children instead of a text.
    static const RowFormat town("string20 name; payload: unsigned4 people; bigunsigned8 place @fileposition"),
        person("string name; string20 town"), misspelt("string name; unsigned4 peeple"),
        right("string name; unsigned4 people; string town"), position("string20 name; unsigned8 at @fileposition"),
        cut("unsigned4 people; string10 name"), tight("string20 name; unsigned2 people"),
        taken("string name; dataset{unsigned4 people} town");
    struct Lookup : KeyedJoin
    {
        explicit Lookup(IOutputMetaData *output) : KeyedJoin(person, "towns", town, output) {}
        void choose(Conditions &, const void *) override {}
    };
    // With a transform of its own, a helper may have output fields that cannot be copied by name,
    // such as peeple. OwnGroup and OwnRows show the same for transformGroup.
    struct OwnRead : IndexRead
    {
        OwnRead() : IndexRead("towns", town, misspelt) {}
        size32_t transform(ARowBuilder &out, const void *) override { return misspelt.write(out).finish(); }
    };
    struct OwnGroup : Lookup
    {
        OwnGroup() : Lookup(misspelt) {}
        size32_t transformGroup(ARowBuilder &, const void *, const void *, unsigned, const void **) override
        {
            return 0;
        }
    };
    struct OwnRows : JoinRows
    {
        OwnRows() : JoinRows(person, person, "town", misspelt) {}
        size32_t transformGroup(ARowBuilder &, const void *, const void *, unsigned, const void **, unsigned) override
        {
            return 0;
        }
    };
    static const RowFormat family("string20 name; payload: dataset{string name} kids; unsigned4 people");
    struct OwnTest : IndexRead
    {
        OwnTest() : IndexRead("families", family, cut) {}
        bool canMatch(const void *row) override { return family.read(row).getUInt(2); }
    };
    // Of the stepped reads, the one with cut fails because name, by which it steps, would become
    // string10. The one with tight passes: it narrows people, which takes no part in the steps.
    const struct
    {
        HelperFactory make;
        const char *error;
    } cases[] = {
        {[]() -> IHVundArg * { return rtlShowClass(new OwnTest); },
         "pass the format \"string20 name; payload: inline{string name} kids; unsigned4 people\""},
        {[]() -> IHVundArg * { return rtlShowClass(new IndexRead("towns", town, misspelt)); },
         "Field \"peeple\" cannot be copied, because there is no such field in \"string20 name;"},
        {[]() -> IHVundArg * { return rtlShowClass(new Lookup(misspelt)); },
         "or \"string20 name; payload: unsigned4 people;"},
        {[]() -> IHVundArg * { return rtlShowClass(new DiskRead("towns", person, right)); },
         "Field \"people\" cannot be copied"},
        {[]() -> IHVundArg * { return rtlShowClass(new IndexWrite("towns", town, person)); },
         "Field \"people\" cannot be copied"},
        {[]() -> IHVundArg * { return rtlShowClass(new SteppedRead("towns", town, "name", cut)); },
         "its type has to stay string20: it cannot be string10"},
        {[]() -> IHVundArg * { return rtlShowClass(new SteppedRead("towns", town, "people")); },
         "numbers as bigint or bigunsigned"},
        {[]() -> IHVundArg * { return rtlShowClass(new SteppedRead("towns", town, "place")); },
         "have to be key fields of the index"},
        {[]() -> IHVundArg * { return rtlShowClass(new SteppedRead("towns", town, "")); },
         "have to be key fields of the index"},
        {[]() -> IHVundArg * { return rtlShowClass(new CsvRead("towns", ",", 1, position)); }, "at is a position"},
        {[]() -> IHVundArg * { return rtlShowClass(new XmlRead("towns", "/towns", position)); }, "at is a position"},
        {[]() -> IHVundArg * { return rtlShowClass(new DiskWrite("towns", position)); }, "at is a position"},
        {[]() -> IHVundArg * { return rtlShowClass(new WithChildren(person, 20, taken)); },
         "Field \"town\" of type dataset{unsigned4 people} cannot be copied from a field of type string20"},
        {[]() -> IHVundArg * { return rtlShowClass(new Lookup(right)); }, ""},
        {[]() -> IHVundArg * { return rtlShowClass(new OwnRead); }, ""},
        {[]() -> IHVundArg * { return rtlShowClass(new OwnGroup); }, ""},
        {[]() -> IHVundArg * { return rtlShowClass(new OwnRows); }, ""},
        {[]() -> IHVundArg * { return rtlShowClass(new DiskRead("towns", person, position)); }, ""},
        {[]() -> IHVundArg * { return rtlShowClass(new SteppedRead("towns", town, "name", tight)); }, ""},
    };
    for (auto &one : cases) {
        // Covers the constructor and checkWhenLoaded, as either may refuse. An empty error in the
        // table means that the helper has to be accepted.
        const std::string error = errorOf([&] { Owned<IHVundArg>(one.make())->checkWhenLoaded(); });
        EXPECT_TRUE(*one.error ? error.find(one.error) != error.npos : error.empty()) << one.error << "\n" << error;
    }
}

TEST(ShortFormChecks, MembersGetTheValuesOfTheirNames)
{
    // Answers a request for a value with the name that was asked for, so a broken name shows in
    // the result.
    struct Echo : CRefusingCodeContext
    {
        void getResultString(unsigned &length, char *&text, const char *name, unsigned) override
        {
            length = unsigned(strlen(name));
            text = rtlCopyText(name);
        }
    } echo;
    struct Words : CTakesValues<IHVundFilterArg>
    {
        Words()
        {
            // The string with the name is gone at the end of the statement, before begin is
            // called, so fromRequest has to keep the text and not the pointer.
            for (int i = 0; i < 2; ++i)
                fromRequest(("the word with the number " + std::to_string(i)).c_str(), words[i]);
        }
        std::string words[2];
    };
    const Owned<Words> helper(new Words);
    helper->create(&echo, nullptr, nullptr);
    helper->begin(nullptr, nullptr);
    EXPECT_EQ(helper->words[0] + helper->words[1], "the word with the number 0the word with the number 1");

    struct Hidden : CTakesValues<IHVundFilterArg>
    {
        // In the constructor's body word is the parameter and not the member. It is gone by the
        // time a value could be set, so fromRequest has to refuse it.
        explicit Hidden(std::string word) : word(word) { fromRequest("word", word); }
        std::string word;
    };
    EXPECT_THAT(errorOf([] { Owned<Hidden>(new Hidden("tea")); }),
                testing::HasSubstr("variable of the same name. Rename it"));
}

TEST(ShortFormChecks, PricesAreExactInCents)
{
    const auto text = [](int64_t value, unsigned scale) {
        // Throws the result as an error with the code 0, so that results and refusals come back as
        // the same kind of text: "0: 5000" is a result.
        return errorOf([&] { throwError(0, std::to_string(inCents(RtlDecimal::of(value, scale))).c_str()); });
    };
    EXPECT_EQ(text(50, 0), "0: 5000");
    EXPECT_EQ(text(505, 1), "0: 5050");
    // This is -50.000, whose last zero may go without loss. In 12.345 the 5 would be lost.
    EXPECT_EQ(text(-50000, 3), "0: -5000");
    EXPECT_EQ(text(12345, 3), "1409: 12.345 is not a price with two digits after the point");
    // The value times 100 does not fit in 64 bits, which has to give a refusal and not a wrong
    // amount.
    EXPECT_EQ(text(INT64_MAX, 0), "1409: 9223372036854775807 is not a price with two digits after the point");
}

TEST(ShortFormChecks, RefuseTotalsThatLoseWhatTheySum)
{
    // A decimal9_2 loses two of the four digits that price has after the point, so it is refused
    // for the sum, yet accepted for the mean price / n. A rule goes before a name: with "price =
    // rows" the field is a count, and unsigned4 is enough.
    const struct
    {
        const char *totals, *made, *error;
    } cases[] = {
        {"string town; decimal9_2 price", "", "price is a decimal9_2, which cannot hold all digits of a decimal8_4"},
        {"string town; unsigned4 weight", "", "weight is a unsigned4, which cannot hold all digits of a real8"},
        {"string town; decimal12_4 weight", "", "weight is a decimal12_4"},
        {"string town; string name", "", "name is neither a part of the key nor a number that can be summed"},
        {"string town; unsigned4 n; unsigned4 mean", "n = rows, mean = n / n",
         "mean cannot hold the digits of a quotient"},
        {"string town; unsigned4 n; real8 mean", "n = rows, mean = price / n", "price is not a field of the totals"},
        {"string town; unsigned4 n", "n = highest prise", "prise is not a field of the rows"},
        {"string town; unsigned4 n", "n = largest price", "is not understood"},
        {"string town; string most", "most = highest name", "most has to be a number, or to have the same type"},
        {"string town; string10 most", "most = highest day", ""},
        {"string town; decimal12_4 price; unsigned4 n; decimal9_2 mean", "n = rows, mean = price / n", ""},
        {"string town; real8 price; real8 weight", "", ""},
        {"string town; real4 n", "n = rows", "n is a real4"},
        {"string town; unsigned4 sales", "", "there is no field sales in \"string town; decimal8_4 price;"},
        {"string town; real8 mean; unsigned4 rows", "", "there is no field mean in"},
        {"string town; unsigned4 price; unsigned4 rows", "price = rows", ""},
    };
    static const RowFormat sale("string town; decimal8_4 price; real8 weight; string name; string10 day");
    for (auto &one : cases) {
        const RowFormat totals(one.totals);
        const std::string error = errorOf([&] { Owned<IHVundArg>(new TotalsBy(sale, "town", totals, one.made)); });
        EXPECT_TRUE(*one.error ? error.find(one.error) != error.npos : error.empty()) << one.totals << "\n" << error;
    }
}

TEST(ShortFormChecks, TotalsOfThreadsHaveTheirOwnKeys)
{
    static const RowFormat row("unsigned4 a; unsigned4 b");
    const auto check = [] {
        // Equal in a and different in b, so a mix-up of the keys shows at once: by a the rows
        // compare as 0, by b as less than 0. The arrays have the layout of row, two unsigned4 in
        // sequence.
        const uint32_t first[] = {1, 2}, second[] = {1, 3};
        for (int i = 0; i < 200; ++i) { // more formats than there are plans to keep
            // The same text as row but a new object in each turn, whose address may be one that an
            // earlier format had.
            const RowFormat totals("unsigned4 a; unsigned4 b");
            for (IOutputMetaData *format : {(IOutputMetaData *)row, (IOutputMetaData *)totals}) {
                Owned<TotalsBy> byA(new TotalsBy(row, "a", format)), byB(new TotalsBy(row, "b", format));
                EXPECT_EQ(byA->queryRowGroupCompare()->docompare(first, second), 0);
                EXPECT_LT(byB->queryRowGroupCompare()->docompare(first, second), 0);
            }
        }
    };
    // A jthread joins when it is destroyed, so the checks are done before the test ends. Each
    // thread gets a copy of check, and row is static.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(check);
}
