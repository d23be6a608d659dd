// What stands in an index file.
//
// Nodes lie at multiples of the node size, are written front to back and never change: the head, leaves with blob nodes
// between them, branches level by level, bloom filters, metadata, and the tail in the last of them. A node covers
// several when a row or a key is wider than one. All numbers are little-endian unless a comment says otherwise.
//
// Every build has a number of its own. It is part of each node's checksum, so that nodes of different files never mix,
// and tells whether a stored cursor belongs to a file. Copies share it.
#pragma once

#include "platform/index/keyindex.h"
#include "platform/index/table.h"

namespace keyfile {

constexpr uint32_t formatVersion = 1;      // with another one, ./run writes its data again
constexpr size32_t positionSize = 8;       // behind each row, big-endian
constexpr size32_t maxRowSize = 32767;     // without the position
constexpr size32_t maxBlockSize = 0x10000; // expanded; a single row may be all of a block
constexpr size32_t maxBlobSize = 0x40000000;
constexpr unsigned minNodeSize = 4096, maxNodeSize = 65536;

struct FileHead
{
    char magic[8];
    uint32_t version, nodeSize, flags;
    uint32_t hash; // of the rest
    uint64_t build;
};
static_assert(sizeof(FileHead) == 32);

struct FileTail
{
    FileHead head; // as at the start
    uint64_t rows;
    uint64_t root, firstBranch, metadata, bloom; // offsets; 0 = none
    uint32_t keyedSize, largestRow;              // without the position
    uint32_t fixedRow;                           // 0 = rows of different sizes
    uint8_t depth;                               // levels of branches
    uint8_t isTopLevel;
    uint16_t partitionBytes; // of the key, which chose the part of a row
    uint32_t partitions;
    uint32_t hash; // of the tail up to here
};
static_assert(sizeof(FileTail) == 96);

struct NodeHeader
{
    uint8_t type, level; // leaves have level 0
    uint16_t zero;
    uint32_t entries;
    uint64_t firstRow;  // leaf: the number of its first row
    uint32_t blockRows; // leaf: rows in each block but the last
    uint32_t used;      // bytes
    uint32_t span;      // nodes that it covers
    uint32_t hash;      // of all else, and of where it stands in which build
};
static_assert(sizeof(NodeHeader) == 32);

inline const byte *bodyOf(const byte *node) { return node + sizeof(NodeHeader); }

FileHead makeHead(unsigned nodeSize, unsigned flags, uint64_t build);
bool isHead(const FileHead &head);
uint32_t hashOf(const FileTail &tail);
uint32_t hashOf(const byte *node, unsigned nodeSize, uint32_t number, uint64_t build);

// A leaf: table of keyed bytes; table of file positions; only with rows of different sizes a table of where each row
// ends in its expanded block (4 bytes, big-endian); u16 end of each block; the blocks. A block is what stands behind
// the keyed bytes of some rows, LZ4, or plain when that would hardly be smaller.
class LeafView
{
public:
    LeafView() = default;
    // Without rows when it would not end before `end`, as the file was changed since the node was checked.
    LeafView(const byte *node, const FileTail &tail, const byte *end);
    static bool isValid(const byte *node, const FileTail &tail);

    unsigned count() const { return keys.count(); }
    unsigned blockOf(unsigned row) const { return row / blockRows; }
    unsigned firstOf(unsigned block) const { return block * blockRows; }
    unsigned endOf(unsigned block) const { return std::min(firstOf(block) + blockRows, count()); }
    // Expanded bytes of a block's rows from its first one up to `row`, without that.
    size32_t sizeBetween(unsigned first, unsigned row) const
    {
        return isFixed ? (row - first) * payload : row == first ? 0 : endOfRow(row - 1);
    }
    const byte *packed(unsigned block, size32_t &size) const;

    uint64_t firstRow = 0;
    Table keys, positions;

private:
    bool hasValidBlocks(const byte *end) const;
    size32_t endOfRow(unsigned row) const { return __builtin_bswap32(uint32_t(rowEnds.getShort(row))); }

    Table rowEnds;
    size32_t payload = 0; // of each row; unused when they differ
    bool isFixed = true;
    unsigned blockRows = 1;
    const byte *blockEnds = nullptr, *blocks = nullptr;
};

// A branch: table of the children's lowest keys, then their u32 node numbers, ascending. A lowest key is above the last
// key of the leaf before, and not above the first of its own; equal keys may begin in the leaf before.
class BranchView
{
public:
    BranchView(const byte *node, const FileTail &tail)
        : keys(bodyOf(node), tail.keyedSize, load<NodeHeader>(node).entries)
    {
    }
    static bool isValid(const byte *node, uint32_t number, const FileTail &tail);
    // Else the file was changed since the node was checked.
    bool endsBefore(const byte *end) const
    {
        return count() && count() <= maxNodeSize && keys.end() <= end &&
               uint64_t(end - keys.end()) >= 4 * uint64_t(count());
    }

    unsigned count() const { return keys.count(); }
    void getKey(unsigned i, byte *out) const { keys.get(i, out); }
    uint32_t child(unsigned i) const { return load<uint32_t>(keys.end() + 4 * i); }
    // The last child that can hold the first row that is not below `key`, or with `behind` the first one above it.
    unsigned find(const byte *key, bool behind) const
    {
        unsigned next = keys.find(key, behind);
        return next ? next - 1 : 0;
    }
    // Where in that child: from 0 to 1, and only a guess.
    double placeWithin(unsigned i, const byte *key) const { return keys.partOfWay(key, i); }

private:
    Table keys;
};

// Blobs: for each u32 where its packed bytes end, and its expanded size; then those bytes, plain when both sizes are
// equal. The id of a blob is the offset of its node and its place in there.
class BlobView
{
public:
    explicit BlobView(const byte *node) : node(node), entries(load<NodeHeader>(node).entries) {}
    static bool isValid(const byte *node);

    unsigned count() const { return entries; }
    bool endsBefore(const byte *end, unsigned slot) const // as for branches
    {
        return slot < entries && bodyOf(node) + 8 * (size_t(slot) + 1) <= end && bytes() + endOf(slot) <= end &&
               (!slot || endOf(slot - 1) <= endOf(slot)) && sizeOf(slot) <= maxBlobSize;
    }
    const byte *packed(unsigned slot, size32_t &packedSize, size32_t &size) const;

private:
    const byte *bytes() const { return bodyOf(node) + 8 * size_t(entries); }
    uint32_t endOf(unsigned slot) const { return load<uint32_t>(bodyOf(node) + 8 * size_t(slot)); }
    uint32_t sizeOf(unsigned slot) const { return load<uint32_t>(bodyOf(node) + 8 * size_t(slot) + 4); }

    const byte *node;
    unsigned entries;
};

} // namespace keyfile
