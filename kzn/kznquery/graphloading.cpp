// Makes the factories of a query's activities from its graphs.
//
// A graph is a tree of subgraphs and child queries. The activities of all subgraphs are in one array. Each child query
// has its own array, which its parent activity holds. Edges with a control id, and all edges between subgraphs, are
// dependencies: the source runs before the target, or when the target asks for it.
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznquery/loadedquery.h"
#include "kzn/kznserver/activities.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/steperror.h"

namespace {

// Ids and indexes are unsigned throughout, so a negative number would turn into a very large one:
// -1 becomes 4294967295.
unsigned readNumber(const IPropertyTree &tree, const char *path) { return unsigned(tree.readInt(path)); }

// Id of the activity that holds the child query. Zero is no valid id here, and fails.
unsigned childQueryParent(const IPropertyTree &node)
{
    unsigned parentId = readNumber(node, "att[@name='_parentActivity']/@value");
    REQUIRE(parentId);
    return parentId;
}

// Such edges are left out both within subgraphs and between them.
bool leadsIntoChildGraph(const IPropertyTree &edge) { return edge.readInt("att[@name='_childGraph']/@value") != 0; }

} // namespace

// The ends of an edge with what a dependency needs. The caller chooses the paths, because edges
// within a graph name their activities in other attributes than edges between subgraphs.
struct CQueryFactory::Dependency
{
    Dependency(const IPropertyTree &edge, const char *sourcePath, const char *targetPath)
        : sourceId(readNumber(edge, sourcePath)), targetId(readNumber(edge, targetPath)),
          sourceIdx(readNumber(edge, "att[@name='_sourceIndex']/@value")),
          controlId(edge.readInt("att[@name='_when']/@value")), edgeId(edge.queryAttribute("@id"))
    {
    }

    unsigned sourceId;
    unsigned targetId;
    unsigned sourceIdx;
    int controlId;
    // Points into the tree of the edge, so this struct must not outlive that tree. Null if the
    // edge has no id.
    const char *edgeId;
};

// ---- Activities ----------------------------------------------------------------------------------------------------

ActivityArray *CQueryFactory::createGraphArray(const IPropertyTree &graph) const
{
    // A library's graph may have several instances at once, as it is run for its callers; hence
    // one attribute sets both flags.
    bool isLibrary = graph.readBool("@library");
    ActivityArrayFlags flags{
        .multiInstance = isLibrary, .library = isLibrary, .sequential = graph.readBool("@sequential")};
    Owned<ActivityArray> activities(new ActivityArray(flags, readNumber(graph, "@wfid")));
    if (isLibrary)
        activities->setLibraryGraphId(readNumber(graph, "node/@id"));
    // Hands the reference to the caller. Until then, an exception releases the array.
    return activities.detach();
}

// Builds the array of one child query with all that is nested in it. Nodes come first, because an
// edge can only be added when both of its ends can be found in the array.
ActivityArray *CQueryFactory::loadChildGraph(const IPropertyTree &graph)
{
    ActivityArrayFlags flags{.multiInstance = true,
                             .delayed = graph.readBool("@delayed"),
                             .library = graph.readBool("@library"),
                             .sequential = graph.readBool("@sequential")};
    Owned<ActivityArray> activities(new ActivityArray(flags, readNumber(graph, "@wfid")));
    unsigned subgraphId = readNumber(graph, "@id");
    for (const IPropertyTree &node : eachMatch(graph, "node"))
        loadNode(node, subgraphId, *activities);
    for (const IPropertyTree &edge : eachMatch(graph, "edge"))
        addEdge(edge, activities->findActivityIndex(readNumber(edge, "@target")), *activities);
    return activities.detach();
}

// Adds the activities of a subgraph to the array of the graph around it, without an array of its
// own. Only the subgraph id in each activity still tells where it came from.
void CQueryFactory::loadSubgraph(const IPropertyTree &node, ActivityArray &activities)
{
    unsigned subgraphId = readNumber(node, "@id");
    for (const IPropertyTree &child : eachMatch(node, "att/graph/node"))
        loadNode(child, subgraphId, activities);
    for (const IPropertyTree &edge : eachMatch(node, "att/graph/edge"))
        if (!leadsIntoChildGraph(edge))
            addEdge(edge, activities.recursiveFindActivityIndex(readNumber(edge, "@target")), activities);
}

// Turns one node into an activity, into more activities of the same array, or into a child query
// of an activity that is already there. Nodes without a kind are passed over.
void CQueryFactory::loadNode(const IPropertyTree &node, unsigned subgraphId, ActivityArray &activities)
{
    auto kind = VundActivityKind(readNumber(node, "att[@name='_kind']/@value"));
    if (kind == VAKnone)
        return;
    if (kind != VAKsubgraph)
        return addActivity(createActivityFactory(kind, subgraphId, node), activities);

    const IPropertyTree *graph = node.queryChild("att/graph");
    REQUIRE(graph);
    // With this attribute the nested activities join the current array. Without it, the nested
    // graph becomes a child query with an array of its own.
    if (graph->readBool("@child"))
        return loadSubgraph(node, activities);
    // The parent has to be in the array by now, so its node has to come before that of its child
    // query.
    unsigned parent = activities.findActivityIndex(childQueryParent(node)), id = readNumber(node, "@id");
    REQUIRE(parent != NotFound);
    // Needed before the child graph is loaded: describeNode looks up the noted format while it
    // describes the activities of that graph.
    noteChildQuery(childQueryParent(node), id);
    activities.item(parent).addChildQuery(id, loadChildGraph(*graph));
}

// Takes over the caller's reference, which goes into the array. The map covers all graphs of the
// query, including child queries, so that an activity can be found by its id alone.
void CQueryFactory::addActivity(IActivityFactory *taken, ActivityArray &activities)
{
    activities.append(taken);
    allActivities.setValue(taken->queryId(), taken);
}

// ---- Factories -----------------------------------------------------------------------------------------------------

ActivityNode CQueryFactory::describeNode(const IPropertyTree &tree, unsigned subgraphId, VundActivityKind kind)
{
    unsigned activityId = readNumber(tree, "@id");
    // A suspended query gets no helper factory, so that none of its own code is called. The remote
    // id combines the activity id with bits for the priority, next to the hash of the query.
    return {.id = activityId,
            .subgraphId = subgraphId,
            .kind = kind,
            .queryFactory = *this,
            .helperFactory = suspended() ? nullptr : findHelper(activityId, kind),
            .tree = tree,
            .remoteId = {queryHash(), activityId | getPriorityMask(options.priority)},
            .resources = this,
            .extractFormat = extractFormats.count(subgraphId) ? extractFormats[subgraphId].get() : nullptr};
}

// If the parent is a project that runs this child query, remembers the format of the extract that
// it passes down. For other parents nothing is noted, and describeNode then passes null.
void CQueryFactory::noteChildQuery(unsigned parentId, unsigned childId)
{
    StringBuffer name("fAc");
    // Helper functions are found by name: for activity 12 it is fAc12.
    HelperFactory make = suspended() ? nullptr : dll->getFactory(name.append(parentId).text());
    Owned<IHVundArg> parent(make ? make() : nullptr);
    auto *project = dynamic_cast<IHVundProjectArg *>(parent.get());
    constexpr unsigned ofExtract = NotFound;
    if (project && project->queryChildQuery() == childId)
        extractFormats[childId].set(project->queryChildFormat(ofExtract));
}

// Finds the function that makes an activity's helpers, and tries it once, so that a missing or
// unsuitable helper is refused while loading, and not in the middle of a run.
HelperFactory CQueryFactory::findHelper(unsigned activityId, VundActivityKind kind) const
{
    noteStepBeingLoaded(activityId);
    StringBuffer name("fAc");
    HelperFactory make = dll->getFactory(name.append(activityId).text());
    if (!make)
        throwForStep(
            activityId,
            makeErrorf(
                errorInternal,
                "Activity %u (%s) has no helper: add QUIRN_HELPER(%u, ...). Internal error: helper function %s not "
                "exported",
                activityId, getActivityText(kind), activityId, name.text()));
    // This helper is only made for the checks, and is released at once. Activities make their own
    // with the returned function.
    createFirstHelper(make, activityId, kind)->Release();
    return make;
}

IActivityFactory *CQueryFactory::createActivityFactory(VundActivityKind kind, unsigned subgraphId,
                                                       const IPropertyTree &tree)
{
    // Placeholders keep the ids of the activities known, but have no kind, helper or inputs.
    if (suspended())
        return createQuirnServerDummyActivityFactory(describeNode(tree, subgraphId, VAKnone));
    // The kind has to be changed before the next two steps, because it selects both the creator
    // and the checks of the helper.
    bool readsFile = kind == VAKdiskread || kind == VAKcsvread || kind == VAKxmlread || kind == VAKjsonread;
    if (readsFile && isSpillNode(tree))
        kind = VAKspillread;
    ServerActivityCreator *create = findServerActivity(kind);
    return create(describeNode(tree, subgraphId, kind));
}

// ---- Edges ---------------------------------------------------------------------------------------------------------

void CQueryFactory::addEdge(const IPropertyTree &edge, unsigned targetIdx, ActivityArray &activities) const
{
    if (suspended()) // placeholders have no inputs
        return;
    Dependency ends(edge, "@source", "@target");
    // A control id makes an edge a dependency, even within one subgraph, so it must not take up an
    // input.
    if (ends.controlId)
        return addDependency(ends, activities);
    // The source has to be in this very array, as its position becomes the input. The target was
    // looked up by the caller, which may have got NotFound, too.
    unsigned source = activities.findActivityIndex(ends.sourceId);
    if (source == NotFound || targetIdx == NotFound)
        throwForStep(ends.sourceId,
                     makeErrorf(errorEdge, "Edge %s from %u to %u names an activity that is not in its graph",
                                ends.edgeId ? ends.edgeId : "", ends.sourceId, ends.targetId));
    // Outputs count from 0: an activity with two outputs accepts 0 and 1, but not 2. One with none
    // accepts no edge at all, and the message says so.
    if (ends.sourceIdx >= activities.serverItem(source).countOutputs())
        throwForStep(ends.sourceId,
                     makeErrorf(errorEdge, "Edge %s from %u to %u starts at output %u, which does not exist%s",
                                ends.edgeId ? ends.edgeId : "", ends.sourceId, ends.targetId, ends.sourceIdx,
                                activities.serverItem(source).countOutputs() ? "" : ": this activity returns no rows"));
    // The edge is stored at its target: input number, position of the source, and output of the
    // source.
    activities.serverItem(targetIdx).setInput(readNumber(edge, "att[@name='_targetIndex']/@value"), source,
                                              ends.sourceIdx);
}

// Handles the edges between subgraphs. Both ends are searched among activities that exist already,
// so this has to wait until the nodes of the graph are loaded.
void CQueryFactory::addDependencies(const IPropertyTree &graph, ActivityArray &activities)
{
    for (const IPropertyTree &edge : eachMatch(graph, "edge"))
        if (!leadsIntoChildGraph(edge))
            addDependency({edge, "att[@name='_sourceActivity']/@value", "att[@name='_targetActivity']/@value"},
                          activities);
}

void CQueryFactory::addDependency(const Dependency &dependency, ActivityArray &activities) const
{
    bool isServer = !queryChannel(); // agents only know their own activities
    // On an agent, a source that is not found is no error, and the dependency is dropped.
    if (!doAddDependency(dependency, activities) && isServer)
        throwErrorf(errorEdge, "Failed to create dependency from %u on %u", dependency.sourceId, dependency.targetId);
}

/// Looks for the source in the array, and in the child queries below it. Returns false if it is in none of them.
bool CQueryFactory::doAddDependency(const Dependency &dependency, ActivityArray &activities)
{
    unsigned source = activities.findActivityIndex(dependency.sourceId);
    if (source == NotFound) {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            unsigned childId;
            // The dependency is stored in the array in which its source is found, so the search
            // goes down level by level, and stops at the first hit. A null child ends the list of
            // an activity.
            for (unsigned j = 0; ActivityArray *child = activities.item(i).queryChildQuery(j, childId); ++j)
                if (doAddDependency(dependency, *child))
                    return true;
        }
        return false;
    }
    auto *sourceFactory = dynamic_cast<IQuirnServerActivityFactory *>(&activities.item(source));
    if (!sourceFactory) // an agent's activity, which waits for no other
        return true;
    // The target may be in a child query further down. The position is used in this array, so
    // source and target are positions in the same array.
    unsigned target = activities.recursiveFindActivityIndex(dependency.targetId);
    if (target == NotFound)
        throwErrorf(errorEdge, "Failed to create dependency from %u on %u", dependency.sourceId, dependency.targetId);
    activities.serverItem(target).addDependency(source, sourceFactory->getKind(), dependency.sourceIdx,
                                                dependency.controlId, dependency.edgeId);
    // Both ends know of the dependency: the target what it waits for, the source who waits for it.
    sourceFactory->noteDependent(target);
    return true;
}
