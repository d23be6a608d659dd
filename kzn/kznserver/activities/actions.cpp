#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/action.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/framework.h"
#include "platform/threads/parallel.h"

// Actions that run other actions: one after another, all in parallel, or one of two.

// ---- What all actions have in common -----------------------------------------------------------------------------

void CQuirnServerActionBaseActivity::execute(unsigned parentExtractSize, const byte *parentExtract)
{
    LockScope block(ecrit);
    if (exception)
        throw exception.getLink();
    if (std::exchange(executed, true))
        return;
    try {
        keepingFailure([&] {
            start(parentExtractSize, parentExtract, false);
            {
                ActivityTimer timer(activityStats, timeActivities);
                doExecuteAction(parentExtractSize, parentExtract);
            }
            stop();
        });
    } catch (...) {
        abort();      // do it first: what follows a failure could not run in an aborted query
        if (isSink()) // otherwise, the activity that runs it may handle the failure
            ctx->notifyAbort(exception.get());
        throw;
    }
}

void CQuirnServerActionBaseActivity::stopSink(unsigned)
{
    if (noteStop() && !isSink()) // a sink of the graph is stopped by the graph
        stop();
}

void CQuirnServerActionBaseActivity::reset()
{
    CQuirnServerActivity::reset();
    resetUsers();
    executed = false;
    exception.clear();
}

const void *CQuirnServerActionBaseActivity::nextRow() { throwInternalError(); }

namespace {

/// Base of actions whose branches are dependencies. When such an action stops, it needs none of its branches any more.
class BranchingActivity : public CQuirnServerActionBaseActivity
{
public:
    using CQuirnServerActionBaseActivity::CQuirnServerActionBaseActivity;

    void stop() override
    {
        if (state != STATEstopped)
            for (const Dependency &dependency : dependencies)
                if (dependency.controlId != WhenDefaultId && dependency.controlId != givenUp)
                    dependency.activity->stopSink(dependency.sourceIdx);
        givenUp = WhenDefaultId;
        CQuirnServerActionBaseActivity::stop();
    }

protected:
    int givenUp = WhenDefaultId; // the branch that was stopped earlier
};

// ---- SEQUENTIAL --------------------------------------------------------------------------------------------------

class CQuirnServerSequentialActionActivity : public BranchingActivity
{
public:
    using BranchingActivity::BranchingActivity;

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        const int numBranches = int(helperOf<IHVundSequentialArg>().numBranches());
        for (int branch = 1; branch <= numBranches; ++branch)
            executeDependencies(parentExtractSize, parentExtract, branch);
    }
};

// ---- PARALLEL ----------------------------------------------------------------------------------------------------

class CQuirnServerParallelActionActivity : public BranchingActivity
{
public:
    using BranchingActivity::BranchingActivity;

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        UnownedArrayOf<IQuirnServerActivity> actions;
        for (const Dependency &dependency : dependencies)
            actions.append(dependency.activity);
        constexpr bool stopAfterFailure = true;
        const auto execute = [&](unsigned i) { actions.item(i)->execute(parentExtractSize, parentExtract); };
        if (unsigned num = actions.length())
            inParallel(num, num, execute, stopAfterFailure);
    }
};

// ---- IF ----------------------------------------------------------------------------------------------------------

class CQuirnServerIfActionActivity : public BranchingActivity
{
public:
    using BranchingActivity::BranchingActivity;

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        constexpr int whenTrue = 1, whenFalse = 2;
        const bool cond = helperOf<IHVundIfArg>().isTrue();
        givenUp = cond ? whenFalse : whenTrue;
        // Stop it first, so that a splitter does not keep rows for it.
        stopDependencies(parentExtractSize, parentExtract, givenUp);
        executeDependencies(parentExtractSize, parentExtract, cond ? whenTrue : whenFalse);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerSequentialActionActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerSequentialActionActivity>>;

ServerActivityCreator *const createQuirnServerParallelActionActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    REQUIRE_AS(!node.isRoot(), "!isRoot");
    return new RootSinkFactory<CQuirnServerParallelActionActivity>(node);
};

ServerActivityCreator *const createQuirnServerIfActionActivityFactory =
    createFactory<RootSinkFactory<CQuirnServerIfActionActivity>>;
