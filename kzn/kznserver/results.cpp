#include "kzn/kznplan/results.h"
#include "kzn/kzn/errors.h"
#include "platform/rowmem/row.h"

void throwUncalculatedResult(unsigned id)
{
    throwErrorf(errorGraphResult, "Error reading graph result %u before it is calculated", id);
}

// ---- One result --------------------------------------------------------------------------------------------------

void CGraphResult::checkComplete() const
{
    if (!complete)
        throwError(errorGraphResult, "Internal Error: Reading uninitialised graph result");
}

void CGraphResult::getLinkedResult(unsigned &countResult, const byte **&result) const
{
    checkComplete();
    result = rtlLinkRowset(rowset);
    countResult = count;
}

const void *CGraphResult::getLinkedRowResult() const
{
    checkComplete();
    if (count != 1)
        throwError(errorGraphResult, "Internal Error: Expected a single row result");
    quirnmem::linkRow(rowset[0]);
    return rowset[0];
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
    return *results.item(id);
}

void CGraphResults::setResult(unsigned id, Owned<IGraphResult> result)
{
    LockScope block(cs);
    while (results.length() < id)
        results.append(new CGraphResult);
    if (id < results.length())
        results.replace(result.detach(), id);
    else
        results.append(result.detach());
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
