#include "platform/web/hostblacklist.h"
#include "platform/core/clock.h"

bool HostBlacklist::isOut(const std::string &host)
{
    LockScope block(lock);
    auto found = hosts.find(host);
    return found != hosts.end() && nsTick() < found->second.until;
}

void HostBlacklist::noteFailure(const std::string &host, unsigned delayMs, unsigned maxTimes)
{
    LockScope block(lock);
    Entry &entry = hosts[host];
    const uint64_t now = nsTick();
    if (now < entry.until || entry.times >= maxTimes) // calls that failed at the same time count once
        return;
    ++entry.times;
    entry.until = now + delayMs * 1000000ull;
}

void HostBlacklist::noteSuccess(const std::string &host)
{
    LockScope block(lock);
    hosts.erase(host);
}

HostBlacklist &hostBlacklist()
{
    static HostBlacklist blacklist;
    return blacklist;
}
