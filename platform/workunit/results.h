#pragma once

// Stores results in trees. Only this library uses this header. Callers have to hold the content lock.

#include "platform/tree/tree.h"
#include "platform/workunit/state.h"

/// Returns a borrowed element, or null if there is none.
IPropertyTree *findResult(const IPropertyTree &results, const char *name, int sequence);
/// Returns a new reference to an element without a value. Throws if this cannot be the number of a result.
[[nodiscard]] IPropertyTree *createResult(const char *element, const char *name, int sequence);
/// Removes the old value, but keeps the declaration.
void clearResult(IPropertyTree &result);

/// Returns a new reference to a copy, without the declaration and the status of the result.
[[nodiscard]] IPropertyTree *copyStoredValue(const IPropertyTree &result);

[[nodiscard]] IWorkUnitResult *createWorkUnitResult(WorkUnitState &state, IPropertyTree &result); // a new reference
