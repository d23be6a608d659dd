#pragma once

#include "platform/core/text.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"

#include <string>

/// What was read of a request's body. While the client is waited for, also the `others`: its head, and what was not
/// read.
///
/// A long request reserves room for what it announces, before its client sends it: memory, as long as half of that for
/// requests is free, or else space on the disk. If there is neither, it is refused. So whoever has begun finishes.
///
/// Some functions throw SocketTimeout if the request cannot go on now, because the disk is busy or there is no memory
/// for its run. It `isHeldUp` then, and waits without a thread until it `mayGoOn`.
class UnfinishedRequest
{
public:
    /// Returns false if another object has begun. `length`: of all of it, or 0 if it comes in chunks.
    bool begin(uint64_t length);
    void expect(uint64_t length); ///< call it before the bytes of each chunk
    void append(size_t length, const byte *bytes);
    void complete(); ///< all of it is in `text` then

    void addOthers(std::string_view bytes);
    bool pause(); ///< call it when the client is waited for; false: there is no room
    bool mayGoOn();
    std::string goOn(); ///< returns the others

    uint64_t length() const { return text.length() + (disk ? disk->length() : 0); }

    StringBuffer text;              // what is not on the disk
    MemoryRoom room{requestMemory}; // of the request, until it has ended
    uint64_t client = 0;            // as keyOfClient
    uint64_t left = 0;              // how much is missing of the body or of the current chunk
    size_t numOthers = 0;           // bytes at the end
    bool hasBegun = false, isInChunk = false;
    bool isHeldUp = false;                // by the node, and not by its client
    uint64_t firstWait = 0, deadline = 0; // as nsTick

private:
    bool reserve(uint64_t bytes);
    bool moveToDisk();
    bool reserveRun();
    [[noreturn]] void holdUp();

    Owned<DiskText> disk; // null: all of it is in memory
};
