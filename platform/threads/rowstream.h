#pragma once

#include "platform/core/refcount.h"

/// A stream of rows that one thread reads in order, one at a time.
class IRowStream : public IInterface
{
public:
    /// Returns the next row, whose reference belongs to the caller. One null ends a group, and two successive nulls end
    /// the stream.
    virtual const void *nextRow() = 0;
    /// Ends the reading. May be called before the first row, and more than once.
    virtual void stop() = 0;
};
