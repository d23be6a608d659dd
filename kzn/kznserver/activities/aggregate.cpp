#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/strands.h"
#include "platform/core/caught.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/streams/aggregator.h"
#include "platform/workunit/workunit.h"

// AGGREGATE, COUNT and EXISTS: return one row for the whole input, or for each of its groups.
//
// An ungrouped input whose order does not matter may be read in several strands. Each strand then aggregates its own
// part on its own thread. The consumer's thread waits for all of them and merges their results.

namespace {

class AggregateProcessor : public StrandProcessor, public IStrandThreaded
{
public:
    AggregateProcessor(CQuirnServerStrandedActivity &parent, IEngineRowStream *inputStream, IHVundAggregateArg &helper,
                       bool isInputGrouped, bool abortEarly)
        : StrandProcessor(parent, inputStream, true), helper(helper), isInputGrouped(isInputGrouped),
          abortEarly(abortEarly)
    {
    }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return eof || isAborting() ? nullptr : aggregateGroup(!isInputGrouped);
    }
    void reset() override
    {
        StrandProcessor::reset();
        total.drop();
        groups.clear();
        eof = false;
    }

    // Runs on the strand's own thread
    void threadmain() override
    {
        struct StopsInput
        {
            ~StopsInput() { strand.stopInput(); }
            AggregateProcessor &strand;
        } whateverHappens{*this};
        ActivityTimer timer(activityStats, timeActivities);
        constexpr bool evenWithoutRows = false;
        addGroup(evenWithoutRows);
    }
    void stopStream() override { requestAbort(); } // the strand is reading its input, and stops it itself

    /// Stops the input of a strand that has ended or never ran.
    void stopInput()
    {
        if (!std::exchange(stopped, true))
            parent.safeStop(inputStream);
    }
    /// Returns what threadmain has built. It has no row if the strand had none.
    AggregateRowBuilder &queryTotal() { return total; }

private:
    const void *aggregateGroup(bool evenWithoutRows)
    {
        return addGroup(evenWithoutRows) ? wrapped([&] { return total.finishRow(); }) : nullptr;
    }
    bool addGroup(bool evenWithoutRows)
    {
        constexpr bool areKept = false;
        BatchReader rows(*inputStream, areKept);
        const void *row = nextRowOf(rows);
        eof = evenWithoutRows || !row;
        if (!row && !evenWithoutRows)
            return false;
        total.drop(); // of a run that failed
        total.setSize(helper.clearAggregate(total));
        if (row)
            total.setSize(wrapped([&] { return helper.processFirst(total, row); }));
        while (row && !abortEarly && !isAborting()) {
            row = nextRowOf(rows);
            if (row)
                total.setSize(wrapped([&] { return helper.processNext(total, row); }));
        }
        ++processed;
        return true;
    }
    /// Returns null at the end of a group or, if the input has no groups, at the end of all rows.
    const void *nextRowOf(BatchReader &rows)
    {
        if (isInputGrouped)
            return groups.lookAtNext(*inputStream);
        const unsigned most = abortEarly ? 1 : allRows;
        const void *row = nullptr;
        for (unsigned ends = 0; !row && ends < 2; ++ends)
            row = rows.lookAtNext(most);
        return row;
    }

    IHVundAggregateArg &helper;
    const bool isInputGrouped;
    GroupReader groups;    // reads the input if it is grouped
    const bool abortEarly; // one row is enough for the result
    bool eof = false;
    AggregateRowBuilder total{rowAllocator.get()};
};

class CQuirnServerStrandedAggregateActivity : public CQuirnServerStrandedActivity, public IOrderedCallbackCollection
{
public:
    using CQuirnServerStrandedActivity::CQuirnServerStrandedActivity;

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        CQuirnServerStrandedActivity::setInput(idx, newSourceIdx, borrowed);
        isInputGrouped = borrowed->queryOutputMeta()->isGrouped();
        if (isInputGrouped)
            return;
        constexpr bool consumerOrdered = false;
        abortEarly = getKind() == VAKexistsaggregate;
        combineStreams = !abortEarly && !isInputOrdered(consumerOrdered, 0);
        if (!combineStreams)
            strandOptions.numStrands = 1;
    }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *consumerCtx, unsigned idx,
                                      UnownedArrayOf<IEngineRowStream> &streams, const StrandOptions *consumerOptions,
                                      bool consumerOrdered, IOrderedCallbackCollection *orderedCallbacks) override
    {
        UnownedArrayOf<IEngineRowStream> ofStrands;
        Owned<IStrandJunction> outJunction(CQuirnServerStrandedActivity::getOutputStreams(
            consumerCtx, idx, ofStrands, consumerOptions, consumerOrdered, combineStreams ? this : orderedCallbacks));
        combineStreams &= ofStrands.length() != 1;
        if (combineStreams) {
            REQUIRE(!outJunction);
            streams.append(combiner.get());
            return nullptr;
        }
        for (IEngineRowStream *stream : ofStrands)
            streams.append(stream);
        return outJunction.detach();
    }
    StrandProcessor *createStrandProcessor(IEngineRowStream *instream) override
    {
        if (traceStrands)
            CTXLOG("Create aggregate strand processor %u", strandOptions.numStrands);
        return new AggregateProcessor(*this, instream, helper, isInputGrouped, abortEarly);
    }
    void reset() override
    {
        CQuirnServerStrandedActivity::reset();
        barrier.clear();
        calculated = false;
    }

    /// The order of the strands' input does not matter, so nothing has to combine the strands in order.
    IOrderedOutputCallback *queryCallback(unsigned) override { return &nullCallback; }

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerStrandedActivity::doStart(parentExtractSize, parentExtract, paused);
        if (!combineStreams)
            return;
        active = 1; // for the combiner, which is the only stream that the consumer can stop
        barrier.take(createStrandBarrier());
        for (StrandProcessor *strand : strands)
            barrier->startStrand(*static_cast<AggregateProcessor *>(strand));
    }

private:
    class NullCallback : public IOrderedOutputCallback
    {
    public:
        bool noteEndOfInputChunk() override { return true; }
        void noteEndOfInput() override {}
    };
    class AggregateCombiner : public CInterfaceOf<IEngineRowStream>
    {
    public:
        explicit AggregateCombiner(CQuirnServerStrandedAggregateActivity &parent) : parent(parent) {}
        const void *nextRow() override { return parent.combine(); }
        void stop() override { parent.stopCombining(); }
        void resetEOF() override { throwInternalError(); }

    private:
        CQuirnServerStrandedAggregateActivity &parent;
    };

    const void *combine()
    {
        if (std::exchange(calculated, true))
            return nullptr;
        barrier->waitForStrands();
        AggregateRowBuilder *total = nullptr; // the first one, which takes the others
        for (StrandProcessor *strand : strands) {
            AggregateRowBuilder &partial = static_cast<AggregateProcessor *>(strand)->queryTotal();
            if (total && partial.exists())
                total->setSize(helper.mergeAggregate(*total, partial.queryRow()));
            else if (partial.exists())
                total = &partial;
        }
        if (total)
            return total->finishRow();
        RtlDynamicRowBuilder none(rowAllocator.get());
        return none.finish(helper.clearAggregate(none));
    }
    void stopCombining()
    {
        if (barrier) {
            requestAbort();
            barrier->giveUp();
            try {
                barrier->waitForStrands();
            } catch (...) { // combine has thrown it already, or the consumer does not want the result
                dropCaught();
            }
        }
        for (StrandProcessor *strand : strands) // includes strands whose thread did not start
            static_cast<AggregateProcessor *>(strand)->stopInput();
        stop();
    }

    IHVundAggregateArg &helper = helperOf<IHVundAggregateArg>();
    const Owned<AggregateCombiner> combiner{new AggregateCombiner(*this)};
    NullCallback nullCallback;
    Owned<IStrandBarrier> barrier; // for this run, if the strands are combined
    bool isInputGrouped = false;
    bool abortEarly = false;
    bool combineStreams = false;
    bool calculated = false; // the combiner has returned its row
};

class CQuirnServerAggregateActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerAggregateActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), strandOptions(node.tree)
    {
        optStableInput = askFixedFlags<&IHVundAggregateArg::getAggregateFlags>(TAForderedmerge);
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerStrandedAggregateActivity(ctx, this, probeManager, strandOptions);
    }

private:
    const StrandOptions strandOptions;
};

} // namespace

ServerActivityCreator *const createQuirnServerAggregateActivityFactory =
    createFactory<CQuirnServerAggregateActivityFactory>;
