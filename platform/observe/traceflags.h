// Tells what is traced: a detail level, and one bit for each feature. There are flags for the process, and a request
// can have its own flags instead.
#pragma once

#include "platform/core/text.h"

#include <atomic>
#include <cstdint>
#include <vector>

extern std::atomic<unsigned> traceLevel; // process-wide, 0 to 100

using TraceFlags = uint32_t; // the two lowest bits are the detail level, all others are features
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
/// The flags combined with requestFlagsSet; 0: the request has no flags of its own.
extern constinit thread_local uint64_t requestTraceFlags;
} // namespace observe

/// Returns the flags of the request that the calling thread works for, or those of the process if the request has none.
inline TraceFlags queryTraceFlags()
{
    uint64_t request = observe::requestTraceFlags;
    return request ? TraceFlags(request) : observe::processTraceFlags.load(std::memory_order_relaxed);
}

/// Returns true if the feature is traced and the detail level is at least `level`.
inline bool doTrace(TraceFlags feature, TraceFlags level = traceStandard)
{
    TraceFlags flags = queryTraceFlags();
    TraceFlags bits = feature & ~traceMax;
    TraceFlags wanted = (feature & traceMax) > level ? feature & traceMax : level;
    return (flags & bits) == bits && (flags & traceMax) >= wanted;
}

/// Sets the flags of the process. If `wholeProcess` is false, it sets only those of the running request: they belong to
/// the innermost LogContextScope of the thread, apply also to threads that inherit its context, and end with the scope.
/// Without a scope it does nothing.
void updateTraceFlags(TraceFlags flags, bool wholeProcess = true);

/// Returns the flags that a property tree sets, where each option is an attribute. The constraint excludes workunits,
/// which store options in a different form.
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
