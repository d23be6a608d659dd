#pragma once

// Reads what a query library has about its steps if its source lists them (querysteps.h).

#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <map>

/// The description that would be in an XML file, and the lines of the source that its elements are from.
struct ListedSteps
{
    Owned<IPropertyTree> query; // null: the source lists no steps
    std::map<const IPropertyTree *, unsigned> lines;
};
ListedSteps readListedSteps(const std::string &section);

/// The section of an object file or a library that has them.
constexpr const char *stepSection = "quirn_steps";

/// Returns the line of the source that makes the step, or 0 if that is not known.
unsigned findLineOfStep(const char *library, unsigned id);
