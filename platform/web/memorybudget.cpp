#include "platform/web/memorybudget.h"
#include "platform/core/error.h"

// These are never destroyed, because threads may use them until the process ends.
MemoryBudget &requestMemory = *new MemoryBudget(3213, "This request takes too much memory: send less at a time",
                                                "Requests take too much memory together: try again later");
MemoryBudget &replyMemory =
    *new MemoryBudget(3212, "The reply is too large for totalMemoryLimit: ask for less at a time",
                      "Replies that were not read yet take all of totalMemoryLimit, and the disk takes no more: try "
                      "again later");

bool SharedRoom::take(uint64_t client, uint64_t bytes, uint64_t most)
{
    if (client) {
        LockScope block(lock);
        uint64_t &ofClient = ofClients[client];
        const bool isLeft = ofClient <= most && take(0, bytes, most - ofClient);
        ofClient += isLeft ? bytes : 0;
        if (!ofClient)
            ofClients.erase(client);
        return isLeft;
    }
    uint64_t before = used;
    do {
        if (before + bytes > most)
            return false;
    } while (!used.compare_exchange_weak(before, before + bytes));
    return true;
}

void SharedRoom::giveBack(uint64_t client, uint64_t bytes)
{
    used -= bytes;
    if (!client)
        return;
    LockScope block(lock);
    const auto found = ofClients.find(client);
    found->second -= bytes;
    if (!found->second)
        ofClients.erase(found);
}

uint64_t SharedRoom::queryHeldBy(uint64_t client) const
{
    LockScope block(lock);
    const auto found = ofClients.find(client);
    return found == ofClients.end() ? 0 : found->second;
}

void MemoryBudget::refuse(uint64_t held) const
{
    const bool isAlone = held > limit / 2;
    throwError(isAlone ? MSGAUD_user : MSGAUD_operator, error, isAlone ? isTooLarge : areTooMany);
}

void MemoryRoom::grow(uint64_t others)
{
    room.reserve(size);
    if (!budget->isLittle(size + others) && budget->queryUsed() > budget->queryLimitOfRuns())
        budget->refuse(size + others);
}
