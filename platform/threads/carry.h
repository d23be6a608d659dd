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

// What the kinds of threads of this library share. Not for others.

/// The context of a thread that starts another, taken along for one run.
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

    /// Of the calling thread.
    static CarriedContext capture();
    /// Runs something in this context, once. Nothing is thrown but by the body.
    void run(const std::function<void()> &body);

private:
    void *captured = nullptr;
    IRunCheck *servedRun = nullptr;
    StringAttr jobName; // null: the default one
};

/// Writes the exception that is being handled to the log, if there is memory for it, and releases it.
void reportFailure(const char *threadName) noexcept;

/// Starts a thread whose body throws nothing. An error when the system refuses. The stack size is in bytes, 0 =
/// default.
pthread_t startSystemThread(const char *name, size_t stackSize, std::function<void()> body);
