#include "platform/index/keywalker.h"
#include "platform/core/runscope.h"

namespace keyfile {

void KeyWalker::attach(KeyFile *newFile)
{
    if (!file && !newFile)
        return;
    file = newFile;
    reader.attach(newFile);
    if (!newFile)
        return;
    keySize = newFile->tail.keyedSize;
    rowsToTest = testedVersion = 0;
    growRoom(keyRoom, 2 * size_t(keySize));
    wanted = keyRoom.data();
}

// Sets `wanted` to the lowest key that begins with these bytes.
void KeyWalker::want(const byte *leading, size32_t length)
{
    std::copy_n(leading, length, wanted);
    memset(wanted + length, 0, keySize - length);
}

bool KeyWalker::aimFrom(const byte *leading, size32_t length)
{
    want(leading, length);
    if (filter.lift(wanted) == KeyFilter::none || !file->mayHold(filter, stats))
        return false;
    reader.aim(wanted);
    findStretchEnd(); // while the leaf comes
    return true;
}

// Moves to the first allowed row from the reader's row on. `isInStretch`: the stretch that ends at `stretchEnd` begins
// at or below the reader's row, so this row is allowed unless its key is above that end.
bool KeyWalker::findAllowed(bool isInStretch)
{
    if (!goToAllowed(isInStretch))
        return false;
    reader.bringRowNear();
    if (!knowsStretch || memcmp(wanted, stretchEnd, keySize))
        reader.expectMore();
    return true;
}

// Finds where the stretch ends that the reader's row belongs to. The row has to be allowed.
void KeyWalker::learnStretch()
{
    knowsStretch = true;
    reader.getKey(wanted);
    findStretchEnd();
}

bool KeyWalker::goToAllowed(bool isInStretch)
{
    knownRows = forbiddenRows = 0;
    knowsStretch = true;
    endsBehindThese = false;
    for (; !reader.atEnd(); isInStretch = true) {
        checkStep();
        const uint64_t first = reader.rowNumber();
        if (rowsToTest && passForbidden()) {
            if (reader.rowNumber() == first)
                learnStretch();
            else // after forbidden rows there is usually only one allowed row
                knowsStretch = false;
            return true;
        }
        if (reader.atEnd())
            return false;
        reader.getKey(wanted);
        if (isInStretch && memcmp(wanted, stretchEnd, keySize) <= 0)
            return true;
        const KeyFilter::Lift lift = filter.lift(wanted);
        if (lift == KeyFilter::none)
            return false;
        findStretchEnd();
        if (lift == KeyFilter::same)
            return true;
        const uint64_t before = reader.rowNumber();
        reader.advance(wanted);
        stats.preFiltered++;
        stats.skips++;
        noteSkip(reader.rowNumber() - before);
    }
    return false;
}

/// Tests the next rows one by one. Returns true if the reader is at an allowed row then, and false if that is not
/// known.
bool KeyWalker::passForbidden()
{
    for (unsigned left = rowsToTest, passed; left && !reader.atEnd(); left -= passed) {
        const unsigned inOneGo = findTests() ? left : 1, most = std::min(inOneGo, possibleRows());
        if (!most)
            return false;
        passed = hasTests ? reader.countFailing(tests, most) : !filter.allows(reader.readKey());
        stats.preFiltered += passed;
        if (passed < most) {
            reader.skip(passed);
            return true;
        }
        reader.skip(passed - 1);
        reader.pass();
    }
    return false;
}

bool KeyWalker::findTests()
{
    const uint64_t row = reader.rowNumber();
    if (testedVersion != filter.version() || testedVisit != reader.leafVisit() || row < testedFrom) {
        testedVersion = filter.version();
        testedVisit = reader.leafVisit();
        testedFrom = row;
        possibleEnd = row + reader.countUpTo(filter.lastKey());
        hasTests = filter.makeTests(reader.keysOfLeaf(), tests) && !filter.isBefore(reader.readKey());
    }
    return hasTests;
}

KeyRows KeyWalker::read(unsigned most)
{
    if (knownRows || !rowsToTest || most == 1 || !findTests()) {
        const KeyRows rows = reader.readRows(std::min(most, knownRows + 1));
        skipKnown(rows.count - 1);
        return rows;
    }
    const uint64_t first = reader.rowNumber();
    // The reader's row is allowed. If keys are out of order, it may still be after the last possible row.
    const unsigned among = std::max(possibleRows(), 1u);
    const KeyRows rows = reader.readPassing(tests, among, most, rowsToTest, forbiddenRows);
    stats.scans += rows.count - 1;
    stats.preFiltered += reader.rowNumber() - first + 1 - rows.count + forbiddenRows;
    knowsStretch = false;
    return rows;
}

void KeyWalker::noteSkip(uint64_t passed)
{
    const unsigned worthASearch = findTests() ? 32 : 8; // a search takes as long as this many rows
    stats.nullSkips += passed == 1;
    rowsToTest = passed < worthASearch ? std::min(2 * rowsToTest + worthASearch / 2, 4 * worthASearch) : rowsToTest / 2;
}

bool KeyWalker::findNext()
{
    reader.skip(std::exchange(forbiddenRows, 0u));
    reader.next();
    if (reader.atEnd())
        return false;
    if (!knowsStretch)
        return findAllowed(false);
    const unsigned inStretch = reader.countUpTo(stretchEnd);
    if (!inStretch)
        return !filter.isOneStretch() && findAllowed(false);
    noteStretch(inStretch);
    return true;
}

// Joins call this for each of their keys. With a single stretch, a row is allowed if its key is not above the stretch's
// end.
bool KeyWalker::nextInStretchFrom(const byte *leading, size32_t length)
{
    const byte *least = leading;
    if (length < keySize) {
        want(leading, length);
        least = wanted;
    }
    const unsigned passed = knownRows ? reader.nextFrom(least, knownRows) : 0;
    if (passed) {
        knownRows -= passed;
        return true;
    }
    if (endsBehindThese)
        return false;
    const unsigned inStretch = reader.advanceOnStretch(least, stretchEnd);
    if (inStretch)
        noteStretch(inStretch);
    return inStretch;
}

bool KeyWalker::settleFrom(const byte *leading, size32_t length)
{
    if (reader.atEnd())
        return false;
    reader.getKey(wanted);
    if (memcmp(wanted, leading, length) >= 0)
        return findAllowed(false);
    want(leading, length);
    if (filter.lift(wanted) == KeyFilter::none)
        return false;
    findStretchEnd();
    reader.advance(wanted);
    return findAllowed(true);
}

uint64_t KeyWalker::count(const byte *leading, size32_t length, uint64_t limit)
{
    std::vector<byte> groupEnd(keySize);
    std::copy_n(leading, length, groupEnd.data());
    memset(groupEnd.data() + length, 0xFF, keySize - length);
    uint64_t total = 0;
    bool found = firstFrom(leading, length);
    while (found && total <= limit) {
        if (!knowsStretch)
            learnStretch();
        if (memcmp(wanted, groupEnd.data(), keySize) > 0)
            break;
        const bool endsFirst = memcmp(stretchEnd, groupEnd.data(), keySize) <= 0;
        const uint64_t first = reader.rowNumber();
        reader.advance(endsFirst ? stretchEnd : groupEnd.data(), true);
        total += reader.rowNumber() - first;
        found = findAllowed(true);
    }
    return total;
}

} // namespace keyfile
