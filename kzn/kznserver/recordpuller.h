#pragma once

#include "kzn/kznplan/input.h"
#include "platform/streams/rowbatch.h"
#include "platform/threads/lock.h"
#include "platform/threads/readingrun.h"
#include "platform/threads/sharedcount.h"
#include "platform/threads/thread.h"

#include <atomic>

/// Runs at most one thread at a time, and gets a thread for each run. Its owner starts and joins the thread, on the
/// thread of the consumer and before its own members are destroyed. The thread works for `reading`, so that it ends
/// soon if the consumer wants no more rows.
class RestartableThread : public CInterface
{
public:
    explicit RestartableThread(const char *constantName) : name(constantName) {}

    void start(const char *namePrefix, bool inheritThreadContext);
    void join(); // does nothing if there is no thread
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

    Owned<MyThread> thread;
    const char *const name;
};

/// Receives the rows of a puller, on the puller's thread. It is not reference-counted. Nothing follows after
/// fireException.
class IRecordPullerCallback : public IExceptionHandler
{
public:
    virtual void processRow(const void *takenRow) = 0;
    virtual void processEOG() = 0;
    /// Takes ownership of the rows. A large group comes in several parts, and the last part may be empty.
    virtual void processGroup(const ConstPointerArray &takenRows, bool isLastPart) = 0;
    virtual void processDone() = 0;
    virtual void processPause() {} // the puller has read as far as the consumer wants, and may now have to wait

protected:
    ~IRecordPullerCallback() = default;
};

/// Passes the exception that is being handled to the receiver.
void reportCurrent(IRecordPullerCallback &receiver);

/// Reads an input ahead of its consumer, but no further than the consumer has allowed by calling `expect`. Otherwise a
/// page of a few rows would cost thousands. Call start, expect, stop and reset on the consumer's thread.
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

    /// Starts the input and a thread that reads it as far as `expect` allows. If noThread is set, the calling thread
    /// reads up to `preload` items at once, and `expect` reads the others.
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused, unsigned preload, bool noThread,
               const IQuirnAgentContext *ctx);
    void begin(); // does the part of `start` that comes before starting the input
    /// Has a thread read the next rows, as far as `expect` allows, after the calling thread has read some.
    void startThread(const IQuirnAgentContext *ctx);
    /// Allows the puller to read `more` rows after the first `taken` rows of the run, which the consumer has taken. The
    /// consumer has to call this before it waits for a row, unless there is no need yet.
    void expect(uint64_t taken, uint64_t more);
    /// Does the same for a consumer that passes the rows on, and whose own reader expects so many. The puller never
    /// reads more than `most` rows ahead.
    void expectFor(uint64_t taken, unsigned expected, unsigned most)
    {
        ahead.expect(taken, expected);
        expect(taken, std::min<uint64_t>(ahead.count(taken), most));
    }
    /// Whether it is time to call `expect`, so that the thread need not wait.
    bool needsExpect(uint64_t taken) const { return taken >= enoughUntil; }
    uint64_t countRead() const { return numPulled; } // call it only while no thread is reading
    bool hasThread() const { return isThreaded; }

    // These run on the calling thread
    void pullRecords(unsigned preload);
    void pullGroups(unsigned preload);
    /// Reads the next rows, which are all of one group, and passes each to `look`. The batch owns them until it is
    /// filled again. Then it reports the end of the group, or throws the failure that came after the rows.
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
    /// Before you call this, wake the thread if it may be waiting in one of the receiver's functions.
    void stop();
    /// Stops the thread but not the input. Use it if the owner stops the input itself, or is being destroyed. If you
    /// have several pullers, call giveUp for all of them first.
    void endThread();
    void reset();
    bool atEOF() const { return eof; }

    /// Does the part of start that comes before reading. Failures are thrown to the caller.
    void startInput(unsigned parentExtractSize, const byte *parentExtract, bool paused);

protected:
    void fail();
    void noteEnd();
    void pullRecords(unsigned items, unsigned atOnce);
    void pullPart(unsigned most);
    void pullAllowed();

    IFinalQuirnInput *input = nullptr;
    Owned<IStrandJunction> junction;
    unsigned sourceIdx = 0;
    IEngineRowStream *inputStream = nullptr;
    IRecordPullerCallback *helper = nullptr;
    const bool groupAtOnce;
    SharedState<bool> eof{false};

    // These are used by the reading thread only
    bool eog = false;
    bool isWithinGroup = false; // the last part was not the last one of its group
    uint64_t numPulled = 0;     // rows of this run

    // Only the consumer changes these
    bool isThreaded = false;
    RowsAhead ahead;                  // used by expectFor
    uint64_t enoughUntil = 0;         // number of rows that the consumer can take before it should call `expect`
    std::atomic<uint64_t> allowed{0}; // number of rows that may be read in this run; the thread waits for a change
};
