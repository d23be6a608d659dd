#pragma once

#include "platform/web/disktext.h"

#include <algorithm>
#include <atomic>
#include <functional>

/// The place of a request among those that are served at a time. It leaves the place when it first has to wait for row
/// memory or its client, and before it uses the disk. It takes no place again when it goes on, so short requests never
/// have to wait for others that do.
class RunPlace
{
public:
    RunPlace() = default;
    ~RunPlace() { takeBack(); }
    RunPlace(const RunPlace &) = delete;
    RunPlace &operator=(const RunPlace &) = delete;

    /// `lend` is told when a run leaves its place, and when it has ended. It returns false if too many have left
    /// theirs.
    void setLender(std::function<bool(bool isLent)> lend) { this->lend = std::move(lend); }
    bool leave() ///< until takeBack; false: this run has to stay
    {
        if (hasLeft.exchange(true))
            return true;
        const bool isAllowed = lend(true);
        hasLeft = isAllowed;
        return isAllowed;
    }
    void takeBack() ///< call it when another thread sends the rest of the reply, or nothing is left
    {
        if (hasLeft.exchange(false))
            lend(false);
    }

private:
    std::function<bool(bool)> lend = [](bool) { return true; };
    std::atomic<bool> hasLeft{false};
};

/// Ends unsent replies, because there is no room for another one of this client: its own, if it has stopped reading,
/// and those that anybody has hardly read for a minute.
void endIdleReplies(uint64_t client);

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
    /// Returns the first bytes. `copy` may get them. It waits for the disk if the part is there.
    const char *read(size32_t length, StringBuffer &copy) const;

    /// Call this when a reply has another part. If half of the memory for replies is in use, the parts go to the disk,
    /// so replies that wait for their clients leave the other half to those that are being made. If the disk does not
    /// take them, their client may have as much memory as it leaves to others. Returns false if it has more.
    template <class Parts> static bool findRoom(Parts &parts, RunPlace &place)
    {
        if (replyMemory.queryUsed() <= replyMemory.queryLimit() / 2 || parts.empty())
            return true;
        const bool mayWait = place.leave();
        const auto move = [&](ReplyPart &part) { return mayWait && part.moveToDisk(); };
        for (auto part = parts.rbegin(); part != parts.rend() && !part->disk && move(*part); ++part) {
        }
        const uint64_t client = parts.back().client;
        if (replyMemory.room.take(client, 0, replyMemory.queryLimit()) || std::all_of(parts.begin(), parts.end(), move))
            return true;
        endIdleReplies(client);
        return false;
    }

private:
    bool moveToDisk();

    uint64_t client;
    StringBuffer bytes;
    TextRoom room{replyMemory.room, client}; // in memory
    std::unique_ptr<DiskText> disk;          // null: the bytes are in memory
    size32_t start = 0, size;
};
