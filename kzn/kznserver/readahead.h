#pragma once

#include "kzn/kznserver/recordpuller.h"
#include "platform/observe/timers.h"
#include "platform/rowmem/rowqueue.h"
#include "platform/threads/semaphore.h"

/// Reads an input on another thread, at most 1000 rows ahead of the consumer. Under the debugger it only passes calls
/// on.
class CQuirnServerReadAheadInput : public CInterface,
                                   public IEngineRowStream,
                                   public IFinalQuirnInput,
                                   public IRecordPullerCallback
{
public:
    COUNT_THROUGH(CInterface)
    CQuirnServerReadAheadInput(IQuirnAgentContext *ctx, unsigned preload);
    ~CQuirnServerReadAheadInput() override; // ends a puller that still runs

    void setInput(unsigned sourceIdx, IFinalQuirnInput *borrowed) { puller.setInput(this, sourceIdx, borrowed); }
    IFinalQuirnInput *queryInput(unsigned idx) const { return idx == 0 ? puller.queryInput() : nullptr; }

    const void *nextRow() override;
    void stop() override;
    void resetEOF() override; // not supported
    // The other thread does not run during these two
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override UNCHECKED_LOCKS;
    void reset() override;
    QuirnSourceCharacteristics getSourceCharacteristics() const override
    {
        return puller.queryInput()->getSourceCharacteristics() | QuirnSourceCharacteristics::hasRowLatency;
    }
    IOutputMetaData *queryOutputMeta() const override { return puller.queryInput()->queryOutputMeta(); }
    uint64_t queryTotalCycles() const override { return totalCycles; }
    IQuirnServerActivity *queryActivity() override { return puller.queryInput()->queryActivity(); }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return puller.queryInput()->queryIndexReadActivity(); }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;

    void processRow(const void *takenRow) override;
    void processEOG() override {}
    void processGroup(const ConstPointerArray &takenRows, bool isLastPart) override;
    void processDone() override;
    void processPause() override { ready.signal(0); }
    bool fireException(IException *e) override;

protected:
    void nextBatch(RowBatch &rows, const RowDemand &wanted) override;

private:
    void clear() UNCHECKED_LOCKS;
    bool hasItems(unsigned expected);
    const void *takeItem();

    // These are used by the consumer only
    quirnmem::RowQueue batch; // null entries end groups
    uint64_t taken = 0;       // rows of this run
    bool isLastBatch = false;

    InterruptableSemaphore ready; // signalled for each part of a group, and at the end of the input
    Mutex lock;
    quirnmem::RowQueue buffer GUARDED_BY(lock);
    bool eof GUARDED_BY(lock) = false;

    const bool disabled;
    IQuirnAgentContext *const ctx;
    RecordPullerThread puller{true};
    const unsigned preload;
    OwnCount totalCycles; // time spent in start and nextRow
    const bool timeActivities;
};
