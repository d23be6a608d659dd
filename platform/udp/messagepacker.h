#pragma once

#include "platform/core/refcount.h"

#include <cstdint>

class IUdpSocket;
class MemoryBuffer;

/// Builds a reply: rows, and then a block of other data. Only one thread may use it, with one open row at a time.
class IMessagePacker : public IInterface
{
public:
    /// Returns room for one row of any length. Without a commit in between, further calls return the same room.
    virtual void *getBuffer(unsigned len, bool variable) = 0;
    /// Commits the row. `len` may be less than in getBuffer. If `variable`, its length is written before it as u32.
    virtual void putBuffer(const void *buf, unsigned len, bool variable) = 0;
    // Sends the reply, even without rows; call it once. If the packer is released before that, nothing is sent.
    virtual void flush() = 0;
    virtual void sendMetaInfo(const void *buf, unsigned len) = 0; // appends to the block after the rows
    virtual unsigned size() const = 0;                            // committed bytes, including the lengths
    /// Sets the address from which the request came. A short reply may be sent there from the given socket. It may get
    /// lost, as the request could have been.
    virtual void answerAt(IUdpSocket &, uint16_t) {}
    /// Sends this reply after another one for the same reader. `first` has all bytes of that reply: its header, and
    /// then its rows.
    virtual void flushBehind(const MemoryBuffer &first, unsigned headerLength) = 0;
};
