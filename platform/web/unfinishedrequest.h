#pragma once

#include "platform/core/text.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"
#include "platform/web/replypart.h"

#include <memory>
#include <string_view>

/// What was read of a request's body. While the client is waited for, also the others: its head, and what was not read.
///
/// A long request is refused at once if clients have announced more than there is room for. A client with no other one
/// is let in even then, so others cannot keep it out by announcing much: there is only room for 8 times what has
/// arrived. So whoever has sent an eighth finishes. The room is in memory, as long as half of that for requests is
/// free, or else on the disk.
///
/// `complete` throws SocketTimeout if there is no memory for the run of a long request. The request then waits in a
/// queue without a thread until it `mayGoOn`, and all that come later are behind it.
class UnfinishedRequest
{
public:
    /// Returns false if another object has begun. `length`: of all of it, or 0 if it comes in chunks.
    bool begin(uint64_t length);
    void expect(uint64_t length) { left = length; } ///< call it before the bytes of each chunk
    void append(size_t length, const byte *bytes);
    void complete(); ///< all of it is in `text` then

    void addOthers(std::string_view bytes);
    bool pause();        ///< call it when it waits; false: there is no room
    void joinQueue();    ///< for memory
    bool mayGoOn();      ///< call it while it waits for memory
    void endPatience();  ///< now it is refused if it has to wait again
    StringBuffer goOn(); ///< returns the others

    uint64_t length() const { return text.length() + (disk ? disk->length() : 0); }

    StringBuffer text;              // what is not on the disk
    MemoryRoom room{requestMemory}; // of the request, until it has ended
    uint64_t client = 0;            // as keyOfClient
    RunPlace *place = nullptr;      // of the thread that uses it; left before that thread waits for the disk
    uint64_t left = 0;              // how much is missing of the body or of the current chunk
    size_t numOthers = 0;           // bytes
    bool hasBegun = false, isInChunk = false, waitsForMemory = false;
    uint64_t firstWait = 0, deadline = 0; // as nsTick

private:
    bool makeRoom(uint64_t bytes);
    void moveToDisk();

    std::unique_ptr<DiskText> disk;      // null: all of it is in memory
    StringBuffer others;                 // empty: they are the last part on the disk, if there are any
    std::shared_ptr<char> turn;          // null: it is not in the queue for memory
    std::unique_ptr<TextRoom> announced; // null: nothing long
    bool isLate = false;
};
