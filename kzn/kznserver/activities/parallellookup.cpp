#include "kzn/kznserver/activities/parallellookup.h"
#include "platform/core/clock.h"
#include "platform/threads/carry.h"
#include "platform/threads/cpu.h"

#include <algorithm>

// ---- Cores -------------------------------------------------------------------------------------------------------

std::atomic<unsigned> CoreShare::taken{0};

void CoreShare::takeOne()
{
    ++taken;
    ++own;
}

unsigned CoreShare::takeFree(unsigned wanted)
{
    const unsigned cores = getAffinityCpus();
    unsigned before = taken, more;
    do
        more = before < cores ? std::min(wanted, cores - before) : 0;
    while (more && !taken.compare_exchange_weak(before, before + more));
    own += more;
    return more;
}

// ---- Lookups -----------------------------------------------------------------------------------------------------

constexpr size_t maxFound = 1 << 14; // if this many matches are waiting, no thread looks further ahead

void ParallelLookup::addPiece()
{
    pieces.push_back(std::make_unique<Piece>(*this));
    placesInPieces += pieceSize;
}

void ParallelLookup::forgetRows()
{
    endThreads();
    for (size_t i = 0; i * pieceSize < rows.size(); ++i) {
        Piece &piece = *pieces[i];
        piece.matches.clear();
        piece.failure.clear();
        piece.isDone.store(false, std::memory_order_relaxed);
    }
    rows.clear();
    numTaken = numReady = 0;
    numBegun.store(0, std::memory_order_relaxed);
    numFound.store(0, std::memory_order_relaxed);
}

void ParallelLookup::endThreads()
{
    if (helpers.empty())
        return;
    numBegun = rows.size();
    joinThreads();
}

void ParallelLookup::joinThreads()
{
    for (const Owned<Helper> &helper : helpers)
        helper->join();
    helpers.clear();
}

/// Estimates the number from the time of earlier lookups. Most lookups take less than a microsecond, and a thread that
/// helps takes as much processor time as some hundred of them before it saves any. Threads are worth it sooner if
/// lookups have many matches or wait for a disk. The consumer may have lost its core for a while, but hardly during two
/// pieces in a row, so the shorter time counts.
unsigned ParallelLookup::estimateThreads(size_t numRows) const
{
    static const uint64_t worthwhile = nsToCycles(500000), forEachThread = nsToCycles(200000);
    // Without the piece that the consumer looks up itself.
    const size_t others = numRows - pieceSize, numPieces = (others + pieceSize - 1) / pieceSize;
    const uint64_t cycles = others * std::min(cyclesOfRow[0], cyclesOfRow[1]);
    return cycles < worthwhile ? 0 : unsigned(std::min(numPieces, cycles / forEachThread));
}

unsigned ParallelLookup::countThreadsForRest() const
{
    const size_t begun = numBegun;
    return numHelping || numFound > maxFound / 2 || begun >= rows.size() ? 0 : countThreadsFor(rows.size() - begun);
}

void ParallelLookup::start(const std::vector<KeyedLookup *> &lookups, unsigned numThreads, CoreShare &&taken)
{
    joinThreads(); // they have ended already
    cores = std::move(taken);
    numHelping = 1; // counts this thread until all others have begun
    try {
        for (unsigned i = 0; i < numThreads; ++i)
            startHelper(*lookups[i]);
    } catch (...) {
        reportFailure("parallel"); // the threads that have started are enough
    }
    endHelp();
}

void ParallelLookup::startHelper(KeyedLookup &lookup)
{
    Owned<Helper> helper(new Helper(*this, lookup));
    helpers.reserve(helpers.size() + 1);
    ++numHelping;
    try {
        helper->start(true);
    } catch (...) {
        endHelp();
        throw;
    }
    helpers.push_back(std::move(helper));
}

void ParallelLookup::endHelp()
{
    if (!--numHelping)
        cores.giveBack();
}

int ParallelLookup::Helper::run()
{
    while (owner.numFound < maxFound && owner.lookUpPiece(lookup)) {
    }
    owner.endHelp();
    return 0;
}

void ParallelLookup::lookUpNext(KeyedLookup &lookup)
{
    const size_t number = numTaken / pieceSize;
    if (number && numTaken % pieceSize == 0) {
        numFound -= pieces[number - 1]->matches.length();
        pieces[number - 1]->matches.clear();
    }
    Piece &piece = *pieces[number];
    while (!piece.isDone) {
        const bool isBegun = numBegun > numTaken;
        if ((isBegun && numFound >= maxFound) || !lookUpTimed(lookup))
            piece.isDone.wait(false);
    }
    if (piece.end == numTaken)
        piece.failure.throwIfAny();
    numReady = piece.end;
    nextMatches = piece.matches.begin();
}

/// Returns the value before the increase.
size_t ParallelLookup::increase(std::atomic<size_t> &number, size_t more) const
{
    if (numHelping.load(std::memory_order_acquire))
        return number.fetch_add(more);
    const size_t before = number.load(std::memory_order_relaxed); // no other thread is running
    number.store(before + more, std::memory_order_relaxed);
    return before;
}

/// Looks up a piece on the consumer's thread, and measures the time. Returns false if all pieces have a thread already.
bool ParallelLookup::lookUpTimed(KeyedLookup &lookup)
{
    constexpr size_t tooFew = 8; // the time of fewer rows says little
    if (rows.size() < tooFew)
        return lookUpPiece(lookup);
    const uint64_t begun = cycleCount();
    const size_t done = lookUpPiece(lookup);
    if (done) {
        cyclesOfRow[1] = cyclesOfRow[0];
        cyclesOfRow[0] = (cycleCount() - begun) / done;
    }
    return done;
}

/// Returns the number of rows in the piece, or 0 if all pieces have a thread already.
size_t ParallelLookup::lookUpPiece(KeyedLookup &lookup)
{
    const size_t first = increase(numBegun, pieceSize);
    if (first >= rows.size())
        return 0;
    Piece &piece = *pieces[first / pieceSize];
    lookup.keepMatchesIn(piece.matches);
    const size_t end = std::min(first + pieceSize, rows.size());
    size_t i = first, started = first;
    try {
        for (; i < end; ++i) {
            if (i == started)
                started += lookup.startSome(&rows[i], end - i);
            if (!rows[i].left)
                continue;
            constexpr uint64_t token = 0; // no agent is asked
            lookup.find(rows[i].left, token);
            rows[i].numMatches = lookup.found.matches;
            rows[i].candidates = lookup.found.candidates;
        }
    } catch (...) {
        piece.failure.keepCurrent();
    }
    increase(numFound, piece.matches.length());
    piece.end = i;
    if (!numHelping.load(std::memory_order_acquire)) {
        piece.isDone.store(true, std::memory_order_relaxed);
    } else {
        piece.isDone = true;
        piece.isDone.notify_one();
    }
    return end - first;
}
