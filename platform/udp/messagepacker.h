#pragma once

#include "platform/core/refcount.h"

#include <cstdint>

class IUdpSocket;
class MemoryBuffer;

/// A reply on its way: rows, then a block of other data. One thread, one row open at a time.
class IMessagePacker : public IInterface
{
public:
    /// Room for one row of any length. Asked again without a commit: the same room.
    virtual void *getBuffer(unsigned len, bool variable) = 0;
    /// Commits the row; `len` may have become smaller. `variable`: its u32 length goes in front.
    virtual void putBuffer(const void *buf, unsigned len, bool variable) = 0;
    virtual void flush() = 0; // sends, once; also with no rows. Released without it, nothing was sent
    virtual void sendMetaInfo(const void *buf, unsigned len) = 0; // appends to the block behind the rows
    virtual unsigned size() const = 0;                            // bytes committed, with the lengths
    /// Where the request came from. A short reply may go there from that socket, and get lost as the request might
    /// have.
    virtual void answerAt(IUdpSocket &, uint16_t) {}
    /// Flushes both, `first` first. Those for the same reader go together where they can.
    virtual void flushBehind(IMessagePacker &first)
    {
        first.flush();
        flush();
    }
    /// The same for a reply of which all bytes are given, header first. False when they cannot go as short replies:
    /// then nothing was sent.
    virtual bool flushBehindShort(const MemoryBuffer & /*first*/, unsigned /*headerLength*/) { return false; }
};
