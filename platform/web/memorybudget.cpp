#include "platform/web/memorybudget.h"
#include "platform/core/error.h"

// These are never destroyed, because threads may use them until the process ends.
MemoryBudget &requestMemory = *new MemoryBudget(3213, "This request takes too much memory: send less at a time",
                                                "Requests take too much memory together: try again later");
MemoryBudget &replyMemory = *new MemoryBudget(3212, "The reply is too large, or other replies take too much memory",
                                              "The reply is too large, or other replies take too much memory");

bool SharedRoom::take(uint64_t client, uint64_t bytes, uint64_t limit)
{
    LockScope block(lock);
    uint64_t &ofClient = ofClients[client];
    const bool isLeft = ofClient + bytes + used <= limit;
    if (isLeft) {
        ofClient += bytes;
        used += bytes;
    }
    if (!ofClient)
        ofClients.erase(client);
    return isLeft;
}

bool SharedRoom::hasClient(uint64_t client) const
{
    LockScope block(lock);
    return ofClients.contains(client);
}

bool MemoryBudget::reserve(uint64_t bytes, uint64_t most)
{
    uint64_t before = ofRuns;
    do {
        if (before + bytes > most)
            return false;
    } while (!ofRuns.compare_exchange_weak(before, before + bytes));
    return true;
}

void MemoryBudget::refuse(uint64_t held) const
{
    const bool isTooLarge = held > limit / 2;
    throwError(isTooLarge ? MSGAUD_user : MSGAUD_operator, error, isTooLarge ? tooLarge : tooMany);
}

void MemoryRoom::count(uint64_t others)
{
    budget.add(size - held);
    if (size > std::exchange(held, size) && budget.isExceededBy(size + others))
        budget.refuse(size + others);
}

bool MemoryRoom::reserve(uint64_t bytes, uint64_t most)
{
    if (bytes <= held)
        return true;
    if (!budget.reserve(bytes - held, most))
        return false;
    held = bytes;
    return true;
}
