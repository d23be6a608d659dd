#pragma once

// Rows of one number, for tests whose rows need no more.

#include "platform/runtime/helperbase.h"
#include "platform/runtime/rowbuilder.h"
#include "tests/kit/graph.h"
#include "tests/kit/rows.h"

#include <gtest/gtest.h>

constexpr const char *idLayout = "unsigned4 id";

inline unsigned idOf(const void *row)
{
    unsigned id;
    memcpy(&id, row, sizeof id);
    return id;
}

inline size32_t writeId(ARowBuilder &out, unsigned id)
{
    memcpy(out.row(), &id, sizeof id);
    return sizeof id;
}

/// A format that is grouped when the text has a "|"; lives for the whole process.
inline IOutputMetaData *idMeta(std::string_view text = "")
{
    static const Owned<IOutputMetaData> plain(createTestMeta(idLayout, "")), grouped(createTestMeta(idLayout, "|"));
    return text.find('|') == text.npos ? plain.get() : grouped.get();
}

/// One activity over such rows. `Helper` is made with its format and the arguments.
template <class Helper, class... Arguments>
std::string runOnIds(VundActivityKind kind, const char *rows, Arguments... arguments)
{
    return runActivity(kind, [=] { return new Helper(idMeta(rows), arguments...); }, {{idLayout, rows}});
}

/// "1; 2; 3"
inline std::string listIds(unsigned first, unsigned last)
{
    std::string text;
    for (unsigned id = first; id <= last; ++id)
        text += (id == first ? "" : "; ") + std::to_string(id);
    return text;
}

/// The outcome of a graph whose rows may come in another order when it runs again.
inline std::string withoutSecondRun(const std::string &outcome)
{
    return outcome.substr(0, outcome.find("\nbut when run again"));
}
