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
    rowsToTest = 0;
    keyRoom.grow(2 * size_t(keySize));
    wanted = keyRoom.get();
    runEnd = wanted + keySize;
}

// The lowest key that begins like this.
void KeyWalker::want(const byte *leading, size32_t length)
{
    std::copy_n(leading, length, wanted);
    memset(wanted + length, 0, keySize - length);
}

void KeyWalker::prepare()
{
    aimsAtRun = filter.isOneRun();
    if (!aimsAtRun)
        return;
    filter.getRun(wanted, runEnd);
    reader.prepare(wanted);
}

bool KeyWalker::aim()
{
    if (!aimsAtRun)
        return aimFrom(wanted, 0);
    if (!file->mayHold(filter, stats))
        return false;
    reader.aim(wanted);
    return true;
}

bool KeyWalker::aimFrom(const byte *leading, size32_t length)
{
    want(leading, length);
    if (filter.lift(wanted) == KeyFilter::none || !file->mayHold(filter, stats))
        return false;
    reader.aim(wanted);
    filter.findRunEnd(wanted, runEnd); // while the leaf comes
    return true;
}

bool KeyWalker::land()
{
    if (!aimsAtRun) {
        reader.land(wanted);
        return findAllowed(true);
    }
    const unsigned inRun = reader.landOnRun(wanted, runEnd);
    if (!inRun)
        return false;
    reader.bringRowNear();
    noteRun(inRun);
    if (!endsBehindThese || knownRows)
        reader.expectMore();
    return true;
}

// The reader's row and those behind it are in the run, which may go on in the next leaf.
void KeyWalker::noteRun(unsigned numRows)
{
    knowsRun = true;
    knownRows = numRows - 1;
    endsBehindThese = filter.isOneRun() && numRows < reader.rowsOfLeaf();
}

// From the reader's row on. It may be in the run: no key between the run's first and that row's is forbidden.
bool KeyWalker::findAllowed(bool isInRun)
{
    if (!goToAllowed(isInRun))
        return false;
    reader.bringRowNear();
    if (!knowsRun || memcmp(wanted, runEnd, keySize))
        reader.expectMore();
    return true;
}

// Of the reader's row, which is allowed.
void KeyWalker::learnRun()
{
    knowsRun = true;
    reader.getKey(wanted);
    filter.findRunEnd(wanted, runEnd);
}

bool KeyWalker::goToAllowed(bool isInRun)
{
    knownRows = 0;
    knowsRun = true;
    endsBehindThese = false;
    for (; !reader.atEnd(); isInRun = true) {
        checkStep();
        const uint64_t first = reader.rowNumber();
        if (rowsToTest && passForbidden()) {
            if (reader.rowNumber() == first)
                learnRun();
            else // behind forbidden rows one mostly stands alone
                knowsRun = false;
            return true;
        }
        if (reader.atEnd())
            return false;
        reader.getKey(wanted);
        if (isInRun && memcmp(wanted, runEnd, keySize) <= 0)
            return true;
        const KeyFilter::Lift lift = filter.lift(wanted);
        if (lift == KeyFilter::none)
            return false;
        filter.findRunEnd(wanted, runEnd);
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

/// True: the reader's row is allowed. False: not known.
bool KeyWalker::passForbidden()
{
    for (unsigned left = rowsToTest; left && !reader.atEnd(); left--) {
        if (filter.allows(reader.readKey()))
            return true;
        stats.preFiltered++;
        reader.pass();
    }
    return false;
}

void KeyWalker::noteSkip(uint64_t passed)
{
    constexpr unsigned worthASearch = 8, mostToTest = 32; // rows
    stats.nullSkips += passed == 1;
    rowsToTest = passed < worthASearch ? std::min(2 * rowsToTest + 4, mostToTest) : rowsToTest / 2;
}

bool KeyWalker::findNext()
{
    reader.next();
    if (reader.atEnd())
        return false;
    if (!knowsRun)
        return findAllowed(false);
    const unsigned inRun = reader.countUpTo(runEnd);
    if (!inRun)
        return !filter.isOneRun() && findAllowed(false);
    noteRun(inRun);
    return true;
}

// As joins do for each of their keys: whether a row is allowed only depends on the end of the only run.
bool KeyWalker::nextInRunFrom(const byte *leading, size32_t length)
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
    const unsigned inRun = reader.advanceOnRun(least, runEnd);
    if (inRun)
        noteRun(inRun);
    return inRun;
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
    filter.findRunEnd(wanted, runEnd);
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
        if (!knowsRun)
            learnRun();
        if (memcmp(wanted, groupEnd.data(), keySize) > 0)
            break;
        const bool endsFirst = memcmp(runEnd, groupEnd.data(), keySize) <= 0;
        const uint64_t first = reader.rowNumber();
        reader.advance(endsFirst ? runEnd : groupEnd.data(), true);
        total += reader.rowNumber() - first;
        found = findAllowed(true);
    }
    return total;
}

} // namespace keyfile
