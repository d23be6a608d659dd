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
        "# Error codes\n\n"
        "An error has a code and a message. The message describes the case at hand; this page explains the code. "
        "[Calling queries](requests.md#errors-and-http-statuses) shows how clients receive errors, and lists the HTTP "
        "statuses.\n\n"
        "Codes below 1000 that are not listed are error numbers of the operating system (`errno`). A query can also "
        "use codes of its own.\n\n"
        "| Code | Meaning |\n|---|---|\n");
#define DESCRIBE_ERROR(name, code, meaning) current.appendFormat("| %d | %s |\n", code, meaning);
    QUIRN_ERRORS(DESCRIBE_ERROR)
#undef DESCRIBE_ERROR
    current.append(
        "\nThese codes come from the libraries that the engine is built on:\n\n| Code | Meaning |\n|---|---|\n"
        "| 1412 | There is not enough memory. |\n"
        "| 1413 | The code of a query threw a C++ exception, or the engine itself has a fault. |\n"
        "| 3010, 3011 | A text is not valid XML (3010) or JSON (3011). |\n"
        "| 3014 | The configuration file cannot be read. |\n"
        "| 3021 | A secret is missing, or other users can read its file. |\n"
        "| 3103 | A row format is not valid, or does not have the named field. |\n"
        "| 3105 | A condition on a field is not valid. |\n"
        "| 3109 | A number is too large for its field. |\n"
        "| 3213 | Requests use too much memory. Send the request again later. |\n"
        "| 4121 | The cluster store cannot be reached. |\n");
    expectPage("docs/errors.md", current.text());
}

} // namespace
