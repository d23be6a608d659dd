#include "platform/runtime/activities/fetch.h"
#include "kzn/kznfile/filepartmap.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/remotelookup.h"
#include "kzn/kznserver/activities/sentrow.h"

#include <deque>

// FETCH and its kinds: each row of the input contains the position of a record in a data file. The agents that have the
// parts of this file read the records, and make the rows of the output from them.

namespace {

class CQuirnServerFetchActivityFactory final : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerFetchActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node, diskStatistics), remoteId(node.remoteId)
    {
        const Owned<IHVundArg> made(node.helperFactory());
        auto &helper = helperAs<IHVundFetchBaseArg>(*made, id, kind);
        isNamedAtRunTime = areFilesDynamic() || helper.getFetchFlags() & (FFvarfilename | FFdynamicfilename);
        extractedMeta.set(helper.queryExtractedMeta());
        SentFormat::check(extractedMeta.get());
        if (isNamedAtRunTime)
            return;
        datafile = findFile(RtlText(helper.getFileName()).get(), helper.getFetchFlags() & FFdatafileoptional);
        if (datafile)
            map.take(datafile->getFileMap());
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const override
    {
        if (datafile)
            return addXrefFileInfo(reply, *datafile);
        if (isNamedAtRunTime)
            return;
        const Owned<IHVundArg> made(&getHelper());
        addXrefByName(reply, RtlText(static_cast<IHVundFetchBaseArg &>(*made).getFileName()).get());
    }

    const RemoteActivityId remoteId;
    // Format of what agents need from the input's rows; null if they need nothing.
    Linked<IOutputMetaData> extractedMeta;
    bool isNamedAtRunTime;
    Linked<IFilePartMap> map; // null if there is no file, or if each run finds it

private:
    Owned<const IResolvedFile> datafile;
};

class CQuirnServerFetchActivity final : public RemoteLookups<>, private ILocalRowSource
{
public:
    CQuirnServerFetchActivity(IQuirnAgentContext *ctx, const CQuirnServerFetchActivityFactory *factory,
                              IProbeManager *probeManager)
        : RemoteLookups(remote, ctx, factory, probeManager), factory(*factory),
          remote(ctx, *this, factory->remoteId, meta, *basehelper, *this, true), map(factory->map)
    {
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        RemoteLookups::onCreate(newColocalParent);
        // If the server finds a file at run time, agents ask the server for it. Only a reader of their replies can
        // answer, so requests are sent only when somebody reads.
        remote.onCreate(newColocalParent, factory.isNamedAtRunTime);
    }
    void reset() override UNCHECKED_LOCKS // the puller has ended
    {
        RemoteLookups::reset();
        ahead = {};
        numDropped = 0;
        pauses.clear();
        if (factory.isNamedAtRunTime) {
            varFileInfo.clear();
            map.clear();
        }
    }
    const IResolvedFile *queryVarFileInfo() const override { return varFileInfo.get(); }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        ahead.expect(remote.processed, likelyRows);
        if (puller.needsExpect(remote.processed + numDropped))
            expectMore();
        return counted(remote.nextRow());
    }
    void limitRows(uint64_t most) override
    {
        if (!meta.isGrouped())
            ahead.limit(most);
    }
    void onLimitExceeded(bool) override { helper.onLimitExceeded(); }

    /// Sends what the agent's half of the fetch needs for this row.
    void lookUp(const void *takenRow) override
    {
        const quirnmem::OwnedRow row(takenRow);
        if (!map) // the file is optional, and missing
            return;
        const uint64_t position = helper.getFilePosition(row.get());
        const unsigned part = findPart(*map, position);
        if (!factory.extractedMeta) {
            remote.ask(part, 0, {position});
            return;
        }
        extracted.make([&](ARowBuilder &out) { return helper.extractFields(out, row.get()); });
        extracted.writeEntry(remote, part, 0, position);
    }

    /// Leaves a mark among the requests, so that the reader comes back for more if agents have dropped all records.
    void processPause() override
    {
        remote.flush();
        {
            LockScope block(pausesCrit);
            pauses.push_back(puller.countRead());
        }
        remote.injectResult(Owned<IMessageResult>(createLocalRowsResult(*this)));
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ahead.expect(remote.processed, wanted.expected);
        RemoteLookups::nextBatch(batch, wanted);
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        RemoteLookups::doStart(parentExtractSize, parentExtract, paused);
        remote.onStart(parentExtractSize, parentExtract);
        remote.setLimits(helper.getRowLimit(), noRowLimit, noStopAfter);
        if (factory.isNamedAtRunTime) {
            varFileInfo.take(resolveLFNFlat(RtlText(helper.getFileName()).get(),
                                            helper.getFetchFlags() & FFdatafileoptional,
                                            factory.isActivityCodeSigned()));
            map.take(varFileInfo ? varFileInfo->getFileMap() : nullptr);
        }
        startLookups(parentExtractSize, parentExtract, paused, ctx->queryOptions().fetchPreload);
    }

private:
    /// Called by the reader when it has read everything before a mark.
    const void *nextLocalRow(bool &isEnd) override
    {
        isEnd = true;
        {
            LockScope block(pausesCrit);
            numDropped = pauses.front() - remote.processed;
            pauses.pop_front();
        }
        if (puller.needsExpect(remote.processed + numDropped))
            expectMore();
        return nullptr;
    }
    void expectMore()
    {
        const uint64_t read = remote.processed + numDropped;
        puller.expect(read, ahead.countInput(remote.processed, read));
    }

    IHVundFetchBaseArg &helper = helperOf<IHVundFetchBaseArg>();
    const CQuirnServerFetchActivityFactory &factory;
    CRemoteResultAdaptor remote;
    Linked<IFilePartMap> map;
    Owned<const IResolvedFile> varFileInfo; // the file that this run has named
    RowsAhead ahead;                        // the rows that the consumer probably wants
    uint64_t numDropped = 0;                // rows of the input whose records were read, but not returned
    Mutex pausesCrit;
    std::deque<uint64_t> pauses GUARDED_BY(pausesCrit); // for each mark, the number of input rows before it
    SentRow extracted{factory.extractedMeta.get()};
};

IQuirnServerActivity *CQuirnServerFetchActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                       IProbeManager *probeManager) const
{
    return new CQuirnServerFetchActivity(ctx, this, probeManager);
}

} // namespace

ServerActivityCreator *const createQuirnServerFetchActivityFactory = createFactory<CQuirnServerFetchActivityFactory>;
