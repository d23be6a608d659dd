#include "platform/web/replypart.h"
#include "platform/core/error.h"

ReplyPart::ReplyPart(StringBuffer &&taken, uint64_t client)
    : client(client), bytes(std::move(taken)), size(bytes.length())
{
    room.reserve(size);
}

/// Returns false if the disk does not take it.
bool ReplyPart::moveToDisk()
{
    constexpr size32_t worthWriting = 0x4000;
    if (disk || size < worthWriting)
        return true;
    auto text = std::make_unique<DiskText>(client);
    if (!text->reserve(size) || !text->append(size, bytes.text() + start))
        return false;
    disk = std::move(text);
    start = 0;
    bytes = {};
    room.shrink(0);
    return true;
}

const char *ReplyPart::read(size32_t length, StringBuffer &copy) const
{
    if (!disk)
        return bytes.text() + start;
    copy.clear();
    if (!disk->read(start, length, copy))
        throwError(errorBadData, "A part of a long reply was lost on the disk");
    return copy.text();
}
