#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/recordpuller.h"
#include "kzn/kznserver/remoteadaptor.h"

/// Base of activities that ask the agents for something to each row of their input. The rows are read ahead by a thread
/// that writes the requests, while the consumer reads the replies.
class RemoteLookupActivity : public CQuirnServerActivity, public IRecordPullerCallback, public IQuirnServerErrorHandler
{
public:
    /// `requests`: a member of the kind, which takes them.
    RemoteLookupActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                         IProbeManager *probeManager, CRemoteResultAdaptor &requests)
        : CQuirnServerActivity(ctx, factory, probeManager), requests(requests)
    {
    }
    void beforeDispose() override;

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override { return idx == 0 ? puller.queryInput() : nullptr; }
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void reset() override;
    uint64_t queryLocalCycles() const override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;

    // On the thread that reads the input
    void processRow(const void *takenRow) final;
    void processEOG() override {}
    void processGroup(const ConstPointerArray &takenRows) override;
    void processDone() override;
    bool fireException(IException *e) override { return requests.fireException(e); }

    const void *createLimitFailRow(bool isKeyed) override;

protected:
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override
    {
        return puller.queryInput()->getSourceCharacteristics();
    }
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return CQuirnServerActivity::getActivityCharacteristics() | QuirnSourceCharacteristics::hasRowLatency;
    }
    virtual void lookUp(const void *takenRow) = 0; // on the thread that reads the input
    /// At the end of doStart.
    void startLookups(unsigned parentExtractSize, const byte *parentExtract, bool paused);
    virtual void endThreads();                     // of a run
    bool isInputDone() const { return inputDone; } // all of it was looked up
    void noteLimit(bool isKeyed);

    RecordPullerThread puller{false};

private:
    CRemoteResultAdaptor &requests;
    // Activities that run often, in child queries and loops, have short inputs as a rule: those of one that was short
    // the last time are read without a thread, which would take longer to start than all the rest.
    static constexpr unsigned fewRows = 50;
    bool wasShort = false;
    unsigned rowsRead = 0; // of the run
    std::atomic<bool> inputDone{false};
};
