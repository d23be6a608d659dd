#include "platform/loader/queryvalues.h"
#include "platform/core/error.h"
#include "platform/core/text.h"

#include <charconv>
#include <cmath>
#include <cstring>

/// Returns true if the whole text is a number of this type.
template <class N> static bool readNumber(std::string_view text, N &value)
{
    text.remove_prefix(text.starts_with('+'));
    const auto read = std::from_chars(text.data(), text.data() + text.size(), value);
    return read.ec == std::errc() && read.ptr == text.data() + text.size();
}

[[noreturn]] static void refuse(const char *name, const char *wanted, const std::string &text)
{
    constexpr int longest = 100;
    constexpr int badValue = 1409; // the same number as for other values that cannot be read
    throwErrorf(MSGAUD_user, badValue, "Parameter \"%s\": \"%.*s\" is not %s", name, longest, text.c_str(), wanted);
}

int64_t requestInt(ICodeContext *ctx, const char *name)
{
    unsigned length;
    char *given;
    ctx->getResultString(length, given, name, unsigned(ResultSequenceStored));
    const RtlText owned(given);
    int64_t value = 0;
    if (readNumber({given, length}, value))
        return value;
    const std::string text(given, length);
    const std::string_view number = trimBlanks(text);
    if (number.empty() || readNumber(number, value))
        return value;
    double real; // for texts such as 5.0 and 1e3
    if (!readNumber(number, real) || real != std::trunc(real))
        refuse(name, "a whole number", text);
    if (std::fabs(real) >= 0x1p63)
        refuse(name, "a whole number that fits into 64 bits", text);
    return int64_t(real);
}

double requestReal(ICodeContext *ctx, const char *name)
{
    const std::string text = requestText(ctx, name);
    const std::string_view number = trimBlanks(text);
    double value = 0;
    if (number.empty() || readNumber(number, value))
        return value;
    value = ctx->getResultReal(name, unsigned(ResultSequenceStored));
    const bool isKeptAsBytes = text.size() == sizeof(value) && memcmp(&value, text.data(), sizeof(value)) == 0;
    if (!isKeptAsBytes)
        refuse(name, "a number", text);
    return value;
}
