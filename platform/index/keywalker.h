// Walks over the rows of one index file whose keys a filter allows.
//
// Allowed rows come in stretches: every key from an allowed key up to the end of its stretch is allowed, so within a
// stretch no keys are compared. After a stretch, the filter tells the next key that it allows, and the reader looks for
// this key: nearby, then in the same leaf, then from the root. If these searches skip only a few rows each, as for a
// range of a second field after a range of the first one, it is quicker to test the next rows one by one before each
// search.
#pragma once

#include "platform/index/keyfilter.h"
#include "platform/index/keyreader.h"

namespace keyfile {

class KeyWalker
{
public:
    KeyWalker(const KeyFilter &filter, IndexStats &stats) : reader(stats), filter(filter), stats(stats) {}

    // The filter has to be compiled for this file.
    void attach(KeyFile *newFile); // borrowed; null detaches

    // The functions that move return false if there is no such row.

    // Moves to the first allowed row. `prepare`, `aim` and `land` are its steps: each prefetches what the next one
    // reads.
    bool first()
    {
        prepare();
        return aim() && land();
    }
    void prepare()
    {
        aimsAtStretch = filter.isOneStretch();
        if (aimsAtStretch)
            reader.prepare(filter.firstKey());
    }
    bool aim()
    {
        if (!aimsAtStretch)
            return aimFrom(wanted, 0);
        if (!file->mayHold(filter, stats))
            return false;
        reader.aim(filter.firstKey());
        return true;
    }
    bool land()
    {
        if (!aimsAtStretch) {
            reader.land(wanted);
            return findAllowed(true);
        }
        stretchEnd = filter.lastKey();
        const unsigned inStretch = reader.landOnStretch(filter.firstKey(), stretchEnd);
        if (!inStretch)
            return false;
        reader.bringRowNear();
        noteStretch(inStretch);
        if (!endsBehindThese || knownRows)
            reader.expectMore();
        return true;
    }
    // Moves to the first allowed row whose key begins with these bytes or higher ones.
    bool firstFrom(const byte *leading, size32_t length)
    {
        aimsAtStretch = false;
        return aimFrom(leading, length) && land();
    }
    // Moves to the next allowed row.
    bool next()
    {
        stats.scans++;
        if (!knownRows)
            return !endsBehindThese && findNext();
        knownRows--;
        reader.next();
        return true;
    }
    // Reads the current row and allowed rows after it, and moves to the last of them. The rows have to have one size.
    KeyRows read(unsigned most);
    // Returns how many of the following rows of this leaf are known to be allowed. If the caller moves the reader over
    // some of them, it has to call `notePassed`.
    unsigned countKnown() const { return knownRows; }
    void notePassed(unsigned rows)
    {
        stats.scans += rows;
        knownRows -= rows;
    }
    // Skips up to `most` rows that are known to be allowed. Returns how many it skipped.
    unsigned skipKnown(unsigned most)
    {
        const unsigned skipped = std::min(most, knownRows);
        notePassed(skipped);
        reader.skip(skipped);
        return skipped;
    }
    // Moves to the next allowed row whose key begins with these bytes or higher ones.
    bool nextFrom(const byte *leading, size32_t length)
    {
        if (knowsStretch && filter.isOneStretch())
            return nextInStretchFrom(leading, length);
        reader.next();
        return settleFrom(leading, length);
    }
    // Moves to the first allowed row from the reader's row on, after the caller has moved the reader.
    bool settle() { return findAllowed(false); }
    // Does the same for rows whose key begins with these bytes or higher ones.
    bool settleFrom(const byte *leading, size32_t length);

    bool isAtLast() const { return endsBehindThese && !knownRows; } // if this is false, there may still be no other row

    // Returns to an allowed row.
    void goTo(const KeyReader::Place &place)
    {
        reader.goTo(place);
        knowsStretch = endsBehindThese = false;
        knownRows = forbiddenRows = 0;
    }

    // Counts the allowed rows whose key begins with these bytes. May stop once there are more than `limit`. Moves the
    // reader.
    uint64_t count(const byte *leading, size32_t length, uint64_t limit);

    KeyReader reader;

private:
    void want(const byte *leading, size32_t length);
    void findStretchEnd() { stretchEnd = filter.findStretchEnd(wanted, wanted + keySize); } // `wanted` is allowed
    bool aimFrom(const byte *leading, size32_t length);
    // Notes that the reader's row and those after it, `numRows` together, are in the stretch. It may continue in the
    // next leaf.
    void noteStretch(unsigned numRows)
    {
        knowsStretch = true;
        knownRows = numRows - 1;
        forbiddenRows = 0;
        endsBehindThese = filter.isOneStretch() && numRows < reader.rowsOfLeaf();
    }
    bool nextInStretchFrom(const byte *leading, size32_t length);
    bool findNext();
    bool findAllowed(bool isInStretch);
    bool goToAllowed(bool isInStretch);
    void learnStretch();
    bool passForbidden();
    bool findTests();
    // Returns how many rows of this leaf, from the current one on, can be allowed: the keys of all others are above the
    // last allowed one. Call `findTests` first.
    unsigned possibleRows() const { return unsigned(std::max(possibleEnd, reader.rowNumber()) - reader.rowNumber()); }
    void noteSkip(uint64_t passed);

    const KeyFilter &filter;
    IndexStats &stats;
    KeyFile *file = nullptr;
    size32_t keySize = 0;
    bool knowsStretch = false; // if not, `stretchEnd` belongs to another place
    unsigned knownRows = 0;    // how many rows after the current one, in this leaf, are in the stretch
    bool endsBehindThese = false;
    unsigned rowsToTest = 0;          // how many rows to test one by one before the next search
    unsigned forbiddenRows = 0;       // how many rows after the current one, in this leaf, are known to be forbidden
    bool aimsAtStretch = false;       // the search begins at the filter's only stretch
    byte *wanted = nullptr;           // a key, in `keyRoom`
    const byte *stretchEnd = nullptr; // after `wanted`, or in the filter
    std::vector<byte> keyRoom;
    // The tests are for this version of the filter, this visit to a leaf, and its rows from `testedFrom` on.
    std::vector<Table::Test> tests;
    unsigned testedVersion = 0; // 0: there are no tests
    uint64_t testedVisit = 0;
    uint64_t testedFrom = 0;
    uint64_t possibleEnd = 0; // the first row of that leaf whose key is above all allowed ones
    bool hasTests = false;    // if not, the filter compares each key
};

} // namespace keyfile
