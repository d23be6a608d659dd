#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/sinkusers.h"

/// Base of actions. However many ask for it, its work is done once in a run; a failure is thrown to each of them.
class CQuirnServerActionBaseActivity : public CQuirnServerActivity, public SinkUsers
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void stopSink(unsigned outputIdx) override; // the last user stops it
    void reset() override UNCHECKED_LOCKS;      // nobody executes it then
    const void *nextRow() override;             // not supported

protected:
    virtual void doExecuteAction(unsigned parentExtractSize, const byte *parentExtract) = 0; // between start and stop
    /// Keeps what the step throws for later callers.
    template <class Step> void keepingFailure(Step step)
    {
        try {
            step();
        } catch (IException *e) {
            exception.set(e);
            throw;
        } catch (...) {
            exception.take(takeCaughtAt(__FILE__, __LINE__));
            throw;
        }
    }

    Mutex ecrit;                                    // held while it executes
    bool executed GUARDED_BY(ecrit) = false;        // or begun
    Linked<IException> exception GUARDED_BY(ecrit); // of this run
};
