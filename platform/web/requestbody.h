#pragma once

#include "platform/core/text.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"

#include <string>

/// The part of a request's body that was read and will not be read again.
///
/// A long request reserves room for what it announces, before its client sends it: memory, as long as half
/// of that for requests is free, or else space on the disk. If there is neither, it is refused. So whoever
/// has begun finishes.
///
/// Some functions throw SocketTimeout if the request cannot go on now, because the disk is busy or there is no memory
/// for its run. It `isHeldUp` then, and waits without a thread until it `mayGoOn`.
class RequestBody
{
public:
    /// Returns false if another object has begun. `length`: of all of it, or 0 if it comes in chunks.
    bool begin(uint64_t length);
    void expect(uint64_t length); ///< call it before the bytes of each chunk
    void append(size_t length, const byte *bytes);
    void complete(); ///< all of it is in `text` then

    /// Call it when the client is waited for. `others`: what else has arrived. It goes to the disk, too.
    void pause(std::string &others);
    void goOn(std::string &others);
    bool mayGoOn();

    uint64_t length() const { return text.length() + (disk ? disk->length() : 0); }

    StringBuffer text;              // what is not on the disk
    MemoryRoom room{requestMemory}; // of the request, until it has ended
    uint64_t client = 0;            // as keyOfClient
    uint64_t left = 0;              // how much is missing of the body or of the current chunk
    size_t othersOnDisk = 0;        // how many bytes at the end are `others`
    bool hasBegun = false, isInChunk = false;
    bool isHeldUp = false; // by the node, and not by its client

private:
    bool reserve(uint64_t bytes);
    bool moveToDisk();
    bool reserveRun();
    [[noreturn]] void holdUp();

    Owned<DiskText> disk; // null: all of it is in memory
};

/// What has arrived of a request whose client is slow to send the rest, or that the node has held up.
struct UnfinishedRequest
{
    bool isEmpty() const { return bytes.empty() && !body.othersOnDisk; }
    size_t size() const { return bytes.size() + body.length(); }

    std::string bytes;
    RequestBody body;
    uint64_t firstWait = 0, deadline = 0; // as nsTick
};
