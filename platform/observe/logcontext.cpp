/*
 * Keeps a list of LogContextScope objects for each thread, linked through the scopes themselves
 * with the innermost first. That scope's context receives the thread's log calls, and its trace
 * flags are the ones in force. A carrier passes both on to threads started from within a scope.
 */
#include "platform/observe/log.h"

#include "platform/core/caught.h"
#include "platform/observe/logwriter.h"
#include "platform/observe/statistics.h"
#include "platform/threads/thread.h"

#include <optional>

constinit std::atomic<unsigned> traceLevel{1};
constinit std::atomic<TraceFlags> observe::processTraceFlags{traceStandard};
constinit thread_local uint64_t observe::requestTraceFlags = 0;
static constinit thread_local LogContextScope *innermost = nullptr;

// Copies the flags in force, so an inner scope keeps the request's flags, even if its context is
// null.
LogContextScope::LogContextScope(const IContextLogger *context)
    : context(context), previous(innermost), traceFlags(observe::requestTraceFlags)
{
    innermost = this;
}

// Scopes may end in a different order while an exception destroys their owners. So this removes the scope from any
// place in the list.
LogContextScope::~LogContextScope()
{
    // `place` is the link that leads to a scope, so the head needs no special case. If A encloses
    // B and A ends first, B's link is set to what A pointed to.
    LogContextScope **place = &innermost;
    while (*place && *place != this)
        place = &(*place)->previous;
    if (*place)
        *place = previous;
    // If an outer scope ended, this leaves the flags as they are, because the innermost scope has
    // not changed.
    observe::requestTraceFlags = innermost ? innermost->traceFlags : 0;
}

// Converts the figures to statistics, so that a derived class only has to provide mergeStats.
void IContextLogger::addRun(unsigned activityId, const ActivityFigures &run,
                            const CRuntimeStatisticCollection &others) const
{
    ActivityTotals totals;
    totals.add(run);
    CRuntimeStatisticCollection all(allStatistics);
    totals.addTo(all);
    all.merge(others);
    mergeStats(activityId, all);
}

const IContextLogger *queryThreadLogContext() { return innermost ? innermost->context : nullptr; }

void updateTraceFlags(TraceFlags flags, bool wholeProcess)
{
    // For a request, the thread's flags and the scope's copy change together, because the
    // destructor restores flags from that copy. Without a scope, a request's change has no effect.
    if (wholeProcess)
        observe::processTraceFlags.store(flags, std::memory_order_relaxed);
    else if (innermost)
        observe::requestTraceFlags = innermost->traceFlags = flags | observe::requestFlagsSet;
}

/// Logs a line. A log call never fails its caller, even if there is no memory.
static void logSafely(const IContextLogger &context, const char *format, va_list args)
{
    try {
        context.CTXLOGva(MCdebug, 0, format, args);
    } catch (...) {
        dropCaught();
        observe::LogWriter::query().noteLost();
    }
}

void IContextLogger::CTXLOG(const char *format, ...) const
{
    va_list args;
    va_start(args, format);
    logSafely(*this, format, args);
    va_end(args);
}

void IContextLogger::mCTXLOG(const char *format, ...) const
{
    va_list args;
    va_start(args, format);
    logSafely(*this, format, args);
    va_end(args);
}

void IContextLogger::logOperatorException(IException *e, const char *file, unsigned line, const char *format, ...) const
{
    va_list args;
    va_start(args, format);
    logOperatorExceptionVA(e, file, line, format, args);
    va_end(args);
}

namespace {
// What a thread inherits from the thread that starts it. The request of the starting thread exists longer.
struct CarriedContext
{
    const IContextLogger *context;
    uint64_t traceFlags;
    std::optional<LogContextScope> contextScope;
};

class ContextCarrier final : public IThreadContextCarrier
{
public:
    void *capture() override
    {
        // Runs in the starting thread, so the scope stays empty for now: it has to join the list
        // of the new thread.
        return innermost ? new CarriedContext{queryThreadLogContext(), observe::requestTraceFlags, {}} : nullptr;
    }
    void enter(void *captured) noexcept override
    {
        // `captured` must not be null here, although capture returns null outside of a scope.
        CarriedContext &carried = *static_cast<CarriedContext *>(captured);
        carried.contextScope.emplace(carried.context);
        // Comes after the scope is created, because updateTraceFlags writes to the innermost one.
        if (carried.traceFlags)
            updateTraceFlags(TraceFlags(carried.traceFlags), false);
    }
    // Also ends the scope, so it has to run in the thread that ran enter.
    void leave(void *captured) override { delete static_cast<CarriedContext *>(captured); }
};

constinit ContextCarrier carrier;
const struct CarrierInstaller
{
    CarrierInstaller() { setThreadContextCarrier(&carrier); }
} installer;
} // namespace
