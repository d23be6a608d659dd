#pragma once

#include "platform/observe/log.h"

/// The kind of an item that a request logs. It is also the first byte of each record that an agent sends back.
enum TracingCategory
{
    LOG_TRACING = 0,
    LOG_ERROR = 1,
    LOG_STATVALUES = 2,
    LOG_CHILDSTATS = 3,
    LOG_CHILDCOUNT = 4
};

class LogItem; // a line that is kept for the reply; the engine defines it

/// A request, and each part of it, logs through this interface. All threads of the request may call it at the same
/// time.
class IQuirnContextLogger : public IContextLogger
{
public:
    virtual StringBuffer &getLogPrefix(StringBuffer &out) const = 0; // appends the prefix
    virtual bool isIntercepted() const = 0;                          // returns whether lines are kept for the reply
    virtual void CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code, const char *prefix,
                         const char *text) const = 0;
    /// The exception, the file and the format may be null.
    virtual void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                            va_list args) const LOG_FORMAT(6, 0) = 0;
    virtual void CTXLOGl(LogItem *taken) const = 0;
    virtual bool isBlind() const = 0; // returns whether the log must not contain anything of the request's content
    virtual StringBuffer &getStats(StringBuffer &out) const = 0;
    virtual bool collectingDetailedStatistics() const = 0;

    void CTXLOGae(IException *e, const char *file, unsigned line, const char *prefix, const char *format, ...) const
        LOG_FORMAT(6, 7);
    void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0);
    void logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                va_list args) const override LOG_FORMAT(5, 0);
};

/// A logger that passes its calls on to another logger. `Base` may have further functions. A derived class overrides
/// the calls that it handles itself.
template <class Base> class LogsThrough : public Base
{
public:
    void noteStatistic(StatisticKind kind, uint64_t value) const override { target().noteStatistic(kind, value); }
    void setStatistic(StatisticKind kind, uint64_t value) const override { target().setStatistic(kind, value); }
    void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const override
    {
        target().mergeStats(activityId, from);
    }
    unsigned queryTraceLevel() const override { return target().queryTraceLevel(); }
    const char *queryGlobalId() const override { return target().queryGlobalId(); }
    const char *queryLocalId() const override { return target().queryLocalId(); }
    const char *queryCallerId() const override { return target().queryCallerId(); }
    const CRuntimeStatisticCollection &queryStats() const override { return target().queryStats(); }
    ISpan *queryActiveSpan() const override { return target().queryActiveSpan(); }
    void setActiveSpan(ISpan *span) const override { target().setActiveSpan(span); }
    NameValueSet *getSpanContext() const override { return target().getSpanContext(); }
    NameValueSet *getClientHeaders() const override { return target().getClientHeaders(); }
    void setSpanAttribute(const char *name, const char *value) const override
    {
        target().setSpanAttribute(name, value);
    }
    void setSpanAttribute(const char *name, uint64_t value) const override { target().setSpanAttribute(name, value); }
    void recordStatistics(IStatisticGatherer &gatherer) const override { target().recordStatistics(gatherer); }
    StringBuffer &getLogPrefix(StringBuffer &out) const override { return target().getLogPrefix(out); }
    bool isIntercepted() const override { return target().isIntercepted(); }
    void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0)
    {
        target().CTXLOGva(category, code, format, args);
    }
    void CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code, const char *prefix,
                 const char *text) const override
    {
        target().CTXLOGa(category, cat, code, prefix, text);
    }
    void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                    va_list args) const override LOG_FORMAT(6, 0)
    {
        target().CTXLOGaeva(e, file, line, prefix, format, args);
    }
    void CTXLOGl(LogItem *taken) const override { target().CTXLOGl(taken); }
    bool isBlind() const override { return target().isBlind(); }
    StringBuffer &getStats(StringBuffer &out) const override { return target().getStats(out); }
    bool collectingDetailedStatistics() const override { return target().collectingDetailedStatistics(); }

protected:
    virtual const IQuirnContextLogger &target() const = 0;
};
