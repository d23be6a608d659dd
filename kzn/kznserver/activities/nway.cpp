/*
 * Expands declared inputs into the inputs that they stand for, and then merges them, passes one of
 * them on or joins them. The base class keeps the outcome as a flat list of borrowed pointers, and
 * rows are read through that list. Plain reads and seeks take the same way: nextRow() and
 * nextRowGE() go to a merger, to the selected stream or to a join processor. As the list is filled
 * by a start, questions about stepping are answered with null before the first one.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/mergejoin.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/streammerger.h"

// N-way activities: each of their inputs may stand for several inputs, which are known only at the start of a run.

namespace {

struct ExpandedInput // all borrowed
{
    IFinalQuirnInput *input;
    IEngineRowStream *stream;
    IStrandJunction *junction;
};

class CQuirnServerNWayBaseActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    using CQuirnServerMultiInputBaseActivity::CQuirnServerMultiInputBaseActivity;

    void stop() override
    {
        for (const ExpandedInput &each : expanded)
            safeStop(each.stream);
        CQuirnServerMultiInputBaseActivity::stop();
    }
    void reset() override
    {
        // The junctions are borrowed, so they are used before the base class resets the inputs
        // that they come from.
        for (const ExpandedInput &each : expanded)
            resetJunction(each.junction);
        // expand() only appends, so a list left over here would bring its inputs into the next run
        // a second time.
        expanded.clear();
        CQuirnServerMultiInputBaseActivity::reset();
    }

protected:
    /// Appends the inputs that the declared input stands for. If it selects some of its own inputs, it has to start
    /// first.
    void expand(const Input &declared, unsigned parentExtractSize, const byte *parentExtract, bool paused)
    {
        auto *selection = dynamic_cast<CQuirnServerNWayInputBaseActivity *>(declared.input->queryActivity());
        if (!selection) {
            expanded.push_back({declared.input, declared.stream, declared.junction.get()});
            return;
        }
        selection->start(parentExtractSize, parentExtract, paused);
        // A plain input A followed by a selection of B and D gives the list A, B, D. Starting B
        // and D themselves is left to startExpanded(), as it is for A.
        for (unsigned i = 0; i < selection->numConcreteOutputs(); ++i)
            expanded.push_back({selection->queryConcreteInput(i), selection->queryConcreteOutputStream(i),
                                selection->queryConcreteOutputJunction(i)});
    }
    void startExpanded(unsigned parentExtractSize, const byte *parentExtract, bool paused)
    {
        // There are two passes, so that the first junction starts only when all inputs have.
        for (const ExpandedInput &each : expanded)
            each.input->start(parentExtractSize, parentExtract, paused);
        for (const ExpandedInput &each : expanded)
            startJunction(each.junction);
    }

    std::vector<ExpandedInput> expanded; // set from start to reset
};

/// Base of the activities that read all their inputs.
class CQuirnServerNaryActivity : public CQuirnServerNWayBaseActivity
{
public:
    using CQuirnServerNWayBaseActivity::CQuirnServerNWayBaseActivity;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNWayBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        for (const Input &declared : inputs)
            expand(declared, parentExtractSize, parentExtract, paused);
        startExpanded(parentExtractSize, parentExtract, paused);
    }
};

// ---- Merge -------------------------------------------------------------------------------------------------------

class CQuirnStreamMerger : public CStreamMerger
{
public:
    explicit CQuirnStreamMerger(const std::vector<ExpandedInput> &inputs) : CStreamMerger(true), inputs(inputs) {}
    // Cleaning up has to happen in this class, while its releaseRow() is still in effect: during
    // the destructor of the base class, virtual calls no longer reach it.
    ~CQuirnStreamMerger() override { cleanup(); }

protected:
    bool pullInput(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *stepExtra) override
    {
        // Without a row to seek, this is a plain read that ignores groups. A seek also lets the
        // stream store in `matches[i]` whether the match was complete. A null row tells the merger
        // that this input has ended.
        pending[i] = seek ? inputs[i].stream->nextRowGE(seek, numFields, matches[i], *stepExtra)
                          : nextUngrouped(*inputs[i].stream);
        return pending[i];
    }
    void releaseRow(const void *row) override { quirnmem::releaseRow(row); }

private:
    const std::vector<ExpandedInput> &inputs; // owned by the activity
};

class CQuirnServerNWayMergeActivity : public CQuirnServerNaryActivity
{
public:
    using CQuirnServerNaryActivity::CQuirnServerNaryActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(merger.nextRow());
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(merger.nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
    }
    IInputSteppingMeta *querySteppingMeta() override
    {
        if (expanded.empty())
            return nullptr;
        // Worked out at the first question and then kept until reset. Each input can only narrow
        // the fields that the helper offers, so once none are left, the other inputs need not be
        // asked.
        if (!std::exchange(steppingKnown, true)) {
            constexpr double leastUrgent = 1e300;
            stepping.init(helper.queryStepping(), false, 0, leastUrgent);
            for (const ExpandedInput &each : expanded)
                if (stepping.countFields())
                    stepping.intersect(each.input->querySteppingMeta());
        }
        // Having no common field is reported as null, just like having no inputs.
        return stepping.countFields() ? &stepping : nullptr;
    }
    void stop() override
    {
        // The merger lets go of the rows that it read ahead before their inputs stop.
        merger.cleanup();
        CQuirnServerNaryActivity::stop();
    }
    void reset() override
    {
        CQuirnServerNaryActivity::reset();
        merger.cleanup();
        steppingKnown = false;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNaryActivity::doStart(parentExtractSize, parentExtract, paused);
        merger.init(helper.queryRowCompare(), helper.dedup(), helper.queryStepping()->queryRangeCompare());
        // The number of inputs may differ from run to run, so the merger learns it at each start,
        // after the expansion.
        merger.initInputs(unsigned(expanded.size()));
    }

private:
    IHVundNWayMergeArg &helper = helperOf<IHVundNWayMergeArg>();
    // Refers to the list itself, which is filled later. As a member of a base class, the list is
    // constructed before the merger and destroyed after it.
    CQuirnStreamMerger merger{expanded};
    CSteppingMeta stepping; // the fields by which all inputs can be sought
    bool steppingKnown = false;
};

// ---- Select ------------------------------------------------------------------------------------------------------

/// Passes on the rows of one input.
class CQuirnServerNWaySelectActivity : public CQuirnServerNWayBaseActivity
{
public:
    using CQuirnServerNWayBaseActivity::CQuirnServerNWayBaseActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Neither counts the row nor drops the ends of groups: what comes out is exactly what the
        // selected input returns.
        return expanded.empty() ? nullptr : expanded[0].stream->nextRow();
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return expanded.empty() ? nullptr : expanded[0].stream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra);
    }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return !expanded.empty() && expanded[0].input->gatherConjunctions(collector);
    }
    IInputSteppingMeta *querySteppingMeta() override
    {
        return expanded.empty() ? nullptr : expanded[0].input->querySteppingMeta();
    }
    void resetEOF() override
    {
        if (!expanded.empty())
            expanded[0].stream->resetEOF();
    }

protected:
    // Expands only as many declared inputs as it takes to reach the number. If 3 is wanted from A,
    // a selection of B, C and D, and then E, the list ends up as A, B, C, D. Of these, A, B and D
    // are stopped; E is stopped as a declared input that was not expanded, and only C is started.
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNWayBaseActivity::doStart(parentExtractSize, parentExtract, paused);
        unsigned number = helperOf<IHVundNWaySelectArg>().getInputNumber(); // numbers begin at 1
        unsigned numExpanded = 0;
        for (; numExpanded < numInputs() && expanded.size() < number; ++numExpanded)
            expand(inputs[numExpanded], parentExtractSize, parentExtract, paused);
        // Stop the other inputs, so that a splitter does not keep rows for them
        for (unsigned i = 0; i < expanded.size(); ++i)
            if (i + 1 != number)
                safeStop(expanded[i].stream);
        for (unsigned i = numExpanded; i < numInputs(); ++i)
            safeStop(inputs[i].stream);
        // Number 0, or one beyond the last input, selects nothing: all the inputs have been
        // stopped by now, and the activity returns no rows.
        bool isThere = number && number <= expanded.size();
        expanded = isThere ? std::vector<ExpandedInput>{expanded[number - 1]} : std::vector<ExpandedInput>{};
        startExpanded(parentExtractSize, parentExtract, paused);
    }
};

// ---- Merge joins -------------------------------------------------------------------------------------------------

class QuirnSteppedInput : public CInterfaceOf<ISteppedInput>
{
public:
    explicit QuirnSteppedInput(const ExpandedInput &from) : input(from.input), inputStream(from.stream) {}

    const void *nextInputRow() override { return nextUngrouped(*inputStream); }
    const void *nextInputRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                               const SmartStepExtra &stepExtra) override
    {
        // The caller has to pass in true, as the stream gets this same variable to report in.
        REQUIRE(wasCompleteMatch);
        return inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra);
    }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return input->gatherConjunctions(collector);
    }
    IInputSteppingMeta *queryInputSteppingMeta() override { return input->querySteppingMeta(); }
    void resetEOF() override { inputStream->resetEOF(); }
    // A grouped stream hands out nulls between groups, which a direct reader could take for the
    // end. Returning null here leaves the processor with nextInputRow(), which passes over them.
    IEngineRowStream *queryRows() override { return input->queryOutputMeta()->isGrouped() ? nullptr : inputStream; }
    IKeySteps *queryKeySteps() override { return inputStream->queryKeySteps(); }
    bool isNextHere() const override { return inputStream->isNextHere(); }

private:
    IFinalQuirnInput *const input; // borrowed, like the stream
    IEngineRowStream *const inputStream;
};

class CQuirnServerNWayMergeJoinActivity : public CQuirnServerNaryActivity
{
public:
    using CQuirnServerNaryActivity::CQuirnServerNaryActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerNaryActivity::onCreate(newColocalParent);
        const EarlyUse use(helper);
        inputAllocator.take(createRowAllocator(helper.queryInputMeta()));
        outputAllocator.take(createRowAllocator(helper.queryOutputMeta()));
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(processor->nextRow());
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(processor->nextGE(seek, numFields, wasCompleteMatch, stepExtra));
    }
    IInputSteppingMeta *querySteppingMeta() override
    {
        // Before the first start there is no processor. This question can be asked even then,
        // unlike nextRow(), which needs a start.
        return processor ? processor->queryInputSteppingMeta() : nullptr;
    }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return processor && processor->gatherConjunctions(collector);
    }
    void resetEOF() override { processor->queryResetEOF(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        CQuirnServerNaryActivity::gatherStats(merged);
        if (inputAllocator)
            inputAllocator->gatherStats(merged);
        if (outputAllocator)
            outputAllocator->gatherStats(merged);
    }
    void stop() override
    {
        // A stop can come without a start, and then there is nothing to finish. Otherwise the
        // processor finishes before the base class stops the inputs that it reads.
        if (processor)
            processor->afterProcessing();
        CQuirnServerNaryActivity::stop();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        processor->nextBatch(batch, wanted);
        // Counts the whole batch at once, where nextRow() counts row by row.
        processed += batch.countRows();
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        CQuirnServerNaryActivity::doStart(parentExtractSize, parentExtract, paused);
        // Made anew for each run, since the inputs are known only now. The processor of the last
        // run, which was given that run's inputs, is destroyed by this assignment.
        processor = createProcessor();
        // Inputs are added in the order of the list, and all of them before the processing begins.
        for (const ExpandedInput &each : expanded)
            processor->addInput(Owned<ISteppedInput>(new QuirnSteppedInput(each)).get());
        processor->beforeProcessing(inputAllocator.get(), outputAllocator.get());
    }

private:
    std::unique_ptr<CMergeJoinProcessor> createProcessor()
    {
        const unsigned flags = helper.getJoinFlags();
        // The range decides before the kind does: an inner join with a range also goes to the
        // proximity processor, and its kind is not looked at here.
        if (flags & MJFhasrange)
            return std::make_unique<CProximityJoinProcessor>(helper);
        switch (flags & MJFkindmask) {
        case MJFinner:
            return std::make_unique<CAndMergeJoinProcessor>(helper);
        case MJFleftonly:
        case MJFleftouter:
            return std::make_unique<CAndLeftMergeJoinProcessor>(helper);
        case MJFmofn:
            return std::make_unique<CMofNMergeJoinProcessor>(helper);
        // A kind without a processor fails while the run starts, before the join has read a row.
        default:
            throwInternalError();
        }
    }

    IHVundNWayMergeJoinArg &helper = helperOf<IHVundNWayMergeJoinArg>();
    std::unique_ptr<CMergeJoinProcessor> processor; // for the current run, or the last one
    Owned<IEngineRowAllocator> inputAllocator, outputAllocator;
};

} // namespace

ServerActivityCreator *const createQuirnServerNWayMergeActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerNWayMergeActivity>>;
ServerActivityCreator *const createQuirnServerNWaySelectActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerNWaySelectActivity>>;
ServerActivityCreator *const createQuirnServerNWayMergeJoinActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerNWayMergeJoinActivity>>;
