#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <ctime>

class MemoryBuffer;
class StringBuffer;

/// Monotonic nanoseconds.
inline uint64_t nsTick()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint64_t(now.tv_sec) * 1000000000 + uint64_t(now.tv_nsec);
}

/// Monotonic milliseconds. Wraps after 49 days: take differences in unsigned, and "due" from the difference's sign.
inline unsigned msTick() { return unsigned(nsTick() / 1000000); }

/// Which clock cycleCount() reads; chosen by the first call.
enum class CycleSource
{
    unknown,
    timeStampCounter,
    nanoseconds
};
extern std::atomic<CycleSource> cycleSource;
uint64_t firstCycleCount();

/// The cheapest clock there is: the processor's time stamp counter where that runs at a constant rate.
inline uint64_t cycleCount()
{
    CycleSource source = cycleSource.load(std::memory_order_relaxed);
#if defined(__x86_64__)
    if (__builtin_expect(source == CycleSource::timeStampCounter, 1))
        return __builtin_ia32_rdtsc();
#endif
    return source == CycleSource::unknown ? firstCycleCount() : nsTick();
}
uint64_t cyclesToNs(uint64_t cycles);
uint64_t nsToCycles(uint64_t ns);
uint64_t msToCycles(uint64_t ms);

/// Microseconds since 1970 UTC.
uint64_t getTimeStampNowValue();
/// The same for a moment of which only the cycle count was taken. Seldom reads a clock.
uint64_t timeStampAt(uint64_t cycles);
/// A wait that a stop must cut short is a semaphore's wait instead.
void sleepMs(unsigned ms);

/// Runs from the moment it is made.
class ElapsedTimer
{
public:
    uint64_t elapsedNs() const { return nsTick() - start; }
    unsigned elapsedMs() const { return unsigned(elapsedNs() / 1000000); }
    void restart() { start = nsTick(); }

private:
    uint64_t start = nsTick();
};

/// A moment in UTC, to the microsecond. Null when made.
class CDateTime
{
public:
    void clear() { micros = null; }
    bool isNull() const { return micros == null; }
    void setNow() { micros = int64_t(getTimeStampNowValue()); }
    void set(time_t seconds);
    /// Rounded down; 0 when null.
    time_t seconds() const;
    /// "2024-05-06T07:08:09", with a blank for the T, a fraction and "Z" allowed. Any other text: null and false.
    bool setText(const char *text, bool local = false);
    /// "2024-05-06T07:08:09", with ".ffffff" when that is not 0. Null appends nothing.
    StringBuffer &getText(StringBuffer &out, bool local = false) const;
    void dropFraction();
    int64_t secondsSince(const CDateTime &earlier) const { return int64_t(seconds()) - int64_t(earlier.seconds()); }
    bool operator==(const CDateTime &other) const { return micros == other.micros; }
    /// 8 bytes: microseconds since 1970, the smallest number for null.
    void serialize(MemoryBuffer &out) const;
    void deserialize(MemoryBuffer &in);
    hash64_t hash64(hash64_t seed) const;

private:
    static constexpr int64_t null = INT64_MIN;
    int64_t micros = null;
};
