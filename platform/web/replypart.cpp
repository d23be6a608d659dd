#include "platform/web/replypart.h"

Semaphore &ReplyPart::diskPlaces = *new Semaphore(numDiskPlaces); // threads may use it until the process ends

ReplyPart::ReplyPart(StringBuffer &&taken, uint64_t client)
    : client(client), bytes(std::move(taken)), size(bytes.length())
{
    room.reserve(size, UINT64_MAX);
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
    room.clear();
    return true;
}

const char *ReplyPart::read(size32_t length, StringBuffer &copy, bool waitsForDisk) const
{
    if (!disk)
        return bytes.text() + start;
    const DiskPlace place = enterDisk(diskPlaces);
    if (!place && !waitsForDisk)
        return nullptr;
    copy.clear();
    disk->read(start, length, copy);
    return copy.text();
}
