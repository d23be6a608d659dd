#pragma once

// How results are kept in trees. Used inside this library alone; callers hold the content lock.

#include "platform/tree/tree.h"
#include "platform/workunit/state.h"

/// Borrowed; null when there is none.
IPropertyTree *findResult(const IPropertyTree &results, const char *name, int sequence);
/// An element without a value; new reference. Throws when there can be no result of that number.
[[nodiscard]] IPropertyTree *createResult(const char *element, const char *name, int sequence);
/// Drops the old value; the declaration stays.
void clearResult(IPropertyTree &result);

/// A copy without the declaration and the marks of a result; new reference.
[[nodiscard]] IPropertyTree *copyStoredValue(const IPropertyTree &result);

[[nodiscard]] IWorkUnitResult *createWorkUnitResult(WorkUnitState &state, IPropertyTree &result); // new reference
