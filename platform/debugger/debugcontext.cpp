// The state of a debugging session: when a run stops, and what is sent to other nodes.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/observe/log.h"

#include <algorithm>
#include <cstring>
#include <vector>

/// The state is sent with a 16-bit length, and followed by a 64-bit handle. The edge to run to may still change.
static constexpr unsigned maxSerializedState = 65535 - 8 - longestEdgeId;

CBaseDebugContext::CBaseDebugContext(const IContextLogger &logger) : logger(logger) {}

// On an agent, the first edge after a graph change makes two passes: a GraphStart without a probe,
// which reports to the server, and then the edge itself. Both happen under one hold of stateCrit,
// so no other thread's event can come between them.
BreakpointActionMode CBaseDebugContext::checkBreakpoint(DebugState state, IActivityDebugContext *probe,
                                                        const void *extra)
{
    LockScope block(stateCrit);
    // The breakpoints that came with a packet may be older than those of the server.
    if (state == DebugStateEdge && queryChannel() && graphChanged.exchange(false))
        (void)passState(DebugStateGraphStart, nullptr, nullptr);
    return passState(state, probe, extra);
}

BreakpointActionMode CBaseDebugContext::passState(DebugState state, IActivityDebugContext *probe, const void *extra)
{
    BreakpointActionMode action = BreakpointActionContinue;
    if (state == DebugStateEdge && probe) {
        // The probe gets the sequence from before the increment below. The callback returns a new
        // reference, which `hit` releases.
        Owned<IBreakpointInfo> hit(probe->debuggerCallback(sequence, extra));
        if (hit)
            action = hit->queryAction();
    }
    // The flag has to be read here, as the store two lines down clears it. With sequence 7 and a
    // debugStateValue of 12 plus stopRequested, wasRequested is true and both values become 13.
    // Taking the maximum keeps the sequence growing when another node is ahead.
    const bool wasRequested = debugStateValue & stopRequested;
    sequence = std::max<unsigned>(sequence, debugStateValue & ~stopRequested) + 1;
    debugStateValue = sequence.load();
    // Once unloaded, the session keeps that state and never waits again, though its sequence still
    // grows.
    if (currentState == DebugStateUnloaded)
        return action;
    currentState = state;
    if (runMode != runAborted) {
        const bool isStop = action == BreakpointActionBreak || wasRequested || isStopDue(state, probe);
        if (isStop || isReportDue(state)) {
            // A mere report leaves the flag out, so the server can answer without stopping. For a
            // stop at sequence 13 the value is 0x8000000D.
            debugStateValue = sequence | (isStop ? stopRequested : 0);
            waitForDebugger(state, probe);
            // The value is read again instead of being restored from `sequence`, because it may
            // have changed during the wait.
            debugStateValue = debugStateValue & ~stopRequested;
        }
    }
    // States that only report an end do not stop the run.
    const bool canStop = state == DebugStateEdge || state == DebugStateGraphCreate || state == DebugStateGraphStart;
    // This is tested after the wait because the debugger may have ended the run in the meantime.
    if (runMode == runAborted && canStop)
        throwEnded();
    return action;
}

void CBaseDebugContext::throwEnded() { throwError(MSGAUD_user, errorDebugger, "Query was ended by its debugger"); }

void CBaseDebugContext::checkEnded()
{
    if (runMode != runAborted)
        return;
    // throwEnded needs stateCrit. Taking it only after the test keeps the usual case down to one
    // atomic read, which does not wait for a stopped thread.
    LockScope block(stateCrit);
    throwEnded();
}

/// The server has to know the graphs of other nodes, and their counts when they end. It may then decide to stop.
bool CBaseDebugContext::isReportDue(DebugState state)
{
    if (!queryChannel())
        return false;
    if (state == DebugStateGraphFinished) {
        graphChanged = true; // the server drops the graphs, and they may run again
        return true;
    }
    return state == DebugStateGraphStart;
}

bool CBaseDebugContext::isStopDue(DebugState state, IActivityDebugContext *probe)
{
    switch (runMode) {
    case runToAny:
        return true;
    case runToEdge: {
        if (state != DebugStateEdge)
            break;
        LockScope block(tableCrit);
        // An empty id matches every edge, even without a probe. A specific id needs a probe to
        // compare with.
        if (runToEdgeId.isEmpty() || (probe && isSameEdge(runToEdgeId.get(), probe->queryEdgeId())))
            return true;
        break;
    }
    case runToGraph:
        // This relies on the graph states being numbered 1 to 4 without gaps.
        // DebugStateGraphFinished is 17 and does not count.
        if (state >= DebugStateGraphCreate && state <= DebugStateGraphAbort)
            return true;
        break;
    default:
        break;
    }
    return stopAtExceptions && (state == DebugStateException || state == DebugStateFailed);
}

// ---- Edges -----------------------------------------------------------------------------------------------------

IGlobalEdgeRecord *CBaseDebugContext::getEdgeRecord(const char *edgeId)
{
    LockScope block(tableCrit);
    // Lookup and insertion share one lock, so threads that ask for the same id get the same record
    // and their counts add up.
    if (IGlobalEdgeRecord *known = edges.getValue(edgeId))
        return linked(known);
    Owned<IGlobalEdgeRecord> made(new DebugEdgeRecord);
    edges.setValue(edgeId, made.get());
    return made.detach();
}

void CBaseDebugContext::debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset)
{
    std::vector<std::pair<const char *, IGlobalEdgeRecord *>> sorted;
    LockScope block(tableCrit);
    edges.forEach([&](const char *edgeId, IGlobalEdgeRecord *edge) { sorted.emplace_back(edgeId, edge); });
    // Version order compares digits as numbers, so "9" comes before "10".
    std::sort(sorted.begin(), sorted.end(), [](auto &a, auto &b) { return strverscmp(a.first, b.first) < 0; });
    for (auto [edgeId, edge] : sorted) {
        // The sequence has to be read first, since reset() sets it to 0.
        const unsigned last = edge->queryLastSequence(), count = reset ? edge->reset() : edge->queryCount();
        // A last sequence of 0 means no rows since the start or the last reset. A sinceSequence of
        // 0 turns the filter off; 20 leaves out edges whose last row came at 20 or earlier.
        if (!last || (sinceSequence && last <= sinceSequence))
            continue;
        out->outputBeginNested("edge", true);
        out->outputString(unsigned(strlen(edgeId)), edgeId, "@edgeId");
        out->outputUInt(count, 4, "@count");
        out->outputEndNested("edge");
    }
}

void CBaseDebugContext::noteManager(IDebugGraphManager *manager)
{
    LockScope block(tableCrit);
    currentGraph = manager;
}

void CBaseDebugContext::releaseManager(IDebugGraphManager *manager)
{
    LockScope block(tableCrit);
    // Another graph may have registered since, and its entry must stay.
    if (currentGraph == manager)
        currentGraph = nullptr;
}

Owned<IDebugGraphManager> CBaseDebugContext::getCurrentGraph() const
{
    LockScope block(tableCrit);
    // linkIfAlive takes the reference that Owned then holds. A graph that is being destroyed
    // counts as none.
    return Owned<IDebugGraphManager>(currentGraph && currentGraph->linkIfAlive() ? currentGraph : nullptr);
}

// ---- Breakpoints -----------------------------------------------------------------------------------------------

// An edge may be created while a breakpoint is set or removed. This is safe: the edge is added to its graph before it
// asks for breakpoints, and the graph is notified after the list has changed.

void CBaseDebugContext::checkDelayedBreakpoints(IActivityDebugContext *edge)
{
    // An edge created while addBreakpoint runs may get the same breakpoint here and again through
    // its graph.
    LockScope block(tableCrit);
    for (IBreakpointInfo *breakpoint : breakpoints)
        if (breakpoint->isForEdge(edge->queryEdgeId()))
            edge->setBreakpoint(*breakpoint);
}

unsigned CBaseDebugContext::findBreakpoint(const IBreakpointInfo &equal) const
{
    for (unsigned i = 0; i < breakpoints.length(); ++i)
        if (breakpoints.item(i)->equals(equal))
            return i;
    return NotFound;
}

void CBaseDebugContext::addBreakpoint(IBreakpointInfo *taken)
{
    // Ownership is taken first, so that a duplicate or an exception also releases the breakpoint.
    Owned<IBreakpointInfo> breakpoint(taken);
    {
        LockScope block(tableCrit);
        if (findBreakpoint(*breakpoint) != NotFound)
            return;
        MemoryBuffer size;
        // This measures the state as it would be sent, before the list changes. serialize locks
        // tableCrit again, so the lock has to be re-entrant.
        serialize(size);
        breakpoint->serialize(size);
        if (size.length() > maxSerializedState)
            throwError(errorDebugger, "Too many breakpoints");
        breakpoints.append(breakpoint.getLink());
    }
    // The graph is called without tableCrit, because locks of graph managers come first in the
    // lock order.
    if (Owned<IDebugGraphManager> graph = getCurrentGraph())
        graph->setBreakpoint(*breakpoint);
}

void CBaseDebugContext::removeBreakpoint(IBreakpointInfo &breakpoint)
{
    Owned<IBreakpointInfo> removed;
    {
        LockScope block(tableCrit);
        const unsigned place = findBreakpoint(breakpoint);
        if (place == NotFound)
            return;
        // The graph gets the stored object, which may differ from the equal one passed in.
        // `removed` keeps it alive after it leaves the list.
        removed.take(breakpoints.detachItem(place));
    }
    if (Owned<IDebugGraphManager> graph = getCurrentGraph())
        graph->removeBreakpoint(*removed);
}

void CBaseDebugContext::serialize(MemoryBuffer &out) const
{
    LockScope block(tableCrit);
    // The order and types of these fields have to match the reads in deserialize.
    out.append(sequence.load()).append(debugStateValue & ~stopRequested).append(byte(runMode.load()));
    out.append(stopAtExceptions.load()).append(historyCapacity.load()).append(runToEdgeId.get());
    out.append(breakpoints.length());
    for (IBreakpointInfo *breakpoint : breakpoints)
        breakpoint->serialize(out);
}

void CBaseDebugContext::deserialize(MemoryBuffer &in)
{
    unsigned newSequence, stateValue, capacity, count;
    byte mode;
    bool atExceptions;
    const char *edgeId;
    in.read(newSequence).read(stateValue).read(mode).read(atExceptions).read(capacity).read(edgeId).read(count);
    if (mode > runAborted)
        throwErrorf(errorDebugger, "Unknown run mode %u", mode);
    // All breakpoints are read before anything is changed, so a message that fails to parse leaves
    // the session as it was.
    IArrayOf<IBreakpointInfo> wanted;
    while (count--)
        wanted.append(new CBreakpointInfo(in));

    {
        LockScope block(tableCrit);
        sequence = newSequence;
        debugStateValue = stateValue & ~stopRequested;
        runMode = RunMode(mode);
        stopAtExceptions = atExceptions;
        runToEdgeId.set(edgeId);
    }
    setBreakpoints(wanted);
    Owned<IDebugGraphManager> graph = getCurrentGraph();
    // The exchange comes first, so the new capacity is stored even without a graph, and later
    // callers of getDefaultHistoryCapacity see it.
    if (historyCapacity.exchange(capacity) != capacity && graph)
        graph->setHistoryCapacity(capacity);
}

/// Breakpoints that are in both lists stay set.
void CBaseDebugContext::setBreakpoints(const IArrayOf<IBreakpointInfo> &wanted)
{
    // References are collected first because removeBreakpoint changes the list and calls the
    // graph, which must not happen under tableCrit.
    std::vector<Linked<IBreakpointInfo>> unwanted;
    {
        LockScope block(tableCrit);
        for (IBreakpointInfo *old : breakpoints)
            if (std::none_of(wanted.begin(), wanted.end(), [&](auto *entry) { return entry->equals(*old); }))
                unwanted.emplace_back(old);
    }
    // Removal comes before adding, or old and new breakpoints together could exceed the size
    // limit. Going from A, B to B, C removes A, skips B as a duplicate and adds C.
    for (const auto &old : unwanted)
        removeBreakpoint(*old);
    for (IBreakpointInfo *breakpoint : wanted)
        addBreakpoint(linked(breakpoint));
}
