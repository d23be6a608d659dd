/*
 * Lets a server query run a graph on agents and read back what it yields. The first activity sends
 * one request when it starts and then steps aside: its consumer reads straight from the adaptor,
 * which also applies the row limit. The second activity sits at the end of a graph, takes one row
 * and hands it to the helper. Its factory decides whether the result is run as a sink, run by its
 * users, or replaced by a null sink.
 */
#include "kzn/kzn/signals.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/remoteadaptor.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/activities/fetch.h"

// Graphs that run on agents. One activity reads the rows of all agents. The other one is part of such a graph, and
// takes its result.

namespace {

// ---- The rows of all channels ------------------------------------------------------------------------------------

class CQuirnServerRemoteActivityFactory;

class CQuirnServerRemoteActivity final : public SourceActivity<>, public IQuirnServerErrorHandler
{
public:
    CQuirnServerRemoteActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                               const RemoteActivityId &remoteId, IProbeManager *probeManager)
        : SourceActivity(ctx, factory, probeManager), remote(ctx, *this, remoteId, meta, *basehelper, *this, false)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        SourceActivity::onCreate(newColocalParent);
        // With false, requests do not wait until somebody reads the replies.
        remote.onCreate(newColocalParent, false);
    }
    // Both 0 and NotFound give the adaptor, so a consumer never gets this activity itself as its
    // input.
    IFinalQuirnInput *queryOutput(unsigned idx) override { return idx == 0 || idx == NotFound ? &remote : nullptr; }
    const void *nextRow() override { throwInternalError(); } // the consumer reads `remote`
    const IResolvedFile *queryVarFileInfo() const override { return nullptr; }
    void reset() override
    {
        SourceActivity::reset();
        // The exchange sets the adaptor's count to zero, so a second reset adds nothing: 5 rows
        // are added once, then 0.
        processed += unsigned(std::exchange(remote.processed, 0));
    }
    void gatherStats(CRuntimeStatisticCollection &merged) const override
    {
        SourceActivity::gatherStats(merged);
        remote.gatherStats(merged);
    }

    void onLimitExceeded(bool) override { helper.onLimitExceeded(); }
    const void *createLimitFailRow(bool) override { UNIMPLEMENTED; }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        SourceActivity::doStart(parentExtractSize, parentExtract, paused);
        remote.onStart(parentExtractSize, parentExtract);
        // Limits are set before the request is made. Only the row limit comes from the helper, as
        // the other two are switched off.
        remote.setLimits(helper.getRowLimit(), noRowLimit, noStopAfter);
        remote.ask(0, 0);
        remote.flush();
        // Nothing more is asked for in this run, so the single request is flushed and the sending
        // side closed at once.
        remote.senddone();
    }

private:
    IHVundRemoteArg &helper = helperOf<IHVundRemoteArg>();
    CRemoteResultAdaptor remote;
};

class CQuirnServerRemoteActivityFactory final : public SourceFactory<>
{
public:
    explicit CQuirnServerRemoteActivityFactory(const ActivityNode &node)
        : SourceFactory(node, allStatistics), remoteId(node.remoteId)
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerRemoteActivity(ctx, this, remoteId, probeManager);
    }
    // A root without output metadata has no rows to pass on, so it has to be executed as a sink.
    bool isSink() const override { return isRoot && !meta.queryMeta(); }

private:
    const RemoteActivityId remoteId;
};

// ---- The result within the graph ---------------------------------------------------------------------------------

class CQuirnServerRemoteResultActivity final : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;

    void onExecute() override
    {
        // Reads a single row and owns it until the helper has returned. If the input is empty, the
        // helper gets null.
        const quirnmem::OwnedRow row(inputStream->nextRow());
        wrapped([&] { helperOf<IHVundRemoteResultArg>().takeResult(row.get()); });
    }
};

class CQuirnServerRemoteResultActivityFactory final : public CQuirnServerInternalSinkFactory
{
public:
    explicit CQuirnServerRemoteResultActivityFactory(const ActivityNode &node)
        : CQuirnServerInternalSinkFactory(node, takesInternalResult(node))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (!dependentCount && !isRoot)
            return createQuirnServerNullSinkActivity(ctx, this, probeManager);
        return new CQuirnServerRemoteResultActivity(ctx, this, probeManager, usageCount);
    }
    bool isSink() const override
    {
        // True if the result is internal and all of its uses are dependencies. With 2 dependents
        // and 2 uses it is not a sink, even as a root; with 2 dependents and 3 uses it is one only
        // as a root.
        const bool isRunByUsers = isInternal && dependentCount && dependentCount == usageCount;
        return !isRunByUsers && (isRoot || !dependentCount);
    }

private:
    static bool takesInternalResult(const ActivityNode &node)
    {
        // Called while the base class is still being constructed, hence static. It makes a
        // temporary helper just to read the sequence, and releases it on return.
        const Owned<IHVundArg> helper(node.helperFactory());
        return helperAs<IHVundRemoteResultArg>(*helper, node.id, node.kind).getSequence() == ResultSequenceInternal;
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerRemoteActivityFactory = createFactory<CQuirnServerRemoteActivityFactory>;
ServerActivityCreator *const createQuirnServerRemoteResultActivityFactory =
    createFactory<CQuirnServerRemoteResultActivityFactory>;
