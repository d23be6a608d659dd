#pragma once

#include "platform/runtime/transform.h"

/// The callback for rows that do not come from a file.
class NullDiskCallback : public IVundDiskCallback
{
public:
    uint64_t getFilePosition(const void *) override { return 0; }
    uint64_t getLocalFilePosition(const void *) override { return 0; }
    const char *queryLogicalFilename(const void *) override { return nullptr; }
    const byte *lookupBlob(uint64_t) override { return nullptr; }
};
