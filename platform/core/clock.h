#pragma once

#include "platform/core/types.h"

#include <atomic>
#include <ctime>

class MemoryBuffer;
class StringBuffer;

/// Returns monotonic nanoseconds.
inline uint64_t nsTick()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint64_t(now.tv_sec) * 1000000000 + uint64_t(now.tv_nsec);
}

/// Returns monotonic milliseconds, which wrap after 49 days. Calculate differences as unsigned numbers. To see whether
/// a time has come, look at the sign of the difference.
inline unsigned msTick() { return unsigned(nsTick() / 1000000); }

/// Tells which clock cycleCount() reads. The first call chooses it.
enum class CycleSource
{
    unknown,
    timeStampCounter,
    nanoseconds
};
extern std::atomic<CycleSource> cycleSource;
uint64_t firstCycleCount();

/// Reads the cheapest clock: the time stamp counter of the processor if it runs at a constant rate.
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

/// Returns microseconds since 1970 UTC.
uint64_t getTimeStampNowValue();
/// Returns the same for a moment whose cycle count was taken. It rarely has to read a clock.
uint64_t timeStampAt(uint64_t cycles);
/// Sleeps without a way to stop it. If a stop has to end the wait, wait for a semaphore instead.
void sleepMs(unsigned ms);

/// Measures the time since it was created.
class ElapsedTimer
{
public:
    uint64_t elapsedNs() const { return nsTick() - start; }
    unsigned elapsedMs() const { return unsigned(elapsedNs() / 1000000); }
    void restart() { start = nsTick(); }

private:
    uint64_t start = nsTick();
};

/// A moment in UTC, in microseconds. A new object is null.
class CDateTime
{
public:
    void clear() { micros = null; }
    bool isNull() const { return micros == null; }
    void setNow() { micros = int64_t(getTimeStampNowValue()); }
    void set(time_t seconds);
    /// Rounds down. Returns 0 for null.
    time_t seconds() const;
    /// Reads "2024-05-06T07:08:09". A blank instead of the T, a fraction and a "Z" are allowed. For any other text it
    /// sets null and returns false.
    bool setText(const char *text, bool local = false);
    /// Appends "2024-05-06T07:08:09", with ".ffffff" if the fraction is not 0. Appends nothing for null.
    StringBuffer &getText(StringBuffer &out, bool local = false) const;
    void dropFraction();
    int64_t secondsSince(const CDateTime &earlier) const { return int64_t(seconds()) - int64_t(earlier.seconds()); }
    bool operator==(const CDateTime &other) const { return micros == other.micros; }
    /// Writes 8 bytes: the microseconds since 1970, or the smallest number for null.
    void serialize(MemoryBuffer &out) const;
    void deserialize(MemoryBuffer &in);
    hash64_t hash64(hash64_t seed) const;

private:
    static constexpr int64_t null = INT64_MIN;
    int64_t micros = null;
};
