#pragma once

#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/keyedlookup.h"
#include "platform/core/keptfailure.h"
#include "platform/threads/thread.h"

#include <atomic>
#include <memory>
#include <vector>

/// Counts the cores that keyed joins of this process use, so that a single large join can use those that no other join
/// needs.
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
    /// Takes up to `wanted` free cores. Returns how many it has taken.
    unsigned takeFree(unsigned wanted);
    void giveBack()
    {
        if (own) // `taken` is shared by all threads
            taken -= std::exchange(own, 0u);
    }
    bool isEmpty() const { return !own; }

private:
    static std::atomic<unsigned> taken;
    unsigned own = 0;
};

/// Looks up left rows of a keyed join ahead of their consumer, on other threads that each have a KeyedLookup. The
/// consumer gets the rows in their order, and looks rows up itself if the next ones are not ready.
class ParallelLookup
{
public:
    static constexpr size_t maxRows = 4096; // more rows are not worth gathering

    /// Borrows all, for the MatchRows.
    ParallelLookup(quirnmem::IRowManager &manager, IOutputMetaData &matchMeta, IEngineRowAllocator &allocator)
        : manager(manager), matchMeta(matchMeta), allocator(allocator)
    {
        rows.reserve(pieceSize); // most inputs are short
    }

    // Call these only while nothing is being looked up
    void add(const void *left) // borrows the row until `clear`
    {
        if (rows.size() == placesInPieces)
            addPiece();
        rows.emplace_back().left = left;
    }
    void addEnd() { add(nullptr); } // adds the end of a group of the input
    void clear()
    {
        if (!rows.empty())
            forgetRows();
    }
    void endThreads();

    /// Returns how many threads would be useful now.
    unsigned countUsefulThreads() const { return rows.size() <= pieceSize ? 0 : countThreadsForRest(); }
    /// Returns how many threads would be useful for this number of rows.
    unsigned countThreadsFor(size_t numRows) const { return numRows <= pieceSize ? 0 : estimateThreads(numRows); }
    /// Call this if countUsefulThreads returns more than 0. The cores are given back when the threads have ended.
    void start(const std::vector<KeyedLookup *> &lookups, unsigned numThreads, CoreShare &&taken);

    bool hasMore() const { return numReady < rows.size(); } // whether there are more rows than `next` can return now
    /// Makes the next rows available. If the lookup of a row fails, the failure is thrown when it is this row's turn.
    void lookUpNext(KeyedLookup &lookup);
    bool hasNext() const { return numTaken < numReady; }
    /// Returns the next row that was looked up, or null if there is none. It is valid until you call lookUpNext.
    LookedUpRow *next()
    {
        if (!hasNext())
            return nullptr;
        LookedUpRow &row = rows[numTaken++];
        row.matches = nextMatches;
        if (nextMatches) // otherwise, matches are only counted
            nextMatches += row.numMatches;
        return &row;
    }

private:
    static constexpr size_t pieceSize = 32; // rows

    struct Piece // rows that one thread looks up
    {
        explicit Piece(ParallelLookup &owner) : matches(owner.manager, owner.matchMeta, owner.allocator) {}
        MatchRows matches;
        size_t end = 0;      // position after the last row that was looked up
        KeptFailure failure; // failure of the row at `end`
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
    void addPiece();
    void forgetRows();
    unsigned countThreadsForRest() const;
    unsigned estimateThreads(size_t numRows) const;
    bool lookUpTimed(KeyedLookup &lookup);
    size_t lookUpPiece(KeyedLookup &lookup);
    size_t increase(std::atomic<size_t> &number, size_t more) const;
    void startHelper(KeyedLookup &lookup);
    void joinThreads();
    void endHelp();

    quirnmem::IRowManager &manager;
    IOutputMetaData &matchMeta;
    IEngineRowAllocator &allocator;
    std::vector<LookedUpRow> rows;
    std::vector<std::unique_ptr<Piece>> pieces; // threads use them at the same time
    size_t placesInPieces = 0;
    // These are used by the consumer only
    size_t numTaken = 0, numReady = 0;
    const void *const *nextMatches = nullptr; // the matches of the next row
    /// Time for a row in the last piece that the consumer looked up, and in the piece before that.
    uint64_t cyclesOfRow[2] = {};
    std::atomic<size_t> numBegun{0}; // number of rows in pieces that a thread has taken
    std::atomic<size_t> numFound{0}; // number of matches that are in memory

    std::vector<Owned<Helper>> helpers;
    std::atomic<unsigned> numHelping{0};
    CoreShare cores; // cores of the helpers
};
