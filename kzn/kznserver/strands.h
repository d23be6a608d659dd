#pragma once

#include "kzn/kznserver/activity.h"

#include <atomic>

/// How many rows go through an activity side by side.
struct StrandOptions
{
    explicit StrandOptions(const IPropertyTree &graphNode);
    StrandOptions(const StrandOptions &other, IQuirnAgentContext *ctx); // with the run's options where it says nothing
    /// Takes more strands when the consumer can read them.
    void agreeWith(const StrandOptions &consumer);

    unsigned numStrands; // 0 = not decided
    unsigned blockSize;  // rows that move between threads at a time; 0 = not decided
};

class CQuirnServerStrandedActivity;

/// One strand, read by one thread. It touches nothing but its own members.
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
    void gatherStrandStats(CRuntimeStatisticCollection &merged) const;
    const ActivityTimeAccumulator &queryTimings() const { return activityStats; }
    unsigned getRowsProcessed() const { return processed; }

protected:
    /// Names the activity in the message.
    [[noreturn]] void throwWrapped(IException *taken) const;

    CQuirnServerStrandedActivity &parent;
    Owned<IEngineRowAllocator> rowAllocator; // several strands have a heap each
    IEngineRowStream *const inputStream;     // borrowed; null for sources
    ActivityTimeAccumulator activityStats;
    mutable CRuntimeStatisticCollection stats;
    unsigned processed = 0;
    const bool timeActivities; // by the run's options
    bool stopped = false;
    std::atomic<bool> abortRequested{false};
};

/// Base of activities whose rows may go through several strands. A kind makes the processors; its doStart calls the
/// base's and then onStartStrands.
class CQuirnServerStrandedActivity : public CQuirnServerActivity
{
public:
    CQuirnServerStrandedActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                 IProbeManager *probeManager, const StrandOptions &options)
        : CQuirnServerActivity(ctx, factory, probeManager), strandOptions(options, ctx)
    {
    }

    [[nodiscard]] virtual StrandProcessor *createStrandProcessor(IEngineRowStream *instream) = 0; // new; with an input
    [[nodiscard]] virtual StrandProcessor *createStrandSourceProcessor(bool inputOrdered) = 0;    // new; without one
    const void *nextRow() override;                                                               // not supported

    uint64_t queryTotalCycles() const override;
    void onCreate(IHVundArg *colocalParent) override { _onCreate(colocalParent, numStrands()); }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *ctx, unsigned idx, UnownedArrayOf<IEngineRowStream> &streams,
                                      const StrandOptions *consumerOptions, bool consumerOrdered,
                                      IOrderedCallbackCollection *orderedCallbacks) override;
    void stop() override; // once for each strand; the last one stops the activity
    void reset() override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;
    void addTimes(ActivityFigures &run) const override;

    void requestAbort();
    unsigned numStrands() const { return strands.ordinality(); }

    // For its strands
    using CQuirnServerActivity::makeWrappedException;
    using CQuirnServerActivity::safeStop;
    [[nodiscard]] IEngineRowAllocator *createStrandAllocator() const; // new

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void updateEdgeStats(IStatisticGatherer *statsBuilder) const override;
    unsigned getTotalRowsProcessed() const override;
    void onStartStrands();

    StrandOptions strandOptions;
    IArrayOf<StrandProcessor> strands;
    Owned<IStrandBranch> branch;
    Owned<IStrandJunction> splitter;
    Owned<IStrandJunction> sourceJunction;
    std::atomic<unsigned> active{0}; // strands started and not stopped

private:
    IStrandJunction *connectStrands(bool inputOrdered, IOrderedCallbackCollection *orderedCallbacks);
    IStrandJunction *createSourceStrands(bool inputOrdered, const StrandOptions *consumerOptions,
                                         IOrderedCallbackCollection *orderedCallbacks);
};
