#pragma once

#include "platform/core/types.h"
#include "platform/threads/lock.h"

#include <map>
#include <string>

/// Skips hosts that could not be reached for a while, at most `maxTimes` times in a row.
class HostBlacklist
{
public:
    bool isOut(const std::string &host);
    void noteFailure(const std::string &host, unsigned delayMs, unsigned maxTimes);
    void noteSuccess(const std::string &host);

private:
    struct Entry
    {
        unsigned times = 0;
        uint64_t until = 0; // as nsTick
    };
    Mutex lock;
    std::map<std::string, Entry> hosts GUARDED_BY(lock);
};
HostBlacklist &hostBlacklist(); // returns the process's only list
