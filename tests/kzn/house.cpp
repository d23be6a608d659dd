#include "kzn/kzn/errors.h"
#include "platform/core/text.h"
#include "tests/kit/page.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

// What the code says of its own structure: the order of the components, and the page of error codes.

namespace {

const std::filesystem::path root = projectRoot();

/// Lowest first: a component includes headers of itself and of those before it.
const std::vector<std::string> components{
    "kzn",     "kznprotocol", "kznpilk",    "kznfile",     "kznkey",        "kznplan",  "kznstate",  "kznqueue",
    "kznmain", "kzncontrol",  "kzncontext", "kznlistener", "kznactivities", "kzndebug", "kznserver", "kznquery"};

TEST(House, ComponentsIncludeOnlyThoseBelow)
{
    auto place = [](const std::string &component) {
        return std::find(components.begin(), components.end(), component) - components.begin();
    };
    for (const auto &entry : std::filesystem::recursive_directory_iterator(root / "kzn")) {
        std::string extension = entry.path().extension();
        if (extension != ".h" && extension != ".cpp")
            continue;
        std::string own = *std::filesystem::relative(entry.path(), root / "kzn").begin();
        EXPECT_LT(place(own), long(components.size())) << own << " has no place in the order";
        std::istringstream lines(readFile(entry.path()));
        for (std::string line; std::getline(lines, line);) {
            const std::string start = "#include \"kzn/";
            if (line.compare(0, start.size(), start) != 0)
                continue;
            std::string used = line.substr(start.size(), line.find('/', start.size()) - start.size());
            EXPECT_LE(place(used), place(own)) << entry.path().filename() << ": " << line;
        }
    }
}

TEST(House, ErrorsAreDocumented)
{
    StringBuffer current("\n| Code | Meaning |\n|---|---|\n");
#define DESCRIBE_ERROR(name, code, meaning) current.appendFormat("| %d | %s |\n", code, meaning);
    QUIRN_ERRORS(DESCRIBE_ERROR)
#undef DESCRIBE_ERROR
    expectPart("docs/errors.md", current.text());
}

} // namespace
