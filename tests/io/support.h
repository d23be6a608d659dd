#pragma once
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include <cstdlib>
#include <filesystem>
#include <string>

// Text that compresses, with a line number that tells every place from every other.
inline std::string makeText(unsigned lines)
{
    std::string text;
    for (unsigned i = 0; i < lines; i++)
        text += "line " + std::to_string(i * 7919) + " of a text that repeats itself\n";
    return text;
}
