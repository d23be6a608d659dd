#pragma once

#include "platform/threads/lock.h"

#include <array>
#include <functional>
#include <sched.h>
#include <vector>

/// A thread that does one piece of work after another for whoever takes it, and ends when nobody does for a while. It
/// belongs to itself. Only for the sources of this folder.
class KeptThread
{
public:
    /// Idle ones, those first that were busy last. May be fewer than wanted.
    static std::vector<KeptThread *> takeIdle(unsigned wanted);
    static KeptThread *make(); // an error when the system refuses
    static KeptThread *take(); // an idle one or a new one
    void putBack();            // instead of work

    /// Neither function may throw. The second one comes when others can take the thread already, so that they need not
    /// make a new one. Like a new thread, it runs on the processors of its starter.
    void run(const char *name, std::function<void()> &&work, std::function<void()> &&afterwards) noexcept;

private:
    using Name = std::array<char, 16>; // what the system keeps

    KeptThread() = default;
    void live();
    void adapt() NEEDS_LOCK(lock);

    Mutex lock;
    Condition given;
    std::function<void()> work GUARDED_BY(lock), afterwards GUARDED_BY(lock); // empty: none is given
    Name name GUARDED_BY(lock){};
    cpu_set_t processors GUARDED_BY(lock);

    // The thread's own
    Name shownName{};
    cpu_set_t ownProcessors;
};
