#include "kzn/kznserver/activities/parallellookup.h"
#include "platform/threads/cpu.h"
#include "platform/threads/parallel.h"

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

constexpr size_t pieceSize = 32;     // rows that a thread takes at a time
constexpr size_t maxFound = 1 << 14; // matches after which no further piece is taken

void ParallelLookup::add(quirnmem::OwnedRow left)
{
    if (items.empty())
        std::vector<Item>(maxItems).swap(items);
    REQUIRE(numItems < maxItems);
    items[numItems++].left = std::move(left);
}

void ParallelLookup::clear()
{
    for (size_t i = 0; i < numItems; ++i) {
        items[i].left.clear();
        items[i].matches.clear();
        items[i].candidates = 0;
    }
    numItems = next = 0;
    hasFailed = false;
    failedAt = SIZE_MAX;
    failure = Failure();
}

unsigned ParallelLookup::countUsefulThreads() const
{
    constexpr size_t fewest = 3 * pieceSize; // that are worth waking a thread
    return unsigned(std::max<size_t>((numItems - next) / fewest, 1));
}

/// Answers up to where rows were looked up.
size_t ParallelLookup::lookUp(const std::vector<KeyedLookup *> &lookups)
{
    found = 0;
    const auto numThreads = unsigned(lookups.size());
    inParallel(numThreads, numThreads, [&](unsigned i) { work(*lookups[i]); });
    next = std::min<size_t>(next, numItems);
    return std::min<size_t>(next, failedAt);
}

void ParallelLookup::work(KeyedLookup &lookup)
{
    while (found < maxFound && !hasFailed) {
        const size_t first = next.fetch_add(pieceSize);
        if (first >= numItems || !lookUpPiece(lookup, first))
            return;
    }
}

/// False: one has failed.
bool ParallelLookup::lookUpPiece(KeyedLookup &lookup, size_t first)
{
    size_t i = first, foundHere = 0;
    try {
        for (const size_t end = std::min(first + pieceSize, numItems); i < end; ++i) {
            Item &item = items[i];
            if (!item.left)
                continue;
            constexpr uint64_t token = 0; // nobody is asked
            lookup.find(item.left.get(), token, i + 1 < end ? items[i + 1].left.get() : nullptr);
            item.matches.swap(lookup.matches);
            item.candidates = lookup.candidates;
            foundHere += item.matches.length();
        }
    } catch (...) {
        Failure current = Failure::current();
        std::lock_guard<std::mutex> block(crit);
        if (i < failedAt) {
            failedAt = i;
            failure = std::move(current);
        }
        hasFailed = true;
        return false;
    }
    found += foundHere;
    return true;
}
