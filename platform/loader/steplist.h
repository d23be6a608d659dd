#pragma once

// Reads what a query library has about its steps if its source lists them (querysteps.h).

#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <map>
#include <string>

/// The description that would be in an XML file, and the lines of the source that its elements are from.
struct ListedSteps
{
    Owned<IPropertyTree> query; // null: the source lists no steps
    std::map<const IPropertyTree *, unsigned> lines;
};
ListedSteps readListedSteps(const std::string &section);

/// The section of an object file or a library that has them.
constexpr const char *stepSection = "quirn_steps";

struct StepPlace
{
    std::string kind;
    unsigned line;
};
/// Returns the steps of a library by their numbers, or nothing if its source does not list them.
std::map<unsigned, StepPlace> findSteps(const char *library);
