#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <deque>
#include <memory>

/// What the two junctions of a branch know of each other.
///
/// The rows that a strand is given come in sections: the blocks that it took, or the sections of its source. A strand
/// reads row by row, so a row that it returns from a call in which it went on to its next section belongs to that one.
/// Whoever calls the strands looks here after each call; nothing has to travel through the strand itself.
class StrandOrder : public CInterface
{
public:
    StrandOrder(unsigned numStrands, bool takenInTurn)
        : ended(new std::atomic<unsigned>[numStrands]()), numStrands(numStrands), inTurn(takenInTurn)
    {
    }
    /// The sections are strand 0's first, strand 1's first, ..., strand 0's second. Else as they were taken.
    bool isInTurn() const { return inTurn; }

    // From the strand's thread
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
    /// Whose the next section is; false while there is none.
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
