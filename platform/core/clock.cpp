#include "platform/core/clock.h"

#include "platform/core/buffer.h"
#include "platform/core/hash.h"

#include <cerrno>
#include <chrono>
#if defined(__x86_64__)
#include <cpuid.h>
#endif

std::atomic<CycleSource> cycleSource{CycleSource::unknown};

namespace {

CycleSource chooseSource()
{
#if defined(__x86_64__)
    unsigned a, b, c, d = 0;
    constexpr unsigned constantRate = 1 << 8;
    if (__get_cpuid(0x80000007, &a, &b, &c, &d) && (d & constantRate))
        return CycleSource::timeStampCounter;
#endif
    return CycleSource::nanoseconds;
}

/// The values of both clocks at the same moment.
struct ClockPair
{
    uint64_t ns;
    uint64_t cycles;
};

ClockPair readBoth()
{
    // The fastest reading was not interrupted.
    ClockPair best{};
    uint64_t shortest = UINT64_MAX;
    for (int i = 0; i < 10; ++i) {
        uint64_t before = nsTick();
        uint64_t cycles = cycleCount();
        uint64_t took = nsTick() - before;
        if (took < shortest) {
            shortest = took;
            best = {before + took / 2, cycles};
        }
    }
    return best;
}

const ClockPair &firstReading()
{
    static const ClockPair reading = readBoth();
    return reading;
}

/// Factors as fixed-point numbers with 32 binary places.
struct CycleScale
{
    uint64_t nsPerCycle;
    uint64_t cyclesPerNs;
};

const CycleScale &cycleScale()
{
    static const CycleScale scale = [] {
        cycleCount();
        if (cycleSource.load(std::memory_order_relaxed) == CycleSource::nanoseconds)
            return CycleScale{uint64_t(1) << 32, uint64_t(1) << 32};
        // Over a shorter time, the reading errors of about 50 ns would matter.
        constexpr uint64_t leastNs = 10'000'000;
        const ClockPair &first = firstReading();
        while (nsTick() - first.ns < leastNs)
            sleepMs(1);
        ClockPair now = readBoth();
        double rate = double(now.ns - first.ns) / double(now.cycles - first.cycles);
        return CycleScale{uint64_t(rate * 0x1p32), uint64_t(0x1p32 / rate)};
    }();
    return scale;
}

uint64_t scaled(uint64_t value, uint64_t factor) { return uint64_t((unsigned __int128)value * factor >> 32); }

constexpr int64_t microsPerSecond = 1'000'000;

} // namespace

uint64_t firstCycleCount()
{
    cycleSource.store(chooseSource(), std::memory_order_relaxed);
    firstReading();
    return cycleCount();
}

uint64_t cyclesToNs(uint64_t cycles) { return scaled(cycles, cycleScale().nsPerCycle); }

uint64_t nsToCycles(uint64_t ns) { return scaled(ns, cycleScale().cyclesPerNs); }

uint64_t msToCycles(uint64_t ms) { return nsToCycles(ms * 1'000'000); }

uint64_t getTimeStampNowValue()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return uint64_t(now.tv_sec) * microsPerSecond + uint64_t(now.tv_nsec) / 1000;
}

namespace {
struct TimeOfDay
{
    uint64_t cycles;
    uint64_t us;
};

TimeOfDay readTimeOfDay()
{
    // A reading that took longer was interrupted, and is repeated.
    constexpr uint64_t longestNs = 2'000;
    TimeOfDay now;
    int tries = 10;
    do
        now = {cycleCount(), getTimeStampNowValue()};
    while (cyclesToNs(cycleCount() - now.cycles) > longestNs && --tries);
    return now;
}
} // namespace

uint64_t timeStampAt(uint64_t cycles)
{
    constexpr uint64_t lifetime = 1 << 25; // in cycles, about 10 ms; short, because somebody may set the clock
    static constinit thread_local TimeOfDay known{};
    if (cycles - known.cycles > lifetime)
        known = readTimeOfDay();
    return cycles >= known.cycles ? known.us + cyclesToNs(cycles - known.cycles) / 1000
                                  : known.us - cyclesToNs(known.cycles - cycles) / 1000;
}

void sleepMs(unsigned ms)
{
    timespec left{time_t(ms / 1000), long(ms % 1000) * 1'000'000};
    while (clock_nanosleep(CLOCK_MONOTONIC, 0, &left, &left) == EINTR) {
    }
}

void CDateTime::set(time_t seconds)
{
    if (__builtin_mul_overflow(int64_t(seconds), microsPerSecond, &micros))
        clear();
}

time_t CDateTime::seconds() const
{
    if (isNull())
        return 0;
    return time_t(micros / microsPerSecond - (micros % microsPerSecond < 0));
}

bool CDateTime::setText(const char *text, bool local)
{
    clear();
    if (!text)
        return false;
    auto isDigit = [&] { return *text >= '0' && *text <= '9'; };
    auto number = [&](int digits, const char *before, int &value) {
        value = 0;
        if (*before) {
            if (!*text || !strchr(before, *text))
                return false;
            ++text;
        }
        while (digits--) {
            if (!isDigit())
                return false;
            value = value * 10 + (*text++ - '0');
        }
        return true;
    };
    int year, month, day, hour, minute, second;
    if (!number(4, "", year) || !number(2, "-", month) || !number(2, "-", day) || !number(2, "T ", hour) ||
        !number(2, ":", minute) || !number(2, ":", second))
        return false;
    int64_t fraction = 0;
    if (*text == '.') {
        ++text;
        if (!isDigit())
            return false;
        for (int64_t unit = microsPerSecond / 10; isDigit(); unit /= 10)
            fraction += unit * (*text++ - '0');
    }
    if (*text == 'Z') {
        local = false;
        ++text;
    }
    std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(unsigned(month)),
                                     std::chrono::day(unsigned(day))};
    if (*text || !date.ok() || hour > 23 || minute > 59 || second > 59)
        return false;
    tm parts{};
    parts.tm_year = year - 1900;
    parts.tm_mon = month - 1;
    parts.tm_mday = day;
    parts.tm_hour = hour;
    parts.tm_min = minute;
    parts.tm_sec = second;
    parts.tm_isdst = -1;
    micros = int64_t(local ? mktime(&parts) : timegm(&parts)) * microsPerSecond + fraction;
    return true;
}

StringBuffer &CDateTime::getText(StringBuffer &out, bool local) const
{
    if (isNull())
        return out;
    time_t whole = seconds();
    tm parts{};
    if (!(local ? localtime_r(&whole, &parts) : gmtime_r(&whole, &parts)))
        return out;
    out.appendFormat("%04d-%02d-%02dT%02d:%02d:%02d", parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday,
                     parts.tm_hour, parts.tm_min, parts.tm_sec);
    if (int64_t fraction = micros - whole * microsPerSecond)
        out.appendFormat(".%06d", int(fraction));
    return out;
}

void CDateTime::dropFraction()
{
    if (!isNull())
        set(seconds());
}

void CDateTime::serialize(MemoryBuffer &out) const { out.append(micros); }

void CDateTime::deserialize(MemoryBuffer &in) { in.read(micros); }

hash64_t CDateTime::hash64(hash64_t seed) const { return hashBytes64(sizeof(micros), &micros, seed); }
