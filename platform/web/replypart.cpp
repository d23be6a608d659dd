#include "platform/web/replypart.h"
#include "platform/observe/keepgoing.h"

ReplyPart::ReplyPart(MemoryBuffer &&taken, ReplyDisk &itsDisk) : bytes(std::move(taken)), size(bytes.length())
{
    constexpr size32_t worthWriting = 0x4000;
    replyMemory.add(size);
    if (size >= worthWriting && replyMemory.queryUsed() > replyMemory.queryLimit() / 2)
        moveTo(itsDisk);
}

/// Changes nothing if there is no space.
void ReplyPart::moveTo(ReplyDisk &itsDisk)
{
    constexpr uint64_t longestFile = 64 << 20; // space is only free again when all of a file has been sent
    Linked<DiskText> &text = itsDisk.text;
    try {
        if (!text || text->length() >= longestFile)
            text.take(new DiskText(itsDisk.client));
        if (!text->reserve(text->length() + size))
            return;
        text->append(size, bytes.toByteArray());
    } catch (...) {
        logCaught("A part of a long reply could not be written to the disk");
        return;
    }
    disk = text;
    offset = disk->length() - size;
    bytes = {};
    replyMemory.add(0 - uint64_t(size));
}

const char *ReplyPart::read(size32_t from, size32_t length, StringBuffer &room) const
{
    if (!disk)
        return reinterpret_cast<const char *>(bytes.toByteArray()) + from;
    room.clear();
    disk->read(offset + from, length, room);
    return room.text();
}

void ReplyPart::appendTo(StringBuffer &out, size32_t from) const
{
    StringBuffer room;
    out.append(size - from, read(from, size - from, room));
}

void ReplyPart::swap(ReplyPart &other)
{
    bytes.swap(other.bytes);
    std::swap(disk, other.disk);
    std::swap(offset, other.offset);
    std::swap(size, other.size);
}
