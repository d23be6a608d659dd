#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class IFileDescriptor;

/// Says where the parts of a logical file begin if they are put one after another. Parts are numbered from 1. It never
/// changes, and any thread may use it.
class IFilePartMap : public IInterface
{
public:
    /// Returns the part with this position; throws error 1409 if there is none.
    virtual unsigned mapOffset(offset_t pos) const = 0;
    virtual unsigned getNumParts() const = 0;
    virtual offset_t getBase(unsigned part) const = 0;
    // These return all bits set if the value is unknown
    virtual offset_t getFileSize() const = 0;
    // These are as the file's description has them
    virtual offset_t getTotalSize() const = 0;
    virtual uint64_t getRecordCount() const = 0;
};

/// Returns the part with this position. Positions in rows are relative to the file or, with LocalPositionFlag, to a
/// part.
unsigned findPart(const IFilePartMap &map, uint64_t position);

/// Returns a new reference. Throws error 1409 if the sizes of the parts are unknown, or do not add up to the size of
/// the file.
[[nodiscard]] IFilePartMap *createFilePartMap(const char *fileName, IFileDescriptor &descriptor);
