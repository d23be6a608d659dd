#pragma once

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
    ReplyPart(StringBuffer &&taken, ReplyDisk &itsDisk);

    size32_t length() const { return size; }
    void cut(size32_t length) { size = length; }
    /// Returns the bytes from there on. `copy` may get them.
    const char *read(size32_t from, size32_t length, StringBuffer &copy) const;
    void appendTo(StringBuffer &out, size32_t from = 0) const;

private:
    void moveTo(ReplyDisk &itsDisk);

    StringBuffer bytes; // empty: they are on the disk
    MemoryRoom room{replyMemory};
    Linked<DiskText> disk; // null: they are in memory
    uint64_t offset = 0;
    size32_t size;
};
