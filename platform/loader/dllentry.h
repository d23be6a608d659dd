#pragma once

#include "platform/loader/dllserver.h"

/// Opens a file. `name` is what the caller asked for.
ILoadedDllEntry *openDllEntry(const char *path, const char *name);
