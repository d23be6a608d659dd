#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/action.h"
#include "kzn/kznserver/parallelactivities.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/framework.h"

// Actions that run others: one after the other, all at once, or one of two.

// ---- What all actions share --------------------------------------------------------------------------------------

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
        abort(); // first: what follows a failure could not run in an aborted query
        ctx->notifyAbort(exception.get());
        throw;
    }
}

void CQuirnServerActionBaseActivity::reset()
{
    CQuirnServerActivity::reset();
    executed = false;
    exception.clear();
}

const void *CQuirnServerActionBaseActivity::nextRow() { throwInternalError(); }

namespace {

// ---- SEQUENTIAL --------------------------------------------------------------------------------------------------

class CQuirnServerSequentialActionActivity : public CQuirnServerActionBaseActivity
{
public:
    using CQuirnServerActionBaseActivity::CQuirnServerActionBaseActivity;

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        const int numBranches = int(helperOf<IHVundSequentialArg>().numBranches());
        try {
            for (int branch = 1; branch <= numBranches; ++branch)
                executeDependencies(parentExtractSize, parentExtract, branch);
        } catch (...) {
            for (int branch = 1; branch <= numBranches; ++branch)
                stopDependencies(parentExtractSize, parentExtract, branch);
            throw;
        }
    }
};

// ---- PARALLEL ----------------------------------------------------------------------------------------------------

class CQuirnServerParallelActionActivity : public CQuirnServerActionBaseActivity
{
public:
    using CQuirnServerActionBaseActivity::CQuirnServerActionBaseActivity;

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        UnownedArrayOf<IQuirnServerActivity> actions;
        for (const Dependency &dependency : dependencies)
            actions.append(dependency.activity);
        constexpr bool stopAfterFailure = true;
        if (unsigned num = actions.length())
            CParallelActivityExecutor(actions, parentExtractSize, parentExtract).For(num, num, stopAfterFailure);
    }
};

// ---- IF ----------------------------------------------------------------------------------------------------------

class CQuirnServerIfActionActivity : public CQuirnServerActionBaseActivity
{
public:
    using CQuirnServerActionBaseActivity::CQuirnServerActionBaseActivity;

    void stop() override
    {
        if (state != STATEstopped)
            for (const Dependency &dependency : dependencies)
                if (dependency.controlId != WhenDefaultId)
                    dependency.activity->stop();
        CQuirnServerActionBaseActivity::stop();
    }

protected:
    void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) override
    {
        constexpr int whenTrue = 1, whenFalse = 2;
        const bool cond = helperOf<IHVundIfArg>().isTrue();
        const int chosen = cond ? whenTrue : whenFalse;
        stopDependencies(parentExtractSize, parentExtract, cond ? whenFalse : whenTrue);
        try {
            executeDependencies(parentExtractSize, parentExtract, chosen);
        } catch (...) {
            stopDependencies(parentExtractSize, parentExtract, chosen);
            throw;
        }
    }
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerSequentialActionActivityFactory(const ActivityNode &node)
{
    return new RootSinkFactory<CQuirnServerSequentialActionActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerParallelActionActivityFactory(const ActivityNode &node)
{
    REQUIRE_AS(!node.isRoot(), "!isRoot");
    return new RootSinkFactory<CQuirnServerParallelActionActivity>(node);
}

IQuirnServerActivityFactory *createQuirnServerIfActionActivityFactory(const ActivityNode &node)
{
    return new RootSinkFactory<CQuirnServerIfActionActivity>(node);
}
