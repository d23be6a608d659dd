#pragma once

#include "platform/core/error.h"

#include <exception>
#include <utility>

/// Keeps an exception that was caught on one thread, to throw it on others any number of times.
class KeptFailure
{
public:
    explicit operator bool() const { return thrown != nullptr; }
    /// Keeps the exception that is being handled, unless there already is one.
    void keepCurrent()
    {
        std::exception_ptr now = std::current_exception();
        Owned<IException> counted;
        try {
            throw;
        } catch (IException *e) {
            counted.take(e);
        } catch (...) {
        }
        if (thrown)
            return;
        thrown = std::move(now);
        exception = std::move(counted);
    }
    /// Throws the exception. Each catcher gets its own reference.
    [[noreturn]] void throwAgain() const
    {
        if (exception)
            exception->Link();
        std::rethrow_exception(thrown);
    }
    void throwIfAny() const
    {
        if (thrown)
            throwAgain();
    }
    void clear()
    {
        thrown = nullptr;
        exception.clear();
    }

private:
    std::exception_ptr thrown;
    Owned<IException> exception; // the same exception, if it was thrown as a counted object
};
