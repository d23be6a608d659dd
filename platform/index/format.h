// The format of index files.
//
// A file consists of nodes, which begin at multiples of the node size. They are written from front to back and never
// change: the head; the leaves, with blob nodes between them; the branches, level by level; Bloom filters; metadata;
// and the tail in the last node. A node is several times as large if a row or a key needs it. All numbers are
// little-endian unless a comment says otherwise.
//
// Each file gets a number when it is built. This number is part of each node's checksum, so that nodes of different
// files never mix, and it tells whether a stored cursor belongs to a file. Copies of a file have the same number.
#pragma once

#include "platform/index/keyindex.h"
#include "platform/index/table.h"

namespace keyfile {

constexpr uint32_t formatVersion = 1;      // if it changes, ./run writes its data again
constexpr size32_t positionSize = 8;       // the file position after each row, big-endian
constexpr size32_t maxRowSize = 32767;     // without the file position
constexpr size32_t maxBlockSize = 0x10000; // unpacked; a block may have a single row
constexpr size32_t maxBlobSize = 0x40000000;
constexpr unsigned minNodeSize = 4096, maxNodeSize = 65536;

struct FileHead
{
    char magic[8];
    uint32_t version, nodeSize, flags;
    uint32_t hash; // of the other members
    uint64_t build;
};
static_assert(sizeof(FileHead) == 32);

struct FileTail
{
    FileHead head; // the same as at the start
    uint64_t rows;
    uint64_t root, firstBranch, metadata, bloom; // offsets; 0: there is none
    uint32_t keyedSize, largestRow;              // without the file position
    uint32_t fixedRow;                           // the size of each row; 0: they differ
    uint8_t depth;                               // how many levels of branches there are
    uint8_t isTopLevel;
    uint16_t partitionBytes; // the leading bytes of a key that decide in which part a row is
    uint32_t partitions;
    uint32_t hash; // of the tail up to here
};
static_assert(sizeof(FileTail) == 96);

struct NodeHeader
{
    uint8_t type, level; // leaves have level 0
    uint16_t zero;
    uint32_t entries;
    uint64_t firstRow;  // of a leaf: the number of its first row in the file
    uint32_t blockRows; // of a leaf: how many rows each block has; the last one may have fewer
    uint32_t used;      // bytes
    uint32_t span;      // its size, in multiples of the node size
    uint32_t hash;      // of everything else, the number of the node and that of the build
};
static_assert(sizeof(NodeHeader) == 32);

inline const byte *bodyOf(const byte *node) { return node + sizeof(NodeHeader); }

FileHead makeHead(unsigned nodeSize, unsigned flags, uint64_t build);
bool isHead(const FileHead &head);
uint32_t hashOf(const FileTail &tail);
uint32_t hashOf(const byte *node, unsigned nodeSize, uint32_t number, uint64_t build);

// A leaf has a table of its keys, a table of the file positions, the u16 end of each block, and the blocks. If the rows
// have different sizes, a third table follows the first two and tells where each row ends in its unpacked block (4
// bytes, big-endian). A block holds the payloads of some rows, which are their bytes after the key. It is packed with
// LZ4, unless that would save little.
class LeafView
{
public:
    // Returns false, and has no rows, if the leaf would not end before `end`. Then the file was changed after the node
    // was checked.
    bool open(const byte *node, const FileTail &tail, const byte *end);
    static bool isValid(const byte *node, const FileTail &tail);
    // Returns the keys alone, or an empty table in the same case.
    static Table keysOf(const byte *node, const FileTail &tail, const byte *end)
    {
        const unsigned entries = load<NodeHeader>(node).entries;
        if (entries > tail.head.nodeSize || !entries)
            return {};
        // The first bytes of a table can be read if everything before them ends before `end`: the file's tail follows.
        const Table keys(bodyOf(node), tail.keyedSize, entries);
        return keys.end() <= end ? keys : Table();
    }

    unsigned count() const { return keys.count(); }
    unsigned blockOf(unsigned row) const { return row / blockRows; }
    unsigned firstOf(unsigned block) const { return block * blockRows; }
    unsigned endOf(unsigned block) const { return std::min(firstOf(block) + blockRows, count()); }
    // Returns the size of a block's unpacked rows from its first one up to `row`, which is not included.
    size32_t sizeBetween(unsigned first, unsigned row) const
    {
        return isFixed ? (row - first) * payload : row == first ? 0 : endOfRow(row - 1);
    }
    const byte *packed(unsigned block, size32_t &size) const;
    bool hasOneSize() const { return isFixed; } // of all payloads

    uint64_t firstRow = 0;
    Table keys, positions;

private:
    bool hasValidBlocks(const byte *end) const;
    size32_t endOfRow(unsigned row) const { return __builtin_bswap32(uint32_t(rowEnds.getShort(row))); }

    Table rowEnds;
    size32_t payload = 0; // the size of each payload; unused if they differ
    bool isFixed = true;
    unsigned blockRows = 1;
    const byte *blockEnds = nullptr, *blocks = nullptr;
};

// A branch has a table of its children's lowest keys, and their u32 node numbers, which ascend. A lowest key is not
// above the first key of its leaf. It is above the last key of the leaf before, unless that one ends with the same key.
class BranchView
{
public:
    BranchView(const byte *node, const FileTail &tail)
        : keys(bodyOf(node), tail.keyedSize, load<NodeHeader>(node).entries)
    {
    }
    static bool isValid(const byte *node, uint32_t number, const FileTail &tail);
    // If this is false, the file was changed after the node was checked.
    bool endsBefore(const byte *end) const
    {
        return count() && count() <= maxNodeSize && keys.end() <= end &&
               uint64_t(end - keys.end()) >= 4 * uint64_t(count());
    }

    unsigned count() const { return keys.count(); }
    void getKey(unsigned i, byte *out) const { keys.get(i, out); }
    uint32_t child(unsigned i) const { return load<uint32_t>(keys.end() + 4 * i); }
    // Returns the last child that can hold the first row whose key is not below `key`, or with `behind` the first row
    // whose key is above it.
    unsigned find(const byte *key, bool behind) const
    {
        unsigned next = keys.find(key, behind);
        return next ? next - 1 : 0;
    }
    // Guesses how far into that child the key is, from 0 to 1.
    double placeWithin(unsigned i, const byte *key) const { return keys.partOfWay(key, i); }

private:
    Table keys;
};

// A blob node has for each blob the u32 end of its packed bytes and its u32 unpacked size, and then the packed bytes of
// all. A blob is not packed if both sizes are equal. Its id is the offset of its node plus its number in the node.
class BlobView
{
public:
    explicit BlobView(const byte *node) : node(node), entries(load<NodeHeader>(node).entries) {}
    static bool isValid(const byte *node);

    unsigned count() const { return entries; }
    bool endsBefore(const byte *end, unsigned slot) const // as BranchView::endsBefore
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
