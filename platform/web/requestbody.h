#pragma once

#include "platform/core/text.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"

/// The part of a request's body that was read and will not be read again.
///
/// A long request reserves room for what it announces, before its client sends it: memory, as long as half
/// of that for requests is free, or else space on the disk. If there is neither, it is refused. So whoever
/// has begun finishes.
///
/// Some functions throw SocketTimeout if the request cannot go on now, because the disk is late or there is no memory
/// for its run. It `isHeldUp` then, and waits without a thread until it `mayGoOn`.
class RequestBody
{
public:
    /// Returns false if another object has begun. `length`: of all of it, or 0 if it comes in chunks. If `mayWait` is
    /// false, the request is never held up.
    bool begin(uint64_t length, bool mayWait, MemoryRoom &room);
    void expect(uint64_t length, MemoryRoom &room); ///< call it before the bytes of each chunk
    void append(size_t length, const byte *bytes, MemoryRoom &room);
    void complete(MemoryRoom &room); ///< all of it is in `text` then

    void pause(MemoryRoom &room); ///< call it when the client is waited for
    bool mayGoOn(MemoryRoom &room) const;

    uint64_t length() const { return text.length() + (disk ? disk->length() : 0); }

    StringBuffer text;   // what is not on the disk
    uint64_t client = 0; // as keyOfClient
    uint64_t left = 0;   // how much is missing of the body or of the current chunk
    bool hasBegun = false, isInChunk = false, isComplete = false;
    bool isHeldUp = false; // by the node, and not by its client

private:
    void reserve(uint64_t bytes, MemoryRoom &room);
    bool openDisk(uint64_t bytes);
    bool moveToDisk(MemoryRoom &room);
    bool reserveRun(MemoryRoom &room) const;
    [[noreturn]] void holdUp();

    bool mayWait = false;
    uint64_t reserved = 0;
    Owned<DiskText> disk; // null: all of it is in memory
};
