// The process log and the logging contexts of requests.
//
// The log works from the first static constructor to the last destructor. Any thread may call it, whatever locks it
// holds. Formats are texts in the source code. Pass text from outside only as an argument.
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

using LogMsgCode = int; // 0: no code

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
    SeverityIgnore = 3 // not logged at all
};

/// Treats an unknown severity as an error, and an unknown audience as the programmer.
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

/// Logs "TEXT: CODE: MESSAGE" as an error for the exception's audience. The exception is borrowed and may be null.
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
void setStdErrLogFields(unsigned mask); // the default is time, milliTime, thread and prefix
void removeLog();                       // stops the log on standard error; may be called again
bool isLoggingToStdErr();

/// Opens the log file of a component, and appends its directory with a separator to `directory`. If `where` is empty,
/// there is a file for each day, "COMPONENT.YYYY-MM-DD.log", in the system's log directory, or in the working directory
/// if that fails. If `where` is a directory or ends with "/", the daily files are there. Otherwise `where` is the name
/// of a single file. Throws if the file cannot be opened.
StringBuffer &openComponentLog(const char *component, const char *where, StringBuffer &directory);

/// Lets a separate thread write the log. If more than `length` messages are waiting, threads that log help to write
/// them. Only if writing is stuck, the oldest `drop` messages are dropped, but no errors. If `length` is 0, each thread
/// writes its messages immediately.
void setLogQueue(unsigned length, unsigned drop);
void flushLog(); // waits at most 2000 ms until the queue is written
void UseSysLogForOperatorMessages(bool on);

namespace observe {
extern std::atomic<bool> logWanted;
}
/// Returns false if nothing would receive a message. Logging contexts ask this before they format a line that only the
/// log would get.
inline bool isLogWanted() { return observe::logWanted.load(std::memory_order_relaxed); }

/// A unit of work logs through this interface. If a thread has a context, all log functions above call its CTXLOGva.
class IContextLogger : public IInterface
{
public:
    virtual void CTXLOG(const char *format, ...) const LOG_FORMAT(2, 3);
    virtual void mCTXLOG(const char *format, ...) const LOG_FORMAT(2, 3); // meant for texts with several lines
    virtual void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const
        LOG_FORMAT(4, 0) = 0;
    /// The exception, the file and the format may be null.
    virtual void logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                        va_list args) const LOG_FORMAT(5, 0) = 0;
    virtual void noteStatistic(StatisticKind kind, uint64_t value) const = 0; // adds to the statistic
    virtual void setStatistic(StatisticKind kind, uint64_t value) const = 0;  // replaces the statistic
    virtual void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const = 0;
    /// Merges the figures of an activity's run, and its other statistics.
    virtual void addRun(unsigned activityId, const ActivityFigures &run,
                        const CRuntimeStatisticCollection &others) const;
    virtual unsigned queryTraceLevel() const = 0;
    virtual const char *queryGlobalId() const = 0; // this and the next two return null if there is no such id
    virtual const char *queryLocalId() const = 0;
    virtual const char *queryCallerId() const = 0;
    virtual const CRuntimeStatisticCollection &queryStats() const = 0;
    virtual ISpan *queryActiveSpan() const = 0;                       // returns a borrowed span
    virtual void setActiveSpan(ISpan *span) const = 0;                // links the span
    [[nodiscard]] virtual NameValueSet *getSpanContext() const = 0;   // new reference; null if there is none
    [[nodiscard]] virtual NameValueSet *getClientHeaders() const = 0; // new reference; null if there is none
    virtual void setSpanAttribute(const char *name, const char *value) const = 0;
    virtual void setSpanAttribute(const char *name, uint64_t value) const = 0;
    virtual void recordStatistics(IStatisticGatherer &gatherer) const = 0;

    void logOperatorException(IException *e, const char *file, unsigned line, const char *format, ...) const
        LOG_FORMAT(5, 6);
};

/// Sets the logging context of the calling thread until the end of the block. Null means no context. Create it only as
/// a local variable. When the CTXLOGva of a context writes to the log, it needs a scope with null around that call.
/// Otherwise it would call itself.
class LogContextScope
{
public:
    explicit LogContextScope(const IContextLogger *context); // borrows the context
    ~LogContextScope();
    LogContextScope(const LogContextScope &) = delete;
    LogContextScope &operator=(const LogContextScope &) = delete;

private:
    friend const IContextLogger *queryThreadLogContext();
    friend void updateTraceFlags(TraceFlags flags, bool wholeProcess);

    const IContextLogger *context;
    LogContextScope *previous;
    uint64_t traceFlags; // the value of observe::requestTraceFlags while this is the innermost scope
};

const IContextLogger *queryThreadLogContext(); // borrowed; null if there is none
