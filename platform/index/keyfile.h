// An open index file. It checks each node before anyone reads it. Any thread can use it.
#pragma once

#include "platform/index/format.h"
#include "platform/index/indexstats.h"
#include "platform/index/leafdirectory.h"
#include "platform/io/file.h"
#include "platform/threads/bycore.h"
#include "platform/threads/lock.h"
#include <string>

class ICacheInfoRecorder;

namespace keyfile {

// Refers to the node that a reader is looking at: in the mapped file, pinned in a cache, or in the reader's own buffer.
class NodeRef
{
public:
    NodeRef() = default;
    NodeRef(NodeRef &&) = delete;
    ~NodeRef() { release(); }

    const byte *get() const { return node; }
    bool holds(uint32_t wanted) const { return node && number == wanted; }
    bool isPinned() const { return pinned != nullptr; }
    void release()
    {
        if (pinned)
            NodeCache::unpin(*pinned);
        pinned = nullptr;
        node = nullptr;
    }

private:
    friend class KeyFile;
    byte *ownRoom(size_t size);

    const byte *node = nullptr;
    uint32_t number = 0;
    NodeCache::Slot *pinned = nullptr;
    NodeBuffer own;
    size_t ownSize = 0;
};

// Holds all branches of a file in memory. They count against the branch cache as long as anyone holds them.
class BranchBlock final : public CInterface
{
public:
    explicit BranchBlock(uint64_t reserved) : size(reserved) {}
    ~BranchBlock() override { nodeCaches[BranchCache].giveBack(size); }
    const byte *get() const { return nodes.get(); }

    NodeBuffer nodes;
    LeafDirectory leaves;

private:
    const uint64_t size;
};
using BranchUse = CoreUse<BranchBlock>;
// Hold one of these locks to look at branches without a reference. Whoever drops branches, because there is no memory,
// waits for it. So do not allocate memory meanwhile.
extern ByCore<BriefMutex, 16> branchLooks;

class BloomFilters;
class KeyFilter;

class KeyFile
{
public:
    // Takes either a mapping or a file; the other one is null. `origin` is told of damage; borrowed, or null.
    KeyFile(const char *name, unsigned fileIdx, IMappedFile *mapping, IFileIO *file, size32_t blockedReadSize,
            IDelayedFile *origin);
    ~KeyFile();

    FileTail tail;

    const char *queryName() const { return name.c_str(); }
    unsigned nodeSize() const { return tail.head.nodeSize; }
    uint32_t nodeAt(offset_t offset) const { return uint32_t(offset >> nodeShift); }
    offset_t offsetOf(uint32_t node) const { return offset_t(node) << nodeShift; }
    uint64_t size() const { return offsetOf(numNodes); }

    // Throws if the node has another type. If a leaf is wanted, the caller has to check that with `checkType` when it
    // begins to read the leaf: looking earlier would mean waiting for its memory.
    void open(NodeRef &ref, NodeType type, uint32_t node, IndexStats &stats);
    void checkType(NodeRef &ref, NodeType type) const;
    // Returns null if they do not fit into the cache. Then they are opened one by one.
    BranchUse *getBranches(IndexStats &stats);
    bool dropBranches(); // returns true if there were any
    // Returns null unless they are in memory. For callers who hold one of `branchLooks`, until they leave it.
    const BranchBlock *queryBranches() const { return shownBranches.load(std::memory_order_acquire); }
    // Returns null unless the file is mapped and this node was checked.
    const byte *queryChecked(uint32_t node) const
    {
        return mapped && isChecked(node) ? mapped + offsetOf(node) : nullptr;
    }
    // Has the system read nodes of a mapped file before they are needed.
    void bringNear(uint32_t node, unsigned count);
    bool isMapped() const { return mapped != nullptr; }
    // Throws if a mapped file was overwritten. Its bytes are read where they are and may change at any time, so call
    // this after reading them and before using the result.
    void checkWhole() const
    {
        if (!isWhole())
            throwDamaged(numNodes - 1);
    }
    bool isWhole() const
    {
        std::atomic_thread_fence(std::memory_order_acquire);
        return __atomic_load_n(presentBuild, __ATOMIC_RELAXED) == tail.head.build;
    }
    // Nodes of a mapped file may not be read beyond this address, whatever they say. A copied node was checked and
    // cannot change, so there is no such limit for it.
    const byte *endOfNodes() const { return nodesEnd; }
    // If a mapped file was changed in place, its nodes are checked again before they are read. One thread at a time may
    // call this.
    void noticeChange();

    // Unpacks a value of a blob node. Nodes of Bloom filters and of metadata are built in the same way.
    void expand(const BlobView &blobs, unsigned slot, uint32_t node, size32_t &size, NodeBuffer &out) const;
    // Reads a node that no cache keeps.
    void readAside(NodeRef &ref, NodeType type, offset_t offset) const;
    IPropertyTree *getMetadata();
    // Returns false if a Bloom filter knows that no row has the wanted values.
    bool mayHold(const KeyFilter &filter, IndexStats &stats) { return !tail.bloom || askBlooms(filter, stats); }

    bool preload(offset_t offset, NodeType type);
    void reportWarm(ICacheInfoRecorder &recorder); // reports nodes that are in memory, but not in a cache

    [[noreturn]] void throwDamaged(uint32_t node) const;
    [[noreturn]] void throwInvalid(const char *reason) const;

private:
    bool askBlooms(const KeyFilter &filter, IndexStats &stats);
    struct Block
    {
        offset_t start;
        std::string bytes;
    };

    [[noreturn]] void throwUnusable(const char *reason) const;
    [[noreturn]] void throwDamage(int code, const char *message) const;
    void readEnds();
    bool isPlausible() const;
    void read(offset_t offset, uint64_t size, byte *out) const;
    void readInBlocks(offset_t offset, uint64_t size, byte *out) const;
    std::shared_ptr<const Block> getBlock(offset_t start) const;
    void check(const byte *node, uint32_t number, unsigned span) const;
    unsigned spanOf(const byte *node, uint32_t number) const;
    const byte *openMapped(uint32_t node, IndexStats::Cache &stats);
    void checkMapped(uint32_t node, IndexStats::Cache &stats);
    bool isChecked(uint32_t node) const { return checked[node / 64].load(std::memory_order_relaxed) >> node % 64 & 1; }
    void openCached(NodeRef &ref, NodeCacheKind kind, uint32_t node, IndexStats::Cache &stats);
    void noteLoad(uint32_t node, uint64_t start, uint64_t fetched, IndexStats::Cache &stats) const;
    // Leaves `branches` null if they do not fit into the cache.
    void loadBranches(IndexStats &stats) NEEDS_LOCK(branchLock);
    void checkBranches(const byte *block, uint64_t size) const;

    const std::string name;
    const unsigned fileIdx;
    const uint32_t id; // of this open file; no later one gets the same number
    const Linked<IMappedFile> mapping;
    const Linked<IFileIO> file;
    IDelayedFile *const origin;
    const size32_t blockSize;
    const byte *mapped = nullptr;
    const uint64_t *presentBuild = &tail.head.build; // the number that is at the end of a mapped file now
    const byte *nodesEnd = reinterpret_cast<const byte *>(UINTPTR_MAX);
    unsigned nodeShift = 0;
    uint32_t numNodes = 0;
    std::unique_ptr<std::atomic<uint32_t>[]> places;  // for each node the cache and the slot that held it last
    std::unique_ptr<std::atomic<uint64_t>[]> checked; // a bit for each node of a mapped file

    Singleton<BloomFilters> blooms;
    std::atomic<uint64_t> refusedBranches{0}; // their size, if they did not fit into the cache
    Mutex branchLock;                         // held while branches are loaded; taken before the lock of a core
    Owned<BranchBlock> branches GUARDED_BY(branchLock);
    std::atomic<const BranchBlock *> shownBranches{nullptr}; // the same, for `queryBranches`
    struct CoreBranches
    {
        BriefMutex lock;
        Owned<BranchUse> use GUARDED_BY(lock);
    };
    ByCore<CoreBranches, 16> coreBranches;
    alignas(coreSpacing) mutable BriefMutex lastBlockLock;
    mutable std::shared_ptr<const Block> lastBlock GUARDED_BY(lastBlockLock);
};

} // namespace keyfile
