#pragma once

#include "platform/core/error.h"

/// An error in a step of a query. The engine adds the line of the step to the message when it cannot load the query.
class IStepError : public IException
{
public:
    virtual unsigned queryStep() const = 0;
};
[[noreturn]] void throwForStep(unsigned id, IException *taken);
