// How edges, activities and graphs are shown to the debugger.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/runtime/kinds.h"

#include <algorithm>
#include <cstring>
#include <tuple>

// ---- Activities ------------------------------------------------------------------------------------------------

static void writeText(IXmlWriter &out, const char *name, const char *text)
{
    out.outputString(text ? unsigned(strlen(text)) : 0, text ? text : "", name);
}

static void writeProperty(IXmlWriter &out, const char *name, const char *value)
{
    out.outputBeginNested("att", false);
    writeText(out, "@name", name);
    writeText(out, "@value", value);
    out.outputEndNested("att");
}

// Iteration and channel are left out when they are 0: activity 12 in iteration 3 on channel 2
// gives 12.3#2, and with both 0 just 12. Edges find their nodes by this text, so both have to get
// it from here.
StringBuffer &DebugActivityRecord::getId(StringBuffer &out) const
{
    out.append(activityId);
    if (iteration)
        out.append('.').append(iteration);
    if (channel)
        out.append('#').append(channel);
    return out;
}

void DebugActivityRecord::outputId(IXmlWriter *out, const char *attribute) const
{
    StringBuffer id;
    writeText(*out, attribute, getId(id).text());
}

// ---- Graphs ----------------------------------------------------------------------------------------------------

CBaseDebugGraphManager::CBaseDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName)
    : debugContext(context), id(id), graphName(graphName), idString(StringBuffer().append(id).text())
{
}

// Records are keyed by the address of the activity, so an entry counts only if its activity id
// matches too; otherwise a new record takes its place. An existing record is returned as it is,
// and the other arguments are ignored. The result is not linked for the caller, who has to hold
// crit until it is.
DebugActivityRecord *CBaseDebugGraphManager::noteActivity(IActivityBase *activity, unsigned iteration, unsigned channel,
                                                          unsigned sequence)
{
    // noteSink and noteDependency come here with crit already held, so it has to be a lock that
    // the same thread can enter again.
    LockScope block(crit);
    DebugActivityRecord *record = nodes.getValue(nodeKey(activity));
    if (!record || record->activityId != activity->queryId()) { // another activity may have had this address before
        record = new DebugActivityRecord(*activity, iteration, channel, sequence);
        nodes.takeValue(nodeKey(activity), record);
    }
    return record;
}

/// Also forgets its child graphs.
void CBaseDebugGraphManager::forgetActivity(const IActivityBase *activity)
{
    // Both are declared before the lock and so destroyed after it is released. The last links to
    // the record and its child graphs may end here, and their destructors then run outside crit.
    Linked<DebugActivityRecord> record;
    IArrayOf<IDebugGraphManager> ended;
    LockScope block(crit);
    record.set(nodes.getValue(nodeKey(activity)));
    if (!record)
        return;
    nodes.remove(nodeKey(activity));
    std::erase_if(sinks, [&](auto &sink) { return sink.get() == record.get(); });
    std::erase_if(dependencies, [&](auto &dependency) {
        return dependency.source.get() == record.get() || dependency.target.get() == record.get();
    });
    // The child graphs also stand in the manager's own list and have to leave it too, or
    // listChildGraphs would still return them.
    ended = std::move(record->childGraphs);
    for (IDebugGraphManager *child : ended)
        childGraphs.removeItem(child);
}

DebugActivityRecord *CBaseDebugGraphManager::getNodeByActivityBase(const IActivityBase *activity) const
{
    LockScope block(crit);
    return linked(nodes.getValue(nodeKey(activity)));
}

void CBaseDebugGraphManager::noteSink(IActivityBase *sink)
{
    // Covers both steps, so the unlinked record from noteActivity cannot be forgotten before
    // `sinks` holds it. An activity first seen here gets iteration 0.
    LockScope block(crit);
    sinks.emplace_back(noteActivity(sink, 0, debugContext->queryChannel(), debugContext->querySequence()));
}

void CBaseDebugGraphManager::noteDependency(IActivityBase *source, unsigned sourceIdx, int controlId,
                                            const char *edgeId, IActivityBase *target)
{
    LockScope block(crit);
    auto note = [this](IActivityBase *end) {
        return Linked<DebugActivityRecord>(
            noteActivity(end, 0, debugContext->queryChannel(), debugContext->querySequence()));
    };
    dependencies.push_back({StringAttr(edgeId), note(source), note(target), sourceIdx, controlId});
}

// A property for an activity that has no record is dropped without an error.
void CBaseDebugGraphManager::setNodeProperty(IActivityBase *node, const char *name, const char *value)
{
    LockScope block(crit);
    if (DebugActivityRecord *record = nodes.getValue(nodeKey(node)))
        record->properties.set(name, value);
}

void CBaseDebugGraphManager::setNodePropertyInt(IActivityBase *node, const char *name, uint64_t value)
{
    setNodeProperty(node, name, StringBuffer().append(value).text());
}

// Puts the graph in the list that searches and breakpoints go through, but not under a node:
// writeNode takes its child graphs from the records.
void CBaseDebugGraphManager::noteAgentGraph(IDebugGraphManager *graph)
{
    LockScope block(crit);
    childGraphs.append(linked(graph));
}

// Copies the probes under the lock and sorts them after it, so that callers can call into them
// without holding crit. strverscmp compares runs of digits as numbers, which puts edge 9 before
// edge 10.
CBaseDebugGraphManager::Probes CBaseDebugGraphManager::listProbes() const
{
    Probes probes;
    {
        LockScope block(crit);
        allProbes.forEach([&](const char *, IActivityDebugContext *probe) { probes.emplace_back(probe); });
    }
    std::sort(probes.begin(), probes.end(),
              [](auto &a, auto &b) { return strverscmp(a->queryEdgeId(), b->queryEdgeId()) < 0; });
    return probes;
}

// Callers walk this copy instead of the list itself, so graphs can be added or removed while a
// call descends into them.
CBaseDebugGraphManager::Graphs CBaseDebugGraphManager::listChildGraphs() const
{
    LockScope block(crit);
    Graphs graphs;
    for (IDebugGraphManager *child : childGraphs)
        graphs.emplace_back(child);
    return graphs;
}

// Tries the probes of this graph first and then the child graphs in order; the first hit wins. The
// probe is linked while crit is still held, and the caller has to release it.
IActivityDebugContext *CBaseDebugGraphManager::lookupActivityByEdgeId(const char *edgeId)
{
    {
        LockScope block(crit);
        if (IActivityDebugContext *own = allProbes.getValue(edgeId))
            return linked(own);
    }
    for (const auto &child : listChildGraphs())
        if (IActivityDebugContext *found = child->lookupActivityByEdgeId(edgeId))
            return found;
    return nullptr;
}

IDebugGraphManager *CBaseDebugGraphManager::findChildGraph(const char *childId) const
{
    for (const auto &child : listChildGraphs()) {
        if (!strcmp(child->queryIdString(), childId))
            return child.getLink();
        // Only graphs of this class are searched further down. Another kind of graph can be found
        // by its own id, but not the graphs below it.
        auto *local = dynamic_cast<CBaseDebugGraphManager *>(child.get());
        if (IDebugGraphManager *found = local ? local->findChildGraph(childId) : nullptr)
            return found;
    }
    return nullptr;
}

// Probes get the breakpoint only if it is for their edge, while child graphs get it unfiltered,
// since the edge may lie further down. removeBreakpoint takes the same path.
void CBaseDebugGraphManager::setBreakpoint(IBreakpointInfo &breakpoint)
{
    for (const auto &probe : listProbes())
        if (breakpoint.isForEdge(probe->queryEdgeId()))
            probe->setBreakpoint(breakpoint);
    for (const auto &child : listChildGraphs())
        child->setBreakpoint(breakpoint);
}

void CBaseDebugGraphManager::removeBreakpoint(IBreakpointInfo &breakpoint)
{
    for (const auto &probe : listProbes())
        if (breakpoint.isForEdge(probe->queryEdgeId()))
            probe->removeBreakpoint(breakpoint);
    for (const auto &child : listChildGraphs())
        child->removeBreakpoint(breakpoint);
}

/// Visits only graphs of this node. Graphs on other nodes get history settings with the state of the session.
template <class G, class F> static void forEachLocal(const G &graphs, F visit)
{
    for (const auto &graph : graphs) {
        try {
            visit(*graph);
        } catch (IException *e) {
            // Owns the exception, so that it is released if it is swallowed. After errorInternal
            // the loop goes on with the next graph; any other error is handed on by detach and
            // ends the loop.
            Owned<IException> caught(e);
            if (e->errorCode() != errorInternal)
                throw caught.detach();
        }
    }
}

void CBaseDebugGraphManager::setHistoryCapacity(unsigned capacity)
{
    for (const auto &probe : listProbes())
        probe->setHistoryCapacity(capacity);
    forEachLocal(listChildGraphs(), [&](IDebugGraphManager &child) { child.setHistoryCapacity(capacity); });
}

void CBaseDebugGraphManager::clearHistories()
{
    for (const auto &probe : listProbes())
        probe->clearHistory();
    forEachLocal(listChildGraphs(), [](IDebugGraphManager &child) { child.clearHistories(); });
}

void CBaseDebugGraphManager::searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows)
{
    for (const auto &probe : listProbes())
        probe->searchHistories(out, matcher, fullRows);
    for (const auto &child : listChildGraphs())
        child->searchHistories(out, matcher, fullRows);
}

void CBaseDebugGraphManager::mergeRemoteCounts(IDebuggableContext *into) const
{
    for (const auto &child : listChildGraphs())
        child->mergeRemoteCounts(into);
}

void CBaseDebugGraphManager::serializeProxyGraphs(MemoryBuffer &out)
{
    // One copy serves both the count and the pairs, so the number written first is right even if a
    // graph is added meanwhile.
    const Graphs children = listChildGraphs();
    out.append(unsigned(children.size()));
    for (const auto &child : children)
        out.append(child->queryId()).append(child->queryProxyId());
}

// ---- As XGMML --------------------------------------------------------------------------------------------------

/// Writes only what has changed since `sequence`; 0 writes everything.
void CBaseDebugGraphManager::getXGMML(IXmlWriter *out, unsigned sequence)
{
    // The links keep the records alive after crit is released, even if forgetActivity drops them
    // while the graph is being written.
    std::vector<Linked<DebugActivityRecord>> records;
    {
        LockScope block(crit);
        nodes.forEach([&](uint64_t, DebugActivityRecord *record) { records.emplace_back(record); });
    }
    // Gives the nodes a fixed order, whatever order the map yields them in.
    std::sort(records.begin(), records.end(), [](auto &a, auto &b) {
        return std::tie(a->activityId, a->iteration, a->channel) < std::tie(b->activityId, b->iteration, b->channel);
    });

    out->outputBeginNested("graph", true);
    if (!graphName.isEmpty())
        writeText(*out, "@name", graphName.get());
    writeText(*out, "@id", idString.get());
    for (const auto &record : records)
        writeNode(*out, *record, sequence);
    // A probe whose last sequence equals `sequence` counts as already shown: for 40, a probe at 40
    // is left out and one at 41 is written. The dependencies below are written whatever `sequence`
    // is.
    for (const auto &probe : listProbes())
        if (!sequence || probe->queryLastSequence() > sequence)
            probe->getXGMML(out);
    writeDependencies(*out);
    out->outputEndNested("graph");
}

// The record is read under crit, because setNodeProperty may change its properties meanwhile. The
// child graphs are written after the lock is released, so no call into another graph is made while
// holding it.
void CBaseDebugGraphManager::writeNode(IXmlWriter &out, DebugActivityRecord &record, unsigned sequence) const
{
    Graphs children;
    {
        LockScope block(crit);
        for (IDebugGraphManager *child : record.childGraphs)
            children.emplace_back(child);
        // A node with child graphs is written even if it has not changed itself, because they are
        // nested in it and may have changed.
        if (sequence && record.lastSequence <= sequence && children.empty())
            return;
        out.outputBeginNested("node", true);
        record.outputId(&out, "@id");
        writeText(out, "@label", getActivityText(record.kind));
        record.properties.forEach([&](const char *name, const char *value) { writeProperty(out, name, value); });
    }
    for (const auto &child : children)
        child->outputChildGraph(&out, sequence);
    out.outputEndNested("node");
    // The links from the sinks of the child graphs are edges beside the node, not inside it, so
    // they follow once it is closed and refer to it by its id.
    StringBuffer nodeId;
    record.getId(nodeId);
    for (const auto &child : children)
        child->outputLinksForChildGraph(&out, nodeId.text());
}

void CBaseDebugGraphManager::writeDependencies(IXmlWriter &out) const
{
    LockScope block(crit);
    for (const Dependency &dependency : dependencies) {
        out.outputBeginNested("edge", true);
        dependency.source->outputId(&out, "@source");
        dependency.target->outputId(&out, "@target");
        writeText(out, "@id", dependency.edgeId.get());
        writeProperty(out, "_dependsOn", "1");
        writeProperty(out, "_sourceIndex", StringBuffer().append(dependency.sourceIdx).text());
        writeProperty(out, "_controlId", StringBuffer().append(dependency.controlId).text());
        out.outputEndNested("edge");
    }
}

void CBaseDebugGraphManager::outputChildGraph(IXmlWriter *out, unsigned sequence) { getXGMML(out, sequence); }

/// Connects the sinks of the graph to the activity that it belongs to.
void CBaseDebugGraphManager::outputLinksForChildGraph(IXmlWriter *out, const char *parentId)
{
    LockScope block(crit);
    for (const auto &sink : sinks) {
        out->outputBeginNested("edge", true);
        sink->outputId(out, "@source");
        writeText(*out, "@target", parentId);
        writeProperty(*out, "_childGraph", "1");
        out->outputEndNested("edge");
    }
}
