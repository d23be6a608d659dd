/*
 * Counts queries and publishes these and other counters as named metrics. Threads that finish a
 * query add it to one part of a QuirnQueryStats, and the parts are only summed when somebody asks.
 * The metrics manager stores no values: each name has a function that fetches the current one, and
 * some have a second function that resets it. Query counters are never set back to zero; a reset
 * notes the sums reached so far.
 */
#include "kzn/kznmain/metrics.h"
#include "kzn/kzn/settings.h"
#include "platform/core/containers.h"
#include "platform/index/keycache.h"
#include "platform/observe/monitor.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/settings.h"
#include <algorithm>
#include <functional>
#include <string>
#include <utility>

Owned<IQuirnMetricsManager> quirnMetrics;
QuirnQueryStats unknownQueryStats, loQueryStats, hiQueryStats, slaQueryStats, bgQueryStats, combinedQueryStats;

// Enough because each counter stands for itself: no thread relies on one of them to see a change
// in another.
constexpr auto relaxed = std::memory_order_relaxed;

void QuirnQueryStats::noteQuery(bool failed, unsigned elapsedMs)
{
    // A failed exchange loads the current value into seen, and the test runs again. With 40 stored
    // and 55 to note, another thread may store 60 first: the exchange fails, 55 is not above 60,
    // and the loop ends.
    for (uint32_t seen = longest.load(relaxed);
         elapsedMs > seen && !longest.compare_exchange_weak(seen, elapsedMs, relaxed);)
        ;
    // The first query after a reset replaces noMinimum, and from then on only shorter ones are
    // stored.
    for (uint32_t seen = shortest.load(relaxed);
         elapsedMs < seen && !shortest.compare_exchange_weak(seen, elapsedMs, relaxed);)
        ;
    Part &mine = parts.own();
    if (elapsedMs) // most queries take less than 1 ms
        mine.totalMs.fetch_add(elapsedMs, relaxed);
    if (failed)
        mine.failed.fetch_add(1, relaxed);
    mine.ended.fetch_add(1, relaxed);
}

// Parts can change while they are being added up, so the total is not a snapshot of one moment.
uint64_t QuirnQueryStats::sum(Counter Part::*counter) const
{
    uint64_t total = 0;
    for (const Part &part : parts)
        total += (part.*counter).load(relaxed);
    return total;
}

uint64_t QuirnQueryStats::active() const
{
    // The ended queries are read first: one that begins and ends between the two sums then makes
    // the result too high instead of negative.
    const uint64_t ended = sum(&Part::ended), begun = sum(&Part::begun);
    // If 7 have begun and 8 ended as seen here, the unsigned difference wraps, the cast turns it
    // into -1, and the result is 0.
    return uint64_t(std::max<int64_t>(int64_t(begun - ended), 0)); // other threads may count meanwhile
}

uint64_t QuirnQueryStats::averageMs() const
{
    const uint64_t ended = count();
    // Whole milliseconds: 4 queries with 103 ms in total give 25. Without any query the result is
    // 0, which also avoids a division by zero.
    return ended ? sumSince(totalBefore, &Part::totalMs) / ended : 0;
}

void QuirnQueryStats::reset()
{
    // Setting the parts to zero would lose what other threads add meanwhile and upset active(). If
    // 12 queries have begun and 10 ended, active() is still 2 after the reset.
    countBefore = sum(&Part::ended);
    failedBefore = sum(&Part::failed);
    totalBefore = sum(&Part::totalMs);
    longest = 0;
    shortest = noMinimum;
}

namespace {

struct NamedMetric final : CInterface
{
    NamedMetric(std::function<int64_t()> getValue, std::function<void()> reset)
        : getValue(std::move(getValue)), reset(std::move(reset))
    {
    }

    const std::function<int64_t()> getValue; // of a counter, or computed on demand
    const std::function<void()> reset;       // only metrics that add up over time need it
};

class CQuirnMetricsManager final : public CInterfaceOf<IQuirnMetricsManager>
{
public:
    CQuirnMetricsManager();
    void addUserMetric(const char *name, const char *regex) override
    {
        // Both functions hold their own reference to the metric, so it lives as long as its entry
        // in the map. The temporary owner gives up the reference from its creation.
        const Linked<IUserMetric> metric(Owned<IUserMetric>(createUserMetric(name, regex)).get());
        addMetric(
            name, [metric] { return int64_t(metric->getValue()); }, [metric] { metric->reset(); });
    }
    StringBuffer &getMetrics(StringBuffer &xml) override;
    void resetMetrics() override
    {
        metricMap.forEach([](const char *, NamedMetric *metric) { metric->reset(); });
    }
    int64_t getValue(const char *name) override
    {
        NamedMetric *metric = metricMap.getValue(name);
        // An unknown name gives 0 and cannot be told from a metric whose value is 0.
        return metric ? metric->getValue() : 0;
    }

private:
    // The default does nothing but can be called, so resetMetrics needs no test; calling an empty
    // std::function would throw.
    void addMetric(
        const char *name, std::function<int64_t()> getValue, std::function<void()> reset = [] {})
    {
        metricMap.takeValue(name, new NamedMetric(std::move(getValue), std::move(reset)));
    }
    template <class T> void addMetric(const char *name, const std::atomic<T> &counter)
    {
        // Only a reference is kept, so the counter must outlive the manager.
        addMetric(name, [&counter] { return int64_t(counter.load(relaxed)); });
    }
    void addQueryStats(const char *prefix, QuirnQueryStats &stats);

    /// Only start-up and control commands change it, and only one of those commands runs at a time.
    MapStringToMyClass<NamedMetric> metricMap;
};

CQuirnMetricsManager::CQuirnMetricsManager()
{
    addQueryStats("unknown", unknownQueryStats);
    addQueryStats("lo", loQueryStats);
    addQueryStats("hi", hiQueryStats);
    addQueryStats("sla", slaQueryStats);
    addQueryStats("bg", bgQueryStats);
    addQueryStats("all", combinedQueryStats);
    addMetric("restarts", [] { return int64_t(restarts.get()); });
    addMetric("nodesLoaded", nodesLoaded);
    addMetric("unwantedDiscarded", unwantedDiscarded);
    addMetric("getHeapAllocated", quirnmem::getHeapAllocated);
    addMetric("getHeapPercentAllocated", quirnmem::getHeapPercentAllocated);
    addMetric("getDataBufferPages", quirnmem::getDataBufferPages);
    addMetric("getDataBuffersActive", quirnmem::getDataBuffersActive);
    addMetric("packetsResent", packetsResent);
    addMetric("flowPermitsSent", flowPermitsSent);
    addMetric("flowRequestsReceived", flowRequestsReceived);
    addMetric("dataPacketsReceived", dataPacketsReceived);
    addMetric("flowRequestsSent", flowRequestsSent);
    addMetric("flowPermitsReceived", flowPermitsReceived);
    addMetric("dataPacketsSent", dataPacketsSent);
}

void CQuirnMetricsManager::addQueryStats(const char *prefix, QuirnQueryStats &stats)
{
    auto name = [prefix](const char *suffix) { return std::string(prefix) + suffix; };
    auto add = [&](const char *suffix, auto(QuirnQueryStats::*value)() const) {
        addMetric(name(suffix).c_str(), [&stats, value] { return int64_t((stats.*value)()); });
    };
    add("QueryCount", &QuirnQueryStats::count);
    add("QueryFailed", &QuirnQueryStats::failedCount);
    add("QueryActive", &QuirnQueryStats::active);
    add("QueryMaxTime", &QuirnQueryStats::maxMs);
    add("QueryMinTime", &QuirnQueryStats::minMs);
    // Only this metric carries the reset, because one call covers all figures of the object.
    // Attached to each of them, it would run several times per resetMetrics.
    addMetric(
        name("QueryAverageTime").c_str(), [&stats] { return int64_t(stats.averageMs()); }, [&stats] { stats.reset(); });
}

StringBuffer &CQuirnMetricsManager::getMetrics(StringBuffer &xml)
{
    xml.append("<Metrics>\n");
    // Each value is fetched when its line is written, so figures that belong together may differ
    // slightly while queries run.
    metricMap.forEach([&xml](const char *name, NamedMetric *metric) {
        xml.append(" <Metric name=\"");
        encodeXML(name, xml); // an operator has chosen the name
        xml.append("\" value=\"").append(metric->getValue()).append("\"/>\n");
    });
    return xml.append("</Metrics>\n");
}

} // namespace

// The caller receives the only reference and has to keep or release it.
IQuirnMetricsManager *createQuirnMetricsManager() { return new CQuirnMetricsManager; }
