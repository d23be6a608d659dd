/*
 * Merges sorted inputs with a heap of input numbers, ordered by the pending row of each input.
 * Between calls, an input that may have more rows is either in the heap, with its row pending, or
 * in the list of empty inputs. A call first reads the empty ones, using the seek if there is one,
 * then takes the first row and moves its input to the empty list. An input that has no further row
 * leaves both lists until initInputs. Call init before initInputs, because init drops the inputs.
 */
#include "platform/streams/streammerger.h"
#include "platform/core/error.h"

#include <algorithm>

// Pending rows are released here, so the merger has to own them.
CStreamMerger::CStreamMerger(bool pullConsumes) { REQUIRE(pullConsumes); }

void CStreamMerger::init(ICompare *newCompare, bool newDedup, IRangeCompare *newRangeCompare)
{
    cleanup();
    compare = newCompare;
    dedup = newDedup;
    rangeCompare = newRangeCompare;
}

void CStreamMerger::initInputs(unsigned n)
{
    cleanup();
    pendingRows.reset(new const void *[n]());
    pendingMatches.reset(new bool[n]());
    pending = pendingRows.get();
    matches = pendingMatches.get();
    heap.reserve(n);
    empty.reserve(n);
    for (unsigned i = 0; i < n; ++i)
        empty.push_back(i);
    numInputs = n; // set only now that all inputs have their places
}

void CStreamMerger::cleanup()
{
    for (unsigned i = 0; i < numInputs; ++i)
        drop(i);
    numInputs = 0;
    heap.clear();
    empty.clear();
}

void CStreamMerger::drop(unsigned i)
{
    if (const void *row = std::exchange(pending[i], nullptr))
        releaseRow(row);
}

/// Orders the heap: its first entry is the input whose row comes before all others.
bool CStreamMerger::isAfter(unsigned left, unsigned right) const
{
    int order = compare->docompare(pending[left], pending[right]);
    // The standard heap functions put the greatest entry first, so "after" stands in for "less".
    // If inputs 0 and 2 have equal rows, input 0 comes first.
    return order > 0 || (order == 0 && left > right);
}

void CStreamMerger::pull(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *extra)
{
    matches[i] = true;
    if (!pullInput(i, seek, numFields, extra))
        return;
    heap.push_back(i);
    std::push_heap(heap.begin(), heap.end(), [this](unsigned a, unsigned b) { return isAfter(a, b); });
}

const void *CStreamMerger::takeFirst(const void *seek, unsigned numFields, const SmartStepExtra *extra, bool &wasMatch)
{
    auto after = [this](unsigned a, unsigned b) { return isAfter(a, b); };
    auto pullEmpty = [&](const void *to) {
        while (!empty.empty()) {
            unsigned i = empty.back();
            pull(i, to, numFields, to ? extra : nullptr);
            // The input is removed only after the pull, so that it is read again later if the pull
            // throws.
            empty.pop_back();
        }
    };
    auto popFirst = [&] {
        std::pop_heap(heap.begin(), heap.end(), after);
        unsigned first = heap.back();
        heap.pop_back();
        empty.push_back(first);
        return first;
    };
    pullEmpty(seek);
    if (heap.empty())
        return nullptr;
    unsigned first = popFirst();
    wasMatch = matches[first];
    const void *row = std::exchange(pending[first], nullptr);
    if (dedup && wasMatch) {
        // The caller may release the row, so equal rows are dropped while it still exists. This uses plain reads,
        // because a seek may return only a position, and equal rows may follow it.
        try {
            // With rows 3, 3, 5 in input 0 and 3, 4 in input 1, the first 3 is kept, the other two
            // are dropped, and the loop ends at 4.
            for (;;) {
                pullEmpty(nullptr);
                if (heap.empty() || compare->docompare(row, pending[heap.front()]) != 0)
                    break;
                drop(popFirst());
            }
        } catch (...) {
            releaseRow(row);
            throw;
        }
    }
    return row;
}

const void *CStreamMerger::nextRow()
{
    bool isWhole = true;
    for (unsigned i : heap)
        isWhole &= matches[i];
    if (!isWhole) { // positions of earlier seeks are not rows
        for (unsigned i = 0; i < numInputs; ++i)
            if (pending[i] && !matches[i]) {
                drop(i);
                empty.push_back(i);
            }
        std::erase_if(heap, [this](unsigned i) { return !pending[i]; });
        // Erasing entries can break the heap order, so the heap is built again.
        std::make_heap(heap.begin(), heap.end(), [this](unsigned a, unsigned b) { return isAfter(a, b); });
    }
    bool wasMatch;
    return takeFirst(nullptr, 0, nullptr, wasMatch);
}

const void *CStreamMerger::nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                                     const SmartStepExtra &extra)
{
    if (!seek || !numFields)
        return nextRow();
    for (unsigned i = 0; i < numInputs; ++i) {
        // If the seek value is 5, a pending 3 is dropped and its input is sought, while a 5 or 9
        // stays without a new read. Positions stay only if this caller accepts mismatches, too.
        bool isStale = pending[i] && (rangeCompare->docompare(pending[i], seek, numFields) < 0 ||
                                      (!matches[i] && !extra.returnMismatches()));
        if (isStale) {
            drop(i);
            empty.push_back(i);
        }
    }
    std::erase_if(heap, [this](unsigned i) { return !pending[i]; });
    std::make_heap(heap.begin(), heap.end(), [this](unsigned a, unsigned b) { return isAfter(a, b); });
    // This stays true if no row is left, because takeFirst then returns without setting it.
    bool wasMatch = true;
    const void *row = takeFirst(seek, numFields, &extra, wasMatch);
    if (!wasMatch)
        wasCompleteMatch = false;
    return row;
}
