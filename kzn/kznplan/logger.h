#pragma once

#include "platform/core/containers.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/span.h"
#include "platform/observe/statistics.h"
#include "platform/threads/lock.h"

#include <atomic>

class MemoryBuffer;
struct IXmlStreamFlusher;
struct IXmlWriter;

/// A log line that is kept for the reply. Agents send theirs to the server in the form that `serialize` writes.
class LogItem : public CInterface
{
public:
    LogItem(TracingCategory category, const char *prefix, unsigned time, unsigned channel, const char *text)
        : category(category), prefix(prefix), text(text), time(time), channel(channel)
    {
    }
    explicit LogItem(MemoryBuffer &in);
    void serialize(MemoryBuffer &out) const;
    void writeXML(IXmlWriter &writer) const;
    void outputXML(IXmlStreamFlusher &out) const;
    static const char *getCategoryString(TracingCategory category);

    TracingCategory category;
    StringAttr prefix, text; // may be null
    unsigned time;           // ms since its logger started
    unsigned channel;
};

/// The logger of one request, packet or load. It writes lines with its prefix, collects statistics, and has the span to
/// which the work belongs. All threads of the work use it in parallel. It may be a member or a local variable of its
/// owner.
class ContextLogger : public CInterfaceOf<IQuirnContextLogger>
{
public:
    ContextLogger();
    ~ContextLogger() override;

    void setIntercept(bool on) { intercept = on; }
    void setBlind(bool on) { blind = on; }
    void setTraceLevel(unsigned level) { ctxTraceLevel = level; }
    void reset();

    // These write or return the lines that were kept.
    void outputXML(IXmlStreamFlusher &out) const;
    void writeXML(IXmlWriter &writer) const;
    /// Reports the outcome of a client's request. `memused` is in MiB.
    void exportStatsToSpan(bool failed, uint64_t elapsedNs, unsigned memused, unsigned agentsDuplicates,
                           unsigned agentsResends) const;

    void noteStatistic(StatisticKind kind, uint64_t value) const override; // throws 1462 once the work is aborted
    void setStatistic(StatisticKind kind, uint64_t value) const override;
    void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const override;
    void addRun(unsigned activityId, const ActivityFigures &run,
                const CRuntimeStatisticCollection &others) const override;
    unsigned queryTraceLevel() const override { return ctxTraceLevel; }
    const char *queryGlobalId() const override;
    const char *queryLocalId() const override;
    const char *queryCallerId() const override;
    const CRuntimeStatisticCollection &queryStats() const override { return stats; }
    ISpan *queryActiveSpan() const override { return activeSpan.get(); }
    void setActiveSpan(ISpan *span) const override;
    NameValueSet *getSpanContext() const override;
    NameValueSet *getClientHeaders() const override;
    void setSpanAttribute(const char *name, const char *value) const override;
    void setSpanAttribute(const char *name, uint64_t value) const override;
    void recordStatistics(IStatisticGatherer &gatherer) const override { stats.recordStatistics(gatherer); }
    bool isIntercepted() const override { return intercept; }
    void CTXLOGva(const LogMsgCategory &cat, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0);
    void CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code, const char *prefix,
                 const char *text) const override;
    void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                    va_list args) const override LOG_FORMAT(6, 0);
    void CTXLOGl(LogItem *taken) const override;
    bool isBlind() const override { return blind; }
    StringBuffer &getStats(StringBuffer &out) const override;

protected:
    mutable BriefMutex crit;
    mutable BriefMutex statsLock; // guards changes of the statistics and of the slowest activities
    uint64_t start;               // cycles
    unsigned ctxTraceLevel;
    mutable CRuntimeStatisticCollection stats;
    unsigned channel = 0;
    bool intercept = false;
    bool blind = false;
    std::atomic<bool> aborted{false};
    mutable IArrayOf<LogItem> log GUARDED_BY(crit);

private:
    static constexpr unsigned MaxSlowActivities = 5;
    struct SlowActivity
    {
        unsigned id = 0; // 0: this entry and all after it are free
        stat_type cycles = 0;
    };
    void keep(TracingCategory category, const char *prefix, const char *text) const;
    void noteIfSlow(unsigned activityId, stat_type cycles) const;
    void noteSlowActivity(unsigned id, stat_type cycles) const;
    template <class F> void forEachSlowActivity(F visit) const;

    mutable SlowActivity slowest[MaxSlowActivities]; // in descending order
    mutable uint64_t firstRow = 0;                   // the first row of its activities, in cycles; 0: there is none yet
    mutable Linked<ISpan> activeSpan;                // never null
};

/// A logger whose prefix is a text.
class StringContextLogger : public ContextLogger
{
public:
    explicit StringContextLogger(const char *id = "") : id(id) {}
    void set(const char *newId)
    {
        reset();
        id.set(newId);
    }
    StringBuffer &getLogPrefix(StringBuffer &out) const override { return out.append(id.get()); }
    bool collectingDetailedStatistics() const override { return false; }

private:
    StringAttr id;
};
