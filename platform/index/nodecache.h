// Caches of index nodes, which hold them as they are in the file.
//
// A cache is an array of slots that never move. A slot holds one node, and everybody who reads the node pins the slot.
// The file remembers which slot held a node last. To find the node again, pin this slot and check whether it still
// holds the node: a hit takes neither a lock nor a hash table.
//
// After a miss, the clock hand looks for a slot that is not pinned and was not used since the hand last came by. The
// slot is closed while the node is read into it. Nobody waits for the read of another thread: two threads may read the
// same node, which does no harm.
//
// Nodes that are larger than the node size are not cached.
#pragma once

#include "platform/index/keyindex.h"
#include "platform/threads/sharedcount.h"
#include <atomic>
#include <cstdlib>
#include <memory>

class NodeCache
{
public:
    struct alignas(64) Slot
    {
        static constexpr uint32_t closed = 1u << 31; // a bit of `pins`: the slot is being changed

        std::atomic<uint32_t> pins{0};
        std::atomic<bool> used{false};
        uint32_t bytes = 0;
        uint32_t fileIdx = 0;
        uint64_t id = 0; // KeyFile::id and the number of the node; 0: the slot is empty
        byte *data = nullptr;
    };
    static void unpin(Slot &slot) { slot.pins.fetch_sub(1, std::memory_order_release); }

    constexpr NodeCache(const char *kind, uint64_t limit) : kind(kind), limit(limit) {}

    // Returns the slot, pinned, or null if it does not hold the node. `place` is its number from 1 on; 0: none is
    // known.
    Slot *find(uint32_t place, uint64_t id)
    {
        if (!place)
            return nullptr;
        Slot &slot = at(place - 1);
        if (!(slot.pins.fetch_add(1, std::memory_order_acquire) & Slot::closed) && slot.id == id) {
            if (!slot.used.load(std::memory_order_relaxed))
                slot.used.store(true, std::memory_order_relaxed);
            return &slot;
        }
        unpin(slot);
        return nullptr;
    }
    // Returns a closed slot with room for a node, or null. Pass it to `open` or `leaveEmpty` afterwards.
    Slot *claim(size32_t size, uint32_t &place);
    static void open(Slot &slot, uint64_t id, uint32_t fileIdx); // the caller has it pinned then
    static void leaveEmpty(Slot &slot) { slot.pins.fetch_sub(Slot::closed, std::memory_order_release); }

    void setLimit(uint64_t newLimit);
    bool isOn() const { return limit.load(std::memory_order_relaxed) != 0; }
    bool clear(); // returns true if anything was in it
    // Reserves memory for nodes that are kept outside the slots. Returns false if that would exceed the limit.
    bool reserve(uint64_t size);
    bool hasRoom(uint64_t size) const
    {
        return bytes.load(std::memory_order_relaxed) + size <= limit.load(std::memory_order_relaxed);
    }
    void giveBack(uint64_t size) { bytes -= size; }
    template <class F> void forEachNode(F visit)
    {
        for (uint32_t number = 0, end = live.load(); number < end; number++) {
            Slot &slot = at(number);
            if (!(slot.pins.fetch_add(1, std::memory_order_acquire) & Slot::closed) && slot.id)
                visit(slot);
            unpin(slot);
        }
    }

    const char *const kind;
    std::atomic<uint64_t> limit;
    std::atomic<uint64_t> bytes{0}, nodes{0}; // held at present
    SharedCount hits, misses;                 // since the start or the last reset

private:
    static constexpr uint32_t chunkBits = 15, numChunks = 1 << 11;

    Slot &at(uint32_t number)
    {
        return chunks[number >> chunkBits].load(std::memory_order_acquire)[number & ((1 << chunkBits) - 1)];
    }
    bool close(Slot &slot);
    bool makeRoom(Slot &slot, size32_t size);
    void drop(Slot &slot);
    uint32_t addSlot();

    alignas(64) std::atomic<uint32_t> hand{0};
    alignas(64) std::atomic<uint32_t> live{0}; // how many slots were ever used
    std::atomic<Slot *> chunks[numChunks]{};
};

enum NodeCacheKind
{
    BranchCache,
    LeafCache,
    BlobCache,
    NumNodeCaches
};
extern NodeCache nodeCaches[NumNodeCaches];

struct FreeNodes
{
    void operator()(byte *nodes) const { free(nodes); }
};
using NodeBuffer = std::unique_ptr<byte, FreeNodes>;

constexpr size_t nodeSlack = 8; // how many bytes after a node its readers may read
// If there is no memory, empties the caches and tries again, unless `flushKeyvexCacheOnOOM` is off.
NodeBuffer allocateNodes(size_t size);
