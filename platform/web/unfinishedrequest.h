#pragma once

#include "platform/core/text.h"
#include "platform/threads/semaphore.h"
#include "platform/web/disktext.h"
#include "platform/web/memorybudget.h"

#include <memory>
#include <string_view>

/// What was read of a request's body. While the client is waited for, also the others: its head, and what was not read.
///
/// A long request is refused at once if clients have announced more than there is room for. A client with no other one
/// is let in even then, so others cannot keep it out by announcing much: there is only room for 8 times what has
/// arrived. So whoever has sent an eighth finishes. The room is in memory, as long as half of that for requests is
/// free, or else on the disk.
///
/// Some functions throw SocketTimeout if the request cannot go on now, because too many threads wait for the disk, or
/// because there is no memory for its run. It then `waitsFor` this without a thread until it `mayGoOn`. For memory, it
/// waits in a queue, and all that come later are behind it.
class UnfinishedRequest
{
    /// The place of a thread at the disk. Few threads may be there at once, so others can answer short requests while
    /// the disk is slow.
    struct LeaveDisk
    {
        void operator()(Semaphore *places) const { places->signal(); }
    };
    using DiskPlace = std::unique_ptr<Semaphore, LeaveDisk>;

public:
    enum class Wait
    {
        forClient,
        forDisk,
        forMemory
    };

    /// Returns false if another object has begun. `length`: of all of it, or 0 if it comes in chunks.
    bool begin(uint64_t length);
    void expect(uint64_t length) { left = length; } ///< call it before the bytes of each chunk
    void append(size_t length, const byte *bytes);
    void complete(); ///< all of it is in `text` then

    void addOthers(std::string_view bytes);
    bool pause();        ///< call it when it waits; false: there is no room
    void joinQueue();    ///< for memory
    bool mayGoOn();      ///< call it while it waits for the disk, or for memory
    void endPatience();  ///< now it is refused if it has to wait again
    StringBuffer goOn(); ///< returns the others

    uint64_t length() const { return text.length() + (disk ? disk->length() : 0); }

    StringBuffer text;              // what is not on the disk
    MemoryRoom room{requestMemory}; // of the request, until it has ended
    uint64_t client = 0;            // as keyOfClient
    uint64_t left = 0;              // how much is missing of the body or of the current chunk
    size_t numOthers = 0;           // bytes
    bool hasBegun = false, isInChunk = false;
    Wait waitsFor = Wait::forClient;
    uint64_t firstWait = 0, deadline = 0; // as nsTick

private:
    bool makeRoom(uint64_t bytes);
    bool moveToDisk();
    bool reserveRun();
    DiskPlace enterDisk(); // returns null if all places are taken
    [[noreturn]] void holdUp(Wait reason);

    std::unique_ptr<DiskText> disk;      // null: all of it is in memory
    StringBuffer others;                 // empty: they are the last part on the disk, if there are any
    DiskPlace place;                     // for the next use of the disk
    std::shared_ptr<char> turn;          // null: it is not in the queue for memory
    std::unique_ptr<TextRoom> announced; // null: nothing long
    bool isLate = false;
};
