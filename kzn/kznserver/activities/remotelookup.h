#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities/pullingactivity.h"
#include "kzn/kznserver/remoteadaptor.h"

/// An activity that asks the agents for something to each row of its input. Many rows are read ahead by a thread that
/// writes the requests, while the consumer reads the replies.
template <class Base = PullingActivity> class RemoteLookups : public Base, public IQuirnServerErrorHandler
{
public:
    /// `requests`: a member of the kind, which takes them.
    template <class... Arguments>
    explicit RemoteLookups(CRemoteResultAdaptor &requests, Arguments &&...arguments)
        : Base(std::forward<Arguments>(arguments)...), requests(requests)
    {
    }
    void reset() override
    {
        Base::reset();
        requests.onReset();
        wasShort = inputDone && rowsRead < fewRows;
    }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        Base::gatherStats(merged);
        requests.gatherStats(merged);
    }

    // On the thread that reads the input
    void processRow(const void *takenRow) final
    {
        requests.setFlowControl(!wasShort || rowsRead >= fewRows);
        ++rowsRead;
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
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        const QuirnSourceCharacteristics own = Base::getActivityCharacteristics();
        return localAgent ? own : own | QuirnSourceCharacteristics::hasRowLatency;
    }
    virtual void lookUp(const void *takenRow) = 0; // on the thread that reads the input
    /// At the end of doStart.
    void startLookups(unsigned parentExtractSize, const byte *parentExtract, bool paused)
    {
        rowsRead = 0;
        inputDone = false;
        if (!std::exchange(hasRun, true))
            wasShort = localAgent && !hasAny(this->puller.queryInput()->getSourceCharacteristics(), worthStartingEarly);
        if (wasShort && !paused)
            return this->puller.startShort(parentExtractSize, parentExtract, fewRows, this->ctx);
        constexpr unsigned preload = 0; // the thread reads all
        this->puller.start(parentExtractSize, parentExtract, paused, preload, false, this->ctx);
    }
    void endThreads() override
    {
        requests.onStop(); // the thread may wait to send one
        Base::endThreads();
    }
    bool isInputDone() const { return inputDone; } // all of it was looked up

private:
    CRemoteResultAdaptor &requests;
    // Activities that run often, in child queries and loops, have short inputs as a rule: those of one that was short
    // the last time are read without a thread, which would take longer to start than all the rest. So are those of a
    // first run, unless something far away delays rows or answers.
    static constexpr unsigned fewRows = 50;
    bool hasRun = false, wasShort = false;
    unsigned rowsRead = 0; // of the run
    std::atomic<bool> inputDone{false};
};
