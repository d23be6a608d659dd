#include "kzn/kznserver/skippableadaptor.h"

IException *makeLimitSkipException(bool isKeyed) { return new LimitSkipException(isKeyed); }

void CSkippableRemoteResultAdaptor::onReset()
{
    buff.clear();
    pulled = false;
    exception.clear();
    CRemoteResultAdaptor::onReset();
}

void CSkippableRemoteResultAdaptor::throwStored()
{
    if (exception)
        throw exception.detach();
}

const void *CSkippableRemoteResultAdaptor::nextRow()
{
    if (!skipping) {
        throwStored();
        return CRemoteResultAdaptor::nextRow();
    }
    if (!pulled)
        pullInput();
    return buff.length() ? buff.takeFirst() : nullptr;
}

const void *CSkippableRemoteResultAdaptor::nextRowGE(const RemoteSeek &seek, bool &wasCompleteMatch)
{
    throwStored();
    return CRemoteResultAdaptor::nextRowGE(seek, wasCompleteMatch);
}

void CSkippableRemoteResultAdaptor::pullInput()
{
    try {
        throwStored();
        readAll();
    } catch (IException *e) {
        Owned<IException> caught(e);
        if (!dynamic_cast<LimitSkipException *>(e))
            throw caught.detach();
        buff.clear();
        if (const void *row = errorHandler.createLimitFailRow(e->errorCode() == 1))
            buff.append(row);
        processed = buff.length();
    }
    pulled = true;
}

/// Groups end as they are read, the stream with a null of its own.
void CSkippableRemoteResultAdaptor::readAll()
{
    for (bool groupEnded = false;;) {
        quirnmem::OwnedRow row(CRemoteResultAdaptor::nextRow());
        if (!row && groupEnded)
            return;
        groupEnded = !row;
        buff.append(row.get());
        (void)row.detach();
    }
}
