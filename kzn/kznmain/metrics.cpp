#include "kzn/kznmain/metrics.h"
#include "kzn/kzn/settings.h"
#include "platform/core/containers.h"
#include "platform/index/keycache.h"
#include "platform/observe/monitor.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/settings.h"
#include <functional>
#include <string>
#include <utility>

Owned<IQuirnMetricsManager> quirnMetrics;
QuirnQueryStats unknownQueryStats, loQueryStats, hiQueryStats, slaQueryStats, bgQueryStats, combinedQueryStats;

constexpr auto relaxed = std::memory_order_relaxed;
constexpr uint32_t noMinimum = 0xffffffff;

void QuirnQueryStats::noteQuery(bool failed, unsigned elapsedMs)
{
    if (elapsedMs) // most take less than one
        totalTime.fetch_add(elapsedMs, relaxed);
    for (uint32_t seen = maxTime.load(relaxed);
         elapsedMs > seen && !maxTime.compare_exchange_weak(seen, elapsedMs, relaxed);)
        ;
    for (uint32_t seen = minTime.load(relaxed);
         elapsedMs < seen && !minTime.compare_exchange_weak(seen, elapsedMs, relaxed);)
        ;
    count.fetch_add(1, relaxed);
    if (failed)
        failedCount.fetch_add(1, relaxed);
    active.fetch_sub(1, relaxed);
}

namespace {

class INamedMetric : public IInterface
{
public:
    virtual int64_t getValue() const = 0;
    virtual void resetValue() {} ///< only metrics that add up over time have anything to reset
};

/// Whatever is read where it is kept: a counter of the engine or a library, or a figure worked out on demand.
class FunctionMetric final : public CInterfaceOf<INamedMetric>
{
public:
    explicit FunctionMetric(std::function<int64_t()> accessor) : accessor(std::move(accessor)) {}
    int64_t getValue() const override { return accessor(); }

private:
    const std::function<int64_t()> accessor;
};

class UserMetric final : public CInterfaceOf<INamedMetric>
{
public:
    UserMetric(const char *name, const char *regex) : metric(createUserMetric(name, regex)) {}
    int64_t getValue() const override { return metric->getValue(); }
    void resetValue() override { metric->reset(); }

private:
    const Owned<IUserMetric> metric;
};

class UnsignedRatioMetric final : public CInterfaceOf<INamedMetric>
{
public:
    UnsignedRatioMetric(std::atomic<uint32_t> &counter, std::atomic<uint64_t> &elapsed)
        : counter(counter), elapsed(elapsed)
    {
    }
    int64_t getValue() const override
    {
        uint32_t count = counter.load(relaxed);
        return count ? uint32_t(elapsed.load(relaxed) / count) : 0;
    }
    void resetValue() override
    {
        counter.store(0, relaxed);
        elapsed.store(0, relaxed);
    }

private:
    std::atomic<uint32_t> &counter;
    std::atomic<uint64_t> &elapsed;
};

class CQuirnMetricsManager final : public CInterfaceOf<IQuirnMetricsManager>
{
public:
    CQuirnMetricsManager();
    void addUserMetric(const char *name, const char *regex) override { addMetric(name, new UserMetric(name, regex)); }
    StringBuffer &getMetrics(StringBuffer &xml) override;
    void resetMetrics() override
    {
        metricMap.forEach([](const char *, INamedMetric *metric) { metric->resetValue(); });
    }
    int64_t getValue(const char *name) override
    {
        INamedMetric *metric = metricMap.getValue(name);
        return metric ? metric->getValue() : 0;
    }

private:
    void addMetric(const char *name, INamedMetric *taken) { metricMap.takeValue(name, taken); }
    void addMetric(const char *name, std::function<int64_t()> accessor)
    {
        addMetric(name, new FunctionMetric(std::move(accessor)));
    }
    template <class T> void addMetric(const char *name, const std::atomic<T> &counter)
    {
        addMetric(name, [&counter] { return int64_t(counter.load(relaxed)); });
    }
    void addQueryStats(const char *prefix, QuirnQueryStats &stats);

    /// Changed by start-up and by control commands, of which one runs at a time.
    MapStringToMyClass<INamedMetric> metricMap;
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
    addMetric(name("QueryCount").c_str(), stats.count);
    addMetric(name("QueryFailed").c_str(), stats.failedCount);
    addMetric(name("QueryActive").c_str(), stats.active);
    addMetric(name("QueryMaxTime").c_str(), stats.maxTime);
    addMetric(name("QueryMinTime").c_str(), [&stats] {
        uint32_t shortest = stats.minTime.load(relaxed);
        return shortest == noMinimum ? 0 : int64_t(shortest);
    });
    addMetric(name("QueryAverageTime").c_str(), new UnsignedRatioMetric(stats.count, stats.totalTime));
}

StringBuffer &CQuirnMetricsManager::getMetrics(StringBuffer &xml)
{
    xml.append("<Metrics>\n");
    metricMap.forEach([&xml](const char *name, INamedMetric *metric) {
        xml.append(" <Metric name=\"");
        encodeXML(name, xml); // an operator chose it
        xml.append("\" value=\"").append(metric->getValue()).append("\"/>\n");
    });
    return xml.append("</Metrics>\n");
}

} // namespace

IQuirnMetricsManager *createQuirnMetricsManager() { return new CQuirnMetricsManager; }
