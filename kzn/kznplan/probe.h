#pragma once

#include "platform/core/refcount.h"

class IInputBase;

/// Watches an edge of a graph that is being debugged.
class IQuirnProbe : public IInterface
{
public:
    virtual IInputBase &queryInput() = 0; // what the edge's target reads instead of its source; an IFinalQuirnInput
};
