// The named values that an operator reads as one report. Many of them come from the counters of queries.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/threads/bycore.h"
#include <atomic>
#include <cstdint>

class IQuirnMetricsManager : public IInterface
{
public:
    virtual void addUserMetric(const char *name, const char *regex) = 0; ///< counts the log lines that match `regex`
    virtual StringBuffer &getMetrics(StringBuffer &xml) = 0;             ///< appends the report and returns `xml`
    virtual void resetMetrics() = 0;
    virtual int64_t getValue(const char *name) = 0; ///< 0 for an unknown name
};

IQuirnMetricsManager *createQuirnMetricsManager();

/// The process's manager. It is null before start-up and after shutdown, when nothing uses it.
extern Owned<IQuirnMetricsManager> quirnMetrics;

/// The counters for the queries of one priority class. Each core has its own, because the cores would otherwise wait
/// for each other.
class QuirnQueryStats
{
public:
    void noteActive() { parts.own().begun.fetch_add(1, std::memory_order_relaxed); }
    /// Call this if a query was moved to another class, or given up.
    void noteInactive() { parts.own().begun.fetch_sub(1, std::memory_order_relaxed); }
    void noteQuery(bool failed, unsigned elapsedMs); ///< call it when a query has ended: it is then no longer active

    uint64_t active() const;
    uint64_t count() const { return sumSince(countBefore, &Part::ended); }
    uint64_t failedCount() const { return sumSince(failedBefore, &Part::failed); }
    uint64_t averageMs() const;
    uint32_t maxMs() const { return longest; }
    uint32_t minMs() const { return shortest == noMinimum ? 0 : uint32_t(shortest); }
    void reset(); ///< everything but the active ones

private:
    using Counter = std::atomic<uint64_t>;
    struct Part
    {
        Counter begun{0}, ended{0}, failed{0}, totalMs{0};
    };
    static constexpr uint32_t noMinimum = 0xffffffff; ///< means that no query has ended yet

    uint64_t sum(Counter Part::*counter) const;
    uint64_t sumSince(uint64_t before, Counter Part::*counter) const { return sum(counter) - before; }

    ByCore<Part> parts;
    std::atomic<uint32_t> longest{0}, shortest{noMinimum};   ///< ms
    Counter countBefore{0}, failedBefore{0}, totalBefore{0}; ///< values at the last reset
};
extern QuirnQueryStats unknownQueryStats, loQueryStats, hiQueryStats, slaQueryStats, bgQueryStats, combinedQueryStats;
