/*
 * Finds rows in the tree of a key file and builds them from their packed parts. A search has two
 * steps: `aim` goes through the branches, opens the leaf and prefetches from it, and `land` then
 * parses the leaf and looks for the key. From there the reader moves on within the leaf or through
 * the branches to the next one. Payloads are unpacked block by block when a row is read, and the
 * unpacked rows are kept for the reads that follow. Contents that contradict each other end in
 * `throwDamaged`.
 */
#include "platform/index/keyreader.h"
#include <cstring>
#include <lz4.h>

namespace keyfile {

constexpr unsigned leavesAhead = 32; // so many are prefetched together when a mapped file is read in order

// With a null file the reader is only detached. It counts as ended until `aim` is called, so
// `land` does nothing.
void KeyReader::attach(KeyFile *newFile)
{
    leafRef.release();
    branchRef.release();
    branchUse.clear();
    branches = nullptr;
    branch = nullptr;
    static constexpr LeafView noLeaf; // copied, because processors are slow to start the loop that would clear it
    memcpy(&leaf, &noLeaf, sizeof(leaf));
    file = newFile;
    parsed = wasRead = false;
    unpackedRows = places = 0;
    ended = true;
    if (file)
        branchUse.take(file->getBranches(stats));
    if (branchUse)
        branches = branchUse->object.get();
}

const byte *KeyReader::openBranch(uint32_t node, unsigned level)
{
    // When all branches are in memory, a node is found by its offset alone. Otherwise `branchRef`
    // is used for one node after another, and each is checked when it is opened.
    if (branches)
        return branches->get() + (file->offsetOf(node) - file->tail.firstBranch);
    file->open(branchRef, NodeBranch, node, stats);
    if (load<NodeHeader>(branchRef.get()).level != level ||
        !BranchView(branchRef.get(), file->tail).endsBefore(file->endOfNodes()))
        file->throwDamaged(node);
    return branchRef.get();
}

// Parsing is left to `parseLeaf`, so that the prefetches of `aim` have time to work. If the leaf
// is the one already held, its parsed keys and unpacked rows are kept.
void KeyReader::openLeaf(uint32_t node)
{
    row = 0;
    ended = false;
    if (leafRef.holds(node))
        return;
    parsed = wasRead = false;
    unpackedRows = places = 0;
    file->open(leafRef, NodeLeaf, node, stats);
}

void KeyReader::parseLeaf()
{
    if (parsed)
        return;
    file->checkType(leafRef, NodeLeaf);
    if (!leaf.open(leafRef.get(), file->tail, file->endOfNodes()))
        file->throwDamaged(leafNumber());
    parsed = true;
    numVisits++;
    // Row numbers start again in each leaf, so a block found in the previous leaf must not be
    // taken for this one.
    packed.row = NotFound;
    if (file->tail.fixedRow == file->tail.keyedSize) { // there are no payloads to unpack
        payload = leafRef.get();
        unpackedFirst = unpackedSize = 0;
        // All rows count as unpacked, so the methods that read rows never call `unpack` for such a
        // file.
        unpackedRows = leaf.count();
    }
}

// Ends with `branch` at level 1 and `child` as the leaf's number within it. The leaf itself is not
// opened.
void KeyReader::descend(const byte *key, bool behind)
{
    uint32_t node = file->nodeAt(file->tail.root);
    for (unsigned level = file->tail.depth; level; level--) {
        branch = openBranch(node, level);
        branchNumber = node;
        BranchView view(branch, file->tail);
        child = view.find(key, behind);
        node = view.child(child);
    }
}

void KeyReader::aim(const byte *key, bool behind)
{
    ended = !file->tail.rows;
    if (ended)
        return;
    stats.seeks++;
    // The table of all leaves saves the descent. Then `branch` is null, which tells the other
    // methods that `child` counts in this table and not within a branch.
    if (branches && !behind)
        if (const auto found = branches->leaves.find(key)) {
            branch = nullptr;
            branchNumber = 0;
            child = found->leaf;
            openLeaf(leafNumber());
            return prefetchAround(found->place);
        }
    descend(key, behind);
    openLeaf(leafNumber());
    prefetchAround(BranchView(branch, file->tail).placeWithin(child, key));
}

// Prefetches the rows around a place in the leaf, from 0 (its start) to 1 (its end). The place is a guess: the keys,
// which tell the exact one, are not in the processor's cache yet. Most of what is prefetched is before the place,
// because the row's block begins there.
void KeyReader::prefetchAround(double place) const
{
    constexpr unsigned numLines = 10, linesBefore = 7;
    const unsigned nodeSize = file->nodeSize(), firstBlock = nodeSize / 8; // keys and positions take about that
    const unsigned at = firstBlock + unsigned(place * (nodeSize - firstBlock));
    // In a node of 8192 bytes, place 0.5 is byte 1024 + 3584 = 4608, and the 640 bytes from 4160
    // on are prefetched. For place 1 the start is limited to 7552, so that the last line ends with
    // the node.
    const byte *from = leafRef.get() + std::min(at - std::min(at, 64 * linesBefore), nodeSize - 64 * numLines);
#pragma GCC unroll 10
    for (unsigned line = 0; line < numLines; line++)
        __builtin_prefetch(from + line * 64);
}

void KeyReader::land(const byte *key, bool behind)
{
    if (ended)
        return;
    parseLeaf();
    readsOn = expectsMore = false;
    // If all keys of the leaf are before the wanted one, the row is the first of the next leaf, or
    // the file has ended.
    row = leaf.keys.find(key, behind);
    if (row == leaf.count())
        nextLeaf();
}

unsigned KeyReader::landOnStretch(const byte *key, const byte *last)
{
    unsigned found = 0;
    if (ended)
        return found;
    parseLeaf();
    readsOn = expectsMore = false;
    row = leaf.keys.findStretch(key, last, found);
    if (row == leaf.count()) {
        // The stretch was counted in the leaf that is left, so it has to be counted again in the
        // new one.
        nextLeaf();
        if (!ended)
            found = countUpTo(last);
    }
    return found;
}

// No key is behind one that is all 0xFF, so this leads to the last leaf. `land` is not used,
// because it would go past the last row.
void KeyReader::seekLast()
{
    const std::vector<byte> highest(file->tail.keyedSize, 0xFF);
    aim(highest.data(), true);
    if (ended)
        return;
    parseLeaf();
    row = leaf.count() - 1;
}

// Tries the rest of the current leaf before it searches from the root.
void KeyReader::advance(const byte *key, bool behind)
{
    const uint64_t before = rowNumber();
    row = leaf.keys.find(key, behind, row + 1);
    if (row < leaf.count())
        return;
    seek(key, behind);
    // The row number has to grow, or a caller that moves on in a loop might never finish. This
    // holds at the end too, where `row` is one past the last row.
    if (rowNumber() <= before)
        file->throwDamaged(leafNumber()); // the keys are out of order
}

unsigned KeyReader::advanceOnStretch(const byte *key, const byte *last)
{
    if (++row >= leaf.count())
        nextLeaf();
    if (ended)
        return 0;
    // The search includes the row just reached, because it may already meet the key.
    const unsigned found = leaf.keys.find(key, false, row);
    if (found < leaf.count())
        row = found;
    else
        advance(key);
    return ended ? 0 : countUpTo(last);
}

// Moves to the next leaf. Only the branches know where it is: blob nodes may be between two leaves, and the same key
// may be in both. Returns false if there is none.
bool KeyReader::nextChild()
{
    if (!branch)
        return ++child < branches->leaves.count();
    if (++child < BranchView(branch, file->tail).count())
        return true;
    const uint32_t next = branchNumber + load<NodeHeader>(branch).span;
    if (next <= branchNumber) // the file was changed after the node was checked
        file->throwDamaged(branchNumber);
    if (file->offsetOf(next) > file->tail.root)
        return false;
    branch = openBranch(next, 1);
    branchNumber = next;
    child = 0;
    // When the branches are in memory, `openBranch` does not compare levels. A node of another
    // level means that the branches of level 1 have ended.
    return load<NodeHeader>(branch).level == 1;
}

void KeyReader::nextLeaf()
{
    // Computed before the next leaf replaces `leaf`. The new leaf has to begin with exactly this
    // row, which shows that none was left out or repeated.
    const uint64_t firstRow = leaf.firstRow + leaf.count();
    if (firstRow == file->tail.rows) {
        ended = true;
        return;
    }
    if (!nextChild())
        file->throwDamaged(branch ? branchNumber : file->nodeAt(file->tail.root));
    const uint32_t node = leafNumber();
    // When `child` is 0, 32, 64 and so on, the next stretch of leaves is requested at once.
    if (readsOn && file->isMapped() && child % leavesAhead == 0)
        file->bringNear(node, leavesAhead);
    openLeaf(node);
    parseLeaf();
    if (leaf.firstRow != firstRow)
        file->throwDamaged(node);
}

uint32_t KeyReader::leafNumber() const
{
    return branch ? BranchView(branch, file->tail).child(child) : branches->leaves.leaf(child);
}

void KeyReader::goTo(const Place &place)
{
    // A place without a branch was taken while `child` counted in the table of all leaves.
    branch = place.branch ? openBranch(place.branch, 1) : nullptr;
    branchNumber = place.branch;
    child = place.child;
    // The file may have changed since the reader was here.
    if (branch && child >= BranchView(branch, file->tail).count())
        file->throwDamaged(branchNumber);
    openLeaf(leafNumber());
    parseLeaf();
    if (place.row >= leaf.count())
        file->throwDamaged(leafNumber());
    row = place.row;
}

// Returns false if the file has no such place, so that the caller can refuse it. In a file without
// rows, only 0 and 0 are a place.
bool KeyReader::goTo(uint32_t leafNode, uint64_t number)
{
    const FileTail &tail = file->tail;
    if (!tail.rows)
        return !leafNode && !number;
    if (!leafNode || file->offsetOf(leafNode) >= tail.firstBranch)
        return false;
    openLeaf(leafNode);
    parseLeaf();
    // The place right behind the leaf's last row is allowed. If the first row is 100 and there are
    // 50, then 150 becomes the first row of the next leaf, and 151 is refused.
    if (number < leaf.firstRow || number - leaf.firstRow > leaf.count())
        return false;
    row = uint32_t(number - leaf.firstRow);
    // Find the leaf's branch: it proves that this is a leaf of the tree, and leads to the next one.
    std::vector<byte> key(tail.keyedSize);
    leaf.keys.get(0, key.data());
    descend(key.data(), false);
    // Several leaves may begin with the same key, and the descent may lead to an earlier one.
    while (leafNumber() < leafNode)
        if (!nextChild())
            return false;
    if (leafNumber() != leafNode)
        return false;
    if (row == leaf.count())
        nextLeaf();
    return true;
}

uint64_t KeyReader::filePosition() const { return __builtin_bswap64(leaf.positions.getShort(row)); }

// Finds the block of the current row. The result is kept, because `bringRowNear` is usually followed by a read.
const KeyReader::Packed &KeyReader::findPacked()
{
    if (packed.row != row) {
        packed.row = row;
        packed.block = leaf.blockOf(row);
        packed.bytes = leaf.packed(packed.block, packed.size);
    }
    return packed;
}

void KeyReader::bringRowNear()
{
    // If the row is before `unpackedFirst`, the unsigned difference wraps to a huge number, so one
    // comparison checks both ends.
    if (row - unpackedFirst < unpackedRows)
        return;
    const Packed &wanted = findPacked();
    for (size32_t line = 0; line < std::min(wanted.size, 1024u); line += 64)
        __builtin_prefetch(wanted.bytes + line);
}

void KeyReader::addPlaces(unsigned count, size32_t size)
{
    if (!places) {
        leaf.keys.startPlace(rowRoom.data(), keyPieces);
        places = 1;
    }
    // Places that were started for this leaf before are used again. Only the missing ones are
    // copied from the first.
    for (; places < count; places++)
        memcpy(rowRoom.data() + size_t(places) * size, rowRoom.data(), file->tail.keyedSize);
}

const byte *KeyReader::readPayload(size32_t &size)
{
    if (row - unpackedFirst >= unpackedRows)
        unpack(expectsMore ? leaf.count() : row + 1);
    const size32_t start = leaf.sizeBetween(unpackedFirst, row);
    size = leaf.sizeBetween(unpackedFirst, row + 1) - start;
    if (uint64_t(start) + size > unpackedSize) // also when it ends before its start
        file->throwDamaged(leafNumber());
    return payload + start;
}

const byte *KeyReader::readRow(size32_t &size)
{
    size32_t length;
    const byte *rest = readPayload(length);
    const size32_t keyed = file->tail.keyedSize;
    size = keyed + length + positionSize;
    byte *out = startRow(size);
    finishRow(out + keyed, row, rest, length);
    return out;
}

// Needs rows of a fixed size. May return fewer rows than `most`, because it stops where the
// unpacked rows end: from row 10 with rows unpacked up to 29, at most 20 are returned.
KeyRows KeyReader::readRows(unsigned most)
{
    if (row - unpackedFirst >= unpackedRows)
        unpack(row + std::min(most, leaf.count() - row));
    const unsigned count = std::min(most, unpackedFirst + unpackedRows - row);
    const size32_t keyed = file->tail.keyedSize, length = file->tail.fixedRow - keyed;
    const size32_t size = keyed + length + positionSize;
    const size32_t start = leaf.sizeBetween(unpackedFirst, row);
    if (start + uint64_t(count) * length > unpackedSize)
        file->throwDamaged(leafNumber());
    byte *out = makePlaces(count, size);
    leaf.keys.replace(row, keyPieces, out, count, size);
    const KeyRows rows{out, count, size};
    const byte *rest = payload + start;
    for (unsigned i = 0; i < count; i++, out += size, rest += length)
        finishRow(out + keyed, row + i, rest, length);
    return rows;
}

// The current row is returned without a test, so it has to be one that passes. The reader stays at
// the last row returned, and `failing` gets how many rows after it were found not to pass. From
// row 10 with `mostFailing` 4, rows 11 to 14 are tested; if none passes, `failing` is 4.
KeyRows KeyReader::readPassing(const std::vector<Table::Test> &tests, unsigned among, unsigned most,
                               unsigned mostFailing, unsigned &failing)
{
    if (row - unpackedFirst >= unpackedRows)
        unpack(leaf.count());
    const unsigned end = std::min(unpackedFirst + unpackedRows, row + among);
    const size32_t keyed = file->tail.keyedSize, length = file->tail.fixedRow - keyed;
    const size32_t size = keyed + length + positionSize;
    // Checked once for all unpacked rows, so the loop need not check each payload.
    if (uint64_t(unpackedRows) * length > unpackedSize)
        file->throwDamaged(leafNumber());
    most = std::min(most, end - row);
    // The room is made large enough before the loop, because `rows` keeps a pointer into it. In
    // new memory no place has been started.
    if (growRoom(rowRoom, size_t(most) * size))
        places = 0;
    KeyRows rows{rowRoom.data(), 0, size};
    for (unsigned next = row;;) {
        row = next;
        byte *out = makePlaces(rows.count + 1, size) + size_t(rows.count) * size;
        leaf.keys.replace(row, keyPieces, out);
        finishRow(out + keyed, row, payload + size_t(row - unpackedFirst) * length, length);
        const unsigned last = std::min(end, row + 1 + mostFailing);
        next = ++rows.count < most ? leaf.keys.findPassing(tests, row + 1, last) : row + 1;
        if (next == last || rows.count == most) {
            failing = next - row - 1;
            return rows;
        }
    }
}

// Unpacks the block of the current row up to the row `behind`, which is not included. This is enough for a lookup. If
// more rows are read, the whole block is unpacked.
void KeyReader::unpack(unsigned behind)
{
    const Packed &wantedBlock = findPacked();
    const unsigned first = leaf.firstOf(wantedBlock.block), end = leaf.endOf(wantedBlock.block);
    // A second request for the same block takes all of it, since unpacking has to begin at the
    // block's start each time. In a block of rows 8 to 39, a lookup of row 10 unpacks three rows,
    // and a later one of row 12 unpacks all 32.
    if (readsOn || (unpackedRows && unpackedFirst == first) || behind > end)
        behind = end;
    const size32_t packedSize = wantedBlock.size;
    // Cleared before anything can throw, so that old rows are not taken for rows of the new block.
    // The test above still needs the old count.
    unpackedRows = 0;
    unpackedFirst = first;
    const size32_t whole = leaf.sizeBetween(first, end);
    if (whole > maxBlockSize || wantedBlock.bytes + packedSize > file->endOfNodes())
        file->throwDamaged(leafNumber());
    // A block whose packed size equals its full size is stored as it is, so the payloads are read
    // straight from the node.
    if (packedSize == whole) {
        payload = wantedBlock.bytes;
        unpackedSize = whole;
        unpackedRows = end - first;
        return;
    }
    const size32_t wanted = behind == end ? whole : std::min(leaf.sizeBetween(first, behind), whole);
    growRoom(blockRoom, whole + nodeSlack);
    const char *from = reinterpret_cast<const char *>(wantedBlock.bytes);
    char *to = reinterpret_cast<char *>(blockRoom.data());
    const int unpacked = wanted == whole
                             ? LZ4_decompress_safe(from, to, int(packedSize), int(whole))
                             : LZ4_decompress_safe_partial(from, to, int(packedSize), int(wanted), int(whole));
    // Compared as signed numbers, because LZ4 reports an error with a negative result.
    if (unpacked < int(wanted))
        file->throwDamaged(leafNumber());
    payload = blockRoom.data();
    unpackedSize = wanted;
    unpackedRows = behind - first;
}

} // namespace keyfile
