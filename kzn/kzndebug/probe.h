#pragma once

#include "kzn/kzndebug/proxyids.h"
#include "kzn/kznplan/input.h"
#include "kzn/kznplan/probe.h"
#include "platform/debugger/debuggerbases.h"

/// The two ends of an edge.
struct EdgeEnds
{
    unsigned sourceId, sourceIdx, targetId, targetIdx;
    unsigned iteration; // or the activity to which the graph belongs; 0: neither
    unsigned channel;   // 0: the server
    Linked<DebugActivityRecord> sourceAct, targetAct;
};

/// Is between two activities: the target uses it as its input. Its rows are a single stream.
class InputProbe : public CInterface, public IEngineRowStream, public IFinalQuirnInput, public IQuirnProbe
{
public:
    InputProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext);

    // These return the answers of the source.
    IOutputMetaData *queryOutputMeta() const override { return in->queryOutputMeta(); }
    IInputSteppingMeta *querySteppingMeta() override { return in->querySteppingMeta(); }
    QuirnSourceCharacteristics getSourceCharacteristics() const override { return in->getSourceCharacteristics(); }
    uint64_t queryTotalCycles() const override { return in->queryTotalCycles(); }
    bool gatherConjunctions(ISteppedConjunctionCollector &collector) override
    {
        return in->gatherConjunctions(collector);
    }
    unsigned numConcreteOutputs() const override { return in->numConcreteOutputs(); }
    IQuirnServerActivity *queryActivity() override { return in->queryActivity(); }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return in->queryIndexReadActivity(); }

    // An activity that only selects among its inputs offers those inputs, which have their own probes.
    IFinalQuirnInput *queryConcreteInput(unsigned idx) override
    {
        return isConcrete(idx) ? this : in->queryConcreteInput(idx);
    }
    IEngineRowStream *queryConcreteOutputStream(unsigned idx) override
    {
        return isConcrete(idx) ? this : in->queryConcreteOutputStream(idx);
    }
    IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override
    {
        return isConcrete(idx) ? nullptr : in->queryConcreteOutputJunction(idx);
    }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    IInputBase &queryInput() override { return *static_cast<IFinalQuirnInput *>(this); }

    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void stop() override;
    void reset() override;
    void resetEOF() override { inStream->resetEOF(); }

protected:
    IFinalQuirnInput *const in;           // the source's output; borrowed, like all members below
    IEngineRowStream *inStream = nullptr; // null until the streams are asked for
    const EdgeEnds ends;
    IDebuggableContext *const debugContext;

    mutable CriticalSection crit;             // needed because the debugger reads while rows pass
    unsigned rowCount GUARDED_BY(crit) = 0;   // in this run
    unsigned maxRowSize GUARDED_BY(crit) = 0; // in all runs
    bool everStarted GUARDED_BY(crit) = false, hasStarted GUARDED_BY(crit) = false, hasStopped GUARDED_BY(crit) = false;

private:
    bool isConcrete(unsigned idx) const;

    Owned<IStrandJunction> junction; // joins the strands of the source
};

/// Counts the rows of an edge, keeps the last ones, and lets the debugger hold, skip or end them.
///
/// The thread of the run reads the rows. The debugger uses other threads, even while rows pass. When the graph is being
/// deleted, the probe is retired: it then has no rows, and uses nothing of the graph.
class DebugProbe final : public InputProbe, public IActivityDebugContext
{
public:
    COUNT_THROUGH(CInterface)

    DebugProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext);
    ~DebugProbe() override;
    void beforeDispose() override { retire(); }
    void retire(); // returns when no debugger uses the probe

    // Functions for rows.
    const void *nextRow() override;
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override;
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void stop() override;
    void reset() override;
    void resetEOF() override;

    // Functions for the debugger.
    unsigned queryLastSequence() override;
    IActivityDebugContext *queryInputActivity() const override;
    void getXGMML(IXmlWriter *out) override;
    void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows) override;
    unsigned queryHistorySize() const override { return historySize; }
    IHistoryRow *queryHistoryRow(unsigned idx) const override;
    unsigned queryHistoryCapacity() const override { return unsigned(history.size()); }
    IBreakpointInfo *debuggerCallback(unsigned sequence, const void *row) override;
    void setHistoryCapacity(unsigned capacity) override;
    void clearHistory() override;
    void printEdge(IXmlWriter *out, unsigned startRow, unsigned numRows) override;
    void setBreakpoint(IBreakpointInfo &breakpoint) override;
    void removeBreakpoint(IBreakpointInfo &breakpoint) override;
    const char *queryEdgeId() const override { return edgeId.get(); }
    uint64_t queryProxyId() override { return proxyId.get(this); }

private:
    template <class Read> const void *readRow(Read read);
    template <class Read> const void *passRow(Read read);
    void noteRead(const void *row, bool isCounted);
    void withhold(const void *row, bool isCounted, void (IHistoryRow::*mark)());
    void noteUse();
    void writeRow(IXmlWriter &out, const IHistoryRow &entry) const;
    void beginEdge(IXmlWriter &out) const;

    const StringAttr edgeId;
    const Owned<IGlobalEdgeRecord> edgeRecord; // shared by all probes of the edge

    // Only the reading thread uses these.
    bool EOGseen = false; // the last value read was a null
    bool EOGsent = true;  // the last value returned was a null, too: an empty group is never passed on

    // These are guarded by `crit`.
    bool forceEOF = false; // the stream has ended
    bool isRetired = false;
    unsigned lastSequence = 0;
    std::vector<Linked<IBreakpointInfo>> breakpoints; // in the order in which they were set
    mutable std::vector<HistoryRow> history;          // a ring buffer
    unsigned historySize = 0, nextHistorySlot = 0;

    ProxyId proxyId; // destroyed first
};
