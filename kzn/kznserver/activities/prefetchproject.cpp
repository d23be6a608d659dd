#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/recordpuller.h"
#include "platform/core/clock.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/project.h"
#include "platform/threads/semaphore.h"

#include <deque>

// A project in two steps. The first step prepares the extract for a child query. The second step evaluates the query
// and makes the row, when the consumer asks for it.
//
// The puller does the first step. Most rows take less time than a thread needs to hand them over, so it works on the
// consumer's thread at first. If rows prove to be slow, it gets its own thread, unless the helper forbids it, and runs
// some rows ahead of the consumer. Then it signals `ready` for each item that it queues, including ends of groups, and
// again at the end of the input. So if the queue is empty after a signal, the input has ended.

namespace {

struct PrefetchInfo
{
    quirnmem::OwnedRow in; // null if the first step has dropped the row
    uint64_t recordCount = 0;
    rtlRowBuilder extract;
};

class CQuirnServerPrefetchProjectActivity : public CQuirnServerActivity, private IRecordPullerCallback
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    ~CQuirnServerPrefetchProjectActivity() override { puller.endThread(); }

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        if (idx)
            throwInputOutOfBounds();
        CQuirnServerActivity::setInput(idx, newSourceIdx, borrowed);
        puller.setInput(this, newSourceIdx, borrowed);
    }
    void connectInputStreams(bool consumerOrdered) override
    {
        if (!inputStream) {
            puller.connectInputStreams(ctx, isInputOrdered(consumerOrdered, 0));
            inputStream = puller.queryStream();
        }
        CQuirnServerActivity::connectInputStreams(consumerOrdered);
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            std::unique_ptr<PrefetchInfo> item;
            if (!takeItem(item)) {
                eof = true;
                break;
            }
            if (!item) {
                if (std::exchange(anyThisGroup, false))
                    return nullptr;
                continue;
            }
            if (const void *row = item->in ? project(*item) : nullptr) {
                anyThisGroup = true;
                ++processed;
                return row;
            }
        }
        return nullptr;
    }
    void stop() override
    {
        puller.endThread();
        CQuirnServerActivity::stop();
    }
    void reset() override UNCHECKED_LOCKS // the puller has ended
    {
        CQuirnServerActivity::reset();
        puller.reset();
        pulled.clear();
        startFailure.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        eof = anyThisGroup = false;
        recordCount = 0;
        const unsigned flags = helper.getFlags();
        mayUseThread = !(flags & PPFsequential);
        isThreaded = mayUseThread && hasAny(puller.queryInput()->getSourceCharacteristics(), worthStartingEarly);
        returnRowsUnchanged = flags & PPFnulltransform;
        unsigned preload = helper.getLookahead();
        if (!preload)
            preload = unsigned(ctx->queryOptions().prefetchProjectPreload);
        taken = numReady = numSlow = 0;
        mostAhead = preload;
        ready.reinitialise(0);
        puller.start(parentExtractSize, parentExtract, paused, mayUseThread ? 0 : preload, !isThreaded, ctx);
        if (isThreaded)
            puller.expect(0, mostAhead);
    }

private:
    // ---- For the puller
    void processRow(const void *takenRow) override
    {
        quirnmem::OwnedRow row(takenRow);
        auto item = std::make_unique<PrefetchInfo>();
        ++recordCount;
        if (helper.preTransform(item->extract, row.get(), recordCount)) {
            item->in = std::move(row);
            item->recordCount = recordCount;
        }
        queueItem(std::move(item));
    }
    void processEOG() override
    {
        recordCount = 0;
        queueItem(nullptr);
    }
    void processDone() override
    {
        if (isThreaded)
            ready.signal();
    }
    void processPause() override { ready.signal(0); }
    void processGroup(const ConstPointerArray &, bool) override { throwInternalError(); }
    bool fireException(IException *e) override
    {
        if (isThreaded)
            ready.interrupt(linked(e));
        else
            startFailure.set(e);
        return true;
    }
    void queueItem(std::unique_ptr<PrefetchInfo> item)
    {
        {
            LockScope block(pulledCrit);
            pulled.push_back(std::move(item));
        }
        if (isThreaded)
            ready.signalOneOfMany();
    }

    // ---- For the consumer
    /// Returns false if the input has ended. A null item ends a group.
    bool takeItem(std::unique_ptr<PrefetchInfo> &item)
    {
        if (isThreaded) {
            if (!numReady)
                numReady = ready.takeMany();
            --numReady;
        } else {
            if (startFailure)
                throw startFailure.getLink();
            pullNext();
        }
        LockScope block(pulledCrit);
        if (pulled.empty())
            return false;
        item = std::move(pulled.front());
        pulled.pop_front();
        taken += item != nullptr;
        if (isThreaded && puller.needsExpect(taken))
            puller.expect(taken, mostAhead);
        return true;
    }
    /// Reads the next item. If many items take long, a thread reads the others.
    void pullNext()
    {
        if (!mayUseThread)
            return puller.pullRecords(1);
        constexpr uint64_t longNs = 20000;
        const uint64_t begun = cycleCount();
        puller.pullRecords(1);
        if (cyclesToNs(cycleCount() - begun) < longNs || ++numSlow <= 1 + taken / 16 || puller.atEOF())
            return;
        isThreaded = true;
        puller.startThread(ctx);
    }
    /// Returns null if the transform drops the row.
    const void *project(PrefetchInfo &item)
    {
        if (returnRowsUnchanged)
            return item.in.detach();
        IVundChildGraph *childQuery = helper.queryChildQuery();
        Owned<IOxtGraphResults> results(childQuery ? childQuery->evaluate(item.extract.size(), item.extract.bytes())
                                                   : nullptr);
        RtlDynamicRowBuilder builder(rowAllocator.get());
        size32_t size =
            wrapped([&] { return helper.transform(builder, item.in.get(), results.get(), item.recordCount); });
        return size ? builder.finish(size) : nullptr;
    }

    IHVundPrefetchProjectArg &helper = helperOf<IHVundPrefetchProjectArg>();
    bool mayUseThread = false;
    bool isThreaded = false; // whether the puller has its own thread
    bool returnRowsUnchanged = false;

    InterruptableSemaphore ready;
    unsigned numReady = 0;  // what the consumer has taken from `ready` for the next items
    unsigned mostAhead = 0; // number of rows that the puller may queue
    uint64_t taken = 0;     // number of these rows that the consumer has taken in this run
    uint64_t numSlow = 0;   // number of items that took long, before there was a thread
    Mutex pulledCrit;
    std::deque<std::unique_ptr<PrefetchInfo>> pulled GUARDED_BY(pulledCrit); // null entries end groups
    uint64_t recordCount = 0;        // number of input rows in the group; used by the puller only
    Linked<IException> startFailure; // if there is no thread: the failure of what was pulled at the start
    bool eof = false;
    bool anyThisGroup = false; // rows were returned since the last end of a group
    RecordPullerThread puller{false};
};

class CQuirnServerPrefetchProjectActivityFactory : public SimpleServerFactory<CQuirnServerPrefetchProjectActivity>
{
public:
    explicit CQuirnServerPrefetchProjectActivityFactory(const ActivityNode &node) : SimpleServerFactory(node)
    {
        optStableInput = false;
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerPrefetchProjectActivityFactory =
    createFactory<CQuirnServerPrefetchProjectActivityFactory>;
