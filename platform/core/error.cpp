#include "platform/core/error.h"

#include "platform/core/caught.h"
#include "platform/core/errorof.h"

#include <cstdio>
#include <new>

namespace {

[[maybe_unused]] const IException &madeAtStart = queryMemoryError();

} // namespace

IOutOfMemoryException &queryMemoryError() noexcept
{
    static auto &error = *new ErrorOf<IOutOfMemoryException>(MSGAUD_none, errorOutOfMemory, "Out of memory");
    return error;
}

IException *makeError(int code, const char *text) { return makeError(MSGAUD_none, code, text); }

IException *makeError(MessageAudience audience, int code, const char *text)
{
    try {
        return new ErrorOf<IException>(audience, code, text);
    } catch (const std::bad_alloc &) {
        return linked(&queryMemoryError());
    }
}

IException *makeErrorf(int code, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    IException *e = makeErrorV(MSGAUD_none, code, format, arguments);
    va_end(arguments);
    return e;
}

IException *makeErrorf(MessageAudience audience, int code, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    IException *e = makeErrorV(audience, code, format, arguments);
    va_end(arguments);
    return e;
}

IException *makeErrorV(MessageAudience audience, int code, const char *format, va_list arguments)
{
    try {
        StringBuffer text;
        text.appendFormatV(format, arguments);
        return makeError(audience, code, text.text());
    } catch (...) { // there is no memory for the text
        dropCaught();
        return linked(&queryMemoryError());
    }
}

IUserException *makeUserError(int code, const char *text)
{
    return new ErrorOf<IUserException>(MSGAUD_none, code, text);
}

void throwError(int code, const char *text) { throw makeError(code, text); }

void throwError(MessageAudience audience, int code, const char *text) { throw makeError(audience, code, text); }

void throwErrorf(int code, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    IException *e = makeErrorV(MSGAUD_none, code, format, arguments);
    va_end(arguments);
    throw e;
}

void throwErrorf(MessageAudience audience, int code, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    IException *e = makeErrorV(audience, code, format, arguments);
    va_end(arguments);
    throw e;
}

void throwOutOfMemory(uint64_t bytes)
{
    char text[64];
    snprintf(text, sizeof(text), "Out of memory: %llu bytes requested", (unsigned long long)bytes);
    IOutOfMemoryException *e = nullptr;
    try {
        e = new ErrorOf<IOutOfMemoryException>(MSGAUD_none, errorOutOfMemory, text);
    } catch (const std::bad_alloc &) {
        e = linked(&queryMemoryError());
    }
    throw e;
}

std::string messageOf(const IException &failure)
{
    StringBuffer text;
    return failure.errorMessage(text).text();
}

StringBuffer &describeError(const IException *e, StringBuffer &out)
{
    return e->errorMessage(out.append(e->errorCode()).append(": "));
}

void raiseAssertException(const char *condition, const char *file, unsigned line)
{
    throwErrorf(MSGAUD_programmer, errorInternal, "Assertion failed: %s at %s(%u)", condition, sanitizeSourceFile(file),
                line);
}

void throwUnexpectedCall(const char *operation) { throwErrorf(errorInternal, "Unexpected call to %s", operation); }

void throwUnexpected(const char *what, const char *function)
{
    if (function)
        throwErrorf(errorInternal, "Unexpected condition: %s in %s", what, function);
    throwErrorf(errorInternal, "Unexpected condition: %s", what);
}

void throwUnimplemented(const char *operation) { throwErrorf(errorUnimplemented, "Unimplemented: %s", operation); }

const char *sanitizeSourceFile(const char *file)
{
    const char *name = file;
    for (const char *at = file; *at; ++at)
        if (*at == '/' || *at == '\\')
            name = at + 1;
    return name;
}
