// Walks over the rows of one index file whose keys a filter allows.
//
// Allowed rows come in stretches: all keys from one allowed key up to the end of its stretch are allowed. Within a
// stretch nothing is compared; behind it the filter tells the next key that it allows, and the reader looks for that:
// nearby, then in the same leaf, then from the root. Where that leads over few rows only, as for a range behind a
// range, the next ones are tested one by one before.
#pragma once

#include "platform/index/keyfilter.h"
#include "platform/index/keyreader.h"

namespace keyfile {

class KeyWalker
{
public:
    KeyWalker(const KeyFilter &filter, IndexStats &stats) : reader(stats), filter(filter), stats(stats) {}

    // The filter was compiled for this file.
    void attach(KeyFile *newFile); // borrowed; null detaches

    // To the first allowed row; false when there is none. Each of its steps calls for memory that the next one needs.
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
    // To the first allowed row that ...
    bool firstFrom(const byte *leading, size32_t length) // ... begins with these bytes or higher ones
    {
        aimsAtStretch = false;
        return aimFrom(leading, length) && land();
    }
    bool next() // ... is behind this one
    {
        stats.scans++;
        if (!knownRows)
            return !endsBehindThese && findNext();
        knownRows--;
        reader.next();
        return true;
    }
    // The reader's row and allowed ones behind it, as `readRows`. Goes to the last one.
    KeyRows read(unsigned most);
    // Those that follow in this leaf and are known to be allowed. The reader went over some of them.
    unsigned countKnown() const { return knownRows; }
    void notePassed(unsigned rows)
    {
        stats.scans += rows;
        knownRows -= rows;
    }
    // Over allowed rows that follow, as far as they are known. Returns how many.
    unsigned skipKnown(unsigned most)
    {
        const unsigned skipped = std::min(most, knownRows);
        notePassed(skipped);
        reader.skip(skipped);
        return skipped;
    }
    // ... is behind this one and begins with these or higher ones
    bool nextFrom(const byte *leading, size32_t length)
    {
        if (knowsStretch && filter.isOneStretch())
            return nextInStretchFrom(leading, length);
        reader.next();
        return settleFrom(leading, length);
    }
    // ... is the reader's row, wherever that was put, or behind it
    bool settle() { return findAllowed(false); }
    bool settleFrom(const byte *leading, size32_t length); // ... and begins with these bytes or higher ones

    bool isAtLast() const { return endsBehindThese && !knownRows; } // false: not known

    // Back to an allowed row.
    void goTo(const KeyReader::Place &place)
    {
        reader.goTo(place);
        knowsStretch = endsBehindThese = false;
        knownRows = forbiddenRows = 0;
    }

    // The allowed rows that begin with these bytes; may stop above the limit. Moves the reader.
    uint64_t count(const byte *leading, size32_t length, uint64_t limit);

    KeyReader reader;

private:
    void want(const byte *leading, size32_t length);
    void findStretchEnd() { stretchEnd = filter.findStretchEnd(wanted, wanted + keySize); } // of an allowed key
    bool aimFrom(const byte *leading, size32_t length);
    // The reader's row and those behind it are in the stretch, which may go on in the next leaf.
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
    // Rows of this leaf from the current one on, as far as there can be allowed ones. After `findTests`.
    unsigned possibleRows() const { return unsigned(std::max(possibleEnd, reader.rowNumber()) - reader.rowNumber()); }
    void noteSkip(uint64_t passed);

    const KeyFilter &filter;
    IndexStats &stats;
    KeyFile *file = nullptr;
    size32_t keySize = 0;
    bool knowsStretch = false; // else `stretchEnd` belongs to another place
    unsigned knownRows = 0;    // right behind the current one, in this leaf, that are in the stretch
    bool endsBehindThese = false;
    unsigned rowsToTest = 0;          // before the next search
    unsigned forbiddenRows = 0;       // right behind the current one, in this leaf, as far as is known
    bool aimsAtStretch = false;       // at the filter's only one
    byte *wanted = nullptr;           // a key in its room
    const byte *stretchEnd = nullptr; // behind that, or the filter's
    Room keyRoom;
    std::vector<Table::Test> tests; // of the filter of this version, for this visit to a leaf
    unsigned testedVersion = 0;     // 0: of none
    uint64_t testedVisit = 0;
    uint64_t testedFrom = 0;  // the first row that they are for
    uint64_t possibleEnd = 0; // the first one of that leaf that is behind all allowed keys
    bool hasTests = false;    // else each key is compared
};

} // namespace keyfile
