#include "platform/web/memorybudget.h"
#include "platform/core/error.h"

MemoryBudget &requestMemory = *new MemoryBudget; // never destroyed, because threads may use it until the process ends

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
    constexpr int errorRequestMemory = 3213;
    if (held > limit / 2)
        throwError(MSGAUD_user, errorRequestMemory, "This request takes too much memory: send less at a time");
    throwError(MSGAUD_operator, errorRequestMemory, "Requests take too much memory together: try again later");
}

void MemoryRoom::count()
{
    budget.add(size - held);
    const bool hasGrown = size > std::exchange(held, size);
    if (hasGrown && budget.queryUsed() > budget.queryLimit())
        budget.refuse(size);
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
