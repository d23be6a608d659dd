#pragma once

#include "platform/web/disktext.h"

#include <algorithm>

/// Ends unsent replies of this client that it has stopped reading, because it has no room for another reply.
void endSilentReplies(uint64_t client);

/// A part of a reply that will not change any more.
class ReplyPart
{
public:
    ReplyPart(StringBuffer &&taken, uint64_t client); // as keyOfClient

    size32_t length() const { return size; }
    bool isOnDisk() const { return disk != nullptr; }
    void cut(size32_t length) { size = length; }
    void skip(size32_t length)
    {
        start += length;
        size -= length;
    }
    /// Returns the first bytes. `copy` may get them. Returns null if too many threads wait for the disk.
    const char *read(size32_t length, StringBuffer &copy, bool waitsForDisk) const;

    /// Call this when a reply has another part. If half of the memory for replies is in use, the parts go to the disk,
    /// so replies that wait for their clients leave the other half to those that are being made. If the disk does not
    /// take them, their client may have as much memory as it leaves to others. Returns false if it has more.
    template <class Parts> static bool findRoom(Parts &parts)
    {
        if (replyMemory.queryUsed() <= replyMemory.queryLimit() / 2 || parts.empty())
            return true;
        DiskPlace place = enterDisk(diskPlaces);
        const auto move = [&](ReplyPart &part) { return place && part.moveToDisk(); };
        for (auto part = parts.rbegin(); part != parts.rend() && !part->disk && move(*part); ++part) {
        }
        const uint64_t client = parts.back().client;
        if (replyMemory.take(client, 0, replyMemory.queryLimit()))
            return true;
        constexpr unsigned longestMs = 300;
        if (!place)
            place = enterDisk(diskPlaces, longestMs);
        if (std::all_of(parts.begin(), parts.end(), move))
            return true;
        endSilentReplies(client);
        return false;
    }

private:
    bool moveToDisk();

    static Semaphore &diskPlaces;

    uint64_t client;
    StringBuffer bytes;
    TextRoom room{replyMemory, client}; // in memory
    std::unique_ptr<DiskText> disk;     // null: the bytes are in memory
    size32_t start = 0, size;
};
