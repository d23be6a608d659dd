#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"

#include <cstdarg>
#include <string>

class StringBuffer;

enum MessageAudience
{
    MSGAUD_none = 0,
    MSGAUD_operator = 1,
    MSGAUD_user = 2,
    MSGAUD_programmer = 32
};

/// An exception that is thrown by pointer, and released by whoever catches it. Its content never changes, so it may be
/// kept, linked, and thrown again on another thread.
class IException : public IInterface
{
public:
    virtual int errorCode() const = 0;
    /// Appends the text and returns `out`.
    virtual StringBuffer &errorMessage(StringBuffer &out) const = 0;
    virtual MessageAudience errorAudience() const = 0;
};

/// Thrown by the query itself. It is recognised by dynamic_cast and never wrapped.
class IUserException : public IException
{
};

/// Its code is 1412.
class IOutOfMemoryException : public IException
{
};

/// Reports a hardware fault. Its code is 1413.
class IFatalSignalException : public IException
{
};

/// Is told of failures that happen elsewhere. Not counted.
class IExceptionHandler
{
public:
    /// Borrows `e`; link it to keep it. Null means an interruption without a reason. Returns true if the failure was
    /// handled.
    virtual bool fireException(IException *e) = 0;

protected:
    ~IExceptionHandler() = default;
};

/// Error codes of the platform's base libraries.
enum CoreError : int
{
    errorOutOfMemory = 1412,
    errorInternal = 1413,
    errorUnimplemented = 1417,
    errorBadData = 3001,   // short or damaged data
    errorBadText = 3002,   // a text that is not a valid number, size or date
    errorBadPattern = 3003 // a regular expression that does not compile
};

// `text` is used as it is. Pass texts of clients, files and other nodes here, never as a format. System errors have the
// error number as their code.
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

std::string messageOf(const IException &failure);
/// Appends "code: message".
StringBuffer &describeError(const IException *e, StringBuffer &out);

// A failed condition throws an exception and never ends the process.

[[noreturn]] void raiseAssertException(const char *condition, const char *file, unsigned line);
/// Checks the condition in every build. The message of the failure is the condition as it is written.
#define REQUIRE(...) REQUIRE_AS((__VA_ARGS__), #__VA_ARGS__)
/// Does the same, but the message names `text` instead of the condition.
#define REQUIRE_AS(condition, text)                                                                                    \
    (__builtin_expect(static_cast<bool>(condition), 1) ? void(0) : raiseAssertException(text, __FILE__, __LINE__))

/// Throws "Unexpected call to ...".
[[noreturn]] void throwUnexpectedCall(const char *operation);
/// Throws "Unexpected condition: ... in ...".
[[noreturn]] void throwUnexpected(const char *what, const char *function = nullptr);
/// Throws "Unimplemented: ...".
[[noreturn]] void throwUnimplemented(const char *operation);
/// Returns the part of `file` after the last separator, without copying it.
const char *sanitizeSourceFile(const char *file);
