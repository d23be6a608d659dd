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
    StringBuffer current(
        "# Error codes\n\nMade from the table in `kzn/kzn/errors.h`; a test tells when it is out of "
        "date. The text that comes with a code says what happened in the case at hand. A code below "
        "1000 that is not listed is one of the operating system.\n\n"
        "Over HTTP the status tells who can help: 400, the request cannot be read or has values that do "
        "not fit; 403, not permitted; 404, no such query; 413, the request is too large; 503, the node "
        "is busy, leaving, or cannot run the query at present. What a query throws with a code of "
        "its own comes with 500, and so does each fault of SOAP.\n\n| Code | Meaning |\n|---|---|\n");
#define DESCRIBE_ERROR(name, code, meaning) current.appendFormat("| %d | %s |\n", code, meaning);
    QUIRN_ERRORS(DESCRIBE_ERROR)
#undef DESCRIBE_ERROR
    current.append("\nThese come from the libraries below the engine:\n\n| Code | Meaning |\n|---|---|\n"
                   "| 1413 | An exception of C++ in a helper, or a fault of the engine itself |\n"
                   "| 3010, 3011 | Text that is no XML, no JSON |\n"
                   "| 3014 | A configuration that cannot be read |\n"
                   "| 3021 | A secret that is missing, or that others may read |\n"
                   "| 3103 | A row format that cannot be read, or that lacks a field |\n"
                   "| 3105 | A filter that cannot be read |\n"
                   "| 3109 | A number that its field cannot hold |\n"
                   "| 4121 | The cluster store cannot be reached |\n");
    expectPage("docs/errors.md", current.text());
}

} // namespace
