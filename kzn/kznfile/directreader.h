// Reads the rows of a flat file's parts that belong to a channel, from memory or from disk.
//
// The parts of a channel form one sequence of bytes, one part after another. Readers report positions in this sequence,
// and can continue from them. Positions in the logical file and in a part are calculated from them.
#pragma once

#include "platform/io/stream.h"
#include "platform/runtime/transform.h"

class MemoryBuffer;

/// The bytes that a reader reads, for text formats. No peek and no row extends from one part into the next.
class IDirectStreamReader : public ISerialInputStream
{
public:
    /// Index in the file's array of parts; the length of this array at the end.
    virtual unsigned queryFilePart() const = 0;
    // For the byte at `pos`, in the positions that tell() returns
    virtual uint64_t makeFilePosition(offset_t pos) const = 0;      // position in the logical file
    virtual uint64_t makeFilePositionLocal(offset_t pos) const = 0; // position in the part, as virtual fields have it
    virtual const char *queryLogicalFilename(offset_t pos) const = 0;
};

/// Reads rows. It can be used by one thread at a time. As the helper's disk callback, it answers for the last row that
/// was read.
class IDirectReader : public IInterface, public IVundDiskCallback
{
public:
    /// Returns the next row that the filter accepts, in the format that the query wants. It is valid until finishedRow.
    /// Returns null at the end, and after the last row of a group in which a row was accepted.
    virtual const byte *nextRow() = 0;
    virtual void finishedRow() = 0; // call it for each row when it is not needed any more
    /// Writes the position after the finished rows. Pass it to selectKey of the manager if isKeyed returns true, and
    /// otherwise to createReader.
    virtual void serializeCursorPos(MemoryBuffer &out) const = 0;
    virtual bool isKeyed() const = 0; // whether the rows are in the order of an in-memory index
    virtual IDirectStreamReader *queryDirectStreamReader() = 0; // borrowed; allowed only if nothing is translated
};
