/*
 * Runs an activity chain as a child query and hands all its rows back to the caller in one buffer.
 * executeChild drives the whole cycle itself: it starts the chain, reads the input to its end,
 * stops, resets and then gives the buffer away. Fetching single rows is refused. After a failure
 * the activity is aborted and reset before the exception goes on to the caller.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/pieces.h"
#include "platform/core/buffer.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/serialize.h"

// The end of a child query whose caller wants the rows in one block of bytes.

namespace {

class CQuirnServerDatasetResultActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override { throwInternalError(); }
    void executeChild(size32_t &retSize, void *&ret, unsigned parentExtractSize, const byte *parentExtract) override
    {
        try {
            start(parentExtractSize, parentExtract, false);
            MemoryBuffer rows;
            {
                ActivityTimer timer(activityStats, timeActivities);
                readAll(rows);
            }
            stop();
            reset();
            // Detached last, so `ret` and `retSize` stay untouched if stopping or resetting fails.
            ret = rows.detach(&retSize);
        } catch (...) {
            Owned<IException> failure(takeCaughtAt(__FILE__, __LINE__));
            endFailed(failure.get());
            throw failure.detach();
        }
    }

private:
    void readAll(MemoryBuffer &out)
    {
        IOutputMetaData &format = *input->queryOutputMeta();
        // Rows that own other rows contain addresses, so they have to be serialized.
        Owned<IOutputRowSerializer> serializer;
        if (format.getMetaFlags() & MDFneedserializedisk)
            serializer.take(format.createDiskSerializer(queryCodeContext(), activityId));
        CVundDemoRowSerializer target(out);
        for (;;) {
            quirnmem::OwnedRow row(inputStream->nextRow());
            // One null ends a group, two in succession end the input. Group ends leave no mark in
            // the buffer: A, null, B, null, null is written as A B.
            if (!row) {
                row.take(inputStream->nextRow());
                if (!row)
                    return;
            }
            ++processed;
            const byte *bytes = static_cast<const byte *>(row.get());
            if (serializer)
                serializer->serialize(target, bytes);
            else
                out.append(format.getRecordSize(bytes), bytes);
        }
    }
    void endFailed(IException *e)
    {
        ctx->notifyAbort(e);
        abort();
        reset();
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerDatasetResultActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerDatasetResultActivity>>;
