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
    /// Flushes behind another reply for the same reader, of which all bytes are given: its header, then rows.
    virtual void flushBehind(const MemoryBuffer &first, unsigned headerLength) = 0;
};
