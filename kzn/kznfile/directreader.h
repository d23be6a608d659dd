// Reading the rows of a channel's share of a flat file, from memory or from its parts.
//
// The parts that a channel holds form one sequence of bytes, part after part. Its positions are what readers tell and
// where they go on; those in the logical file and in a part follow from them.
#pragma once

#include "platform/io/stream.h"
#include "platform/runtime/transform.h"

class MemoryBuffer;

/// The bytes under a reader, for text formats. No peek and no row reaches from one part into the next.
class IDirectStreamReader : public ISerialInputStream
{
public:
    virtual unsigned queryFilePart() const = 0; // number in the file's array of parts; its length at the end
    // Of the byte at `pos`, as tell() counted it
    virtual uint64_t makeFilePosition(offset_t pos) const = 0;      // in the logical file
    virtual uint64_t makeFilePositionLocal(offset_t pos) const = 0; // in the part, as virtual fields have it
    virtual const char *queryLogicalFilename(offset_t pos) const = 0;
};

/// One thread. As the helper's disk callback it answers for the row that was read last.
class IDirectReader : public IInterface, public IVundDiskCallback
{
public:
    /// The next row that the filter accepts, as the query wants it; valid until finishedRow. Null behind the last row
    /// of a group that had any, and at the end.
    virtual const byte *nextRow() = 0;
    virtual void finishedRow() = 0; // to be called for each row, when it is done with
    /// Behind the rows that are finished, for createReader or selectKey of the manager, by whether it isKeyed.
    virtual void serializeCursorPos(MemoryBuffer &out) const = 0;
    virtual bool isKeyed() const = 0;                           // the rows come in the order of an in-memory index
    virtual IDirectStreamReader *queryDirectStreamReader() = 0; // borrowed; only when nothing is translated
};
