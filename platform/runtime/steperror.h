#pragma once

#include "platform/core/error.h"

#include <atomic>

/// An error in a step of a query. The engine adds the line of the step to the message when it cannot load the query.
class IStepError : public IException
{
public:
    virtual unsigned queryStep() const = 0;
};
[[noreturn]] void throwForStep(unsigned id, IException *taken);

/// Gets the number of each step whose helper is made while a query is loaded, because the code of a helper may end the
/// process. Another process can share this memory. Null: nobody wants to know.
extern std::atomic<unsigned> *stepBeingLoaded;
inline void noteStepBeingLoaded(unsigned id)
{
    if (stepBeingLoaded)
        *stepBeingLoaded = id;
}
