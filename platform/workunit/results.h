#pragma once

// How results are kept in a workunit's tree. Used inside this library alone; callers hold the content lock.

#include "platform/tree/tree.h"
#include "platform/workunit/state.h"

/// The "Result" element; borrowed, null when there is none.
IPropertyTree *findResult(const IPropertyTree &workunit, const char *name, int sequence);
/// The same, made when missing.
IPropertyTree &needResult(IPropertyTree &workunit, const char *name, int sequence);
/// Drops the old value; the declaration stays.
void clearResult(IPropertyTree &result);

IWorkUnitResult *createWorkUnitResult(WorkUnitState &state, IPropertyTree &result); // new reference
