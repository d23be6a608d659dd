#pragma once

#include "platform/runtime/kinds.h"

class ILoadedDllEntry;
class IPropertyTree;

/// Returns true for kinds that read files which exist before the query runs. Kinds that write files, or read temporary
/// ones, return false.
bool readsFiles(VundActivityKind kind);

/// Writes into the graphs of a workunit which files they read, if the description left this to the helpers. This lets
/// others find the files without running the query, when it is loaded or published.
void noteFileNames(const IPropertyTree &workunit, const ILoadedDllEntry &library);
