#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/kinds.h"

// Templates for what many activities have in common. Put them on top of the base that a kind has. See also groups.h for
// the ends of groups, and latestart.h for kinds that may find out that no row can pass.

/// Base of activities without inputs.
template <class Base = CQuirnServerActivity> class SourceActivity : public Base
{
public:
    using Base::Base;
    void setInput(unsigned, unsigned, IFinalQuirnInput *) override
    {
        throwError(errorInput, "Internal error: setInput() called for source activity");
    }
};

/// Ends a run that has passed a limit. `tell` calls the query's code, which has to throw.
template <class Tell> [[noreturn]] void endAtLimit(const IQuirnContextLogger &logctx, Tell tell)
{
    if (doTrace(traceLimitExceeded, traceDetailed))
        logctx.CTXLOG("onLimitExceeded");
    tell();
    throwInternalError();
}

/// Base of the factories of activities without inputs.
template <class Base = CQuirnServerActivityFactory> class SourceFactory : public Base
{
public:
    using Base::Base;
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwErrorf(
            errorInput,
            "Internal error: id = %u : setInput() should not be called for %s activity. It reads no other step, "
            "so it has to be the first in its STEPS",
            this->queryId(), kindName());
    }

protected:
    virtual const char *kindName() const { return getActivityText(this->getKind()); }
};

/// Factory of a sink that runs by itself, unless the graph leaves it to other activities to run it.
template <class Activity> class RootSinkFactory : public SimpleServerFactory<Activity>
{
public:
    using SimpleServerFactory<Activity>::SimpleServerFactory;
    bool isSink() const override { return this->isRoot; }
};

/// Base of activities that can seek if their input can, by the same fields.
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
