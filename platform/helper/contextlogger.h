#pragma once

#include "platform/observe/log.h"

/// What a logged item of a request is. Also the first byte of each record that an agent sends back.
enum TracingCategory
{
    LOG_TRACING = 0,
    LOG_ERROR = 1,
    LOG_STATVALUES = 2,
    LOG_CHILDSTATS = 3,
    LOG_CHILDCOUNT = 4
};

class LogItem; // a line kept for the reply; the engine's

/// What a request, and each part of it, logs through. Called from all threads of the request at once.
class IQuirnContextLogger : public IContextLogger
{
public:
    virtual StringBuffer &getLogPrefix(StringBuffer &out) const = 0; // appends
    virtual bool isIntercepted() const = 0;                          // lines are kept for the reply
    virtual void CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code, const char *prefix,
                         const char *text) const = 0;
    /// Exception, file and format may be null.
    virtual void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                            va_list args) const LOG_FORMAT(6, 0) = 0;
    virtual void CTXLOGl(LogItem *taken) const = 0;
    virtual bool isBlind() const = 0; // nothing of the request's content may be logged
    virtual void gatherStats(CRuntimeStatisticCollection &merged) const = 0;
    virtual StringBuffer &getStats(StringBuffer &out) const = 0;
    virtual bool collectingDetailedStatistics() const = 0;

    void CTXLOGae(IException *e, const char *file, unsigned line, const char *prefix, const char *format, ...) const
        LOG_FORMAT(6, 7);
    void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0);
    void logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                va_list args) const override LOG_FORMAT(5, 0);
};
