#pragma once

#include "platform/core/types.h"

/// The memory of an HTTP reply, which stays until all of it has been sent. All replies together have a limit; small
/// ones are not counted. What moves from a result into its reply counts twice meanwhile.
class ReplyRoom
{
public:
    ReplyRoom() = default;
    ReplyRoom(const ReplyRoom &) = delete;
    ReplyRoom &operator=(const ReplyRoom &) = delete;
    ~ReplyRoom();

    void add(size_t bytes)
    {
        size += bytes;
        if (size - counted >= step)
            count();
    }
    /// So many in all. Throws 3212 beyond the limit.
    void holdWithinLimit(uint64_t bytes)
    {
        size = bytes;
        if (size >= counted + step)
            countWithinLimit();
    }

private:
    static constexpr uint64_t step = 0x10000;

    void count();
    void countWithinLimit();

    uint64_t size = 0, counted = 0;
};
void setReplyMemoryLimit(uint64_t bytes); // 1 GiB at first
