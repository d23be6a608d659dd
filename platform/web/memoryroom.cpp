#include "platform/web/memoryroom.h"
#include "platform/core/error.h"

MemoryLimit replyMemory(3212, "The reply is too large, or other replies take too much memory");
MemoryLimit requestMemory(3213, "The request takes too much memory, or others do: try again later");

void MemoryRoom::count()
{
    all.inUse += size - counted;
    counted = size;
}

void MemoryRoom::countWithinLimit()
{
    count();
    if (all.inUse > all.limit)
        throwError(MSGAUD_user, all.code, all.refusal);
}
