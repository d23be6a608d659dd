#pragma once

#include <cstdlib>
#include <ctime>

/// Of this thread.
inline double cpuSeconds()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

/// What one pair of malloc and free costs here.
inline double secondsForMalloc()
{
    constexpr unsigned pairs = 4000000;
    double start = cpuSeconds();
    for (unsigned i = 0; i < pairs; i++) {
        void *block = malloc(64);
        *static_cast<volatile unsigned *>(block) = i;
        free(block);
    }
    return (cpuSeconds() - start) / pairs;
}
