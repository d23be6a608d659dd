#pragma once

#include "platform/core/text.h"

/// Checks a shared object before it is opened as code. The system's loader accepts a truncated file, and the process
/// then crashes when it uses the missing part. Returns false if the file is damaged, and sets `reason`. Throws if it
/// cannot be read, or was built for another kind of processor. `interface` is set to that of a query library
/// (QUIRN_LIBRARY), and is empty for others.
bool checkSharedObjectFile(const char *path, StringBuffer &reason, StringBuffer &interface);
/// Returns the bytes of a section of an object file, or nothing if it has no such section.
std::string readObjectSection(const char *path, const char *name);
