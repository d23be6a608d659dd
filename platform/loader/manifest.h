#pragma once

#include "platform/core/containers.h"

#include <string>

/// A private directory for the files of a library's manifest. Each file is written once.
class ManifestDirectory
{
public:
    ManifestDirectory(const char *tempDir, const char *uniqueName);
    /// Writes a file, and appends its full path to `out`.
    void add(const char *name, size_t length, const void *data, StringArray &out);

private:
    std::string path;
};
