#include "platform/web/replyroom.h"
#include "platform/core/error.h"

#include <atomic>

static constexpr int errorReplyTooLarge = 3212;

static std::atomic<uint64_t> limit{1 << 30}, inUse{0};

void setReplyMemoryLimit(uint64_t bytes) { limit = bytes; }

void ReplyRoom::count()
{
    inUse += size - counted;
    counted = size;
}

void ReplyRoom::countWithinLimit()
{
    count();
    if (inUse > limit)
        throwError(MSGAUD_user, errorReplyTooLarge, "The reply is too large, or other replies take too much memory");
}

ReplyRoom::~ReplyRoom()
{
    if (counted) // most replies are small, and all threads share the sum
        inUse -= counted;
}
