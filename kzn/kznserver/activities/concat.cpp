#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/debugger/debugger.h"
#include "platform/rowmem/rowqueue.h"
#include "platform/runtime/activities/framework.h"
#include "platform/streams/rowbatch.h"

// Concatenation, in two forms: one input after another, or all inputs at the same time, in the order in which rows
// arrive.

namespace {

// ---- In order ----------------------------------------------------------------------------------------------------

class CQuirnServerOrderedConcatActivity : public CQuirnServerMultiInputActivity
{
public:
    CQuirnServerOrderedConcatActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                      IProbeManager *probeManager, unsigned numInputs, bool grouped)
        : CQuirnServerMultiInputActivity(ctx, factory, probeManager, numInputs), grouped(grouped)
    {
        isQuick = isRestartable = true;
    }
    uint64_t queryTotalCycles() const override
    {
        return timeActivities ? CQuirnServerMultiInputActivity::queryTotalCycles() : queryInputCycles();
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (streamIdx < numInputs()) {
            if (const void *row = inputs[streamIdx].stream->nextRow()) {
                countRows(1);
                return row;
            }
            if (passesNull())
                return nullptr;
        }
        return nullptr;
    }
    uint64_t skipRows(uint64_t count) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        uint64_t passed = 0;
        while (passed < count && streamIdx < numInputs()) {
            if (const uint64_t ofInput = inputs[streamIdx].stream->skipRows(count - passed)) {
                countRows(ofInput);
                passed += ofInput;
            }
            if (passed < count && passesNull())
                break;
        }
        return passed;
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (streamIdx < numInputs()) {
            batch.fill(*inputs[streamIdx].stream, wanted);
            const unsigned count = batch.countRows();
            if (count)
                countRows(count);
            if (!batch.hasEnd() || passesNull() || streamIdx == numInputs())
                return;
            batch.dropEnd();
            if (count)
                return;
        }
        batch.addEnd();
    }
    void begin() override
    {
        streamIdx = 0;
        eogSeen = anyThisGroup = false;
    }

private:
    void countRows(uint64_t count)
    {
        anyThisGroup = true;
        eogSeen = false;
        processed += count;
    }
    /// Call this once for each null that an input returns. Returns true if the null ends a group of the output.
    bool passesNull()
    {
        const bool isLast = eogSeen || !(grouped || hasGroups(*inputs[streamIdx].input));
        eogSeen = !isLast;
        if (isLast) {
            ++streamIdx;
            return false;
        }
        return grouped && std::exchange(anyThisGroup, false);
    }

    const bool grouped;
    unsigned streamIdx = 0;    // the input that is being read
    bool eogSeen = false;      // the last item of this input was a null
    bool anyThisGroup = false; // rows were returned since the last end of a group
};

// ---- As rows arrive ----------------------------------------------------------------------------------------------

constexpr unsigned fewRows = 8; // who takes single rows does not say how many

/// Reads one input on a thread of its own, up to 1000 rows ahead. A null item ends a group. A null that comes first,
/// or follows another null, ends the input.
class CQuirnThreadedConcatReader : public CInterface, public IRecordPullerCallback
{
public:
    CQuirnThreadedConcatReader(InterruptableSemaphore &ready, bool grouped) : ready(ready), grouped(grouped) {}
    ~CQuirnThreadedConcatReader() override { puller.endThread(); }

    void setInput(unsigned sourceIdx, IFinalQuirnInput *input) { puller.setInput(this, sourceIdx, input); }

    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused, unsigned preload,
               const IQuirnAgentContext *ctx)
    {
        constexpr bool noThread = false;
        taken = 0;
        puller.start(parentExtractSize, parentExtract, paused, preload, noThread, ctx);
        puller.expectFor(0, fewRows, mostAhead);
    }
    void reset()
    {
        puller.reset();
        buffer.clear();
        atEog = true;
        eof = false;
    }

    // These run on the puller's thread
    void processRow(const void *takenRow) override
    {
        buffer.enqueue(takenRow);
        ready.signalOneOfMany();
    }
    void processEOG() override
    {
        if (grouped)
            processRow(nullptr);
    }
    void processDone() override
    {
        processRow(nullptr);
        processPause();
    }
    void processPause() override { ready.signal(0); }
    void processGroup(const ConstPointerArray &, bool) override { throwInternalError(); }
    bool fireException(IException *e) override
    {
        ready.interrupt(linked(e));
        return true;
    }

    // These run on the consumer's thread
    bool takeItem(const void *&item, unsigned expected)
    {
        if (!buffer.dequeue(item))
            return false;
        taken += item != nullptr;
        if (puller.needsExpect(taken))
            puller.expectFor(taken, expected, mostAhead);
        return true;
    }
    RecordPullerThread puller{false};
    bool atEog = true; // the last item taken was a null
    bool eof = false;

private:
    static constexpr unsigned mostAhead = 1000;

    uint64_t taken = 0;            // rows of this run
    InterruptableSemaphore &ready; // owned by the activity
    quirnmem::SharedRowQueue buffer;
    const bool grouped;
};

class CQuirnServerThreadedConcatActivity : public CQuirnServerActivity
{
public:
    CQuirnServerThreadedConcatActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                       IProbeManager *probeManager, unsigned numInputs, bool grouped)
        : CQuirnServerActivity(ctx, factory, probeManager), grouped(grouped)
    {
        for (unsigned i = 0; i < numInputs; ++i)
            pullers.append(new CQuirnThreadedConcatReader(ready, grouped));
    }

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        if (idx >= pullers.length())
            throwInputOutOfBounds();
        pullers.item(idx)->setInput(newSourceIdx, borrowed);
    }
    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx < pullers.length() ? pullers.item(idx)->puller.queryInput() : nullptr;
    }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *consumerCtx, unsigned idx,
                                      UnownedArrayOf<IEngineRowStream> &streams, const StrandOptions *consumerOptions,
                                      bool consumerOrdered, IOrderedCallbackCollection *orderedCallbacks) override
    {
        for (CQuirnThreadedConcatReader *reader : pullers)
            reader->puller.connectInputStreams(ctx, consumerOrdered);
        return CQuirnServerActivity::getOutputStreams(consumerCtx, idx, streams, consumerOptions, consumerOrdered,
                                                      orderedCallbacks);
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            if (!numReady)
                numReady = ready.takeMany();
            --numReady;
            if (inGroup) {
                const void *item;
                if (takeFrom(*pullers.item(nextPuller), item))
                    return item;
                ++readyPending; // the permit belongs to another reader, and has to wait until this group has ended
                continue;
            }
            const void *item;
            if (takeFromAny(item))
                return item;
        }
        return nullptr;
    }

    void stop() override
    {
        ready.interrupt();
        for (CQuirnThreadedConcatReader *reader : pullers)
            reader->puller.giveUp();
        for (CQuirnThreadedConcatReader *reader : pullers)
            reader->puller.endThread();
        for (CQuirnThreadedConcatReader *reader : pullers)
            safeStop(reader->puller.queryStream());
        CQuirnServerActivity::stop();
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        for (CQuirnThreadedConcatReader *reader : pullers)
            reader->reset();
    }

protected:
    uint64_t queryInputCycles() const override
    {
        uint64_t ofInputs = 0;
        for (const CQuirnThreadedConcatReader *reader : pullers)
            ofInputs += reader->puller.queryInput()->queryTotalCycles();
        return ofInputs;
    }
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        expected = wanted.expected;
        CQuirnServerActivity::nextBatch(batch, wanted);
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        inGroup = false;
        expected = fewRows;
        nextPuller = numReady = readyPending = 0;
        eof = !pullers.length();
        ready.reinitialise(0);
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        for (CQuirnThreadedConcatReader *reader : pullers)
            reader->start(parentExtractSize, parentExtract, paused, unsigned(ctx->queryOptions().concatPreload), ctx);
    }
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override
    {
        QuirnSourceCharacteristics found = QuirnSourceCharacteristics::none;
        for (const CQuirnThreadedConcatReader *reader : pullers)
            found |= reader->puller.queryInput()->getSourceCharacteristics();
        return found;
    }

private:
    /// Looks at each reader once, beginning with the last one that had an item. Returns false if no reader has an item.
    /// Sets `eof` if all of them have ended.
    bool takeFromAny(const void *&item)
    {
        bool anyActive = false;
        for (unsigned looked = 0; looked < pullers.length(); ++looked) {
            CQuirnThreadedConcatReader &reader = *pullers.item(nextPuller);
            if (!reader.eof && takeFrom(reader, item))
                return true;
            anyActive |= !reader.eof;
            nextPuller = (nextPuller + 1) % pullers.length();
        }
        eof = !anyActive;
        return false;
    }
    /// Returns false if nothing is queued, or if the item was the end of the reader.
    bool takeFrom(CQuirnThreadedConcatReader &reader, const void *&item)
    {
        if (!reader.takeItem(item, expected))
            return false;
        if (!item && reader.atEog) {
            reader.eof = true;
            return false;
        }
        if (item)
            ++processed;
        if (grouped) {
            reader.atEog = !item;
            inGroup = item != nullptr;
            if (!inGroup)
                numReady += std::exchange(readyPending, 0);
        }
        return true;
    }

    InterruptableSemaphore ready; // one permit for each item that a reader has queued
    IArrayOf<CQuirnThreadedConcatReader> pullers;
    unsigned nextPuller = 0;     // index of the reader to look at first
    unsigned expected = fewRows; // rows that the consumer probably wants from now on
    unsigned numReady = 0;       // permits that were taken for the next items
    unsigned readyPending = 0;   // permits of other readers, taken while a group was open
    bool eof = false;
    bool inGroup = false; // reader `nextPuller` is within a group
    const bool grouped;
};

class CQuirnServerConcatActivityFactory : public CQuirnServerMultiInputFactory
{
public:
    explicit CQuirnServerConcatActivityFactory(const ActivityNode &node) : CQuirnServerMultiInputFactory(node)
    {
        ordered = askFixedFlags<&IHVundFunnelArg::isOrdered>();
        grouped = meta.isGrouped();
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        // A debugged query has to return its rows in the same order each time.
        bool isDebugged = probeManager && probeManager->queryDebugManager();
        if (ordered || isDebugged)
            return new CQuirnServerOrderedConcatActivity(ctx, this, probeManager, numInputs(), grouped);
        return new CQuirnServerThreadedConcatActivity(ctx, this, probeManager, numInputs(), grouped);
    }

private:
    bool ordered;
    bool grouped;
};

} // namespace

ServerActivityCreator *const createQuirnServerConcatActivityFactory = createFactory<CQuirnServerConcatActivityFactory>;
