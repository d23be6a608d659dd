#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/sinkusers.h"
#include "kzn/kznserver/wholerun.h"

class RtlLinkedDictionaryBuilder;

/// Base of the sinks within a graph. A sink does its work once in a run, even if several activities ask for it. If the
/// work fails, each of them gets the exception.
class CQuirnServerInternalSinkActivity : public CQuirnServerActivity, public SinkUsers
{
public:
    /// numOutputs: number of users that the query names. Some may be in other graphs.
    CQuirnServerInternalSinkActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                     IProbeManager *probeManager, unsigned numOutputs = 0)
        : CQuirnServerActivity(ctx, factory, probeManager), SinkUsers(numOutputs)
    {
    }

    virtual void onExecute() = 0; // called between start and stop

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void stopSink(unsigned outputIdx) override; // the last user stops it
    IFinalQuirnInput *queryOutput(unsigned) override { return nullptr; }
    void reset() override UNCHECKED_LOCKS; // nobody executes the sink at this time
    const void *nextRow() override;        // not supported

protected:
    void readAll(RtlLinkedDictionaryBuilder &builder); // adds all rows of the input

    bool executed GUARDED_BY(ecrit) = false;
    BriefMutex ecrit; // held during the whole execution
    Linked<IException> exception GUARDED_BY(ecrit);
    WholeRun wholeRun{ctx};
};
