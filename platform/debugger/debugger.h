#pragma once

// What activities and graphs show to a debugger, and what it can ask them to do.

#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/debugger/breakpoint.h"
#include "platform/streams/streams.h"

class IDebugGraphManager;
class IPropertyTree;
/// Thrown if a debugger asks for something that is not possible.
constexpr int errorDebugger = 1458;

class IQuirnProbe;       // defined by the engine
class IQuirnQueryPacket; // defined by the engine
class QuirnPacketHeader; // defined by the engine
struct IDebuggableContext;

/// These numbers are sent to other nodes.
enum DebugState : uint8_t
{
    DebugStateReady = 0,
    DebugStateGraphCreate = 1,
    DebugStateGraphStart = 2,
    DebugStateGraphEnd = 3,
    DebugStateGraphAbort = 4,
    DebugStateEdge = 5,
    DebugStateLimit = 6,
    DebugStateException = 7,
    DebugStateFailed = 8,
    DebugStateFinished = 9,
    DebugStateRunning = 10,
    DebugStateUnloaded = 13,
    DebugStateGraphFinished = 17
};

/// A row that has passed an edge. No reference count.
class IHistoryRow
{
public:
    virtual const void *queryRow() const = 0;
    virtual unsigned querySequence() const = 0;
    virtual unsigned queryRowCount() const = 0;
    virtual bool wasSkipped() const = 0;
    virtual bool wasLimited() const = 0;
    virtual bool wasEof() const = 0;
    virtual bool wasEog() const = 0;
    virtual void setSkipped() = 0;
    virtual void setLimited() = 0;
    virtual void setEof() = 0;
    virtual void setEog() = 0;

protected:
    ~IHistoryRow() = default;
};

class HistoryRow : public IHistoryRow
{
public:
    const void *row = nullptr; // the probe owns the reference
    unsigned sequence = 0;
    unsigned rowCount = 0;
    bool skipped = false, limited = false, rowEof = false, rowEog = false;

    const void *queryRow() const override { return row; }
    unsigned querySequence() const override { return sequence; }
    unsigned queryRowCount() const override { return rowCount; }
    bool wasSkipped() const override { return skipped; }
    bool wasLimited() const override { return limited; }
    bool wasEof() const override { return rowEof; }
    bool wasEog() const override { return rowEog; }
    void setSkipped() override { skipped = true; }
    void setLimited() override { limited = true; }
    void setEof() override { rowEof = true; }
    void setEog() override { rowEog = true; }
};

/// The rows of one edge, over all its instances. Any thread can use it.
class IGlobalEdgeRecord : public IInterface
{
public:
    virtual void incrementCount(int delta, unsigned sequence) = 0;
    virtual unsigned queryCount() const = 0;
    virtual unsigned queryLastSequence() const = 0;
    virtual unsigned reset() = 0; // returns the previous count
};

/// One edge. Operations that a class does not implement throw an internal error.
class IActivityDebugContext : public IInterface
{
public:
    virtual unsigned queryLastSequence() { throwUnexpectedCall(__func__); }
    virtual IActivityDebugContext *queryInputActivity() const { throwUnexpectedCall(__func__); }
    virtual void getXGMML(IXmlWriter *out) { throwUnexpectedCall(__func__); }
    virtual void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows)
    {
        throwUnexpectedCall(__func__);
    }
    virtual unsigned queryHistorySize() const { throwUnexpectedCall(__func__); }
    virtual IHistoryRow *queryHistoryRow(unsigned idx) const { throwUnexpectedCall(__func__); }
    virtual unsigned queryHistoryCapacity() const { throwUnexpectedCall(__func__); }
    /// Adds the row to the history. Returns a new reference to the first breakpoint that matches, or null.
    virtual IBreakpointInfo *debuggerCallback(unsigned sequence, const void *row) { throwUnexpectedCall(__func__); }
    virtual void setHistoryCapacity(unsigned capacity) { throwUnexpectedCall(__func__); }
    virtual void clearHistory() { throwUnexpectedCall(__func__); }
    virtual void printEdge(IXmlWriter *out, unsigned startRow, unsigned numRows) { throwUnexpectedCall(__func__); }
    virtual void setBreakpoint(IBreakpointInfo &breakpoint) { throwUnexpectedCall(__func__); }
    virtual void removeBreakpoint(IBreakpointInfo &breakpoint) { throwUnexpectedCall(__func__); }
    virtual const char *queryEdgeId() const = 0;
    virtual const char *querySourceId() const { throwUnexpectedCall(__func__); }
    virtual unsigned queryChildGraphId() const { throwUnexpectedCall(__func__); }
    virtual uint64_t queryProxyId() { throwUnexpectedCall(__func__); }
};

class IProbeManager : public IInterface
{
public:
    virtual IQuirnProbe *createProbe(IInputBase *in, IActivityBase *source, IActivityBase *target, unsigned sourceIdx,
                                     unsigned targetIdx, unsigned iteration) = 0; // borrowed
    virtual void getProbeResponse(IPropertyTree *query) = 0;
    virtual void noteSink(IActivityBase *sink) = 0;
    virtual void noteDependency(IActivityBase *source, unsigned sourceIdx, int controlId, const char *edgeId,
                                IActivityBase *target) = 0;
    [[nodiscard]] virtual IProbeManager *startChildGraph(unsigned childGraphId,
                                                         IActivityBase *parent) = 0; // a new reference
    virtual void endChildGraph(IProbeManager *child, IActivityBase *parent) = 0;
    virtual void deleteGraph(const UnownedArrayOf<IActivityBase> *activities,
                             const IArrayOf<IQuirnProbe> *probes) = 0; // either list may be null
    virtual IDebugGraphManager *queryDebugManager() = 0;
    virtual void setNodeProperty(IActivityBase *node, const char *name, const char *value) = 0;
    virtual void setNodePropertyInt(IActivityBase *node, const char *name, uint64_t value) = 0;
};

class DebugActivityRecord;
/// One graph. Any thread can use it: commands read it while the run continues.
class IDebugGraphManager : public IInterface
{
public:
    virtual bool linkIfAlive() const = 0;                                          // false: it is being destroyed
    virtual IActivityDebugContext *lookupActivityByEdgeId(const char *edgeId) = 0; // a new reference, or null
    virtual const char *queryGraphName() const = 0;
    virtual void getXGMML(IXmlWriter *out, unsigned sequence) = 0;
    virtual void setBreakpoint(IBreakpointInfo &breakpoint) = 0;
    virtual void removeBreakpoint(IBreakpointInfo &breakpoint) = 0;
    virtual void setHistoryCapacity(unsigned capacity) = 0;
    virtual void clearHistories() = 0;
    virtual void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows) = 0;
    virtual void setNodeProperty(IActivityBase *node, const char *name, const char *value) = 0;
    virtual DebugActivityRecord *
    getNodeByActivityBase(const IActivityBase *activity) const = 0; // a new reference, or null
    virtual void noteAgentGraph(IDebugGraphManager *graph) = 0;
    virtual uint64_t queryProxyId() = 0;
    virtual const char *queryIdString() const = 0;
    virtual unsigned queryId() const = 0;
    virtual void outputChildGraph(IXmlWriter *out, unsigned sequence) = 0;
    virtual void outputLinksForChildGraph(IXmlWriter *out, const char *parentId) = 0;
    virtual void serializeProxyGraphs(MemoryBuffer &out) = 0;
    /// Reads the graphs that an agent runs for an activity. `agent` is the header of the agent's message. `parent` is
    /// only compared.
    virtual void deserializeProxyGraphs(DebugState state, MemoryBuffer &in, const IActivityBase *parent,
                                        const QuirnPacketHeader &agent) = 0;
    virtual IDebuggableContext *queryContext() const = 0;
    virtual void mergeRemoteCounts(IDebuggableContext *into) const = 0;
};

/// A run under the debugger. Each of its threads may stop in checkBreakpoint.
struct IDebuggableContext : IInterface
{
    virtual unsigned queryChannel() const = 0; // 0: this is the server
    /// `extra` depends on the state. At an edge it is a row. In the graph states it is the name of a graph. At an
    /// exception it is an IException *, which has to be converted from exactly this type. In other states it is not
    /// used.
    virtual BreakpointActionMode checkBreakpoint(DebugState state, IActivityDebugContext *probe, const void *extra) = 0;
    virtual void checkEnded() = 0; // throws if the debugger has ended the run
    [[nodiscard]] virtual IQuirnQueryPacket *onDebugCallback(const QuirnPacketHeader &header, size32_t length,
                                                             char *data) = 0; // a new reference, or null
    virtual void debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset) = 0;
    virtual unsigned querySequence() = 0;
    virtual unsigned getDefaultHistoryCapacity() const = 0;
    [[nodiscard]] virtual IGlobalEdgeRecord *getEdgeRecord(const char *edgeId) = 0; // a new reference
    virtual void checkDelayedBreakpoints(IActivityDebugContext *edge) = 0;
    virtual void noteGraphChanged() = 0;
    virtual void noteManager(IDebugGraphManager *manager) = 0;
    virtual void releaseManager(IDebugGraphManager *manager) = 0;
    virtual void addBreakpoint(IBreakpointInfo *taken) = 0;
    virtual void removeBreakpoint(IBreakpointInfo &breakpoint) = 0; // removes the breakpoint that is equal to this one
    virtual bool getExecuteSequentially() const = 0;
    virtual void serialize(MemoryBuffer &out) const = 0;
};

/// The interface for commands of the debugger.
class IDebuggerContext : public IInterface
{
public:
    virtual const char *queryQueryName() const = 0;
    virtual const char *queryDebugId() const = 0;
    virtual void doCommand(const char *name, const IPropertyTree &attributes, IXmlWriter &out) = 0;
};
