#include "kzn/kznplan/librarycall.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/inputadaptors.h"
#include "kzn/kznserver/wholerun.h"
#include "platform/core/stack.h"
#include "platform/runtime/activities/framework.h"

// Runs a graph of another query, or another graph of the same query, as an activity with several inputs and outputs.
// Rows stream through it: the readers in the library's graph read the inputs of the call, and its writers are the
// outputs of the call. Input i is result i of the library. Output k is its result (number of inputs + k).

namespace {

class CQuirnServerLibraryCallActivityFactory : public CQuirnServerMultiOutputFactory, public ILibraryCallFactory
{
public:
    explicit CQuirnServerLibraryCallActivityFactory(const ActivityNode &node);
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const override
    {
        addXrefLibraryInfo(reply, extra.libraryName.get());
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    const LibraryCallFactoryExtra &queryCall() const override { return extra; }

    const LibraryCallFactoryExtra extra;
};

class CQuirnServerLibraryCallActivity : public CQuirnServerActivity
{
public:
    CQuirnServerLibraryCallActivity(IQuirnAgentContext *ctx, const CQuirnServerLibraryCallActivityFactory *factory,
                                    IProbeManager *probeManager);

    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        REQUIRE(idx < inputAdaptors.size());
        inputAdaptors[idx]->setInput(newSourceIdx, borrowed);
    }
    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx < inputAdaptors.size() ? inputAdaptors[idx]->queryInput() : nullptr;
    }
    IFinalQuirnInput *queryOutput(unsigned idx) override
    {
        REQUIRE(idx < outputAdaptors.size());
        REQUIRE_AS(!outputAdaptors[idx]->used, "!outputUsed[idx]");
        outputAdaptors[idx]->used = true;
        LockScope block(crit);
        numActiveOutputs = ++numUsedOutputs;
        return outputAdaptors[idx].get();
    }
    void connectInputStreams(bool consumerOrdered) override
    {
        for (const auto &adaptor : inputAdaptors)
            adaptor->connect(ctx);
        CQuirnServerActivity::connectInputStreams(consumerOrdered);
    }
    void onCreate(IHVundArg *newColocalParent) override;
    void reset() override UNCHECKED_LOCKS; // called when all outputs have stopped
    void noteLibrary(IQueryFactory *library) override
    {
        ctx->noteLibrary(library);
        libraryQuery.set(library);
    }
    void gatherStatistics(IStatisticGatherer *statsBuilder) const override
    {
        if (libraryGraph)
            libraryGraph->gatherStatistics(statsBuilder);
        CQuirnServerActivity::gatherStatistics(statsBuilder);
    }
    const void *nextRow() override { throwInternalError(); }
    IOutputMetaData *queryOutputMeta() const override { throwInternalError(); }

private:
    /// An input of the call, as the library's graph reads it. It starts with the extract of the calling query.
    class InputAdaptor : public CExtractMapperInput
    {
    public:
        void connect(IQuirnAgentContext *ctx)
        {
            if (input && !stream)
                stream = connectSingleStream(ctx, input, sourceIdx, junction, true);
        }
        /// This may be called before there is an input: the graph of an iteration creates all its activities before it
        /// connects them.
        IOutputMetaData *queryOutputMeta() const override { return input ? input->queryOutputMeta() : nullptr; }
        IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned, UnownedArrayOf<IEngineRowStream> &streams,
                                          const StrandOptions *, bool, IOrderedCallbackCollection *) override
        {
            connect(ctx);
            streams.append(this);
            return nullptr;
        }
    };

    /// An output of the library's graph, as one consumer reads it. It starts with the extract of the library.
    class OutputAdaptor : public CExtractMapperInput
    {
    public:
        OutputAdaptor(CQuirnServerLibraryCallActivity &parent, unsigned oid, IOutputMetaData *meta)
            : parent(parent), meta(meta), oid(oid)
        {
        }
        ~OutputAdaptor() override
        {
            if (traceStartStop)
                DBGLOG("%p ~OutputAdaptor %u", this, oid);
        }
        void bind(IQuirnAgentContext *ctx, IFinalQuirnInput *output)
        {
            setInput(0, output);
            losesGroups = output->queryOutputMeta()->isGrouped() && !meta->isGrouped();
            stream = connectSingleStream(ctx, output, 0, junction, true);
        }

        void start(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
        const void *nextRow() override
        {
            const void *row = losesGroups ? nextUngrouped(*stream) : stream->nextRow();
            if (row)
                ++processed;
            return row;
        }
        void stop() override
        {
            if (stopped)
                return;
            stopped = true;
            stopLibrary(); // do it before the call itself stops, because the library's threads may still be reading
            parent.stopOutput();
        }
        void reset() override
        {
            parent.reset();
            CExtractMapperInput::reset();
            stopped = false;
        }
        void stopLibrary() { parent.safeStop(stream); }
        void checkAbort() override { parent.checkAbort(); }
        IOutputMetaData *queryOutputMeta() const override { return meta; }
        IQuirnServerActivity *queryActivity() override { return &parent; }
        unsigned numConcreteOutputs() const override { return 1; }
        IFinalQuirnInput *queryConcreteInput(unsigned idx) override
        {
            return CPseudoQuirnInput::queryConcreteInput(idx);
        }
        IEngineRowStream *queryConcreteOutputStream(unsigned idx) override
        {
            return CPseudoQuirnInput::queryConcreteOutputStream(idx);
        }
        IStrandJunction *queryConcreteOutputJunction(unsigned idx) const override
        {
            return CPseudoQuirnInput::queryConcreteOutputJunction(idx);
        }
        IStrandJunction *getOutputStreams(IQuirnAgentContext *, unsigned, UnownedArrayOf<IEngineRowStream> &streams,
                                          const StrandOptions *, bool, IOrderedCallbackCollection *) override
        {
            parent.connectInputStreams(true); // the library's side was connected when it was created
            streams.append(this);
            return nullptr;
        }

        unsigned processed = 0;
        unsigned numStarts = 0;
        bool used = false; // whether it has a consumer

    private:
        CQuirnServerLibraryCallActivity &parent;
        IOutputMetaData *const meta; // owned by the helper
        const unsigned oid;
        bool losesGroups = false; // drops groups of the library that the caller does not expect
        bool stopped = false;
    };

    void startOutput(unsigned oid, unsigned parentExtractSize, const byte *parentExtract, bool paused);
    void startLibrary(unsigned parentExtractSize, const byte *parentExtract, bool paused);
    void stopOutput();
    void stopUnused();
    void updateEdgeStats(IStatisticGatherer *statsBuilder) const override
    {
        for (unsigned i = 0; i < outputAdaptors.size(); ++i)
            addEdgeStats(statsBuilder, i, outputAdaptors[i]->numStarts, outputAdaptors[i]->processed, 0);
    }

    IHVundLibraryCallArg &helper = helperOf<IHVundLibraryCallArg>();
    const LibraryCallFactoryExtra &extra; // owned by the factory
    // Null for an embedded library. It is declared before everything that comes from the library, so that it is
    // released last.
    Linked<IQueryFactory> libraryQuery;
    Owned<IActivityGraph> libraryGraph;
    std::vector<Owned<InputAdaptor>> inputAdaptors;
    std::vector<Owned<OutputAdaptor>> outputAdaptors;
    UnownedArrayOf<InputAdaptor> unusedInputs; // inputs that the library does not read
    // Sinks of the library that nobody reads, such as outputs that the call does not use.
    UnownedArrayOf<IEngineRowStream> unusedSinks;
    rtlRowBuilder libraryExtract;

    Mutex crit;                                   // held during starts and stops, which may come from different threads
    unsigned numUsedOutputs GUARDED_BY(crit) = 0; // number of outputs that have a consumer
    unsigned numActiveOutputs GUARDED_BY(crit) = 0; // number of these outputs that were not stopped in this run
    bool started GUARDED_BY(crit) = false;
    Linked<IException> error GUARDED_BY(crit); // failure of the first start
    WholeRun wholeRun{ctx};
};

// ---- Creating ----------------------------------------------------------------------------------------------------

CQuirnServerLibraryCallActivity::CQuirnServerLibraryCallActivity(IQuirnAgentContext *ctx,
                                                                 const CQuirnServerLibraryCallActivityFactory *factory,
                                                                 IProbeManager *probeManager)
    : CQuirnServerActivity(ctx, factory, probeManager), extra(factory->extra)
{
    for (unsigned i = 0; i < factory->numInputs(); ++i)
        inputAdaptors.push_back(Owned<InputAdaptor>(new InputAdaptor));
    const EarlyUse use(helper);
    for (unsigned i = 0; i < extra.outputs.length(); ++i)
        outputAdaptors.push_back(
            Owned<OutputAdaptor>(new OutputAdaptor(*this, i, helper.queryOutputMeta(extra.outputs.item(i)))));
}

void CQuirnServerLibraryCallActivity::onCreate(IHVundArg *newColocalParent)
{
    if (isStackShort()) // libraries may call each other in a long chain
        throwTooDeep();
    CQuirnServerActivity::onCreate(newColocalParent);
    libraryGraph.take(ctx->getLibraryGraph(extra, this));
    libraryGraph->onCreate(newColocalParent);

    IQuirnServerChildGraph &library = *libraryGraph->queryLoopGraph();
    unsigned numInputs = unsigned(inputAdaptors.size());
    unusedInputs.clear();
    for (unsigned i = 0; i < numInputs; ++i)
        if (!library.querySetInputResult(i, 0, inputAdaptors[i].get()))
            unusedInputs.append(inputAdaptors[i].get());
    UnownedArrayOf<IFinalQuirnInput> readOutputs;
    for (unsigned i = 0; i < outputAdaptors.size(); ++i) {
        IFinalQuirnInput *output = library.selectOutput(numInputs + extra.outputs.item(i));
        outputAdaptors[i]->bind(ctx, output);
        readOutputs.append(output);
    }
    unusedSinks.clear();
    library.listUnusedSinks(readOutputs, unusedSinks);
}

// ---- A run -------------------------------------------------------------------------------------------------------

void CQuirnServerLibraryCallActivity::OutputAdaptor::start(unsigned parentExtractSize, const byte *parentExtract,
                                                           bool paused)
{
    parent.startOutput(oid, parentExtractSize, parentExtract, paused);
    ++numStarts;
    uint64_t begun = parent.timeActivities ? cycleCount() : 0;
    CExtractMapperInput::start(parentExtractSize, parentExtract, paused);
    if (parent.timeActivities)
        parent.stats.add(StCycleStartCycles, cycleCount() - begun);
}

/// The first output that starts also starts everything that the outputs share. The others get its failure.
void CQuirnServerLibraryCallActivity::startOutput(unsigned oid, unsigned parentExtractSize, const byte *parentExtract,
                                                  bool paused)
{
    LockScope block(crit);
    if (error)
        throw error.getLink();
    if (started)
        return;
    started = true;
    uint64_t begun = timeActivities ? cycleCount() : 0;
    RunScope scope(numUsedOutputs > 1 ? &wholeRun : currentRun);
    try {
        startLibrary(parentExtractSize, parentExtract, paused);
    } catch (...) {
        error.take(takeCaught(errorInternal, "Unknown exception caught in CQuirnServerLibraryCallActivity::start"));
        throw error.getLink();
    }
    if (timeActivities)
        stats.add(StCycleStartCycles, cycleCount() - begun);
}

void CQuirnServerLibraryCallActivity::startLibrary(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    doStart(parentExtractSize, parentExtract, paused);
    libraryExtract.clear();
    helper.buildParentExtract(libraryExtract);
    for (const auto &adaptor : inputAdaptors)
        adaptor->setParentExtract(parentExtractSize, parentExtract);
    for (const auto &adaptor : outputAdaptors)
        adaptor->setParentExtract(libraryExtract.size(), libraryExtract.bytes());
    libraryGraph->queryLoopGraph()->beforeExecute();
    stopUnused();
}

/// Stops everything that nobody reads. Otherwise other readers could wait for it, for example at a splitter before or
/// inside the library.
void CQuirnServerLibraryCallActivity::stopUnused()
{
    for (InputAdaptor *unread : unusedInputs)
        safeStop(unread);
    for (IEngineRowStream *unread : unusedSinks)
        safeStop(unread);
    for (const auto &adaptor : outputAdaptors)
        if (!adaptor->used)
            adaptor->stopLibrary();
}

void CQuirnServerLibraryCallActivity::stopOutput()
{
    LockScope block(crit);
    if (--numActiveOutputs)
        return;
    stopUnused(); // needed even if the library has never started
    stop();
}

/// Each output calls this, and the first call does the work.
void CQuirnServerLibraryCallActivity::reset()
{
    started = false;
    error.clear();
    numActiveOutputs = numUsedOutputs;
    if (state == STATEreset)
        return;
    CQuirnServerActivity::reset();
    libraryGraph->reset();
    for (InputAdaptor *unread : unusedInputs)
        unread->reset();
}

// ---- The factory -------------------------------------------------------------------------------------------------

CQuirnServerLibraryCallActivityFactory::CQuirnServerLibraryCallActivityFactory(const ActivityNode &node)
    : CQuirnServerMultiOutputFactory(node), extra(describeCall(node.tree))
{
    mostInputs = anyNumber;
    setNumOutputs(extra.outputs.length());
}

IQuirnServerActivity *CQuirnServerLibraryCallActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                             IProbeManager *probeManager) const
{
    return new CQuirnServerLibraryCallActivity(ctx, this, probeManager);
}

} // namespace

LibraryCallFactoryExtra describeCall(const IPropertyTree &node)
{
    auto number = [&](const char *path) { return unsigned(node.readInt(path)); };
    LibraryCallFactoryExtra extra;
    for (const IPropertyTree &output : eachMatch(node, "att[@name='_outputUsed']"))
        extra.outputs.append(unsigned(output.readInt("@value")));
    extra.libraryName.set(node.queryText("att[@name='libname']/@value"));
    extra.interfaceHash = number("att[@name='_interfaceHash']/@value");
    extra.embedded = node.readBool("att[@name='embedded']/@value");
    if (extra.embedded) {
        const char *graph = node.queryText("att[@name='graph']/@value");
        extra.embeddedGraphName.set(graph ? graph : extra.libraryName.get());
    }
    return extra;
}

ServerActivityCreator *const createQuirnServerLibraryCallActivityFactory =
    createFactory<CQuirnServerLibraryCallActivityFactory>;
