#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities/pullingactivity.h"
#include "kzn/kznserver/remoteadaptor.h"

/// Base of activities that ask agents for something for each row of their input. A thread reads rows ahead and writes
/// the requests, while the consumer reads the replies.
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
        wasShort = inputDone && rowsRead < fewRows;
    }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        Base::gatherStats(merged);
        requests.gatherStats(merged);
    }

    // These are called on the thread that reads the input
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
    virtual void lookUp(const void *takenRow) = 0; // called on the thread that reads the input
    /// Call this at the end of doStart.
    void startLookups(unsigned parentExtractSize, const byte *parentExtract, bool paused)
    {
        rowsRead = 0;
        inputDone = false;
        if (!std::exchange(hasRun, true))
            wasShort = !hasAny(this->puller.queryInput()->getSourceCharacteristics(), worthStartingEarly);
        if (wasShort && !paused)
            return this->puller.startShort(parentExtractSize, parentExtract, fewRows, this->ctx);
        constexpr unsigned preload = 0; // the thread reads everything
        this->puller.start(parentExtractSize, parentExtract, paused, preload, false, this->ctx);
    }
    void endThreads() override
    {
        requests.onStop(); // the thread may be waiting to send a request
        Base::endThreads();
    }
    bool isInputDone() const { return inputDone; } // whether all rows of the input were looked up

private:
    CRemoteResultAdaptor &requests;
    // Activities that run often, in child queries and loops, usually have short inputs. If the last input was short,
    // the next one is read without a thread: starting a thread would take longer than all the rest. A first run does
    // the same, unless the rows of the input have to come from far away.
    static constexpr unsigned fewRows = 50;
    bool hasRun = false, wasShort = false;
    unsigned rowsRead = 0; // rows read in this run
    std::atomic<bool> inputDone{false};
};
