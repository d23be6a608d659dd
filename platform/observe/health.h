#pragma once

#include "platform/core/text.h"

#include <atomic>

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

    void set(bool isTrue) { holds.store(isTrue, std::memory_order_relaxed); } // from any thread

    /// Appends a line for each reason that holds; none: the process is well.
    static StringBuffer &getAll(StringBuffer &out)
    {
        for (const HealthReason *reason = first; reason; reason = reason->next)
            if (reason->holds.load(std::memory_order_relaxed))
                out.append(reason->text).append('\n');
        return out;
    }

private:
    static inline std::atomic<HealthReason *> first{nullptr};

    const char *const text;
    HealthReason *next;
    std::atomic<bool> holds{false};
};
