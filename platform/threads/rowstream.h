#pragma once

#include "platform/core/refcount.h"

/// Rows in order, pulled one at a time by one thread.
class IRowStream : public IInterface
{
public:
    /// The row's reference passes to the caller. One null ends a group, two in a row end the stream.
    virtual const void *nextRow() = 0;
    /// Reading ends here. May come before the first row, and more than once.
    virtual void stop() = 0;
};
