#pragma once

// Reads what a query library has about its steps if its source lists them (querysteps.h).

#include "platform/core/refcount.h"
#include "platform/loader/steptable.h"
#include "platform/tree/tree.h"

#include <map>
#include <string>

/// The description of a query, and the lines that its elements are from.
struct QueryDescription
{
    Owned<IPropertyTree> query; // null: the source lists no steps
    std::map<const IPropertyTree *, unsigned> lines;
};
QueryDescription readListedSteps(const std::string &section); // QUIRN_STEP_SECTION of an object file or a library
/// Refuses the source of a query if it has a helper that no step uses. The compiler leaves no trace of such a helper.
void checkHelpersAreUsed(const char *file, std::string source);
