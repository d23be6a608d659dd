#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/steperror.h"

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
        throwForStep(
            this->queryId(),
            makeErrorf(
                errorInput,
                "Internal error: id = %u : setInput() should not be called for %s activity. It reads no other step, "
                "so it has to be the first in its STEPS",
                this->queryId(), kindName()));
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

/// Base of activities that can seek if their input can, by the same fields. Those that pass on all rows, or fail, only
/// override `pass`.
template <class Base = CQuirnServerActivity> class SeeksThrough : public Base
{
public:
    using Base::Base;

    const void *nextRow() override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        return pass(this->inputStream->nextRow(), true);
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(this->activityStats, this->timeActivities);
        const void *row = this->inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra);
        return pass(row, wasCompleteMatch);
    }
    void resetEOF() override { this->inputStream->resetEOF(); }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return this->input->gatherConjunctions(collector);
    }
    IInputSteppingMeta *querySteppingMeta() override { return this->input->querySteppingMeta(); }

protected:
    /// Takes over the next row of the input, or null, and returns what the reader gets. `isMatch` is false if the row
    /// only shows the reader how far the input has come.
    virtual const void *pass(const void *row, bool /*isMatch*/) { return this->counted(row); }
};
