// What the process as a whole does: its readings, the performance monitor, user metrics and the sampling profiler.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/observe/eventrecorder.h"

#include <cstdint>

class ProcessInfo
{
public:
    explicit ProcessInfo(unsigned readings = 0);             // 0xffff = take every reading now, 0 = all zero
    ProcessInfo operator-(const ProcessInfo &earlier) const; // times and switches; memory stays this one's

    uint64_t userNs = 0, systemNs = 0, contextSwitches = 0;
    uint64_t residentBytes = 0, peakResidentBytes = 0;
};

enum PerfMonMode : unsigned
{
    PerfMonProcess = 1,
    PerfMonExtended = 8,
    PerfMonStandard = 9
};

/// More figures for the monitor's line.
class IPerfMonHook : public IInterface
{
public:
    virtual StringBuffer &appendFigures(StringBuffer &out) = 0; // " name=value" each
};

/// Logs a line of figures every interval (at least a second). Running already: the new settings take over. Links the
/// hook, which may be null.
void startPerformanceMonitor(unsigned intervalMs, PerfMonMode mode, IPerfMonHook *hook);
void stopPerformanceMonitor(); // joins its thread; also when never started

/// Counts the log messages whose text a pattern finds.
class IUserMetric : public IInterface
{
public:
    virtual int64_t getValue() const = 0;
    virtual void reset() = 0;
};
[[nodiscard]] IUserMetric *createUserMetric(const char *name,
                                            const char *regex); // new reference; a bad pattern throws 3003

/// A sampling profiler over the processor time of all threads. One runs at a time: a second start logs that and gives
/// an empty result.
class PerfTracer
{
public:
    PerfTracer();
    ~PerfTracer(); // stops
    PerfTracer(const PerfTracer &) = delete;
    PerfTracer &operator=(const PerfTracer &) = delete;

    void setInterval(double seconds); // of processor time; held to 0.001..10, 0.2 at first
    void start();
    void stop();
    bool isRunning() const;
    const StringBuffer &queryResult() const;   // folded stacks: "outer;inner COUNT\n"
    void writeFlameGraph(const char *svgFile); // throws when it cannot

private:
    double interval = 0.2;
    bool running = false;
    StringBuffer result;
};
