#pragma once

#include "kzn/kznserver/activity.h"

/// Base of the sinks within a graph. However many ask for it, its work is done once in a run; a failure is thrown to
/// each of them.
class CQuirnServerInternalSinkActivity : public CQuirnServerActivity
{
public:
    /// numOutputs: those who use its work.
    CQuirnServerInternalSinkActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                     IProbeManager *probeManager, unsigned numOutputs)
        : CQuirnServerActivity(ctx, factory, probeManager), stopped(numOutputs)
    {
    }

    virtual void onExecute() = 0; // between start and stop

    void execute(unsigned parentExtractSize, const byte *parentExtract) override;
    void stopSink(unsigned outputIdx) override; // the last user stops it
    IFinalQuirnInput *queryOutput(unsigned) override { return nullptr; }
    void reset() override;
    const void *nextRow() override; // not supported

protected:
    bool executed = false;
    std::vector<bool> stopped;   // by users, who may run on different threads
    CriticalSection stoppedCrit; // `stopped`
    CriticalSection ecrit;       // execute
    Linked<IException> exception;
};
