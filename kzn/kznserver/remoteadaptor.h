#pragma once

#include "kzn/kzn/remoteid.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/input.h"
#include "kzn/kznserver/remotemerger.h"
#include "kzn/kznserver/sentbytes.h"
#include "platform/core/buffer.h"
#include "platform/io/stream.h"
#include "platform/observe/timers.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/serialize.h"
#include "platform/threads/semaphore.h"

#include <initializer_list>
#include <list>
#include <memory>

struct IDebuggableContext;

constexpr uint64_t noRowLimit = UINT64_MAX; // for row limits and keyed limits
constexpr uint64_t noStopAfter = INT64_MAX;

/// Decides what happens when a read has passed a limit. It is not reference-counted.
class IQuirnServerErrorHandler
{
public:
    virtual void onLimitExceeded(bool isKeyed) = 0; // calls the query's code, which fails, or skips the rows
    /// Returns a new reference to the row that replaces all rows, or null if there is none.
    virtual const void *createLimitFailRow(bool isKeyed) = 0;

protected:
    ~IQuirnServerErrorHandler() = default;
};

/// Returns the rows that agents send to one activity. It is a stream, and also the activity's output.
///
/// The activity has it as a member, and uses it like this:
///
///     onCreate   remote.onCreate(colocalParent, isFileNamedAtRunTime)
///     doStart    remote.onStart(parentExtractSize, parentExtract); remote.setLimits(...);
///                remote.ask(partNo, fileNo, {...}) for each thing to ask for; remote.flush(); remote.senddone()
///     queryOutput(0)   &remote, which passes start, stop and reset on to the activity. An activity that returns the
///                rows itself reads nextRow, and calls onStop from its stop and onReset from its reset.
///
/// One other thread may write requests while the reader reads. That thread has to call fireException if it fails.
///
/// `pending` holds the requests and results in the order in which they are read. A continuation comes after its
/// request. The thread that reads rows also receives the replies and assigns each one to its request. It continues as
/// soon as the first request has its reply.
class CRemoteResultAdaptor : public CInterface,
                             public IEngineRowStream,
                             public IFinalQuirnInput,
                             public IExceptionHandler
{
public:
    COUNT_THROUGH(CInterface)

    /// Borrows all arguments. `meta` is the format of the rows in the replies. If it is null, rows are returned as they
    /// came, with any length. `flowControlled` limits the number of requests that a channel has at any time.
    CRemoteResultAdaptor(IQuirnAgentContext *ctx, IQuirnServerErrorHandler &errorHandler,
                         const RemoteActivityId &remoteId, IOutputMetaData *meta, IHVundArg &helper,
                         IQuirnServerActivity &activity, bool flowControlled);
    ~CRemoteResultAdaptor() override;

    /// Writes which version of a file the agents have to use, if only the run knows the file. Null means that there is
    /// no file.
    static void serializeFile(MemoryBuffer &out, const IResolvedFile *file);

    // Call these before the first run
    /// Sets the order in which the agents return their rows, and by which these are merged. Borrows it. Requests are
    /// sent only when the first row is asked for, because they tell the agents where to begin.
    void setMergeOrder(ISteppingMeta *order);
    virtual void onCreate(IHVundArg *colocalArg, bool forceDeferred);

    // For each run
    virtual void onStart(unsigned parentExtractSize, const byte *parentExtract);
    void setLimits(uint64_t rowLimit, uint64_t keyedLimit, uint64_t stopAfter); // call it before anything is sent
    /// Writes an entry that asks for a part of a file. The entry ends with the bytes in `given`. Part 0 stands for all
    /// parts that each channel has.
    void ask(unsigned partNo, unsigned fileNo, std::initializer_list<SentBytes> given = {});
    void flush(); // sends what ask has written
    /// If this is off, requests are sent without waiting for earlier ones. Turn it off if the reader itself writes a
    /// few requests: it would wait for replies that nobody receives.
    void setFlowControl(bool isOn) { mayWait = isOn; }
    /// If the reader itself sends all requests, it never waits for one that is still to come. It would do so if a reply
    /// were not complete.
    void setReaderSends(bool doesIt) { readerSends = doesIt; }
    void senddone();
    void injectResult(Owned<IMessageResult> result); // is read at this position among the requests
    void onStop();
    virtual void onReset();
    /// Adds the adaptor's statistics. Call it from the activity's gatherStats.
    void gatherStats(CRuntimeStatisticCollection &merged) const;

    // IExceptionHandler: ends the reader and the thread that writes requests with this exception
    bool fireException(IException *e) override;

    // IEngineRowStream
    const void *nextRow() override;
    void stop() override;
    void resetEOF() override;
    using IEngineRowStream::nextRowGE;
    /// Can be used only if there is a merge order.
    virtual const void *nextRowGE(const RemoteSeek &seek, bool &wasCompleteMatch);
    bool isNextHere() const override { return allread || (merging && merger.isNextHere()); }

    // IFinalQuirnInput
    IOutputMetaData *queryOutputMeta() const override;
    QuirnSourceCharacteristics getSourceCharacteristics() const override;
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void reset() override;
    uint64_t queryTotalCycles() const override { return totalCycles; }
    IQuirnServerActivity *queryActivity() override { return &activity; }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return nullptr; }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;

    uint64_t processed = 0; // rows returned in this run
    OwnCount totalCycles;

protected:
    /// Writes what the agent's half of the activity reads after the data of its helper: the data of this family of
    /// activities and, if only the run knows the file, which file it is.
    virtual void serializeFamily(MemoryBuffer &out) const;
    /// Makes a row from a received one whose length was sent before it.
    virtual const void *makeRow(quirnmem::OwnedRow received, unsigned length);

    IQuirnAgentContext *const ctx;
    IQuirnServerActivity &activity;
    IQuirnServerErrorHandler &errorHandler;

private:
    friend class CRemoteResultMerger;

    /// Holds the next packet for one channel. Only the thread that writes requests uses it, apart from the semaphore.
    struct ChannelBuffer
    {
        ChannelBuffer(unsigned channel, unsigned flowLimit) : channel(channel), flowController(flowLimit) {}

        const unsigned channel;
        MemoryBuffer buffer; // empty, or the header and at least one entry
        unsigned capacity = 0;
        unsigned overflowSequence = 0; // for the next packet
        InterruptableSemaphore flowController;
    };
    using Record = CQuirnServerQueryPacket;

    // Sending
    ChannelBuffer &queryChannelBuffer(unsigned channel);
    void cacheContext();
    void beginPacket(ChannelBuffer &buffer, size32_t size);
    void writeEntry(ChannelBuffer &buffer, unsigned partNo, unsigned fileNo, std::initializer_list<SentBytes> given);
    void sendBuffer(ChannelBuffer &buffer);
    bool takeSlot(ChannelBuffer &buffer, const QuirnPacketHeader &header);
    void setPriority(QuirnPacketHeader &header) const;
    void send(Owned<IQuirnQueryPacket> packet, bool hasSlot);
    bool append(Owned<Record> record);
    /// Packets to send when no lock is held, because sending a long one takes time.
    using Packets = std::vector<Linked<IQuirnQueryPacket>>;
    void release(Record &record, const RemoteSeek *seek, Packets &toSend) NEEDS_LOCK(pendingCrit);
    void send(const Packets &packets) const;
    void checkDelayed(const RemoteSeek *seek = nullptr);
    void interrupt(IException *e);

    // Replies
    /// Throws if the run has to end, or if nobody wants the reader's rows any more.
    void checkAbort() const
    {
        ctx->checkAbort();
        checkRun();
    }
    unsigned longestWait() const // ms, between two calls of checkAbort
    {
        constexpr unsigned longest = 200;
        return std::min(ctx->checkInterval(), longest);
    }
    void reload();
    void getNextUnpacker();
    unsigned querySilenceLimit() const;
    Owned<IMessageResult> receive(unsigned silenceLimit);
    bool takeReply(Owned<IMessageResult> reply);
    Linked<Record> findRecord(const QuirnPacketHeader &header);
    void takeRows(Record &record, const QuirnPacketHeader &header, Owned<IMessageResult> reply);
    Owned<Record> createContinuation(const Record &record, const QuirnPacketHeader &header, unsigned length,
                                     const void *metadata);
    void handleControl(Record &record, const QuirnPacketHeader &header, const IMessageResult &reply);
    void refuse(const QuirnPacketHeader &header, const IMessageResult &reply);
    void answerDebugger(Record &record, const QuirnPacketHeader &header, IMessageUnpackCursor &rows);
    void answerFileCallback(const QuirnPacketHeader &header, IMessageUnpackCursor &rows);
    void takeTraceInfo(IMessageUnpackCursor &rows);
    void noteAlive(Record &record, const QuirnPacketHeader &header);
    void noteLacking(const Record &record);
    void noteException(Record &record, const QuirnPacketHeader &header, IMessageUnpackCursor &rows);
    [[noreturn]] void limitExceeded(bool isKeyed);
    void retryPending(unsigned silenceLimit);
    void repeat(Record &record, unsigned silenceLimit, Packets &toSend) NEEDS_LOCK(pendingCrit);
    bool askCopies(Record &record, bool hasFailed, Packets &toSend) NEEDS_LOCK(pendingCrit);

    // Rows
    const void *getRow(IMessageUnpackCursor &cursor);
    const void *processRow(const void *taken);
    void loadMerger();
    void requestContinuation(Record &record, const RemoteSeek &seek);
    void removePending(const Record &record);

    const RemoteActivityId &remoteId;
    const CachedOutputMetaData meta;
    IHVundArg &helper;
    const bool flowControlled;
    ISteppingMeta *mergeOrder = nullptr;
    IHVundArg *colocalArg = nullptr;
    IDebuggableContext *debugContext = nullptr;
    bool startsDeferred = false; // whether each run begins with deferredStart
    bool timeActivities = false;

    // These are for rows that own other rows, and are sent in their disk form
    Owned<IOutputRowDeserializer> deserializer;
    Owned<IEngineRowAllocator> rowAllocator;
    MemoryBuffer tempRowBuffer;
    Owned<ISerialInputStream> bufferStream;
    CStreamRowSource rowSource;

    // The requests of a run
    ruid_t ruid = 0;
    unsigned parentExtractSize = 0;
    const byte *parentExtract = nullptr;
    bool contextCached = false;
    bool mayWait = true; // for a free slot of a channel
    bool readerSends = false;
    MemoryBuffer cachedContext; // follows the header in all packets of the run
    Mutex buffersCrit;          // held while `buffers` changes, and by other threads than the sender for any use
    std::vector<std::unique_ptr<ChannelBuffer>> buffers; // by channel; created when needed

    Mutex pendingCrit; // also held while this block changes; never held while waiting for agents
    Condition sentsome;
    std::list<Owned<Record>> pending GUARDED_BY(pendingCrit);
    Owned<IMessageCollator> mc;
    Linked<IException> interruption GUARDED_BY(pendingCrit); // if set, the run has to end
    unsigned sentSequence = 0;                               // used by the sender only
    bool allSent GUARDED_BY(pendingCrit) = false;
    bool deferredStart = false; // requests are held back until the first row is asked for

    // These are used by the reader only
    Owned<IMessageUnpackCursor> mu; // the rows being read
    CRemoteResultMerger merger{*this};
    bool merging = false; // whether all first requests have their replies
    bool allread = false;
    bool anyInGroup = false; // a row was returned since the last null
    uint64_t rowLimit = noRowLimit, keyedLimit = noRowLimit, stopAfter = noStopAfter;
    unsigned resendSequence = 0; // for the last continuation
    unsigned lastActivity = 0;   // msTick
    unsigned lastRetryCheck = 0; // msTick
    uint64_t unpackerWaitCycles = 0;
};
