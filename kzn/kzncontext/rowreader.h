#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

/// The rows of a stored value or result.
class IWorkUnitRowReader : public IInterface
{
public:
    virtual const void *nextRow() = 0; // one reference; null ends a group, or the data if they are not grouped
    virtual void getResultRowset(size32_t &count, const byte **&rowset) = 0; // all remaining rows; one reference
};
