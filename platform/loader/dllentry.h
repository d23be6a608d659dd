#pragma once

#include "platform/loader/dllserver.h"

/// Opens a file under the name by which it was asked for.
ILoadedDllEntry *openDllEntry(const char *path, const char *name);
