#pragma once

#include "platform/core/containers.h"

#include <string>

/// A private directory into which the files of a library's manifest are written, each once.
class ManifestDirectory
{
public:
    ManifestDirectory(const char *tempDir, const char *uniqueName);
    /// Appends the full name.
    void add(const char *name, size_t length, const void *data, StringArray &out);

private:
    std::string path;
};
