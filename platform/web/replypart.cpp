#include "platform/web/replypart.h"
#include "platform/observe/keepgoing.h"

ReplyPart::ReplyPart(MemoryBuffer &&taken) : bytes(std::move(taken)), size(bytes.length()), counted(size)
{
    replyMemory.add(counted);
}

/// Returns false if there is no space. If the disk is late, the run waits for it before the memory ends.
static bool write(const MemoryBuffer &bytes, ReplyDisk &disk)
{
    if (!disk.text)
        disk.text.take(new DiskText(disk.client));
    try {
        if (!disk.text->reserve(disk.text->length() + bytes.length()))
            return false;
        while (!disk.text->append(bytes.length(), bytes.toByteArray()))
            if (replyMemory.queryUsed() <= replyMemory.queryLimit() / 4 * 3)
                return false;
        return true;
    } catch (...) {
        logCaught("A part of a long reply could not be written to the disk");
        return false;
    }
}

ReplyPart::ReplyPart(MemoryBuffer &&taken, ReplyDisk &itsDisk) : ReplyPart(std::move(taken))
{
    constexpr size32_t worthWriting = 0x4000;
    if (size < worthWriting || replyMemory.queryUsed() <= replyMemory.queryLimit() / 2 || !write(bytes, itsDisk))
        return;
    disk = itsDisk.text;
    offset = disk->length() - size;
    bytes = {};
    replyMemory.add(0 - uint64_t(std::exchange(counted, 0)));
}

const char *ReplyPart::read(size32_t from, size32_t most, StringBuffer &room) const
{
    if (!disk)
        return reinterpret_cast<const char *>(bytes.toByteArray()) + from;
    room.clear();
    return disk->read(offset + from, std::min(most, size - from), room) ? room.text() : nullptr;
}

void ReplyPart::appendTo(StringBuffer &out, size32_t from) const
{
    StringBuffer room;
    const char *text;
    do
        text = read(from, size - from, room);
    while (!text);
    out.append(size - from, text);
}

void ReplyPart::swap(ReplyPart &other)
{
    bytes.swap(other.bytes);
    std::swap(disk, other.disk);
    std::swap(offset, other.offset);
    std::swap(size, other.size);
    std::swap(counted, other.counted);
}
