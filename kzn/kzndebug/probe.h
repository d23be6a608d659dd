#pragma once

#include "kzn/kzndebug/proxyids.h"
#include "kzn/kznplan/input.h"
#include "kzn/kznplan/probe.h"
#include "platform/debugger/debuggerbases.h"

/// Where an edge leads.
struct EdgeEnds
{
    unsigned sourceId, sourceIdx, targetId, targetIdx;
    unsigned iteration; // or the activity that the graph belongs to; 0: neither
    unsigned channel;   // 0 on the server
    Linked<DebugActivityRecord> sourceAct, targetAct;
};

/// Stands between two activities: the target sees it as its input. Its rows are one stream.
class InputProbe : public CInterface, public IEngineRowStream, public IFinalQuirnInput, public IQuirnProbe
{
public:
    InputProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext);

    // As the source answers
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

    // What only selects among its inputs offers theirs, which have probes of their own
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
    IFinalQuirnInput *const in;           // the source's output; borrowed, as all that follows
    IEngineRowStream *inStream = nullptr; // since the streams were asked for
    const EdgeEnds ends;
    IDebuggableContext *const debugContext;

    mutable CriticalSection crit;             // the debugger reads while rows pass
    unsigned rowCount GUARDED_BY(crit) = 0;   // of the run
    unsigned maxRowSize GUARDED_BY(crit) = 0; // of all runs
    bool everStarted GUARDED_BY(crit) = false, hasStarted GUARDED_BY(crit) = false, hasStopped GUARDED_BY(crit) = false;

private:
    bool isConcrete(unsigned idx) const;

    Owned<IStrandJunction> junction; // what brings the source's strands together
};

/// Counts the rows of an edge, keeps the last ones, and lets the debugger hold, skip or end them.
///
/// The run's thread reads; the debugger looks on from others, also while rows pass. Once the graph is being deleted the
/// probe is retired: it has no rows any more and touches nothing of the graph.
class DebugProbe final : public InputProbe, public IActivityDebugContext
{
public:
    COUNT_THROUGH(CInterface)

    DebugProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext);
    ~DebugProbe() override;
    void beforeDispose() override { retire(); }
    void retire(); // returns when no debugger uses it

    // Rows
    const void *nextRow() override;
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override;
    void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void stop() override;
    void reset() override;
    void resetEOF() override;

    // The debugger's side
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
    const Owned<IGlobalEdgeRecord> edgeRecord; // of all probes of the edge

    // By the reading thread alone
    bool EOGseen = false; // the last value read was a null
    bool EOGsent = true;  // and so was the last one returned: an empty group is never passed on

    // Under `crit`
    bool forceEOF = false; // the stream has ended
    bool isRetired = false;
    unsigned lastSequence = 0;
    std::vector<Linked<IBreakpointInfo>> breakpoints; // in the order in which they were set
    mutable std::vector<HistoryRow> history;          // a ring
    unsigned historySize = 0, nextHistorySlot = 0;

    ProxyId proxyId; // ended first
};
