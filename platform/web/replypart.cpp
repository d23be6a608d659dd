#include "platform/web/replypart.h"
#include "platform/observe/keepgoing.h"

ReplyPart::ReplyPart(StringBuffer &&taken, ReplyDisk &itsDisk) : bytes(std::move(taken)), size(bytes.length())
{
    constexpr size32_t worthWriting = 0x4000;
    room.reserve(size, UINT64_MAX);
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
        text->append(size, bytes.text());
    } catch (...) {
        logCaught("A part of a long reply could not be written to the disk");
        return;
    }
    disk = text;
    offset = disk->length() - size;
    bytes = {};
    room.set(0);
}

const char *ReplyPart::read(size32_t from, size32_t length, StringBuffer &copy) const
{
    if (!disk)
        return bytes.text() + from;
    copy.clear();
    disk->read(offset + from, length, copy);
    return copy.text();
}

void ReplyPart::appendTo(StringBuffer &out, size32_t from) const
{
    StringBuffer copy;
    out.append(size - from, read(from, size - from, copy));
}
