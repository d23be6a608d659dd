/*
 * Turns printf-style log calls and exceptions into messages for the process log. The variadic
 * functions meet in logMessageV, which hands format and arguments to the thread's logging context
 * if there is one, and otherwise formats them here for LogWriter. Exceptions are described as
 * finished text first and then take the same path, while logLine goes past the context. A static
 * object at the end links the libraries below to this log and ends the queue at exit.
 */
#include "platform/observe/log.h"
#include "platform/observe/logline.h"

#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/observe/logwriter.h"
#include "platform/threads/signals.h"

#include <cerrno>
#include <cstring>
#include <pthread.h>
#include <unistd.h>

using observe::LogWriter;

static constinit thread_local int threadId = 0;

// Asks the system once per thread, and again in a forked child, where the handler set up by
// LogLife puts the stored id back to 0.
static int currentThreadId()
{
    if (!threadId)
        threadId = gettid();
    return threadId;
}

static void write(LogMsgCategory category, LogMsgCode code, std::string_view text)
{
    LogWriter::query().log(category, code, currentThreadId(), text);
}

static void writeFormatted(LogMsgCategory category, LogMsgCode code, const char *format, va_list args)
{
    // This return comes before va_copy, so no va_end is due here.
    if (strcmp(format, "%s") == 0) { // the line is a finished text
        const char *text = va_arg(args, const char *);
        return write(category, code, text ? text : "(null)");
    }
    char local[512];
    va_list again;
    // The first vsnprintf uses up `args`, so a second pass needs its own copy.
    va_copy(again, args);
    const int length = vsnprintf(local, sizeof(local), format, args);
    // The arguments could not be formatted. The bare format still shows which call it was.
    if (length < 0) {
        write(category, code, format);
    } else if (size_t(length) < sizeof(local)) {
        write(category, code, {local, size_t(length)});
    } else {
        // `length` does not count the final null. A text of 511 characters still fits in `local`,
        // but one of 512 comes here and gets a string of 512. The size of 513 passed below lets
        // the null fall on the string's own terminator.
        std::string text(size_t(length), 0);
        vsnprintf(text.data(), text.size() + 1, format, again);
        write(category, code, text);
    }
    va_end(again);
}

void logLine(LogMsgCategory category, const char *prefix, const char *text)
{
    if (!isLogWanted())
        return;
    // Writing makes system calls that can change errno, and the caller may want to read it after
    // logging.
    int savedError = errno;
    try {
        const size_t prefixLength = strlen(prefix), textLength = strlen(text);
        std::string line;
        // The 3 extra characters are "[" and "] ", so the line needs a single allocation.
        line.reserve(prefixLength + textLength + 3);
        line.append("[").append(prefix, prefixLength).append("] ").append(text, textLength);
        write(category, 0, line);
    } catch (const std::bad_alloc &) {
        LogWriter::query().noteLost();
    }
    errno = savedError;
}

// The call uses up `args`; the caller still has to end it with va_end.
void logMessageV(LogMsgCategory category, LogMsgCode code, const char *format, va_list args)
{
    const IContextLogger *context = queryThreadLogContext();
    // A context gets the message even if the process log wants none, and decides for itself.
    // Without one, this check saves the formatting.
    if (!context && !isLogWanted())
        return;
    int savedError = errno;
    try {
        if (context)
            context->CTXLOGva(category, code, format, args);
        else
            writeFormatted(category, code, format, args);
    } catch (...) { // there may be no memory, but a log call never fails its caller
        // The message is gone, but it is counted, and LogWriter passes the count to its outputs
        // with the next batch.
        dropCaught();
        LogWriter::query().noteLost();
    }
    errno = savedError;
}

// The body of a function that logs a format with `category` and `code`.
#define LOG_VARIABLE(category, code, format)                                                                           \
    va_list args;                                                                                                      \
    va_start(args, format);                                                                                            \
    logMessageV(category, code, format, args);                                                                         \
    va_end(args)

void DBGLOG(const char *format, ...) { LOG_VARIABLE(MCdebug, 0, format); }
void logMessage(LogMsgCategory category, LogMsgCode code, const char *format, ...)
{
    LOG_VARIABLE(category, code, format);
}
void logOperatorError(const char *format, ...) { LOG_VARIABLE(MCoperatorError, 0, format); }
// Where the prefix is shown, code 12 gives "ERROR 12: ", and code 0 gives just "ERROR: ".
void logOperatorError(LogMsgCode code, const char *format, ...) { LOG_VARIABLE(MCoperatorError, code, format); }
void logOperatorWarning(const char *format, ...) { LOG_VARIABLE(MCoperatorWarning, 0, format); }
void logOperatorWarning(LogMsgCode code, const char *format, ...) { LOG_VARIABLE(MCoperatorWarning, code, format); }
void logUserError(const char *format, ...) { LOG_VARIABLE(MCuserError, 0, format); }
void logUserWarning(const char *format, ...) { LOG_VARIABLE(MCuserWarning, 0, format); }
void logUserWarning(LogMsgCode code, const char *format, ...) { LOG_VARIABLE(MCuserWarning, code, format); }
void logInternalError(const char *format, ...) { LOG_VARIABLE(MCinternalError, 0, format); }

static LogMsgCategory errorCategory(const IException *e)
{
    return mapToLogMsgCategory(SeverityError, e ? e->errorAudience() : MSGAUD_programmer);
}

// Without an exception, the line consists of the formatted text alone.
static void logExceptionV(LogMsgCategory category, const IException *e, const char *format, va_list args)
{
    StringBuffer text;
    text.appendFormatV(format, args);
    if (e) {
        text.append(": ");
        describeError(e, text);
    }
    // The text goes in as an argument, because a percent sign in an error message must not be read
    // as a conversion.
    logMessage(category, 0, "%s", text.text());
}

void logException(const IException *e)
{
    StringBuffer text;
    if (e)
        describeError(e, text);
    else
        text.append("Unknown exception");
    logMessage(errorCategory(e), 0, "%s", text.text());
}

void logException(const IException *e, const char *format, ...)
{
    va_list args;
    va_start(args, format);
    logExceptionV(errorCategory(e), e, format, args);
    va_end(args);
}

// Here the caller's category replaces the one derived from the exception's audience.
void logException(LogMsgCategory category, const IException *e, const char *format, ...)
{
    va_list args;
    va_start(args, format);
    logExceptionV(category, e, format, args);
    va_end(args);
}

LogMsgCategory mapToLogMsgCategory(unsigned severity, unsigned audience)
{
    // Indexed by ErrorSeverity, so the order has to follow its values: 1 gives LogWarning, 2 gives
    // LogError.
    static constexpr LogMsgClass classes[] = {LogProgress, LogWarning, LogError, LogDebug};
    bool known = audience == MSGAUD_none || audience == MSGAUD_operator || audience == MSGAUD_user;
    // The comparison keeps the index inside the table. A severity of 7, for example, becomes
    // LogError.
    return {known ? MessageAudience(audience) : MSGAUD_programmer,
            severity <= SeverityIgnore ? classes[severity] : LogError};
}

// The functions from here to UseSysLogForOperatorMessages forward to the one LogWriter. It is
// created at first use and not destroyed, so they also work in static constructors and
// destructors.
void setStdErrLogFields(unsigned mask) { LogWriter::query().setStdErrFields(mask); }
void removeLog() { LogWriter::query().closeStdErr(); }
bool isLoggingToStdErr() { return LogWriter::query().isStdErrOpen(); }
StringBuffer &openComponentLog(const char *component, const char *where, StringBuffer &directory)
{
    // The writer appends to `directory` as its last step, so a failed open leaves it unchanged.
    LogWriter::query().openFile(component, where, directory);
    return directory;
}
void setLogQueue(unsigned length, unsigned drop) { LogWriter::query().setQueue(length, drop); }
void flushLog() { LogWriter::query().flush(); }
void UseSysLogForOperatorMessages(bool on) { LogWriter::query().setSysLog(on); }

static void logBaseMessage(BaseMessageKind kind, const char *text)
{
    // Kinds other than error and warning become debug lines.
    LogMsgCategory category = kind == baseError ? MCinternalError : kind == baseWarning ? MCinternalWarning : MCdebug;
    logMessage(category, 0, "%s", text);
}

// Receives the messages of the libraries below. At the end it writes the waiting messages, and later ones are written
// immediately.
static struct LogLife
{
    LogLife()
    {
        setBaseMessageSink(logBaseMessage);
        // flushLog only tries the queue's lock and gives up after 2000 ms, so it ends even if a
        // stopped thread holds that lock.
        setFaultEnd(flushLog);
        pthread_atfork(nullptr, nullptr, [] { threadId = 0; }); // the first thread of a daemon has a different id
    }
    // Length 0 lets the queue's thread write what is waiting, and joins it before the destructor
    // returns.
    ~LogLife() { setLogQueue(0, 0); }
} logLife;
