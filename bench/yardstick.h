#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

/// Of this thread.
inline double cpuSeconds()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

/// By the thread's time what other programs do on the machine matters little. For work that does not sleep.
template <class F> double cpuSecondsFor(F work)
{
    const double start = cpuSeconds();
    work();
    return cpuSeconds() - start;
}

/// Adds up, over the threads of this process, the seconds that they have run, and those in which they could have run,
/// but other programs had the processors. The second sum tells how many threads work at the same time, however busy the
/// machine is.
struct ThreadTimes
{
    double run = 0, ready = 0;

    static ThreadTimes sinceStart()
    {
        ThreadTimes all;
        for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
            double ran = 0, waited = 0; // ns
            std::ifstream(thread.path() / "schedstat") >> ran >> waited;
            all.run += ran / 1e9;
            all.ready += (ran + waited) / 1e9;
        }
        return all;
    }
    ThreadTimes operator-(const ThreadTimes &earlier) const { return {run - earlier.run, ready - earlier.ready}; }
};

/// The mean of what a function that measures itself says on each of so many threads at once.
template <class F> double meanOfThreads(unsigned numThreads, F seconds)
{
    std::atomic<double> sum{0};
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < numThreads; ++i)
        threads.emplace_back([&] { sum += seconds(); });
    for (std::thread &thread : threads)
        thread.join();
    return sum / numThreads;
}

inline double clockSeconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// Sorts numbers of the thread's own. Returns what it took by the given clock.
inline double secondsToSort(double (*clock)())
{
    std::vector<uint32_t> numbers(4096);
    uint32_t last = 1;
    const double start = clock();
    for (unsigned round = 0; round < 200; ++round) {
        for (uint32_t &number : numbers)
            number = last = last * 1664525 + 1013904223;
        std::sort(numbers.begin(), numbers.end());
    }
    return clock() - start;
}

/// How many times the work of one thread so many do when they share nothing but the machine, as it is at this moment.
/// What engines share shows in how far they stay behind that. By cpuSeconds or clockSeconds, as the figure beside it:
/// the clock runs until the last of them is done.
inline double scalingOfLoop(unsigned numThreads, double (*clock)())
{
    double alone = 1e9, together = 1e9;
    for (unsigned attempt = 0; attempt < 5; ++attempt) {
        alone = std::min(alone, secondsToSort(clock));
        const double start = clockSeconds(), mean = meanOfThreads(numThreads, [&] { return secondsToSort(clock); });
        together = std::min(together, clock == clockSeconds ? clockSeconds() - start : mean);
    }
    return numThreads * alone / together;
}
