#pragma once

#include "platform/core/clock.h"
#include "platform/threads/lock.h"

/// Tells how much is left of a time-out that began when this object was created.
class Deadline
{
public:
    explicit Deadline(unsigned ms) : ms(ms), start(ms && ms != WAIT_FOREVER ? nsTick() : 0) {}
    /// Rounds up, so that no wait ends too early.
    unsigned left() const
    {
        if (!ms || ms == WAIT_FOREVER)
            return ms;
        const uint64_t passed = (nsTick() - start) / 1000000;
        return passed < ms ? ms - unsigned(passed) : 0;
    }

private:
    const unsigned ms;
    const uint64_t start;
};
