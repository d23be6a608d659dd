#pragma once

#include "platform/core/containers.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/codecontext.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

class IQuirnAgentContext;
class IQuirnServerActivity;

/// Throws 1436, "Error reading graph result ID before it is calculated".
[[noreturn]] void throwUncalculatedResult(unsigned id);

/// The rows that an activity left for others. Immutable. Most results are small, and only activities read them. So a
/// few rows are kept in the object, and a row set is made when query code asks for it.
class CGraphResult
{
public:
    static constexpr unsigned fewRows = 4;

    explicit CGraphResult(quirnmem::RowArray &few) : rows(own), count(unsigned(few.length()))
    {
        few.moveTo(reinterpret_cast<const void **>(own));
    }
    /// Shares the set of a dataset or dictionary builder.
    template <class Builder> explicit CGraphResult(Builder &set) : rows(set.linkRows()), count(set.count()) {}
    ~CGraphResult()
    {
        if (isSet())
            rtlReleaseRowset(count, rows);
        else
            std::for_each(begin(), end(), quirnmem::releaseRow);
    }
    CGraphResult(const CGraphResult &) = delete;
    CGraphResult &operator=(const CGraphResult &) = delete;

    const byte *const *begin() const { return rows; }
    const byte *const *end() const { return rows + count; }

private:
    friend class CGraphResults;
    friend std::unique_ptr<CGraphResult> createGraphResult(quirnmem::RowArray &, const IQuirnServerActivity &);

    CGraphResult(unsigned count, const byte **takenSet) : rows(takenSet), count(count) {}
    bool isSet() const { return rows != own; }

    const byte **const rows;
    const unsigned count;
    const byte *own[fewRows];
    std::unique_ptr<const CGraphResult> replaced; // an earlier result with the same number
};

/// Moves the activity's rows into a new result. Nulls end groups.
std::unique_ptr<CGraphResult> createGraphResult(quirnmem::RowArray &rows, const IQuirnServerActivity &owner);

/// Results by number. Any thread may read and write them. They stay where they are until `takeRows`, `takeAll` or
/// `clear`, which only the graph's owner calls, after the run.
class CGraphResults : public CInterfaceOf<IOxtGraphResults>
{
public:
    explicit CGraphResults(IQuirnAgentContext &borrowed) : context(borrowed) {}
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
    void appendResult(std::unique_ptr<CGraphResult> result); // only one thread may append
    /// Removes a result and appends its rows to `out`. If others have linked its row set, they share the rows. Throws
    /// like `find`.
    void takeRows(unsigned id, quirnmem::RowArray &out) UNCHECKED_LOCKS;
    CGraphResults *takeAll() UNCHECKED_LOCKS; // new
    void clear() UNCHECKED_LOCKS;

private:
    static constexpr unsigned numFirst = 4; // most graphs have no more results, and these need no lock

    const CGraphResult *findOther(unsigned id) const;
    unsigned countResults() const;
    [[noreturn]] void throwMissing(unsigned id) const;

    IQuirnAgentContext &context;
    std::atomic<const CGraphResult *> first[numFirst] = {}; // null: not written yet
    mutable BriefMutex cs;
    std::vector<std::unique_ptr<const CGraphResult>> others GUARDED_BY(cs); // the results from `numFirst` on
};
