#pragma once

#include "platform/core/sort.h"
#include "platform/streams/stepping.h"

#include <memory>
#include <vector>

/// Merges several sorted streams in order. Equal rows are returned in the order of their streams.
class CStreamMerger
{
public:
    /// If `pullConsumes` is set, pullInput takes the row from its stream, and the merger owns it.
    explicit CStreamMerger(bool pullConsumes);
    virtual ~CStreamMerger() = default; // derived classes have to call cleanup first

    /// `dedup`: return only one of several equal rows.
    void init(ICompare *compare, bool dedup, IRangeCompare *rangeCompare);
    void initInputs(unsigned n);
    const void *nextRow();
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch, const SmartStepExtra &extra);
    void cleanup(); // releases pending rows; allowed at any time

protected:
    /// Sets `pending` and `matches` of input i, and returns whether there is a row. Seek and extra are null if the next
    /// row is wanted.
    virtual bool pullInput(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *extra) = 0;
    virtual void releaseRow(const void *row) = 0;

    const void **pending = nullptr; // the next row of each input
    bool *matches = nullptr;        // false: the row is only a position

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
    std::vector<unsigned> heap;  // the inputs that have a pending row
    std::vector<unsigned> empty; // the inputs to read before the next row is returned
};
