#pragma once

#include "platform/core/refcount.h"

class IInputBase;

/// Stands on an edge of a graph that is debugged.
class IQuirnProbe : public IInterface
{
public:
    virtual IInputBase &queryInput() = 0; // what the target reads in place of the edge's source; an IFinalQuirnInput
};
