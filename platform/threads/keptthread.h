#pragma once

#include "platform/threads/lock.h"

#include <array>
#include <functional>
#include <sched.h>
#include <vector>

/// A thread that does one piece of work after another, for any caller that takes it. It ends if nobody takes it for a
/// while. It deletes itself. Only the sources of this folder use it.
class KeptThread
{
public:
    /// Returns idle threads, starting with those that were busy last. There may be fewer than `wanted`.
    static std::vector<KeptThread *> takeIdle(unsigned wanted);
    static KeptThread *make(); // throws an error if the system refuses a thread
    static KeptThread *take(); // returns an idle thread or a new one
    void putBack();            // call this if you have no work for a thread that you took

    /// Runs `work`, and then `afterwards`. Neither may throw. `afterwards` runs when others can already take the
    /// thread, so that they do not have to create a new one. Like a new thread, this thread runs on the processors of
    /// its starter.
    void run(const char *name, std::function<void()> &&work, std::function<void()> &&afterwards) noexcept;

private:
    using Name = std::array<char, 16>; // the system keeps only this many characters

    KeptThread() = default;
    void live();
    void adapt() NEEDS_LOCK(lock);

    Mutex lock;
    Condition given;
    std::function<void()> work GUARDED_BY(lock), afterwards GUARDED_BY(lock); // empty: there is no work
    Name name GUARDED_BY(lock){};
    cpu_set_t processors GUARDED_BY(lock);

    // Only the thread itself uses these.
    Name shownName{};
    cpu_set_t ownProcessors;
};
