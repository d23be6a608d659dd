#pragma once

#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/keyedlookup.h"
#include "platform/threads/carry.h"

#include <atomic>
#include <mutex>
#include <vector>

/// Cores that keyed joins of this process use, so that a single large one gets those that no other needs.
class CoreShare
{
public:
    ~CoreShare() { giveBack(); }
    void takeOne(); // for a thread that runs anyway
    /// Up to `wanted` of those that are free. Answers how many.
    unsigned takeFree(unsigned wanted);
    void giveBack() { taken -= std::exchange(own, 0u); }
    bool isEmpty() const { return !own; }

private:
    static std::atomic<unsigned> taken;
    unsigned own = 0;
};

/// Left rows of a keyed join that are looked up side by side, by several threads with a KeyedLookup each. They keep
/// their order.
class ParallelLookup
{
public:
    static constexpr size_t maxRows = 4096; // that are worth gathering

    ParallelLookup(quirnmem::IRowManager &manager, IEngineRowAllocator &matchAllocator) // borrows both
        : manager(manager), matchAllocator(matchAllocator)
    {
    }
    void add(quirnmem::OwnedRow left) { rows.emplace_back().left = std::move(left); }
    void addEnd() { rows.emplace_back(); }                  // of a group of the input
    bool hasMore() const { return numReady < rows.size(); } // to look up
    void clear();

    /// Threads that are of use for what is there.
    unsigned countUsefulThreads() const;
    /// When `next` has no more. Ends early when much was found, because all of that is in memory at once. A failure is
    /// thrown when it is the turn of its row.
    void lookUp(KeyedLookup *const *lookups, unsigned numThreads);
    /// The next row that was looked up. Null: there is none. Stays until the next lookUp.
    LookedUpRow *next() { return numTaken < numReady ? &rows[numTaken++] : nullptr; }

private:
    void work(KeyedLookup &lookup);
    bool lookUpPiece(KeyedLookup &lookup, size_t first);
    void noteFailure(size_t row);
    void clearMatches();

    quirnmem::IRowManager &manager;
    IEngineRowAllocator &matchAllocator;
    // Up to numTaken they are the consumer's, up to numReady looked up
    std::vector<LookedUpRow> rows;
    size_t numTaken = 0, numReady = 0;
    std::deque<MatchRows> matches;   // of the rows of a piece each
    std::atomic<size_t> numBegun{0}; // that threads have taken
    std::atomic<size_t> numFound{0};
    std::atomic<bool> hasFailed{false};
    std::mutex crit; // of what follows
    size_t failedAt = SIZE_MAX;
    Failure failure;
};
