#pragma once

// Base classes for the engine's debugger classes.

#include "platform/debugger/debugger.h"
#include "platform/threads/lock.h"
#include "platform/threads/semaphore.h"

#include <atomic>

class IContextLogger;

constexpr unsigned longestEdgeId = 64; // for ids in commands

/// An activity as the debugger shows it. The record lives longer than the activity.
class DebugActivityRecord : public CInterface
{
public:
    DebugActivityRecord(const IActivityBase &activity, unsigned iteration, unsigned channel, unsigned sequence)
        : activityId(activity.queryId()), kind(activity.getKind()), iteration(iteration), channel(channel),
          firstSequence(sequence), lastSequence(sequence)
    {
    }
    /// Appends an id such as "12", followed by ".ITERATION" and "#CHANNEL" if these are not 0. Ids of edges begin with
    /// it.
    StringBuffer &getId(StringBuffer &out) const;
    void outputId(IXmlWriter *out, const char *attribute) const;
    void updateTimes(unsigned sequence) { lastSequence.store(sequence, std::memory_order_relaxed); }

    const unsigned activityId;
    const VundActivityKind kind;
    const unsigned iteration, channel;
    const unsigned firstSequence;
    std::atomic<unsigned> lastSequence;

    // The lock of the graph's manager guards these.
    NameValueSet properties;
    IArrayOf<IDebugGraphManager> childGraphs;
};

/// The lock is only held for a short time. Functions that write, or send requests to other nodes, first take references
/// to the parts.
class CBaseDebugGraphManager : public CFindable, public IProbeManager, public IDebugGraphManager
{
public:
    COUNT_THROUGH(CFindable)

    void getProbeResponse(IPropertyTree *) override {}
    void noteSink(IActivityBase *sink) override;
    void noteDependency(IActivityBase *source, unsigned sourceIdx, int controlId, const char *edgeId,
                        IActivityBase *target) override;
    void endChildGraph(IProbeManager *, IActivityBase *) override {}
    IDebugGraphManager *queryDebugManager() override { return this; }
    void setNodeProperty(IActivityBase *node, const char *name, const char *value) override;
    void setNodePropertyInt(IActivityBase *node, const char *name, uint64_t value) override;

    bool linkIfAlive() const override { return isAliveAndLink(); }
    IActivityDebugContext *lookupActivityByEdgeId(const char *edgeId) override;
    const char *queryGraphName() const override { return graphName.get(); }
    void getXGMML(IXmlWriter *out, unsigned sequence) override;
    void setBreakpoint(IBreakpointInfo &breakpoint) override;
    void removeBreakpoint(IBreakpointInfo &breakpoint) override;
    void setHistoryCapacity(unsigned capacity) override;
    void clearHistories() override;
    void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows) override;
    DebugActivityRecord *getNodeByActivityBase(const IActivityBase *activity) const override;
    void noteAgentGraph(IDebugGraphManager *graph) override;
    uint64_t queryProxyId() override { return 0; } // other nodes do not know this graph
    const char *queryIdString() const override { return idString.get(); }
    unsigned queryId() const override { return id; }
    void outputChildGraph(IXmlWriter *out, unsigned sequence) override;
    void outputLinksForChildGraph(IXmlWriter *out, const char *parentId) override;
    void serializeProxyGraphs(MemoryBuffer &out) override;
    IDebuggableContext *queryContext() const override { return debugContext; }
    /// Finds a graph by its queryIdString, at any depth. Returns a new reference, or null.
    IDebugGraphManager *findChildGraph(const char *childId) const;
    void mergeRemoteCounts(IDebuggableContext *into) const override;

protected:
    CBaseDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName);

    /// Returns the borrowed record of the activity, which is created if necessary.
    DebugActivityRecord *noteActivity(IActivityBase *activity, unsigned iteration, unsigned channel, unsigned sequence);
    void forgetActivity(const IActivityBase *activity);

    static uint64_t nodeKey(const IActivityBase *activity) { return reinterpret_cast<uintptr_t>(activity); }

    IDebuggableContext *const debugContext; // borrowed
    const unsigned id;
    const StringAttr graphName;
    const StringAttr idString;
    // Tables of the debug context may be locked while this is held, but not the other way round.
    mutable CriticalSection crit;
    MapStringToMyClass<IActivityDebugContext> allProbes GUARDED_BY(crit);
    MapToMyClass<uint64_t, DebugActivityRecord> nodes GUARDED_BY(crit); // by nodeKey
    IArrayOf<IDebugGraphManager> childGraphs GUARDED_BY(crit);

private:
    struct Dependency
    {
        StringAttr edgeId;
        Linked<DebugActivityRecord> source, target;
        unsigned sourceIdx;
        int controlId;
    };
    using Probes = std::vector<Linked<IActivityDebugContext>>;
    using Graphs = std::vector<Linked<IDebugGraphManager>>;

    Probes listProbes() const; // in the order of their ids
    Graphs listChildGraphs() const;
    void writeNode(IXmlWriter &out, DebugActivityRecord &record, unsigned sequence) const;
    void writeDependencies(IXmlWriter &out) const;

    std::vector<Linked<DebugActivityRecord>> sinks;
    std::vector<Dependency> dependencies;
};

/// An edge of the query, over all its instances. Any thread can use it.
class DebugEdgeRecord : public CInterfaceOf<IGlobalEdgeRecord>
{
public:
    void incrementCount(int delta, unsigned sequence) override
    {
        count.fetch_add(unsigned(delta), std::memory_order_relaxed);
        lastSequence.store(sequence, std::memory_order_relaxed);
    }
    unsigned queryCount() const override { return count.load(std::memory_order_relaxed); }
    unsigned queryLastSequence() const override { return lastSequence.load(std::memory_order_relaxed); }
    unsigned reset() override
    {
        lastSequence = 0;
        return count.exchange(0);
    }

private:
    std::atomic<unsigned> count{0}, lastSequence{0};
};

/// The state of a session, which is the same on the server and on agents. It is sent with each stop.
///
/// Only one thread of the run at a time passes checkBreakpoint. A thread that stops holds stateCrit, and no other lock,
/// until the run continues, so all others wait for it. Commands never take this lock. They change atomics, or only work
/// while the run is stopped.
class CBaseDebugContext : public CInterface, public IDebuggableContext
{
public:
    COUNT_THROUGH(CInterface)

    unsigned queryChannel() const override { return 0; }
    BreakpointActionMode checkBreakpoint(DebugState state, IActivityDebugContext *probe, const void *extra) override;
    void checkEnded() override;
    void debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset) override;
    unsigned querySequence() override { return sequence; }
    unsigned getDefaultHistoryCapacity() const override { return historyCapacity; }
    IGlobalEdgeRecord *getEdgeRecord(const char *edgeId) override;
    void checkDelayedBreakpoints(IActivityDebugContext *edge) override;
    void noteGraphChanged() override { graphChanged = true; }
    void noteManager(IDebugGraphManager *manager) override;
    void releaseManager(IDebugGraphManager *manager) override;
    void addBreakpoint(IBreakpointInfo *taken) override;
    void removeBreakpoint(IBreakpointInfo &breakpoint) override;
    bool getExecuteSequentially() const override { return true; }
    void serialize(MemoryBuffer &out) const override;

protected:
    explicit CBaseDebugContext(const IContextLogger &logger);

    /// Called with stateCrit. Returns when the run may continue, or has to end. In the latter case, runMode is
    /// runAborted. Agents also call this to report something to the server. The server only has to stop if
    /// stopRequested is set in debugStateValue.
    virtual void waitForDebugger(DebugState state, IActivityDebugContext *probe) NEEDS_LOCK(stateCrit) = 0;
    virtual bool onDebuggerTimeout() NEEDS_LOCK(stateCrit) = 0;   // true: the debugger will not come back
    [[noreturn]] virtual void throwEnded() NEEDS_LOCK(stateCrit); // throws the reason why runMode is runAborted
    void deserialize(MemoryBuffer &in);
    Owned<IDebugGraphManager> getCurrentGraph() const; // the graph that is executing, or null
    unsigned findBreakpoint(const IBreakpointInfo &equal) const NEEDS_LOCK(tableCrit); // NotFound: there is none

    /// Where the run stops next, apart from breakpoints.
    enum RunMode : uint8_t
    {
        runToEnd,
        runToAny,   // at the next event
        runToEdge,  // at the next row of any edge, or of runToEdgeId
        runToGraph, // when the next graph is created, starts or ends
        runAborted
    };
    /// An agent sends this flag in debugStateValue if it has stopped, so that the server stops, too.
    static constexpr unsigned stopRequested = 0x80000000;

    const IContextLogger &logger;
    mutable CriticalSection stateCrit;
    std::atomic<unsigned> sequence{0};        // grows with each event
    std::atomic<unsigned> debugStateValue{0}; // the sequence that other nodes know, and stopRequested
    std::atomic<bool> running{true};          // false while the debugger has stopped the run
    std::atomic<DebugState> currentState{DebugStateReady};
    std::atomic<unsigned> waitingThreads{0};
    Semaphore waiting;
    std::atomic<RunMode> runMode{runToEnd};
    std::atomic<bool> stopAtExceptions{false};
    std::atomic<unsigned> historyCapacity{10};

    mutable CriticalSection tableCrit; // taken after the locks of graph managers, never before
    MapStringToMyClass<IGlobalEdgeRecord> edges GUARDED_BY(tableCrit);
    IArrayOf<IBreakpointInfo> breakpoints GUARDED_BY(tableCrit);
    StringAttr runToEdgeId GUARDED_BY(tableCrit);
    IDebugGraphManager *currentGraph GUARDED_BY(tableCrit) = nullptr; // borrowed; it may be about to be destroyed

private:
    BreakpointActionMode passState(DebugState state, IActivityDebugContext *probe, const void *extra)
        NEEDS_LOCK(stateCrit);
    bool isStopDue(DebugState state, IActivityDebugContext *probe);
    bool isReportDue(DebugState state);
    void setBreakpoints(const IArrayOf<IBreakpointInfo> &wanted);

    std::atomic<bool> graphChanged{false}; // since the last report to the server
};

/// The server's side. Commands come on other threads than those of the run.
class CBaseServerDebugContext : public CBaseDebugContext, public IDebuggerContext
{
public:
    COUNT_THROUGH(CInterface)

    const char *queryQueryName() const override { return queryName.get(); }
    const char *queryDebugId() const override { return debugId.get(); }
    void doCommand(const char *name, const IPropertyTree &attributes, IXmlWriter &out) override;

protected:
    CBaseServerDebugContext(const IContextLogger &logger, IPropertyTree *takenGraphs);
    ~CBaseServerDebugContext() override;

    virtual void debugInitialize(const char *id, const char *queryName, bool breakAtStart);
    virtual void debugTerminate() = 0;
    virtual void debugPrintVariable(IXmlWriter *out, const char *name, const char *type) = 0;
    void needStopped() const; // throws 1458 if the run is not stopped
    void waitForDebugger(DebugState state, IActivityDebugContext *probe) override NEEDS_LOCK(stateCrit);

    CriticalSection commandCrit; // only one command runs at a time; threads of the run never take this lock
    StringAttr debugId, queryName;
    Owned<IPropertyTree> graphs; // the graphs of the query, as they were compiled

private:
    struct Command;
    static const Command commands[];
    void writeStatus(IXmlWriter &out, bool withDetails);
    void goOn(IXmlWriter &out);
    Owned<IDebugGraphManager> needGraph() const;
    Owned<IActivityDebugContext> needEdge(const IPropertyTree &attributes) const;

    void doStatus(const IPropertyTree &attributes, IXmlWriter &out);
    void doRun(const IPropertyTree &attributes, IXmlWriter &out);
    void doPause(const IPropertyTree &attributes, IXmlWriter &out);
    void doQuit(const IPropertyTree &attributes, IXmlWriter &out);
    void doAddBreakpoint(const IPropertyTree &attributes, IXmlWriter &out);
    void doRemoveBreakpoint(const IPropertyTree &attributes, IXmlWriter &out);
    void doBreakpoints(const IPropertyTree &attributes, IXmlWriter &out);
    void doEdge(const IPropertyTree &attributes, IXmlWriter &out);
    void doSearch(const IPropertyTree &attributes, IXmlWriter &out);
    void doHistory(const IPropertyTree &attributes, IXmlWriter &out);
    void doGraph(const IPropertyTree &attributes, IXmlWriter &out);
    void doChildGraph(const IPropertyTree &attributes, IXmlWriter &out);
    void doCounts(const IPropertyTree &attributes, IXmlWriter &out);
    void doVariables(const IPropertyTree &attributes, IXmlWriter &out);

    StringAttr currentEdge GUARDED_BY(tableCrit); // the edge at which the run has stopped
};

class CDebugCommandHandler : public CInterface
{
public:
    /// The command is the root element of a request, such as "debug:run".
    void doDebugCommand(IPropertyTree *command, IDebuggerContext *context, IXmlWriter &out);
};
