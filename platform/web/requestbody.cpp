#include "platform/web/requestbody.h"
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

bool RequestBody::begin(uint64_t length)
{
    isHeldUp = false;
    if (hasBegun)
        return false;
    text.clear();
    hasBegun = true;
    expect(length);
    return true;
}

void RequestBody::expect(uint64_t bytes)
{
    left = bytes;
    const uint64_t steps = (length() + left) / longLength; // there may be very many chunks
    if (steps && !reserve((steps + 1) * longLength))
        requestMemory.refuse(length() + left);
}

bool RequestBody::reserve(uint64_t bytes)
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

void RequestBody::append(size_t length, const byte *bytes)
{
    if (disk && text.length() >= longLength && !moveToDisk())
        holdUp();
    if (!disk) // the client may only announce a long body, so it gets memory for as much as it has sent
        text.ensureCapacity(std::max<uint64_t>(length, std::min<uint64_t>(left, text.length())));
    text.append(length, reinterpret_cast<const char *>(bytes));
    left -= length;
}

bool RequestBody::moveToDisk()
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
bool RequestBody::reserveRun()
{
    const uint64_t limit = requestMemory.queryLimit();
    return room.reserve(std::min(3 * length(), limit / 2), limit); // those that arrive may have the other half
}

void RequestBody::complete()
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

void RequestBody::pause(std::string &others)
{
    constexpr size_t little = 0x1000;
    if (text.length() + others.size() < little)
        return;
    if (!reserve(length() + left + others.size()) && !hasBegun)
        requestMemory.refuse(0);
    if (!disk)
        return;
    const unsigned before = text.length();
    text.append(others.size(), others.data());
    if (moveToDisk()) {
        othersOnDisk = others.size();
        others = {};
    } else {
        text.setLength(before);
        isHeldUp = true;
    }
}

void RequestBody::goOn(std::string &others)
{
    if (!othersOnDisk)
        return;
    StringBuffer read;
    disk->cut(disk->length() - othersOnDisk);
    disk->read(disk->length(), std::exchange(othersOnDisk, 0), read);
    others.assign(read.text(), read.length());
}

bool RequestBody::mayGoOn() { return numAtDisk < mostAtDisk && (left || reserveRun()); }

void RequestBody::holdUp()
{
    isHeldUp = true;
    throw makeSocketError(SocketTimeout, "The request has to wait for memory or for the disk");
}
