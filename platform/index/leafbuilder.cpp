/*
 * Collects rows until they make up a block of about 256 bytes of payload, packs the block, puts it
 * into the current leaf and leaves finished leaves in done. New rows wait in the pending buffers;
 * closeBlock moves the first of them into the tables of the leaf through addBlock, and ends the
 * leaf when no more fits. Rows have to come in key order, because endLeaf compares the first key
 * of a leaf with the last one of the leaf before. After the last row, finish has to be called, or
 * pending rows and the open leaf do not reach done.
 */
#include "platform/index/leafbuilder.h"
#include <algorithm>
#include <lz4hc.h>

namespace keyfile {

static constexpr int haste = 2; // LZ4's "acceleration": makes an index 1 % larger, but takes 10 % less time to build it

const byte *Packer::pack(const byte *plain, size32_t size, size32_t &packedSize)
{
    packedSize = size;
    if (method == Compression::none || size < 2)
        return plain;
    if (const size_t needed = size_t(LZ4_compressBound(int(size))); room.size() < needed)
        room.resize(needed);
    const char *from = reinterpret_cast<const char *>(plain);
    int packed;
    if (method == Compression::high)
        packed = LZ4_compress_HC(from, room.data(), int(size), int(room.size()), LZ4HC_CLEVEL_DEFAULT);
    else {
        // The reset also makes LZ4 forget the block before, so each block can be unpacked without
        // the others.
        LZ4_resetStream_fast(stream.get()); // clearing the whole state would take longer than packing most blocks
        packed = LZ4_compress_fast_continue(stream.get(), from, room.data(), int(size), int(room.size()), haste);
    }
    // Of 256 bytes at least 32 have to be saved: 224 packed bytes are used, 225 are not. So
    // packedSize equals size only if the bytes are returned as they were.
    if (packed <= 0 || packed > int(size - std::max(size / 8, 1u))) // it saves too little for the work of unpacking
        return plain;
    packedSize = size32_t(packed);
    return reinterpret_cast<const byte *>(room.data());
}

std::vector<byte> startNode(NodeType type, unsigned level, uint32_t entries)
{
    std::vector<byte> node(sizeof(NodeHeader));
    NodeHeader header{};
    header.type = type;
    header.level = uint8_t(level);
    header.entries = entries;
    memcpy(node.data(), &header, sizeof(header));
    return node;
}
void addBytes(std::vector<byte> &to, const void *bytes, size_t size)
{
    const byte *from = static_cast<const byte *>(bytes);
    to.insert(to.end(), from, from + size);
}
void addTable(std::vector<byte> &to, const TableBuilder &table)
{
    const size_t start = to.size();
    // The vector has to grow first: a pointer taken before that could dangle.
    to.resize(start + table.size());
    table.write(&to[start]);
}

void LeafBuilder::setFixedSize(size32_t rowSize)
{
    isFixed = true;
    const size32_t payloadSize = rowSize - keySize;
    // With 32 bytes of payload per row a block gets 8 rows, with 300 it gets one, and rows that
    // are all key go 256 to a block.
    blockRows = payloadSize ? std::max(wantedBlock / payloadSize, 1u) : wantedBlock;
}

void LeafBuilder::add(const byte *row, size32_t size, uint64_t position)
{
    while (!pendingEnds.empty() && payload.size() + size - keySize > maxBlockSize)
        closeBlock(numPending());
    // On a little-endian machine this puts the highest byte first, so comparing the bytes orders
    // positions like numbers.
    position = __builtin_bswap64(position);
    addBytes(pendingKeys, row, keySize);
    addBytes(pendingPositions, &position, positionSize);
    addBytes(payload, row + keySize, size - keySize);
    pendingEnds.push_back(uint32_t(payload.size()));
    while (isBlockDue())
        closeBlock(blockRows);
}

void LeafBuilder::finish()
{
    while (!pendingEnds.empty()) {
        // Rows of different sizes may have been too few to decide this; then all that are left
        // make one block. It is checked in each round because endLeaf sets it back to 0.
        if (!blockRows)
            blockRows = numPending();
        closeBlock(std::min(blockRows, numPending()));
    }
    endLeaf();
}

// If rows have different sizes, the first rows of each leaf decide how many rows its blocks have.
bool LeafBuilder::isBlockDue()
{
    if (!blockRows && (payload.size() >= wantedBlock || numPending() >= wantedBlock)) {
        // Finds the first row that ends at or after byte 256 and counts it in: ends of 100, 200
        // and 300 give 3 rows. If 256 rows have less payload than that, the search finds none, and
        // the minimum takes them all.
        auto end = std::lower_bound(pendingEnds.begin(), pendingEnds.end(), wantedBlock);
        blockRows = unsigned(std::min<size_t>(end - pendingEnds.begin() + 1, pendingEnds.size()));
    }
    return blockRows && numPending() >= blockRows;
}

void LeafBuilder::closeBlock(unsigned count)
{
    if (keys.count() + count > nodeSize)
        endLeaf();
    const bool isLast = count < blockRows; // only the last block may have fewer rows
    size_t over;
    if (addBlock(count, false, over)) {
        if (isLast)
            endLeaf();
        return;
    }
    // The block is too large, so fewer rows are tried, as if each took three quarters of its plain
    // size. With 48 plain bytes per row that is 37; if 100 bytes are missing, 3 rows are left out.
    // After two failures the rows wait for the next leaf. An empty leaf has to take something, so
    // there the count falls until a block fits or a single row is forced in.
    for (unsigned attempt = 0; attempt < 2 || !keys.count(); attempt++) {
        const size_t rowSize = (pendingEnds[count - 1] / count + keySize + positionSize) * 3 / 4 + 1;
        const size_t less = over / rowSize + 1;
        if (less >= count && keys.count())
            break;
        count = less < count ? unsigned(count - less) : 1;
        if (addBlock(count, count == 1 && !keys.count(), over))
            break;
    }
    endLeaf();
}

// Returns false if the block does not fit; `over` is how many bytes are missing. With `isForced` the leaf becomes
// larger than a node: some rows are too large for one.
bool LeafBuilder::addBlock(unsigned count, bool isForced, size_t &over)
{
    // What a table takes is known only once the rows are in it, so they are added on trial and
    // dropped again if the block does not fit. The pending rows stay untouched until then.
    for (TableBuilder *table : {&keys, &positions, &rowEnds})
        table->mark();
    for (unsigned i = 0; i < count; i++) {
        keys.add(&pendingKeys[size_t(i) * keySize]);
        positions.add(&pendingPositions[size_t(i) * positionSize]);
        const uint32_t end = __builtin_bswap32(pendingEnds[i]);
        if (!isFixed)
            rowEnds.add(reinterpret_cast<const byte *>(&end));
    }
    size32_t packedSize;
    const byte *packed = packer.pack(payload.data(), pendingEnds[count - 1], packedSize);
    const size_t size = sizeof(NodeHeader) + keys.size() + positions.size() + (isFixed ? 0 : rowEnds.size()) +
                        2 * (blockEnds.size() + 1) + blocks.size() + packedSize;
    if (size > nodeSize && !isForced) {
        over = size - nodeSize;
        for (TableBuilder *table : {&keys, &positions, &rowEnds})
            table->dropSinceMark();
        return false;
    }
    addBytes(blocks, packed, packedSize);
    blockEnds.push_back(uint16_t(blocks.size()));
    dropPending(count);
    return true;
}

void LeafBuilder::dropPending(unsigned count)
{
    const uint32_t end = pendingEnds[count - 1];
    pendingKeys.erase(pendingKeys.begin(), pendingKeys.begin() + ptrdiff_t(size_t(count) * keySize));
    pendingPositions.erase(pendingPositions.begin(), pendingPositions.begin() + ptrdiff_t(count * positionSize));
    payload.erase(payload.begin(), payload.begin() + end);
    pendingEnds.erase(pendingEnds.begin(), pendingEnds.begin() + count);
    // Ends count from the start of payload, which has moved: after a first row of 10 bytes is
    // dropped, an end of 30 becomes 20.
    for (uint32_t &rowEnd : pendingEnds)
        rowEnd -= end;
}

void LeafBuilder::endLeaf()
{
    const unsigned count = keys.count();
    if (!count)
        return;
    Leaf &leaf = done.emplace_back();
    // Any key above the last leaf and not above this one would do. One that ends in zeros takes less room, because a
    // table stores bytes that all its keys share only once.
    leaf.lowestKey.assign(keys.value(0), keys.value(0) + keySize);
    if (!lastKey.empty()) {
        // Keeps the bytes up to the first one that differs. If the last key was 10 20 30 and this
        // one is 10 25 40, the result is 10 25 00. If both keys are equal, the key stays whole.
        auto differs = std::mismatch(leaf.lowestKey.begin(), leaf.lowestKey.end(), lastKey.begin()).first;
        if (differs != leaf.lowestKey.end())
            std::fill(differs + 1, leaf.lowestKey.end(), 0);
    }
    lastKey.assign(keys.value(count - 1), keys.value(count - 1) + keySize);

    leaf.node = startNode(NodeLeaf, 0, count);
    NodeHeader header = load<NodeHeader>(leaf.node.data());
    header.firstRow = numRows;
    header.blockRows = blockRows ? blockRows : count;
    memcpy(leaf.node.data(), &header, sizeof(header));
    leaf.node.reserve(nodeSize);
    // The parts written from here on have to be those that addBlock sums up, or a leaf that seemed
    // to fit would outgrow its node.
    addTable(leaf.node, keys);
    addTable(leaf.node, positions);
    if (!isFixed)
        addTable(leaf.node, rowEnds);
    addBytes(leaf.node, blockEnds.data(), 2 * blockEnds.size());
    addBytes(leaf.node, blocks.data(), blocks.size());

    numRows += count;
    keys.clear();
    positions.clear();
    rowEnds.clear();
    blockEnds.clear();
    blocks.clear();
    if (!isFixed)
        blockRows = 0;
}

} // namespace keyfile
