#pragma once

// What joins with a limit on equal keys read their right rows through.

#include "platform/core/containers.h"
#include "platform/core/sort.h"
#include "platform/rowmem/row.h"
#include "platform/threads/rowstream.h"

#include <deque>

/// Gives the right rows of each left row, which come in key order. Rows of the current key are kept for equal left
/// rows.
class IRHLimitedCompareHelper : public IInterface
{
public:
    /// The right rows are grouped and sorted; linked. The compares get a left and a right row.
    virtual void init(unsigned atmost, IRowStream *right, ICompare *leftRight, ICompare *prefix) = 0;
    /// Appends linked rows: those equal to the left row; when there are more than the limit, only those of equal
    /// prefix; when there are still more, none.
    virtual void readCandidates(quirnmem::RowArray &out, const void *left) = 0;
};
IRHLimitedCompareHelper *createRHLimitedCompareHelper();

/// One stream read twice, by one thread. Keeps only what one reader is behind the other.
class CRHDualCache : public CInterface
{
public:
    void init(IRowStream *grouped); // linked
    // Borrowed; rows and group ends of the input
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
        uint64_t position = 0; // entries read

    private:
        CRHDualCache &owner;
    };
    const void *read(uint64_t &position);
    void dropRead();

    Linked<IRowStream> input;
    std::deque<quirnmem::OwnedRow> entries; // null = end of a group
    uint64_t first = 0;                     // number of the first entry
    Out out1{*this}, out2{*this};
};
