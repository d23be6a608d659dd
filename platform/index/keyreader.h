// A place among the rows of one index file, and the way from there to others. One thread at a time.
#pragma once

#include "platform/index/keyfile.h"

namespace keyfile {

// Bytes that are written before they are read. They are lost when it grows.
class Room
{
public:
    Room() = default;
    Room(const Room &) = delete;
    ~Room() { release(); }

    byte *get() const { return bytes; }
    bool grow(size_t wanted) // false: it is that large
    {
        if (wanted <= size)
            return false;
        const size_t larger = std::max(wanted, 2 * size);
        byte *more = std::allocator<byte>().allocate(larger);
        release();
        bytes = more;
        size = larger;
        return true;
    }

private:
    void release() // by its size, which the heap need not look for
    {
        if (bytes)
            std::allocator<byte>().deallocate(bytes, size);
    }

    byte *bytes = nullptr;
    size_t size = 0;
};

class KeyReader
{
public:
    // Enough to come back; unknown behind the last row.
    struct Place
    {
        uint32_t branch; // of the first level; 0 = the directory of all leaves
        uint32_t child;  // in there: the leaf
        uint32_t row;    // in that
    };

    explicit KeyReader(IndexStats &stats) : stats(stats) {}
    void attach(KeyFile *newFile); // borrowed; null detaches

    // To the first row that is not below `key`, or with `behind` to the first one above it.
    void seek(const byte *key, bool behind = false)
    {
        aim(key, behind);
        land(key, behind);
    }
    void seekLast(); // to the last row
    // `seek` in steps, so that the memory reads of several readers can overlap. The first one may be left out.
    void prepare(const byte *key) const
    {
        if (branches)
            branches->leaves.bringNear(key);
    }
    void aim(const byte *key, bool behind = false);
    void land(const byte *key, bool behind = false);
    // As `land`; answers how many rows, from there on and in that leaf, are not above `last`.
    unsigned landOnStretch(const byte *key, const byte *last);
    // As `seek`, from here on: the current row is below.
    void advance(const byte *key, bool behind = false);
    // The same, and to the next row at least; answers as `landOnStretch`.
    unsigned advanceOnStretch(const byte *key, const byte *last);
    void next()
    {
        readsOn = true;
        pass();
    }
    void pass() // as `next`, where rows are not read one behind the other
    {
        if (++row >= leaf.count())
            nextLeaf();
    }
    void skip(unsigned rows) { row += rows; } // of this leaf
    // To the first of the next rows, `most` of this leaf, that is not below `key`. Returns how far that was; 0: there
    // is none, and the reader stays.
    unsigned nextFrom(const byte *key, unsigned most)
    {
        const unsigned passed = leaf.keys.find(key, false, row + 1) - row;
        if (passed > most)
            return 0;
        row += passed;
        return passed;
    }
    // The next rows of this leaf, from the current one on, that fail one of the tests; looks at `most`.
    unsigned countFailing(const std::vector<Table::Test> &tests, unsigned most) const
    {
        return leaf.keys.findPassing(tests, row, row + most) - row;
    }
    const Table &keysOfLeaf() const { return leaf.keys; }
    // Another number each time that a leaf is opened, even if it is the same one: its bytes may have changed since.
    uint64_t leafVisit() const { return numVisits; }
    // Rows of this leaf from the current one on that are not above `key`.
    unsigned countUpTo(const byte *key) const { return leaf.keys.find(key, true, row) - row; }

    void expectMore(bool are = true) { expectsMore = are; } // rows behind this one will be read too

    bool atEnd() const { return ended; }
    unsigned rowsOfLeaf() const { return leaf.count() - row; } // from this one on
    uint64_t rowNumber() const { return ended ? file->tail.rows : leaf.firstRow + row; }
    uint32_t leafNumber() const;
    Place place() const { return {branchNumber, child, row}; }
    void goTo(const Place &place);
    // To a row by its number, which may be the one behind that leaf. False when there is no such leaf, or it does not
    // hold that row; may also fail as damaged.
    bool goTo(uint32_t leafNode, uint64_t rowNumber);

    void getKey(byte *out) const { leaf.keys.get(row, out); }
    uint64_t filePosition() const;
    void bringRowNear(); // it will be read soon
    // Valid until this reader reads another key or row.
    const byte *readKey() { return startRow(file->tail.keyedSize + positionSize); }
    // What stands behind the key, but for the position; as valid. 8 bytes more may be read.
    const byte *readPayload(size32_t &size);
    // To the first row, from the current one on, that does not fail. Looks at `most` of this leaf and stays at the last
    // of these if all do. Returns how many it went over. `fails` gets their payloads.
    template <class Fails> unsigned passFailing(unsigned most, const Fails &fails)
    {
        const unsigned first = row, last = row + most - 1;
        for (;; row++) {
            size32_t size;
            const byte *stored = readPayload(size);
            const unsigned lastUnpacked = unpackedFirst + unpackedRows - 1;
            for (;;) {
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
    // The whole row with its position; as valid.
    const byte *readRow(size32_t &size);
    // The same of this row and some behind it, `most` at most, where all have one size.
    KeyRows readRows(unsigned most);
    // The same of rows of any size: up to the first that `accepts` refuses, which gets the payloads behind this one's.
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
        if (rowRoom.grow(last - start + size_t(most) * (keyed + positionSize)))
            places = 0;
        byte *const first = makePlaces(1, keyed + positionSize);
        places = 1; // what follows it are rows of other sizes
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
    // The same of this row and some behind it that pass the tests, out of `among` rows. Goes to the last one, and tells
    // how many behind that fail: it ends with `mostFailing` side by side.
    KeyRows readPassing(const std::vector<Table::Test> &tests, unsigned among, unsigned most, unsigned mostFailing,
                        unsigned &failing);

private:
    const byte *openBranch(uint32_t node, unsigned level);
    void openLeaf(uint32_t node);
    void prefetchAround(double place) const;
    void parseLeaf();
    void descend(const byte *key, bool behind);
    bool nextChild();
    void nextLeaf();
    // For that many rows of one size, with what all keys of this leaf share. A value may reach 7 bytes behind its key
    // until the rest of the row is written.
    byte *makePlaces(unsigned count, size32_t size)
    {
        if (rowRoom.grow(size_t(count) * size))
            places = 0;
        if (places < count)
            addPlaces(count, size);
        return rowRoom.get();
    }
    void addPlaces(unsigned count, size32_t size);
    // The key of the current row, with room for the rest. A lookup reads one of each leaf, which needs no places.
    byte *startRow(size32_t size)
    {
        if (!std::exchange(wasRead, true)) {
            if (rowRoom.grow(size))
                places = 0;
            leaf.keys.get(row, rowRoom.get());
            return rowRoom.get();
        }
        byte *out = makePlaces(1, size);
        leaf.keys.replace(row, keyPieces, out);
        return out;
    }
    // What is behind its key.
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
    const BranchBlock *branches = nullptr; // of that; null: they are opened one by one
    IndexStats &stats;
    NodeRef branchRef, leafRef;
    const byte *branch = nullptr; // of the first level; null: the directory
    uint32_t branchNumber = 0, child = 0, row = 0;
    LeafView leaf;
    uint64_t numVisits = 0;
    bool parsed = false, ended = false;
    bool wasRead = false; // one of the rows of this leaf
    bool readsOn = false, expectsMore = false;

    struct Packed // the block of a row
    {
        unsigned row = NotFound; // of this leaf; NotFound: none
        unsigned block = 0;
        const byte *bytes = nullptr;
        size32_t size = 0;
    };
    const Packed &findPacked();

    Packed packed;                                // the last one that was looked for
    unsigned unpackedFirst = 0, unpackedRows = 0; // of the current block
    size32_t unpackedSize = 0;
    const byte *payload = nullptr;
    Room blockRoom, rowRoom;
    std::vector<Table::Piece> keyPieces; // of this leaf, once one of its keys was read
    std::vector<size32_t> starts;        // of rows of any size that were read together
    unsigned places = 0;                 // for rows in their room, that have what all keys of this leaf share
};

} // namespace keyfile
