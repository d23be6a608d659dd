// The process log and the logging contexts of requests.
//
// The log works from the first static constructor to the last destructor and may be called from any thread, under any
// lock of the caller. Formats are compile-time texts; text from outside is always an argument.
#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/observe/traceflags.h"

#include <cstdarg>
#include <cstdint>

struct ActivityFigures;
class CRuntimeStatisticCollection;
class ISpan;
class IStatisticGatherer;
class NameValueSet;
enum StatisticKind : uint16_t;

enum LogMsgClass
{
    LogDebug,
    LogProgress,
    LogWarning,
    LogError
};

struct LogMsgCategory
{
    MessageAudience audience;
    LogMsgClass msgClass;
};

using LogMsgCode = int; // 0 = none

constexpr LogMsgCategory MCdebug{MSGAUD_programmer, LogDebug};
constexpr LogMsgCategory MCoperatorProgress{MSGAUD_operator, LogProgress};
constexpr LogMsgCategory MCoperatorWarning{MSGAUD_operator, LogWarning};
constexpr LogMsgCategory MCoperatorError{MSGAUD_operator, LogError};
constexpr LogMsgCategory MCuserProgress{MSGAUD_user, LogProgress};
constexpr LogMsgCategory MCuserWarning{MSGAUD_user, LogWarning};
constexpr LogMsgCategory MCuserError{MSGAUD_user, LogError};
constexpr LogMsgCategory MCinternalWarning{MSGAUD_programmer, LogWarning};
constexpr LogMsgCategory MCinternalError{MSGAUD_programmer, LogError};

enum ErrorSeverity : unsigned
{
    SeverityInformation = 0,
    SeverityWarning = 1,
    SeverityError = 2,
    SeverityIgnore = 3 // not reported at all
};

/// An unknown severity counts as an error, an unknown audience as the programmer.
LogMsgCategory mapToLogMsgCategory(unsigned severity, unsigned audience);

#define LOG_FORMAT(text, arguments) __attribute__((format(printf, text, arguments)))

void DBGLOG(const char *format, ...) LOG_FORMAT(1, 2);
void logMessage(LogMsgCategory category, LogMsgCode code, const char *format, ...) LOG_FORMAT(3, 4);
void logMessageV(LogMsgCategory category, LogMsgCode code, const char *format, va_list args) LOG_FORMAT(3, 0);
void logOperatorError(const char *format, ...) LOG_FORMAT(1, 2);
void logOperatorError(LogMsgCode code, const char *format, ...) LOG_FORMAT(2, 3);
void logOperatorWarning(const char *format, ...) LOG_FORMAT(1, 2);
void logOperatorWarning(LogMsgCode code, const char *format, ...) LOG_FORMAT(2, 3);
void logUserError(const char *format, ...) LOG_FORMAT(1, 2);
void logUserWarning(const char *format, ...) LOG_FORMAT(1, 2);
void logUserWarning(LogMsgCode code, const char *format, ...) LOG_FORMAT(2, 3);
void logInternalError(const char *format, ...) LOG_FORMAT(1, 2);

/// "TEXT: CODE: MESSAGE", as an error for the exception's audience. The exception is borrowed and may be null.
void logException(const IException *e);
void logException(const IException *e, const char *format, ...) LOG_FORMAT(2, 3);
void logException(LogMsgCategory category, const IException *e, const char *format, ...) LOG_FORMAT(3, 4);

enum : unsigned
{
    MSGFIELD_prefix = 1,
    MSGFIELD_time = 2,
    MSGFIELD_milliTime = 4,
    MSGFIELD_thread = 8,
    MSGFIELD_job = 16
};
void setStdErrLogFields(unsigned mask); // at first: time, milliTime, thread and prefix
void removeLog();                       // drops the standard-error log; may be called again
bool isLoggingToStdErr();

/// Begins the log file of a component and appends the directory it is in, with its separator. `where` empty: a file a
/// day, "COMPONENT.YYYY-MM-DD.log", in the system's log directory or else the working directory; a directory, or ending
/// in "/": the same in there; anything else: that one file. Throws when the file cannot be opened.
StringBuffer &openComponentLog(const char *component, const char *where, StringBuffer &directory);

/// Has a thread of its own write the log. When `length` messages wait, the oldest `drop` that are no errors are left
/// out. 0 = each caller writes at once.
void setLogQueue(unsigned length, unsigned drop);
void flushLog(); // waits at most 2000 ms for the queue
void UseSysLogForOperatorMessages(bool on);

namespace observe {
extern std::atomic<bool> logWanted;
}
/// False when a message would go nowhere. Contexts ask before they format a line that only the log would see.
inline bool isLogWanted() { return observe::logWanted.load(std::memory_order_relaxed); }

/// What a unit of work logs through. A thread that has a context sends all of the log calls above to its CTXLOGva.
class IContextLogger : public IInterface
{
public:
    virtual void CTXLOG(const char *format, ...) const LOG_FORMAT(2, 3);
    virtual void mCTXLOG(const char *format, ...) const LOG_FORMAT(2, 3); // meant for texts of several lines
    virtual void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const
        LOG_FORMAT(4, 0) = 0;
    /// Exception, file and format may be null.
    virtual void logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                        va_list args) const LOG_FORMAT(5, 0) = 0;
    virtual void noteStatistic(StatisticKind kind, uint64_t value) const = 0; // adds
    virtual void setStatistic(StatisticKind kind, uint64_t value) const = 0;  // replaces
    virtual void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const = 0;
    /// Merges the figures of an activity's run, and what it has counted besides.
    virtual void addRun(unsigned activityId, const ActivityFigures &run,
                        const CRuntimeStatisticCollection &others) const;
    virtual unsigned queryTraceLevel() const = 0;
    virtual const char *queryGlobalId() const = 0; // the three ids: null when none
    virtual const char *queryLocalId() const = 0;
    virtual const char *queryCallerId() const = 0;
    virtual const CRuntimeStatisticCollection &queryStats() const = 0;
    virtual ISpan *queryActiveSpan() const = 0;                       // borrowed
    virtual void setActiveSpan(ISpan *span) const = 0;                // links
    [[nodiscard]] virtual NameValueSet *getSpanContext() const = 0;   // new reference, null when none
    [[nodiscard]] virtual NameValueSet *getClientHeaders() const = 0; // new reference, null when none
    virtual void setSpanAttribute(const char *name, const char *value) const = 0;
    virtual void setSpanAttribute(const char *name, uint64_t value) const = 0;
    virtual void recordStatistics(IStatisticGatherer &gatherer) const = 0;

    void logOperatorException(IException *e, const char *file, unsigned line, const char *format, ...) const
        LOG_FORMAT(5, 6);
};

/// The calling thread's logging context until the end of the scope; null = none. Lives on the stack of its thread.
/// A context's CTXLOGva writes with a scope of none around it, or it would call itself.
class LogContextScope
{
public:
    explicit LogContextScope(const IContextLogger *context); // borrowed
    ~LogContextScope();
    LogContextScope(const LogContextScope &) = delete;
    LogContextScope &operator=(const LogContextScope &) = delete;

private:
    friend const IContextLogger *queryThreadLogContext();
    friend void updateTraceFlags(TraceFlags flags, bool wholeProcess);

    const IContextLogger *context;
    LogContextScope *previous;
    uint64_t traceFlags; // as observe::requestTraceFlags while this is the innermost scope
};

const IContextLogger *queryThreadLogContext(); // borrowed, null when none
