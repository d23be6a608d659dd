#pragma once

#include "platform/core/refcount.h"

#include <cstdint>

using RecordLengthType = uint32_t;

/// Reads the rows of a reply that has arrived. One thread.
class IMessageUnpackCursor : public IInterface
{
public:
    virtual bool atEOF() const = 0;
    virtual bool isSerialized() const = 0;               // its rows are in their serialised form
    virtual const void *getNext(int length) = 0;         // the caller's reference; null at the end
    virtual const RecordLengthType *getNextLength() = 0; // moves past it; may be unaligned; null at the end
};
