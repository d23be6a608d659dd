// Figures about the process as a whole, the performance monitor, user metrics and the sampling profiler.
#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/observe/eventrecorder.h"

#include <cstdint>

class ProcessInfo
{
public:
    explicit ProcessInfo(unsigned readings = 0);             // 0xffff takes all readings now; 0 sets all values to 0
    ProcessInfo operator-(const ProcessInfo &earlier) const; // subtracts times and context switches, but not memory

    uint64_t userNs = 0, systemNs = 0, contextSwitches = 0;
    uint64_t residentBytes = 0, peakResidentBytes = 0;
};

enum PerfMonMode : unsigned
{
    PerfMonProcess = 1,
    PerfMonExtended = 8,
    PerfMonStandard = 9
};

/// Adds further figures to the monitor's line.
class IPerfMonHook : public IInterface
{
public:
    virtual StringBuffer &appendFigures(StringBuffer &out) = 0; // appends " name=value" for each figure
};

/// Logs a line of figures at each interval, which is at least a second. If the monitor is running, it uses the new
/// settings from now on. Links the hook, which may be null.
void startPerformanceMonitor(unsigned intervalMs, PerfMonMode mode, IPerfMonHook *hook);
void stopPerformanceMonitor(); // joins the monitor's thread; may be called if the monitor was never started

/// Counts the log messages that match a pattern.
class IUserMetric : public IInterface
{
public:
    virtual int64_t getValue() const = 0;
    virtual void reset() = 0;
};
/// Returns a new reference. Throws error 3003 if the pattern is not valid.
[[nodiscard]] IUserMetric *createUserMetric(const char *name, const char *regex);

/// A sampling profiler for the processor time of all threads. Only one can run at a time. A second one logs this when
/// it is started, and has an empty result.
class PerfTracer
{
public:
    PerfTracer();
    ~PerfTracer(); // stops the profiler
    PerfTracer(const PerfTracer &) = delete;
    PerfTracer &operator=(const PerfTracer &) = delete;

    void setInterval(double seconds); // in seconds of processor time, from 0.001 to 10; the default is 0.2
    void start();
    void stop();
    bool isRunning() const;
    const StringBuffer &queryResult() const;   // returns folded stacks: "outer;inner COUNT\n"
    void writeFlameGraph(const char *svgFile); // throws if the file cannot be written

private:
    double interval = 0.2;
    bool running = false;
    StringBuffer result;
};
