#define XXH_INLINE_ALL
#include "platform/index/format.h"
#include <xxhash.h>

namespace keyfile {

static const char magicText[9] = "QUIRNKEY";

static uint32_t hashOf(FileHead head)
{
    head.hash = 0;
    return uint32_t(XXH3_64bits(&head, sizeof(head)));
}

FileHead makeHead(unsigned nodeSize, unsigned flags, uint64_t build)
{
    FileHead head{};
    memcpy(head.magic, magicText, sizeof(head.magic));
    head.version = formatVersion;
    head.nodeSize = nodeSize;
    head.flags = flags;
    head.build = build;
    head.hash = hashOf(head);
    return head;
}

bool isHead(const FileHead &head)
{
    bool isPowerOfTwo = (head.nodeSize & (head.nodeSize - 1)) == 0;
    return memcmp(head.magic, magicText, sizeof(head.magic)) == 0 && head.version == formatVersion && isPowerOfTwo &&
           head.nodeSize >= minNodeSize && head.nodeSize <= maxNodeSize && head.hash == hashOf(head);
}

uint32_t hashOf(const FileTail &tail) { return uint32_t(XXH3_64bits(&tail, offsetof(FileTail, hash))); }

uint32_t hashOf(const byte *node, unsigned nodeSize, uint32_t number, uint64_t build)
{
    size_t size = size_t(load<NodeHeader>(node).span) * nodeSize - sizeof(NodeHeader);
    return uint32_t(XXH3_64bits_withSeed(node, offsetof(NodeHeader, hash), build + number) ^
                    XXH3_64bits(bodyOf(node), size));
}

// ---- Leaves --------------------------------------------------------------------------------------------------------

bool LeafView::open(const byte *node, const FileTail &tail, const byte *end)
{
    keys = Table();
    const NodeHeader header = load<NodeHeader>(node);
    const unsigned entries = header.entries;
    const Table ofKeys = keysOf(node, tail, end);
    if (!ofKeys.count() || !header.blockRows)
        return false;
    positions = Table(ofKeys.end(), positionSize, entries);
    blockEnds = positions.end();
    isFixed = tail.fixedRow != 0;
    if (isFixed) {
        payload = tail.fixedRow - tail.keyedSize;
    } else if (blockEnds <= end) {
        rowEnds = Table(blockEnds, 4, entries);
        blockEnds = rowEnds.end();
    }
    blockRows = header.blockRows;
    blocks = blockEnds + 2 * size_t(blockOf(entries - 1) + 1);
    if (blocks > end)
        return false;
    firstRow = header.firstRow;
    keys = ofKeys;
    return true;
}

// Moves `at` to the end of a table. Returns false if there is no valid one.
static bool passTable(const byte *&at, const byte *end, unsigned width, unsigned rows)
{
    if (!Table::isValid(at, end, width, rows))
        return false;
    at = Table(at, width, rows).end();
    return true;
}

bool LeafView::isValid(const byte *node, const FileTail &tail)
{
    NodeHeader header = load<NodeHeader>(node);
    const unsigned rows = header.entries, most = tail.head.nodeSize;
    if (header.level || !rows || rows > most || !header.blockRows || header.blockRows > most ||
        header.firstRow >= tail.rows || rows > tail.rows - header.firstRow)
        return false;
    const byte *at = bodyOf(node), *end = node + header.used;
    if (!passTable(at, end, tail.keyedSize, rows) || !passTable(at, end, positionSize, rows))
        return false;
    if (!tail.fixedRow && !passTable(at, end, 4, rows))
        return false;
    unsigned numBlocks = (rows - 1) / header.blockRows + 1;
    LeafView leaf;
    return end - at >= ptrdiff_t(2 * numBlocks) && leaf.open(node, tail, end) && leaf.hasValidBlocks(end);
}

bool LeafView::hasValidBlocks(const byte *end) const
{
    uint32_t last = 0;
    for (unsigned block = 0; firstOf(block) < count(); block++) {
        uint32_t next = load<uint16_t>(blockEnds + 2 * block);
        if (next < last || next > end - blocks)
            return false;
        last = next;
        unsigned first = firstOf(block), behind = endOf(block);
        if (isFixed) {
            if (behind - first > 1 && uint64_t(behind - first) * payload > maxBlockSize)
                return false;
            continue;
        }
        size32_t at = 0;
        for (unsigned row = first; row < behind; row++) {
            size32_t rowEnd = endOfRow(row);
            if (rowEnd < at || rowEnd - at > maxRowSize || rowEnd > maxBlockSize)
                return false;
            at = rowEnd;
        }
    }
    return true;
}

const byte *LeafView::packed(unsigned block, size32_t &size) const
{
    uint32_t start = block ? load<uint16_t>(blockEnds + 2 * block - 2) : 0;
    uint32_t end = load<uint16_t>(blockEnds + 2 * block);
    size = end > start ? end - start : 0;
    return blocks + start;
}

// ---- Branches and blobs --------------------------------------------------------------------------------------------

bool BranchView::isValid(const byte *node, uint32_t number, const FileTail &tail)
{
    NodeHeader header = load<NodeHeader>(node);
    const byte *end = node + header.used;
    if (!header.level || header.level > tail.depth || !header.entries ||
        !Table::isValid(bodyOf(node), end, tail.keyedSize, header.entries))
        return false;
    BranchView branch(node, tail);
    if (uint64_t(end - branch.keys.end()) < 4 * uint64_t(header.entries))
        return false;
    // Children come before their parent. Those of the first level are leaves, all others are branches.
    const uint64_t firstBranch = tail.firstBranch / tail.head.nodeSize;
    uint32_t last = header.level == 1 ? 0 : uint32_t(firstBranch - 1);
    const uint64_t behind = header.level == 1 ? firstBranch : number;
    for (unsigned i = 0; i < header.entries; i++) {
        uint32_t child = branch.child(i);
        if (child <= last || child >= behind)
            return false;
        last = child;
    }
    return true;
}

bool BlobView::isValid(const byte *node)
{
    NodeHeader header = load<NodeHeader>(node);
    uint64_t room = header.used - sizeof(NodeHeader);
    if (8 * uint64_t(header.entries) > room)
        return false;
    room -= 8 * uint64_t(header.entries);
    BlobView blobs(node);
    uint32_t last = 0;
    for (unsigned i = 0; i < header.entries; i++) {
        constexpr uint64_t mostLZ4 = 255; // LZ4 makes no more bytes of one, so a larger size must be wrong
        if (blobs.endOf(i) < last || blobs.endOf(i) > room || blobs.sizeOf(i) > maxBlobSize ||
            blobs.sizeOf(i) > mostLZ4 * (blobs.endOf(i) - last))
            return false;
        last = blobs.endOf(i);
    }
    return true;
}

const byte *BlobView::packed(unsigned slot, size32_t &packedSize, size32_t &size) const
{
    uint32_t start = slot ? endOf(slot - 1) : 0;
    packedSize = endOf(slot) - start;
    size = sizeOf(slot);
    return bytes() + start;
}

} // namespace keyfile
