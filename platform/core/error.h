#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

#include <cstdarg>

class StringBuffer;

enum MessageAudience
{
    MSGAUD_none = 0,
    MSGAUD_operator = 1,
    MSGAUD_user = 2,
    MSGAUD_programmer = 32
};

/// Thrown by pointer and released by the catcher. Its content never changes, so it may be kept, linked and thrown again
/// on another thread.
class IException : public IInterface
{
public:
    virtual int errorCode() const = 0;
    /// Appends the text and returns `out`.
    virtual StringBuffer &errorMessage(StringBuffer &out) const = 0;
    virtual MessageAudience errorAudience() const = 0;
};

/// Raised by the query itself; found by dynamic_cast and never wrapped.
class IUserException : public IException
{
};

/// Code 1412.
class IOutOfMemoryException : public IException
{
};

/// Made from a hardware fault; reported as 1413.
class IFatalSignalException : public IException
{
};

/// Who wants to hear of failures elsewhere. Not counted.
class IExceptionHandler
{
public:
    /// Borrows `e`: whoever keeps it links it. Null is an interruption without a reason. True when it was handled.
    virtual bool fireException(IException *e) = 0;

protected:
    ~IExceptionHandler() = default;
};

/// Codes of the platform's base libraries.
enum CoreError : int
{
    errorOutOfMemory = 1412,
    errorInternal = 1413,
    errorUnimplemented = 1417,
    errorBadData = 3001,   // short or damaged data
    errorBadText = 3002,   // text that is no number, size or date
    errorBadPattern = 3003 // an expression that does not compile
};

// `text` is taken as it is: texts of clients, files and other nodes go here and never in the place of a format.
// System errors have the error number as code.
[[nodiscard]] IException *makeError(int code, const char *text);
[[nodiscard]] IException *makeError(MessageAudience audience, int code, const char *text);
[[nodiscard]] IException *makeErrorf(int code, const char *format, ...) __attribute__((format(printf, 2, 3)));
[[nodiscard]] IException *makeErrorf(MessageAudience audience, int code, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
[[nodiscard]] IException *makeErrorV(MessageAudience audience, int code, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
[[nodiscard]] IUserException *makeUserError(int code, const char *text);

[[noreturn]] void throwError(int code, const char *text);
[[noreturn]] void throwError(MessageAudience audience, int code, const char *text);
[[noreturn]] void throwErrorf(int code, const char *format, ...) __attribute__((format(printf, 2, 3)));
[[noreturn]] void throwErrorf(MessageAudience audience, int code, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
[[noreturn]] void throwOutOfMemory(uint64_t bytes);

/// Appends "code: message".
StringBuffer &describeError(const IException *e, StringBuffer &out);

// Failed conditions are exceptions, never an end of the process.

[[noreturn]] void raiseAssertException(const char *condition, const char *file, unsigned line);
/// Active in every build. The text of the failure is the condition as written.
#define REQUIRE(...) REQUIRE_AS((__VA_ARGS__), #__VA_ARGS__)
/// The same with a given text, where the expression is written differently.
#define REQUIRE_AS(condition, text)                                                                                    \
    (__builtin_expect(static_cast<bool>(condition), 1) ? void(0) : raiseAssertException(text, __FILE__, __LINE__))

/// "Unexpected call to ..."
[[noreturn]] void throwUnexpectedCall(const char *operation);
/// "Unexpected condition: ... in ..."
[[noreturn]] void throwUnexpected(const char *what, const char *function = nullptr);
/// "Unimplemented: ..."
[[noreturn]] void throwUnimplemented(const char *operation);
/// The part of `file` after the last separator, within the same text.
const char *sanitizeSourceFile(const char *file);
