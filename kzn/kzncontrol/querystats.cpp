// Commands for the statistics of queries.
#include "kzn/kznmain/querystats.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzncontrol/configuration.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kzncontrol/merge.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznplan/querydll.h"
#include "platform/core/clock.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

#include <string>
#include <unordered_map>

// Callers may use the result without a null check, because an id that the query set does not know
// ends in throwUnknownQuery.
static Owned<IQueryFactory> needQuery(const CQuirnQuerySetManager &queries, const char *id)
{
    Owned<IQueryFactory> query(queries.getQuery(id));
    if (!query)
        throwUnknownQuery(id);
    return query;
}

// ---- The graphs of one query -----------------------------------------------------------------------------------

/// Returns the id of the node or edge whose statistics are in a scope such as "w1:graph1:sg2:a5" or
/// "w1:graph1:sg2:e5_0". Returns null if there is none.
static const char *elementOfScope(const char *scope)
{
    // Only the part after the last colon counts, or the whole text if there is no colon. From
    // "w1:graph1:sg2:a5" that part is "a5" and the result "5", from "w1:graph1:sg2:e5_0" it is
    // "5_0", and a scope that ends in "sg2" gives null. The result points into the scope and must
    // not outlive it.
    const char *last = strrchr(scope, ':');
    last = last ? last + 1 : scope;
    return (*last == 'a' || *last == 'e') ? last + 1 : nullptr;
}

// Rewrites the attributes of a scope as att children, which is the form that createGraphReport
// hands to mergeNodes. An attribute "@x" with the value "7" becomes an att with the name "x" and
// the value "7", as the + 1 skips the "@".
static Owned<IPropertyTree> createStatisticsNode(const IPropertyTree &scope)
{
    Owned<IPropertyTree> node(createPTree("node"));
    Owned<IPTreeAttributeIterator> values(scope.getAttributes());
    for (values->first(); values->isValid(); values->next()) {
        // The name says where the statistics belong and is not a statistic itself.
        if (!strcmp(values->queryName(), "@name"))
            continue;
        IPropertyTree *att = node->addChild(nullptr, createPTree("att"));
        att->setAttribute("@name", values->queryName() + 1);
        att->setAttribute("@value", values->queryValue());
    }
    return node;
}

/// Puts the statistics into the nodes and edges to which they belong, so that those of several servers can be merged.
static Owned<IPropertyTree> createGraphReport(const IWorkUnitGraph &graph)
{
    Owned<IPropertyTree> tree(graph.getTree(true));
    // The report is changed below, so it has to be a copy, or the tree of the graph would change
    // with it.
    Owned<IPropertyTree> report(copyPTree(tree.get()));
    const IPropertyTree *statistics = report->queryChildNamed("Statistics");
    if (!statistics)
        return report;
    // The pointers are borrowed from the report, which has to stay alive while the map is in use.
    // If an id occurs twice, emplace keeps the element that was found first, and nodes are entered
    // before edges.
    std::unordered_map<std::string, IPropertyTree *> elements; // by "@id". Edges have ids, too, such as "5_0"
    for (const char *path : {".//node", ".//edge"})
        for (IPropertyTree &element : eachMatch(*report, path))
            if (const char *id = element.queryAttribute("@id"))
                elements.emplace(id, &element);
    for (const IPropertyTree &scope : eachMatch(*statistics, "Scope")) {
        const char *name = scope.queryAttribute("@name");
        const char *id = name ? elementOfScope(name) : nullptr;
        auto element = elements.find(id ? id : "");
        // Statistics of a scope that matches no element, such as those of a whole subgraph, are
        // left out of the report.
        if (element != elements.end())
            mergeNodes(element->second, createStatisticsNode(scope).get());
    }
    // This has to wait until the loop is done, because the scopes it visits are children of this
    // branch. The figures that found their element are in the nodes and edges by now.
    report->removeChild(statistics);
    return report;
}

static void appendGraphs(const IConstWorkUnit &statsWu, StringBuffer &reply)
{
    reply.append("<Graphs>\n");
    for (unsigned i = 0; i < statsWu.numGraphs(GraphTypeActivities); ++i) {
        Owned<IWorkUnitGraph> graph(statsWu.getGraph(i, GraphTypeActivities));
        encodeXML(graph->queryName(), reply.append("<Graph name='"));
        reply.appendFormat("' wfid='%u'>\n <xgmml>\n", graph->getWfid());
        toXML(createGraphReport(*graph).get(), reply, 2);
        reply.append(" </xgmml>\n</Graph>\n");
    }
    reply.append("</Graphs>\n");
}

namespace {

// Holds what the request asks for while the bindings are searched. The graph name and the wuid are
// pointers into the request tree, so this must not outlive the request.
struct StatsWanted
{
    const char *id;
    const char *graphName; // null: all graphs
    const char *wuid;      // the workunit of the cluster store that gets the statistics; "*": a new one; null: they are
                           // in the reply
};

} // namespace

// Chooses where the statistics are gathered. Without a wuid it is a local workunit made from the
// tree of the query's own workunit, which needs no connection to the store. With one it is a
// workunit in the store, and a missing connection is an error.
static Owned<IConstWorkUnit> openStatsWorkUnit(const char *wuid, const IQueryFactory &query)
{
    needLoaded(query);
    const IConstWorkUnit *workunit = query.queryWorkUnit();
    if (!wuid)
        return Owned<IConstWorkUnit>(createLocalWorkUnit(workunit->getTree()));
    Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
    if (!pilk->connected())
        throwError(errorStatsWorkUnit, "Can't create stats WU - pilk not connected");
    return Owned<IConstWorkUnit>(pilk->createStatsWorkUnit(wuid, workunit->queryLibraryName()));
}

// The lock is needed to change the state, and is given back when update goes out of scope.
static void setCompleted(const IConstWorkUnit &statsWu)
{
    Owned<IWorkUnit> update(statsWu.lock());
    update->setState(WUStateCompleted);
}

/// Returns false if the binding does not serve the query.
static bool appendStats(const CQuirnPackageSetWatcher::Binding &binding, const StatsWanted &wanted, StringBuffer &reply)
{
    if (!binding.isActive())
        return false;
    // The query set of the server decides whether the binding serves the query. After that,
    // needQuery below treats a query set without it as an error.
    Owned<IQueryFactory> query(binding.queries->server->getQuery(wanted.id));
    if (!query)
        return false;
    // All query sets of the binding gather into this one workunit, so it is opened once, before
    // the loop.
    Owned<IConstWorkUnit> statsWu(openStatsWorkUnit(wanted.wuid, *query));
    forEachQuerySet(binding, [&](const CQuirnQuerySetManager &queries, int channel) {
        needQuery(queries, wanted.id)->gatherStats(statsWu.get(), wanted.graphName, channel, false);
    });
    // Only a workunit that was made for this call is completed: the local one, or the one made for
    // "*". One that the caller named, such as "W1", keeps its state, since the caller may go on
    // using it.
    bool isNew = !wanted.wuid || *wanted.wuid == '*';
    if (isNew)
        setCompleted(*statsWu);
    encodeXML(wanted.id, reply.append("<Query id='")).append("'>\n");
    // For "*" this is how the caller learns which workunit was made. The graphs are only written
    // out if there is no workunit in the store to look them up in.
    if (wanted.wuid)
        encodeXML(statsWu->queryId(), reply.append(" <wuid>")).append("</wuid>\n");
    else
        appendGraphs(*statsWu, reply);
    reply.append("</Query>\n");
    return true;
}

static void appendGraphNames(const char *id, const ControlCall &call)
{
    Owned<IQueryFactory> query(findQuery(id, call));
    // A query that is not found adds nothing to the reply and is no error here.
    if (!query)
        return;
    needLoaded(*query);
    StringArray names;
    query->getGraphNames(names);
    encodeXML(id, call.reply.append("<Query id='")).append("'>\n");
    for (unsigned i = 0; i < names.length(); ++i)
        encodeXML(names.item(i), call.reply.append("<Graph name='")).append("'/>");
    call.reply.append("</Query>\n");
}

void getQueryStats(const ControlCall &call)
{
    StatsWanted wanted{needQueryId(call), nullptr, nullptr};
    const IPropertyTree &query = *call.request.queryChildNamed("Query");
    // Actions are compared regardless of case. No action at all means the same as "allGraphs": the
    // graph name stays null. So does "selectGraph" without a name.
    const char *action = query.queryAttribute("@action");
    if (action && equalNoCase(action, "listGraphNames"))
        return appendGraphNames(wanted.id, call);
    if (action && equalNoCase(action, "selectGraph"))
        wanted.graphName = query.queryAttribute("@name");
    else if (action && !equalNoCase(action, "allGraphs"))
        throwErrorf(errorStatsWorkUnit, "invalid action in control:queryStats %s", action);
    wanted.wuid = query.queryAttribute("@wuid");
    // appendStats and openStatsWorkUnit only test for null, so an empty wuid has to become null to
    // put the statistics into the reply.
    if (wanted.wuid && !*wanted.wuid)
        wanted.wuid = nullptr;
    // The search goes on while the callback returns true, so it ends at the first binding that
    // serves the query. If none does, the reply stays as it is.
    forEachBinding(
        [&](const CQuirnPackageSetWatcher::Binding &binding) { return !appendStats(binding, wanted, call.reply); });
}

// ---- Starting over ---------------------------------------------------------------------------------------------

/// Resets the statistics of one query, or of all if `id` is null. Returns false if the binding has no such query.
static bool resetBinding(const CQuirnPackageSetWatcher::Binding &binding, const char *id)
{
    if (!id) {
        forEachQuerySet(binding, [](const CQuirnQuerySetManager &queries, int) {
            queries.forEachQuery([](const char *, IQueryFactory *query) { query->resetQueryTimings(); });
        });
        return true;
    }
    Owned<IQueryFactory> found(binding.queries->server->getQuery(id));
    if (!found)
        return false;
    forEachQuerySet(binding, [&](const CQuirnQuerySetManager &queries, int) {
        // The query is looked up by the name that the found factory reports, not by the id of the
        // request. That name belongs to the factory, which found keeps alive during the loop.
        needQuery(queries, found->queryQueryName())->resetQueryTimings();
    });
    return true;
}

static void resetStats(const char *target, const char *id)
{
    // A missing and an empty target both mean all targets.
    bool isOneTarget = target && *target;
    bool found = false;
    forEachBinding([&](const CQuirnPackageSetWatcher::Binding &binding) {
        if (isOneTarget && !equalNoCase(binding.manager->queryQuerySetName(), target))
            return true;
        bool has = resetBinding(binding, id);
        found |= has;
        // With a target, the search ends at the first binding that has the query. Without one it
        // visits all of them: if the first and the third of three bindings have the query, both
        // are reset.
        return !isOneTarget || !has;
    });
    // A null id stands for all queries, so there is nothing that could be unknown, even if no
    // binding was visited.
    if (id && !found)
        throwUnknownQuery(id);
}

void resetQueryStats(const ControlCall &call)
{
    if (!call.request.queryChildNamed("Query"))
        return resetStats(nullptr, nullptr);
    // The queries are reset one after the other. If one of them throws, those before it have
    // already been reset.
    for (const IPropertyTree &query : eachMatch(call.request, "Query")) {
        const char *id = query.queryAttribute("@id");
        // This check must stay, because resetStats takes a null id to mean all queries. Without
        // it, a Query element that lacks its id would reset everything in its target.
        if (!id || !*id)
            badFormat();
        resetStats(query.queryAttribute("@target"), id);
    }
}

// ---- Over time -------------------------------------------------------------------------------------------------

static time_t readTime(const IPropertyTree &request, const char *name, time_t missing)
{
    // A missing or empty attribute gives the default of the caller, while a text that is not a
    // time is an error.
    const char *text = request.queryAttribute(name);
    if (!text || !*text)
        return missing;
    CDateTime time;
    if (!time.setText(text, true))
        badFormat();
    return time.seconds();
}

// The caller owns the returned tree and has to release it.
static IPropertyTree *getStatsBetween(time_t from, time_t to, const ControlCall &call)
{
    const IPropertyTree *query = call.request.queryChildNamed("Query");
    const char *id = query ? query->queryAttribute("@id") : nullptr;
    bool rawStats = call.request.readBool("@rawStats");
    if (!id)
        return getAllQueryStats(call.request.readBool("@all", true), rawStats, from, to);
    // Raw statistics are fetched by id alone, so they do not depend on findQuery knowing the
    // query.
    if (rawStats)
        return getQueryRawStats(id, from, to);
    Owned<IQueryFactory> factory(findQuery(id, call));
    if (!factory)
        throwErrorf(errorStatsWorkUnit, "Unknown query %s", id);
    return factory->getQueryStats(from, to);
}

void getQueryAggregates(const ControlCall &call)
{
    const time_t untilNow = time(nullptr) + 1; // the end is excluded, and queries that have just run must count
    // Without "@from", the period begins when the process started.
    time_t from = readTime(call.request, "@from", startupTime), to = readTime(call.request, "@to", untilNow);
    toXML(Owned<IPropertyTree>(getStatsBetween(from, to, call)).get(), call.reply);
}
