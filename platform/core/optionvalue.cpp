/*
 * Turns the text of an option into a number and words the messages for wrong ones. `parseOption`
 * trims the blanks and picks a reader by type, and each reader must use up the whole word. A
 * refusal is returned as a description of what was expected, not thrown. `OptionRange` then checks
 * a number against the limits of one option.
 */
#include "platform/core/optionvalue.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include <charconv>
#include <string>
#include <string_view>

namespace {

template <class T> bool isWhole(std::string_view text, T &value)
{
    // from_chars does not accept a leading plus.
    if (text.starts_with('+'))
        text.remove_prefix(1);
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

bool readNumber(std::string_view text, int64_t least, uint64_t most, int64_t &value)
{
    const size_t point = text.find('.'); // many languages write the result of a calculation as 1500.0
    // Cuts "1500.0" and "1500." to "1500". "1.5" keeps its fraction and is refused below, and so
    // is ".0", which has no digit before the point.
    if (point && point != text.npos && text.find_first_not_of('0', point + 1) == text.npos)
        text = text.substr(0, point);
    // A negative value is not compared with `most`, because as an unsigned number it would look
    // huge. `value` may be set even when the range refuses it, so callers must look at the result
    // first.
    if (isWhole(text, value))
        return value >= least && (value < 0 || uint64_t(value) <= most);
    uint64_t large; // a bit mask
    if (!isWhole(text, large) || large > most)
        return false;
    // Keeps all 64 bits, so 18446744073709551615 is stored as -1.
    value = int64_t(large);
    return true;
}

bool readFlag(const char *text, int64_t &value)
{
    for (const char *yes : {"true", "yes", "on"}) {
        if (equalNoCase(text, yes)) {
            value = 1;
            return true;
        }
    }
    for (const char *no : {"false", "no", "off"}) {
        if (equalNoCase(text, no)) {
            value = 0;
            return true;
        }
    }
    // Any other whole number works too, and all but 0 count as true.
    if (!isWhole(std::string_view(text), value))
        return false;
    value = value != 0;
    return true;
}

} // namespace

std::string OptionRange::refuse(int64_t number) const
{
    if (number >= least && number <= most)
        return {};
    const std::string lowest = std::to_string(least);
    // Leaves out an upper limit that is too large to be of interest when the number is too small:
    // -1 gives "0 or more" for a range from 0 to INT64_MAX.
    return most >= INT32_MAX && number < least ? lowest + " or more"
                                               : "between " + lowest + " and " + std::to_string(most);
}

const char *parseOption(OptionType type, const char *text, int64_t &number, double &real)
{
    // Any text is valid, and neither `number` nor `real` is set.
    if (type == OptionType::Text)
        return nullptr;
    const std::string word(trimBlanks(text));
    switch (type) {
    case OptionType::Bool:
        return readFlag(word.c_str(), number) ? nullptr : "true or false";
    case OptionType::Int: // unsigned settings may use the upper half of the range
        return readNumber(word, INT32_MIN, UINT32_MAX, number) ? nullptr : "a whole number";
    case OptionType::Int64:
        return readNumber(word, INT64_MIN, UINT64_MAX, number) ? nullptr : "a whole number";
    case OptionType::Real: {
        // Does not depend on the locale, so the decimal sign is always a point.
        auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), real);
        return error == std::errc() && end == word.data() + word.size() ? nullptr : "a number";
    }
    default:
        try {
            number = int64_t(parseSize(word.c_str()));
            return nullptr;
        } catch (IException *e) {
            // The catcher holds a reference to the exception and must release it, because only the
            // description is returned.
            e->Release();
            return "a size such as 500M or 4G";
        }
    }
}
