/*
 * Checks RtlTotals, which folds rows into a total row with sums, counts, highest and lowest values
 * and means. Each test describes rows and totals as layout texts, builds an RtlTotals from the two
 * and feeds it rows, with the total kept in an RtlDynamicRowBuilder. Some expectations stand in
 * tables, others come from a second calculation on random values. A result that its field can't
 * hold has to end in an error, which errorOf turns into a text that is empty on success.
 */
#include "platform/runtime/totals.h"
#include "platform/runtime/scalar.h"
#include "support.h"
#include <cmath>
#include <gtest/gtest.h>
#include <random>

using quirnmem::OwnedRow;

TEST_F(RowTest, TotalsAreExactOrFail)
{
    // 258 in the bigunsigned rows is 0x0102: with its bytes in the wrong order it would read 513,
    // so 258 + 1 = 259 shows that both sides are converted. In the first decimal7_2 row 40000.00 +
    // 40000.01 - 0.02 gives 79999.99, while three times 40000.00 is 120000.00 and exceeds
    // 99999.99, the most that decimal7_2 holds.
    struct
    {
        const char *type;
        std::vector<const char *> values;
        // The expected sum, or the beginning of the expected error message.
        const char *totalType, *total;
    } cases[] = {
        {"unsigned4", {"1", "2", "4294967295"}, "unsigned8", "4294967298"},
        {"int1", {"-128", "-1", "100"}, "bigint2", "-29"},
        {"unsigned8", {"18446744073709551615", "1"}, "unsigned8", "3109: The sum is too large for the field 'n'"},
        {"unsigned1", {"200", "100"}, "unsigned1", "3109: The sum is too large for the field 'n' of type unsigned1"},
        {"decimal7_2", {"40000.00", "40000.01", "-0.02"}, "decimal9_2", "79999.99"},
        {"decimal7_2", {"40000.00", "40000.00", "40000.00"}, "decimal7_2", "3109: The sum is too large"},
        {"unsigned4", {"3", "4"}, "decimal9_2", "7.00"},
        {"decimal7_2", {"-0.01", "0.03"}, "decimal13_2", "0.02"},
        {"decimal6_1", {"-2.5"}, "decimal9_2", "-2.50"},
        {"unsigned2", {"65535"}, "unsigned4", "65535"},
        {"unsigned2", {"258", "1"}, "bigunsigned4", "259"},
        {"bigunsigned2", {"258", "1"}, "unsigned4", "259"},
        {"bigunsigned4", {"65536", "4294967295"}, "unsigned8", "4295032831"},
        {"bigunsigned1", {"200", "100"}, "unsigned4", "300"},
        {"unsigned4", {"4294967295", "1"}, "unsigned4", "3109: The sum is too large for the field 'n'"},
        {"unsigned8", {"4294967295", "1"}, "unsigned4", "3109: The sum is too large for the field 'n'"},
        {"bool", {"true", "false", "true"}, "unsigned4", "2"},
        {"real8", {"0.5", "0.25"}, "real8", "0.75"},
    };
    const auto check = [&](const auto &one,
                           const std::string &key) { // totals of fixed size are made in a way of their own
        Owned<IOutputMetaData> rows(createRecordMeta((key + " key; " + one.type + " n").c_str()));
        Owned<IOutputMetaData> totals(
            createRecordMeta(("unsigned2 rows; " + key + " key; " + one.totalType + " n").c_str()));
        // The field rows has no counterpart in the rows and so counts them; n is summed into the
        // field of the same name.
        const RtlTotals made(*rows->queryTypeInfo(), "key", *totals->queryTypeInfo());
        RtlDynamicRowBuilder total(&allocatorOf(totals.get()));
        std::string text;
        const std::string error = errorOf([&] {
            for (size_t i = 0; i < one.values.size(); ++i) {
                const OwnedRow row = make(rows.get(), [&](RtlRowWriter &out) {
                    return out.put(std::string_view("all")).put(std::string_view(one.values[i])).finish();
                });
                // The first row starts the total and the others are added to it. An exception
                // leaves the loop at the value that doesn't fit.
                i ? made.add(total, row.get()) : made.addFirst(total, row.get());
            }
        });
        const RtlDynRow result(*totals->queryTypeInfo(), total.row());
        StringBuffer sum;
        result.queryRecord().typeOf(2).appendText(result.queryField(2), sum);
        EXPECT_EQ((error.empty() ? sum.text() : error).substr(0, strlen(one.total)), one.total) << one.type;
        if (!error.empty())
            return;
        EXPECT_EQ(result.getUInt(0), one.values.size());
        // Only the count, 7, is put into this second total, so the merge must raise the count by 7
        // and keep the key. result isn't made anew after the merge, so it has to see the change in
        // the total's row.
        made.merge(total, OwnedRow(make(totals.get(), [](RtlRowWriter &out) { return out.put(7).finish(); })).get());
        EXPECT_EQ(result.getUInt(0), one.values.size() + 7);
        EXPECT_EQ(result.getText(1), "all");
    };
    for (auto &one : cases) {
        check(one, "string");
        check(one, "string3");
    }
}

TEST_F(RowTest, TotalsOfDecimalsAreThoseOfTheirDigits)
{
    std::mt19937_64 random(1);
    const auto below = [&](uint64_t limit) { return random() % limit; };
    for (unsigned round = 0; round < 2000; ++round) {
        // digits is 1 to 17 and more at most 17 - digits, so a total has at most 17 digits. Twelve
        // values below 10^17 add up to less than 1.2 * 10^18, which int64_t holds, so the integer
        // sum used as the measure can't overflow.
        const unsigned digits = 1 + below(17), more = below(18 - digits), precision = below(digits + 1);
        const auto type = [&](unsigned size) {
            return "decimal" + std::to_string(size) + '_' + std::to_string(precision);
        };
        const std::string one = type(digits), all = type(digits + more);
        Owned<IOutputMetaData> rows(createRecordMeta((one + " n; int8 digits").c_str()));
        Owned<IOutputMetaData> totals(createRecordMeta(
            (all + " n; " + all + " most; " + one + " least; int8 digits; int8 mostDigits; int8 leastDigits").c_str()));
        // n and digits aren't named in the text and are summed under their own names. Each row
        // carries one number twice, as a decimal and as the integer of its digits, so the integer
        // totals tell what the decimal ones must be.
        const RtlTotals made(*rows->queryTypeInfo(), "", *totals->queryTypeInfo(),
                             "most = highest n, least = lowest n, mostDigits = highest digits, "
                             "leastDigits = lowest digits");
        // Powers of ten up to 10^22 are exact as doubles, so the conversion loses nothing.
        const auto limit = int64_t(std::pow(10, digits)), limitOfSum = int64_t(std::pow(10, digits + more));
        RtlDynamicRowBuilder total(&allocatorOf(totals.get()));
        int64_t sum = 0;
        for (unsigned i = 0; i < 12; ++i) {
            // About two values in three come from the full range, the others from 0 to 2, which
            // brings zeros and ties.
            const int64_t value = int64_t(below(below(3) ? limit : std::min<int64_t>(limit, 3))) * (below(2) ? 1 : -1);
            const OwnedRow row = make(rows.get(), [&](RtlRowWriter &out) {
                return out.put(RtlDecimal::of(value, precision)).put(value).finish();
            });
            sum += value;
            const std::string error =
                errorOf([&] { i ? made.add(total, row.get()) : made.addFirst(total, row.get()); });
            // The add must fail exactly when the sum no longer fits. With two digits in the total
            // the limit is 100: 99 passes and 99 + 1 fails, wherever the decimal point stands.
            ASSERT_EQ(!error.empty(), std::abs(sum) >= limitOfSum) << error;
            if (!error.empty())
                break;
            const RtlDynRow result(*totals->queryTypeInfo(), total.row());
            // Fields 0 to 2 are the decimals n, most and least; field + 3 is the integer partner
            // of each.
            for (unsigned field = 0; field < 3; ++field) {
                StringBuffer decimal, wanted;
                result.getDecimal(field).appendText(decimal);
                RtlDecimal::of(result.getInt(field + 3), precision).appendText(wanted);
                ASSERT_STREQ(decimal.text(), wanted.text())
                    << one << ' ' << all << ' ' << result.queryRecord().nameOf(field);
            }
        }
    }
}

TEST_F(RowTest, SumsOfDecimalsAreThoseOfTheirValues)
{
    std::mt19937_64 random(7);
    const auto below = [&](unsigned limit) { return unsigned(random() % limit); };
    for (int format = 0; format < 100; ++format) {
        // digits runs from scale + 1 to scale + 29, at most 31. moreDigits lies between scale + 1
        // and digits, so a row's field is never wider than the total's.
        const unsigned scale = below(3), digits = scale + 1 + below(29), moreDigits = scale + 1 + below(digits - scale);
        const auto metaOf = [&](unsigned most) {
            const std::string layout = "decimal" + std::to_string(most) + "_" + std::to_string(scale) + " n";
            return Owned<IOutputMetaData>(createRecordMeta(layout.c_str()));
        };
        const Owned<IOutputMetaData> totals = metaOf(digits), rows = metaOf(moreDigits);
        const RtlTotals made(*rows->queryTypeInfo(), "", *totals->queryTypeInfo());
        const RtlFieldType &type = totals->queryTypeInfo()->typeOf(0), &moreType = rows->queryTypeInfo()->typeOf(0);
        // Writes a random number of 1 to most digits, about one in eight negative, straight into a
        // field. It has no more digits than the type, so storing it must succeed.
        const auto store = [&](const RtlFieldType &to, byte *at, unsigned most) {
            RtlDecimal value{0, scale, below(8) == 0};
            for (unsigned i = below(most) + 1; i; --i) // many nines, which carry
                value.digits = value.digits * 10 + (below(3) ? 9 : below(10));
            EXPECT_TRUE(rtlStoreNumber(to, at, value));
        };
        for (int i = 0; i < 50; ++i) {
            byte more[MaxDecimalBytes], expected[MaxDecimalBytes];
            RtlDynamicRowBuilder total(&allocatorOf(totals.get()));
            // The total is written directly instead of through addFirst, so that add can start
            // from values near the limit.
            byte *sum = total.need(type.size, "n");
            store(type, sum, digits);
            store(moreType, more, moreDigits);
            // The expected bytes come from decoding, adding and encoding again. This has to happen
            // before add, which changes sum in place.
            const bool fits = rtlStoreNumber(type, expected, type.getDecimal(sum) + moreType.getDecimal(more));
            EXPECT_EQ(errorOf([&] { made.add(total, more); }).empty(), fits);
            // Bytes are compared, not values, so add must encode its result just as rtlStoreNumber
            // does.
            EXPECT_TRUE(!fits || !memcmp(sum, expected, type.size)) << type.text << " and " << moreType.text;
        }
    }
}

TEST_F(RowTest, MeansOfExactNumbersAreRoundedOnce)
{
    // 29 / 8 is 3.625 and becomes 3.63, a half going away from zero, as -172.475 becomes -172.48.
    // 1.0049 must give 1.00: rounding to 1.005 and then again would give 1.01. A count of 0 gives
    // 0.00 instead of an error. (10^28 + 0.01) / 3 has 28 digits before the point and 4 after,
    // just the 32 that the type holds.
    struct
    {
        const char *type, *sum, *count, *mean, *wanted;
    } cases[] = {
        {"decimal9_2", "344.95", "2", "decimal9_2", "172.48"}, // no double is half way between two cents
        {"decimal9_2", "-344.95", "2", "decimal9_2", "-172.48"},
        {"unsigned4", "29", "8", "decimal9_2", "3.63"},
        {"unsigned4", "2", "3", "decimal9_0", "1"},
        {"decimal9_4", "1.0049", "1", "decimal9_2", "1.00"},
        {"decimal9_2", "7.00", "0", "decimal9_2", "0.00"},
        {"decimal32_2", "100000000000000000000000000000.01", "3", "decimal32_4", "3109: "}, // 29 digits and 4
        {"decimal32_2", "10000000000000000000000000000.01", "3", "decimal32_4", "3333333333333333333333333333.3367"},
        {"unsigned8", "18446744073709551615", "18446744073709551615", "decimal32_30",
         "1.000000000000000000000000000000"},
        {"real8", "0.5", "4", "decimal9_3", "0.125"},
    };
    for (auto &one : cases) {
        const std::string sums = std::string(one.type) + " sum; unsigned8 count";
        Owned<IOutputMetaData> rows(createRecordMeta(sums.c_str()));
        Owned<IOutputMetaData> totals(createRecordMeta((sums + "; " + one.mean + " mean").c_str()));
        // One row is enough: its sum and count become those of the total, and the mean must be
        // there after addFirst.
        const RtlTotals made(*rows->queryTypeInfo(), "", *totals->queryTypeInfo(), "mean = sum / count");
        RtlDynamicRowBuilder total(&allocatorOf(totals.get()));
        const OwnedRow row = make(rows.get(), [&](RtlRowWriter &out) {
            return out.put(std::string_view(one.sum)).put(std::string_view(one.count)).finish();
        });
        StringBuffer mean;
        const std::string error = errorOf([&] {
            made.addFirst(total, row.get());
            const RtlDynRow result(*totals->queryTypeInfo(), total.row());
            result.queryRecord().typeOf(2).appendText(result.queryField(2), mean);
        });
        EXPECT_EQ((error.empty() ? mean.text() : error).substr(0, strlen(one.wanted)), one.wanted) << one.sum;
    }
}

TEST_F(RowTest, ATotalHoldsItsWholeKey)
{
    Owned<IOutputMetaData> rows(createRecordMeta("string town")), totals(createRecordMeta("string4 town; unsigned4 n"));
    const RtlTotals made(*rows->queryTypeInfo(), "town", *totals->queryTypeInfo());
    RtlDynamicRowBuilder total(&allocatorOf(totals.get()));
    auto add = [&](std::string_view town) {
        const OwnedRow row = make(rows.get(), [&](RtlRowWriter &out) { return out.put(town).finish(); });
        made.addFirst(total, row.get());
    };
    add("Bonn");
    // Four characters hold Bonn but not Berlin. Cut to Berl, the key could be shared by other
    // towns that begin alike, so this has to fail.
    EXPECT_NE(errorOf([&] { add("Berlin"); }).find("does not fit"), std::string::npos);
}
