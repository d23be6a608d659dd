#pragma once

#include "kzn/kznserver/activity.h"

#include <atomic>

/// Says how many strands of rows an activity has, and how many rows move between threads at a time.
struct StrandOptions
{
    explicit StrandOptions(const IPropertyTree &graphNode);
    /// Takes the run's options for what `other` leaves open.
    StrandOptions(const StrandOptions &other, IQuirnAgentContext *ctx);
    /// Uses more strands if the consumer can read them.
    void agreeWith(const StrandOptions &consumer);

    unsigned numStrands; // 0 if not decided yet
    unsigned blockSize;  // rows that move between threads at a time; 0 if not decided yet
};

class CQuirnServerStrandedActivity;

/// Processes one strand, and is read by one thread. It changes only its own members.
class StrandProcessor : public CInterfaceOf<IEngineRowStream>
{
public:
    StrandProcessor(CQuirnServerStrandedActivity &parent, IEngineRowStream *inputStream, bool needsAllocator);

    virtual void start() {}
    virtual void reset()
    {
        stopped = false;
        abortRequested.store(false, std::memory_order_relaxed);
    }
    void stop() override;
    void resetEOF() override
    {
        if (inputStream)
            inputStream->resetEOF();
    }

    void requestAbort() { abortRequested.store(true, std::memory_order_relaxed); }
    bool isAborting() const { return abortRequested.load(std::memory_order_relaxed); }
    void gatherStrandStats(CRuntimeStatisticCollection &merged) const
    {
        if (rowAllocator)
            rowAllocator->gatherStats(merged);
    }
    const ActivityTimeAccumulator &queryTimings() const { return activityStats; }
    unsigned getRowsProcessed() const { return processed; }

protected:
    /// Calls the query's code so that its failures name the activity.
    template <class Call> decltype(auto) wrapped(Call &&call) const;

    CQuirnServerStrandedActivity &parent;
    Owned<IEngineRowAllocator> rowAllocator; // if there are several strands, each has its own heap
    IEngineRowStream *const inputStream;     // borrowed; null for sources
    ActivityTimeAccumulator activityStats;
    unsigned processed = 0;
    const bool timeActivities; // taken from the run's options
    bool stopped = false;
    std::atomic<bool> abortRequested{false};
};

/// Base of activities whose rows may go through several strands. A kind creates the processors.
class CQuirnServerStrandedActivity : public CQuirnServerActivity
{
public:
    CQuirnServerStrandedActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager, const StrandOptions &options)
        : CQuirnServerActivity(ctx, factory, probeManager), strandOptions(options, ctx)
    {
    }

    /// A kind defines one of these two: the first if it has an input, the second if it is a source. They return a new
    /// reference.
    [[nodiscard]] virtual StrandProcessor *createStrandProcessor(IEngineRowStream *) { throwInternalError(); }
    [[nodiscard]] virtual StrandProcessor *createStrandSourceProcessor(bool /*inputOrdered*/) { throwInternalError(); }
    const void *nextRow() override; // not supported

    uint64_t queryTotalCycles() const override;
    void onCreate(IHVundArg *colocalParent) override { _onCreate(colocalParent, numStrands()); }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    void stop() override; // call it once for each strand; the last call stops the activity
    void reset() override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;
    void addTimes(ActivityFigures &run) const override;

    void requestAbort();
    unsigned numStrands() const { return strands.ordinality(); }

    // For the strands
    using CQuirnServerActivity::safeStop;
    using CQuirnServerActivity::wrapped;
    [[nodiscard]] IEngineRowAllocator *createStrandAllocator() const; // new reference

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void updateEdgeStats(IStatisticGatherer *statsBuilder) const override;
    unsigned getTotalRowsProcessed() const override;

    StrandOptions strandOptions;
    IArrayOf<StrandProcessor> strands;
    Owned<IStrandBranch> branch;
    Owned<IStrandJunction> splitter;
    Owned<IStrandJunction> sourceJunction;
    std::atomic<unsigned> active{0}; // strands that were started and not stopped yet

private:
    IStrandJunction *connectStrands(bool inputOrdered, IOrderedCallbackCollection *orderedCallbacks);
    IStrandJunction *createSourceStrands(bool inputOrdered, const StrandOptions *consumerOptions,
                                         IOrderedCallbackCollection *orderedCallbacks);
};

template <class Call> decltype(auto) StrandProcessor::wrapped(Call &&call) const
{
    return parent.wrapped(std::forward<Call>(call));
}
