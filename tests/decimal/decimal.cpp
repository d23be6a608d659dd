/*
 * Turns texts into three-byte decimals and prints these back as XML text, which checks where
 * reading stops, rounding away from zero and the refusal of values that do not fit.
 */
#include "platform/decimal/decimal.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include <cstring>
#include <gtest/gtest.h>

TEST(Decimals, ReadTextsAndRefuseWhatDoesNotFit)
{
    // Three bytes, two digits behind the point: at most 999.99. Null: out of range.
    const std::pair<const char *, const char *> cases[] = {
        {"123.45", "123.45"}, {"  -7.5x9", "-7.50"}, {"+0.005", "0.01"},
        {"-0.005", "-0.01"},  {"999.994", "999.99"}, {"", "0.00"},
        {"999.995", nullptr}, {"1000", nullptr},     {"1234567890123456789012345678901234567890", nullptr}};
    for (auto [text, expected] : cases) {
        // Filled beforehand, so that the "0.00" expected after a refused text shows that the
        // target was cleared, not left as it was.
        byte target[3] = {0x77, 0x77, 0x77};
        int code = 0;
        try {
            textToDecimal(target, sizeof(target), 2, true, unsigned(strlen(text)), text);
        } catch (IException *e) {
            code = e->errorCode();
            e->Release();
        }
        EXPECT_EQ(code, expected ? 0 : errorDecimalRange) << text;
        StringBuffer written;
        outputXmlDecimal(target, sizeof(target), 2, nullptr, written);
        EXPECT_STREQ(written.text(), expected ? expected : "0.00") << text;
    }
}
