#pragma once

#include "platform/core/text.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <string>
#include <utility>

/// A reason for which this process should be sent no requests at present. Load balancers hear of it: see `GET /` in the
/// README. Whoever knows when it holds has an object for it, which is static:
///
///     static HealthReason noQuery("No query is served");
///     noQuery.set(true);
class HealthReason
{
public:
    explicit HealthReason(const char *text) : text(text), next(first)
    {
        while (!first.compare_exchange_weak(next, this)) {
        }
    }
    HealthReason(const HealthReason &) = delete;
    HealthReason &operator=(const HealthReason &) = delete;

    // From any thread
    void set(bool isTrue) { holds.store(isTrue, std::memory_order_relaxed); }
    /// `detail` goes behind the text; without one the reason does not hold. True when that is new.
    bool tell(std::string detail)
    {
        set(!detail.empty());
        LockScope block(lock);
        return std::exchange(details, detail) != detail;
    }

    /// Appends a line for each reason that holds; none: the process is well.
    static StringBuffer &getAll(StringBuffer &out)
    {
        for (const HealthReason *reason = first; reason; reason = reason->next)
            if (reason->holds.load(std::memory_order_relaxed)) {
                LockScope block(reason->lock);
                out.append(reason->text).append(reason->details.c_str()).append('\n');
            }
        return out;
    }

private:
    static inline std::atomic<HealthReason *> first{nullptr};

    const char *const text;
    HealthReason *next;
    mutable Mutex lock;
    std::string details GUARDED_BY(lock);
    std::atomic<bool> holds{false};
};
