#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/recordpuller.h"

/// Base of activities that get the rows of their input one by one from a puller.
class PullingActivity : public CQuirnServerActivity, public IRecordPullerCallback
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    void beforeDispose() override;

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override { return idx == 0 ? puller.queryInput() : nullptr; }
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void reset() override;
    void processGroup(const ConstPointerArray &takenRows, bool) override;

protected:
    uint64_t queryInputCycles() const override { return puller.queryTotalCycles(); }
    QuirnSourceCharacteristics getAllInputsCharacteristics() const override
    {
        return puller.queryInput()->getSourceCharacteristics();
    }
    virtual void endThreads() { puller.endThread(); } // ends the threads of a run

    RecordPullerThread puller{false};
};
