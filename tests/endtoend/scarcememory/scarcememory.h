// What a test and a program that runs out of memory and threads now and then share: the file $SCARCE_MEMORY.
#pragma once

#include <atomic>

struct ScarceMemory
{
    std::atomic<unsigned> allocations, threads; // one of so many fails; 0: none
    std::atomic<unsigned> failedAllocations, failedThreads;
};
