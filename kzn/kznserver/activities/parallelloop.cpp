#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities/loop.h"
#include "kzn/kznserver/inputadaptors.h"
#include "kzn/kznserver/mergedstats.h"
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/recordpuller.h"
#include "platform/rowmem/rowqueue.h"

// The parallel form of a counted LOOP.
//
// A separate thread runs the loop ahead of the consumer, in passes of several iterations. For each pass, one instance
// of the body per iteration is connected to a chain. Each instance reads the output of the one before it, so rows
// stream through all of them, and no iteration waits for the end of another.
//
// The rows of a pass are carried to the next pass. The rows of the last pass go to the consumer, and so do the rows
// that the filter sends out of the loop. The thread waits while too many rows are waiting for the consumer.
//
// A body may leave some of its input unread. If there is a filter, these rows are read when the pass ends, because some
// of them leave the loop. Without a filter they are released.

namespace {

class CQuirnServerParallelLoopActivity;

/// Carries rows from one pass to the next. One thread fills it, and it is read after that.
class CarriedRows : public CInterfaceOf<IEngineRowStream>
{
public:
    void append(const void *taken) { rows.append(taken); }
    void clear() { rows.clear(); }
    const void *nextRow() override { return rows.length() ? rows.takeFirst() : nullptr; }
    void stop() override { clear(); } // otherwise, these rows would reappear two passes later
    void resetEOF() override {}

private:
    quirnmem::RowArray rows;
};

/// The input of an iteration: it has no groups, and no rows that leave the loop before the iteration. If there is a
/// filter, stopping the reader does not stop what comes before: see readRest.
class IterationInput : public CPseudoQuirnInput
{
public:
    /// Borrows all arguments. `previous` is the output that has to be started for the stream, or null if the stream
    /// runs already.
    IterationInput(CQuirnServerParallelLoopActivity &loop, IFinalQuirnInput *previous, IEngineRowStream &stream)
        : loop(loop), previous(previous), stream(stream)
    {
    }
    void filterFor(unsigned iteration) { counter = iteration; }
    bool isFiltered() const { return counter != 0; }

    const void *nextRow() override;
    void stop() override
    {
        if (!isFiltered())
            close();
    }
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        isStarted = true;
        if (previous)
            previous->start(parentExtractSize, parentExtract, paused);
    }
    /// Passes the rows that the iteration has not read through the filter.
    void readRest(const rtlRowBuilder &extract)
    {
        if (!isStarted)
            start(extract.size(), extract.bytes(), false);
        while (const quirnmem::OwnedRow row{nextRow()}) {
        }
    }
    void close() { stream.stop(); }
    uint64_t queryTotalCycles() const override { return previous ? previous->queryTotalCycles() : 0; }
    IOutputMetaData *queryOutputMeta() const override;

private:
    CQuirnServerParallelLoopActivity &loop;
    IFinalQuirnInput *const previous;
    IEngineRowStream &stream;
    unsigned counter = 0; // number of the iteration; 0 if there is no filter
    bool isStarted = false;
    bool eof = false;
};

/// Runs a step. The first failure is kept, and later ones are dropped.
template <class Step> void attempt(Owned<IException> &failure, Step step)
{
    Owned<IException> found;
    try {
        step();
    } catch (...) {
        found.take(takeCaught(errorInternal, "Unexpected exception caught in LoopExecutorThread::run"));
    }
    if (!failure)
        failure = std::move(found);
}

class CQuirnServerParallelLoopActivity : public CQuirnServerLoopActivity, public IExceptionHandler
{
public:
    using CQuirnServerLoopActivity::CQuirnServerLoopActivity;
    ~CQuirnServerParallelLoopActivity() override { endExecutor(); }

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        if (idx)
            throwInputOutOfBounds();
        CQuirnServerLoopActivity::setInput(idx, newSourceIdx, borrowed);
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerLoopActivity::onCreate(newColocalParent);
        bodies.clear();
        bodies.append(linked(ctx->queryChildGraph(loopGraphId)));
    }
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override;

    // These run on the consumer's thread
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        while (!recordsReady.wait(runCheckMs))
            checkAbort();
        const void *row;
        if (!ready.dequeue(row)) {
            eof = true;
            return nullptr;
        }
        readySpace.signal();
        ++processed;
        return row;
    }
    void stop() override
    {
        endExecutor();
        CQuirnServerLoopActivity::stop();
    }
    void reset() override
    {
        CQuirnServerLoopActivity::reset();
        releaseRows();
    }

    // These run on the executor's thread and on threads of the bodies
    bool isStopping() const { return stopping.load(std::memory_order_relaxed); }
    bool entersIteration(unsigned counter, const void *row)
    {
        LockScope block(helperCrit);
        return helper.entersLoop(counter, row);
    }
    void enqueueResult(const void *taken);
    /// Wakes both sides, if they are waiting for each other.
    bool fireException(IException *e) override
    {
        readySpace.interrupt(linked(e));
        recordsReady.interrupt(linked(e));
        return true;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        LockScope block(startStopCrit);
        stopping = false;
        readySpace.reinitialise(std::max(1u, parallelLoopFlowLimit.get()));
        recordsReady.reinitialise(0);
        CQuirnServerLoopActivity::doStart(parentExtractSize, parentExtract, paused);
        numParallel = std::clamp(helper.getParallelIterations(), 1u, longestPass());
        StringBuffer prefix("[");
        ctx->getLogPrefix(prefix).append("] ");
        executor.start(prefix.text(), true);
    }

private:
    class Executor : public RestartableThread
    {
    public:
        explicit Executor(CQuirnServerParallelLoopActivity &loop) : RestartableThread("LoopExecutorThread"), loop(loop)
        {
        }
        int run() override
        {
            Owned<IException> failure;
            attempt(failure, [&] { loop.executeLoop(); });
            if (failure)
                loop.fireException(failure.get());
            return 0;
        }

    private:
        CQuirnServerParallelLoopActivity &loop;
    };

    void endExecutor()
    {
        LockScope block(startStopCrit);
        stopping = true;
        fireException(nullptr);
        executor.giveUp();
        executor.join();
    }
    void releaseRows()
    {
        ready.clear();
        for (CarriedRows &rows : carried)
            rows.clear();
    }

    unsigned longestPass() const;
    void executeLoop();
    void executePass(IEngineRowStream &source, unsigned done, unsigned num, CarriedRows *target);
    void chainBodies(IArrayOf<IterationInput> &inputs, unsigned done, unsigned num);
    IFinalQuirnInput *bindBody(unsigned position, IterationInput &source, unsigned counter);
    void forwardRows(IterationInput &output, CarriedRows *target);

    InterruptableSemaphore readySpace;   // number of free places in `ready`
    InterruptableSemaphore recordsReady; // number of rows in `ready`, plus one at the end
    quirnmem::SharedRowQueue ready;      // rows for the consumer
    std::atomic<bool> stopping{false};   // nobody wants more rows
    Mutex helperCrit;                    // held while the helper's filter is called
    Mutex startStopCrit;                 // held during doStart and stop

    // These are used by the executor only
    unsigned numParallel = 1;        // number of iterations in a pass
    IArrayOf<IActivityGraph> bodies; // by position in a pass; created when first needed, and kept
    CarriedRows carried[2];          // one is read while the other one is filled
    Executor executor{*this};
};

// ---- Iterations --------------------------------------------------------------------------------------------------

/// If the loop is stopped early, all bodies reach the end of their input, and finish soon.
const void *IterationInput::nextRow()
{
    while (!eof) {
        quirnmem::OwnedRow row(loop.isStopping() ? nullptr : nextUngrouped(stream));
        if (!row)
            eof = true;
        else if (!counter || loop.entersIteration(counter, row.get()))
            return row.detach();
        else
            loop.enqueueResult(row.detach());
    }
    return nullptr;
}

IOutputMetaData *IterationInput::queryOutputMeta() const { return loop.queryOutputMeta(); }

/// Limits the length of a pass, because all its activities call each other on one stack.
unsigned CQuirnServerParallelLoopActivity::longestPass() const
{
    constexpr unsigned mostActivities = 1000;
    unsigned childId;
    for (unsigned i = 0; const ActivityArray *body = factory->queryChildQuery(i, childId); ++i)
        if (childId == loopGraphId)
            return std::max(1u, mostActivities / std::max(1u, body->ordinality()));
    return 1;
}

void CQuirnServerParallelLoopActivity::executeLoop()
{
    IEngineRowStream *source = inputStream;
    unsigned done = 0, passes = 0;
    do {
        ctx->checkAbort();
        unsigned num = std::min(numParallel, maxIterations - done);
        bool isLast = done + num == maxIterations;
        // Rows that leave the loop have to come before rows that went through a single iteration, as in a sequential
        // loop
        bool isCarried = !isLast || ((flags & LFfiltered) && num == 1);
        CarriedRows &target = carried[passes++ % 2];
        executePass(*source, done, num, isCarried ? &target : nullptr);
        source = &target;
        done += num;
    } while (done < maxIterations && !isStopping());
    while (const void *row = isStopping() ? nullptr : carried[(passes - 1) % 2].nextRow())
        enqueueResult(row);
    recordsReady.signal();
}

/// Runs the iterations from done + 1 to done + num. Without a target, the rows go to the consumer.
void CQuirnServerParallelLoopActivity::executePass(IEngineRowStream &source, unsigned done, unsigned num,
                                                   CarriedRows *target)
{
    IArrayOf<IterationInput> inputs; // the input of each body, then the output of the pass
    inputs.append(new IterationInput(*this, nullptr, source));
    Owned<IException> failure;
    attempt(failure, [&] {
        chainBodies(inputs, done, num);
        forwardRows(*inputs.item(num), target);
        for (unsigned i = num; i--;) {
            inputs.item(i + 1)->close(); // ends the threads of the body that reads input i
            if (inputs.item(i)->isFiltered())
                inputs.item(i)->readRest(loopExtract);
        }
    });

    // Do this after a failure, too; the consumer gets the failure. Begin with the last body, because the threads of
    // each body read from the body before it.
    for (unsigned i = inputs.length(); i--;)
        attempt(failure, [&] { inputs.item(i)->close(); });
    for (unsigned i = std::min({num, inputs.length(), bodies.length()}); i--;) {
        IQuirnServerChildGraph &body = *bodies.item(i)->queryLoopGraph();
        attempt(failure, [&] { body.afterExecute(); });
        attempt(failure, [&] { body.querySetInputResult(inputResult, 0, nullptr); });
    }
    if (failure)
        throw failure.detach();
}

void CQuirnServerParallelLoopActivity::chainBodies(IArrayOf<IterationInput> &inputs, unsigned done, unsigned num)
{
    for (unsigned i = 0; i < num; ++i) {
        unsigned counter = done + i + 1;
        if (flags & LFfiltered)
            inputs.item(i)->filterFor(counter);
        IFinalQuirnInput *output = bindBody(i, *inputs.item(i), counter);
        inputs.append(new IterationInput(*this, output, *connectSingleStream(ctx, output, 0, true)));
    }
}

/// Connects a body to its input. Returns its output, which is not started yet.
IFinalQuirnInput *CQuirnServerParallelLoopActivity::bindBody(unsigned position, IterationInput &source,
                                                             unsigned counter)
{
    if (position == bodies.length())
        bodies.append(factory->createChildGraph(ctx, basehelper.get(), loopGraphId, this, probeManager));
    IQuirnServerChildGraph &body = *bodies.item(position)->queryLoopGraph();
    body.beforeExecute();
    if (!body.querySetInputResult(inputResult, 0, &source))
        throwInternalError();
    setCounterResult(body, counter);
    return body.selectOutput(outputResult);
}

void CQuirnServerParallelLoopActivity::forwardRows(IterationInput &output, CarriedRows *target)
{
    output.start(loopExtract.size(), loopExtract.bytes(), false);
    while (const void *row = output.nextRow()) {
        if (target)
            target->append(row);
        else
            enqueueResult(row);
    }
}

void CQuirnServerParallelLoopActivity::enqueueResult(const void *taken)
{
    constexpr unsigned waitBetweenLinesMs = 1000;
    quirnmem::OwnedRow row(taken);
    while (!readySpace.wait(waitBetweenLinesMs))
        CTXLOG("Blocked waiting for space in loop %p activity id: %u output queue: %u records in queue", this,
               activityId, ready.ordinality());
    ready.enqueue(row.detach());
    recordsReady.signal();
}

/// Adds the statistics of the other bodies. The first body is the activity's child graph, and is counted as such.
void CQuirnServerParallelLoopActivity::gatherStatistics(IStatisticGatherer *statsBuilder) const
{
    CQuirnServerLoopActivity::gatherStatistics(statsBuilder);
    for (unsigned i = 1; i < bodies.length(); ++i)
        gatherMerged(*bodies.item(i), statsBuilder);
}

} // namespace

IQuirnServerActivity *createQuirnServerParallelLoopActivity(IQuirnAgentContext *ctx,
                                                            const CQuirnServerLoopActivityFactory *factory,
                                                            IProbeManager *probeManager)
{
    return new CQuirnServerParallelLoopActivity(ctx, factory, probeManager);
}
