#include "platform/web/memoryroom.h"
#include "platform/core/error.h"
#include "platform/web/unsentreply.h"

MemoryLimit replyMemory(3212, "The reply is too large, or other replies take too much memory", UnsentReply::makeRoom);
MemoryLimit requestMemory(3213, "This request or others take too much memory: try again later");

void MemoryRoom::count()
{
    all.inUse += size - counted;
    counted = size;
}

void MemoryRoom::countWithinLimit()
{
    count();
    if (all.isExceeded() && !(all.makeRoom && all.makeRoom(size)))
        throwError(MSGAUD_user, all.code, all.refusal);
}
