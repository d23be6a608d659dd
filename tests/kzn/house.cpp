#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "platform/core/caught.h"
#include "platform/core/errorof.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/filter.h"
#include "platform/runtime/meta.h"
#include "platform/store/store.h"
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
    StringBuffer current("\n| Code | Status | Meaning |\n|---|---|---|\n");
    for (const ErrorKind &kind : allErrorKinds()) {
        current.appendFormat("| %d | %.3s", kind.code, kind.status.usual);
        if (kind.status.ofAudience)
            current.appendFormat(" or %.3s", kind.status.ofAudience);
        current.appendFormat(" | %s |\n", kind.meaning);
    }
    expectPart("docs/errors.md", current.text());
}

template <class F> Owned<IException> failureOf(F work)
{
    try {
        work();
    } catch (IException *e) {
        return Owned<IException>(e);
    }
    return {};
}

/// The status of a failed request tells its client whether to send it again.
TEST(House, StatusesSayWhatToDo)
{
    const struct
    {
        Owned<IException> error;
        const char *status;
        bool mayPass;
    } cases[] = {
        {Owned<IException>(makeError(errorDataValue, "")), "400", false},
        {Owned<IException>(makeError(errorUnknownQuery, "")), "404", true},
        {Owned<IException>(makeError(MSGAUD_operator, errorUnknownQuery, "agents lack it")), "503", true},
        {Owned<IException>(makeError(RtlErrBadFilter, "of the query")), "500", false},
        {failureOf([] {
             const Owned<IOutputMetaData> format(createRecordMeta("unsigned4 n"));
             Owned<IFieldFilter>(createFieldFilter(*format->queryTypeInfo(), "n=1,x")); // a word among the numbers
         }),
         "400", false},
        {Owned<IException>(linked(&queryMemoryError())), "503", true},
        {Owned<IException>(makeError(errorStore, "")), "503", true},
        {Owned<IException>(makeError(errorSuspended, "on the agents")), "503", true},
        {Owned<IException>(makeError(MSGAUD_operator, EMFILE, "")), "503", true},
        {Owned<IException>(makeError(MSGAUD_operator, ENOSPC, "")), "503", true},
        {Owned<IException>(makeError(EMFILE, "")), "500", false},
        {Owned<IException>(makeError(errorFile, "")), "500", false},
        {Owned<IException>(new ErrorOf<IPassingFailure>(MSGAUD_operator, errorFile, "a disk failed")), "503", true},
        {Owned<IException>(makeUserError(errorNoReply, "the query's own")), "500", false},
        {Owned<IException>(makeUserError(7, "")), "500", false},
    };
    for (auto &c : cases) {
        EXPECT_EQ(std::string(queryHttpStatus(*c.error)).substr(0, 3), c.status) << c.error->errorCode();
        EXPECT_EQ(mayPass(*c.error), c.mayPass) << c.error->errorCode();
    }
}

} // namespace
