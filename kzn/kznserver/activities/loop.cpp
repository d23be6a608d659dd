/*
 * Sends rows through a loop body again and again until a count, the helper or the body itself ends
 * the loop. The base class prepares what a start needs: the iteration limit, the extract for the
 * body and, if asked for, the counter row. In the sequential form, makeNext() pulls rows first
 * from the input and then from the last output, and gathers those that must go round again. When a
 * pass runs out of rows, continueAtEndOfStream() either ends the loop or runs the body, whose
 * output feeds the next pass.
 */
#include "kzn/kznserver/activities/loop.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/inputadaptors.h"

// LOOP, and its sequential form: one iteration runs after another, on the consumer's thread.

// ---- What both forms have in common ------------------------------------------------------------------------------

std::unique_ptr<CGraphResult> createCounterResult(IEngineRowAllocator &counterAllocator, unsigned counter)
{
    RtlDynamicRowBuilder row(&counterAllocator);
    memcpy(row.row(), &counter, sizeof counter);
    RtlLinkedDatasetBuilder rows(&counterAllocator);
    rows.append(row.finish(sizeof counter));
    return std::make_unique<CGraphResult>(rows);
}

CQuirnServerLoopActivity::CQuirnServerLoopActivity(IQuirnAgentContext *ctx,
                                                   const CQuirnServerLoopActivityFactory *factory,
                                                   IProbeManager *probeManager)
    : CQuirnServerActivity(ctx, factory, probeManager), loopGraphId(factory->loopGraphId), flags(factory->flags)
{
}

void CQuirnServerLoopActivity::onCreate(IHVundArg *newColocalParent)
{
    CQuirnServerActivity::onCreate(newColocalParent);
    if (flags & LFcounter)
        counterAllocator.take(
            createRowAllocator(static_cast<const CQuirnServerLoopActivityFactory *>(factory)->counterMeta.get()));
}

void CQuirnServerLoopActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    eof = false;
    CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    // A negative count means no iterations. Without the clamp, -1 would turn into 4294967295 as an
    // unsigned number.
    maxIterations = unsigned(std::max(0, helper.getIterationCount()));
    loopExtract.clear();
    helper.buildParentExtract(loopExtract);
}

void CQuirnServerLoopActivity::stop()
{
    loopExtract.clear();
    CQuirnServerActivity::stop();
}

void CQuirnServerLoopActivity::setCounterResult(IQuirnServerChildGraph &body, unsigned counter) const
{
    if (flags & LFcounter)
        body.setInputResult(counterResult, createCounterResult(*counterAllocator, counter));
}

// ---- One iteration after another ---------------------------------------------------------------------------------

namespace {

/// The rows of an iteration, for bodies that read them as a stream.
class CollectedRows : public CPointerArrayQuirnInput
{
public:
    explicit CollectedRows(IOutputMetaData *meta) : meta(meta) {}
    IOutputMetaData *queryOutputMeta() const override { return meta; }

private:
    IOutputMetaData *const meta;
};

class CQuirnServerSequentialLoopActivity : public ReturnsBatches<CQuirnServerLoopActivity>
{
public:
    using ReturnsBatches::ReturnsBatches;

    void onCreate(IHVundArg *newColocalParent) override
    {
        ReturnsBatches::onCreate(newColocalParent);
        loopQuery.set(ctx->queryChildGraph(loopGraphId));
    }
    void stop() override
    {
        // A reader may stop in the middle of a pass, so rows can be waiting in both places.
        collected.clear();
        output.rows.clear();
        if (loopQuery)
            loopQuery->reset(); // it may have been ready to restart
        ReturnsBatches::stop();
    }

protected:
    const void *makeNext() override
    {
        unsigned emptyIterations = 0;
        for (; !eof; checkStep()) {
            quirnmem::OwnedRow row(readsInput ? nextUngrouped(*inputStream) : nextOutput());
            if (!row)
                continueAtEndOfStream(emptyIterations);
            else if (finishedLooping || !entersIteration(row.get())) {
                // Rows that the filter turns away leave at once, before the iteration runs, so
                // they can come out ahead of rows that go round again.
                ++processed;
                return row.detach();
            } else
                collected.append(row.detach());
        }
        return nullptr;
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        ReturnsBatches::doStart(parentExtractSize, parentExtract, paused);
        // If no iteration is due, the flag is set from the beginning: the input rows then pass
        // straight through, and their end sets `eof`.
        finishedLooping =
            (getKind() == VAKloopcount && !maxIterations) || ((flags & LFnewloopagain) && !helper.runsFirstIteration());
        loopCounter = 1;
        readsInput = true;
    }

private:
    // Tests with the number of the iteration that is about to run. Rows that iteration 1 made are
    // tested with 2, as the counter has moved on by then.
    bool entersIteration(const void *row) { return !(flags & LFfiltered) || helper.entersLoop(loopCounter, row); }

    // Called when a pass has run out of rows. For a counted loop with a limit of 2, the first call
    // runs iteration 1 and moves the counter to 2; the second runs iteration 2 and moves it to 3,
    // which exceeds the limit. The rows of that output are then returned, and the third call sets
    // `eof`.
    void continueAtEndOfStream(unsigned &emptyIterations)
    {
        if (finishedLooping || (getKind() == VAKlooprow && !collected.length())) {
            eof = true;
            return;
        }
        bool asksHelper = getKind() == VAKloopdataset && !(flags & LFnewloopagain);
        if (asksHelper && !helper.continueLoop(loopCounter, unsigned(collected.length()), collected.begin())) {
            finishedLooping = true;
            readsInput = false;
            // The helper has declined another iteration, so the gathered rows are the final
            // result. `output` is used up by now, so the swap leaves `collected` empty.
            output.rows.swap(collected);
            return;
        }
        checkProgress(emptyIterations);
        ctx->checkAbort(); // the steps of the body ask the reader's run
        try {
            executeIteration();
        } catch (IException *e) {
            throw makeWrappedException(e);
        }
        ++loopCounter;
        if (getKind() == VAKloopcount && loopCounter > maxIterations)
            finishedLooping = true;
    }

    /// Throws if the loop has run for too long without rows: it would never end.
    void checkProgress(unsigned &emptyIterations) const
    {
        if (collected.length()) {
            emptyIterations = 0;
            return;
        }
        if (++emptyIterations > maxEmptyLoopIterations)
            throwErrorf(errorEmptyLoop, "Executed LOOP with empty input and output %u times", emptyIterations);
        if (emptyIterations % 32 == 0)
            CTXLOG("Executing LOOP with empty input and output %u times", emptyIterations);
    }

    void executeIteration()
    {
        IQuirnServerChildGraph &body = *loopQuery->queryLoopGraph();
        runLoopBody(body, *this, "Exception thrown in loop body - cleaning up", [&] {
            auto input = createGraphResult(collected, *this);
            if (flags & LFparallel) {
                // The stream reads the rows through pointers taken from `input`, so it has to be
                // set up before `input` is moved away below.
                rowsAsStream.init(size_t(input->end() - input->begin()),
                                  reinterpret_cast<const void *const *>(input->begin()));
                body.querySetInputResult(inputResult, 0, &rowsAsStream);
            }
            body.setInputResult(inputResult, std::move(input)); // this keeps the rows during the iteration
            setCounterResult(body, loopCounter);
            const bool asksBody = flags & LFnewloopagain;
            // If this returns true, `output` has the rows and execute() is not needed. This way is
            // closed when the body also has to deliver its continue flag, since that is read from
            // the results.
            if (!asksBody && body.executeOutput(outputResult, loopExtract.size(), loopExtract.bytes(), output))
                return;
            CGraphResults &results = body.execute(loopExtract.size(), loopExtract.bytes());
            if (asksBody)
                finishedLooping = !getContinueFlag(results.find(helper.getContinueSequence()));
            // The results come from the body, so the rows are taken before runLoopBody() cleans it
            // up.
            results.takeRows(outputResult, output.rows);
        });
        readsInput = false;
    }
    static bool getContinueFlag(const CGraphResult &result)
    {
        // The flag is the first byte of the first row, and nonzero means another iteration. A body
        // that returns no row for it fails here instead of quietly ending the loop.
        const byte *row = result.begin() == result.end() ? nullptr : *result.begin();
        REQUIRE_AS(row, "row");
        return *row;
    }
    const void *nextOutput()
    {
        const void *row = nullptr;
        // Skips the ends of groups, so that a null result can only mean that the output is used
        // up.
        while (!row && output.rows.length()) // nulls end groups
            row = output.rows.takeFirst();
        return row;
    }

    Linked<IActivityGraph> loopQuery;
    bool readsInput = false;      // the rows come from the input; afterwards, they come from `output`
    RowCollector output;          // of the last iteration
    quirnmem::RowArray collected; // rows for the next iteration
    CollectedRows rowsAsStream{meta};
    unsigned loopCounter = 0;     // number of the next iteration
    bool finishedLooping = false; // the rows that come now are the output
};

} // namespace

// ---- The factory -------------------------------------------------------------------------------------------------

CQuirnServerLoopActivityFactory::CQuirnServerLoopActivityFactory(const ActivityNode &node)
    : CQuirnServerActivityFactory(node), loopGraphId(node.loopGraphId()),
      flags(askFixedFlags<&IHVundLoopArg::getFlags>()), counterMeta(new CCounterRowMetaData)
{
    // Iterations can be chained only if their number is known
    isParallel = (flags & LFparallel) && kind == VAKloopcount && !(flags & LFnewloopagain);
}

// The form was settled in the constructor. A loop with LFparallel whose number of iterations is
// open still gets the sequential form, which then offers the body its rows as a stream.
IQuirnServerActivity *CQuirnServerLoopActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                      IProbeManager *probeManager) const
{
    return isParallel ? createQuirnServerParallelLoopActivity(ctx, this, probeManager)
                      : new CQuirnServerSequentialLoopActivity(ctx, this, probeManager);
}

ServerActivityCreator *const createQuirnServerLoopActivityFactory = createFactory<CQuirnServerLoopActivityFactory>;
