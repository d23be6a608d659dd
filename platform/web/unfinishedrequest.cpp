#include "platform/web/unfinishedrequest.h"
#include "platform/core/atend.h"
#include "platform/io/socket.h"
#include "platform/observe/keepgoing.h"

#include <algorithm>

static constexpr uint64_t longLength = 0x10000; // shorter requests wait for nothing

/// Few threads are at the disk at once, so others can answer short requests while the disk is slow.
static constexpr unsigned mostAtDisk = 32;
static std::atomic<unsigned> numAtDisk{0};
template <class F> static bool useDisk(F use)
{
    const AtEnd leave([] { --numAtDisk; });
    if (++numAtDisk > mostAtDisk)
        return false;
    use();
    return true;
}

bool UnfinishedRequest::begin(uint64_t length)
{
    if (hasBegun)
        return false;
    hasBegun = true;
    expect(length);
    return true;
}

void UnfinishedRequest::expect(uint64_t bytes)
{
    left = bytes;
    const uint64_t steps = (length() + left) / longLength; // there may be very many chunks
    if (steps && !reserve((steps + 1) * longLength))
        requestMemory.refuse(length() + left);
}

bool UnfinishedRequest::reserve(uint64_t bytes)
{
    if (disk)
        return disk->reserve(bytes);
    if (room.reserve(bytes, requestMemory.queryLimit() / 2))
        return true;
    Owned<DiskText> opened(new DiskText(client));
    if (!opened->reserve(bytes))
        return false;
    disk = std::move(opened);
    return true;
}

void UnfinishedRequest::append(size_t length, const byte *bytes)
{
    if (disk && text.length() >= longLength && !moveToDisk())
        holdUp();
    if (!disk) // the client may only announce a long body, so it gets memory for as much as it has sent
        text.ensureCapacity(std::max<uint64_t>(length, std::min<uint64_t>(left, text.length())));
    text.append(length, reinterpret_cast<const char *>(bytes));
    left -= length;
}

bool UnfinishedRequest::moveToDisk()
{
    try {
        if (!useDisk([&] { disk->append(text.length(), text.text()); }))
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
bool UnfinishedRequest::reserveRun()
{
    const uint64_t limit = requestMemory.queryLimit();
    return room.reserve(std::min(3 * length(), limit / 2), limit); // those that arrive may have the other half
}

void UnfinishedRequest::complete()
{
    if (length() >= longLength && !reserveRun())
        holdUp();
    if (disk) {
        StringBuffer whole;
        if (!useDisk([&] { disk->read(0, disk->length(), whole); }))
            holdUp();
        text = std::move(whole.append(text));
        disk.clear();
    }
    room.set(text.length());
    hasBegun = false;
}

void UnfinishedRequest::addOthers(std::string_view bytes)
{
    text.append(bytes.size(), bytes.data());
    numOthers += bytes.size();
}

std::string UnfinishedRequest::goOn()
{
    isHeldUp = false;
    if (text.length() < numOthers) { // they are on the disk
        disk->cut(disk->length() - numOthers);
        disk->read(disk->length(), numOthers, text);
    }
    const unsigned before = text.length() - unsigned(numOthers);
    std::string others(text.text() + before, std::exchange(numOthers, 0));
    text.setLength(before);
    return others;
}

bool UnfinishedRequest::pause()
{
    constexpr unsigned little = 0x1000;
    if (text.length() < little)
        return true;
    const bool hasRoom = reserve(length() + left);
    if (disk && !moveToDisk())
        isHeldUp = true;
    return hasRoom || hasBegun;
}

bool UnfinishedRequest::mayGoOn() { return numAtDisk < mostAtDisk && (left || reserveRun()); }

void UnfinishedRequest::holdUp()
{
    isHeldUp = true;
    throw makeSocketError(SocketTimeout, "The request has to wait for memory or for the disk");
}
