#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/codecontext.h"
#include "platform/threads/lock.h"

/// Throws 1436, "Error reading graph result ID before it is calculated".
[[noreturn]] void throwUncalculatedResult(unsigned id);

/// The rows that an activity left for others. Immutable.
class IGraphResult : public IInterface
{
public:
    // gives a new reference to the row set
    virtual void getLinkedResult(unsigned &countResult, const byte **&result) const = 0;
    virtual const void *getLinkedRowResult() const = 0; // the only row
};

class CGraphResult : public CInterfaceOf<IGraphResult>
{
public:
    CGraphResult(unsigned count, const byte **taken) : rowset(taken), count(count) {}
    ~CGraphResult() override { rtlReleaseRowset(count, rowset); }

    void getLinkedResult(unsigned &countResult, const byte **&result) const override;
    const void *getLinkedRowResult() const override;

private:
    const byte **const rowset;
    const unsigned count;
};

/// Moves the rows into a new result. Nulls end groups.
Owned<IGraphResult> createGraphResult(quirnmem::RowArray &rows, IEngineRowAllocator &allocator);

/// Results by number. Any thread. The lock is held only while an entry is found or stored.
class CGraphResults : public CInterfaceOf<IOxtGraphResults>
{
public:
    void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override;
    void getDictionaryResult(unsigned &count, const byte **&rows, unsigned id) override;
    const void *getLinkedRowResult(unsigned id) override;

    void setResult(unsigned id, Owned<IGraphResult> result);
    void appendResult(Owned<IGraphResult> result);
    void clear();

private:
    IGraphResult &find(unsigned id) const NEEDS_LOCK(cs); // throws 1436 if there is none

    mutable BriefMutex cs;
    IArrayOf<IGraphResult> results GUARDED_BY(cs); // null: not written yet
};

/// Reads the rows of a result one by one, and keeps them until `clear`. If nobody else has the result by the time of
/// the first row, rows are handed over instead of shared.
class ResultRows
{
public:
    ResultRows() = default;
    ~ResultRows() { clear(); }
    ResultRows(const ResultRows &) = delete;
    ResultRows &operator=(const ResultRows &) = delete;

    void open(IOxtGraphResults &results, unsigned id)
    {
        clear();
        results.getLinkedResult(count, rows, id);
    }
    void open(const IGraphResult &result)
    {
        clear();
        result.getLinkedResult(count, rows);
    }
    void clear()
    {
        rtlReleaseRowset(std::exchange(count, 0), std::exchange(rows, nullptr));
        next = 0;
    }
    const void *nextRow() // one reference; null at the end of a group and after the last row
    {
        if (next == count)
            return nullptr;
        if (!next)
            areShared = quirnmem::HeapletBase::isShared(rows);
        const byte *&row = rows[next++];
        if (!areShared)
            return std::exchange(row, nullptr);
        quirnmem::linkRow(row);
        return row;
    }

private:
    const byte **rows = nullptr;
    unsigned count = 0, next = 0;
    bool areShared = false;
};
