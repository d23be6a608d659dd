#include "kzn/kznserver/activities/parallellookup.h"
#include "platform/threads/cpu.h"
#include "platform/threads/parallel.h"

#include <algorithm>
#include <span>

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

constexpr size_t pieceSize = 32;     // rows that a thread takes at a time
constexpr size_t maxFound = 1 << 14; // matches after which no further piece is taken

void ParallelLookup::clearMatches()
{
    for (MatchRows &ofPiece : matches)
        ofPiece.clear();
}

void ParallelLookup::clear()
{
    rows.clear();
    clearMatches();
    numTaken = numReady = numBegun = 0;
    hasFailed = false;
    failedAt = SIZE_MAX;
    failure = Failure();
}

unsigned ParallelLookup::countUsefulThreads() const
{
    constexpr size_t fewest = 3 * pieceSize; // that are worth waking a thread
    return unsigned(std::max<size_t>((rows.size() - numReady) / fewest, 1));
}

void ParallelLookup::lookUp(KeyedLookup *const *lookups, unsigned numThreads)
{
    failure.throwOn();
    clearMatches();
    const size_t numPieces = (rows.size() + pieceSize - 1) / pieceSize;
    while (matches.size() < numPieces)
        matches.emplace_back(manager, matchAllocator);
    numFound = 0;
    inParallel(numThreads, numThreads, [&](unsigned i) { work(*lookups[i]); });
    numBegun = std::min<size_t>(numBegun, rows.size());
    numReady = std::min<size_t>(numBegun, failedAt);
}

void ParallelLookup::work(KeyedLookup &lookup)
{
    while (numFound < maxFound && !hasFailed) {
        const size_t first = numBegun.fetch_add(pieceSize);
        if (first >= rows.size() || !lookUpPiece(lookup, first))
            return;
    }
}

/// False: one has failed.
bool ParallelLookup::lookUpPiece(KeyedLookup &lookup, size_t first)
{
    const size_t end = std::min(first + pieceSize, rows.size());
    MatchRows &found = matches[first / pieceSize];
    lookup.keepMatchesIn(found);
    size_t i = first;
    try {
        for (; i < end; ++i) {
            if (!rows[i].left)
                continue;
            constexpr uint64_t token = 0; // nobody is asked
            const size_t before = found.length();
            lookup.find(rows[i].left.get(), token, i + 1 < end ? rows[i + 1].left.get() : nullptr);
            rows[i].numMatches = found.length() - before;
            rows[i].candidates = lookup.candidates;
        }
    } catch (...) {
        noteFailure(i);
    }
    const void *const *at = found.begin();
    for (LookedUpRow &row : std::span(&rows[first], i - first)) {
        row.matches = at;
        at += row.numMatches;
    }
    numFound += found.length();
    return i == end;
}

void ParallelLookup::noteFailure(size_t row)
{
    Failure current = Failure::current();
    std::lock_guard<std::mutex> block(crit);
    if (row < failedAt) {
        failedAt = row;
        failure = std::move(current);
    }
    hasFailed = true;
}
