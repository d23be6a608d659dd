#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class Crc32;
class IFileIOStream;
struct IRowInterfaces;

enum : unsigned
{
    rwGrouped = 1, // a byte follows each row: 1 = its group ends
    rwKeepCrc = 2,
    rwBuffered = 64 // always given: rows are gathered into larger writes
};

/// Writes rows to a file in their disk form.
class IExtRowWriter : public IInterface
{
public:
    virtual void putRow(const void *row) = 0;     // takes it over; null = end of a group
    virtual void flush(Crc32 *crc = nullptr) = 0; // the checksum of all that was written
    virtual offset_t position() const = 0;        // bytes of rows
};
IExtRowWriter *createRowWriter(IFileIOStream *out, IRowInterfaces *rows, unsigned flags); // links both
