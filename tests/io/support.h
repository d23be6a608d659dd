#pragma once
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include "tests/kit/errors.h"
#include <cstdlib>
#include <filesystem>
#include <string>

// A directory of its own for each test, gone afterwards.
class TestDirectory
{
public:
    TestDirectory()
    {
        std::string pattern = (std::filesystem::temp_directory_path() / "quirn-io-XXXXXX").string();
        path = mkdtemp(pattern.data());
    }
    ~TestDirectory() { std::filesystem::remove_all(path); }
    std::string operator/(const std::string &name) const { return path + "/" + name; }
    std::string path;
};

// Text that compresses, with a line number that tells every place from every other.
inline std::string makeText(unsigned lines)
{
    std::string text;
    for (unsigned i = 0; i < lines; i++)
        text += "line " + std::to_string(i * 7919) + " of a text that repeats itself\n";
    return text;
}
