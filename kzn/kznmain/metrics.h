// The named values that an operator reads as one report, and the counters of queries behind many of them.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include <atomic>
#include <cstdint>

class IQuirnMetricsManager : public IInterface
{
public:
    virtual void addUserMetric(const char *name, const char *regex) = 0; ///< counts the log lines that match
    virtual StringBuffer &getMetrics(StringBuffer &xml) = 0;             ///< appends the report, returns it
    virtual void resetMetrics() = 0;
    virtual int64_t getValue(const char *name) = 0; ///< 0 for an unknown name
};

IQuirnMetricsManager *createQuirnMetricsManager();

/// The process's manager: null before start-up and after shutdown. Every user lives between the two.
extern Owned<IQuirnMetricsManager> quirnMetrics;

/// The queries of one priority class. Counting takes a few relaxed additions and nothing else.
struct alignas(64) QuirnQueryStats
{
    std::atomic<uint32_t> count{0}, failedCount{0}, active{0};
    std::atomic<uint64_t> totalTime{0};
    std::atomic<uint32_t> maxTime{0}, minTime{0xffffffff}; ///< ms; the largest value means that no query has ended yet

    void noteActive() { active.fetch_add(1, std::memory_order_relaxed); }
    void noteInactive() { active.fetch_sub(1, std::memory_order_relaxed); } ///< moved to another class, or given up
    void noteQuery(bool failed, unsigned elapsedMs);                        ///< ended: active no more
};
extern QuirnQueryStats unknownQueryStats, loQueryStats, hiQueryStats, slaQueryStats, bgQueryStats, combinedQueryStats;
