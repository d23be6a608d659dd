#pragma once

#include "platform/core/refcount.h"

#include <cstdint>

using RecordLengthType = uint32_t;

/// Reads the rows of a reply that has arrived. Only one thread may use it.
class IMessageUnpackCursor : public IInterface
{
public:
    virtual bool atEOF() const = 0;
    virtual bool isSerialized() const = 0; // whether the rows are in serialised form
    // Returns a reference that the caller owns; null: there are no more rows.
    virtual const void *getNext(int length) = 0;
    // Reads the next length, which may not be aligned; null: there are no more rows.
    virtual const RecordLengthType *getNextLength() = 0;
};
