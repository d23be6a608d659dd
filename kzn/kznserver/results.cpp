#include "kzn/kznplan/results.h"
#include "kzn/kzn/errors.h"
#include "platform/rowmem/row.h"

void throwUncalculatedResult(unsigned id)
{
    throwErrorf(errorGraphResult, "Error reading graph result %u before it is calculated", id);
}

// ---- One result --------------------------------------------------------------------------------------------------

void CGraphResult::getLinkedResult(unsigned &countResult, const byte **&result) const
{
    result = rtlLinkRowset(rowset);
    countResult = count;
}

const void *CGraphResult::getLinkedRowResult() const
{
    if (count != 1)
        throwError(errorGraphResult, "Internal Error: Expected a single row result");
    quirnmem::linkRow(rowset[0]);
    return rowset[0];
}

Owned<IGraphResult> createGraphResult(quirnmem::RowArray &rows, IEngineRowAllocator &allocator)
{
    const size_t count = rows.length();
    if (count >= NotFound)
        throwOutOfMemory(count * sizeof(void *));
    const byte **const rowset = count ? allocator.allocateRowset(size32_t(count)) : nullptr;
    quirnmem::OwnedRow owned(rowset);
    Owned<IGraphResult> result(new CGraphResult(unsigned(count), rowset));
    (void)owned.detach();
    rows.moveTo(reinterpret_cast<const void **>(rowset));
    rows.clear(); // releases the array if it is large
    return result;
}

// ---- Results by number -------------------------------------------------------------------------------------------

void CGraphResults::getLinkedResult(unsigned &count, const byte **&rows, unsigned id)
{
    LockScope block(cs);
    find(id).getLinkedResult(count, rows);
}

void CGraphResults::getDictionaryResult(unsigned &count, const byte **&rows, unsigned id)
{
    getLinkedResult(count, rows, id);
}

const void *CGraphResults::getLinkedRowResult(unsigned id)
{
    LockScope block(cs);
    return find(id).getLinkedRowResult();
}

IGraphResult &CGraphResults::find(unsigned id) const
{
    if (id >= results.length())
        throwUncalculatedResult(id);
    if (IGraphResult *result = results.item(id))
        return *result;
    throwError(errorGraphResult, "Internal Error: Reading uninitialised graph result");
}

void CGraphResults::setResult(unsigned id, Owned<IGraphResult> result)
{
    LockScope block(cs);
    results.grow(id + 1);
    results.replace(result.detach(), id);
}

void CGraphResults::appendResult(Owned<IGraphResult> result)
{
    LockScope block(cs);
    results.append(result.detach());
}

void CGraphResults::clear()
{
    LockScope block(cs);
    results.clear();
}
