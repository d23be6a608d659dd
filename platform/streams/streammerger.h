#pragma once

#include "platform/core/sort.h"
#include "platform/streams/stepping.h"

#include <memory>
#include <vector>

/// The rows of several sorted streams in order; among equal rows those of lower streams come first.
class CStreamMerger
{
public:
    /// pullConsumes: a pull takes the row off its stream, and the merger owns it.
    explicit CStreamMerger(bool pullConsumes);
    virtual ~CStreamMerger() = default; // whoever derives calls cleanup first

    void init(ICompare *compare, bool dedup, IRangeCompare *rangeCompare); // dedup: one of equal rows
    void initInputs(unsigned n);
    const void *nextRow();
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch, const SmartStepExtra &extra);
    void cleanup(); // releases pending rows; at any time

protected:
    /// Fills the slots of input i and tells whether there is a row. Seek and extra are null for the next row.
    virtual bool pullInput(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *extra) = 0;
    virtual void releaseRow(const void *row) = 0;

    const void **pending = nullptr; // the next row of each input
    bool *matches = nullptr;        // false: that row is only a position

private:
    bool isAfter(unsigned left, unsigned right) const;
    void pull(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *extra);
    void drop(unsigned i);
    const void *takeFirst(const void *seek, unsigned numFields, const SmartStepExtra *extra, bool &wasMatch);

    ICompare *compare = nullptr;
    IRangeCompare *rangeCompare = nullptr;
    bool dedup = false;
    unsigned numInputs = 0;
    std::unique_ptr<const void *[]> pendingRows;
    std::unique_ptr<bool[]> pendingMatches;
    std::vector<unsigned> heap;  // inputs with a pending row
    std::vector<unsigned> empty; // inputs to pull before the next row
};
