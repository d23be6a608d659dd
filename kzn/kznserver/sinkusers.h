#pragma once

#include <algorithm>
#include <atomic>

/// Counts the activities that may run a sink. Each of them reports once in a run that it no longer needs the sink. The
/// sink is stopped when the last one has done so.
class SinkUsers
{
public:
    explicit SinkUsers(unsigned atLeast = 0) : atLeast(atLeast) {}
    void noteUser() { ++numUsers; }

protected:
    ~SinkUsers() = default;
    bool isShared() const { return std::max(numUsers, atLeast) > 1; }
    /// Returns true for the last user: nobody else can run the sink.
    bool noteStop() { return ++numStopped == std::max(numUsers, atLeast); }
    void resetUsers() { numStopped.store(0, std::memory_order_relaxed); } // while nobody uses the sink

private:
    const unsigned atLeast;
    unsigned numUsers = 0; // counted while the graph is connected
    std::atomic<unsigned> numStopped{0};
};
