/*
 * Builds an index file strictly front to back: the head, then leaves mixed with blob nodes, then
 * the branches level by level, the Bloom filters, the metadata and the tail. Each added row is
 * checked, offered to the filters and given to the leaf builder, whose completed leaves are
 * written and noted in the lowest branch level. Nothing is written twice, so offsets are gathered
 * in the tail as their nodes go out. A blob's id depends on the number of a node that isn't
 * written yet, which is why leaves can be held back. `finish` has to come last, as it writes all
 * that depends on the complete set of leaves.
 */
#include "platform/index/keybuilder.h"
#include "platform/core/buffer.h"
#include "platform/core/hash.h"
#include "platform/index/bloom.h"
#include "platform/index/filebuilder.h"
#include "platform/index/leafbuilder.h"
#include "platform/io/stream.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/record.h"
#include "platform/tree/tree.h"
#include <algorithm>

namespace keyfile {

// ---- The file ------------------------------------------------------------------------------------------------------

class NodeWriter
{
public:
    NodeWriter(IFileIOStream *out, const FileHead &head) : out(out), head(head) {}

    // Stays valid as a forecast only until something is written. `createBlob` builds ids on it, so
    // no other node may be written before the open blob node.
    uint32_t nextNode() const { return nodes; }
    // Rounds up: with nodes of 8192 bytes, 8192 bytes need one node and 8193 need two.
    unsigned nodesFor(uint64_t size) const { return unsigned((size + head.nodeSize - 1) / head.nodeSize); }
    void writeEnd(const void *bytes, size_t size) // writes the head or the tail
    {
        // The zeroes after the content fill a whole node, so all later offsets stay multiples of
        // the node size. `size` may be at most one node.
        std::vector<byte> node(head.nodeSize);
        memcpy(node.data(), bytes, size);
        write(node);
    }
    // Completes the header of the node, and returns the node's number.
    uint32_t writeNode(std::vector<byte> &node)
    {
        const uint32_t number = nodes;
        NodeHeader header = load<NodeHeader>(node.data());
        // This has to be taken before the padding. With nodes of 8192 bytes, content of 9000 bytes
        // gets `used` 9000, `span` 2 and is padded to 16384 bytes.
        header.used = uint32_t(node.size());
        header.span = nodesFor(node.size());
        node.resize(size_t(header.span) * head.nodeSize);
        // The header is stored twice: first so that `used` and `span` are in place when the hash
        // is computed, then again with the hash itself.
        memcpy(node.data(), &header, sizeof(header));
        header.hash = hashOf(node.data(), head.nodeSize, number, head.build);
        memcpy(node.data(), &header, sizeof(header));
        write(node);
        return number;
    }
    void flush() { out->flush(); }
    uint32_t fileCrc() const { return crc.value(); }

private:
    void write(const std::vector<byte> &bytes)
    {
        const uint64_t added = bytes.size() / head.nodeSize;
        // Checked before the write, so a refused node leaves the stream and the CRC as they were.
        // `nodes` never exceeds UINT32_MAX - 1, so the subtraction can't wrap.
        if (added > UINT32_MAX - 1 - uint64_t(nodes))
            throwError(errorIndexRowSize, "The index has too many nodes: use a larger node size");
        out->write(bytes.size(), bytes.data());
        crc.add(bytes.size(), bytes.data());
        nodes += uint32_t(added);
    }

    const Linked<IFileIOStream> out;
    const FileHead head;
    uint32_t nodes = 0;
    Crc32 crc;
};

// ---- Blobs ---------------------------------------------------------------------------------------------------------

// Collects the values of a blob node. Nodes of Bloom filters and of metadata are built in the same way.
class BlobNode
{
public:
    bool isEmpty() const { return entries.empty(); }
    unsigned count() const { return unsigned(entries.size() / 2); }
    // Each value costs 8 bytes for its two entries besides its packed bytes. Values packed to 100
    // and 50 bytes take the header + 16 + 150.
    uint64_t size() const { return sizeof(NodeHeader) + 4 * entries.size() + bytes.size(); }
    uint64_t sizeWith(size32_t packedSize) const { return size() + 8 + packedSize; }
    void add(const byte *packed, size32_t packedSize, size32_t size)
    {
        addBytes(bytes, packed, packedSize);
        // The end is counted from the start of the packed bytes, after this value was appended. So
        // a value begins where the one before it ends, and the first begins at 0.
        entries.push_back(uint32_t(bytes.size()));
        entries.push_back(size);
    }
    // Lays out the header, the entries and then the packed bytes, and leaves the collector empty
    // for the next node. The count has to be read before the entries are cleared.
    std::vector<byte> take(NodeType type)
    {
        std::vector<byte> node = startNode(type, 0, count());
        addBytes(node, entries.data(), 4 * entries.size());
        addBytes(node, bytes.data(), bytes.size());
        entries.clear();
        bytes.clear();
        return node;
    }

private:
    std::vector<uint32_t> entries; // for each value its end and its unpacked size
    std::vector<byte> bytes;
};

// ---- Branches ------------------------------------------------------------------------------------------------------

// Collects the branches of one level, which are written after all leaves.
class BranchLevel
{
public:
    BranchLevel(unsigned level, unsigned nodeSize, size32_t keySize)
        : level(level), nodeSize(nodeSize), keySize(keySize), keys(keySize)
    {
    }
    // Adds the child first and measures afterwards. If the branch has become too large, the child
    // is taken out again, the branch is closed without it, and the child opens the next one.
    void add(const byte *lowestKey, uint32_t child)
    {
        keys.mark();
        keys.add(lowestKey);
        children.push_back(child);
        // A branch that is closed here keeps at least 4 children; only the last one of a level can
        // have fewer. So 9 children make at most 3 branches, and each level is smaller than the
        // one below until a single branch is left.
        if (children.size() <= leastChildren || sizeof(NodeHeader) + keys.size() + 4 * children.size() <= nodeSize)
            return;
        const std::vector<byte> last(lowestKey, lowestKey + keySize);
        keys.dropSinceMark();
        children.pop_back();
        close();
        keys.add(last.data());
        children.push_back(child);
    }
    // Also called by `writeBranches` for the last, partly filled branch of a level. With no
    // children it adds nothing.
    void close()
    {
        if (children.empty())
            return;
        Branch &branch = done.emplace_back();
        // The key of the first child stands for the whole branch in the level above. It has to be
        // copied before `keys` is cleared.
        branch.lowestKey.assign(keys.value(0), keys.value(0) + keySize);
        branch.node = startNode(NodeBranch, level, keys.count());
        addTable(branch.node, keys);
        addBytes(branch.node, children.data(), 4 * children.size());
        keys.clear();
        children.clear();
    }

    struct Branch
    {
        std::vector<byte> lowestKey, node;
    };
    // Completed branches stay in memory, because their numbers are known only once all leaves are
    // written.
    std::vector<Branch> done;

private:
    static constexpr size_t leastChildren = 4; // so a branch with wide keys may need a larger node

    unsigned level, nodeSize;
    size32_t keySize;
    TableBuilder keys;
    std::vector<uint32_t> children;
};

// ---- All together --------------------------------------------------------------------------------------------------

class KeyBuilder : public CInterfaceOf<IKeyBuilder>
{
public:
    // Writes the head at once, as node 0. All other nodes therefore have offsets above 0, which
    // lets 0 mean an empty blob.
    KeyBuilder(IFileIOStream *out, const FileHead &head, const FileTail &layout, size32_t maxRecordSize,
               Compression method, bool checkOrder, IHVundIndexWriteArg *helper)
        : tail(layout), maxRecordSize(maxRecordSize), checksOrder(checkOrder), helper(helper), writer(out, head),
          packer(method), leaves(head.nodeSize, layout.keyedSize, method)
    {
        tail.head = head;
        tail.largestRow = tail.keyedSize;
        writer.writeEnd(&head, sizeof(head));
        hasFixedRows = !(head.flags & KBFvariablesize);
    }
    void addBloom(std::vector<KeyPiece> pieces, const VundBloomFilter &description)
    {
        blooms.emplace_back(std::move(pieces), description.rowLimit, description.probability);
    }

    void addRow(const void *row, uint64_t filePosition, size32_t size) override
    {
        const byte *bytes = static_cast<const byte *>(row);
        REQUIRE(!isFinished);
        // Has to run before the row is counted, because it recognises the first row by `tail.rows`
        // being 0. A row that it refuses reaches neither the filters nor the leaves.
        checkRow(bytes, size);
        for (BloomBuilder &bloom : blooms)
            bloom.add(bytes);
        tail.rows++;
        tail.largestRow = std::max(tail.largestRow, size);
        // Counts the rows unpacked, with their file positions.
        leafBytes += size + positionSize;
        leaves.add(bytes, size, filePosition);
        writeLeaves();
    }
    uint64_t createBlob(size32_t size, const void *data) override;
    void finish(IPropertyTree *metadata, unsigned *fileCrc, size32_t, unsigned) override;
    uint64_t queryStatistic(StatisticKind kind) const override;

private:
    void checkRow(const byte *row, size32_t size);
    void writeLeaves();
    void writeLeaf(LeafBuilder::Leaf &leaf);
    void closeBlobNode();
    void writeBranches();
    void writeBlooms();
    void writeMetadata(IPropertyTree *metadata);
    offset_t offsetOf(uint32_t node) const { return offset_t(node) * tail.head.nodeSize; }

    // Limits the memory for leaves held back by a blob node that fills slowly. The 65th waiting
    // leaf forces that node out, even if it is partly empty.
    static constexpr size_t mostWaiting = 64;

    FileTail tail;
    const size32_t maxRecordSize;
    const bool checksOrder;
    IHVundIndexWriteArg *const helper; // may be null
    bool hasFixedRows, isFinished = false;
    NodeWriter writer;
    Packer packer;
    LeafBuilder leaves;
    std::vector<byte> lastKey;
    std::vector<BloomBuilder> blooms;
    // The id of a blob tells where its node will be in the file. So while a blob node is being filled, the leaves have
    // to wait.
    BlobNode blobs;
    std::vector<LeafBuilder::Leaf> waiting;
    std::vector<BranchLevel> levels; // there is only the first one until all leaves are written
    uint64_t duplicates = 0, numLeaves = 0, numBranches = 0, numBlobNodes = 0, leafBytes = 0;
};

// The whole field has to lie inside the key. With a key of 20 bytes, 4 bytes at 16 qualify and 4
// bytes at 18 do not. The sum is made in 64 bits so that it can't wrap.
static bool isKeyedField(const RtlField &field, size32_t keySize)
{
    return !field.anchor && field.type.size && uint64_t(field.delta) + field.type.size <= keySize;
}

/// Ends the message for rows that are in a wrong order.
static std::string adviseOrder(IHVundIndexWriteArg &helper, size32_t keySize)
{
    const RtlRecord &record = helper.queryDiskRecordSize()->queryRecordAccessor(true);
    std::string fields;
    for (unsigned i = 0; i < record.countFields() && isKeyedField(record.queryField(i), keySize); ++i)
        fields += (i ? ", " : "") + std::string(record.nameOf(i));
    const RtlText index(helper.getFileName());
    return ". Sort them by \"" + fields + "\" before you write the index " + (index ? index.get() : "");
}

void KeyBuilder::checkRow(const byte *row, size32_t size)
{
    // The first row sets the size that all later ones must have, unless the rows are variable. The
    // leaf builder isn't told a size shorter than the key, since the next check refuses that row.
    if (!tail.rows && hasFixedRows) {
        tail.fixedRow = size;
        if (size >= tail.keyedSize)
            leaves.setFixedSize(size);
    }
    if (size < tail.keyedSize || size > maxRecordSize || (hasFixedRows && size != tail.fixedRow))
        throwErrorf(errorIndexRowSize, "Index row of %u bytes is out of range", size);
    // The first row counts as ascending, so the still empty `lastKey` is not read. Only the keyed
    // bytes are compared; the payload may be in any order.
    const int order = tail.rows ? memcmp(row, lastKey.data(), tail.keyedSize) : 1;
    // The number in the message is that of the rows accepted before, so it counts from 0: a wrong
    // second row is reported as row 1.
    if (order < 0 && checksOrder)
        throwErrorf(errorIndexRowOrder, "Index rows are not in key order (row %llu)%s", (unsigned long long)tail.rows,
                    helper ? adviseOrder(*helper, tail.keyedSize).c_str() : "");
    // Counts rows whose key equals that of the row just before: three equal keys in succession
    // give 2. A descending row, which passes if the order isn't checked, is not a duplicate.
    duplicates += !order;
    if (order)
        lastKey.assign(row, row + tail.keyedSize);
}

// ---- Nodes in their order ------------------------------------------------------------------------------------------

uint64_t KeyBuilder::createBlob(size32_t size, const void *data)
{
    REQUIRE(!isFinished);
    if (!size)
        return 0;
    if (size > maxBlobSize)
        throwErrorf(errorIndexRowSize, "Index blob of %u bytes is out of range", size);
    size32_t packedSize;
    const byte *packed = packer.pack(static_cast<const byte *>(data), size, packedSize);
    // A value that doesn't fit closes the open node, and its id then refers to the next one. An
    // empty node takes a value of any allowed size, so a large blob gets a node that spans several
    // units.
    if (!blobs.isEmpty() && blobs.sizeWith(packedSize) > tail.head.nodeSize)
        closeBlobNode();
    blobs.add(packed, packedSize, size);
    // The id is the node's offset plus the position of the value in it. With nodes of 8192 bytes,
    // the third value of node 3 gets 24576 + 2 = 24578. Each value needs over 8 bytes, so the
    // position stays below the node size and the two parts can be told apart.
    return offsetOf(writer.nextNode()) + blobs.count() - 1;
}

// The blob node goes first, because ids already given out promise it the next number. The waiting
// leaves follow in the order in which they were completed, which keeps them in row order.
void KeyBuilder::closeBlobNode()
{
    if (!blobs.isEmpty()) {
        std::vector<byte> node = blobs.take(NodeBlob);
        writer.writeNode(node);
        numBlobNodes++;
    }
    for (LeafBuilder::Leaf &leaf : waiting)
        writeLeaf(leaf);
    waiting.clear();
}

void KeyBuilder::writeLeaves()
{
    for (LeafBuilder::Leaf &leaf : leaves.done) {
        // Leaves wait only while a blob node is open, and closing it writes them all. So if none
        // is open, none are waiting, and writing directly can't overtake an earlier leaf.
        if (blobs.isEmpty())
            writeLeaf(leaf);
        else
            waiting.push_back(std::move(leaf));
    }
    leaves.done.clear();
    if (waiting.size() > mostWaiting)
        closeBlobNode();
}

void KeyBuilder::writeLeaf(LeafBuilder::Leaf &leaf)
{
    // Created with the first leaf, so an empty `levels` tells `writeBranches` that there are no
    // leaves.
    if (levels.empty())
        levels.emplace_back(1, tail.head.nodeSize, tail.keyedSize);
    levels[0].add(leaf.lowestKey.data(), writer.writeNode(leaf.node));
    numLeaves++;
}

void KeyBuilder::writeBranches()
{
    // Without leaves the root, the depth and the first branch keep the 0 they got from the layout.
    if (levels.empty())
        return;
    tail.firstBranch = offsetOf(writer.nextNode());
    BranchLevel level = std::move(levels[0]);
    // Writing a level yields the numbers from which the level above is built. If 100 leaves fill
    // 10 branches, and these fit into one more, the depth is 2. A single leaf still gets a branch
    // as its root, with depth 1.
    for (tail.depth = 1;; tail.depth++) {
        level.close();
        BranchLevel above(tail.depth + 1, tail.head.nodeSize, tail.keyedSize);
        uint32_t last = 0;
        for (BranchLevel::Branch &branch : level.done) {
            last = writer.writeNode(branch.node);
            above.add(branch.lowestKey.data(), last);
            numBranches++;
        }
        // The only branch of a level is the root. The entry just made for it in `above` is
        // dropped.
        if (level.done.size() == 1) {
            tail.root = offsetOf(last);
            return;
        }
        level = std::move(above);
    }
}

void KeyBuilder::writeBlooms()
{
    BlobNode filters;
    for (BloomBuilder &bloom : blooms) {
        std::vector<byte> stored;
        // A filter whose `write` returns false is left out. The others share one node, which may
        // span several units, and are stored as they are, so both sizes are the same.
        if (bloom.write(stored))
            filters.add(stored.data(), size32_t(stored.size()), size32_t(stored.size()));
    }
    if (filters.isEmpty())
        return;
    std::vector<byte> node = filters.take(NodeBloom);
    tail.bloom = offsetOf(writer.writeNode(node));
}

void KeyBuilder::writeMetadata(IPropertyTree *metadata)
{
    if (!metadata)
        return;
    MemoryBuffer stored;
    serializePTree(metadata, stored);
    size32_t packedSize;
    const byte *packed = packer.pack(stored.toByteArray(), stored.length(), packedSize);
    BlobNode values;
    values.add(packed, packedSize, stored.length());
    std::vector<byte> node = values.take(NodeMeta);
    tail.metadata = offsetOf(writer.writeNode(node));
}

void KeyBuilder::finish(IPropertyTree *metadata, unsigned *fileCrc, size32_t, unsigned)
{
    REQUIRE(!isFinished);
    // Set before anything is written, so after a failure `finish` can't be repeated, and further
    // rows and blobs are refused.
    isFinished = true;
    // The order matters. The last rows have to become leaves first; these may have to wait for the
    // open blob node, which `closeBlobNode` writes before them. Only then are all leaf numbers
    // known for the branches.
    leaves.finish();
    writeLeaves();
    closeBlobNode();
    writeBranches();
    writeBlooms();
    writeMetadata(metadata);
    // Every offset in the tail has to be set by now, since the hash is computed from the tail as
    // it stands.
    tail.hash = hashOf(tail);
    writer.writeEnd(&tail, sizeof(tail));
    writer.flush();
    // Taken after the tail is written, so it covers the whole file.
    if (fileCrc)
        *fileCrc = writer.fileCrc();
}

// The numbers of nodes count what has been written, so waiting leaves are missing from them. The
// values about branches are 0 until `finish` has written the branches.
uint64_t KeyBuilder::queryStatistic(StatisticKind kind) const
{
    switch (kind) {
    case StNumDuplicateKeys:
        return duplicates;
    case StNumLeafCacheAdds:
        return numLeaves;
    case StNumNodeCacheAdds:
        return numBranches;
    case StNumBlobCacheAdds:
        return numBlobNodes;
    case StSizeOffsetBranches:
        return tail.firstBranch;
    case StSizeBranchMemory:
        return numBranches * tail.head.nodeSize;
    case StSizeLeafMemory:
        return leafBytes;
    default:
        return 0;
    }
}

// ---- What the layout says ------------------------------------------------------------------------------------------

static void checkKeyedFields(const RtlRecord &record, size32_t keySize)
{
    for (unsigned i = 0; i < record.countFields(); i++) {
        const RtlField &field = record.queryField(i);
        // The first field that starts behind the key ends the check, so payload fields may have
        // any type.
        if (!field.anchor && field.delta >= keySize)
            return;
        // Keys are compared with memcmp, so each keyed field needs a type whose bytes sort like
        // its values. A field that starts inside the key but ends outside is refused too: with a
        // key of 20 bytes, 4 bytes at 18 would reach 22.
        if (!isKeyedField(field, keySize) || !field.type.isByteOrdered())
            throwErrorf(errorKeyedField,
                        "Field %s cannot be a keyed field: use a fixed size for texts and data, such as string20, and "
                        "bigunsigned4 or bigint8 for numbers, or put the field after \"payload:\"",
                        record.nameOf(i));
    }
}

// Bit i of the mask selects field i, so mask 5 gives fields 0 and 2. One unsuitable field makes
// the whole result empty, and `createBuilder` then leaves out that filter without an error.
static std::vector<KeyPiece> findPieces(const RtlRecord &record, uint64_t fieldMask, size32_t keySize)
{
    std::vector<KeyPiece> pieces;
    for (unsigned i = 0; i < 64; i++) {
        if (!(fieldMask >> i & 1))
            continue;
        if (i >= record.countFields() || !isKeyedField(record.queryField(i), keySize))
            return {}; // a filter is asked before rows are read, so it can only be on keyed fields
        const RtlField &field = record.queryField(i);
        pieces.push_back({uint16_t(field.delta), uint16_t(field.type.size)});
    }
    return pieces;
}

static Compression findCompression(const char *name)
{
    if (!name || !*name || !strcmp(name, "lz4"))
        return Compression::fast;
    if (!strcmp(name, "lz4hc"))
        return Compression::high;
    if (!strcmp(name, "none"))
        return Compression::none;
    throwErrorf(errorIndexCompression, "Unknown index compression %s", name);
}

IKeyBuilder *createBuilder(IFileIOStream *out, unsigned flags, unsigned nodeSize, const FileTail &layout,
                           unsigned maxRecordSize, IHVundIndexWriteArg *helper, const char *compression,
                           bool checkOrder)
{
    // A power of two shares no bit with its predecessor: 8192 & 8191 is 0, but 12288 & 12287 is
    // 8192.
    if (nodeSize < minNodeSize || nodeSize > maxNodeSize || (nodeSize & (nodeSize - 1)))
        throwErrorf(errorIndexNodeSize, "Invalid index node size %u", nodeSize);
    const Compression method = findCompression(compression);
    const size32_t keySize = layout.keyedSize;
    if (!keySize || keySize > maxRecordSize || maxRecordSize > maxRowSize)
        throwErrorf(errorIndexRowSize, "Index row of %u bytes is out of range", maxRecordSize);
    const RtlRecord *record = helper ? &helper->queryDiskRecordSize()->queryRecordAccessor(true) : nullptr;
    if (record)
        checkKeyedFields(*record, keySize);

    // Goes into the head and is passed to the hash of each node, along with the node's number.
    uint64_t build;
    secureRandom(sizeof(build), &build);
    // The constructor writes to the stream, so the checks of sizes, compression and keyed fields
    // come before it. If they throw, nothing has been written.
    Owned<KeyBuilder> builder(
        new KeyBuilder(out, makeHead(nodeSize, flags, build), layout, maxRecordSize, method, checkOrder, helper));
    // The list ends with a null pointer. `record` is set whenever there is a helper, so it can be
    // used here. Filters have to be added before the first row, or they would miss keys.
    for (auto bloom = helper ? helper->queryBloomFilters() : nullptr; bloom && *bloom; bloom++) {
        std::vector<KeyPiece> pieces = findPieces(*record, (*bloom)->fieldMask, keySize);
        if (!pieces.empty())
            builder->addBloom(std::move(pieces), **bloom);
    }
    return builder.detach();
}

} // namespace keyfile

IKeyBuilder *createKeyBuilder(IFileIOStream *out, unsigned flags, unsigned maxRecordSize, unsigned nodeSize,
                              unsigned keyedSize, unsigned, IHVundIndexWriteArg *helper, const char *compression,
                              bool checkOrder, bool isTopLevelKey)
{
    keyfile::FileTail layout{};
    // With NotFound and a record of 40 bytes the key is 40 bytes too. `checkRow` then accepts only
    // rows of exactly 40 bytes, as both its limits are the same.
    layout.keyedSize = keyedSize == NotFound ? maxRecordSize : keyedSize;
    layout.isTopLevel = isTopLevelKey;
    return keyfile::createBuilder(out, flags, nodeSize, layout, maxRecordSize, helper, compression, checkOrder);
}
