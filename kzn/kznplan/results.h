#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/codecontext.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <memory>
#include <vector>

/// Throws 1436, "Error reading graph result ID before it is calculated".
[[noreturn]] void throwUncalculatedResult(unsigned id);

/// The rows that an activity left for others. Immutable.
class CGraphResult
{
public:
    CGraphResult(unsigned count, const byte **taken) : rowset(taken), count(count) {}
    ~CGraphResult() { rtlReleaseRowset(count, rowset); }
    CGraphResult(const CGraphResult &) = delete;
    CGraphResult &operator=(const CGraphResult &) = delete;

    const byte *const *begin() const { return rowset; }
    const byte *const *end() const { return rowset + count; }
    // gives a new reference to the row set
    void getLinkedResult(unsigned &countResult, const byte **&result) const
    {
        result = rtlLinkRowset(rowset);
        countResult = count;
    }
    const void *getLinkedRowResult() const; // the only row

private:
    friend class CGraphResults;
    friend class ResultRows;

    const byte **const rowset;
    const unsigned count;
    std::unique_ptr<const CGraphResult> replaced; // an earlier result with the same number
};

/// Moves the rows into a new result. Nulls end groups.
std::unique_ptr<CGraphResult> createGraphResult(quirnmem::RowArray &rows, IEngineRowAllocator &allocator);

/// Results by number. Any thread may read and write them. They stay where they are until `take` or `clear`, which only
/// the graph's owner calls, after the run.
class CGraphResults : public CInterfaceOf<IOxtGraphResults>
{
public:
    ~CGraphResults() override { clear(); }

    void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override;
    void getDictionaryResult(unsigned &count, const byte **&rows, unsigned id) override;
    const void *getLinkedRowResult(unsigned id) override;

    const CGraphResult &find(unsigned id) const // throws 1436 if there is none
    {
        const CGraphResult *result = id < numFirst ? first[id].load(std::memory_order_acquire) : findOther(id);
        if (!result)
            throwMissing(id);
        return *result;
    }
    void setResult(unsigned id, std::unique_ptr<CGraphResult> result);
    void appendResult(std::unique_ptr<CGraphResult> result);               // only one thread may append
    std::unique_ptr<const CGraphResult> take(unsigned id) UNCHECKED_LOCKS; // throws like `find`
    void clear() UNCHECKED_LOCKS;

private:
    static constexpr unsigned numFirst = 4; // most graphs have no more results, and these need no lock

    const CGraphResult *findOther(unsigned id) const;
    unsigned countResults() const;
    [[noreturn]] void throwMissing(unsigned id) const;

    std::atomic<const CGraphResult *> first[numFirst] = {}; // null: not written yet
    mutable BriefMutex cs;
    std::vector<std::unique_ptr<const CGraphResult>> others GUARDED_BY(cs); // the results from `numFirst` on
};

/// Returns the rows of a result one by one. If nobody else has the result by the time of the first row, rows are handed
/// over instead of shared.
class ResultRows
{
public:
    void open(std::unique_ptr<const CGraphResult> taken)
    {
        result = std::move(taken);
        next = 0;
    }
    void clear() { result.reset(); }
    const void *nextRow() // one reference; null at the end of a group and after the last row
    {
        if (!result || next == result->count)
            return nullptr;
        if (!next)
            areShared = quirnmem::HeapletBase::isShared(result->rowset);
        const byte *&row = result->rowset[next++];
        if (!areShared)
            return std::exchange(row, nullptr);
        quirnmem::linkRow(row);
        return row;
    }

private:
    std::unique_ptr<const CGraphResult> result;
    unsigned next = 0;
    bool areShared = false;
};
