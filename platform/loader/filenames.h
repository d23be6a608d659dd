#pragma once

#include "platform/runtime/kinds.h"

class ILoadedDllEntry;
class IPropertyTree;

/// Files that are there before the query runs: not those that it writes, nor those that live only while it runs.
bool readsFiles(VundActivityKind kind);

/// Notes in the graphs of a workunit which files they read, where the description left it to the helpers: whoever loads
/// or publishes the query wants to know without running it.
void noteFileNames(const IPropertyTree &workunit, const ILoadedDllEntry &library);
