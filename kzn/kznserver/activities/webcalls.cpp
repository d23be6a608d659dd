#include "platform/web/webcalls.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/process.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/runtime/activities/call.h"

// SOAP and HTTP: make one call, or one call for each row of the input. They return the rows of the responses, or are
// actions.

namespace {

/// Settings of the query for hosts that cannot be reached.
struct BlacklistHints
{
    explicit BlacklistHints(const IPropertyTree &node)
        : isUsed(!node.readBool("hint[@name='noblacklist']/@value")),
          delayMs(read(node, "hint[@name='blacklistdelay']/@value", 5000)),
          retries(read(node, "hint[@name='blacklistretries']/@value", 10)),
          connectMs(read(node, "hint[@name='blacklistconnecttimeout']/@value", 10000)),
          error(node.queryText("hint[@name='blacklisterror']/@value"))
    {
        if (error.isEmpty())
            error.set("connection failed");
    }

    const bool isUsed;
    const unsigned delayMs, retries, connectMs;
    StringAttr error;

private:
    static unsigned read(const IPropertyTree &node, const char *hint, unsigned otherwise)
    {
        constexpr int unset = -1;
        const int value = node.readInt(hint, unset);
        return value == unset ? otherwise : unsigned(value);
    }
};

/// Base of these activities. It provides the rows, settings and log for the calls.
template <class Base, class Helper>
class WebCallActivity : public Base, public IWSCRowProvider, public IQuirnAbortMonitor
{
public:
    COUNT_THROUGH(Base)

    template <class... Arguments>
    WebCallActivity(const BlacklistHints &hints, Arguments... arguments) : Base(arguments...), hints(hints)
    {
    }

    // Called on the threads of the calls
    IHVundSoapActionArg *queryActionHelper() override { return &helper; }
    const void *getNextRow() override
    {
        LockScope block(inputCrit);
        const void *row = inputEnded ? nullptr : nextUngrouped(*this->inputStream);
        inputEnded = !row;
        return row;
    }
    void releaseRow(const void *row) override { quirnmem::releaseRow(row); }
    bool useBlacklister() override { return hints.isUsed; }
    unsigned getBLConnectTimeout() override { return hints.connectMs; }
    unsigned getBLRetries() override { return hints.retries; }
    unsigned getBLDelay() override { return hints.delayMs; }
    const char *getBLerror() override { return hints.error.get(); }
    unsigned queryActivityId() const override { return this->activityId; }
    bool mayReplace(const IException &failure) override { return !mayPass(failure); }
    void checkForAbort() override { this->checkAbort(); }

protected:
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return QuirnSourceCharacteristics::hasRowLatency;
    }
    /// Starts new calls. The threads of earlier calls must have ended. The allocator is for the responses; it is null
    /// if nobody reads them.
    Owned<IWSCHelper> startCalls(IEngineRowAllocator *allocator) UNCHECKED_LOCKS
    {
        inputEnded = false;
        const bool hasCertificate = clientCert && !clientCert->certificate.isEmpty() &&
                                    !clientCert->privateKey.isEmpty() && !clientCert->passphrase.isEmpty();
        auto create = this->getKind() == VAKhttp_rowdataset ? createHttpCallHelper : createSoapCallHelper;
        Owned<IWSCHelper> calls(create(this, allocator, this->ctx->queryAuthToken(), this->input ? SCdataset : SCrow,
                                       hasCertificate ? clientCert.get() : nullptr, *this, this));
        calls->start();
        return calls;
    }

    Helper &helper = this->template helperOf<Helper>();

private:
    const BlacklistHints &hints; // owned by the factory
    Mutex inputCrit;
    bool inputEnded GUARDED_BY(inputCrit) = false;
};

class CQuirnServerSoapCallActivity : public WebCallActivity<CQuirnServerActivity, IHVundSoapCallArg>
{
public:
    using WebCallActivity::WebCallActivity;

    IHVundSoapCallArg *queryCallHelper() override { return &helper; }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (hasEnded)
            return nullptr;
        const void *row = wrapped([this] {
            if (!calls)
                calls = startCalls(rowAllocator.get());
            return calls->nextRow();
        });
        if (row)
            ++processed;
        hasEnded = !row;
        return row;
    }
    void stop() override
    {
        if (Owned<IWSCHelper> ended = std::move(calls))
            ended->abort();
        WebCallActivity::stop();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override { hasEnded = false; }

private:
    Owned<IWSCHelper> calls; // calls of this run
    bool hasEnded = false;
};

class CQuirnServerSoapActionActivity : public WebCallActivity<CQuirnServerInternalSinkActivity, IHVundSoapActionArg>
{
public:
    using WebCallActivity::WebCallActivity;

    IHVundSoapCallArg *queryCallHelper() override { return nullptr; }
    const void *getNextRow() override
    {
        const void *row = WebCallActivity::getNextRow();
        if (row)
            ++numSent;
        return row;
    }
    void onExecute() override
    {
        numSent = 0;
        try {
            wrapped([this] {
                Owned<IWSCHelper> calls = startCalls(nullptr);
                calls->waitUntilDone();
                if (IException *failure = calls->getError())
                    throw failure;
            });
        } catch (IException *e) {
            if (isSink()) // otherwise, the activity that runs it may handle the failure
                ctx->notifyAbort(e);
            throw;
        }
        processed += numSent;
    }

private:
    std::atomic<unsigned> numSent{0};
};

template <class Base> class WebCallFactory : public Base
{
public:
    template <class... Arguments>
    explicit WebCallFactory(const ActivityNode &node, Arguments... arguments)
        : Base(node, arguments..., soapStatistics), hints(node.tree)
    {
    }

protected:
    const BlacklistHints hints;
};

class CQuirnServerSoapCallActivityFactory : public WebCallFactory<CQuirnServerActivityFactory>
{
public:
    using WebCallFactory::WebCallFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerSoapCallActivity(hints, ctx, this, probeManager);
    }
};

class CQuirnServerSoapActionActivityFactory : public WebCallFactory<CQuirnServerInternalSinkFactory>
{
public:
    explicit CQuirnServerSoapActionActivityFactory(const ActivityNode &node) : WebCallFactory(node, false) {}
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerSoapActionActivity(hints, ctx, this, probeManager, usageCount);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerSoapRowCallActivityFactory =
    createFactory<CQuirnServerSoapCallActivityFactory>;
ServerActivityCreator *const createQuirnServerSoapDatasetCallActivityFactory =
    createFactory<CQuirnServerSoapCallActivityFactory>;
ServerActivityCreator *const createQuirnServerSoapRowActionActivityFactory =
    createFactory<CQuirnServerSoapActionActivityFactory>;
ServerActivityCreator *const createQuirnServerSoapDatasetActionActivityFactory =
    createFactory<CQuirnServerSoapActionActivityFactory>;
