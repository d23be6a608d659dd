#pragma once

// Joins with a limit on equal keys read their right rows through these classes.

#include "platform/core/containers.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"
#include "platform/threads/rowstream.h"

#include <deque>

/// Finds the right rows of each left row. The left rows come in key order. The right rows of the current key are kept
/// for further left rows with that key.
class IRHLimitedCompareHelper : public IInterface
{
public:
    /// Links `right`, whose rows are grouped and sorted. The compares get a left and a right row.
    virtual void init(unsigned atmost, IRowStream *right, ICompare *leftRight, ICompare *prefix) = 0;
    /// Appends linked rows: all that are equal to the left row. If there are more than the limit, appends only those
    /// with an equal prefix, and none if these are still too many.
    virtual void readCandidates(quirnmem::RowArray &out, const void *left) = 0;
};
IRHLimitedCompareHelper *createRHLimitedCompareHelper();

/// Lets one thread read a stream twice. Keeps only the entries that one reader has read and the other has not.
class CRHDualCache : public CInterface
{
public:
    void init(IRowStream *grouped); // links the input
    // Both are borrowed, and return the rows and group ends of the input.
    IRowStream *queryOut1() { return &out1; }
    IRowStream *queryOut2() { return &out2; }

private:
    class Out : public CInterfaceOf<IRowStream>
    {
    public:
        explicit Out(CRHDualCache &owner) : owner(owner) {}
        const void *nextRow() override { return owner.read(position); }
        void stop() override
        {
            position = stopped;
            owner.dropRead();
        }
        static constexpr uint64_t stopped = UINT64_MAX;
        uint64_t position = 0; // how many entries it has read

    private:
        CRHDualCache &owner;
    };
    const void *read(uint64_t &position);
    void dropRead();

    Linked<IRowStream> input;
    std::deque<quirnmem::OwnedRow> entries; // null: the end of a group
    uint64_t first = 0;                     // number of the first entry
    Out out1{*this}, out2{*this};
};
