// Gives the debugger access to the graphs that run in this process.

#include "kzn/kzn/packetheader.h"
#include "kzn/kzndebug/probe.h"
#include "kzn/kzndebug/proxygraph.h"
#include "kzn/kznplan/debugging.h"
#include "platform/core/buffer.h"

namespace {

// Manages the probes, activities and child graphs of one graph for the debugger. A child graph is
// either another object of this class, made by startChildGraph, or a proxy for a graph on an
// agent, made by takeProxyGraphs.
class CQuirnDebugGraphManager final : public CBaseDebugGraphManager
{
public:
    /// `subId` is the activity to which a child graph belongs, or 0.
    CQuirnDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName, unsigned subId)
        : CBaseDebugGraphManager(context, id, graphName), subId(subId)
    {
    }
    // Ends the ways to reach this manager from outside, through the debug context and through its
    // proxy id, before it is destroyed.
    void beforeDispose() override
    {
        debugContext->releaseManager(this);
        proxyId.withdraw();
    }

    IQuirnProbe *createProbe(IInputBase *in, IActivityBase *source, IActivityBase *target, unsigned sourceIdx,
                             unsigned targetIdx, unsigned iteration) override;
    IProbeManager *startChildGraph(unsigned childGraphId, IActivityBase *parent) override;
    void deleteGraph(const UnownedArrayOf<IActivityBase> *activities, const IArrayOf<IQuirnProbe> *probes) override;
    void deserializeProxyGraphs(DebugState state, MemoryBuffer &in, const IActivityBase *parent,
                                const QuirnPacketHeader &agent) override;
    uint64_t queryProxyId() override { return proxyId.get(this); }

private:
    bool takeProxyGraphs(DebugState state, MemoryBuffer &in, const IActivityBase *parent,
                         const QuirnPacketHeader &agent);

    const unsigned subId; // replaces the iteration in the edge ids of a child graph
    ProxyId proxyId;
};

IQuirnProbe *CQuirnDebugGraphManager::createProbe(IInputBase *in, IActivityBase *source, IActivityBase *target,
                                                  unsigned sourceIdx, unsigned targetIdx, unsigned iteration)
{
    LockScope block(crit);
    // Edges of a child graph are told apart by the activity it belongs to. For a child of activity
    // 7, iteration 0 becomes 7 while iteration 3 stays 3. In a top-level graph subId is 0, so
    // nothing changes.
    if (!iteration)
        iteration = subId;
    const unsigned channel = debugContext->queryChannel(), sequence = debugContext->querySequence();
    auto note = [&](IActivityBase *end) {
        return Linked<DebugActivityRecord>(noteActivity(end, iteration, channel, sequence));
    };
    const EdgeEnds ends{source->queryId(), sourceIdx, target->queryId(), targetIdx,
                        iteration,         channel,   note(source),      note(target)};
    // The cast is to a reference, so an input of another kind throws std::bad_cast instead of
    // giving null.
    Owned<DebugProbe> probe(new DebugProbe(&dynamic_cast<IFinalQuirnInput &>(*in), ends, debugContext));
    // In a parallel graph loop, the edge to the writer of a result comes first, but nothing reads it. The edge to the
    // activity that reads the result comes next, and takes its place.
    allProbes.setValue(probe->queryEdgeId(), probe.get());
    // The caller gets no link of its own. The probe lives on through its entry in allProbes.
    return probe.get();
}

IProbeManager *CQuirnDebugGraphManager::startChildGraph(unsigned childGraphId, IActivityBase *parent)
{
    // Id 0 without a parent means this graph itself. It is linked, because the caller has to
    // release the result in this case, too.
    if (!childGraphId && !parent)
        return linked(this);
    Owned<CQuirnDebugGraphManager> child(
        new CQuirnDebugGraphManager(debugContext, childGraphId, nullptr, parent ? parent->queryId() : 0));
    LockScope block(crit);
    // Each holder needs its own link: this list, the record of the parent activity if there is
    // one, and the caller, who gets the original through detach.
    childGraphs.append(child.getLink());
    if (parent)
        noteActivity(parent, 0, debugContext->queryChannel(), debugContext->querySequence())
            ->childGraphs.append(child.getLink());
    debugContext->noteGraphChanged();
    return child.detach();
}

/// The graph exists until this returns. After that, the debugger does not use it.
void CQuirnDebugGraphManager::deleteGraph(const UnownedArrayOf<IActivityBase> *activities,
                                          const IArrayOf<IQuirnProbe> *probes)
{
    if (activities)
        for (IActivityBase *activity : *activities)
            forgetActivity(activity);
    if (probes) {
        for (IQuirnProbe *entry : *probes) {
            // The link keeps the probe alive until retire has been called, even if its removal
            // from allProbes drops another one.
            Linked<DebugProbe> probe(&dynamic_cast<DebugProbe &>(*entry));
            {
                LockScope block(crit);
                // A later probe may have taken the place of this one under the same edge id, as
                // createProbe allows. That one must stay, so the entry is removed only if it is
                // this very probe.
                if (allProbes.getValue(probe->queryEdgeId()) == probe.get())
                    allProbes.remove(probe->queryEdgeId());
            }
            // Called after the block above has given back the lock.
            probe->retire();
        }
    }
    debugContext->noteGraphChanged();
}

// ---- Graphs on agents ------------------------------------------------------------------------------------------

void CQuirnDebugGraphManager::deserializeProxyGraphs(DebugState state, MemoryBuffer &in, const IActivityBase *parent,
                                                     const QuirnPacketHeader &agent)
{
    REQUIRE_AS(takeProxyGraphs(state, in, parent, agent), "parentNode != NULL");
}

/// Returns false if the activity belongs neither to this graph nor to a child graph.
bool CQuirnDebugGraphManager::takeProxyGraphs(DebugState state, MemoryBuffer &in, const IActivityBase *parent,
                                              const QuirnPacketHeader &agent)
{
    std::vector<Linked<IDebugGraphManager>> ended; // declared first, to be released outside of the lock
    LockScope block(crit);
    DebugActivityRecord *node = nodes.getValue(nodeKey(parent));
    if (!node) {
        // Searches the local child graphs, and theirs in turn, for the one that knows the
        // activity. Proxies are skipped. Nothing has been read from the buffer yet, so each child
        // can be tried with the same data.
        for (IDebugGraphManager *child : childGraphs)
            if (auto *local = dynamic_cast<CQuirnDebugGraphManager *>(child))
                if (local->takeProxyGraphs(state, in, parent, agent))
                    return true;
        return false;
    }

    unsigned count, id;
    uint64_t proxyId;
    for (in.read(count); count--;) {
        // Both values are read before anything is skipped, or the next entry would start at the
        // wrong place in the buffer.
        in.read(id).read(proxyId);
        IDebugGraphManager *known = nullptr;
        for (IDebugGraphManager *child : node->childGraphs)
            if (isProxyOf(*child, agent, proxyId))
                known = child;
        const bool isFinished = state == DebugStateGraphFinished;
        // Something is left to do only if a known graph has finished or an unknown one has not. A
        // graph that is reported again gets no second proxy, and the end of an unknown graph is
        // ignored.
        if (bool(known) != isFinished)
            continue;
        if (isFinished) {
            // The link is taken before the removals, which could otherwise destroy the graph while
            // the lock is held.
            ended.emplace_back(known);
            node->childGraphs.removeItem(known);
            childGraphs.removeItem(known);
        } else {
            // Both lists own a link: the one of the activity gets a new link, and the one of this
            // graph takes over the original.
            Owned<IDebugGraphManager> made(createProxyDebugGraphManager(id, agent, proxyId));
            node->childGraphs.append(made.getLink());
            childGraphs.append(made.detach());
        }
        debugContext->noteGraphChanged();
    }
    return true;
}

} // namespace

// The caller receives the reference from the construction and has to release it. Id 0 marks the
// top-level graph, and activity 0 means that it belongs to no activity.
IProbeManager *createDebugManager(IDebuggableContext *debugContext, const char *graphName)
{
    constexpr unsigned isTopLevel = 0, noActivity = 0;
    auto *manager = new CQuirnDebugGraphManager(debugContext, isTopLevel, graphName, noActivity);
    debugContext->noteManager(manager);
    return manager;
}
