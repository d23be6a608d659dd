#pragma once

class ILoadedDllEntry;
class IPropertyTree;

/// Notes in the graphs of a workunit which files they read, where the description left it to the helpers: whoever loads
/// or publishes the query wants to know without running it.
void noteFileNames(const IPropertyTree &workunit, const ILoadedDllEntry &library);
