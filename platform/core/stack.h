#pragma once

#include "platform/core/text.h"

#include <cstdint>

struct StackPlace
{
    uintptr_t lowest, quarter; // both are 0 if they are not known
};
StackPlace findStack(); // returns the place of the calling thread's stack

/// Returns true if that many quarters of the calling thread's stack are in use. Check it in recursions whose depth
/// depends on input from outside. The rest of the stack is for the functions that are called at that depth.
inline bool isStackShort(unsigned quarters = 1)
{
    static thread_local const StackPlace stack = findStack();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < stack.lowest + (4 - quarters) * stack.quarter;
}

/// Appends one line for each return address, with what is known about it. backtrace() returns such addresses.
StringBuffer &appendFrames(StringBuffer &out, void *const *frames, int count);
