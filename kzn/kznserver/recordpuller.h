#pragma once

#include "kzn/kznplan/input.h"
#include "platform/streams/rowbatch.h"
#include "platform/threads/lock.h"
#include "platform/threads/readingrun.h"
#include "platform/threads/sharedcount.h"
#include "platform/threads/thread.h"

/// Has at most one thread at a time, and takes one for each run. Whoever derives from it joins before its own members
/// go. The thread works for `reading`, so that a consumer who wants no more ends it soon.
class RestartableThread : public CInterface
{
public:
    explicit RestartableThread(const char *name) : name(name) {}

    virtual void start(const char *namePrefix, bool inheritThreadContext);
    virtual void join(); // without a thread nothing happens
    void giveUp() { reading.giveUp(); }
    virtual int run() = 0;

protected:
    ReadingRun reading;

private:
    class MyThread : public Thread
    {
    public:
        MyThread(const char *name, RestartableThread *owner) : Thread(name, reused), owner(owner) {}
        int run() override
        {
            RunScope scope(&owner->reading);
            return owner->run();
        }

    private:
        const Linked<RestartableThread> owner;
    };

    BriefMutex crit;
    Owned<MyThread> thread GUARDED_BY(crit);
    const StringAttr name;
};

/// Takes the rows of a puller, on the puller's thread. Not counted. After fireException nothing more comes.
class IRecordPullerCallback : public IExceptionHandler
{
public:
    virtual void processRow(const void *takenRow) = 0;
    virtual void processEOG() = 0;
    /// Takes the rows over. A large group comes in several parts, of which the last may be empty.
    virtual void processGroup(const ConstPointerArray &takenRows, bool isLastPart) = 0;
    virtual void processDone() = 0;

protected:
    ~IRecordPullerCallback() = default;
};

/// Hands the exception that is being handled to the receiver.
void reportCurrent(IRecordPullerCallback &receiver);

/// Reads an input ahead of its consumer. start, stop and reset come from the consumer's thread.
class RecordPullerThread : public RestartableThread
{
public:
    explicit RecordPullerThread(bool groupAtOnce) : RestartableThread("RecordPullerThread"), groupAtOnce(groupAtOnce) {}

    void setInput(IRecordPullerCallback *newHelper, unsigned newSourceIdx, IFinalQuirnInput *newInput) // borrowed
    {
        helper = newHelper;
        sourceIdx = newSourceIdx;
        input = newInput;
    }
    IFinalQuirnInput *queryInput() const { return input; }
    IEngineRowStream *queryStream() const { return inputStream; }
    uint64_t queryTotalCycles() const { return input->queryTotalCycles(); }
    virtual void connectInputStreams(IQuirnAgentContext *ctx, bool consumerOrdered);

    /// Starts the input, then pulls: on a thread until the end, or with noThread up to `preload` items on this one.
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused, unsigned preload, bool noThread,
               const IQuirnAgentContext *ctx);
    /// Pulls up to `items` on this thread, and only starts one when the input has more.
    void startShort(unsigned parentExtractSize, const byte *parentExtract, unsigned items,
                    const IQuirnAgentContext *ctx);
    // On the calling thread. NotFound: no limit
    void pullRecords(unsigned preload);
    void pullGroups(unsigned preload);
    /// The next rows, all of one group. Each is for `look`, and the batch has them until it is used again. Then comes
    /// their end, or what failed behind them.
    template <class Look> void pullBatch(RowBatch &rows, const RowDemand &wanted, Look look)
    {
        rows.fill(*inputStream, wanted);
        eog = eog && !rows.countRows();
        rows.forEach(look);
        if (rows.hasEnd())
            noteEnd();
        rows.throwFailure();
    }
    void done() { helper->processDone(); }
    int run() override;
    /// The receiver wakes its thread first, which may wait in one of the receiver's operations.
    void stop();
    /// Stop without the input: for owners that stop it themselves or are destroyed. Who has several of them first tells
    /// all to give up.
    void endThread();
    void reset();
    bool atEOF() const { return eof; }

    /// The part of start before anything is pulled. Failures are the caller's.
    void startInput(unsigned parentExtractSize, const byte *parentExtract, bool paused);

protected:
    void startThread(const IQuirnAgentContext *ctx);
    void noteEnd();

    IFinalQuirnInput *input = nullptr;
    Owned<IStrandJunction> junction;
    unsigned sourceIdx = 0;
    IEngineRowStream *inputStream = nullptr;
    IRecordPullerCallback *helper = nullptr;
    const bool groupAtOnce;
    bool eog = false; // the pulling thread's
    SharedState<bool> eof{false};
};
