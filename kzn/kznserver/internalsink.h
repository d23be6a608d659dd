#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/sinkusers.h"
#include "kzn/kznserver/wholerun.h"

class RtlLinkedDictionaryBuilder;

/// Base of the sinks within a graph. However many ask for it, its work is done once in a run; a failure is thrown to
/// each of them.
class CQuirnServerInternalSinkActivity : public CQuirnServerActivity, public SinkUsers
{
public:
    /// numOutputs: those who use its work, as far as the query says; some may be in other graphs.
    CQuirnServerInternalSinkActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                     IProbeManager *probeManager, unsigned numOutputs)
        : CQuirnServerActivity(ctx, factory, probeManager), SinkUsers(numOutputs)
    {
    }

    virtual void onExecute() = 0; // between start and stop

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void stopSink(unsigned outputIdx) override; // the last user stops it
    IFinalQuirnInput *queryOutput(unsigned) override { return nullptr; }
    void reset() override UNCHECKED_LOCKS; // nobody executes it then
    const void *nextRow() override;        // not supported

protected:
    void readAll(RtlLinkedDictionaryBuilder &builder); // the rows of its input

    bool executed GUARDED_BY(ecrit) = false;
    BriefMutex ecrit; // held while it executes
    Linked<IException> exception GUARDED_BY(ecrit);
    WholeRun wholeRun{ctx};
};
