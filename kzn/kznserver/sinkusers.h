#pragma once

#include <algorithm>
#include <atomic>

/// The activities that may run a sink. Each says once in a run that it won't need it any more, so that the sink is
/// stopped when nobody is left who could run it, and not before.
class SinkUsers
{
public:
    explicit SinkUsers(unsigned atLeast = 0) : atLeast(atLeast) {}
    void noteUser() { ++numUsers; }

protected:
    ~SinkUsers() = default;
    bool isShared() const { return std::max(numUsers, atLeast) > 1; }
    /// True for the last one: nobody is left who could run it.
    bool noteStop() { return ++numStopped == std::max(numUsers, atLeast); }
    void resetUsers() { numStopped = 0; }

private:
    const unsigned atLeast;
    unsigned numUsers = 0; // since the graph was wired
    std::atomic<unsigned> numStopped{0};
};
