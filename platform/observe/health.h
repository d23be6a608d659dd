#pragma once

#include "platform/core/text.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <string>
#include <utility>

/// A reason why this process should get no requests at present. Load balancers see it: `GET /` then answers with status
/// 503 and the reason. Code that knows about such a reason has a static object for it:
///
///     static HealthReason noQuery("No query is served");
///     noQuery.set(true);
///
/// What fails on all nodes alike is no reason: load balancers would have no node left. So beside each reason stands why
/// it cannot apply to all nodes at once, or that no request could be answered then.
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

    // Any thread may call these.
    void set(bool isTrue) { holds.store(isTrue, std::memory_order_relaxed); }
    bool applies() const { return holds.load(std::memory_order_relaxed); }
    /// Sets the details, which follow the text. If `detail` is empty, the reason does not apply. Returns true if the
    /// details have changed.
    bool tell(std::string detail)
    {
        set(!detail.empty());
        LockScope block(lock);
        return std::exchange(details, detail) != detail;
    }

    /// Appends a line for each reason that applies. If there is none, the process is well.
    static StringBuffer &getAll(StringBuffer &out)
    {
        for (const HealthReason *reason = first; reason; reason = reason->next)
            if (reason->applies()) {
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
