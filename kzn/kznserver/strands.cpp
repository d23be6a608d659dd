/*
 * Runs an activity as one or more parallel strands and connects them to the input and the
 * consumer. getOutputStreams() settles the number of strands, makes them once and hands out their
 * streams, with a junction if the rows have to be combined again. With an input, rows may pass
 * through a splitter into the strands; the strands of a source make the rows themselves and may
 * send them on through sourceJunction. Strands and junctions are kept for later runs: doStart()
 * starts them, and reset() may follow only when each strand has stopped.
 */
#include "kzn/kznserver/strands.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/threads/cpu.h"
#include "platform/workunit/workunit.h"

StrandOptions::StrandOptions(const IPropertyTree &graphNode)
    : numStrands(unsigned(graphNode.readInt("att[@name='parallel']/@value"))),
      blockSize(unsigned(graphNode.readInt("hint[@name='strandblocksize']/@value")))
{
    constexpr unsigned mostStrands = 1024;
    // The cast turns a negative number into a huge one, -1 into 4294967295, so one comparison
    // catches it as well as anything above 1024; 1024 itself is kept.
    if (numStrands > mostStrands) // -1 also means as many as there are processors
        numStrands = getAffinityCpus();
}

// Each field is filled in separately: 4 strands with block size 0 stay 4 and take only the run's
// block size. If the run says 0 too, the field remains undecided.
StrandOptions::StrandOptions(const StrandOptions &other, IQuirnAgentContext *ctx)
    : numStrands(other.numStrands ? other.numStrands : ctx->queryOptions().forceNumStrands),
      blockSize(other.blockSize ? other.blockSize : ctx->queryOptions().strandBlockSize)
{
}

// ---- One strand --------------------------------------------------------------------------------------------------

StrandProcessor::StrandProcessor(CQuirnServerStrandedActivity &parent, IEngineRowStream *inputStream,
                                 bool needsAllocator)
    : parent(parent), inputStream(inputStream), timeActivities(parent.queryContext()->queryOptions().timeActivities)
{
    activityStats.owner = static_cast<const IQuirnServerActivity *>(&parent);
    if (needsAllocator)
        rowAllocator.take(parent.createStrandAllocator());
}

void StrandProcessor::stop()
{
    // A repeated stop must not reach the parent, which would count another strand as finished.
    // reset() clears the flag for the next run.
    if (std::exchange(stopped, true))
        return;
    parent.safeStop(inputStream); // even if this fails, the activity has to wait for one strand less
    parent.stop();
}

// ---- Making the strands ------------------------------------------------------------------------------------------

IStrandJunction *CQuirnServerStrandedActivity::getOutputStreams(IQuirnAgentContext *, unsigned idx,
                                                                UnownedArrayOf<IEngineRowStream> &streams,
                                                                const StrandOptions *consumerOptions,
                                                                bool consumerOrdered,
                                                                IOrderedCallbackCollection *orderedCallbacks)
{
    REQUIRE_AS(idx == 0, "idx == 0");
    REQUIRE_AS(!strands.ordinality(), "strands.empty()");
    for (const Dependency &dependency : dependencies)
        dependency.activity->connectInputStreams(true);
    connected = true;

    bool inputOrdered = isInputOrdered(consumerOrdered, 0);
    if (consumerOptions)
        strandOptions.agreeWith(*consumerOptions);

    Owned<IStrandJunction> recombiner(input ? connectStrands(inputOrdered, orderedCallbacks)
                                            : createSourceStrands(inputOrdered, consumerOptions, orderedCallbacks));
    if (recombiner && !meta.isGrouped())
        recombiner->forgetGroups();
    for (unsigned i = 0; i < strands.ordinality(); ++i)
        streams.append(sourceJunction ? sourceJunction->queryOutputStream(i) : strands.item(i));
    if (traceStrands)
        CTXLOG("Executing activity %u with %u strands", activityId, strands.ordinality());
    return recombiner.detach();
}

// A count of 1 on either side leaves these options untouched. An undecided count takes both fields
// from the consumer. Otherwise the larger count wins and the own block size stays: 2 against a
// consumer's 8 becomes 8.
void StrandOptions::agreeWith(const StrandOptions &consumer)
{
    if (consumer.numStrands == 1 || numStrands == 1)
        return;
    if (!numStrands)
        *this = consumer;
    else
        numStrands = std::max(numStrands, consumer.numStrands);
}

/// Returns the junction that combines the rows of the strands, or null if none is needed.
IStrandJunction *CQuirnServerStrandedActivity::connectStrands(bool inputOrdered,
                                                              IOrderedCallbackCollection *orderedCallbacks)
{
    if (strandOptions.numStrands == 1) {
        strands.append(createStrandProcessor(connectSingleStream(ctx, input, sourceIdx, junction, inputOrdered)));
        return nullptr;
    }
    UnownedArrayOf<IEngineRowStream> inputs;
    Owned<IStrandJunction> recombiner(
        input->getOutputStreams(ctx, sourceIdx, inputs, &strandOptions, inputOrdered, orderedCallbacks));
    // The number of streams from the input decides, unless it is one: with 4 strands wanted and 3
    // streams delivered, there are 3 strands. A single stream is split only if a count was set.
    // The input's recombiner is passed on, because the rows are still apart behind these strands.
    if (inputs.length() != 1 || !strandOptions.numStrands) {
        // Set before the strands are made, because createStrandAllocator() reads it to choose
        // their heaps.
        strandOptions.numStrands = inputs.length();
        for (IEngineRowStream *stream : inputs)
            strands.append(createStrandProcessor(stream));
        return recombiner.detach();
    }

    REQUIRE_AS(!recombiner, "recombiner == NULL");
    quirnmem::IRowManager &rowManager = ctx->queryRowManager();
    // To restore the order later, splitter and recombiner are made as a pair by one branch.
    // Without order, a splitter is enough and the consumer gets no recombiner.
    if (inputOrdered) {
        constexpr bool isSource = false;
        branch.take(createStrandBranch(rowManager, strandOptions.numStrands, strandOptions.blockSize, true,
                                       input->queryOutputMeta()->isGrouped(), isSource, orderedCallbacks));
        splitter.take(branch->getInputJunction());
        recombiner.take(branch->getOutputJunction());
    } else {
        splitter.take(createStrandJunction(rowManager, 1, strandOptions.numStrands, strandOptions.blockSize, false));
    }
    splitter->setInputStream(0, inputs.item(0));
    for (unsigned i = 0; i < strandOptions.numStrands; ++i)
        strands.append(createStrandProcessor(splitter->queryOutputStream(i)));
    return recombiner.detach();
}

// An undecided count gives one strand. One strand, or rows in no order, need no junction. For
// ordered rows, a consumer without options gets a junction from `num` strands to one stream; a
// consumer with options reads the outputs of sourceJunction instead of the strands.
IStrandJunction *CQuirnServerStrandedActivity::createSourceStrands(bool inputOrdered,
                                                                   const StrandOptions *consumerOptions,
                                                                   IOrderedCallbackCollection *orderedCallbacks)
{
    unsigned num = std::max(strandOptions.numStrands, 1u);
    for (unsigned i = 0; i < num; ++i)
        strands.append(createStrandSourceProcessor(inputOrdered));
    if (num == 1 || !inputOrdered)
        return nullptr;

    quirnmem::IRowManager &rowManager = ctx->queryRowManager();
    if (!consumerOptions)
        return createStrandJunction(rowManager, num, 1, strandOptions.blockSize, true);

    constexpr bool isSource = true;
    branch.take(createStrandBranch(rowManager, num, strandOptions.blockSize, true, queryOutputMeta()->isGrouped(),
                                   isSource, orderedCallbacks));
    sourceJunction.take(branch->getInputJunction());
    Owned<IStrandJunction> recombiner(branch->getOutputJunction());
    // Exactly one of the two must exist: with callbacks the branch gives no recombiner, without
    // them it has to give one.
    REQUIRE_AS(!orderedCallbacks == bool(recombiner),
               "(orderedCallbacks && !recombiner) || (!orderedCallbacks && recombiner)");
    for (unsigned i = 0; i < num; ++i)
        sourceJunction->setInputStream(i, strands.item(i));
    return recombiner.detach();
}

IEngineRowAllocator *CQuirnServerStrandedActivity::createStrandAllocator() const
{
    // A single strand shares its heap with no other strand, so it does not need one of its own. The run keeps each
    // separate heap until it ends, and may create this activity thousands of times.
    bool hasOthers = strandOptions.numStrands > 1;
    return createRowAllocatorEx(queryOutputMeta(), hasOthers ? quirnmem::QHFunique : quirnmem::QHFnone);
}

// ---- A run -------------------------------------------------------------------------------------------------------

void CQuirnServerStrandedActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    // Starting follows the rows: the splitter before the strands that read from it, sourceJunction
    // after the strands that feed it.
    startJunction(splitter.get());
    for (StrandProcessor *strand : strands) {
        strand->start();
        // Counted only after start() has returned, so that a strand whose start fails is not
        // waited for.
        ++active;
    }
    startJunction(sourceJunction.get());
}

// Lowers the count but not below 0, where a plain decrement would wrap. A failed exchange reloads
// `running`, so three strands that stop at once see 3, 2 and 1, and the one that sees 1 stops the
// activity. A call while no strand is active stops it too.
void CQuirnServerStrandedActivity::stop()
{
    unsigned running = active;
    while (running && !active.compare_exchange_weak(running, running - 1))
        ;
    if (running <= 1)
        CQuirnServerActivity::stop();
}

void CQuirnServerStrandedActivity::reset()
{
    REQUIRE_AS(active == 0, "active==0");
    CQuirnServerActivity::reset();
    for (StrandProcessor *strand : strands)
        strand->reset();
    resetJunction(splitter.get());
    resetJunction(sourceJunction.get());
}

void CQuirnServerStrandedActivity::requestAbort()
{
    for (StrandProcessor *strand : strands)
        strand->requestAbort();
}

const void *CQuirnServerStrandedActivity::nextRow() { throwInternalError(); }

// ---- Statistics --------------------------------------------------------------------------------------------------

uint64_t CQuirnServerStrandedActivity::queryTotalCycles() const
{
    // Strands that run at the same time each add their full time, so the total can exceed the
    // elapsed time.
    uint64_t total = startCyclesWithoutRows;
    for (const StrandProcessor *strand : strands)
        total += strand->queryTimings().totalCycles;
    return total;
}

unsigned CQuirnServerStrandedActivity::getTotalRowsProcessed() const
{
    unsigned total = 0;
    for (const StrandProcessor *strand : strands)
        total += strand->getRowsProcessed();
    return total;
}

void CQuirnServerStrandedActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    for (const StrandProcessor *strand : strands)
        strand->gatherStrandStats(merged);
    CQuirnServerActivity::gatherStats(merged);
}

void CQuirnServerStrandedActivity::addTimes(ActivityFigures &run) const
{
    for (const StrandProcessor *strand : strands)
        strand->queryTimings().addTo(run);
    CQuirnServerActivity::addTimes(run);
}

void CQuirnServerStrandedActivity::updateEdgeStats(IStatisticGatherer *statsBuilder) const
{
    // Rows are counted in the strands, so their sum is reported for the single output, number 0.
    if (statsBuilder)
        addEdgeStats(statsBuilder, 0, numStarts, getTotalRowsProcessed(), numStrands());
}
