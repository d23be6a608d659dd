// How the debugger sees edges, activities and graphs.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/runtime/activitytext.h"

// ---- What a class does not give --------------------------------------------------------------------------------

unsigned IActivityDebugContext::queryLastSequence() { throwUnexpectedCall(__func__); }
IActivityDebugContext *IActivityDebugContext::queryInputActivity() const { throwUnexpectedCall(__func__); }
void IActivityDebugContext::getXGMML(IXmlWriter *) { throwUnexpectedCall(__func__); }
void IActivityDebugContext::searchHistories(IXmlWriter *, IRowMatcher *, bool) { throwUnexpectedCall(__func__); }
unsigned IActivityDebugContext::queryHistorySize() const { throwUnexpectedCall(__func__); }
IHistoryRow *IActivityDebugContext::queryHistoryRow(unsigned) const { throwUnexpectedCall(__func__); }
unsigned IActivityDebugContext::queryHistoryCapacity() const { throwUnexpectedCall(__func__); }
IBreakpointInfo *IActivityDebugContext::debuggerCallback(unsigned, const void *) { throwUnexpectedCall(__func__); }
void IActivityDebugContext::setHistoryCapacity(unsigned) { throwUnexpectedCall(__func__); }
void IActivityDebugContext::clearHistory() { throwUnexpectedCall(__func__); }
void IActivityDebugContext::printEdge(IXmlWriter *, unsigned, unsigned) { throwUnexpectedCall(__func__); }
void IActivityDebugContext::setBreakpoint(IBreakpointInfo &) { throwUnexpectedCall(__func__); }
void IActivityDebugContext::removeBreakpoint(IBreakpointInfo &) { throwUnexpectedCall(__func__); }
const char *IActivityDebugContext::querySourceId() const { throwUnexpectedCall(__func__); }
unsigned IActivityDebugContext::queryChildGraphId() const { throwUnexpectedCall(__func__); }
uint64_t IActivityDebugContext::queryProxyId() { throwUnexpectedCall(__func__); }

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

void DebugActivityRecord::outputId(IXmlWriter *out, const char *attribute)
{
    StringBuffer id;
    id.append(activity->queryId());
    if (iteration)
        id.append('.').append(iteration);
    if (channel)
        id.append('#').append(channel);
    writeText(*out, attribute, id.text());
}

// ---- Graphs ----------------------------------------------------------------------------------------------------

CBaseDebugGraphManager::CBaseDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName)
    : debugContext(context), id(id), graphName(graphName)
{
    idString.set(StringBuffer().append(id).text());
    if (!id)
        context->noteManager(this);
}

DebugActivityRecord *CBaseDebugGraphManager::noteActivity(IActivityBase *activity, unsigned iteration, unsigned channel,
                                                          unsigned sequence)
{
    LockScope block(crit);
    DebugActivityRecord *record = nodes.getValue(nodeKey(activity));
    if (!record) {
        record = new DebugActivityRecord(activity, iteration, channel, sequence);
        nodes.takeValue(nodeKey(activity), record);
    }
    return record;
}

DebugActivityRecord *CBaseDebugGraphManager::getNodeByActivityBase(IActivityBase *activity) const
{
    LockScope block(crit);
    return nodes.getValue(nodeKey(activity));
}

void CBaseDebugGraphManager::noteSink(IActivityBase *sink)
{
    LockScope block(crit);
    noteActivity(sink, 0, debugContext->queryChannel(), debugContext->querySequence());
    sinks.append(linked(sink));
}

void CBaseDebugGraphManager::noteDependency(IActivityBase *source, unsigned sourceIdx, int controlId,
                                            const char *edgeId, IActivityBase *target)
{
    LockScope block(crit);
    for (IActivityBase *end : {source, target})
        noteActivity(end, 0, debugContext->queryChannel(), debugContext->querySequence());
    dependencies.push_back(
        {StringAttr(edgeId), Linked<IActivityBase>(source), Linked<IActivityBase>(target), sourceIdx, controlId});
}

void CBaseDebugGraphManager::setNodeProperty(IActivityBase *node, const char *name, const char *value)
{
    LockScope block(crit);
    if (DebugActivityRecord *record = getNodeByActivityBase(node))
        record->properties.set(name, value);
}

void CBaseDebugGraphManager::setNodePropertyInt(IActivityBase *node, const char *name, uint64_t value)
{
    setNodeProperty(node, name, StringBuffer().append(value).text());
}

void CBaseDebugGraphManager::noteAgentGraph(IDebugGraphManager *graph)
{
    LockScope block(crit);
    childGraphs.append(linked(graph));
}

IActivityDebugContext *CBaseDebugGraphManager::lookupActivityByEdgeId(const char *edgeId)
{
    LockScope block(crit);
    if (IActivityDebugContext *own = allProbes.getValue(edgeId))
        return own;
    for (IDebugGraphManager *child : childGraphs)
        if (IActivityDebugContext *found = child->lookupActivityByEdgeId(edgeId))
            return found;
    return nullptr;
}

IDebugGraphManager *CBaseDebugGraphManager::findChildGraph(const char *childId) const
{
    LockScope block(crit);
    for (IDebugGraphManager *child : childGraphs) {
        if (!strcmp(child->queryIdString(), childId))
            return child;
        auto *local = dynamic_cast<CBaseDebugGraphManager *>(child);
        if (IDebugGraphManager *found = local ? local->findChildGraph(childId) : nullptr)
            return found;
    }
    return nullptr;
}

void CBaseDebugGraphManager::setBreakpoint(IBreakpointInfo &breakpoint)
{
    LockScope block(crit);
    allProbes.forEach([&](const char *edgeId, IActivityDebugContext *probe) {
        if (breakpoint.isForEdge(edgeId))
            probe->setBreakpoint(breakpoint);
    });
    for (IDebugGraphManager *child : childGraphs)
        child->setBreakpoint(breakpoint);
}

void CBaseDebugGraphManager::removeBreakpoint(IBreakpointInfo &breakpoint)
{
    LockScope block(crit);
    allProbes.forEach([&](const char *edgeId, IActivityDebugContext *probe) {
        if (breakpoint.isForEdge(edgeId))
            probe->removeBreakpoint(breakpoint);
    });
    for (IDebugGraphManager *child : childGraphs)
        child->removeBreakpoint(breakpoint);
}

/// Graphs on other nodes refuse history settings: theirs come with the session's state.
template <class F> static void forEachLocal(const IArrayOf<IDebugGraphManager> &graphs, F visit)
{
    for (IDebugGraphManager *graph : graphs) {
        try {
            visit(*graph);
        } catch (IException *e) {
            Owned<IException> caught(e);
            if (e->errorCode() != errorInternal)
                throw caught.detach();
        }
    }
}

void CBaseDebugGraphManager::setHistoryCapacity(unsigned capacity)
{
    LockScope block(crit);
    allProbes.forEach([&](const char *, IActivityDebugContext *probe) { probe->setHistoryCapacity(capacity); });
    forEachLocal(childGraphs, [&](IDebugGraphManager &child) { child.setHistoryCapacity(capacity); });
}

void CBaseDebugGraphManager::clearHistories()
{
    LockScope block(crit);
    allProbes.forEach([](const char *, IActivityDebugContext *probe) { probe->clearHistory(); });
    forEachLocal(childGraphs, [](IDebugGraphManager &child) { child.clearHistories(); });
}

void CBaseDebugGraphManager::searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows)
{
    LockScope block(crit);
    allProbes.forEach(
        [&](const char *, IActivityDebugContext *probe) { probe->searchHistories(out, matcher, fullRows); });
    for (IDebugGraphManager *child : childGraphs)
        child->searchHistories(out, matcher, fullRows);
}

void CBaseDebugGraphManager::mergeRemoteCounts(IDebuggableContext *into) const
{
    LockScope block(crit);
    for (IDebugGraphManager *child : childGraphs)
        child->mergeRemoteCounts(into);
}

void CBaseDebugGraphManager::serializeProxyGraphs(MemoryBuffer &out)
{
    LockScope block(crit);
    out.append(childGraphs.length());
    for (IDebugGraphManager *child : childGraphs)
        out.append(child->queryId()).append(child->queryProxyId());
}

// ---- As XGMML --------------------------------------------------------------------------------------------------

/// Only what has changed since that sequence; 0 = everything.
void CBaseDebugGraphManager::getXGMML(IXmlWriter *out, unsigned sequence)
{
    LockScope block(crit);
    out->outputBeginNested("graph", true);
    if (!graphName.isEmpty())
        writeText(*out, "@name", graphName.get());
    writeText(*out, "@id", idString.get());
    nodes.forEach([&](uint64_t, DebugActivityRecord *record) {
        if (sequence && record->lastSequence <= sequence)
            return;
        out->outputBeginNested("node", true);
        record->outputId(out, "@id");
        writeText(*out, "@label", getActivityText(record->activity->getKind()));
        record->properties.forEach([&](const char *name, const char *value) { writeProperty(*out, name, value); });
        for (IDebugGraphManager *child : record->childGraphs)
            child->outputChildGraph(out, sequence);
        out->outputEndNested("node");
    });
    allProbes.forEach([&](const char *, IActivityDebugContext *probe) {
        if (!sequence || probe->queryLastSequence() > sequence)
            probe->getXGMML(out);
    });
    writeDependencies(out);
    out->outputEndNested("graph");
}

void CBaseDebugGraphManager::writeDependencies(IXmlWriter *out)
{
    for (const Dependency &dependency : dependencies) {
        out->outputBeginNested("edge", true);
        nodes.getValue(nodeKey(dependency.source.get()))->outputId(out, "@source");
        nodes.getValue(nodeKey(dependency.target.get()))->outputId(out, "@target");
        writeText(*out, "@id", dependency.edgeId.get());
        writeProperty(*out, "_dependsOn", "1");
        writeProperty(*out, "_sourceIndex", StringBuffer().append(dependency.sourceIdx).text());
        writeProperty(*out, "_controlId", StringBuffer().append(dependency.controlId).text());
        out->outputEndNested("edge");
    }
}

void CBaseDebugGraphManager::outputChildGraph(IXmlWriter *out, unsigned sequence) { getXGMML(out, sequence); }

/// The graph's sinks lead to the activity that it belongs to.
void CBaseDebugGraphManager::outputLinksForChildGraph(IXmlWriter *out, const char *parentId)
{
    LockScope block(crit);
    for (IActivityBase *sink : sinks) {
        out->outputBeginNested("edge", true);
        nodes.getValue(nodeKey(sink))->outputId(out, "@source");
        writeText(*out, "@target", parentId);
        writeProperty(*out, "_childGraph", "1");
        out->outputEndNested("edge");
    }
}
