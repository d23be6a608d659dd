// The server's side of a query.
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kzncontext/workflow.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznmain/querystats.h"
#include "kzn/kznplan/sentnames.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznquery/loadedquery.h"
#include "kzn/kznstate/packageset.h"
#include "platform/workunit/workunit.h"

namespace {

class CQuirnServerQueryFactory final : public CQueryFactory
{
public:
    explicit CQuirnServerQueryFactory(const QuerySource &source)
        : CQueryFactory(source), queryStats(createQueryStatsAggregator(source.id, statsExpiryTime)),
          makeProcess(source.dll ? source.dll->getProcessFactory() : nullptr)
    {
    }

    IOxtProcess *createProcess() const override
    {
        REQUIRE(makeProcess);
        return makeProcess();
    }

    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *wu, bool isOnce, const IQuirnContextLogger &logctx,
                                                 const QueryOptions &runOptions) const override
    {
        REQUIRE(dll->queryWorkUnit());
        WorkflowStart &start = workflowStarts[isOnce];
        std::call_once(start.made, [&] {
            if (IPropertyTree *workflow = dll->queryWorkUnit()->queryWorkflowTree())
                start.items.take(selectWorkflowItems(workflow, isOnce));
        });
        if (!start.items)
            return nullptr;
        return createQuirnWorkflowMachine(start.items.get(), wu, isOnce, runOptions.parallelWorkflow,
                                          runOptions.numWorkflowThreads, logctx);
    }
    IQuirnServerContext *createContext(IPropertyTree *request, IZorvProtocolResponse *protocol, unsigned flags,
                                       const ContextLogger &logctx, PTreeReaderOptions xmlReadFlags,
                                       const char *querySetName) const override
    {
        checkSuspended();
        return createQuirnServerContext(request, protocol, this, flags, logctx, xmlReadFlags, querySetName);
    }
    IQuirnServerContext *createContext(IConstWorkUnit *wu, const ContextLogger &logctx) const override
    {
        checkSuspended();
        return createWorkUnitServerContext(wu, this, logctx);
    }
    void noteQuery(time_t startTime, bool failed, unsigned elapsedMs, unsigned memused, unsigned agentsReplyLen,
                   unsigned bytesOut) const override
    {
        queryStats->noteQuery(startTime, failed, elapsedMs, memused, agentsReplyLen, bytesOut);
    }
    IPropertyTree *getQueryStats(time_t from, time_t to) const override { return queryStats->getStats(from, to); }
    SentNames *querySentNames() const override { return &sentNames; }

protected:
    ActivityArray *loadGraph(const IPropertyTree &graph) override
    {
        Owned<ActivityArray> activities(createGraphArray(graph));
        for (const IPropertyTree &node : eachMatch(graph, "node")) {
            loadSubgraph(node, *activities);
            constexpr unsigned noSubgraph = 0;
            loadNode(node, noSubgraph, *activities);
        }
        addDependencies(graph, *activities);
        if (!suspended()) {
            checkGraph(*activities);
            settleFormats(*activities, isOnlyChecked());
            placeResults(*activities);
        }
        return activities.detach();
    }

private:
    struct WorkflowStart
    {
        std::once_flag made;
        Owned<CWorkflowItems> items;
    };

    const Owned<IQueryStatsAggregator> queryStats;
    const ProcessFactory makeProcess;        // null as long as nothing can run
    mutable WorkflowStart workflowStarts[2]; // of ordinary runs, and of the run that computes the shared values
    mutable SentNames sentNames;
};

} // namespace

bool hasOnceSection(const IQueryDll &dll)
{
    const IPropertyTree *workflow = dll.queryWorkUnit()->queryWorkflowTree();
    return workflow && workflow->queryChild("Item[@mode='once']");
}

CQueryFactory *obtainServerQuery(QuerySource source, bool retryFailed)
{
    source.channel = 0;
    return CQueryFactory::obtain(source.files->versionOf(source.hash), source.channel, retryFailed, [&] {
        Owned<ISharedOnceContext> onceContext;
        if (selfTestMode)
            source.dll = nullptr;
        if (source.dll) {
            checkWorkunitVersionConsistency(source.dll);
            if (hasOnceSection(*source.dll))
                onceContext.take(createSharedOnceContext());
        }
        source.onceContext = onceContext.get();
        return new CQuirnServerQueryFactory(source);
    });
}

IQueryFactory *createServerQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                        const IPropertyTree *stateInfo, bool isDynamic, bool forceRetry,
                                        const LibraryFinder &findLibrary)
{
    Owned<const IQueryDll> library(dll);
    UsedFiles files;
    hash64_t hash = CQueryFactory::getQueryHash(id, dll, package, stateInfo, files, isDynamic, findLibrary);
    Owned<CQueryFactory> query(obtainServerQuery({id, dll, package, hash, 0, isDynamic, stateInfo, &files},
                                                 forceRetry || reloadRetriesFailed));
    query->init();
    return query.detach();
}

IQueryFactory *createServerQueryFactoryFromWu(IConstWorkUnit *wu, const IQueryDll *dll)
{
    Linked<const IQueryDll> library(dll);
    if (!library)
        library.take(createWuQueryDll(wu));
    const LibraryFinder findLibrary = [](const char *name, unsigned interfaceHash) {
        return globalPackageSetManager->lookupLibrary(name, interfaceHash);
    };
    Owned<IQueryFactory> query(createServerQueryFactory(wu->queryId(), library.detach(), queryRootQuirnPackage(),
                                                        nullptr, true, false, findLibrary));
    query->preloadOnce(WAIT_FOREVER);
    return query.detach();
}
