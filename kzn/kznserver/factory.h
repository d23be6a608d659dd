#pragma once

#include "kzn/kznplan/activityfactory.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznplan/statistics.h"

#include <memory>
#include <vector>

/// Base of the factories of the server's activities. It reads the node once. Only the statistics change after loading.
class CQuirnServerActivityFactory : public ActivityFactoryOf<IQuirnServerActivityFactory>
{
public:
    explicit CQuirnServerActivityFactory(const ActivityNode &node, const StatisticsMapping &stats = actStatistics);

    void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const override;

    bool isSink() const override { return false; }
    bool isFunction() const override { return false; }
    void setInput(unsigned idx, unsigned source, unsigned sourceidx) override;
    unsigned getInput(unsigned idx, unsigned &sourceidx) const final
    {
        sourceidx = idx < inputs.size() ? inputs[idx].sourceIdx : 0;
        return idx < inputs.size() ? inputs[idx].source : NotFound;
    }
    unsigned numInputs() const final { return unsigned(inputs.size()); }
    unsigned querySubgraphId() const final { return subgraphId; }
    void addDependency(unsigned source, VundActivityKind sourceKind, unsigned sourceIdx, int controlId,
                       const char *edgeId) override;
    const std::vector<Dependency> &queryDependencies() const final { return dependencies; }
    IOutputMetaData *queryOutputMeta() const final { return meta; }
    const BorrowedOutputMetaData &queryCachedMeta() const { return meta; }
    void setOutputMeta(IOutputMetaData *linked) override { meta.set(linked); }
    bool makesGroups() const override { return kind == VAKgroup; }
    IHVundArg &getHelper() const final { return *createHelper(); }
    void checkFixedFlags(IHVundArg &started) const final
    {
        for (const FixedFlags &each : fixedFlags)
            if ((each.ask(started) & each.relevant) != each.flags)
                throwChangedFlags(each, each.ask(started));
    }
    IQuirnServerActivity *createFunction(IHVundArg &takenHelper, IProbeManager *probeManager) const override;
    /// Adds what an instance has measured and counted when it ends: see SharedStatistics.
    template <class F> void addRun(const ActivityFigures &run, F change) const { mystats->addRun(run, change); }
    void noteRuns(unsigned, unsigned, unsigned) const override {} // addRun has counted the runs of the only output
    void onCreateChildQueries(IQuirnAgentContext *ctx, IHVundArg *colocalArg, IArrayOf<IActivityGraph> &childGraphs,
                              IQuirnServerActivity *parentActivity, IProbeManager *probeManager,
                              unsigned numParallel) const final;
    void noteDependent(unsigned) override { dependentCount++; }
    IActivityGraph *createChildGraph(IQuirnAgentContext *ctx, IHVundArg *colocalArg, unsigned childId,
                                     IQuirnServerActivity *parentActivity, IProbeManager *probeManager) const override;
    bool isGraphInvariant() const override { return false; }
    unsigned countOutputs() const override { return 1; }
    const StatisticsMapping &queryStatsMapping() const final { return statsMapping; }
    bool isInputOrdered(bool consumerOrdered, unsigned idx) const final
    {
        return optStableInput || (consumerOrdered && !optUnstableInput && !optUnordered);
    }
    unsigned getHeapFlags() const final { return heapFlags; }
    bool isActivityCodeSigned() const override { return isCodeSigned; }
    RecordTranslationMode getEnableFieldTranslation() const override
    {
        return CActivityFactory::getEnableFieldTranslation();
    }
    SinkMode getSinkMode() const final { return sinkMode; }
    bool executeDependenciesSequentially() const final { return forceExecuteDependenciesSequentially; }
    bool startInputsSequentially() const override { return forceStartInputsSequentially; }
    QuirnSourceCharacteristics getActivityCharacteristics() const override { return defaultActivityCharacteristics; }
    StringBuffer &describe(StringBuffer &out) const override;

protected:
    /// Asks a helper for its flags when the query is loaded. Use it for flags that decide how the activity works, and
    /// so are needed before a run starts. No request can change the relevant flags: each run checks that its helper
    /// returns the same ones.
    ///
    ///     isParallel = askFixedFlags<&IHVundLoopArg::getFlags>(LFparallel);
    template <auto question> unsigned askFixedFlags(unsigned relevant = ~0u)
    {
        using Helper = typename HelperOf<decltype(question)>::type;
        Owned<IHVundArg> helper(&getHelper());
        const unsigned flags = (helperAs<Helper>(*helper, id, kind).*question)() & relevant;
        fixedFlags.push_back(
            {[](IHVundArg &asked) { return unsigned((static_cast<Helper &>(asked).*question)()); }, relevant, flags});
        return flags;
    }
    virtual void gatherEdgeStats(IStatisticGatherer &builder) const;

    bool isRoot; // false: only other activities run it
    static constexpr unsigned anyNumber = 0x10000;
    unsigned mostInputs = 1; // constructors set it to 2 or anyNumber
    unsigned dependentCount = 0;
    bool optStableInput = true; // the order of the input is always kept; kinds that run in strands clear this
    bool optUnstableInput = false;
    bool optUnordered;
    SinkMode sinkMode;
    bool forceExecuteDependenciesSequentially;
    bool forceStartInputsSequentially;
    QuirnSourceCharacteristics defaultActivityCharacteristics;
    unsigned heapFlags;

private:
    template <class Question> struct HelperOf;
    template <class Answer, class Helper> struct HelperOf<Answer (Helper::*)()>
    {
        using type = Helper;
    };
    struct FixedFlags
    {
        unsigned (*ask)(IHVundArg &helper);
        unsigned relevant, flags;
    };
    struct Input
    {
        unsigned source, sourceIdx;
    };
    [[noreturn]] void throwChangedFlags(const FixedFlags &fixed, unsigned found) const;

    std::vector<Input> inputs;
    std::vector<Dependency> dependencies;
    std::vector<FixedFlags> fixedFlags;
};

/// The complete factory of a kind whose activity needs only its factory:
///
///     ServerActivityCreator *const createQuirnServerTraceActivityFactory =
///         createFactory<SimpleServerFactory<CQuirnServerTraceActivity>>;
template <class Activity, class Base = CQuirnServerActivityFactory> class SimpleServerFactory : public Base
{
public:
    using Base::Base;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager);
    }
};

/// Base of factories whose activities can have any number of inputs.
class CQuirnServerMultiInputFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerMultiInputFactory(const ActivityNode &node, const StatisticsMapping &stats = actStatistics)
        : CQuirnServerActivityFactory(node, stats)
    {
        mostInputs = anyNumber;
    }
};

/// The complete factory of a kind whose activity also needs to know how many inputs it has.
template <class Activity> class SimpleMultiInputFactory : public CQuirnServerMultiInputFactory
{
public:
    using CQuirnServerMultiInputFactory::CQuirnServerMultiInputFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager, numInputs());
    }
};

/// Base of factories whose activities have one input and several outputs. Each output has statistics of its own.
class CQuirnServerMultiOutputFactory : public CQuirnServerActivityFactory
{
public:
    using CQuirnServerActivityFactory::CQuirnServerActivityFactory;
    void noteRuns(unsigned idx, unsigned starts, unsigned rows) const override;
    void resetNodeProgressInfo() override;
    unsigned countOutputs() const override { return numOutputs; }

protected:
    void setNumOutputs(unsigned num); // call it in the constructor
    void gatherEdgeStats(IStatisticGatherer &) const override {}

    unsigned numOutputs = 0;
    std::vector<std::unique_ptr<CRuntimeStatisticCollection>> edgestatsArray; // at least one
};

/// Factory of a sink. The graph runs the sink, unless all of its users are dependent activities, which run it
/// themselves.
class CQuirnServerInternalSinkFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerInternalSinkFactory(const ActivityNode &node, bool isInternal = false,
                                             const StatisticsMapping &stats = actStatistics)
        : CQuirnServerActivityFactory(node, stats), isInternal(isInternal), usageCount(node.usageCount())
    {
    }
    bool isSink() const override
    {
        bool isRunByUsers = isInternal && dependentCount && dependentCount == usageCount;
        return !isRunByUsers && isRoot;
    }
    unsigned countOutputs() const override { return 0; }

protected:
    void gatherEdgeStats(IStatisticGatherer &) const override {}

    const bool isInternal;
    const unsigned usageCount;
};

/// The complete factory of such a sink, if its activity needs only the number of its users.
template <class Activity> class SimpleSinkFactory : public CQuirnServerInternalSinkFactory
{
public:
    using CQuirnServerInternalSinkFactory::CQuirnServerInternalSinkFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager, usageCount);
    }
};
