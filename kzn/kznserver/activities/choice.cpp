#include "kzn/kzn/settings.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/runtime/activities/framework.h"
#include "platform/streams/rowbatch.h"

// IF and CASE: return the rows of one input, which is chosen at each start. The other inputs never run.

namespace {

class ChoiceActivity : public CQuirnServerMultiInputBaseActivity
{
public:
    using CQuirnServerMultiInputBaseActivity::CQuirnServerMultiInputBaseActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        IEngineRowStream *const stream = queryChosen();
        return counted(stream ? stream->nextRow() : nullptr);
    }
    uint64_t skipRows(uint64_t count) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        IEngineRowStream *const stream = queryChosen();
        const uint64_t passed = stream ? stream->skipRows(count) : 0;
        processed += passed;
        return passed;
    }
    void limitRows(uint64_t most) override
    {
        if (IEngineRowStream *const stream = queryChosen())
            stream->limitRows(most);
    }
    void stop() override
    {
        for (const Input &each : inputs)
            if (!active || &each == active)
                safeStop(each.stream);
        CQuirnServerActivity::stop();
    }
    void reset() override
    {
        active = nullptr;
        CQuirnServerMultiInputBaseActivity::reset();
    }

    // For its consumer, this activity is a single input
    IFinalQuirnInput *queryConcreteInput(unsigned idx) override
    {
        return CQuirnServerActivity::queryConcreteInput(idx);
    }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override
    {
        return CQuirnServerActivity::queryConcreteOutputStream(idx);
    }
    IStrandJunction *queryConcreteOutputJunction(unsigned) const override { return nullptr; }
    IIndexReadActivityInfo *queryIndexReadActivity() override
    {
        return active && active->input ? active->input->queryIndexReadActivity() : &queryDummyIndexReadInfo();
    }

protected:
    virtual unsigned choose() = 0; // a number beyond the inputs means that there are no rows

    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        IEngineRowStream *const stream = queryChosen();
        if (!stream)
            return batch.addEnd();
        batch.fill(*stream, wanted);
        processed += batch.countRows();
    }
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        const unsigned chosen = choose();
        const Input *choice = chosen < inputs.size() ? &inputs[chosen] : nullptr;
        if (choice && choice->input) {
            choice->input->start(parentExtractSize, parentExtract, paused);
            startJunction(choice->junction.get());
        }
        for (const Input &each : inputs)
            if (&each != choice)
                safeStop(each.stream);
        active = choice;
    }

private:
    IEngineRowStream *queryChosen() const { return active ? active->stream : nullptr; } // null if there are no rows

    const Input *active = nullptr; // set from start to reset; the other inputs were stopped at the start
};

class CQuirnServerIfActivity : public ChoiceActivity
{
public:
    static constexpr unsigned whenTrue = 0, whenFalse = 1, numBranches = 2; // each of the inputs may be missing

    CQuirnServerIfActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                           IProbeManager *probeManager)
        : ChoiceActivity(ctx, factory, probeManager, numBranches)
    {
    }

protected:
    unsigned choose() override
    {
        const bool cond = helperOf<IHVundIfArg>().isTrue();
        if (traceStartStop)
            CTXLOG("IfActivity::startInputs %u - cond = %d", activityId, cond);
        return cond ? whenTrue : whenFalse;
    }
};

class CQuirnServerCaseActivity : public ChoiceActivity
{
public:
    using ChoiceActivity::ChoiceActivity;

protected:
    unsigned choose() override
    {
        const unsigned branch = helperOf<IHVundCaseArg>().getBranchNumber();
        return numInputs() ? std::min(branch, numInputs() - 1) : 0;
    }
};

template <class Base> class ChoiceFactory : public Base
{
public:
    explicit ChoiceFactory(const ActivityNode &node) : Base(node), graphInvariant(node.isGraphInvariant()) {}
    bool isGraphInvariant() const override { return graphInvariant; }

private:
    const bool graphInvariant;
};

class CQuirnServerIfActivityFactory : public ChoiceFactory<SimpleServerFactory<CQuirnServerIfActivity>>
{
public:
    explicit CQuirnServerIfActivityFactory(const ActivityNode &node) : ChoiceFactory(node)
    {
        mostInputs = CQuirnServerIfActivity::numBranches;
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerIfActivityFactory = createFactory<CQuirnServerIfActivityFactory>;
ServerActivityCreator *const createQuirnServerCaseActivityFactory =
    createFactory<ChoiceFactory<SimpleMultiInputFactory<CQuirnServerCaseActivity>>>;
