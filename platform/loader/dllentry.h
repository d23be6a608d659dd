#pragma once

#include "platform/loader/dllserver.h"

/// Opens a file. `name` is what the caller asked for.
ILoadedDllEntry *openDllEntry(const char *path, const char *name);

/// What the query libraries of this build contain: libraryInterface with the build's version.
std::string ownInterface();
/// Returns whether a node with that interface opens such a library: the number has to be the same, and the library must
/// not be newer.
bool fitsInterface(const std::string &library, const std::string &node);
