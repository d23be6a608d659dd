// Nodes of index files in memory, as they are in the file.
//
// A cache is an array of slots that never move. A slot holds one node, and is pinned by all who read it. Who wants a
// node remembers which slot held it last, pins that, and looks whether it still does: a hit takes no lock and no hash.
// After a miss the clock hand looks for a slot that is neither pinned nor was used since its last round, which is then
// closed while the node is read into it. Nobody waits for another's read: two may read the same node, which is
// harmless.
//
// A node wider than the node size is not kept.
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
        static constexpr uint32_t closed = 1u << 31; // in `pins`: being changed

        std::atomic<uint32_t> pins{0};
        std::atomic<bool> used{false};
        uint32_t bytes = 0;
        uint32_t fileIdx = 0;
        uint64_t id = 0; // number of the open file, then of the node; 0 = none
        byte *data = nullptr;
    };
    static void unpin(Slot &slot) { slot.pins.fetch_sub(1, std::memory_order_release); }

    constexpr NodeCache(const char *kind, uint64_t limit) : kind(kind), limit(limit) {}

    // Pinned. Null: it is not there. `place` is the number of a slot, from 1; 0 = none.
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
    // A closed slot with room for a node; null when there is none. Goes back through `open` or `leaveEmpty`.
    Slot *claim(size32_t size, uint32_t &place);
    static void open(Slot &slot, uint64_t id, uint32_t fileIdx); // for all, pinned by the caller
    static void leaveEmpty(Slot &slot) { slot.pins.fetch_sub(Slot::closed, std::memory_order_release); }

    void setLimit(uint64_t newLimit);
    bool isOn() const { return limit.load(std::memory_order_relaxed) != 0; }
    bool clear(); // true when anything went
    // For nodes that are kept outside the slots. False: over the limit.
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
    std::atomic<uint64_t> bytes{0}, nodes{0}; // held now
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
    alignas(64) std::atomic<uint32_t> live{0}; // slots that were ever used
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

constexpr size_t nodeSlack = 8; // bytes behind a node that its readers may touch
// Empties the caches, if so set, before it fails.
NodeBuffer allocateNodes(size_t size);
