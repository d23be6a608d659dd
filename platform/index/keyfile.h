// One open index file: its nodes, checked before anyone sees them. Safe from any thread.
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

// The node that a reader looks at: in the mapped file, pinned in a cache, or in a buffer of the reader's own.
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

// All branches of a file. Counts in the branch cache while anyone holds it.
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

class BloomFilters;
class KeyFilter;

class KeyFile
{
public:
    // Either of them.
    KeyFile(const char *name, unsigned fileIdx, IMappedFile *mapping, IFileIO *file, size32_t blockedReadSize);
    ~KeyFile();

    FileTail tail;

    const char *queryName() const { return name.c_str(); }
    unsigned nodeSize() const { return tail.head.nodeSize; }
    uint32_t nodeAt(offset_t offset) const { return uint32_t(offset >> nodeShift); }
    offset_t offsetOf(uint32_t node) const { return offset_t(node) << nodeShift; }
    uint64_t size() const { return offsetOf(numNodes); }

    // Fails when that node is of another type. Only for a leaf is that left to checkType, so that nobody waits for its
    // memory before he reads it.
    void open(NodeRef &ref, NodeType type, uint32_t node, IndexStats &stats);
    void checkType(NodeRef &ref, NodeType type) const;
    // Null: they do not fit into the cache and are opened one by one.
    BranchUse *getBranches(IndexStats &stats);
    bool dropBranches(); // true when there were any
    // The following nodes, of a mapped file, before they are needed.
    void bringNear(uint32_t node, unsigned count);
    bool isMapped() const { return mapped != nullptr; }
    // A mapped file is read as it is: what was read of it counts only if it is still whole after that.
    void checkWhole() const
    {
        std::atomic_thread_fence(std::memory_order_acquire);
        if (__atomic_load_n(presentBuild, __ATOMIC_RELAXED) != tail.head.build)
            throwDamaged(numNodes - 1);
    }
    // Where a node of a mapped file ends at the latest; one that was copied never leaves its bounds.
    const byte *endOfNodes() const { return nodesEnd; }
    // Whether a mapped file was changed in place. If so, its nodes are checked again before they are read. Called by
    // one thread at a time.
    void noticeChange();

    // Of a blob node, or one that is built like it.
    void expand(const BlobView &blobs, unsigned slot, uint32_t node, size32_t &size, NodeBuffer &out) const;
    // Of those that no cache keeps.
    void readAside(NodeRef &ref, NodeType type, offset_t offset) const;
    IPropertyTree *getMetadata();
    // False: a bloom filter knows that no row has the wanted values.
    bool mayHold(const KeyFilter &filter, IndexStats &stats) { return !tail.bloom || askBlooms(filter, stats); }

    bool preload(offset_t offset, NodeType type);
    void reportWarm(ICacheInfoRecorder &recorder); // what is not in the slots of a cache

    [[noreturn]] void throwDamaged(uint32_t node) const;
    [[noreturn]] void throwInvalid(const char *reason) const;

private:
    bool askBlooms(const KeyFilter &filter, IndexStats &stats);
    struct Block
    {
        offset_t start;
        std::string bytes;
    };

    void readEnds();
    bool isPlausible() const;
    void read(offset_t offset, uint64_t size, byte *out) const;
    void readInBlocks(offset_t offset, uint64_t size, byte *out) const;
    std::shared_ptr<const Block> getBlock(offset_t start) const;
    void check(const byte *node, uint32_t number, unsigned span) const;
    unsigned spanOf(const byte *node, uint32_t number) const;
    const byte *openMapped(uint32_t node, IndexStats::Cache &stats);
    void openCached(NodeRef &ref, NodeCacheKind kind, uint32_t node, IndexStats::Cache &stats);
    void noteLoad(uint32_t node, uint64_t start, uint64_t fetched, IndexStats::Cache &stats) const;
    void loadBranches(IndexStats &stats) NEEDS_LOCK(branchLock); // unless they do not fit into the cache
    void checkBranches(const byte *block, uint64_t size) const;

    const std::string name;
    const unsigned fileIdx;
    const uint32_t id; // of this open file, never used again
    const Linked<IMappedFile> mapping;
    const Linked<IFileIO> file;
    const size32_t blockSize;
    const byte *mapped = nullptr;
    const uint64_t *presentBuild = &tail.head.build; // as it stands at the end of a mapped file now
    const byte *nodesEnd = reinterpret_cast<const byte *>(UINTPTR_MAX);
    unsigned nodeShift = 0;
    uint32_t numNodes = 0;
    std::unique_ptr<std::atomic<uint32_t>[]> places;  // of each node: the cache and slot that held it last
    std::unique_ptr<std::atomic<uint64_t>[]> checked; // of a mapped file: a bit for each node

    Singleton<BloomFilters> blooms;
    std::atomic<uint64_t> refusedBranches{0}; // their size, when they did not fit into the cache
    Mutex branchLock;                         // held while they are loaded; taken before those of cores
    Owned<BranchBlock> branches GUARDED_BY(branchLock);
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
