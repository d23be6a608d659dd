#pragma once

// Bases of the engine's debugger classes.

#include "platform/helper/debugger.h"
#include "platform/threads/lock.h"
#include "platform/threads/semaphore.h"

#include <atomic>

class IContextLogger;

/// An activity as the debugger shows it.
class DebugActivityRecord : public CInterface
{
public:
    DebugActivityRecord(IActivityBase *activity, unsigned iteration, unsigned channel, unsigned sequence)
        : activity(activity), iteration(iteration), channel(channel), firstSequence(sequence), lastSequence(sequence)
    {
    }
    /// "12", ".ITERATION" and "#CHANNEL" when not 0: how edge ids name their source.
    void outputId(IXmlWriter *out, const char *attribute);
    void updateTimes(unsigned sequence) { lastSequence = sequence; }

    Linked<IActivityBase> activity;
    const unsigned iteration, channel;
    unsigned firstSequence, lastSequence;
    NameValueSet properties;
    IArrayOf<IDebugGraphManager> childGraphs;
};

class CBaseDebugGraphManager : public CInterface, public IProbeManager, public IDebugGraphManager
{
public:
    COUNT_THROUGH(CInterface)

    void getProbeResponse(IPropertyTree *) override {}
    void noteSink(IActivityBase *sink) override;
    void noteDependency(IActivityBase *source, unsigned sourceIdx, int controlId, const char *edgeId,
                        IActivityBase *target) override;
    void endChildGraph(IProbeManager *, IActivityBase *) override {}
    void deleteGraph(const UnownedArrayOf<IActivityBase> *activities, const IArrayOf<IQuirnProbe> *probes) override;
    IDebugGraphManager *queryDebugManager() override { return this; }
    void setNodeProperty(IActivityBase *node, const char *name, const char *value) override;
    void setNodePropertyInt(IActivityBase *node, const char *name, uint64_t value) override;

    IActivityDebugContext *lookupActivityByEdgeId(const char *edgeId) override;
    const char *queryGraphName() const override { return graphName.get(); }
    void getXGMML(IXmlWriter *out, unsigned sequence) override;
    void setBreakpoint(IBreakpointInfo &breakpoint) override;
    void removeBreakpoint(IBreakpointInfo &breakpoint) override;
    void setHistoryCapacity(unsigned capacity) override;
    void clearHistories() override;
    void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows) override;
    DebugActivityRecord *getNodeByActivityBase(IActivityBase *activity) const override;
    void noteAgentGraph(IDebugGraphManager *graph) override;
    uint64_t queryProxyId() override { return proxyId; }
    const char *queryIdString() const override { return idString.get(); }
    unsigned queryId() const override { return id; }
    void outputChildGraph(IXmlWriter *out, unsigned sequence) override;
    void outputLinksForChildGraph(IXmlWriter *out, const char *parentId) override;
    void serializeProxyGraphs(MemoryBuffer &out) override;
    IDebuggableContext *queryContext() const override { return debugContext; }
    void mergeRemoteCounts(IDebuggableContext *into) const override;

protected:
    CBaseDebugGraphManager(IDebuggableContext *context, unsigned id, const char *graphName);

    /// The activity's record, made when it is new; borrowed.
    DebugActivityRecord *noteActivity(IActivityBase *activity, unsigned iteration, unsigned channel, unsigned sequence);

    IDebuggableContext *debugContext; // borrowed
    const unsigned id;
    const StringAttr graphName;
    StringAttr idString;
    mutable CriticalSection crit; // all below
    uint64_t proxyId = 0;         // of the graph that this one stands for on another node
    MapStringToMyClass<IActivityDebugContext> allProbes;
    MapToMyClass<uint64_t, DebugActivityRecord> nodes; // by nodeKey
    IArrayOf<IActivityBase> sinks;
    IArrayOf<IDebugGraphManager> childGraphs;

private:
    struct Dependency
    {
        StringAttr edgeId;
        Linked<IActivityBase> source, target;
        unsigned sourceIdx;
        int controlId;
    };
    static uint64_t nodeKey(const IActivityBase *activity) { return reinterpret_cast<uintptr_t>(activity); }
    void writeDependencies(IXmlWriter *out);

    std::vector<Dependency> dependencies;
};

class CBaseDebugContext : public CInterface, public IDebuggableContext
{
public:
    COUNT_THROUGH(CInterface)

    unsigned queryChannel() const override { return 0; }
    BreakpointActionMode checkBreakpoint(DebugState state, IActivityDebugContext *probe, const void *extra) override;
    void debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset) override;
    unsigned querySequence() override { return sequence.load(std::memory_order_relaxed); }
    unsigned getDefaultHistoryCapacity() const override { return defaultHistoryCapacity; }
    IGlobalEdgeRecord *getEdgeRecord(const char *edgeId) override;
    void checkDelayedBreakpoints(IActivityDebugContext *edge) override;
    void noteGraphChanged() override {}
    void noteManager(IDebugGraphManager *manager) override;
    void releaseManager(IDebugGraphManager *manager) override;
    void addBreakpoint(IBreakpointInfo *taken) override;
    void removeBreakpoint(IBreakpointInfo &breakpoint) override;
    bool getExecuteSequentially() const override { return true; }
    void serialize(MemoryBuffer &out) const override;

protected:
    explicit CBaseDebugContext(const IContextLogger &logger);

    /// Called with stateCrit held. Returns when the run may go on.
    virtual void waitForDebugger(DebugState state, IActivityDebugContext *probe) = 0;
    virtual bool onDebuggerTimeout() = 0; // true: nobody will come any more
    void deserialize(MemoryBuffer &in);

    /// When the run stops next, beside breakpoints.
    enum RunMode : uint8_t
    {
        runToEnd,
        runToEdge,  // the next row of any edge, or of `runToEdgeId`
        runToGraph, // the next start or end of a graph
        runAborted
    };

    const IContextLogger &logger;
    mutable CriticalSection stateCrit; // held by the one thread that stops
    MapStringToMyClass<IGlobalEdgeRecord> edges;
    std::atomic<unsigned> sequence{0};
    std::atomic<unsigned> debugStateValue{0};   // counts changes of breakpoints and settings
    IDebugGraphManager *currentGraph = nullptr; // borrowed; the outermost one
    std::atomic<bool> running{false};
    std::atomic<DebugState> currentState{DebugStateReady};
    std::atomic<unsigned> waitingThreads{0};
    Semaphore waiting;

    mutable CriticalSection breakpointCrit; // all below; taken inside the others
    IArrayOf<IBreakpointInfo> breakpoints;
    StringAttr runToEdgeId;
    std::atomic<RunMode> runMode{runToEnd};
    std::atomic<bool> stopAtExceptions{true};
    std::atomic<unsigned> defaultHistoryCapacity{10};

private:
    bool isStopDue(DebugState state, IActivityDebugContext *probe) const;
};

/// The server's side of a session: commands come in through doCommand, on other threads than the run's.
class CBaseServerDebugContext : public CBaseDebugContext, public IDebuggerContext
{
public:
    COUNT_THROUGH(CInterface)

    const char *queryQueryName() const override { return queryName.get(); }
    const char *queryDebugId() const override { return debugId.get(); }
    void doCommand(const char *name, const IPropertyTree &attributes, IXmlWriter &out) override;

protected:
    CBaseServerDebugContext(const IContextLogger &logger, IPropertyTree *takenGraphs);

    virtual void debugInitialize(const char *id, const char *queryName, bool breakAtStart);
    virtual void debugTerminate() = 0;
    virtual void debugPrintVariable(IXmlWriter *out, const char *name, const char *type) = 0;
    void waitForDebugger(DebugState state, IActivityDebugContext *probe) override;

    CriticalSection commandCrit; // one command at a time; never taken by the run's threads
    StringAttr debugId, queryName;
    Owned<IPropertyTree> graphs;
    std::atomic<bool> sessionEnded{false};

private:
    struct Command;
    static const Command commands[];
    void writeStatus(IXmlWriter &out, bool withDetails);
    void resume(RunMode mode, const char *edgeId);
    void needStopped() const;
    IActivityDebugContext &needEdge(const IPropertyTree &attributes);

    void doStatus(const IPropertyTree &, IXmlWriter &);
    void doRun(const IPropertyTree &, IXmlWriter &);
    void doPause(const IPropertyTree &, IXmlWriter &);
    void doQuit(const IPropertyTree &, IXmlWriter &);
    void doAddBreakpoint(const IPropertyTree &, IXmlWriter &);
    void doRemoveBreakpoint(const IPropertyTree &, IXmlWriter &);
    void doBreakpoints(const IPropertyTree &, IXmlWriter &);
    void doEdge(const IPropertyTree &, IXmlWriter &);
    void doSearch(const IPropertyTree &, IXmlWriter &);
    void doHistory(const IPropertyTree &, IXmlWriter &);
    void doGraph(const IPropertyTree &, IXmlWriter &);
    void doCounts(const IPropertyTree &, IXmlWriter &);
    void doVariables(const IPropertyTree &, IXmlWriter &);

    StringAttr currentEdge; // where the run stands; under commandCrit or while it is stopped
};

class CDebugCommandHandler
{
public:
    /// The command is a request's root element, "debug:run".
    void doDebugCommand(IPropertyTree *command, IDebuggerContext *context, IXmlWriter &out);
};
