// The agents' side of a query: the activities that read the files of one channel.
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznquery/loadedquery.h"
#include "platform/threads/lock.h"
#include "platform/workunit/workunit.h"

namespace {

class CAgentQueryFactory final : public CQueryFactory
{
public:
    explicit CAgentQueryFactory(const QuerySource &source) : CQueryFactory(source) {}

    IQuirnAgentContext *createAgentContext(const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                           bool hasChildren) const override
    {
        return ::createAgentContext(this, logctx, packet, hasChildren);
    }
    IPropertyTree &queryOnceContext(const IQuirnContextLogger &logctx) const override
    {
        return useValues(logctx).queryOnceContext(*this, logctx);
    }
    IDeserializedResultStore &queryOnceResultStore() const override
    {
        REQUIRE(knownValues);
        return knownValues.load(std::memory_order_acquire)->queryOnceResultStore();
    }
    MissingValues findMissingValues() const override;

protected:
    ActivityArray *loadGraph(const IPropertyTree &graph) override
    {
        Owned<ActivityArray> activities(createGraphArray(graph));
        for (const IPropertyTree &node : eachMatch(graph, "node"))
            loadOuterSubgraph(node, *activities);
        addDependencies(graph, *activities);
        if (!suspended()) {
            checkGraph(*activities);
            settleChildQueries(*activities);
        }
        return activities.detach();
    }

private:
    static constexpr unsigned serversChannel = 0;

    ISharedOnceContext &useValues(const IQuirnContextLogger &logctx) const;
    Owned<IQueryFactory> getServerSide() const;
    static void settleChildQueries(const ActivityArray &activities)
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            unsigned childId;
            for (unsigned j = 0; const ActivityArray *child = activities.item(i).queryChildQuery(j, childId); ++j)
                settleFormats(*child);
        }
    }
    void loadOuterSubgraph(const IPropertyTree &node, ActivityArray &activities);
    void loadAgentNode(const IPropertyTree &node, unsigned subgraphId, ActivityArray &activities);
    void loadNested(const IPropertyTree &node, ActivityArray &activities);
    void addFetchHalf(const ActivityNode &node, ActivityArray &activities);

    mutable Mutex valuesLock; // held when knownValues is set
    mutable Linked<ISharedOnceContext> values GUARDED_BY(valuesLock);
    mutable std::atomic<ISharedOnceContext *> knownValues{nullptr}; // null until they are complete
};

/// Agents never compute the values that all runs share. They ask the server's side, which may have been loaded again
/// since, and keep its values.
ISharedOnceContext &CAgentQueryFactory::useValues(const IQuirnContextLogger &logctx) const
{
    if (ISharedOnceContext *known = knownValues.load(std::memory_order_acquire))
        return *known;
    Linked<ISharedOnceContext> found(sharedOnceContext);
    REQUIRE_AS(found, "sharedOnceContext");
    if (!found->hasValues()) {
        const Owned<IQueryFactory> server = getServerSide();
        server->checkSuspended();
        server->queryOnceContext(logctx);
        found.set(server->querySharedOnceContext());
    }
    LockScope block(valuesLock);
    if (!knownValues) {
        values = found;
        knownValues.store(values.get(), std::memory_order_release);
    }
    return *knownValues;
}

MissingValues CAgentQueryFactory::findMissingValues() const
{
    if (!sharedOnceContext || knownValues || sharedOnceContext->hasValues())
        return {};
    const Owned<IQueryFactory> server(findLoaded(queryVersion(), serversChannel));
    return server ? server->findMissingValues() : MissingValues();
}

/// Returns the server's side of this version. It is loaded again if only agents still have the version.
Owned<IQueryFactory> CAgentQueryFactory::getServerSide() const
{
    const char *id = queryQueryName();
    Owned<IQueryFactory> server(findLoaded(queryVersion(), serversChannel));
    if (!server)
        server.take(createServerQueryFactory(
            id, dll.getLink(), *package, stateInfo.get(), isDynamic(), false,
            [this](const char *name, unsigned interfaceHash) { return lookupLibrary(name, interfaceHash); }));
    if (server->queryHash() != queryHash())
        throwErrorf(MSGAUD_operator, errorUnknownQuery, "The files of this version of %s have been replaced", id);
    return server;
}

void CAgentQueryFactory::loadOuterSubgraph(const IPropertyTree &node, ActivityArray &activities)
{
    unsigned subgraphId = unsigned(node.readInt("@id"));
    for (const IPropertyTree &child : eachMatch(node, "att/graph/node"))
        loadAgentNode(child, subgraphId, activities);
    loadAgentNode(node, subgraphId, activities);
}

void CAgentQueryFactory::loadAgentNode(const IPropertyTree &tree, unsigned subgraphId, ActivityArray &activities)
{
    auto kind = VundActivityKind(tree.readInt("att[@name='_kind']/@value"));
    if (kind == VAKsubgraph)
        return loadNested(tree, activities);
    AgentActivityCreator *create = findAgentActivity(kind);
    bool readsFile = kind == VAKdiskread || kind == VAKcsvread || kind == VAKxmlread || kind == VAKjsonread;
    if (!create || (readsFile && isSpillNode(tree))) // spills are read on the node that wrote them
        return;
    ActivityNode node = describeNode(tree, subgraphId, kind);
    if (suspended())
        return addActivity(createQuirnDummyActivityFactory(node), activities);
    Owned<IAgentActivityFactory> activity(create(node));
    bool isKeyedJoin = kind == VAKkeyedjoin || kind == VAKkeyeddenormalize || kind == VAKkeyeddenormalizegroup;
    if (isKeyedJoin && node.isDiskAccessRequired())
        addFetchHalf(node, activities);
    addActivity(activity.detach(), activities);
}

/// Loads subgraphs and child queries. The server's half of a child query only runs here if it is below an activity that
/// runs here.
void CAgentQueryFactory::loadNested(const IPropertyTree &node, ActivityArray &activities)
{
    const IPropertyTree *graph = node.queryChild("att/graph");
    REQUIRE(graph);
    unsigned id = unsigned(node.readInt("@id"));
    if (!graph->readBool("@child")) {
        unsigned parentId = unsigned(node.readInt("att[@name='_parentActivity']/@value"));
        REQUIRE(parentId);
        noteChildQuery(parentId, id);
        const bool runsHere = activities.findActivityIndex(parentId) != NotFound;
        for (const unsigned half : {RemoteActivityId::fetchHalf, 0u}) // both halves of a keyed join use its helper
            if (IActivityFactory *parent = runsHere ? allActivities.getValue(parentId | half) : nullptr)
                parent->addChildQuery(id, loadChildGraph(*graph));
    }
    for (const IPropertyTree &child : eachMatch(*graph, "node"))
        loadAgentNode(child, id, activities);
}

void CAgentQueryFactory::addFetchHalf(const ActivityNode &node, ActivityArray &activities)
{
    IAgentActivityFactory *fetch = createQuirnKeyedJoinFetchActivityFactory(node);
    activities.append(fetch);
    allActivities.setValue(fetch->queryId() | RemoteActivityId::fetchHalf, fetch);
}

/// `files` are those that agents need, and those of `source` are for the server's side.
CQueryFactory *obtainAgentQuery(QuerySource source, const UsedFiles &files, bool retryFailed)
{
    // The server's side has the values that both sides share. It has to be loaded first, and outside of the lock that
    // `obtain` takes, because another thread may be loading it.
    Owned<CQueryFactory> server;
    if (source.dll) {
        server.take(obtainServerQuery(source, false));
        server->init();
        source.onceContext = server->querySharedOnceContext();
    }
    source.files = &files;
    return CQueryFactory::obtain(files.versionOf(source.hash), source.channel, retryFailed,
                                 [&] { return new CAgentQueryFactory(source); });
}

} // namespace

IQueryFactory *createAgentQueryFactory(const char *id, const IQueryDll *dll, const IQuirnPackage &package,
                                       unsigned channel, const IPropertyTree *stateInfo, bool isDynamic,
                                       bool forceRetry, const LibraryFinder &findLibrary)
{
    Owned<const IQueryDll> library(dll);
    UsedFiles files;
    hash64_t hash = CQueryFactory::getQueryHash(id, dll, package, stateInfo, files, isDynamic, findLibrary);
    bool retryFailed = forceRetry || reloadRetriesFailed;
    const UsedFiles own = files.ofAgents();
    Owned<CQueryFactory> query(CQueryFactory::findCached(own.versionOf(hash), channel, retryFailed));
    if (!query)
        query.take(obtainAgentQuery({id, dll, package, hash, channel, isDynamic, stateInfo, &files}, own, retryFailed));
    query->init();
    return query.detach();
}

IQueryFactory *createAgentQueryFactoryFromWu(IConstWorkUnit *wu, unsigned channel)
{
    return createAgentQueryFactory(wu->queryId(), createWuQueryDll(wu), queryRootQuirnPackage(), channel, nullptr, true,
                                   false);
}

IQueryFactory *getQueryFactory(hash64_t hashValue, unsigned channel)
{
    return CQueryFactory::findLoaded(hashValue, channel);
}
