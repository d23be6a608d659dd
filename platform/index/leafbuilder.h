// Packs rows into the leaves of an index file.
#pragma once

#include "platform/index/format.h"
#include <lz4.h>
#include <memory>

namespace keyfile {

enum class Compression
{
    fast,
    high,
    none
};

class Packer
{
public:
    explicit Packer(Compression method) : method(method) {}
    // Returns the packed bytes, or `plain` if packing saves little. Valid until the next call.
    const byte *pack(const byte *plain, size32_t size, size32_t &packedSize);

private:
    struct Free
    {
        void operator()(LZ4_stream_t *stream) const { LZ4_freeStream(stream); }
    };
    const Compression method;
    const std::unique_ptr<LZ4_stream_t, Free> stream{LZ4_createStream()};
    std::vector<char> room;
};

// Begins a node with its header, which is completed when the node is written.
std::vector<byte> startNode(NodeType type, unsigned level, uint32_t entries);
void addBytes(std::vector<byte> &to, const void *bytes, size_t size);
void addTable(std::vector<byte> &to, const TableBuilder &table);

// Adds one block after the other to a leaf. If a block does not fit, as many of its rows as do fit become the last
// block of the leaf.
class LeafBuilder
{
public:
    LeafBuilder(unsigned nodeSize, size32_t keySize, Compression method)
        : nodeSize(nodeSize), keySize(keySize), packer(method), keys(keySize), positions(positionSize), rowEnds(4)
    {
    }
    void setFixedSize(size32_t rowSize); // if all rows have the same size; call it before `add`
    void add(const byte *row, size32_t size, uint64_t position);
    void finish();

    struct Leaf
    {
        std::vector<byte> lowestKey, node;
    };
    std::vector<Leaf> done; // the owner takes them from here

private:
    static constexpr unsigned wantedBlock = 256; // bytes

    unsigned numPending() const { return unsigned(pendingEnds.size()); }
    bool isBlockDue();
    void closeBlock(unsigned count);
    bool addBlock(unsigned count, bool isForced, size_t &over);
    void dropPending(unsigned count);
    void endLeaf();

    const unsigned nodeSize;
    const size32_t keySize;
    Packer packer;
    bool isFixed = false;
    unsigned blockRows = 0; // rows in each block of this leaf; 0: not known yet
    uint64_t numRows = 0;   // in the leaves before this one

    std::vector<byte> pendingKeys, pendingPositions, payload; // of the rows that are not in a block yet
    std::vector<uint32_t> pendingEnds;                        // where each of these rows ends in `payload`

    TableBuilder keys, positions, rowEnds; // of this leaf
    std::vector<uint16_t> blockEnds;
    std::vector<byte> blocks;
    std::vector<byte> lastKey; // the last key of the leaf before this one
};

} // namespace keyfile
