/*
 * Builds rows in memory and checks how they are read, converted, compared and looked up. Most
 * tests parse a layout, let make() run a function that puts the values in field order and returns
 * the size from finish(), and read the row back through RtlDynRow. Where the library has a quick
 * way, a slower one gives the expected result: texts for numbers, the row writer for conversions,
 * the field type for comparisons. Rows belong to OwnedRow, and detach() hands them on to a
 * builder.
 */
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/keptplans.h"
#include "platform/runtime/rowcopier.h"
#include "support.h"
#include <algorithm>
#include <cmath>
#include <gmock/gmock.h>
#include <random>
#include <variant>

using quirnmem::OwnedRow;

// The text of every field of a row, joined by "|"
static std::string textOf(IOutputMetaData *meta, const void *row)
{
    // The view works out where each field begins, so fields behind variable ones are found too.
    // The type then turns the bytes into text, whatever they hold.
    RtlDynRow view(*meta->queryTypeInfo(), row);
    StringBuffer out;
    for (unsigned i = 0; i < view.queryRecord().countFields(); i++) {
        if (i)
            out.append('|');
        view.queryRecord().typeOf(i).appendText(view.queryField(i), out);
    }
    return out.text();
}

TEST_F(RowTest, ValuesConvertToTheFieldsType)
{
    Owned<IOutputMetaData> meta(createRecordMeta("bool a; int1 b; unsigned1 c; int3 d; bigint2 e; bigunsigned8 f; "
                                                 "real4 g; decimal5_2 h; udecimal4_1 i; string4 j; string k; data2 l"));
    auto fill = [&](auto... values) {
        // The fold puts the values from left to right, one for each field. Its result is what the
        // last put() returned, the writer itself, on which finish() is then called.
        OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) { return (out.put(values), ...).finish(); });
        return textOf(meta.get(), row.get());
    };
    // Numbers are rounded to the digits of the type: 12.34 becomes 12.3. The double written as
    // -1.255 lies slightly nearer to zero than that, so it becomes -1.25. Texts that are too long
    // are cut without an error, unlike numbers.
    EXPECT_EQ(fill(5, -128, 255, -8388608, -2, UINT64_MAX, 1.5, -1.255, 12.34, std::string_view("abcdef"), 17,
                   std::string_view("\1\xff", 2)),
              "true|-128|255|-8388608|-2|18446744073709551615|1.5|-1.25|12.3|abcd|17|01FF");
    // Texts are cut between characters.
    EXPECT_EQ(fill(0, 127, 0, 8388607, 32767, 0, 0.25, 999.99, 999.94, std::string_view("abc\xC3\xA4"), -1.5,
                   std::string_view("")),
              "false|127|0|8388607|32767|0|0.25|999.99|999.9|abc|-1.5|0000");
    // Numbers in texts
    EXPECT_EQ(fill(std::string_view("true"), std::string_view(" -7 "), std::string_view(""), std::string_view("12.00"),
                   std::string_view("-3e2"), std::string_view("18446744073709551615"), std::string_view("1e2"),
                   std::string_view("-0.005"), std::string_view("99.95"), 1, 2, std::string_view("abc")),
              "true|-7|0|12|-300|18446744073709551615|100|-0.01|100.0|1|2|6162");
}

TEST_F(RowTest, TextsAreReadAsWholeNumbers)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string n"));
    // Reading is more lenient than writing: the fraction is dropped towards zero (-2.5 gives -2),
    // a value too large stops at INT64_MAX and text behind the number is ignored. 9007199254740993
    // is 2^53 + 1, which no double can hold, so the digits must not pass through one.
    const std::pair<const char *, int64_t> cases[] = {
        {"1E+05", 100000}, {"0.5e1", 5}, {"-25e-1", -2}, {"1e99", INT64_MAX}, {" 9007199254740993", 9007199254740993},
        {"12.9", 12},      {"", 0},      {"12 each", 12}};
    for (auto &[text, whole] : cases) {
        const OwnedRow row = make(
            meta.get(), [&, value = text](RtlRowWriter &out) { return out.put(std::string_view(value)).finish(); });
        EXPECT_EQ(RtlDynRow(*meta->queryTypeInfo(), row.get()).getInt(0), whole) << text;
    }
}

/// They have quick ways of their own. Texts and decimals go the long way.
TEST_F(RowTest, WholeNumbersGoInAndOutAsTheirTextsDo)
{
    std::mt19937_64 random(3);
    for (const char *kind : {"int", "unsigned", "bigint", "bigunsigned"})
        for (int size = 1; size <= 8; size++) {
            // The bool in front puts the number at offset 1, so it is read and written at an odd
            // address.
            const std::string layout = "bool before; " + (kind + std::to_string(size)) + " n";
            SCOPED_TRACE(layout);
            Owned<IOutputMetaData> meta(createRecordMeta(layout.c_str()));
            const RtlFieldType &type = meta->queryTypeInfo()->typeOf(1);
            // If the value does not fit, put() throws, errorOf() catches it and the row stays
            // empty. So a refusal can be compared like a result.
            const auto rowOf = [&](auto value) {
                OwnedRow row;
                errorOf(
                    [&] { row = make(meta.get(), [&](RtlRowWriter &out) { return out.put(1).put(value).finish(); }); });
                return row;
            };
            for (int i = 0; i < 200; i++) {
                // The shift by 0 to 63 keeps the sign and spreads the values over all lengths,
                // from a few bits to 64. Without it nearly all would be too large for the small
                // types.
                const int64_t value = int64_t(random()) >> random() % 64;
                const bool isUnsigned = i % 2;
                const std::string text = isUnsigned ? std::to_string(uint64_t(value)) : std::to_string(value);
                const OwnedRow row = isUnsigned ? rowOf(uint64_t(value)) : rowOf(value),
                               read = rowOf(std::string_view(text));
                // The number takes the quick way and its text the long one. Both have to accept
                // the value or both refuse it, for instance -1 for an unsigned type.
                ASSERT_EQ(bool(row), bool(read)) << text;
                if (!row)
                    continue;
                EXPECT_EQ(textOf(meta.get(), row.get()), "true|" + text);
                const byte *stored = static_cast<const byte *>(row.get()) + 1;
                // The decimal is the yardstick for the two reads below, as it holds sign and
                // digits apart and can take any 64-bit value.
                const RtlDecimal exact = type.getDecimal(stored);
                const auto digits = uint64_t(exact.digits);
                EXPECT_EQ(type.getUInt(stored), exact.negative ? 0 : digits);
                // getUInt() turns negative values into 0 and getInt() stops at INT64_MAX. Negating
                // the unsigned digits keeps the smallest value right: 0 - 2^63 wraps to 2^63,
                // which as int64_t is INT64_MIN.
                EXPECT_EQ(type.getInt(stored),
                          exact.negative ? int64_t(0 - digits) : int64_t(std::min<uint64_t>(digits, INT64_MAX)));
            }
        }
}

/// A view keeps the ends of a few variable fields. The record's way is to begin from the first one each time.
TEST_F(RowTest, ViewsFindFieldsBehindManyVariableOnes)
{
    // The counts lie just below, at and just above 32 and 64, where a mistake by one in what the
    // view keeps would show. 1000 is far beyond both.
    for (const unsigned numTexts : {1, 31, 32, 33, 64, 65, 1000}) {
        std::string layout;
        for (unsigned i = 0; i < numTexts; i++)
            layout += "string s" + std::to_string(i) + "; unsigned2 n" + std::to_string(i) + "; ";
        Owned<IOutputMetaData> meta(createRecordMeta(layout.c_str()));
        const RtlRecord &record = *meta->queryTypeInfo();
        const OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) {
            // The lengths run from 0 to 6, so the numbers behind them stand at offsets that no
            // fixed step would find, and some texts end where they begin.
            for (unsigned i = 0; i < numTexts; i++)
                out.put(std::string(i % 7, 'x')).put(i);
            return out.finish();
        });
        const RtlDynRow view(record, row.get());
        RtlDynRow beginning(record);
        for (unsigned i = 0; i < numTexts; i++) {
            const unsigned text = 2 * i, number = text + 1;
            // The count takes in the number itself and all fields before it, hence the + 1. The
            // same view is set again with a larger count each time, so nothing kept from the round
            // before may mislead it.
            beginning.setRow(row.get(), number + 1);
            // The cast makes both pointers const: a braced list in a range loop needs elements of
            // one type.
            for (const RtlDynRow *each : {&view, static_cast<const RtlDynRow *>(&beginning)}) {
                ASSERT_EQ(each->getUInt(number), i) << numTexts;
                ASSERT_EQ(each->getText(text).size(), i % 7) << numTexts;
                ASSERT_EQ(each->queryField(number), each->queryRow() + record.offsetOf(row.get(), number));
            }
        }
    }
}

TEST_F(RowTest, ANumberThatDoesNotFitFailsTheRow)
{
    using Value = std::variant<int64_t, uint64_t, double, std::string_view>;
    // Each value misses its type in some way: by one (128 for int1), after rounding (99999.996
    // becomes 100000.00, a digit too many for decimal7_2), by a fraction, or by being no number at
    // all. "4294967297" is 2^32 + 1 and would pass as 1 if it were cut to 32 bits.
    const std::pair<const char *, std::vector<Value>> cases[] = {
        {"int1", {128, -129.0, "128", "1.5", "x", "1x", "-", "1e"}},
        {"unsigned1", {-1, 300, "300", "-1", "4294967297", "1 2"}},
        {"unsigned8", {-1, 0x1p64, "18446744073709551616"}},
        {"bigint2", {40000, -32769}},
        {"real4", {1e300, "1e39", "abc", "1,5"}},
        {"real8", {"1e999", "1.2.3"}},
        {"decimal7_2", {100000, 99999.996, -1e33, std::nan(""), "1234567.89", "1,234.50", "abc", ".", "1e5"}},
        {"udecimal4_1", {-0.1, 1000, "-1"}}};
    for (auto &[type, values] : cases) {
        Owned<IOutputMetaData> meta(createRecordMeta((std::string("int4 first; ") + type + " fee").c_str()));
        for (const Value &value : values) {
            const std::string error = errorOf([&] {
                make(meta.get(), [&](RtlRowWriter &out) {
                    // The visitor calls put() with the type that the variant holds, so whole
                    // numbers, doubles and texts each go their own way. The first field gets a
                    // good value, so the error has to name the second.
                    std::visit([&](auto v) { out.put(1).put(v); }, value);
                    return out.finish();
                });
            });
            const bool isText = std::holds_alternative<std::string_view>(value);
            // A text that cannot be read is reported as 3002 and quoted, a number out of range as
            // 3109. The patterns stand for that difference, so callers can tell bad data from a
            // value that is too large.
            EXPECT_THAT(error,
                        testing::ContainsRegex(isText ? "^3002: Field \"fee\": .* is not a valid " + std::string(type)
                                                      : "^3109: Field 'fee' of type " + std::string(type)));
        }
    }
    // So it does on the way from another format.
    Owned<IOutputMetaData> wide(createRecordMeta("int8 n")), narrow(createRecordMeta("int2 n"));
    // 70000 is well inside int8 but above 32767, the most that int2 holds. The message names the
    // field and type of the target, not of the source.
    const OwnedRow row = make(wide.get(), [](RtlRowWriter &out) { return out.put(70000).finish(); });
    RtlDynamicRowBuilder builder(&allocatorOf(narrow.get()));
    EXPECT_EQ(errorOf([&] { rtlConvertRow(builder, narrow.get(), wide.get(), row.get()); }),
              "3109: Field 'n' of type int2 cannot hold 70000");
}

TEST_F(RowTest, DecimalsStayExact)
{
    Owned<IOutputMetaData> meta(createRecordMeta("decimal32_2 sum; unsigned8 n; string text"));
    const RtlRecord &record = *meta->queryTypeInfo();
    // The last field is not put, so finish() has to fill it in before the row is complete.
    OwnedRow row = make(meta.get(), [](RtlRowWriter &out) {
        return out.put(std::string_view("123456789012345678901234567890.12")).put(UINT64_MAX).finish();
    });
    const RtlDecimal sum = RtlDynRow(record, row.get()).getDecimal(0), n = RtlDynRow(record, row.get()).getDecimal(1);
    auto text = [&](const RtlDecimal &value) {
        // The value is written twice: decimal32_2 shows it rounded to two places, the string shows
        // the places that the value itself carries.
        OwnedRow written =
            make(meta.get(), [&](RtlRowWriter &out) { return out.put(value).put(0).put(value).finish(); });
        return textOf(meta.get(), written.get());
    };
    EXPECT_EQ(text(sum + RtlDecimal::of(1)), "123456789012345678901234567891.12|0|123456789012345678901234567891.12");
    // of(5, 1) means 5 with one decimal place, 0.5. The sum has 21 digits, more than a double
    // could keep.
    EXPECT_EQ(text(n + RtlDecimal::of(5, 1)), "18446744073709551615.50|0|18446744073709551615.5");
    EXPECT_EQ(text(RtlDecimal::of(-125, 2) - RtlDecimal::of(-2)), "0.75|0|0.75");
    // The result takes over the three places of the second operand, and a zero has no minus sign.
    // The next line has the same rule for rounding: -0.001 becomes 0.00 and not -0.00.
    EXPECT_EQ(text(RtlDecimal::of(1) - RtlDecimal::of(1000, 3)), "0.00|0|0.000");
    EXPECT_EQ(text(RtlDecimal::of(-1, 3)), "0.00|0|-0.001");
    // With nine places the sum would need 30 + 9 = 39 digits, more than the 32 of the largest
    // decimal type. It is refused rather than rounded.
    EXPECT_TRUE(errorOf([&] { sum + RtlDecimal::of(1, 9); }).starts_with("3109:"));
}

// The digits go through words of 16, the doubles through whole numbers: text is what they are measured by.
TEST_F(RowTest, DecimalsOfAllSizesHoldWhatTheirTextSays)
{
    std::mt19937_64 random(1);
    for (unsigned digits = 1; digits <= 32; digits++)
        for (unsigned precision = 0; precision <= digits; precision++) {
            const std::string type = "decimal" + std::to_string(digits) + "_" + std::to_string(precision);
            Owned<IOutputMetaData> meta(createRecordMeta((type + " d; u" + type + " u").c_str()));
            std::string text;
            for (unsigned i = 0; i < digits; i++)
                text += char('0' + random() % 10);
            // The text gets the form in which decimals are printed. For three digits and one
            // place, "007" turns into "00.7", loses its zeros before the point and gets one back:
            // "0.7".
            text.insert(digits - precision, precision ? "." : "");
            // At most digits - precision zeros go, so those behind the point stay. The limit also
            // covers a text of nothing but zeros, for which the search returns npos.
            text.erase(0, std::min<size_t>(text.find_first_not_of("0"), digits - precision));
            if (text.empty() || text[0] == '.')
                text.insert(0, "0");
            OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) {
                return out.put(std::string_view(text)).put(std::string_view(text)).finish();
            });
            ASSERT_EQ(textOf(meta.get(), row.get()), text + "|" + text) << type;
            // A third of the value has more places than the type and is sure to fit, as it is
            // smaller than what has just been stored.
            const double real = std::strtod(text.c_str(), nullptr) / 3;
            char rounded[100];
            // snprintf rounds the exact value of the double, so a conversion that first multiplies
            // by a power of ten and picks up an error there would differ in the last digit.
            snprintf(rounded, sizeof rounded, "%.*f", int(precision), real);
            row = make(meta.get(), [&](RtlRowWriter &out) { return out.put(real).put(real).finish(); });
            ASSERT_EQ(textOf(meta.get(), row.get()), std::string(rounded) + "|" + rounded) << type;
        }
}

TEST_F(RowTest, MissingFieldsGetDefaults)
{
    Owned<IOutputMetaData> meta(
        createRecordMeta("int4 a; string3 b; string c; bigint2 d; decimal3_1 e; set<int4> f; real8 g"));
    // Just the first field is put; finish() gives the others their defaults: zero, blanks, or no
    // content for the variable ones.
    OwnedRow partial = make(meta.get(), [](RtlRowWriter &out) { return out.put(7).finish(); });
    RtlDynRow view(*meta->queryTypeInfo(), partial.get());
    EXPECT_EQ(view.getInt(0), 7);
    EXPECT_EQ(view.getInt(3), 0);
    EXPECT_EQ(view.getText(1), "");
    EXPECT_EQ(view.getReal(4), 0);

    RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
    size32_t size = rtlDefaultRow(builder, meta.get());
    EXPECT_EQ(size, meta->getMinRecordSize());
    OwnedRow whole(builder.finish(size));
    // A row made of defaults alone must match the filled part byte for byte. The first 4 bytes are
    // left out because they hold 7 in one row and 0 in the other.
    EXPECT_EQ(
        memcmp(static_cast<const byte *>(whole.get()) + 4, static_cast<const byte *>(partial.get()) + 4, size - 4), 0);
    // No format means an empty row of size 0, not an error.
    EXPECT_EQ(rtlDefaultRow(builder, nullptr), 0u);
}

TEST_F(RowTest, TextsAreReadAsNumbersIfTheyBeginWithOne)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string text"));
    const auto read = [&](const char *text) {
        const OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) { return out.put(text).finish(); });
        const RtlDynRow view(*meta->queryTypeInfo(), row.get());
        const int64_t value = view.getInt(0);
        // Both reads follow the same rule for where a number ends, so on these whole values they
        // must agree.
        EXPECT_EQ(view.getReal(0), double(value));
        return value;
    };
    EXPECT_EQ(read(" -7 "), -7);
    EXPECT_EQ(read("3 apples"), 3);
    EXPECT_EQ(read(""), 0);
    // A text that begins with no number is an error that quotes it. The empty text above is the
    // exception and reads as 0.
    EXPECT_THAT(errorOf([&] { read("Ada"); }), testing::HasSubstr("read as a number, but has the text \"Ada\""));
}

TEST_F(RowTest, ChildSetsAreOwnedLinkedAndReleased)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string name; dataset{int4 x; string s} rows; int4 last"));
    IOutputMetaData *child = meta->queryChildMeta(0);
    auto children = [&](RtlLinkedDatasetBuilder &rows, int count) {
        // detach() gives up ownership, so the child row belongs to the set from here on. Row i
        // gets the number i and the text of i * 10, which is looked up further down.
        for (int i = 0; i < count; i++)
            rows.append(make(child, [&](RtlRowWriter &out) { return out.put(i).put(i * 10).finish(); }).detach());
    };
    RtlLinkedDatasetBuilder rows(&allocatorOf(child));
    children(rows, 5);
    OwnedRow parent = make(meta.get(), [&](RtlRowWriter &out) {
        // linkRows() hands out a further link to the set, which the parent then owns. The builder
        // keeps its own and must still release it.
        return out.put(std::string_view("p")).putRows(rows.count(), rows.linkRows()).put(9).finish();
    });
    // The set is shared now: the builder goes on with a copy.
    children(rows, 3);
    RtlDynRow view(*meta->queryTypeInfo(), parent.get());
    size32_t count;
    // The parent must not see the three rows added after it was made: it still counts 5 where the
    // builder counts 8. Just the array of pointers is copied for that, as the row at index 4 is
    // the same in both.
    const byte **kept = view.queryRows(1, count);
    ASSERT_EQ(count, 5u);
    EXPECT_EQ(rows.count(), 8u);
    EXPECT_NE(rows.queryRows(), kept);
    EXPECT_EQ(rows.queryRows()[4], kept[4]);
    rows.clear();

    // A copy holds the same set.
    RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
    OwnedRow copy(builder.finish(rtlConvertRow(builder, meta.get(), meta.get(), parent.get())));
    // The builder has let go of its set and the parent goes here, so from now on the link taken by
    // the copy is all that keeps the child rows alive. The checks below would read freed memory if
    // converting had copied the pointer without linking.
    parent.clear();
    RtlDynRow copied(*meta->queryTypeInfo(), copy.get());
    EXPECT_EQ(copied.queryRows(1, count), kept);
    EXPECT_EQ(RtlDynRow(*child->queryTypeInfo(), kept[3]).getText(1), "30");
    EXPECT_EQ(copied.getInt(2), 9);
    // Asking for child rows from a number is refused with the field's name and type, since its
    // bytes would otherwise be taken for a count and a pointer.
    EXPECT_THAT(errorOf([&] { copied.queryRows(2, count); }), testing::HasSubstr("field last has the type int4"));
}

TEST_F(RowTest, AnUnfinishedRowLeavesNothingBehind)
{
    Owned<IOutputMetaData> meta(createRecordMeta("dataset{int4 x} rows; string s"));
    IOutputMetaData *child = meta->queryChildMeta(0);
    std::string error = errorOf([&] {
        // The return type has to be spelled out: the function ends in a throw, and without a
        // return statement it would be deduced as void.
        make(meta.get(), [&](RtlRowWriter &out) -> size32_t {
            RtlLinkedDatasetBuilder rows(&allocatorOf(child));
            rows.append(make(child, [](RtlRowWriter &o) { return o.put(1).finish(); }).detach());
            // At the throw the unfinished row already holds a link to the child set, and the local
            // builder holds another. Both have to be released while the exception passes, and the
            // error must come out unchanged.
            out.putRows(rows.count(), rows.linkRows());
            throwError(1999, "transform failed");
        });
    });
    EXPECT_EQ(error, "1999: transform failed");
}

TEST_F(RowTest, LimitsOfBuilders)
{
    Owned<IOutputMetaData> meta(createRecordMeta("int4 a; string b"));
    byte buffer[10];
    RtlFixedRowBuilder small(buffer, sizeof buffer);
    // 4 bytes for the number, 4 for the length of the string and 2 for its text fill the buffer to
    // the last byte. One character more, as below, needs 11.
    EXPECT_EQ(RtlRowWriter(small, *meta->queryTypeInfo()).put(1).put(std::string_view("xy")).finish(), 10u);
    EXPECT_TRUE(errorOf([&] {
                    OwnedRow row = make(meta.get(), [](RtlRowWriter &out) { return out.finish(); });
                    // Fields count from 0, so the number of fields is the first index that is out
                    // of range.
                    RtlDynRow(*meta->queryTypeInfo(), row.get()).getInt(meta->queryTypeInfo()->countFields());
                }).starts_with("3"))
        << "a field beyond the last";
    EXPECT_EQ(errorOf([&] { RtlRowWriter(small, *meta->queryTypeInfo()).put(1).put(std::string_view("xyz")); }),
              "3102: Field 'b' needs 11 bytes but the row holds 10");

    RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
    builder.row();
    // finish() checks the size that it is told against the room the row has, so a wrong size is
    // caught here and not later by a reader.
    EXPECT_TRUE(errorOf([&] { builder.finish(100000); }).starts_with("3102:"));

    Owned<IOutputMetaData> number(createRecordMeta("int4 x"));
    RtlLinkedDatasetBuilder limited(&allocatorOf(number.get()), 2);
    // The rows beyond the limit of 2 are dropped without an error. They were detached before, so
    // the builder has to take care of them although it does not keep them.
    for (int i = 0; i < 4; i++)
        limited.append(make(number.get(), [&](RtlRowWriter &out) { return out.put(i).finish(); }).detach());
    EXPECT_EQ(limited.count(), 2u);
}

TEST_F(RowTest, ConversionGoesByName)
{
    Owned<IOutputMetaData> from(
        createRecordMeta("string id; real8 score; dataset{int4 x; int4 y} points; set<int4> s"));
    // Names match whatever their case is: "Points" takes from "points" and "ID" from "id". Fields
    // without a source get defaults, "score" has no target and is left out, and the order of the
    // fields is that of the target.
    Owned<IOutputMetaData> to(
        createRecordMeta("inline{string x; bool more} Points; int4 ID; string3 other; set<int4> s"));
    RtlLinkedDatasetBuilder rows(&allocatorOf(from->queryChildMeta(0)));
    for (int i = 1; i <= 2; i++)
        rows.append(
            make(from->queryChildMeta(0), [&](RtlRowWriter &out) { return out.put(i).put(-i).finish(); }).detach());
    OwnedRow row = make(from.get(), [&](RtlRowWriter &out) {
        int32_t items[] = {4, 5};
        // The set is given as a flag for "all", its length of 8 bytes and the two numbers.
        return out.put(42).put(1.5).putRows(rows.count(), rows.linkRows()).putSet(false, 8, items).finish();
    });
    RtlDynamicRowBuilder builder(&allocatorOf(to.get()));
    OwnedRow converted(builder.finish(rtlConvertRow(builder, to.get(), from.get(), row.get())));
    // The numbers are octal. 14 is 12, the bytes of both child rows: each has 4 for the length, 1
    // for the digit and 1 for the missing bool. 52 is 42, the id. The literal is split so that a
    // digit of the text is not read as part of the escape before it. In all that is 4 + 12 + 4 + 3
    // + 13 = 36 bytes.
    EXPECT_EQ(storedBytes(to.get(), converted.get()), std::string("\14\0\0\0"
                                                                  "\1\0\0\0"
                                                                  "1\0"
                                                                  "\1\0\0\0"
                                                                  "2\0"
                                                                  "\52\0\0\0"
                                                                  "   "
                                                                  "\0\10\0\0\0\4\0\0\0\5\0\0\0",
                                                                  36));

    // Back into memory: child rows are made.
    RtlDynamicRowBuilder back(&allocatorOf(from.get()));
    OwnedRow read(back.finish(rtlConvertRow(back, from.get(), to.get(), converted.get())));
    size32_t count;
    // The index is that of the field in the source layout, where the child rows come third. Their
    // numbers went out as texts and have to come back as numbers.
    const byte **points = RtlDynRow(*from->queryTypeInfo(), read.get()).queryRows(2, count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(RtlDynRow(*from->queryChildMeta(0)->queryTypeInfo(), points[1]).getInt(0), 2);
}

TEST_F(RowTest, FieldsComeFromTheFirstRowThatHasThem)
{
    Owned<IOutputMetaData> left(
        createRecordMeta("string8 name; bigunsigned4 id; string city; data4 tag; int2 year; string end")),
        right(createRecordMeta("string note; unsigned4 id; string12 mark"));
    OwnedRow leftRow = make(left.get(), [](RtlRowWriter &out) {
        // The id is stored with its high byte first and is in both rows. The expected 16909060 is
        // 0x01020304, so the left row must win over the 9 of the right one and the bytes must be
        // turned round where the target wants it.
        return out.put("Ann").put(0x01020304u).put("Oslo").put("\1\2").put(-3).put("z").finish();
    });
    OwnedRow rightRow =
        make(right.get(), [](RtlRowWriter &out) { return out.put("").put(9).put("eight or more").finish(); });
    // Each layout mixes fields that can be copied as they are with others that need converting.
    // data4 keeps its zero bytes but loses them on the way to data, string12 cuts the mark to
    // "eight or mor", and "none" is in neither row and becomes 0.
    const std::pair<const char *, const char *> cases[] = {
        {"string name; unsigned4 id", "Ann|16909060"},
        {"string city; data4 tag; int2 year; string mark; string note", "Oslo|01020000|-3|eight or mor|"},
        {"string end; data tag; bigunsigned4 id; string city", "z|0102|16909060|Oslo"},
        {"string year; string note; unsigned1 none; string city; data4 tag", "-3||0|Oslo|01020000"},
        {"unsigned8 id; string8 name", "16909060|Ann"},
    };
    for (auto [layout, expected] : cases) {
        Owned<IOutputMetaData> output(createRecordMeta(layout));
        RtlFieldSources sources;
        for (int again = 0; again < 2; again++) { // the first time finds the places
            RtlDynamicRowBuilder builder(&allocatorOf(output.get()));
            OwnedRow row(builder.finish(
                sources.convert(builder, output.get(), {left.get(), leftRow.get()}, {right.get(), rightRow.get()})));
            EXPECT_EQ(textOf(output.get(), row.get()), expected) << layout;
        }
    }
}

// Where all of a row can be copied, that is done; the row writer tells what has to come out.
TEST_F(RowTest, CopiedFieldsAreThoseThatAreWrittenOneByOne)
{
    std::mt19937 random(1);
    const auto randomFormat = [&] {
        static constexpr const char *types[] = {"bool",      "int1",       "int4",         "unsigned1",    "unsigned4",
                                                "unsigned8", "bigint4",    "bigunsigned3", "bigunsigned4", "real4",
                                                "real8",     "decimal5_2", "decimal9_2",   "udecimal4_2",  "string",
                                                "string3",   "string5",    "data",         "data2",        "set<int2>"};
        std::string layout, names = "abcdefgh";
        const bool isFixed = random() % 2;
        std::shuffle(names.begin(), names.end(), random);
        for (unsigned i = 0, count = 1 + random() % names.size(); i < count; i++) {
            std::string type = types[random() % std::size(types)];
            // Types without a number at their end are replaced, the variable ones among them, so
            // about half of the formats have fixed offsets throughout. Otherwise there would be
            // few long runs of fields to copy at once.
            if (isFixed && !isdigit(type.back()))
                type = "unsigned2";
            // The shuffled letters give each name once in a format. As there are only eight, the
            // three formats share many of them, with different types and at different places.
            layout += type + " " + names[i] + "; ";
        }
        return Owned<IOutputMetaData>(createRecordMeta(layout.c_str()));
    };
    const auto randomRow = [&](IOutputMetaData *format) {
        return make(format, [&](RtlRowWriter &out) {
            for (const RtlField &field : format->queryTypeInfo()->queryFields())
                if (field.type.isSingle() && random() % 8)
                    out.put(std::string_view((field.type.isSigned && random() % 2 ? "-" : "") +
                                             std::to_string(random() % (random() % 2 ? 100 : 10))));
                else
                    out.skip();
            return out.finish();
        });
    };
    for (unsigned i = 0; i < 300; i++) {
        const Owned<IOutputMetaData> output = randomFormat(), formats[] = {randomFormat(), randomFormat()};
        const auto byOne = [&](RtlRowWriter &out, const OwnedRow *rows) {
            for (const RtlField &field : output->queryTypeInfo()->queryFields()) {
                unsigned row = 0, source = NotFound;
                // The row moves on only while nothing is found. So after a hit it is the index of
                // the row that has the field: for one that is just in the second, the first pass
                // leads to row 1 and the next one stays there.
                for (; row < 2 && source == NotFound; row += source == NotFound)
                    source = formats[row]->queryTypeInfo()->findField(field.name.c_str());
                if (source == NotFound) {
                    out.skip();
                    continue;
                }
                const RtlDynRow view(*formats[row]->queryTypeInfo(), rows[row].get());
                // Type and bytes both come from the source, and the writer converts them to the
                // type of the field that is due next.
                out.putField(view.queryRecord().typeOf(source), view.queryField(source));
            }
            return out.finish();
        };
        // Learning lasts for the inner block and ends before the plans are put to use. The plans
        // are declared first, so they outlive the scope that uses them.
        KeptPlans plans; // half of them have been found when the query was loaded
        {
            const KeptPlans::Learning learning(plans);
            const RtlFieldSources ofLoad(output.get(), formats[0].get(), formats[1].get());
        }
        const KeptPlans::Use use(plans);
        RtlFieldSources own, ofQuery(output.get(), formats[0].get(), formats[1].get());
        // Every other round takes sources that were set up from the kept plans; the rest start
        // empty and work out their plan at the first convert().
        RtlFieldSources &sources = i % 2 ? own : ofQuery;
        // The rows are new each time while the sources stay, so a plan must not depend on the
        // values it was first used with.
        for (unsigned again = 0; again < 3; again++) {
            const OwnedRow rows[] = {randomRow(formats[0].get()), randomRow(formats[1].get())};
            std::string wanted, found;
            // Without an error the text is empty. If the writer refuses a value, the quick way has
            // to refuse it with the same words, and both results stay empty and equal.
            const std::string refusal = errorOf([&] {
                wanted = storedBytes(output.get(),
                                     make(output.get(), [&](RtlRowWriter &out) { return byOne(out, rows); }).get());
            });
            const std::string foundRefusal = errorOf([&] {
                RtlDynamicRowBuilder builder(&allocatorOf(output.get()));
                const OwnedRow row(builder.finish(sources.convert(
                    builder, output.get(), {formats[0].get(), rows[0].get()}, {formats[1].get(), rows[1].get()})));
                found = storedBytes(output.get(), row.get());
            });
            ASSERT_EQ(foundRefusal, refusal);
            ASSERT_EQ(found, wanted) << rtlLayoutText(output.get()) << " from " << rtlLayoutText(formats[0].get())
                                     << " and " << rtlLayoutText(formats[1].get());
        }
    }
}

TEST_F(RowTest, DictionariesFindTheirRows)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string key; int4 value"));
    struct Lookup : IHVundHashLookupInfo
    {
        RtlFieldOrder order;
        // One order serves for hashing and for comparing, so keys that are equal by one cannot
        // differ by the other. A search would miss rows if they did.
        explicit Lookup(const RtlRecord &record) : order(record, "key") {}
        IHash *queryKeyHash() override { return &order; }
        ICompare *queryKeyCompare() override { return &order; }
    } lookup(*meta->queryTypeInfo());
    auto entry = [&](int key, int value) {
        return make(meta.get(), [&](RtlRowWriter &out) { return out.put(key).put(value).finish(); });
    };
    RtlLinkedDictionaryBuilder dictionary(&allocatorOf(meta.get()), &lookup);
    // A dictionary without rows has no table to look into, so count 0 has to be handled before the
    // hash is used to pick a place.
    EXPECT_EQ(rtlFindInDictionary(lookup, 0, nullptr, entry(1, 0).get()), nullptr);
    // Each of the 500 keys comes twice, with the values i and i + 500. The second row is handed
    // over like the first and has to be released by the dictionary.
    for (int i = 0; i < 1000; i++)
        dictionary.appendOwn(entry(i % 500, i).detach());
    // count() takes in the empty places of the table. With at most three quarters in use, 500 keys
    // need 667 places or more.
    EXPECT_GE(dictionary.count() * 3 / 4, 500u);
    for (int i = 0; i < 500; i++) {
        // The row to search for has the value 0, which shows that the key alone decides.
        const byte *found = rtlFindInDictionary(lookup, dictionary.count(), dictionary.queryRows(), entry(i, 0).get());
        ASSERT_TRUE(found);
        EXPECT_EQ(RtlDynRow(*meta->queryTypeInfo(), found).getInt(1), i); // the first of equal keys stays
    }
    EXPECT_EQ(rtlFindInDictionary(lookup, dictionary.count(), dictionary.queryRows(), entry(500, 0).get()), nullptr);
}

TEST_F(RowTest, DecimalsBecomeTheNearestReal)
{
    std::mt19937_64 random(1);
    for (const char *type : {"decimal13_12", "udecimal9_6", "decimal19_7", "decimal32_30", "decimal32_2"}) {
        Owned<IOutputMetaData> meta(createRecordMeta((std::string(type) + " d").c_str()));
        for (int i = 0; i < 10000; i++) {
            StringBuffer text;
            const OwnedRow row = make(meta.get(), [&](RtlRowWriter &out) {
                const std::string digits = std::to_string(random());
                // The digits begin at a random position and so differ in number. Where there are
                // more than the type has places, they are rounded when stored.
                return out.put("0." + digits.substr(random() % 12)).finish();
            });
            const RtlDynRow view(*meta->queryTypeInfo(), row.get());
            // The text is taken from the stored decimal, not from what was put in, so the rounding
            // above has no part in the comparison.
            meta->queryTypeInfo()->typeOf(0).appendText(view.queryField(0), text);
            // Equality is meant to the last bit: strtod() gives the nearest double, while turning
            // the digits into a double and then dividing could round twice.
            ASSERT_EQ(view.getReal(0), strtod(text.text(), nullptr)) << text.text();
        }
    }
}

// ---- Orders ----------------------------------------------------------------------------------------------------

// Every value against every other, in every type that can hold it: they compare as their numbers do, and equal ones
// hash equal.
TEST_F(RowTest, NumbersOfAllTypesShareOneOrder)
{
    const char *types[] = {"int1",         "int2",      "int3",      "int4",         "int8",
                           "unsigned1",    "unsigned2", "unsigned4", "unsigned8",    "bigint2",
                           "bigint3",      "bigint4",   "bigint7",   "bigunsigned2", "bigunsigned4",
                           "bigunsigned8", "real4",     "real8",     "decimal20_2",  "udecimal20_0"};
    // 9007199254740992 is 2^53, up to which a double holds each whole number. The others lie at
    // the edges of small types, between whole numbers or on both sides of zero.
    const double values[] = {-9007199254740992.0, -200, -1.5, -1, 0, 0.25, 1, 1.5, 100, 127, 300, 70000,
                             9007199254740992.0};
    struct Stored
    {
        double value;
        Owned<IOutputMetaData> meta;
        OwnedRow row;
    };
    std::vector<Stored> all;
    for (const char *type : types)
        for (double value : values) {
            Stored stored{value, Owned<IOutputMetaData>(createRecordMeta((std::string(type) + " v").c_str())), {}};
            const std::string tooLarge = errorOf([&] {
                stored.row = make(stored.meta.get(), [&](RtlRowWriter &out) { return out.put(value).finish(); });
            });
            // A type takes part with the values it holds unchanged. Others were refused, or come
            // back different, as 0.25 would from a whole number.
            if (tooLarge.empty() && RtlDynRow(*stored.meta->queryTypeInfo(), stored.row.get()).getReal(0) == value)
                all.push_back(std::move(stored));
        }
    // The filter above could hide a broken type by dropping its values. This lower limit keeps the
    // loops below from passing with little to compare.
    ASSERT_GT(all.size(), 90u);
    for (const Stored &left : all)
        for (const Stored &right : all) {
            // This order reads the left row by one layout and the right row by another. Its hash()
            // works on rows of the left one, so the right format needs an order of its own for the
            // hashes.
            RtlFieldOrder order(*left.meta->queryTypeInfo(), "v", *right.meta->queryTypeInfo(), "v");
            RtlFieldOrder rightOrder(*right.meta->queryTypeInfo(), "v");
            int wanted = left.value < right.value ? -1 : left.value > right.value;
            ASSERT_EQ(order.docompare(left.row.get(), right.row.get()), wanted)
                << rtlLayoutText(left.meta.get()) << " " << left.value << " " << rtlLayoutText(right.meta.get()) << " "
                << right.value;
            if (!wanted) {
                ASSERT_EQ(order.hash(left.row.get()), rightOrder.hash(right.row.get()))
                    << left.value << rtlLayoutText(left.meta.get()) << rtlLayoutText(right.meta.get());
            }
        }
}

TEST_F(RowTest, HeadsOfKeysHaveTheirOrder)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string f; unsigned1 a; int2 b; unsigned4 c; bigint4 d; string3 e; "
                                                 "data g; int8 h; real8 r; real4 s; decimal5_2 p; udecimal7_1 u; "
                                                 "decimal15_0 q; decimal16_0 w"));
    // Zeros of both signs, numbers too small for a normal real4, infinities and NaNs are where the
    // order of the bits and the order of the numbers can part.
    const double reals[] = {0, -0.0, 1.5, -1.5, 1e-40, -1e-40, 3e38, -INFINITY, INFINITY, NAN, -NAN};
    const RtlRecord &record = *meta->queryTypeInfo();
    std::vector<quirnmem::OwnedRow> rows;
    // A tab sorts below the blanks that fill up a shorter text, so "b\t" comes before "b". The
    // long ones differ in the eighth or ninth character, at the end of what 64 bits can hold and
    // just behind it.
    const char *const texts[] = {"", "b", "b\t", "bcdefghi", "bcdefghj", "bcdefghjk", "\xC3\xA9"};
    for (int i = 0; i < 150; i++) {
        // Multiplying before the remainder gives -5 to 5 in a sequence that depends on the factor,
        // so the fields of a row do not rise and fall together.
        auto pick = [i](int factor) { return i * factor % 11 - 5; };
        rows.push_back(make(meta.get(), [&](RtlRowWriter &out) {
            const std::string_view text = texts[i * 5 % 7], other = texts[i * 3 % 7];
            out.put(text).put(i % 3).put(pick(3) * 60).put(i % 4 * 1000000).put(pick(7)).put(other.substr(0, 3));
            // The shift puts the whole number into the top bits, up to 5 * 2^58, which still fits
            // into 64 bits with its sign.
            out.put(text).put(int64_t(pick(5)) << 58).put(reals[i % 11]).put(reals[i * 2 % 11]);
            out.put(pick(2) * 99.99).put(i % 5 * 0.1);
            // At most 5 * 199999999999999 = 999999999999995, which uses all 15 digits of the type.
            return out.put(pick(3) * 199999999999999).put(pick(2)).finish();
        }));
    }
    // Heads are whole if the fields need 8 bytes or fewer together: "e, -a, d" takes 3 + 1 + 4,
    // while "h, a" takes 9. Variable fields are never whole here. With decimal16_0, which has 9
    // bytes, in front there is no head at all; behind another field it merely leaves the head
    // incomplete.
    struct
    {
        const char *fields;
        bool hasHeads, areWhole;
    } const orders[] = {
        {"a, b", true, true},     {"-a, c", true, true},  {"c, d", true, true},   {"-b, c, a", true, true},
        {"h", true, true},        {"-h", true, true},     {"h, a", true, false},  {"a, h", true, false},
        {"e, -a, d", true, true}, {"f", true, false},     {"-f, a", true, false}, {"g", true, false},
        {"-e, f", true, false},   {"a, -g", true, false}, {"r", true, true},      {"-r, a", true, false},
        {"a, r", true, false},    {"s, -a", true, true},  {"p, -u", true, true},  {"u, s", true, true},
        {"-q", true, true},       {"-p, q", true, false}, {"w, a", false, false}, {"a, w", true, false}};
    KeptPlans known;
    {
        const KeptPlans::Learning learning(known);
        // These orders are gone at once. They are made for what the scope around them learns from
        // it.
        for (const auto &each : orders)
            RtlFieldOrder(record, each.fields);
    }
    {
        const KeptPlans::Use use(known);
        EXPECT_EQ(RtlFieldOrder(record, nullptr).docompare(rows.front().get(), rows.back().get()), 0); // of no fields
    }
    for (const auto &[fields, hasHeads, areWhole] : orders) {
        // This order is made before the kept plans come into use, so it works everything out
        // itself and can be compared with the one that takes a plan over.
        const RtlFieldOrder order(record, fields);
        const KeptPlans::Use use(known);
        // The copy has the same text at another address and is gone after this statement. So the
        // plan has to be found by the text, and the order may not hold on to the pointer.
        const RtlFieldOrder copied(record, std::string(fields).c_str());
        EXPECT_EQ(order.hasHeads(), hasHeads) << fields;
        EXPECT_EQ(order.areHeadsWhole(), areWhole) << fields;
        for (const quirnmem::OwnedRow &left : rows)
            for (const quirnmem::OwnedRow &right : rows) {
                const uint64_t head = order.headOf(left.get()), other = order.headOf(right.get());
                const int wanted = order.docompare(left.get(), right.get());
                ASSERT_EQ(copied.docompare(left.get(), right.get()), wanted) << fields;
                ASSERT_EQ(copied.headOf(left.get()), head) << fields;
                // Different heads decide the order alone. Equal ones do so only if they are whole:
                // "bcdefghj" and "bcdefghjk" share their first 8 bytes and need the full
                // comparison.
                if (head != other || areWhole) {
                    ASSERT_EQ(head < other ? -1 : head > other, wanted) << fields;
                }
            }
    }
}

/// Those of some sizes are compared as numbers.
TEST_F(RowTest, FixedTextsCompareAsTheirTypeDoes)
{
    std::mt19937 random(1);
    // These lie on both sides of the blank used for filling, and the last has its high bit set,
    // which would sort first if bytes were taken as signed.
    const std::string_view pieces[] = {" ", "\t", "a", "b", "\x7F", "\xC3\xA9"};
    for (const char *kind : {"string", "data"})
        for (int size = 1; size <= 9; ++size) {
            // The leading field moves the text to offset 1, so a comparison by numbers cannot
            // count on an aligned address.
            const std::string layout = "unsigned1 n; " + (kind + std::to_string(size)) + " v";
            Owned<IOutputMetaData> meta(createRecordMeta(layout.c_str()));
            const RtlRecord &record = *meta->queryTypeInfo();
            const RtlFieldOrder order(record, "v");
            std::vector<OwnedRow> rows;
            for (int i = 0; i < 60; ++i) {
                std::string text;
                // The last piece may have two bytes and go one beyond the size. put() then cuts
                // the text, which gives values that end in filling.
                for (unsigned length = random() % unsigned(size + 1); text.size() < length;)
                    text += pieces[random() % std::size(pieces)];
                rows.push_back(make(meta.get(), [&](RtlRowWriter &out) { return out.put(i).put(text).finish(); }));
            }
            for (const OwnedRow &left : rows)
                for (const OwnedRow &right : rows) {
                    const RtlDynRow one(record, left.get()), other(record, right.get());
                    const int wanted = record.typeOf(1).compare(one.queryField(1), other.queryField(1));
                    // Just the signs are compared, because the two sides may return different
                    // amounts for the same order.
                    ASSERT_EQ(order.docompare(left.get(), right.get()) <=> 0, wanted <=> 0)
                        << layout << ": " << one.getText(1) << ", " << other.getText(1);
                }
        }
}

TEST_F(RowTest, TextsComparePadded)
{
    Owned<IOutputMetaData> fixed(createRecordMeta("int4 n; string4 s")), open(createRecordMeta("string s; real8 n"));
    auto inFixed = [&](const char *s, int n) {
        return make(fixed.get(), [&](RtlRowWriter &o) { return o.put(n).put(std::string_view(s)).finish(); });
    };
    auto inOpen = [&](const char *s, int n) {
        return make(open.get(), [&](RtlRowWriter &o) { return o.put(std::string_view(s)).put(n).finish(); });
    };
    // The two lists are matched by position, and the blank behind a comma makes no difference. A
    // minus turns the order of its field round.
    RtlFieldOrder order(*fixed->queryTypeInfo(), "s, -n", *open->queryTypeInfo(), "s,-n");
    RtlFieldOrder openOrder(*open->queryTypeInfo(), "s, n");
    EXPECT_EQ(order.docompare(inFixed("ab", 1).get(), inOpen("ab  ", 1).get()), 0);
    // Rows that compare equal must hash equal although one text is stored with its blanks and the
    // other without.
    EXPECT_EQ(order.hash(inFixed("ab", 1).get()), openOrder.hash(inOpen("ab", 1).get()));
    EXPECT_LT(order.docompare(inFixed("ab", 1).get(), inOpen("abc", 1).get()), 0);
    // The shorter text is taken as if filled with blanks, and a blank (32) is above a tab (9).
    EXPECT_GT(order.docompare(inFixed("ab", 1).get(), inOpen("ab\t", 1).get()), 0);
    EXPECT_GT(order.docompare(inFixed("ab", 1).get(), inOpen("ab", 2).get()), 0);    // descending
    EXPECT_EQ(order.docompare(inFixed("ab", 1).get(), inOpen("ab", 2).get(), 1), 0); // the first field alone
    EXPECT_EQ(errorOf([&] { RtlFieldOrder(*fixed->queryTypeInfo(), "s,x"); }),
              "3103: Record layout: cannot order by 'x', which is no field of \"int4 n; string4 s\"");
    // Both names exist here, but a text and a real have no common order, so this is refused when
    // the order is made and not at the first comparison.
    EXPECT_NE(errorOf([&] { RtlFieldOrder(*fixed->queryTypeInfo(), "s", *open->queryTypeInfo(), "n"); }), "");

    RtlSteppingMeta stepping(*fixed->queryTypeInfo(), "s,n");
    ASSERT_EQ(stepping.countFields(), 2u);
    // The fields come in the order of the list, not of the layout, so the text is first although
    // it stands behind the 4 bytes of the number.
    EXPECT_EQ(stepping.queryFields()[0].offset, 4u);
    // Stepping needs fixed offsets. In this format the number follows a string of any length and
    // has none.
    EXPECT_NE(errorOf([&] { RtlSteppingMeta(*open->queryTypeInfo(), "n"); }), "");
}
