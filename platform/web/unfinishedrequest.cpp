#include "platform/web/unfinishedrequest.h"
#include "platform/core/atend.h"
#include "platform/io/socket.h"

#include <algorithm>
#include <deque>

static constexpr uint64_t longLength = 0x10000; // shorter requests wait for nothing
static constexpr size_t worthWriting = 0x1000;

namespace {
struct MemoryQueue
{
    Mutex lock;
    std::deque<std::weak_ptr<char>> turns GUARDED_BY(lock); // those of requests that have left are null
};
// These are never destroyed, because threads may use them until the process ends.
MemoryQueue &memoryQueue = *new MemoryQueue;
SharedRoom &allAnnounced = *new SharedRoom;

/// Returns false if others came before it. `turn` may be null.
bool isNext(const std::shared_ptr<char> &turn)
{
    LockScope block(memoryQueue.lock);
    std::deque<std::weak_ptr<char>> &turns = memoryQueue.turns;
    while (!turns.empty() && turns.front().expired())
        turns.pop_front();
    return turns.empty() || turns.front().lock() == turn;
}
} // namespace

// ---- A text that arrives ---------------------------------------------------------------------------------------

bool UnfinishedRequest::begin(uint64_t length)
{
    if (hasBegun)
        return false;
    hasBegun = true;
    expect(length);
    if (length >= longLength) {
        const bool isOnlyOne = !allAnnounced.queryHeldBy(client);
        const uint64_t most = isOnlyOne ? UINT64_MAX : requestMemory.queryLimit() / 2 + DiskText::findSpace();
        announced = std::make_unique<TextRoom>(allAnnounced, client);
        if (!announced->reserve(length, most))
            requestMemory.refuse(length);
    }
    return true;
}

void UnfinishedRequest::append(size_t length, const byte *bytes)
{
    const uint64_t before = this->length(), announced = before + left;
    const uint64_t steps = std::min(8 * (before + length), announced) / longLength; // there may be very many chunks
    if (steps && !makeRoom((steps + 1) * longLength))
        requestMemory.refuse(announced);
    if (disk && text.length() >= longLength)
        moveToDisk();
    if (!disk) // the client may only announce a long body, so it gets memory for as much as it has sent
        text.ensureCapacity(std::max<uint64_t>(length, std::min<uint64_t>(left, text.length())));
    text.append(length, reinterpret_cast<const char *>(bytes));
    left -= length;
}

bool UnfinishedRequest::makeRoom(uint64_t bytes)
{
    if (disk)
        return disk->reserve(bytes);
    if (room.reserve(bytes, requestMemory.queryLimitOfRuns() - requestMemory.queryLimit() / 2))
        return true;
    auto opened = std::make_unique<DiskText>(client);
    if (!opened->reserve(bytes))
        return false;
    disk = std::move(opened);
    return true;
}

void UnfinishedRequest::moveToDisk()
{
    if (place)
        place->leave();
    for (StringBuffer *part : {&text, &others}) {
        if (part->length() < worthWriting)
            continue;
        if (!disk->append(part->length(), part->text()))
            requestMemory.refuse(0);
        *part = {};
    }
    room.set(0);
}

void UnfinishedRequest::complete()
{
    if (length() >= longLength && !mayGoOn()) {
        if (isLate)
            requestMemory.refuse(0);
        waitsForMemory = true;
        throw makeSocketError(SocketTimeout, "The request has to wait for memory");
    }
    if (disk) {
        if (place)
            place->leave();
        StringBuffer whole;
        if (!disk->read(0, disk->length(), whole))
            requestMemory.refuse(0);
        text = std::move(whole.append(text));
        disk.reset();
    }
    announced.reset();
    room.set(text.length());
    hasBegun = false;
}

// ---- Waiting ---------------------------------------------------------------------------------------------------

void UnfinishedRequest::addOthers(std::string_view bytes)
{
    others.append(bytes.size(), bytes.data());
    numOthers += bytes.size();
}

StringBuffer UnfinishedRequest::goOn()
{
    waitsForMemory = false;
    if (numOthers && others.isEmpty() && !disk->takeLast(numOthers, others))
        requestMemory.refuse(0);
    numOthers = 0;
    return std::move(others);
}

bool UnfinishedRequest::pause()
{
    const AtEnd end([this] { place = nullptr; });
    if (text.length() + others.length() < worthWriting)
        return true;
    const bool hasRoom = makeRoom(length() + others.length());
    if (disk)
        moveToDisk();
    return hasRoom || hasBegun;
}

void UnfinishedRequest::joinQueue()
{
    turn = std::make_shared<char>();
    LockScope block(memoryQueue.lock);
    memoryQueue.turns.push_back(turn);
}

void UnfinishedRequest::endPatience()
{
    turn.reset();
    isLate = true;
}

/// A tree takes about as much memory as its text, or twice as much if it has short values. If it needs more, it gets
/// that only if it is free.
bool UnfinishedRequest::mayGoOn()
{
    const uint64_t needed = std::min(3 * length(), requestMemory.queryLimit() / 2); // others arrive in the other half
    const bool hasHadItsTurn = needed <= room.queryHeld();
    if (!hasHadItsTurn && !(isNext(turn) && room.reserve(needed, requestMemory.queryLimitOfRuns())))
        return false;
    turn.reset();
    return true;
}
