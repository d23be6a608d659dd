/*
 * Lets a limit take back rows that were already read. When `skipping` is set, the first nextRow
 * reads the whole input into `buff`, and later calls hand out what is there. A LimitSkipException,
 * thrown during the read or stored before it, empties `buff` and puts at most one replacement row
 * there. Without `skipping`, rows pass straight through and any stored exception reaches the
 * caller.
 */
#include "kzn/kznserver/skippableadaptor.h"
#include "platform/debugger/debugger.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/rowbuilder.h"

static unsigned creates(bool isKeyed)
{
    // The flags may come from the helper of a disk read or of an index read, so both sets must use
    // the same bits.
    static_assert(unsigned(VDRkeyedlimitcreates) == VIRkeyedlimitcreates &&
                  unsigned(VDRlimitcreates) == VIRlimitcreates);
    return isKeyed ? VIRkeyedlimitcreates : VIRlimitcreates;
}

static unsigned skips(bool isKeyed)
{
    static_assert(unsigned(VDRkeyedlimitskips) == VIRkeyedlimitskips && unsigned(VDRlimitskips) == VIRlimitskips);
    // A limit that creates a row also takes back the others, so either flag counts as skipping.
    return creates(isKeyed) | (isKeyed ? VIRkeyedlimitskips : VIRlimitskips);
}

void CSkippableRemoteResultAdaptor::skipAtLimit(unsigned flags, bool isKeyed) const
{
    if (!(flags & skips(isKeyed)))
        return;
    if (IDebuggableContext *debugger = ctx->queryDebugContext())
        debugger->checkBreakpoint(DebugStateLimit, nullptr, &activity);
    throw new LimitSkipException(isKeyed);
}

const void *CSkippableRemoteResultAdaptor::makeLimitRow(unsigned flags, bool isKeyed,
                                                        IHVundSourceLimitTransformExtra *transforms,
                                                        IEngineRowAllocator *allocator)
{
    if (!(flags & creates(isKeyed)))
        return nullptr;
    REQUIRE(transforms);
    RtlDynamicRowBuilder builder(allocator);
    const size32_t size =
        isKeyed ? transforms->transformOnKeyedLimitExceeded(builder) : transforms->transformOnLimitExceeded(builder);
    // A transform that returns size 0 makes no row.
    return size ? builder.finish(size) : nullptr;
}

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
        // Inside the try, so that a stored limit exception is handled like one thrown by the read.
        throwStored();
        readAll();
    } catch (IException *e) {
        Owned<IException> caught(e);
        if (!dynamic_cast<LimitSkipException *>(e))
            throw caught.detach();
        buff.clear();
        if (const void *row = errorHandler.createLimitFailRow(e->errorCode() == 1))
            buff.append(row);
        // Replaces the count of the rows that were dropped: now 1 with a replacement row,
        // otherwise 0.
        processed = buff.length();
    }
    pulled = true;
}

/// Reads all rows into `buff`, with a null at the end of each group and another one at the end of the stream.
void CSkippableRemoteResultAdaptor::readAll()
{
    for (bool groupEnded = false;;) {
        quirnmem::OwnedRow row(CRemoteResultAdaptor::nextRow());
        // Two nulls in a row end the input. A, B, null, C, null, null is stored without its last
        // null, which nextRow supplies once `buff` is empty.
        if (!row && groupEnded)
            return;
        groupEnded = !row;
        buff.append(row.detach());
    }
}
