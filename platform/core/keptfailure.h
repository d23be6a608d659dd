#pragma once

#include "platform/core/error.h"

#include <exception>
#include <utility>

/// An exception that was caught on one thread and is thrown on others, any number of times.
class KeptFailure
{
public:
    explicit operator bool() const { return thrown != nullptr; }
    /// Keeps the exception that is being handled, unless there is one already.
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
    /// Each catcher gets a reference of its own.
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
    Owned<IException> exception; // the same, when it was thrown as a counted object
};
