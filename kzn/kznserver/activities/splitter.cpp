#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/framework.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/spillfile.h"
#include "platform/threads/semaphore.h"

#include <memory>

// SPLIT, and spills whose readers are in the same graph: several consumers read the rows of one input, each at its own
// pace.
//
// Positions count the items of the input, which are rows and ends of groups. They begin at 0 at each start. The output
// that is furthest ahead reads the input, but never further than its consumer asks. `buffer` holds the positions from
// `tailIdx` to `headIdx`, until all other outputs that still read have passed them. These outputs take their rows from
// `buffer` in blocks. `latest` holds the items after these, so that an output that reads single rows need not lock
// `buffer` for each. They are moved there when there are enough for a block, or when another output gets there.
//
// The thread that reads the input works for all outputs. It continues until none of their readers wants more rows.
//
// No reader waits until a slower one has taken its rows, because the slower one may itself wait for it, or begin only
// after it. So rows pile up in `buffer`. Data programs may read more than fits into memory: if it gets short, they move
// everything in `buffer` to `file`. The items before `tailIdx` that an output still wants are in the file, one after
// another.

namespace {

class CQuirnServerThroughSpillActivity : public CQuirnServerActivity
{
public:
    CQuirnServerThroughSpillActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                     IProbeManager *probeManager, unsigned num)
        : CQuirnServerActivity(ctx, factory, probeManager), numOriginalOutputs(num)
    {
        for (unsigned oid = 0; oid < num; ++oid)
            adaptors.push_back(Owned<OutputAdaptor>(new OutputAdaptor(*this, oid)));
    }

    IFinalQuirnInput *queryOutput(unsigned idx) override
    {
        REQUIRE(idx < numOriginalOutputs);
        REQUIRE_AS(!adaptors[idx]->used, "!used[idx]");
        adaptors[idx]->used = true;
        activeOutputs = ++numOutputs;
        return adaptors[idx].get();
    }
    bool isPassThrough() const override { return numOutputs == 1; }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return input->queryIndexReadActivity(); }
    const void *nextRow() override { throwInternalError(); }
    void reset() override UNCHECKED_LOCKS; // called when nobody reads

private:
    /// An output, as one consumer reads it.
    class OutputAdaptor : public CInterface, public IEngineRowStream, public IFinalQuirnInput
    {
    public:
        COUNT_THROUGH(CInterface)
        OutputAdaptor(CQuirnServerThroughSpillActivity &parent, unsigned oid) : parent(parent), oid(oid) {}

        const void *nextRow() override;
        void nextBatch(RowBatch &batch, const RowDemand &wanted) override;
        void stop() override { parent.stopOutput(*this); }
        void resetEOF() override { parent.resetEOF(); }
        void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
        {
            parent.startOutput(oid, parentExtractSize, parentExtract, paused);
            ++numStarts;
        }
        void reset() override
        {
            parent.reset();
            init();
        }
        uint64_t queryTotalCycles() const override { return totalCycles; }
        IOutputMetaData *queryOutputMeta() const override { return parent.queryOutputMeta(); }
        QuirnSourceCharacteristics getSourceCharacteristics() const override
        {
            return parent.getSourceCharacteristics();
        }
        IQuirnServerActivity *queryActivity() override { return &parent; }
        IIndexReadActivityInfo *queryIndexReadActivity() override { return parent.queryIndexReadActivity(); }
        IStrandJunction *getOutputStreams(IQuirnAgentContext *, unsigned, UnownedArrayOf<IEngineRowStream> &streams,
                                          const StrandOptions *, bool consumerOrdered,
                                          IOrderedCallbackCollection *) override
        {
            parent.connectInputStreams(consumerOrdered); // the wish of the first consumer counts
            streams.append(this);
            return nullptr;
        }

        void init()
        {
            taken.clear();
            fromFile.reset();
            position = 0;
            eof = eofpending = false;
            stopped = false;
        }

        CQuirnServerThroughSpillActivity &parent;
        const unsigned oid;
        /// Position of the first item that this output has not taken. It is changed under bufferLock, or under
        /// inputLock if it is not before headIdx.
        std::atomic<uint64_t> position{0};
        offset_t place = 0; // where the file got the item at `position`; guarded by bufferLock
        // The consumer's thread uses these.
        std::unique_ptr<SpillFile::Reader> fromFile; // null until this output has to read from the file
        quirnmem::RowArray taken;                    // the next items for the consumer

        IRunCheck *reader = nullptr;      // what the consumer reads for, from start to stop; guarded by readersLock
        std::atomic<bool> stopped{false}; // set under bufferLock, possibly while a row is being read
        bool used = false;                // whether it has a consumer
        unsigned processed = 0;
        unsigned numStarts = 0;
        OwnCount totalCycles;

    private:
        const void *takeNext();

        bool eofpending = false; // the last item was a null
        bool eof = false;
    };

    void startOutput(unsigned oid, unsigned parentExtractSize, const byte *parentExtract, bool paused);
    void stopOutput(OutputAdaptor &output);
    void initOutputs();
    bool takeMore(OutputAdaptor &output, unsigned most);
    void readHead(OutputAdaptor &output, unsigned most) NEEDS_LOCK(inputLock);
    void showLatest() NEEDS_LOCK(inputLock);
    void takeInput(quirnmem::RowArray &taken, unsigned most) NEEDS_LOCK(inputLock);
    bool isWorthWriting() NEEDS_LOCK(bufferLock);
    void writeBuffer() NEEDS_LOCK(bufferLock);
    void takeBlock(OutputAdaptor &output);
    void takeFromFile(OutputAdaptor &output);
    bool isWantedByOthers(const OutputAdaptor &output) const
    {
        const unsigned active = activeOutputs; // read it first, because a stop changes it last
        return active > (output.stopped ? 0 : 1);
    }
    bool isMemoryShort() const { return maySpill && ctx->queryRowManager().isMemoryShort(); }
    uint64_t lowestPosition(const OutputAdaptor &except) const;
    void updateEdgeStats(IStatisticGatherer *statsBuilder) const override;
    void traceOutput(const char *what, unsigned oid) const;

    /// What the threads that read the input work for: all readers together.
    class AllReaders : public IRunCheck
    {
    public:
        explicit AllReaders(CQuirnServerThroughSpillActivity &activity) : activity(activity) {}
        void checkAbort() override;

    private:
        CQuirnServerThroughSpillActivity &activity;
    };

    static constexpr uint64_t none = ~uint64_t(0);
    static constexpr unsigned blockLength = 64;

    std::vector<Owned<OutputAdaptor>> adaptors;
    std::atomic<unsigned> activeOutputs{0}; // number of outputs that were not stopped in this run
    unsigned numOutputs = 0;                // number of outputs that have a consumer
    const unsigned numOriginalOutputs;

    BriefMutex bufferLock; // guards starts, stops, positions and the buffer
    quirnmem::RowArray buffer GUARDED_BY(bufferLock);
    uint64_t tailIdx GUARDED_BY(bufferLock) = 0;
    std::unique_ptr<SpillFile> file GUARDED_BY(bufferLock); // null until memory gets short
    const bool maySpill = ctx->queryOptions().allSortsMaySpill;
    std::atomic<uint64_t> headIdx{0}; // changed under both locks
    Linked<IException> startError GUARDED_BY(bufferLock);

    AllReaders allReaders{*this};
    BriefMutex readersLock; // locked after all other locks

    BriefMutex turnLock;  // held by the thread that is the next one to get inputLock
    BriefMutex inputLock; // locked before bufferLock; held while the input is read
    // These are guarded by inputLock, but it is not needed at a start or reset, when nobody reads.
    RowBatch ofInput;          // empty, unless it holds a failure
    quirnmem::RowArray latest; // items that are not in `buffer` yet
    uint64_t readIdx = 0;      // number of items that were read
};

// ---- Rows --------------------------------------------------------------------------------------------------------

const void *CQuirnServerThroughSpillActivity::OutputAdaptor::nextRow()
{
    checkStep();
    return !eof && (taken.length() || parent.takeMore(*this, 1)) ? takeNext() : nullptr;
}

/// Ends with the items that were taken together.
void CQuirnServerThroughSpillActivity::OutputAdaptor::nextBatch(RowBatch &batch, const RowDemand &wanted)
{
    checkStep();
    if (eof || (!taken.length() && !parent.takeMore(*this, wanted.most)))
        return batch.addEnd();
    batch.addFrom(unsigned(std::min<size_t>(wanted.most, taken.length())), [this] { return takeNext(); });
}

const void *CQuirnServerThroughSpillActivity::OutputAdaptor::takeNext()
{
    if (stopped)
        return nullptr;
    const void *row = taken.takeFirst();
    if (row) {
        ++processed;
        eofpending = false;
    } else if (eofpending)
        eof = true;
    else
        eofpending = true;
    return row;
}

/// Moves items into the empty `taken` of the output, and reads no more than `most` from the input. Returns false if the
/// output has stopped.
bool CQuirnServerThroughSpillActivity::takeMore(OutputAdaptor &output, unsigned most)
{
    if (output.stopped)
        return false;
    if (output.position >= headIdx) {
        LockScope turn(turnLock); // otherwise the thread that has just read would usually be the next one, too
        LockScope block(inputLock);
        turn.leave();
        if (output.position == readIdx) {
            readHead(output, std::min(most, blockLength));
            return true;
        }
        showLatest(); // another output was faster
    }
    CycleScope timer(output.totalCycles, timeActivities);
    takeBlock(output);
    return true;
}

void CQuirnServerThroughSpillActivity::readHead(OutputAdaptor &output, unsigned most)
{
    latest.ensure(latest.length() + most); // do it before there are rows that could get lost
    const uint64_t cyclesBefore = activityStats.totalCycles;
    takeInput(output.taken, most);
    output.totalCycles += activityStats.totalCycles - cyclesBefore;
    readIdx += output.taken.length();
    output.position.store(readIdx, std::memory_order_release); // the usual store takes as long as a lock
    if (!isWantedByOthers(output))
        return latest.clear();
    for (const void *row : output.taken) {
        quirnmem::linkRow(row);
        latest.append(row);
    }
    if (latest.length() >= blockLength || isMemoryShort())
        showLatest();
}

void CQuirnServerThroughSpillActivity::showLatest()
{
    LockScope block(bufferLock);
    if (buffer.length())
        buffer.appendAll(latest);
    else
        buffer.swap(latest);
    headIdx = readIdx;
    if (isMemoryShort() && isWorthWriting())
        writeBuffer();
}

/// A few small rows are not. Otherwise outputs that keep pace would get all rows through the file.
bool CQuirnServerThroughSpillActivity::isWorthWriting()
{
    constexpr size_t manyItems = 256, manyBytes = 0x400000;
    size_t bytes = 0;
    for (const void *row : buffer)
        bytes += row ? queryOutputMeta()->getRecordSize(row) : 0;
    return buffer.length() >= manyItems || bytes >= manyBytes;
}

/// Writes the items up to the next one at which an output stands, and so on. If that fails, the others stay in
/// `buffer`.
void CQuirnServerThroughSpillActivity::writeBuffer()
{
    if (!file)
        file =
            std::make_unique<SpillFile>(queryOutputMeta(), ctx->queryCodeContext(), spillDirectory.text(), activityId);
    while (buffer.length()) {
        uint64_t next = tailIdx + buffer.length();
        for (const auto &output : adaptors)
            if (output->position == tailIdx)
                output->place = file->size();
            else if (output->position > tailIdx)
                next = std::min(next, output->position.load());
        file->write(buffer.begin(), buffer.begin() + (next - tailIdx));
        buffer.removeFirst(next - tailIdx);
        tailIdx = next;
    }
}

/// Reads items from the input. If it fails, each output gets the failure after the rows that came before it.
void CQuirnServerThroughSpillActivity::takeInput(quirnmem::RowArray &taken, unsigned most)
{
    ActivityTimer timer(activityStats, timeActivities);
    RunScope scope(&allReaders);
    try {
        ofInput.fill(*inputStream, {.most = most});
    } catch (...) {
        throw takeCaught(errorInternal, "Unknown exception caught in CQuirnServerThroughSpillActivity::readBuffered");
    }
    ofInput.moveAll(taken);
}

void CQuirnServerThroughSpillActivity::takeBlock(OutputAdaptor &output)
{
    output.taken.clear();
    output.taken.ensure(blockLength);
    LockScope block(bufferLock);
    if (output.position < tailIdx) {
        block.leave();
        return takeFromFile(output);
    }
    const uint64_t needed = lowestPosition(output);
    uint64_t position = output.position;
    for (const uint64_t end = std::min(position + blockLength, tailIdx + buffer.length()); position < end; ++position) {
        if (position == tailIdx && tailIdx < needed) { // no other output needs the item
            ++tailIdx;
            output.taken.append(buffer.takeFirst());
            continue;
        }
        const void *row = buffer.item(position - tailIdx);
        quirnmem::linkRow(row);
        output.taken.append(row);
    }
    output.position = position;
}

/// Holds no lock while it reads, because that allocates rows. Each output gets its own copies, so that a few long ones
/// have to be enough.
void CQuirnServerThroughSpillActivity::takeFromFile(OutputAdaptor &output)
{
    std::unique_ptr<SpillFile::Reader> &reader = output.fromFile;
    {
        LockScope block(bufferLock);
        if (!reader)
            reader = std::make_unique<SpillFile::Reader>(*file, output.place, file->size());
        else if (reader->isAtEnd()) // the file was longer when it was written to again
            reader->reset(std::max(output.place, reader->tell()), file->size());
    }
    constexpr offset_t longBlock = 0x100000;
    const offset_t end = reader->tell() + longBlock;
    while (output.taken.length() < blockLength && reader->tell() < end && !reader->isAtEnd())
        output.taken.append(reader->next());
    LockScope block(bufferLock);
    output.position += output.taken.length();
}

uint64_t CQuirnServerThroughSpillActivity::lowestPosition(const OutputAdaptor &except) const
{
    uint64_t lowest = none;
    for (const auto &output : adaptors)
        if (output.get() != &except && output->used && !output->stopped)
            lowest = std::min(lowest, output->position.load());
    return lowest;
}

// ---- Starting and ending -----------------------------------------------------------------------------------------

/// Throws if no reader wants more rows. An output that has not started yet may still want rows.
void CQuirnServerThroughSpillActivity::AllReaders::checkAbort()
{
    Owned<IException> reason;
    LockScope block(activity.readersLock);
    for (const auto &output : activity.adaptors) {
        if (!output->used || output->stopped)
            continue;
        try {
            return output->reader ? output->reader->checkAbort() : activity.ctx->checkAbort();
        } catch (IException *e) {
            const bool isFailure = !dynamic_cast<InterruptedSemaphoreException *>(e);
            Owned<IException> found(e);
            if (!reason || isFailure)
                reason = std::move(found);
        }
    }
    throw reason ? reason.detach() : createInterruptedSemaphoreException();
}

void CQuirnServerThroughSpillActivity::initOutputs()
{
    activeOutputs = numOutputs;
    for (const auto &output : adaptors)
        if (output->used)
            output->init();
    state = STATEstarting;
}

/// The first output that starts also starts the input. If that fails, the other outputs get the same failure.
void CQuirnServerThroughSpillActivity::startOutput(unsigned oid, unsigned parentExtractSize, const byte *parentExtract,
                                                   bool paused)
{
    LockScope block(bufferLock);
    if (startError)
        throw startError.getLink();
    {
        LockScope readers(readersLock);
        adaptors[oid]->reader = currentRun;
    }
    traceOutput("start", oid);
    if (state == STATEstarted)
        return;

    uint64_t begun = timeActivities ? cycleCount() : 0;
    if (state != STATEstarting) // otherwise, outputs that have stopped already are counted
        initOutputs();
    headIdx = tailIdx = readIdx = 0;
    ofInput.clear();
    RunScope scope(&allReaders);
    try {
        doStart(parentExtractSize, parentExtract, paused);
    } catch (...) {
        startError.take(
            takeCaught(errorInternal, "Unknown exception caught in CQuirnServerThroughSpillActivity::start"));
        throw startError.getLink();
    }
    if (timeActivities) {
        const uint64_t taken = cycleCount() - begun;
        stats.add(StCycleStartCycles, taken);
        startCyclesWithoutRows += taken;
        adaptors[oid]->totalCycles += taken;
    }
}

void CQuirnServerThroughSpillActivity::stopOutput(OutputAdaptor &output)
{
    LockScope block(bufferLock);
    if (output.stopped)
        return;
    traceOutput("stop", output.oid);
    if (state != STATEstarted && state != STATEstarting)
        initOutputs();

    {
        LockScope readers(readersLock);
        output.stopped = true; // set it before the count is reduced: see isWantedByOthers
        output.reader = nullptr;
    }
    if (activeOutputs <= 1) {
        activeOutputs = numOutputs;
        stop();
        return;
    }
    uint64_t needed = lowestPosition(output);
    while (tailIdx < needed && buffer.length()) {
        ++tailIdx;
        buffer.removeFirst(1);
    }
    --activeOutputs;
}

/// All outputs have stopped when this is called.
void CQuirnServerThroughSpillActivity::reset()
{
    CQuirnServerActivity::reset();
    activeOutputs = numOutputs;
    buffer.clear();
    latest.clear();
    if (file)
        file->clear();
    startError.clear();
    ofInput.clear();
}

// ---- Reports -----------------------------------------------------------------------------------------------------

void CQuirnServerThroughSpillActivity::updateEdgeStats(IStatisticGatherer *statsBuilder) const
{
    for (const auto &output : adaptors)
        if (output->used)
            addEdgeStats(statsBuilder, output->oid, output->numStarts, output->processed, 0);
}

void CQuirnServerThroughSpillActivity::traceOutput(const char *what, unsigned oid) const
{
    if (!traceStartStop)
        return;
    DBGLOG("SPLIT %p: %s %u child %u activeOutputs %u numOutputs %u numOriginalOutputs %u state %s", this, what,
           activityId, oid, activeOutputs.load(), numOutputs, numOriginalOutputs, queryStateText(state));
    if (watchActivityId && watchActivityId == activityId)
        DBGLOG("WATCH: %s %u", what, activityId);
}

// ---- Factories ---------------------------------------------------------------------------------------------------

class CQuirnServerThroughSpillActivityFactory : public CQuirnServerMultiOutputFactory
{
public:
    CQuirnServerThroughSpillActivityFactory(const ActivityNode &node, unsigned num)
        : CQuirnServerMultiOutputFactory(node)
    {
        setNumOutputs(num);
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return createQuirnServerThroughSpillActivity(ctx, this, probeManager, numOutputs);
    }
};

class CQuirnServerSplitActivityFactory : public CQuirnServerThroughSpillActivityFactory
{
public:
    using CQuirnServerThroughSpillActivityFactory::CQuirnServerThroughSpillActivityFactory;

protected:
    void gatherEdgeStats(IStatisticGatherer &builder) const override
    {
        for (unsigned i = 0; i < edgestatsArray.size(); ++i) {
            builder.beginEdgeScope(id, i);
            edgestatsArray[i]->recordStatistics(builder);
            builder.endScope();
        }
    }
};

class GraphOutputSplitterArg : public CVundSplitArg
{
public:
    unsigned numBranches() override { return 0; } // the factory knows the number
};

} // namespace

IQuirnServerActivity *createQuirnServerThroughSpillActivity(IQuirnAgentContext *ctx,
                                                            const IQuirnServerActivityFactory *factory,
                                                            IProbeManager *probeManager, unsigned num)
{
    return new CQuirnServerThroughSpillActivity(ctx, factory, probeManager, num);
}

ServerActivityCreator *const createQuirnServerSplitActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    Owned<IHVundArg> helper(node.helperFactory());
    unsigned num = helperAs<IHVundSplitArg>(*helper, node.id, node.kind).numBranches();
    return new CQuirnServerSplitActivityFactory(node, num);
};

ServerActivityCreator *const createQuirnServerThroughSpillActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    Owned<IHVundArg> helper(node.helperFactory());
    unsigned num = helperAs<IHVundSpillArg>(*helper, node.id, node.kind).getTempUsageCount() + 1;
    return new CQuirnServerThroughSpillActivityFactory(node, num);
};

QUIRN_EXPORT IHVundArg *createGraphOutputSplitter() { return new GraphOutputSplitterArg; }

IQuirnServerActivityFactory *createQuirnServerSplitterFactory(IQueryFactory &queryFactory, unsigned numOutputs)
{
    Owned<IPropertyTree> nothing(createPTree("node"));
    ActivityNode node{0, 0, VAKsplit, queryFactory, createGraphOutputSplitter, *nothing};
    return new CQuirnServerThroughSpillActivityFactory(node, numOutputs);
}
