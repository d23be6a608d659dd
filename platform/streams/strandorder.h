#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <deque>
#include <memory>

/// Holds what the two junctions of a branch tell each other about the order of rows.
///
/// A strand gets its rows in sections: the blocks that it took, or the sections of its source. A strand reads row by
/// row. If it starts its next section during a call, the row that it returns from this call belongs to that section.
/// The caller of a strand checks this object after each call, so the strand itself does not have to pass anything on.
class StrandOrder : public CInterface
{
public:
    StrandOrder(unsigned numStrands, bool takenInTurn)
        : ended(new std::atomic<unsigned>[numStrands]()), numStrands(numStrands), inTurn(takenInTurn)
    {
    }
    /// Returns true if the sections are taken in turn: strand 0's first, strand 1's first, ..., strand 0's second.
    /// Otherwise their order is the one in which noteTaken reported them.
    bool isInTurn() const { return inTurn; }

    // These are called on the strand's thread.
    void noteSectionsEnded(unsigned strand, unsigned count = 1)
    {
        ended[strand].fetch_add(count, std::memory_order_relaxed);
    }
    unsigned sectionsEnded(unsigned strand) const { return ended[strand].load(std::memory_order_relaxed); }

    void noteTaken(unsigned strand)
    {
        LockScope block(lock);
        takers.push_back(strand);
    }
    /// Gets the strand that the next section belongs to. Returns false if there is none yet.
    bool nextTaker(unsigned &strand)
    {
        LockScope block(lock);
        if (takers.empty())
            return false;
        strand = takers.front();
        takers.pop_front();
        return true;
    }
    void reset()
    {
        for (unsigned i = 0; i < numStrands; ++i)
            ended[i].store(0, std::memory_order_relaxed);
        LockScope block(lock);
        takers.clear();
    }

private:
    const std::unique_ptr<std::atomic<unsigned>[]> ended;
    const unsigned numStrands;
    const bool inTurn;
    Mutex lock;
    std::deque<unsigned> takers GUARDED_BY(lock);
};
