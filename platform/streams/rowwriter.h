#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class Crc32;
class IFileIOStream;
struct IRowInterfaces;

enum : unsigned
{
    rwGrouped = 1, // a byte follows each row; 1: the row is the last one of its group
    rwKeepCrc = 2,
    rwBuffered = 64 // always set: rows are collected into larger writes
};

/// Writes rows to a file in their disk form.
class IExtRowWriter : public IInterface
{
public:
    virtual void putRow(const void *row) = 0;     // takes ownership of the row; null: the end of a group
    virtual void flush(Crc32 *crc = nullptr) = 0; // sets `crc` to the checksum of everything that was written
    virtual offset_t position() const = 0;        // the number of bytes that the rows take so far
};
IExtRowWriter *createRowWriter(IFileIOStream *out, IRowInterfaces *rows, unsigned flags); // links both
