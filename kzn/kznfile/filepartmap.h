#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class IFileDescriptor;

/// Where the parts of a logical file begin when they lie end to end. Parts count from 1. Never changes; any thread.
class IFilePartMap : public IInterface
{
public:
    virtual unsigned mapOffset(offset_t pos) const = 0; // the part that holds this position; 1409 when none does
    virtual unsigned getNumParts() const = 0;
    virtual offset_t getBase(unsigned part) const = 0;
    // All bits set: not known
    virtual offset_t getFileSize() const = 0;
    // As the file's description tells them
    virtual offset_t getTotalSize() const = 0;
    virtual uint64_t getRecordCount() const = 0;
};

/// The part of a position that rows tell: one within the file, or with LocalPositionFlag one within a part.
unsigned findPart(const IFilePartMap &map, uint64_t position);

/// New. 1409 when the sizes of the parts are not known or contradict the file's.
[[nodiscard]] IFilePartMap *createFilePartMap(const char *fileName, IFileDescriptor &descriptor);
