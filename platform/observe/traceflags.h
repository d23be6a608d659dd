// What is traced: a detail level and one bit a feature, for the process and, in its place, for a single request.
#pragma once

#include "platform/core/text.h"

#include <atomic>
#include <cstdint>
#include <vector>

extern std::atomic<unsigned> traceLevel; // process-wide, 0 to 100

using TraceFlags = uint32_t; // the two low bits hold the detail level, the rest are features
constexpr TraceFlags traceNone = 0;
constexpr TraceFlags traceStandard = 1;
constexpr TraceFlags traceDetailed = 2;
constexpr TraceFlags traceMax = 3;
constexpr TraceFlags traceHttp = 0x4;
constexpr TraceFlags traceSockets = 0x8;
constexpr TraceFlags traceFilters = 0x80;
constexpr TraceFlags traceQuirnLock = 0x20000;
constexpr TraceFlags traceQueryHashes = 0x40000;
constexpr TraceFlags traceSubscriptions = 0x80000;
constexpr TraceFlags traceQuirnFiles = 0x100000;
constexpr TraceFlags traceQuirnActiveQueries = 0x200000;
constexpr TraceFlags traceQuirnPackets = 0x400000;
constexpr TraceFlags traceIBYTI = 0x800000;
constexpr TraceFlags traceQuirnPings = 0x1000000;
constexpr TraceFlags traceLimitExceeded = 0x2000000;
constexpr TraceFlags traceQuirnPrewarm = 0x4000000;
constexpr TraceFlags traceMissingOptFiles = 0x8000000;
constexpr TraceFlags traceAffinity = 0x10000000;
constexpr TraceFlags traceSmartStepping = 0x20000000;
constexpr TraceFlags traceAborts = 0x40000000;
constexpr TraceFlags traceAcknowledge = 0x80000000;

struct TraceOption
{
    const char *name;
    TraceFlags value;
};
using TraceOptions = std::vector<TraceOption>;

namespace observe {
constexpr uint64_t requestFlagsSet = uint64_t(1) << 32;
extern std::atomic<TraceFlags> processTraceFlags;
extern constinit thread_local uint64_t requestTraceFlags; // the flags with requestFlagsSet, or 0 when there are none
} // namespace observe

/// The calling thread's request flags when it has some, else the process's.
inline TraceFlags queryTraceFlags()
{
    uint64_t request = observe::requestTraceFlags;
    return request ? TraceFlags(request) : observe::processTraceFlags.load(std::memory_order_relaxed);
}

/// True when the feature is traced and the detail level is at least `level`.
inline bool doTrace(TraceFlags feature, TraceFlags level = traceStandard)
{
    TraceFlags flags = queryTraceFlags();
    TraceFlags bits = feature & ~traceMax;
    TraceFlags wanted = (feature & traceMax) > level ? feature & traceMax : level;
    return (flags & bits) == bits && (flags & traceMax) >= wanted;
}

/// With `wholeProcess` false the flags hold for the running request alone: they belong to the thread's innermost
/// LogContextScope, go to the threads that inherit its context, and end with it. Without a scope nothing happens.
void updateTraceFlags(TraceFlags flags, bool wholeProcess = true);

/// The flags that a property tree sets, one attribute an option. The constraint keeps workunits out, which have a form
/// of their own.
template <class Tree>
requires requires(const Tree &t) { t.exists(""); }
TraceFlags loadTraceFlags(const Tree *tree, const TraceOptions &options, TraceFlags start)
{
    for (const TraceOption &option : options) {
        StringBuffer path("@");
        path.append(option.name);
        if (!tree->exists(path.text()))
            continue;
        bool on = tree->readBool(path.text());
        if (option.value > traceMax)
            start = on ? start | option.value : start & ~option.value;
        else if (on)
            start = (start & ~traceMax) | option.value;
    }
    return start;
}
