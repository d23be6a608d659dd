#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/kinds.h"

// What many activities have in common, each to be put over the base that a kind has anyway. groups.h has the ends of
// groups, latestart.h the kinds that may find that no row can pass.

/// An activity without inputs.
template <class Base = CQuirnServerActivity> class SourceActivity : public Base
{
public:
    using Base::Base;
    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(errorInput, "Internal error: setInput() called for source activity");
    }
};

/// The end of a run that has passed a limit: `tell` calls the query's code, which is to fail.
template <class Tell> [[noreturn]] void endAtLimit(const IQuirnContextLogger &logctx, Tell tell)
{
    if (doTrace(traceLimitExceeded, traceDetailed))
        logctx.CTXLOG("onLimitExceeded");
    tell();
    throwInternalError();
}

/// The factory of an activity without inputs.
template <class Base = CQuirnServerActivityFactory> class SourceFactory : public Base
{
public:
    using Base::Base;
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwErrorf(errorInput, "Internal error: setInput() should not be called for %s activity", kindName());
    }

protected:
    virtual const char *kindName() const { return getActivityText(this->getKind()); }
};

/// The factory of a sink that runs by itself, unless the graph keeps it for other activities to run.
template <class Activity> class RootSinkFactory : public SimpleServerFactory<Activity>
{
public:
    explicit RootSinkFactory(const ActivityNode &node) : SimpleServerFactory<Activity>(node), isRoot(node.isRoot()) {}
    bool isSink() const override { return isRoot; }

protected:
    const bool isRoot;
};

/// An activity that can be sought when its input can, by the same fields.
template <class Base = CQuirnServerActivity> class SeeksThrough : public Base
{
public:
    using Base::Base;
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return this->input->gatherConjunctions(collector);
    }
    IInputSteppingMeta *querySteppingMeta() override { return this->input->querySteppingMeta(); }
};
