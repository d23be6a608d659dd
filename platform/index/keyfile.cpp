/*
 * Opens an index file through a mapping or through plain reads, and checks nodes before handing
 * them out. The constructor reads the head and the tail first, because the node size, the node
 * count and the build number come from there. `open` then takes one of two paths: a mapped node is
 * checked in place and remembered in a bitmap, any other is copied into a cache slot or the
 * reader's own buffer and checked there. Branches can bypass both, since `getBranches` loads them
 * as one block that readers share until `dropBranches` lets it go.
 */
#include "platform/index/keyfile.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/core/errorof.h"
#include "platform/index/bloom.h"
#include "platform/index/keycache.h"
#include "platform/index/settings.h"
#include "platform/observe/eventrecorder.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"
#include <bit>
#include <lz4.h>
#include <sys/mman.h>

namespace keyfile {

// Growing replaces the buffer and loses its contents, so nothing may still point into it. The
// buffer does not shrink, so later nodes can reuse it without a new allocation.
byte *NodeRef::ownRoom(size_t size)
{
    if (size > ownSize) {
        own = allocateNodes(size);
        ownSize = size;
    }
    return own.get();
}

// All types other than branches and leaves share the blob cache.
static NodeCacheKind cacheFor(NodeType type)
{
    return type == NodeBranch ? BranchCache : type == NodeLeaf ? LeafCache : BlobCache;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

static std::atomic<uint32_t> lastFileId{0};

KeyFile::KeyFile(const char *name, unsigned fileIdx, IMappedFile *mapping, IFileIO *file, size32_t blockedReadSize,
                 IDelayedFile *origin)
    : name(name), fileIdx(fileIdx), id(++lastFileId), mapping(mapping), file(file), origin(origin),
      blockSize(blockedReadSize)
{
    // Has to come first: the sizes of the arrays below depend on `numNodes`. `mapped` is still
    // null here, which is why `read` looks at `mapping` instead.
    readEnds();
    if (mapping) {
        mapped = mapping->queryData();
        // The last node holds the tail, so the others end where it begins: with 10 nodes of 8192
        // bytes, at offset 73728.
        nodesEnd = mapped + offsetOf(numNodes - 1);
        // Points into the mapping and not at the copy in `tail`, so that `isWhole` sees it when
        // another build is written over the file.
        presentBuild = reinterpret_cast<const uint64_t *>(nodesEnd + offsetof(FileHead, build));
        // All bits begin as 0, so a node is checked when it is first opened. 130 nodes get 130 /
        // 64 + 1 = 3 words.
        checked = std::make_unique<std::atomic<uint64_t>[]>(numNodes / 64 + 1);
        // Without this, each page fault also reads the pages around it.
        madvise(const_cast<byte *>(mapped), mapping->querySize(), MADV_RANDOM);
    } else {
        places = std::make_unique<std::atomic<uint32_t>[]>(numNodes);
    }
    if (queryEventRecorder().isRecording())
        queryEventRecorder().recordFile(fileIdx, name, size());
}

// Defined here because the header only declares `BloomFilters`, and deleting one needs the whole
// type.
KeyFile::~KeyFile() { delete blooms.detach(); }

void KeyFile::noticeChange()
{
    if (!mapped || !mapping->wasChanged())
        return;
    logOperatorWarning(
        "Index %s was changed while it was open: its nodes are checked again. Replace the file instead of changing it",
        queryName());
    // Only the marks are cleared. The mapping stays where it is, so pointers that readers hold
    // still lead to mapped memory, and `openMapped` sends each node through `checkMapped` again.
    for (uint32_t word = 0; word <= numNodes / 64; word++)
        checked[word].store(0, std::memory_order_relaxed);
}

void KeyFile::readEnds()
{
    const uint64_t fileSize = mapping ? mapping->querySize() : file->size();
    FileHead head;
    // There has to be room for a head and a tail, each in a node of its own.
    if (fileSize < 2 * minNodeSize)
        throwUnusable("too short");
    read(0, sizeof(head), reinterpret_cast<byte *>(&head));
    if (!isHead(head))
        throwUnusable("not an index");
    // Nodes are counted in 32 bits, so a file with more of them is refused before `numNodes` could
    // lose its upper bits.
    if (fileSize % head.nodeSize || fileSize / head.nodeSize > UINT32_MAX)
        throwUnusable("cut off");
    // Lets shifts replace divisions, which needs a node size that is a power of two: 8192 gives
    // 13, and node 3 begins at 3 << 13 = 24576.
    nodeShift = std::countr_zero(head.nodeSize);
    numNodes = uint32_t(fileSize >> nodeShift);
    read(fileSize - head.nodeSize, sizeof(tail), reinterpret_cast<byte *>(&tail));
    // The tail repeats the head, so a file that lost its end at a node boundary is found out here.
    // `isPlausible` has to come last: it uses the node size in `tail`, which is known to equal
    // that of the head only after the comparison.
    if (memcmp(&tail.head, &head, sizeof(head)) || tail.hash != hashOf(tail) || !isPlausible())
        throwUnusable("cut off or damaged at its end");
}

// Checks the offsets and sizes in the tail that other methods use without looking again. Offset 0
// stands for "none", as the head is there, and the tail itself is not accepted as a target. An
// index without rows needs no root, but with rows the first branch may not lie behind the root,
// because `loadBranches` subtracts one from the other.
bool KeyFile::isPlausible() const
{
    const uint64_t end = offsetOf(numNodes - 1);
    auto isNode = [&](uint64_t offset) { return offset && offset < end && offset % nodeSize() == 0; };
    auto isNodeOrNone = [&](uint64_t offset) { return !offset || isNode(offset); };
    bool hasTree = !tail.rows || (isNode(tail.root) && isNode(tail.firstBranch) && tail.firstBranch <= tail.root &&
                                  tail.depth && tail.depth <= 32);
    return hasTree && isNodeOrNone(tail.metadata) && isNodeOrNone(tail.bloom) && tail.largestRow <= maxRowSize &&
           tail.keyedSize <= tail.largestRow && tail.partitionBytes <= tail.keyedSize &&
           (!tail.fixedRow || (tail.fixedRow >= tail.keyedSize && tail.fixedRow <= maxRowSize));
}

void KeyFile::throwDamaged(uint32_t node) const
{
    StringBuffer message;
    message.appendFormat("Index %s is damaged at offset %llu", queryName(), (unsigned long long)offsetOf(node));
    throwDamage(errorDamagedIndex, message.text());
}

// The file was published as an index, so its ends were written correctly.
void KeyFile::throwUnusable(const char *reason) const
{
    StringBuffer message;
    message.appendFormat("Index %s is not a valid index file (%s)", queryName(), reason);
    throwDamage(errorNoIndex, message.text());
}

// Tells `origin` before throwing, so that the damage is noted even if the caller swallows the
// exception. The cast makes the thrown pointer an `IPassingFailure *`, the type that handlers are
// matched against.
void KeyFile::throwDamage(int code, const char *message) const
{
    if (origin)
        origin->noteDamage(message);
    throw static_cast<IPassingFailure *>(new ErrorOf<IPassingFailure>(MSGAUD_none, code, message));
}

// Unlike `throwUnusable`, this does not report damage to `origin`.
void KeyFile::throwInvalid(const char *reason) const
{
    throwErrorf(errorNoIndex, "Index %s is not a valid index file (%s)", queryName(), reason);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

void KeyFile::read(offset_t offset, uint64_t size, byte *out) const
{
    if (mapping) {
        // Checked before copying, since touching a mapping beyond its end would raise a signal and
        // not an exception.
        if (offset + size > mapping->querySize())
            throwDamaged(nodeAt(offset));
        memcpy(out, mapping->queryData() + offset, size);
        return;
    }
    if (blockSize)
        return readInBlocks(offset, size, out);
    while (size) {
        // One call reads at most 1 GiB, so that the length fits into `size32_t`: 2.5 GiB take
        // three calls. A short read counts as damage, because callers ask only for bytes that the
        // file should have.
        size32_t part = size32_t(std::min<uint64_t>(size, 0x40000000));
        if (file->read(offset, part, out) != part)
            throwDamaged(nodeAt(offset));
        offset += part;
        size -= part;
        out += part;
    }
}

// Puts the wanted bytes together from whole blocks. With blocks of 65536 bytes, a read of 65536
// bytes at 70000 takes 61072 bytes from the block at 65536, and the other 4464 from the block at
// 131072.
void KeyFile::readInBlocks(offset_t offset, uint64_t size, byte *out) const
{
    while (size) {
        std::shared_ptr<const Block> block = getBlock(offset / blockSize * blockSize);
        const uint64_t from = offset - block->start;
        // A block at the end of the file may be short or empty. Without this check the subtraction
        // below would wrap around, or the loop would never advance.
        if (from >= block->bytes.size())
            throwDamaged(nodeAt(offset));
        const uint64_t part = std::min<uint64_t>(size, block->bytes.size() - from);
        memcpy(out, block->bytes.data() + from, part);
        offset += part;
        size -= part;
        out += part;
    }
}

// Remembers one block, so that reads of neighbouring nodes share it. The lock is not held during
// the read: two threads may read the same block, and the later one replaces the other's. The
// shared pointer keeps a replaced block alive for whoever still copies from it.
std::shared_ptr<const KeyFile::Block> KeyFile::getBlock(offset_t start) const
{
    {
        LockScope hold(lastBlockLock);
        if (lastBlock && lastBlock->start == start)
            return lastBlock;
    }
    auto block = std::make_shared<Block>(Block{start, std::string(blockSize, '\0')});
    // Keeps only what was really read, so that `readInBlocks` can tell the end of the file from
    // zeros.
    block->bytes.resize(file->read(start, blockSize, block->bytes.data()));
    LockScope hold(lastBlockLock);
    lastBlock = block;
    return block;
}

unsigned KeyFile::spanOf(const byte *node, uint32_t number) const
{
    const uint32_t span = load<NodeHeader>(node).span;
    // A node has to end before the tail: of 10 nodes, number 7 may span 2 at most. For the tail
    // itself no span is accepted.
    if (!span || span > numNodes - 1 - number)
        throwDamaged(number);
    return span;
}

// `span` tells how much room there is for the node. The file may have changed since, and name another span now.
void KeyFile::check(const byte *node, uint32_t number, unsigned span) const
{
    const NodeHeader header = load<NodeHeader>(node);
    // The order matters: the lengths are compared before the hash and the views look at the
    // contents. The number and the build go into the hash, so an intact node from another place or
    // another build is refused too.
    bool isValid = header.span == span && header.used >= sizeof(header) && header.used <= offsetOf(header.span) &&
                   header.hash == hashOf(node, nodeSize(), number, tail.head.build);
    if (isValid && header.type == NodeLeaf)
        isValid = LeafView::isValid(node, tail);
    else if (isValid && header.type == NodeBranch)
        isValid = BranchView::isValid(node, number, tail);
    else if (isValid)
        isValid = BlobView::isValid(node);
    if (!isValid)
        throwDamaged(number);
}

// Looks at the build number before it trusts the bit, because the bit says only that the node was
// good when it was checked.
inline const byte *KeyFile::openMapped(uint32_t node, IndexStats::Cache &stats)
{
    checkWhole();
    if (isChecked(node))
        stats.hits++;
    else
        checkMapped(node, stats);
    return mapped + offsetOf(node);
}

void KeyFile::open(NodeRef &ref, NodeType type, uint32_t node, IndexStats &stats)
{
    // The cheap way for a reader that stays on a node. It relies on `ref` never keeping a node
    // that failed its check.
    if (ref.holds(node))
        return;
    ref.release();
    // Node 0 is the head and the last one is the tail; neither can be opened as a node.
    if (!node || node >= numNodes - 1)
        throwDamaged(node);
    const NodeCacheKind kind = cacheFor(type);
    if (mapped)
        ref.node = openMapped(node, stats.caches[kind]);
    else
        openCached(ref, kind, node, stats.caches[kind]);
    // Set only after loading has succeeded. If that throws, `ref.node` is still null, so `holds`
    // returns false whatever the number is.
    ref.number = node;
#pragma GCC unroll 16
    for (unsigned line = 0; line < 16; line++) // in a leaf these are usually its keys and positions
        __builtin_prefetch(ref.node + line * 64);
    __builtin_prefetch(ref.node + minNodeSize); // the rows usually begin on another page
    if (type != NodeLeaf)
        checkType(ref, type);
}

void KeyFile::checkType(NodeRef &ref, NodeType type) const
{
    if (ref.node[0] == type)
        return;
    const uint32_t node = ref.number;
    // Without this, the next `open` with the same number would find that `ref` holds the node and
    // return it without an error.
    ref.release();
    throwDamaged(node);
}

void KeyFile::checkMapped(uint32_t node, IndexStats::Cache &stats)
{
    const byte *at = mapped + offsetOf(node);
    const uint64_t start = cycleCount();
    bringNear(node, 1); // reads the whole node at once, not page by page
    // The first access to the node's bytes, so waiting for the file falls before `fetched` and
    // counts as reading.
    const unsigned span = spanOf(at, node);
    const uint64_t fetched = cycleCount();
    check(at, node, span);
    // Marked only after `check` has passed. 64 nodes share a word, so the bit is set atomically:
    // node 130 is bit 2 of word 2. Two threads may check the same node at once, which costs time
    // but gives the same bit.
    checked[node / 64].fetch_or(1ull << node % 64, std::memory_order_relaxed);
    noteLoad(node, start, fetched, stats);
}

void KeyFile::bringNear(uint32_t node, unsigned count)
{
    // Stops at the end of the file. `node` has to be less than `numNodes`, or the subtraction
    // wraps around.
    count = std::min(count, numNodes - node);
    madvise(const_cast<byte *>(mapped) + offsetOf(node), offsetOf(count), MADV_WILLNEED);
}

// Tries the slot where the node was last, then loads it. The node stays in the cache only if a
// slot was free to claim and it spans one node; otherwise it lives in the buffer of `ref`, and the
// next reader loads it again.
void KeyFile::openCached(NodeRef &ref, NodeCacheKind kind, uint32_t node, IndexStats::Cache &stats)
{
    NodeCache &cache = nodeCaches[kind];
    // The file's number is in the upper half, so equal node numbers of different files, or of one
    // file opened twice, give different ids.
    const uint64_t cacheId = uint64_t(id) << 32 | node;
    // A blob id may name a node that another cache holds.
    const uint32_t lastPlace = places[node].load(std::memory_order_relaxed);
    // One number holds both cache and slot: with 3 caches, slot 5 of cache 1 is 5 * 3 + 1 = 16,
    // and 16 % 3 and 16 / 3 give them back. The slot may have been reused since, so the id goes
    // along to `find`.
    ref.pinned = lastPlace % NumNodeCaches == kind ? cache.find(lastPlace / NumNodeCaches, cacheId) : nullptr;
    if (ref.pinned) {
        ref.node = ref.pinned->data;
        stats.hits++;
        if (queryEventRecorder().isRecording())
            queryEventRecorder().record(EventNodeHit, fileIdx, offsetOf(node), nodeSize(), 0);
        return;
    }

    struct Claim // gives the slot back if the node cannot be loaded
    {
        ~Claim()
        {
            if (slot)
                NodeCache::leaveEmpty(*slot);
        }
        NodeCache::Slot *slot;
    };
    const uint64_t start = cycleCount();
    uint32_t place;
    Claim claim{cache.claim(nodeSize(), place)};
    byte *into = claim.slot ? claim.slot->data : ref.ownRoom(nodeSize());
    read(offsetOf(node), nodeSize(), into);
    const unsigned span = spanOf(into, node);
    const bool isKept = claim.slot && span == 1;
    // The span is known only after the first part was read. A slot has room for one node, so a
    // longer one is read again from its start into the reader's buffer, which may just have been
    // replaced. `claim` gives its slot back on return.
    if (span > 1) {
        into = ref.ownRoom(offsetOf(span));
        read(offsetOf(node), offsetOf(span), into);
    }
    const uint64_t fetched = cycleCount();
    check(into, node, span);
    if (isKept) {
        // Hands the slot from `claim` to `ref`, so that the destructor of `claim` does not empty
        // it. This comes after `check`, so other threads cannot find a damaged node in the cache.
        ref.pinned = std::exchange(claim.slot, nullptr);
        NodeCache::open(*ref.pinned, cacheId, fileIdx);
        // Other threads find the slot by its place, so the slot has to be complete before.
        places[node].store(place * NumNodeCaches + kind, std::memory_order_release);
        stats.adds++;
    }
    ref.node = into;
    noteLoad(node, start, fetched, stats);
}

// Counts one load, whether of a node or of a whole block of branches. `start` to `fetched` is the
// time for reading, the rest went into checking. The threshold applies to reading alone, and
// INT64_MAX turns it off without converting any cycles.
void KeyFile::noteLoad(uint32_t node, uint64_t start, uint64_t fetched, IndexStats::Cache &stats) const
{
    const uint64_t end = cycleCount();
    stats.fetches++;
    stats.loadCycles += end - start;
    stats.readCycles += fetched - start;
    stats.fetchCycles += fetched - start;
    nodesLoaded.fetch_add(1, std::memory_order_relaxed);
    const int64_t threshold = indexSettings.nodeFetchThresholdNs.load(std::memory_order_relaxed);
    if (threshold != INT64_MAX) {
        const uint64_t ns = cyclesToNs(fetched - start);
        if (int64_t(ns) > threshold)
            logOperatorWarning("Index %s: reading the node at offset %llu took %llu ns", queryName(),
                               (unsigned long long)offsetOf(node), (unsigned long long)ns);
    }
    if (queryEventRecorder().isRecording()) {
        queryEventRecorder().record(EventNodeMiss, fileIdx, offsetOf(node), nodeSize(), 0);
        queryEventRecorder().record(EventNodeLoaded, fileIdx, offsetOf(node), nodeSize(), cyclesToNs(end - start));
    }
}

// ---- Branches ------------------------------------------------------------------------------------------------------

ByCore<BriefMutex, 16> branchLooks;

// Returns a reference that the caller has to release. Each core has a `BranchUse` of its own, so
// threads on different cores do not all count references on the same object. The slow path creates
// it once per core and loads the block once for all.
BranchUse *KeyFile::getBranches(IndexStats &stats)
{
    // Remembers a refusal, so that readers do not queue for `branchLock` and try to reserve again
    // as long as the cache has no room for that size.
    const uint64_t refused = refusedBranches.load(std::memory_order_relaxed);
    if (!tail.rows || (refused && !nodeCaches[BranchCache].hasRoom(refused)))
        return nullptr;
    CoreBranches &mine = coreBranches.own();
    {
        LockScope hold(mine.lock);
        if (mine.use)
            return mine.use.getLink();
    }
    LockScope holdAll(branchLock); // until `mine.use` is set: `dropBranches` has to find both or neither
    if (!branches)
        loadBranches(stats);
    if (!branches)
        return nullptr;
    // Allocated before the core's lock is taken, so that this brief lock is not held meanwhile.
    // Another thread of the core may have set `mine.use` by then; its object is kept and this one
    // is dropped.
    Owned<BranchUse> made(new BranchUse(branches.get()));
    LockScope hold(mine.lock);
    if (!mine.use)
        mine.use = std::move(made);
    return mine.use.getLink();
}

// Relies on all branches lying together, with the root as the last. If the first is node 90 and
// the root is node 99 with a span of 1, the block has 10 nodes. The size is reserved before memory
// is allocated, and the block is shown to others only after it was checked and its directory
// built.
void KeyFile::loadBranches(IndexStats &stats)
{
    const uint64_t start = cycleCount();
    const uint32_t first = nodeAt(tail.firstBranch), root = nodeAt(tail.root);
    byte rootStart[sizeof(NodeHeader)];
    read(tail.root, sizeof(rootStart), rootStart);
    const uint64_t size = offsetOf(root - first + spanOf(rootStart, root));
    const bool fits = nodeCaches[BranchCache].reserve(size);
    refusedBranches.store(fits ? 0 : size, std::memory_order_relaxed);
    if (!fits)
        return;
    Owned<BranchBlock> block(new BranchBlock(size)); // gives the reserved size back if this fails
    block->nodes = allocateNodes(size);
    read(tail.firstBranch, size, block->nodes.get());
    const uint64_t fetched = cycleCount();
    checkBranches(block->get(), size);
    block->leaves.build(block->get(), tail);
    // The whole block counts as one load, under the number of its first node.
    noteLoad(first, start, fetched, stats.caches[BranchCache]);
    branches = std::move(block);
    shownBranches.store(branches.get(), std::memory_order_release);
}

// Makes sure that the children of each branch are branches of the next lower level. Readers rely on it.
void KeyFile::checkBranches(const byte *block, uint64_t size) const
{
    const uint32_t first = nodeAt(tail.firstBranch);
    std::vector<uint8_t> levels(size >> nodeShift); // 0 where no node begins
    for (uint32_t i = 0; i < levels.size();) {
        const byte *node = block + offsetOf(i);
        const unsigned span = spanOf(node, first + i);
        // `spanOf` only knows the end of the file, but here the node must also end within the
        // block.
        if (span > levels.size() - i)
            throwDamaged(first + i);
        check(node, first + i, span);
        const NodeHeader header = load<NodeHeader>(node);
        if (header.type != NodeBranch)
            throwDamaged(first + i);
        levels[i] = header.level;
        BranchView branch(node, tail);
        // Level 1 points to leaves, which are not in the block. A child that comes after its
        // parent, or an offset inside a longer node, still has level 0 here and is refused, so
        // following the children always leads down and ends.
        for (unsigned child = 0; header.level > 1 && child < branch.count(); child++)
            if (levels[branch.child(child) - first] != header.level - 1)
                throwDamaged(first + i);
        i += span;
    }
    // Together with the checks above this makes every way from the root to level 1 equally long,
    // namely `tail.depth` levels.
    if (levels[nodeAt(tail.root) - first] != tail.depth)
        throwDamaged(nodeAt(tail.root));
}

// Called when memory has run out, maybe by a thread that loads branches. So it must not wait for a lock.
bool KeyFile::dropBranches()
{
    if (!branchLock.tryEnter())
        return false;
    // Holds the last reference of this file until the method returns, so the block is freed after
    // `branchLock` was left. Readers who got a `BranchUse` earlier keep the block alive beyond
    // that.
    const Owned<BranchBlock> dropped(branches.detach());
    shownBranches.store(nullptr, std::memory_order_relaxed);
    // Taking each lock once is enough: whoever read the old pointer under it has left by then, and
    // whoever enters later sees null.
    for (BriefMutex &lock : branchLooks)
        LockScope waitForLook(lock);
    for (CoreBranches &core : coreBranches) {
        Owned<BranchUse> use; // declared before the lock, so that it is released after it
        LockScope hold(core.lock);
        use = std::move(core.use);
    }
    branchLock.leave();
    return bool(dropped);
}

// ---- Blobs and the like --------------------------------------------------------------------------------------------

void KeyFile::expand(const BlobView &blobs, unsigned slot, uint32_t node, size32_t &size, NodeBuffer &out) const
{
    size32_t packedSize;
    const byte *packed = blobs.packed(slot, packedSize, size);
    out = allocateNodes(size);
    // Equal sizes mean that the value was stored unpacked. Otherwise LZ4 has to yield exactly
    // `size` bytes; it returns a negative number for broken input, which differs as well.
    if (packedSize == size)
        memcpy(out.get(), packed, size);
    else if (LZ4_decompress_safe(reinterpret_cast<const char *>(packed), reinterpret_cast<char *>(out.get()),
                                 int(packedSize), int(size)) != int(size))
        throwDamaged(node);
}

// Returns an empty tree if the file has no metadata or it yields none, so callers get no null.
IPropertyTree *KeyFile::getMetadata()
{
    if (!tail.metadata)
        return createPTree("metadata");
    NodeRef ref;
    size32_t size;
    NodeBuffer bytes;
    readAside(ref, NodeMeta, tail.metadata);
    if (!BlobView(ref.get()).count())
        throwDamaged(nodeAt(tail.metadata));
    expand(BlobView(ref.get()), 0, nodeAt(tail.metadata), size, bytes);
    MemoryBuffer stored;
    stored.wrap(size, bytes.get());
    IPropertyTree *tree = deserializePTree(stored);
    return tree ? tree : createPTree("metadata");
}

// The filters are created by the first query that needs them and stay until the file is closed.
bool KeyFile::askBlooms(const KeyFilter &filter, IndexStats &stats)
{
    return blooms.query([this] { return new BloomFilters(*this); })->mayHold(filter, stats);
}

// Reads the header alone to learn the span, then the whole node. It copies even from a mapped
// file, so what was checked cannot change afterwards.
void KeyFile::readAside(NodeRef &ref, NodeType type, offset_t offset) const
{
    const uint32_t node = nodeAt(offset);
    byte start[sizeof(NodeHeader)];
    read(offset, sizeof(start), start);
    const unsigned span = spanOf(start, node);
    byte *into = ref.ownRoom(offsetOf(span));
    read(offset, offsetOf(span), into);
    check(into, node, span);
    if (into[0] != type)
        throwDamaged(node);
    ref.node = into;
    ref.number = node;
}

// ---- Warming up ----------------------------------------------------------------------------------------------------

bool KeyFile::preload(offset_t offset, NodeType type)
{
    if (type > NodeBlob || offset % nodeSize() || offset >= offsetOf(numNodes - 1))
        return false;
    IndexStats stats;
    const uint32_t node = nodeAt(offset);
    // If the block of branches is there, it answers without opening anything, since readers will
    // use it too. If it did not fit, the branch is opened like other nodes.
    if (type == NodeBranch)
        if (const Owned<BranchUse> use{getBranches(stats)})
            return offset >= tail.firstBranch && offset <= tail.root &&
                   load<NodeHeader>(use->object->get() + (offset - tail.firstBranch)).type == NodeBranch;
    if (!mapped && !nodeCaches[cacheFor(type)].isOn())
        return false;
    NodeRef ref;
    open(ref, type, node, stats);
    // `open` leaves the type of a leaf unchecked, so it is done here.
    checkType(ref, type);
    // A node that got no slot, or that spans several, was read only into `ref` and is gone when
    // this returns.
    return mapped || ref.isPinned();
}

void KeyFile::reportWarm(ICacheInfoRecorder &recorder)
{
    if (fileIdx == NotFound)
        return;
    Owned<BranchBlock> block;
    {
        LockScope hold(branchLock);
        // Takes a reference, so that the lock is not held while the recorder is called.
        block.take(branches.getLink());
    }
    for (offset_t at = tail.firstBranch; block && at <= tail.root; at += nodeSize())
        recorder.noteWarm(fileIdx, at, nodeSize(), NodeBranch);
    // The bitmap does not record types, so these nodes are reported as `NodeNone`.
    for (uint32_t node = 0; mapped && node < numNodes; node++)
        if (isChecked(node))
            recorder.noteWarm(fileIdx, offsetOf(node), nodeSize(), NodeNone);
}

} // namespace keyfile
