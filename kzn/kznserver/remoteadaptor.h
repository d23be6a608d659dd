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

constexpr uint64_t noRowLimit = UINT64_MAX; // of row limits and keyed limits
constexpr uint64_t noStopAfter = INT64_MAX;

/// What becomes of a read that has passed a limit. Not counted.
class IQuirnServerErrorHandler
{
public:
    virtual void onLimitExceeded(bool isKeyed) = 0;           // has the query's code fail, or skips the rows
    virtual const void *createLimitFailRow(bool isKeyed) = 0; // in place of all rows: a new reference, or null for none

protected:
    ~IQuirnServerErrorHandler() = default;
};

/// The rows that agents return to one activity, as a stream and as the activity's output.
///
/// The activity holds it as a member, and drives it like this:
///
///     onCreate   remote.onCreate(colocalParent, isFileNamedAtRunTime)
///     doStart    remote.onStart(parentExtractSize, parentExtract); remote.setLimits(...);
///                remote.ask(partNo, fileNo, {...}) for each thing to ask for; remote.flush(); remote.senddone()
///     queryOutput(0)   &remote, whose start, stop and reset go on to the activity. An activity that returns the rows
///                itself reads nextRow, and calls onStop from its stop and onReset from its reset.
///
/// Requests may also be written by one other thread while the reader reads. That thread calls fireException when it
/// fails.
///
/// `pending` holds the requests and results in the order in which they are read. A continuation follows its request.
/// Replies are gathered by whoever reads; each is put to its request, and the reader goes on when the first one has
/// its.
class CRemoteResultAdaptor : public CInterface,
                             public IEngineRowStream,
                             public IFinalQuirnInput,
                             public IExceptionHandler
{
public:
    COUNT_THROUGH(CInterface)

    /// Borrows all. `meta` is the format of the replies' rows; null: they are handed over as they came, in data of
    /// whatever length. `flowControlled`: few requests are under way for a channel at any time.
    CRemoteResultAdaptor(IQuirnAgentContext *ctx, IQuirnServerErrorHandler &errorHandler,
                         const RemoteActivityId &remoteId, IOutputMetaData *meta, IHVundArg &helper,
                         IQuirnServerActivity &activity, bool flowControlled, bool isSimple);
    ~CRemoteResultAdaptor() override;

    /// Which version of a file agents are to use that only a run knows. Null: there is none.
    static void serializeFile(MemoryBuffer &out, const IResolvedFile *file);

    // Before the first run
    /// The agents' rows come in that order, and are merged by it. Borrowed. Nothing is sent before the first row is
    /// asked for, because the agents are to know where to begin.
    void setMergeOrder(ISteppingMeta *order);
    virtual void onCreate(IHVundArg *colocalArg, bool forceDeferred);

    // A run
    virtual void onStart(unsigned parentExtractSize, const byte *parentExtract);
    void setLimits(uint64_t rowLimit, uint64_t keyedLimit, uint64_t stopAfter); // before anything is sent
    /// Writes an entry for that part, and these bytes behind it. Part 0: all that each channel has.
    void ask(unsigned partNo, unsigned fileNo, std::initializer_list<SentBytes> given = {});
    void flush(); // sends what was written
    /// Off: requests go whatever is under way already. For few of them, written by the reader itself: it would wait for
    /// replies that nobody takes.
    void setFlowControl(bool isOn) { mayWait = isOn; }
    void senddone();
    void injectResult(Owned<IMessageResult> result); // read in its place among the requests
    void onStop();
    virtual void onReset();
    /// Adds what the activity's gatherStats is to have of the adaptor.
    void gatherStats(CRuntimeStatisticCollection &merged) const;

    // IExceptionHandler: the reader, and whoever writes requests, end with it
    bool fireException(IException *e) override;

    // IEngineRowStream
    const void *nextRow() override;
    void stop() override;
    void resetEOF() override;
    using IEngineRowStream::nextRowGE;
    /// Only with a merge order.
    virtual const void *nextRowGE(const RemoteSeek &seek, bool &wasCompleteMatch);

    // IFinalQuirnInput
    IOutputMetaData *queryOutputMeta() const override;
    QuirnSourceCharacteristics getSourceCharacteristics() const override;
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void reset() override;
    uint64_t queryTotalCycles() const override { return totalCycles; }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override;
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override;
    IQuirnServerActivity *queryActivity() override { return &activity; }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return nullptr; }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;

    uint64_t processed = 0; // rows returned in this run
    OwnCount totalCycles;

protected:
    /// What the other half of the activity reads behind what its helper wrote: the family's data, and which file it is
    /// that only the run knows.
    virtual void serializeFamily(MemoryBuffer &out) const;
    /// A reply's row that came behind its length.
    virtual const void *makeRow(quirnmem::OwnedRow received, unsigned length);

    IQuirnAgentContext *const ctx;
    IQuirnServerActivity &activity;
    IQuirnServerErrorHandler &errorHandler;

private:
    friend class CRemoteResultMerger;

    /// The next packet for one channel. Only its thread of requests uses it, but for the semaphore.
    struct ChannelBuffer
    {
        ChannelBuffer(unsigned channel, unsigned flowLimit) : channel(channel), flowController(flowLimit) {}

        const unsigned channel;
        MemoryBuffer buffer; // empty, or the head and at least one entry
        unsigned capacity = 0;
        unsigned overflowSequence = 0; // of the next packet
        InterruptableSemaphore flowController;
    };
    using Record = CQuirnServerQueryPacket;

    // Sending
    ChannelBuffer &queryChannelBuffer(unsigned channel);
    void cacheContext();
    void beginPacket(ChannelBuffer &buffer, size32_t size);
    void sendBuffer(ChannelBuffer &buffer);
    bool takeSlot(ChannelBuffer &buffer, const QuirnPacketHeader &header);
    void setPriority(QuirnPacketHeader &header) const;
    void send(Owned<IQuirnQueryPacket> packet, bool hasSlot);
    bool append(Owned<Record> *records, size_t number);
    void sendDelayed(Record &record, const RemoteSeek *seek) NEEDS_LOCK(pendingCrit);
    void checkDelayed(const RemoteSeek *seek = nullptr);
    void interrupt(IException *e);

    // Replies
    /// Throws when the run is to end, or nobody wants the reader's rows any more.
    void checkAbort() const
    {
        ctx->checkAbort();
        checkRun();
    }
    unsigned longestWait() const // ms, between two looks at that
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
    void resend(Record &record, unsigned silenceLimit);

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
    const bool isSimple;
    ISteppingMeta *mergeOrder = nullptr;
    IHVundArg *colocalArg = nullptr;
    IDebuggableContext *debugContext = nullptr;
    bool startsDeferred = false; // each run begins with deferredStart
    bool timeActivities = false;

    // For rows that own others, and come in their disk form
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
    bool mayWait = true;        // for a slot of a channel
    MemoryBuffer cachedContext; // what all packets of the run have behind their header
    Mutex buffersCrit;          // changes of `buffers`, and all of it for others than the sender
    std::vector<std::unique_ptr<ChannelBuffer>> buffers; // by channel; made when needed

    Mutex pendingCrit; // changes of this block, too; never held while waiting for agents
    Condition sentsome;
    std::list<Owned<Record>> pending GUARDED_BY(pendingCrit);
    Owned<IMessageCollator> mc;
    Linked<IException> interruption GUARDED_BY(pendingCrit); // the run is to end
    unsigned sentSequence = 0;                               // the sender's
    bool allSent GUARDED_BY(pendingCrit) = false;
    bool deferredStart = false; // requests are held back until somebody reads

    // The reader's
    Owned<IMessageUnpackCursor> mu; // the rows being read
    CRemoteResultMerger merger{*this};
    bool merging = false; // every first request has its reply
    bool allread = false;
    bool anyInGroup = false; // a row was returned since the last null
    uint64_t rowLimit = noRowLimit, keyedLimit = noRowLimit, stopAfter = noStopAfter;
    unsigned resendSequence = 0; // of the last continuation
    unsigned lastActivity = 0;   // msTick
    unsigned lastRetryCheck = 0; // msTick
    uint64_t unpackerWaitCycles = 0;
};
