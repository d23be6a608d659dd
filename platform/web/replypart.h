#pragma once

#include "platform/core/buffer.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"

/// Where one thread at a time puts parts of a reply if memory is short.
struct ReplyDisk
{
    uint64_t client = 0; // as keyOfClient
    Linked<DiskText> text{};
};

/// A part of a reply that will not change any more. If half of the memory for replies is in use, it goes to the disk,
/// so replies that wait for their clients leave the other half to those that are being made.
class ReplyPart
{
public:
    explicit ReplyPart(MemoryBuffer &&taken);
    ReplyPart(MemoryBuffer &&taken, ReplyDisk &disk);
    ReplyPart(ReplyPart &&other) noexcept { swap(other); }
    ReplyPart &operator=(ReplyPart &&other) noexcept
    {
        swap(other);
        return *this;
    }
    ~ReplyPart() { replyMemory.add(0 - uint64_t(counted)); }

    size32_t length() const { return size; }
    void cut(size32_t length) { size = length; }
    /// Returns the bytes from there on, at most `most`. `room` may get them. Returns null if the disk is late.
    const char *read(size32_t from, size32_t most, StringBuffer &room) const;
    void appendTo(StringBuffer &out, size32_t from = 0) const; ///< waits for the disk

private:
    void swap(ReplyPart &other);

    MemoryBuffer bytes;
    Linked<DiskText> disk; // null: it is in memory
    uint64_t offset = 0;
    size32_t size = 0, counted = 0;
};
