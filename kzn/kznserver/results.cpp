/*
 * Keeps the results of a graph by number and hands out their rows. Numbers below numFirst have an
 * atomic pointer each in `first`; the others go to the growing list `others`, which setResult and
 * the lookups use under `cs`. Rows come in through createGraphResult and setResult. The getLinked
 * methods leave a result in place and give the caller its own references, whereas takeRows,
 * takeAll and clear empty slots, so no other thread may be using those results at the time.
 */
#include "kzn/kznplan/results.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/serveractivity.h"
#include "platform/rowmem/rowmem.h"

void throwUncalculatedResult(unsigned id)
{
    throwErrorf(errorGraphResult, "Error reading graph result %u before it is calculated", id);
}

std::unique_ptr<CGraphResult> createGraphResult(quirnmem::RowArray &rows, const IQuirnServerActivity &owner)
{
    const size_t count = rows.length();
    if (count <= CGraphResult::fewRows)
        return std::make_unique<CGraphResult>(rows);
    // This test comes before the count is cast to unsigned for the result below.
    if (count >= NotFound)
        throwOutOfMemory(count * sizeof(void *));
    void *const memory = owner.queryContext()->queryRowManager().allocate(count * sizeof(void *), owner.queryId());
    const byte **const rowset = static_cast<const byte **>(memory);
    // Holds the new block only until the result exists: if creating the result throws, the block
    // is released here. After that the result owns it, hence the detach.
    quirnmem::OwnedRow owned(rowset);
    std::unique_ptr<CGraphResult> result(new CGraphResult(unsigned(count), rowset));
    (void)owned.detach();
    rows.moveTo(reinterpret_cast<const void **>(rowset));
    rows.clear(); // releases the array if it is large
    return result;
}

// ---- Results by number -------------------------------------------------------------------------------------------

void CGraphResults::getLinkedResult(unsigned &count, const byte **&rows, unsigned id)
{
    const CGraphResult &result = find(id);
    count = result.count;
    if (result.isSet() || !count) {
        rows = count ? rtlLinkRowset(result.rows) : nullptr;
        return;
    }
    // The pointers are not in a row set of their own here, so the caller gets a new one, and each
    // row gains a reference for it.
    rows = static_cast<const byte **>(context.queryRowManager().allocate(count * sizeof(*rows), 0));
    std::copy(result.begin(), result.end(), rows);
    std::for_each(result.begin(), result.end(), quirnmem::linkRow);
}

void CGraphResults::getDictionaryResult(unsigned &count, const byte **&rows, unsigned id)
{
    getLinkedResult(count, rows, id);
}

const void *CGraphResults::getLinkedRowResult(unsigned id)
{
    const CGraphResult &result = find(id);
    // An empty result is an error here too, not a null row.
    if (result.count != 1)
        throwError(errorGraphResult, "Internal Error: Expected a single row result");
    quirnmem::linkRow(result.rows[0]);
    return result.rows[0];
}

const CGraphResult *CGraphResults::findOther(unsigned id) const
{
    LockScope block(cs);
    // For an id below numFirst the unsigned subtraction wraps, so one comparison covers both ends:
    // with numFirst 4, id 2 gives 4294967294, which is past the end.
    return id - numFirst < others.size() ? others[id - numFirst].get() : nullptr;
}

/// Returns the number of the last result plus 1.
unsigned CGraphResults::countResults() const
{
    LockScope block(cs);
    unsigned count = numFirst + unsigned(others.size());
    // Runs only if `others` is empty, since the count is otherwise above numFirst. With numFirst 4
    // and only results 0 and 1 set, it goes from 4 to 2.
    while (count && count <= numFirst && !first[count - 1].load(std::memory_order_relaxed))
        --count;
    return count;
}

void CGraphResults::throwMissing(unsigned id) const
{
    // A number below the count can still have an empty slot, for example where a later result was
    // set first.
    if (id >= countResults())
        throwUncalculatedResult(id);
    throwError(errorGraphResult, "Internal Error: Reading uninitialised graph result");
}

/// An activity writes its result once in a run. If the query has two for the same number, the rows of both stay,
/// because others may be reading them.
void CGraphResults::setResult(unsigned id, std::unique_ptr<CGraphResult> result)
{
    // Taken first, because `result` is empty once the slot has the pointer. The new result then
    // owns the one it replaces.
    CGraphResult &added = *result;
    if (id < numFirst) {
        added.replaced.reset(first[id].exchange(result.release()));
        return;
    }
    LockScope block(cs);
    // Numbers may arrive out of order: with numFirst 4 and `others` empty, id 6 makes three
    // entries, and those for 4 and 5 stay null.
    if (others.size() <= id - numFirst)
        others.resize(id - numFirst + size_t(1));
    added.replaced = std::exchange(others[id - numFirst], std::move(result));
}

void CGraphResults::appendResult(std::unique_ptr<CGraphResult> result) { setResult(countResults(), std::move(result)); }

void CGraphResults::takeRows(unsigned id, quirnmem::RowArray &out)
{
    const CGraphResult &result = find(id);
    if (id < numFirst)
        first[id].store(nullptr, std::memory_order_relaxed);
    else
        (void)others[id - numFirst].release();
    const std::unique_ptr<const CGraphResult> owned(&result);
    // If others hold the same row set, its entries must stay, so `out` gets extra references.
    // Otherwise the pointers move to `out` and leave nulls, so that deleting the result does not
    // release those rows.
    const bool areShared = result.isSet() && quirnmem::HeapletBase::isShared(result.rows);
    for (const byte **row = result.rows, **end = row + result.count; row != end; ++row) {
        if (areShared)
            quirnmem::linkRow(*row);
        out.append(areShared ? *row : std::exchange(*row, nullptr));
    }
}

CGraphResults *CGraphResults::takeAll()
{
    CGraphResults *taken = new CGraphResults(context);
    for (unsigned i = 0; i < numFirst; ++i) {
        // The load and the store that follows are separate steps, so a result set in between would
        // be lost.
        taken->first[i].store(first[i].load(std::memory_order_relaxed), std::memory_order_relaxed);
        first[i].store(nullptr, std::memory_order_relaxed);
    }
    taken->others.swap(others);
    return taken;
}

void CGraphResults::clear()
{
    for (std::atomic<const CGraphResult *> &each : first)
        if (const CGraphResult *result = each.load(std::memory_order_relaxed)) {
            each.store(nullptr, std::memory_order_relaxed);
            delete result;
        }
    others.clear();
}
