#pragma once

// Bases of the engine's debugger classes.

#include "platform/debugger/debugger.h"
#include "platform/threads/lock.h"
#include "platform/threads/semaphore.h"

#include <atomic>

class IContextLogger;

constexpr unsigned longestEdgeId = 64; // that a command may name

/// An activity as the debugger shows it. It outlives the activity.
class DebugActivityRecord : public CInterface
{
public:
    DebugActivityRecord(const IActivityBase &activity, unsigned iteration, unsigned channel, unsigned sequence)
        : activityId(activity.queryId()), kind(activity.getKind()), iteration(iteration), channel(channel),
          firstSequence(sequence), lastSequence(sequence)
    {
    }
    /// "12", ".ITERATION" and "#CHANNEL" when not 0: how edge ids name their source.
    StringBuffer &getId(StringBuffer &out) const;
    void outputId(IXmlWriter *out, const char *attribute) const;
    void updateTimes(unsigned sequence) { lastSequence.store(sequence, std::memory_order_relaxed); }

    const unsigned activityId;
    const VundActivityKind kind;
    const unsigned iteration, channel;
    const unsigned firstSequence;
    std::atomic<unsigned> lastSequence;

    // Under the lock of its graph's manager
    NameValueSet properties;
    IArrayOf<IDebugGraphManager> childGraphs;
};

/// The lock is held for short: writing, and whatever asks another node, works on links to the parts.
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
    uint64_t queryProxyId() override { return 0; } // other nodes know nothing of it
    const char *queryIdString() const override { return idString.get(); }
    unsigned queryId() const override { return id; }
    void outputChildGraph(IXmlWriter *out, unsigned sequence) override;
    void outputLinksForChildGraph(IXmlWriter *out, const char *parentId) override;
    void serializeProxyGraphs(MemoryBuffer &out) override;
    IDebuggableContext *queryContext() const override { return debugContext; }
    /// By its queryIdString, at any depth. New reference, or null.
    IDebugGraphManager *findChildGraph(const char *childId) const;
    void mergeRemoteCounts(IDebuggableContext *into) const override;

protected:
    CBaseDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName);

    /// The activity's record, made when it is new; borrowed.
    DebugActivityRecord *noteActivity(IActivityBase *activity, unsigned iteration, unsigned channel, unsigned sequence);
    void forgetActivity(const IActivityBase *activity);

    static uint64_t nodeKey(const IActivityBase *activity) { return reinterpret_cast<uintptr_t>(activity); }

    IDebuggableContext *const debugContext; // borrowed
    const unsigned id;
    const StringAttr graphName;
    const StringAttr idString;
    mutable CriticalSection crit; // tables of the debug context may be locked within it, not the other way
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

/// An edge of the query, over all its instances. Any thread.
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

/// The state of a session, the same on the server and on agents; it travels with each stop.
///
/// The run's threads come through checkBreakpoint one at a time. Whoever stops holds stateCrit until the run goes on,
/// and nothing else, so that all others wait for it. Commands never take that lock: they change atomics, or ask for a
/// stopped run.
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

    /// With stateCrit held. Returns when the run may go on, or has to end: then runMode is runAborted. On other nodes
    /// than the server this also brings it news: only with stopRequested in debugStateValue it has to stop.
    virtual void waitForDebugger(DebugState state, IActivityDebugContext *probe) NEEDS_LOCK(stateCrit) = 0;
    virtual bool onDebuggerTimeout() NEEDS_LOCK(stateCrit) = 0;   // true: nobody will come any more
    [[noreturn]] virtual void throwEnded() NEEDS_LOCK(stateCrit); // why runMode is runAborted
    void deserialize(MemoryBuffer &in);
    Owned<IDebugGraphManager> getCurrentGraph() const;                                 // the one that executes, or null
    unsigned findBreakpoint(const IBreakpointInfo &equal) const NEEDS_LOCK(tableCrit); // NotFound: none

    /// Where the run stops next, beside breakpoints.
    enum RunMode : uint8_t
    {
        runToEnd,
        runToAny,   // the next event
        runToEdge,  // the next row of any edge, or of runToEdgeId
        runToGraph, // the next graph that is made, starts or ends
        runAborted
    };
    /// In debugStateValue: another node has stopped, so this one has to.
    static constexpr unsigned stopRequested = 0x80000000;

    const IContextLogger &logger;
    mutable CriticalSection stateCrit;
    std::atomic<unsigned> sequence{0};        // grows with each event
    std::atomic<unsigned> debugStateValue{0}; // the sequence as other nodes know it, with stopRequested
    std::atomic<bool> running{true};          // not held by the debugger
    std::atomic<DebugState> currentState{DebugStateReady};
    std::atomic<unsigned> waitingThreads{0};
    Semaphore waiting;
    std::atomic<RunMode> runMode{runToEnd};
    std::atomic<bool> stopAtExceptions{false};
    std::atomic<unsigned> historyCapacity{10};

    mutable CriticalSection tableCrit; // taken after the locks of graph managers
    MapStringToMyClass<IGlobalEdgeRecord> edges GUARDED_BY(tableCrit);
    IArrayOf<IBreakpointInfo> breakpoints GUARDED_BY(tableCrit);
    StringAttr runToEdgeId GUARDED_BY(tableCrit);
    IDebugGraphManager *currentGraph GUARDED_BY(tableCrit) = nullptr; // borrowed; it may be dying

private:
    BreakpointActionMode passState(DebugState state, IActivityDebugContext *probe, const void *extra)
        NEEDS_LOCK(stateCrit);
    bool isStopDue(DebugState state, IActivityDebugContext *probe);
    bool isReportDue(DebugState state);
    void setBreakpoints(const IArrayOf<IBreakpointInfo> &wanted);

    std::atomic<bool> graphChanged{false}; // since the server heard of it
};

/// The server's side: commands come in on other threads than the run's.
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
    void needStopped() const; // 1458
    void waitForDebugger(DebugState state, IActivityDebugContext *probe) override NEEDS_LOCK(stateCrit);

    CriticalSection commandCrit; // one command at a time; never taken by the run's threads
    StringAttr debugId, queryName;
    Owned<IPropertyTree> graphs; // the query's, as they were compiled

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

    StringAttr currentEdge GUARDED_BY(tableCrit); // where the run stands
};

class CDebugCommandHandler : public CInterface
{
public:
    /// The command is a request's root element, such as "debug:run".
    void doDebugCommand(IPropertyTree *command, IDebuggerContext *context, IXmlWriter &out);
};
