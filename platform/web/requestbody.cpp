#include "platform/web/requestbody.h"
#include "platform/io/socket.h"
#include "platform/observe/keepgoing.h"

#include <algorithm>

bool RequestBody::begin(uint64_t length, bool newMayWait, MemoryRoom &room)
{
    isHeldUp = false;
    if (hasBegun)
        return false;
    text.clear();
    reserved = 0;
    isComplete = false;
    hasBegun = true;
    mayWait = newMayWait;
    expect(length, room);
    return true;
}

void RequestBody::expect(uint64_t bytes, MemoryRoom &room)
{
    constexpr uint64_t little = 0x10000;
    left = bytes;
    if (length() + left >= little)
        reserve(length() + left, room);
}

void RequestBody::reserve(uint64_t bytes, MemoryRoom &room)
{
    if (bytes <= reserved)
        return;
    bytes = std::max(bytes, 2 * reserved); // nobody knows how many chunks there will be
    const uint64_t limit = requestMemory.queryLimit();
    if (disk ? !disk->reserve(bytes) : !room.reserve(bytes, limit / 2) && !openDisk(bytes))
        requestMemory.refuse(bytes);
    reserved = bytes;
}

bool RequestBody::openDisk(uint64_t bytes)
{
    Owned<DiskText> opened(new DiskText(client));
    if (!mayWait || !opened->reserve(bytes))
        return false;
    disk = std::move(opened);
    return true;
}

void RequestBody::append(size_t length, const byte *bytes, MemoryRoom &room)
{
    constexpr unsigned worthWriting = 0x10000;
    if (disk && text.length() >= worthWriting && !moveToDisk(room))
        holdUp();
    if (!disk) // the client may only announce a long body, so it gets memory for as much as it has sent
        text.ensureCapacity(std::max<uint64_t>(length, std::min<uint64_t>(left, text.length())));
    text.append(length, reinterpret_cast<const char *>(bytes));
    left -= length;
}

bool RequestBody::moveToDisk(MemoryRoom &room)
{
    try {
        if (!disk->append(text.length(), text.text()))
            return false;
    } catch (...) {
        logCaught("A long request could not be written to the disk");
        requestMemory.refuse(0);
    }
    text = {};
    room.set(0);
    return true;
}

/// A tree takes about as much memory as its text, or twice as much if it has short values. If it needs more, it gets
/// that only if it is free.
bool RequestBody::reserveRun(MemoryRoom &room) const
{
    const uint64_t limit = requestMemory.queryLimit();
    return room.reserve(std::min(3 * length(), limit / 2), limit); // those that arrive may have the other half
}

void RequestBody::complete(MemoryRoom &room)
{
    constexpr uint64_t worthWaiting = 0x40000;
    const uint64_t size = length();
    isComplete = true;
    if (mayWait && (disk || size >= worthWaiting) && !reserveRun(room)) {
        if (disk || openDisk(size))
            moveToDisk(room);
        holdUp();
    }
    if (disk) {
        StringBuffer whole;
        if (!disk->read(0, disk->length(), whole))
            holdUp();
        text = std::move(whole.append(text));
        disk.clear();
    }
    room.set(size);
    hasBegun = false;
}

void RequestBody::pause(MemoryRoom &room)
{
    constexpr unsigned little = 0x1000;
    if (text.length() < little)
        return;
    reserve(length() + left, room);
    if (disk && !moveToDisk(room))
        isHeldUp = true;
}

bool RequestBody::mayGoOn(MemoryRoom &room) const { return !isComplete || reserveRun(room); }

void RequestBody::holdUp()
{
    isHeldUp = true;
    throw makeSocketError(SocketTimeout, "The request has to wait for memory or for the disk");
}
