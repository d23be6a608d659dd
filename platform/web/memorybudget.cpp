#include "platform/web/memorybudget.h"
#include "platform/core/error.h"

// These are never destroyed, because threads may use them until the process ends.
MemoryBudget &requestMemory = *new MemoryBudget(3213, "This request takes too much memory: send less at a time",
                                                "Requests take too much memory together: try again later");
MemoryBudget &replyMemory = *new MemoryBudget(3212, "The reply is too large, or other replies take too much memory",
                                              "The reply is too large, or other replies take too much memory");

bool MemoryBudget::reserve(uint64_t bytes, uint64_t most)
{
    uint64_t before = used;
    do {
        if (before + bytes > most)
            return false;
    } while (!used.compare_exchange_weak(before, before + bytes));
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
    if (size > std::exchange(held, size) && budget.isExceeded())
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
