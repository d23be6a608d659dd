#pragma once

#include <cstdint>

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

/// Reads a value, and ignores blanks around it. A bool is 0 or 1, and a size is in bytes. Returns null, or what the
/// text should be, such as "a whole number".
const char *parseOption(OptionType type, const char *text, int64_t &number, double &real);
