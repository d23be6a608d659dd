#pragma once

#include "platform/core/text.h"

#include <cstdint>

struct StackPlace
{
    uintptr_t lowest, quarter; // both 0 when they are not known
};
StackPlace findStack(); // of the calling thread

/// For recursion whose depth comes from outside: true when so many quarters of the calling thread's stack are in use.
/// What runs at that depth needs the rest.
inline bool isStackShort(unsigned quarters = 1)
{
    static thread_local const StackPlace stack = findStack();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < stack.lowest + (4 - quarters) * stack.quarter;
}

/// Appends what is known of each return address, as backtrace() gives them, one a line.
StringBuffer &appendFrames(StringBuffer &out, void *const *frames, int count);
