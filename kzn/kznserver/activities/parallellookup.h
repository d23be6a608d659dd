#pragma once

#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/keyedlookup.h"
#include "platform/core/keptfailure.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <deque>
#include <vector>

/// Cores that keyed joins of this process use, so that a single large one gets those that no other needs.
class CoreShare
{
public:
    CoreShare() = default;
    CoreShare(CoreShare &&other) noexcept : own(std::exchange(other.own, 0u)) {}
    CoreShare &operator=(CoreShare &&other) noexcept
    {
        std::swap(own, other.own);
        return *this;
    }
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

/// Left rows of a keyed join that are looked up ahead of their consumer, by other threads with a KeyedLookup each. He
/// gets them in their order, and helps when the next ones are not ready.
class ParallelLookup
{
public:
    static constexpr size_t maxRows = 4096; // that are worth gathering

    ParallelLookup(quirnmem::IRowManager &manager, IEngineRowAllocator &matchAllocator) // borrows both
        : manager(manager), matchAllocator(matchAllocator)
    {
    }

    // While nothing is looked up
    void add(const void *left);     // borrowed until `clear`
    void addEnd() { add(nullptr); } // of a group of the input
    void clear();
    void endThreads();

    /// Threads that would be of use now.
    unsigned countUsefulThreads() const;
    /// The same when there were that many rows to look up.
    unsigned countThreadsFor(size_t numRows) const;
    /// When countUsefulThreads has named some. The cores are given back when these have ended.
    void start(const std::vector<KeyedLookup *> &lookups, unsigned numThreads, CoreShare &&taken);

    bool hasMore() const { return numReady < rows.size(); } // than `next` returns now
    /// Gets the next ones. A failure is thrown when it is the turn of its row.
    void lookUpNext(KeyedLookup &lookup);
    bool hasNext() const { return numTaken < numReady; }
    /// The next row that was looked up. Null: there is none. Stays until lookUpNext.
    LookedUpRow *next() { return hasNext() ? &rows[numTaken++] : nullptr; }

private:
    struct Piece // rows that one thread looks up
    {
        Piece(quirnmem::IRowManager &manager, IEngineRowAllocator &allocator) : matches(manager, allocator) {}
        MatchRows matches;
        size_t end = 0;      // behind the last row that was looked up
        KeptFailure failure; // of the one that stands there
        std::atomic<bool> isDone{false};
    };
    class Helper final : public Thread
    {
    public:
        Helper(ParallelLookup &owner, KeyedLookup &lookup) : Thread("parallel", reused), owner(owner), lookup(lookup) {}
        int run() override;

    private:
        ParallelLookup &owner;
        KeyedLookup &lookup;
    };
    bool lookUpTimed(KeyedLookup &lookup);
    size_t lookUpPiece(KeyedLookup &lookup);
    size_t increase(std::atomic<size_t> &number, size_t more) const;
    void startHelper(KeyedLookup &lookup);
    void joinThreads();
    void endHelp();

    quirnmem::IRowManager &manager;
    IEngineRowAllocator &matchAllocator;
    std::vector<LookedUpRow> rows;
    std::deque<Piece> pieces;
    size_t numTaken = 0, numReady = 0; // the consumer's
    uint64_t cyclesOfRow[2] = {};      // a row took in the last piece that he looked up, and in the one before
    std::atomic<size_t> numBegun{0};   // rows of pieces that have their thread
    std::atomic<size_t> numFound{0};   // matches that are in memory

    std::vector<Owned<Helper>> helpers;
    std::atomic<unsigned> numHelping{0};
    CoreShare cores; // theirs
};
