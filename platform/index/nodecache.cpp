/*
 * Keeps index nodes in memory up to a byte limit and finds room for new ones. `claim` picks a
 * slot, closes it and lets `makeRoom` provide the buffer; the caller then passes the slot to
 * `open`, or to `leaveEmpty` if it stays without a node. The counter `bytes` covers the slots and
 * the memory taken through `reserve` alike, so both share one limit.
 */
#include "platform/index/nodecache.h"
#include "platform/core/error.h"
#include "platform/index/format.h"
#include "platform/index/keycache.h"
#include <algorithm>

constexpr uint64_t mebibyte = 0x100000;
constinit NodeCache nodeCaches[NumNodeCaches] = {{"node", 100 * mebibyte}, {"leaf", 50 * mebibyte}, {"blob", 0}};

NodeBuffer allocateNodes(size_t size)
{
    void *nodes = malloc(size + nodeSlack);
    if (!nodes && flushKeyvexCacheOnOOM && releaseNodeCaches())
        nodes = malloc(size + nodeSlack);
    if (!nodes)
        throwOutOfMemory(size);
    memset(static_cast<byte *>(nodes) + size, 0, nodeSlack);
    return NodeBuffer(static_cast<byte *>(nodes));
}

bool NodeCache::reserve(uint64_t size)
{
    // Adding before checking keeps two threads from both taking the last bytes: with a limit of
    // 100 and 90 held, two requests for 10 get 100 and 110, and the second is undone.
    if (bytes.fetch_add(size) + size <= limit)
        return true;
    bytes -= size;
    return false;
}

// Slots are allocated in chunks, by the thread that needs the first slot of a chunk.
uint32_t NodeCache::addSlot()
{
    uint32_t number = live.load();
    do {
        // The chunk must exist before `live` is raised, because `clear` and `forEachNode` visit
        // the numbers below `live`.
        std::atomic<Slot *> &chunk = chunks[number >> chunkBits];
        if (!chunk.load(std::memory_order_acquire)) {
            Slot *made = new Slot[1 << chunkBits], *none = nullptr;
            if (!chunk.compare_exchange_strong(none, made))
                delete[] made;
        }
    } while (!live.compare_exchange_weak(number, number + 1));
    return number;
}

// Returns false if somebody reads the slot.
bool NodeCache::close(Slot &slot)
{
    uint32_t nobody = 0;
    return slot.pins.compare_exchange_strong(nobody, Slot::closed, std::memory_order_acquire);
}

void NodeCache::drop(Slot &slot)
{
    slot.id = 0;
    if (!slot.data)
        return;
    free(slot.data);
    slot.data = nullptr;
    giveBack(slot.bytes);
    nodes--;
    slot.bytes = 0;
}

bool NodeCache::makeRoom(Slot &slot, size32_t size)
{
    slot.id = 0;
    // A buffer of the same size is reused without new accounting, unless a lowered limit has left
    // the cache too full.
    if (slot.bytes == size && bytes.load(std::memory_order_relaxed) <= limit.load(std::memory_order_relaxed))
        return true;
    drop(slot);
    if (!reserve(size))
        return false;
    slot.data = static_cast<byte *>(malloc(size + nodeSlack));
    if (!slot.data) {
        giveBack(size);
        return false;
    }
    memset(slot.data + size, 0, nodeSlack);
    slot.bytes = size;
    nodes++;
    return true;
}

NodeCache::Slot *NodeCache::claim(size32_t size, uint32_t &place)
{
    const uint64_t most = limit.load(std::memory_order_relaxed);
    if (size > most)
        return nullptr;
    // The last chunk is left out, so threads that pass the check below together and overshoot it
    // still get a valid number.
    const uint64_t maxSlots = std::min(most / keyfile::minNodeSize, uint64_t(numChunks - 1) << chunkBits);
    for (uint64_t tries = 0;; tries++) {
        const uint32_t inUse = live.load(std::memory_order_relaxed);
        const bool grows = inUse < maxSlots && bytes.load(std::memory_order_relaxed) + size <= most;
        // It takes two rounds because the first may only clear `used` marks. Without slots this
        // returns before the modulo by 0.
        if (!grows && tries >= 2 * uint64_t(inUse))
            return nullptr;
        const uint32_t number = grows ? addSlot() : hand.fetch_add(1, std::memory_order_relaxed) % inUse;
        Slot &slot = at(number);
        if (slot.used.load(std::memory_order_relaxed)) {
            slot.used.store(false, std::memory_order_relaxed);
            continue;
        }
        if (!close(slot))
            continue;
        if (makeRoom(slot, size)) {
            place = number + 1;
            return &slot;
        }
        leaveEmpty(slot);
    }
}

void NodeCache::open(Slot &slot, uint64_t id, uint32_t fileIdx)
{
    slot.id = id;
    slot.fileIdx = fileIdx;
    // Subtracting instead of storing preserves pins that `find` adds for a moment: closed + 1
    // becomes 2, and the finder then removes its own.
    slot.pins.fetch_sub(Slot::closed - 1, std::memory_order_release);
}

void NodeCache::setLimit(uint64_t newLimit)
{
    // Slots pinned at this moment keep their nodes, so `bytes` can stay above the new limit for a
    // while.
    if (limit.exchange(newLimit) > newLimit)
        clear();
}

bool NodeCache::clear()
{
    bool any = false;
    for (uint32_t number = 0, end = live.load(); number < end; number++) {
        Slot &slot = at(number);
        if (!close(slot))
            continue;
        any |= slot.data != nullptr;
        drop(slot);
        leaveEmpty(slot);
    }
    return any;
}
