// Reads the rows of one index file. A reader is at one row of one leaf, and moves on from there. It is for one thread.
//
// A key is read from the table of its leaf. The rest of the row, its payload, is packed together with those of its
// neighbours in a block, which is unpacked when the first of them is needed. What reads several rows returns rows of
// the current block only, so it may return fewer than it was asked for.
//
//     to                                              call          and then the reader is
//     read the key of this row                        readKey       at the same row
//     read this row                                   readRow       at the same row
//     read this row and those after it, which all
//       have one size                                 readRows      at the same row
//       have payloads that a test accepts             readWhile     at the same row
//       have one size, and keys that pass tests       readPassing   at the last row that was read
//     skip rows whose payload fails a test            passFailing   at the first row that does not fail
//
// KeyWalker and KeyManager choose among these. All of them check what the file says, because somebody may change the
// file while it is read.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/payloadfilter.h"

namespace keyfile {

// Makes room for so many bytes. Returns false if there was enough.
inline bool growRoom(std::vector<byte> &room, size_t wanted)
{
    if (wanted <= room.size())
        return false;
    room.resize(std::max(wanted, 2 * room.size()));
    return true;
}

class KeyReader
{
public:
    // What a reader needs to come back to a row. There is none after the last row.
    struct Place
    {
        uint32_t branch; // the node of the leaf's parent; 0: the leaf was found in the directory of all leaves
        uint32_t child;  // the leaf's number in there
        uint32_t row;    // the row's number in the leaf
    };

    explicit KeyReader(IndexStats &stats) : stats(stats) {}
    void attach(KeyFile *newFile); // borrowed; null detaches

    // Moves to the first row whose key is not below `key`, or with `behind` to the first one above `key`.
    void seek(const byte *key, bool behind = false)
    {
        aim(key, behind);
        land(key, behind);
    }
    void seekLast(); // moves to the last row
    // `prepare`, `aim` and `land` are `seek` in three steps. Each one prefetches what the next one reads, so that the
    // memory reads of several readers can overlap. `prepare` may be left out.
    void prepare(const byte *key) const
    {
        if (branches)
            branches->leaves.bringNear(key);
    }
    void aim(const byte *key, bool behind = false);
    void land(const byte *key, bool behind = false);
    // Does the same as `land`. Returns how many rows, from there to the end of the leaf, are not above `last`.
    unsigned landOnStretch(const byte *key, const byte *last);
    // Does the same as `seek` for a key above that of the current row, but looks nearby first.
    void advance(const byte *key, bool behind = false);
    // Moves on by at least one row, to the first one that is not below `key`. Returns the same as `landOnStretch`.
    unsigned advanceOnStretch(const byte *key, const byte *last);
    void next()
    {
        readsOn = true;
        pass();
    }
    void pass() // does the same as `next`, but does not expect that the rows after this one are read, too
    {
        if (++row >= leaf.count())
            nextLeaf();
    }
    void skip(unsigned rows) { row += rows; } // the leaf has to have them
    // Moves to the first row that is not below `key`, if it is one of the next `most` rows of this leaf. Returns by how
    // many rows it moved: 0 if there is no such row.
    unsigned nextFrom(const byte *key, unsigned most)
    {
        const unsigned passed = leaf.keys.find(key, false, row + 1) - row;
        if (passed > most)
            return 0;
        row += passed;
        return passed;
    }
    // Returns how many rows, from the current one on, fail a test before the first one passes. Looks at `most` rows,
    // which the leaf has to have.
    unsigned countFailing(const std::vector<Table::Test> &tests, unsigned most) const
    {
        return leaf.keys.findPassing(tests, row, row + most) - row;
    }
    const Table &keysOfLeaf() const { return leaf.keys; }
    // Changes each time that the reader comes to a leaf. A leaf may have changed before the reader returns to it, so
    // whoever keeps something about a leaf has to compare this number.
    uint64_t leafVisit() const { return numVisits; }
    // Returns how many rows, from the current one to the end of the leaf, are not above `key`.
    unsigned countUpTo(const byte *key) const { return leaf.keys.find(key, true, row) - row; }

    void expectMore(bool are = true) { expectsMore = are; } // the rows after this one will be read, too

    bool atEnd() const { return ended; }
    unsigned rowsOfLeaf() const { return leaf.count() - row; } // including this one
    uint64_t rowNumber() const { return ended ? file->tail.rows : leaf.firstRow + row; }
    uint32_t leafNumber() const;
    Place place() const { return {branchNumber, child, row}; }
    void goTo(const Place &place);
    // Moves to a row of the file by its number. The leaf has to hold it, or the row before it. Returns false if it does
    // not, or if that node is no leaf: the two may come from a stored cursor. May also throw that the file is damaged.
    bool goTo(uint32_t leafNode, uint64_t rowNumber);

    void getKey(byte *out) const { leaf.keys.get(row, out); }
    uint64_t filePosition() const;
    void bringRowNear(); // prefetches the payload of the current row

    // What these return is valid until the reader reads another key or row.

    const byte *readKey() { return startRow(file->tail.keyedSize + positionSize); }
    // Moves to the first row, from the current one on, whose payload does not fail. Looks at `most` rows, which the
    // leaf has to have; if all fail, it stays at the last of them. Returns by how many rows it moved. `fails` may read
    // 8 bytes after a payload. It is not asked about payloads that `filter` rejects together.
    template <class Fails> unsigned passFailing(unsigned most, const PayloadFilter &filter, const Fails &fails)
    {
        const unsigned first = row, last = row + most - 1;
        for (;; row++) {
            size32_t size;
            const byte *stored = readPayload(size);
            const unsigned lastUnpacked = unpackedFirst + unpackedRows - 1;
            for (;;) {
                if (leaf.hasOneSize()) {
                    const unsigned passed = filter.countRejected(stored, size, std::min(last, lastUnpacked) - row);
                    row += passed;
                    stored += size_t(passed) * size;
                }
                if (!fails(stored, size) || row == last)
                    return row - first;
                if (row == lastUnpacked)
                    break;
                row++;
                stored += size;
                const auto start = size32_t(stored - payload), end = leaf.sizeBetween(unpackedFirst, row + 1);
                if (end < start || end > unpackedSize)
                    file->throwDamaged(leafNumber());
                size = end - start;
            }
        }
    }
    // Rows end with their file position.
    const byte *readRow(size32_t &size);
    KeyRows readRows(unsigned most);
    // The current row is accepted already: `accepts` gets the payloads of the rows after it.
    template <class Accepts> KeyRows readWhile(unsigned most, const Accepts &accepts)
    {
        if (row - unpackedFirst >= unpackedRows)
            unpack(row + std::min(most, leaf.count() - row));
        most = std::min(most, unpackedFirst + unpackedRows - row);
        size32_t start = leaf.sizeBetween(unpackedFirst, row);
        const size32_t last = leaf.sizeBetween(unpackedFirst, row + most), keyed = file->tail.keyedSize;
        if (start > last || last > unpackedSize)
            file->throwDamaged(leafNumber());
        starts.resize(most + 1);
        if (growRoom(rowRoom, last - start + size_t(most) * (keyed + positionSize)))
            places = 0;
        byte *const first = makePlaces(1, keyed + positionSize);
        places = 1; // the rows after the first one have other sizes
        KeyRows rows{first, 0, 0, false, starts.data()};
        for (byte *out = first;; out += keyed + positionSize) {
            starts[rows.count] = size32_t(out - first);
            if (rows.count == most)
                return rows;
            const size32_t end = leaf.sizeBetween(unpackedFirst, row + rows.count + 1);
            if (end < start || end > last)
                file->throwDamaged(leafNumber());
            if (rows.count) {
                if (!accepts(payload + start, end - start))
                    return rows;
                copyShort(out, first, keyed);
            }
            leaf.keys.replace(row + rows.count, keyPieces, out);
            finishRow(out + keyed, row + rows.count, payload + start, end - start);
            out += end - start;
            start = end;
            ++rows.count;
        }
    }
    // Reads the current row, which passes, and those of the following ones that do. Looks at `among` rows, which the
    // leaf has to have, and stops after `mostFailing` failures in a row. `failing`: how many rows after the last one
    // that was read are known to fail. All rows of the file have one size.
    KeyRows readPassing(const std::vector<Table::Test> &tests, unsigned among, unsigned most, unsigned mostFailing,
                        unsigned &failing);

private:
    // The payload does not include the file position.
    const byte *readPayload(size32_t &size);
    const byte *openBranch(uint32_t node, unsigned level);
    void openLeaf(uint32_t node);
    void prefetchAround(double place) const;
    void parseLeaf();
    void descend(const byte *key, bool behind);
    bool nextChild();
    void nextLeaf();
    // Makes room for rows of one size, with the bytes that all keys of this leaf share already in place. Writing the
    // rest of a key may change 7 bytes after it, so the payload has to be written after the key.
    byte *makePlaces(unsigned count, size32_t size)
    {
        if (growRoom(rowRoom, size_t(count) * size))
            places = 0;
        if (places < count)
            addPlaces(count, size);
        return rowRoom.data();
    }
    void addPlaces(unsigned count, size32_t size);
    // Writes the key of the current row, and leaves room for the rest. The first row of a leaf is written without
    // places, because a lookup often reads no other one.
    byte *startRow(size32_t size)
    {
        if (!std::exchange(wasRead, true)) {
            if (growRoom(rowRoom, size))
                places = 0;
            leaf.keys.get(row, rowRoom.data());
            return rowRoom.data();
        }
        byte *out = makePlaces(1, size);
        leaf.keys.replace(row, keyPieces, out);
        return out;
    }
    // Writes the payload and the file position after the key.
    void finishRow(byte *out, unsigned number, const byte *rest, size32_t length) const
    {
        const uint64_t position = leaf.positions.getShort(number);
        memcpy(out + length, &position, positionSize);
        if (length)
            copyShort(out, rest, length);
    }
    void unpack(unsigned behind);

    KeyFile *file = nullptr;
    Owned<BranchUse> branchUse;
    const BranchBlock *branches = nullptr; // what `branchUse` holds; null: branches are opened one by one
    IndexStats &stats;
    NodeRef branchRef, leafRef;
    const byte *branch = nullptr; // the leaf's parent; null: the leaf was found in the directory of all leaves
    uint32_t branchNumber = 0, child = 0, row = 0;
    LeafView leaf;
    uint64_t numVisits = 0;
    bool parsed = false, ended = false;
    bool wasRead = false; // whether any row of this leaf was read
    bool readsOn = false, expectsMore = false;

    struct Packed // where the packed block of a row is
    {
        unsigned row = NotFound; // its number in this leaf, or NotFound
        unsigned block = 0;
        const byte *bytes = nullptr;
        size32_t size = 0;
    };
    const Packed &findPacked();

    Packed packed;                                // the result of the last `findPacked`
    unsigned unpackedFirst = 0, unpackedRows = 0; // the rows of this leaf whose payloads are unpacked
    size32_t unpackedSize = 0;
    const byte *payload = nullptr;
    std::vector<byte> blockRoom, rowRoom;
    std::vector<Table::Piece> keyPieces; // the parts in which the keys of this leaf differ; set if there are places
    std::vector<size32_t> starts;        // where the rows begin that `readWhile` has returned
    unsigned places = 0;                 // how many rows in `rowRoom` have the bytes that all keys of this leaf share
};

} // namespace keyfile
