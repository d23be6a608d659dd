#pragma once

#include <cstdint>
#include <string>

/// What the value of an option looks like. It is the same for options of nodes, queries and requests.
enum class OptionType
{
    Bool,
    Int,
    Int64,
    Real,
    Text,
    Size
};

/// The whole numbers that an option can hold.
struct OptionRange
{
    int64_t least = INT64_MIN, most = INT64_MAX;

    /// Returns what the number should be, such as "0 or more", or an empty text if the option can hold it.
    std::string refuse(int64_t number) const;
};

/// Reads a value, and ignores blanks around it. A bool is 0 or 1, and a size is in bytes. Returns null, or what the
/// text should be, such as "a whole number".
const char *parseOption(OptionType type, const char *text, int64_t &number, double &real);
