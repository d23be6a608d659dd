#include "platform/web/memoryroom.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/socket.h"

#include <algorithm>
#include <cstring>
#include <poll.h>
#include <tuple>
#include <unordered_map>

static constexpr uint64_t nsPerSecond = 1'000'000'000;
static constexpr uint64_t longestPauseNs = 10 * nsPerSecond; // of a client that gets on

// ---- Who has to end --------------------------------------------------------------------------------------------

size_t findNextToEnd(const std::vector<MemoryUse> &all, uint64_t limit, uint64_t missing)
{
    constexpr uint64_t little = 0x40000;
    const uint64_t quarter = limit / 4 + 1;
    std::unordered_map<uint64_t, uint64_t> heldByClient; // in those that it began earlier
    std::tuple<bool, uint64_t, bool, int, uint64_t, bool> most;
    size_t next = all.size();
    for (size_t i = 0; i < all.size(); ++i) {
        const MemoryUse &one = all[i];
        uint64_t &held = heldByClient[one.client];
        const bool isLittle = one.bytes < little;
        const bool isSafe = one.stage == MemoryUse::leaving || (isLittle && one.stage == MemoryUse::running);
        const bool standsStill = one.standsStill || (one.isSlow && held > limit / 16);
        const std::tuple order(standsStill, one.bytes / quarter, !isLittle, -one.stage, held, one.bytes >= missing);
        held += one.bytes;
        if (one.bytes && (standsStill || !isSafe) && (next == all.size() || order >= most)) {
            next = i;
            most = order;
        }
    }
    return next;
}

CommonMemory &replyMemory = *new CommonMemory; // never destroyed, because threads may use it until the process ends

void CommonMemory::keepLimit()
{
    while (isExceeded()) {
        const uint64_t now = nsTick();
        std::vector<MemoryUse> uses;
        uses.reserve(shares.size());
        for (const MemoryShare *share : shares)
            uses.push_back(share->look(now));
        const size_t next = findNextToEnd(uses, limit, inUse - limit);
        if (next == uses.size())
            return;
        if (!uses[next].standsStill || !shares[next]->isReady(now))
            shares[next]->endNow();
    }
}

// ---- One request or reply --------------------------------------------------------------------------------------

void MemoryShare::leave()
{
    LockScope block(memory.lock);
    change(0 - use.bytes);
    std::erase(memory.shares, this);
}

void MemoryShare::change(uint64_t difference)
{
    if (!isListed)
        memory.shares.push_back(this);
    isListed = true;
    use.bytes += difference;
    if (!isEnding)
        memory.inUse += difference;
}

void MemoryShare::add(uint64_t difference)
{
    LockScope block(memory.lock);
    change(difference);
}

bool MemoryShare::grow(uint64_t difference)
{
    LockScope block(memory.lock);
    change(difference);
    memory.keepLimit();
    return !isEnding;
}

uint64_t MemoryShare::size()
{
    LockScope block(memory.lock);
    return use.bytes;
}

void MemoryShare::letIn()
{
    LockScope block(memory.lock);
    use.stage = MemoryUse::letIn;
}

void MemoryShare::wait(int itsSocket, uint64_t newlyMoved, std::function<void()> newEnd)
{
    constexpr uint64_t nsPerByte = nsPerSecond / 0x10000;
    LockScope block(memory.lock);
    const uint64_t now = nsTick();
    if (!since) {
        since = now;
        patienceEnd = now + nsPerSecond;
    }
    patienceEnd = std::min(patienceEnd + newlyMoved * nsPerByte, now + longestPauseNs);
    moved += newlyMoved;
    socket = itsSocket;
    setEnd(std::move(newEnd));
}

void MemoryShare::run(std::function<void()> newEnd)
{
    LockScope block(memory.lock);
    if (newEnd)
        use.stage = MemoryUse::running;
    setEnd(std::move(newEnd));
}

void MemoryShare::setEnd(std::function<void()> newEnd)
{
    end = std::move(newEnd);
    if (isEnding && end) // it was chosen while a thread still worked on it
        end();
}

MemoryUse MemoryShare::look(uint64_t now) const
{
    MemoryUse seen = use;
    if (end && use.stage != MemoryUse::running) {
        constexpr double longestNs = 60 * nsPerSecond;
        const uint64_t age = now - since;
        seen.standsStill = now > patienceEnd;
        seen.isSlow = age > longestPauseNs && double(use.bytes) * double(age) > longestNs * double(moved);
    }
    if (isEnding)
        seen.bytes = 0;
    return seen;
}

/// If the socket is ready, the node is late, and not the client. So the client gets another second.
bool MemoryShare::isReady(uint64_t now)
{
    pollfd entry{socket, short(use.stage == MemoryUse::leaving ? POLLOUT : POLLIN), 0};
    if (poll(&entry, 1, 0) <= 0)
        return false;
    patienceEnd = now + nsPerSecond;
    return true;
}

void MemoryShare::endNow()
{
    memory.inUse -= use.bytes;
    isEnding = true;
    if (end)
        end();
}

// ---- Replies ---------------------------------------------------------------------------------------------------

void ReplyRoom::refuse() const
{
    constexpr int errorReplyMemory = 3212;
    // Nobody knows how long the reply would get. But if it has more than all others together, it hardly helps to wait
    // for them.
    const bool isTooLarge = reply->size() > replyMemory.queryLimit() / 2;
    throwError(isTooLarge ? MSGAUD_user : MSGAUD_operator, errorReplyMemory,
               "The reply is too large, or other replies take too much memory");
}
