#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/sinkusers.h"

/// Base of actions. An action does its work once in a run, even if several activities ask for it. If the work fails,
/// each of them gets the exception.
class CQuirnServerActionBaseActivity : public CQuirnServerActivity, public SinkUsers
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void stopSink(unsigned outputIdx) override; // the last user stops it
    void reset() override UNCHECKED_LOCKS;      // nobody executes the action at this time
    const void *nextRow() override;             // not supported

protected:
    /// Called between start and stop.
    virtual void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) = 0;
    /// Keeps an exception that the step throws, so that later callers get it, too.
    template <class Step> void keepingFailure(Step step)
    {
        try {
            step();
        } catch (...) {
            exception.take(takeCaughtAt(__FILE__, __LINE__));
            throw exception.getLink();
        }
    }

    Mutex ecrit;                                    // held during the whole execution
    bool executed GUARDED_BY(ecrit) = false;        // set when the execution begins
    Linked<IException> exception GUARDED_BY(ecrit); // the failure of this run
};
