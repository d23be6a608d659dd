#pragma once

#include "platform/core/text.h"

#include <exception>
#include <functional>
#include <optional>
#include <pthread.h>
#include <utility>

class IException;
class IRunCheck;
class JobNameScope;

// Declarations that only the sources of this library share.

/// The context of a thread that starts another thread, for one run of that thread.
class CarriedContext
{
public:
    CarriedContext() = default;
    CarriedContext(CarriedContext &&other) noexcept
        : captured(std::exchange(other.captured, nullptr)), servedRun(other.servedRun),
          jobName(std::move(other.jobName))
    {
    }
    CarriedContext &operator=(CarriedContext &&other) noexcept
    {
        std::swap(captured, other.captured);
        std::swap(servedRun, other.servedRun);
        std::swap(jobName, other.jobName);
        return *this;
    }

    ~CarriedContext();

    /// Returns the context of the calling thread.
    static CarriedContext capture();
    /// Runs `body` in this context, which works only once. Only the body can throw.
    void run(const std::function<void()> &body);

private:
    void *captured = nullptr;
    IRunCheck *servedRun = nullptr;
    StringAttr jobName; // null: the default name
};

/// Logs the exception that is being handled, if there is memory for it, and releases it.
void reportFailure(const char *threadName) noexcept;

/// Starts a thread. The body must not throw. Throws an error if the system refuses the thread. The stack size is in
/// bytes; 0 means the default.
pthread_t startSystemThread(const char *name, size_t stackSize, std::function<void()> body);
