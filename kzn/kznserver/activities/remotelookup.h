#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities/pullingactivity.h"
#include "kzn/kznserver/remoteadaptor.h"

/// Base of activities that ask agents for something for each row of their input. The consumer writes requests for the
/// next rows before it needs the replies. If the input is slow, a thread does this. The derived class has to call
/// `puller.expect` whenever `puller.needsExpect` returns true, and has to send what was written in processPause.
template <class Base = PullingActivity> class RemoteLookups : public Base, public IQuirnServerErrorHandler
{
public:
    /// `requests` is a member of the derived class, and is used to send the requests.
    template <class... Arguments>
    explicit RemoteLookups(CRemoteResultAdaptor &requests, Arguments &&...arguments)
        : Base(std::forward<Arguments>(arguments)...), requests(requests)
    {
    }
    void reset() override
    {
        Base::reset();
        requests.onReset();
    }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        Base::gatherStats(merged);
        requests.gatherStats(merged);
    }

    // These are called on the thread that reads the input
    void processRow(const void *takenRow) final
    {
        requests.setFlowControl(this->puller.hasThread()); // the consumer must not wait for replies here
        lookUp(takenRow);
    }
    void processEOG() override {}
    void processDone() override
    {
        inputDone = true;
        requests.flush();
        requests.senddone();
    }
    bool fireException(IException *e) override { return requests.fireException(e); }

    const void *createLimitFailRow(bool) override { throwInternalError(); }

protected:
    static constexpr unsigned fewRows = 50;
    /// How many rows are expected for a reader that takes single rows, and so does not say it. Asking for a few rows at
    /// a time would cost a request to each agent each time.
    static constexpr unsigned likelyRows = 100;

    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        const QuirnSourceCharacteristics own = Base::getActivityCharacteristics();
        return localAgent ? own : own | QuirnSourceCharacteristics::asksAgents;
    }
    virtual void lookUp(const void *takenRow) = 0; // called on the thread that reads the input
    /// Call this at the end of doStart. `preload` is how many rows are looked up before the consumer asks for any. 0: a
    /// few.
    void startLookups(unsigned parentExtractSize, const byte *parentExtract, bool paused, int preload)
    {
        inputDone = false;
        const bool isDelayed = hasAny(this->puller.queryInput()->getSourceCharacteristics(), worthStartingEarly);
        requests.setReaderSends(!isDelayed);
        const unsigned early = preload ? unsigned(preload) : fewRows;
        this->puller.start(parentExtractSize, parentExtract, paused, early, !isDelayed, this->ctx);
        if (isDelayed)
            this->puller.expect(0, early);
    }
    void endThreads() override
    {
        requests.onStop(); // the thread may be waiting to send a request
        Base::endThreads();
    }
    bool isInputDone() const { return inputDone; } // whether all rows of the input were looked up

private:
    CRemoteResultAdaptor &requests;
    std::atomic<bool> inputDone{false};
};
