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
// A thread of its own runs the loop ahead of the consumer, in passes of several iterations. For a pass, as many
// instances of the body are chained: each reads what the one before it gives, so that rows stream through all of them
// and no iteration waits for the end of another. The rows of a pass are carried to the next one; those of the last pass
// go to the consumer, as do the rows that the filter sends out of the loop. The thread waits while too many of them
// have not been taken.
//
// A body may leave some of its input unread. With a filter, those rows are read when the pass ends, because some of
// them leave the loop; without one they are released.

namespace {

class CQuirnServerParallelLoopActivity;

/// Rows on their way from one pass to the next. Filled by one thread, and read when that is done.
class CarriedRows : public CInterfaceOf<IEngineRowStream>
{
public:
    void append(const void *taken) { rows.enqueue(taken); }
    void clear() { rows.clear(); }
    const void *nextRow() override { return rows.ordinality() ? rows.dequeue() : nullptr; }
    void stop() override { clear(); } // else they would come with those of the pass after the next one
    void resetEOF() override {}

private:
    quirnmem::RowQueue rows;
};

/// What an iteration reads: without groups, and without the rows that leave the loop before it. If there is a filter, a
/// stop of the reader does not stop what comes before: see readRest.
class IterationInput : public CPseudoQuirnInput
{
public:
    /// Borrowed. `previous` is the output that the stream comes from if it has to be started.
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
    /// Sends the rows that the iteration has not read through the filter.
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
    unsigned counter = 0; // 0: no filter
    bool isStarted = false;
    bool eof = false;
};

/// Does the step. The first failure is kept, later ones are dropped.
template <class Step> void attempt(Owned<IException> &failure, Step step)
{
    Owned<IException> found;
    try {
        step();
    } catch (IException *e) {
        found.take(e);
    } catch (...) {
        found.take(makeError(errorInternal, "Unexpected exception caught in LoopExecutorThread::run"));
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

    // On the consumer's thread
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof)
            return nullptr;
        recordsReady.wait();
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

    // On the executor's thread and those of the bodies
    bool isStopping() const { return stopping.load(std::memory_order_relaxed); }
    bool entersIteration(unsigned counter, const void *row)
    {
        LockScope block(helperCrit);
        return helper.entersLoop(counter, row);
    }
    void enqueueResult(const void *taken);
    /// Whoever waits for the other side is told.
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

    InterruptableSemaphore readySpace;   // free places in `ready`
    InterruptableSemaphore recordsReady; // rows in `ready`, and one more at the end
    quirnmem::SharedRowQueue ready;      // for the consumer
    std::atomic<bool> stopping{false};   // nobody wants further rows
    Mutex helperCrit;                    // the helper's filter
    Mutex startStopCrit;                 // doStart and stop

    // The executor's
    unsigned numParallel = 1;        // iterations in a pass
    IArrayOf<IActivityGraph> bodies; // by position in a pass, made when first needed and kept
    CarriedRows carried[2];          // one is read while the other is filled
    Executor executor{*this};
};

// ---- Iterations --------------------------------------------------------------------------------------------------

/// When the loop is stopped early, all bodies find their input at its end and finish soon.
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

/// The activities of a pass call each other on one stack.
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
        // Rows that leave the loop come before those that went through a single iteration, as in a sequential loop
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

/// Iterations done + 1 to done + num. Without a target, rows go to the consumer.
void CQuirnServerParallelLoopActivity::executePass(IEngineRowStream &source, unsigned done, unsigned num,
                                                   CarriedRows *target)
{
    IArrayOf<IterationInput> inputs; // of each body, then the pass's output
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

    // Also after a failure, which reaches the consumer. From the last body on: each one's threads read from the body
    // before it.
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

/// Returns the body's output, which is not started yet.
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

/// The first body is the activity's child graph, and counted as such. The others add to its figures.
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
