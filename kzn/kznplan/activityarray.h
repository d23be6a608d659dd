#pragma once

#include "platform/core/containers.h"
#include "platform/runtime/kinds.h"

#include <mutex>
#include <unordered_map>
#include <vector>

class ActivityArray;
class CRuntimeStatisticCollection;
class IAgentActivityFactory;
class IPropertyTree;
class IQueryFactory;
class IQuirnContextLogger;
class IQuirnServerActivityFactory;
class IStatisticGatherer;
struct IOutputMetaData;

/// What a loaded query keeps of one activity. It changes while the query is loaded. After that, all runs use it in
/// parallel.
class IActivityFactory : public IInterface
{
public:
    virtual void addChildQuery(unsigned childId, ActivityArray *taken) = 0;
    virtual ActivityArray *queryChildQuery(unsigned idx, unsigned &childId) const = 0; // after the last: null and 0
    virtual unsigned queryId() const = 0;
    virtual void resetNodeProgressInfo() = 0;
    virtual IQueryFactory &queryQueryFactory() const = 0;
    virtual VundActivityKind getKind() const = 0;
    /// Returns the format of the row that the child query around the activity gets. Null: it gets other values, or
    /// there is no such query.
    virtual IOutputMetaData *queryExtractFormat() const { return nullptr; }
    virtual void getActivityMetrics(StringBuffer &reply) const = 0; // appends
    virtual void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const = 0;
    /// Adds the files and libraries that the activity uses.
    virtual void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const = 0;
    virtual void mergeStats(const CRuntimeStatisticCollection &from) const = 0;
    virtual void sumStats(CRuntimeStatisticCollection &) const {}          // adds those of all runs
    virtual IAgentActivityFactory *queryAgentFactory() { return nullptr; } // returns this, if it is one
};

struct ActivityArrayFlags
{
    bool multiInstance = false; // several instances may run in parallel, each with its own context
    bool delayed = false;       // built again for each iteration
    bool library = false;
    bool sequential = false; // sinks run one after another
};

/// The activities of one graph, in the order in which they were loaded. Edges refer to them by their position.
class ActivityArray : public CInterface
{
public:
    explicit ActivityArray(ActivityArrayFlags flags = {}, unsigned wfid = 0) : flags(flags), wfid(wfid) {}

    void append(IActivityFactory *taken); // a repeated id refers to the latest one
    unsigned findActivityIndex(unsigned id) const;
    /// For an activity in a child query, returns the position of the activity that owns that query. Only for use while
    /// loading.
    unsigned recursiveFindActivityIndex(unsigned id);

    IActivityFactory &item(unsigned idx) const { return *activities.item(idx); }
    IQuirnServerActivityFactory &serverItem(unsigned idx) const // an assertion fails if it is not one
    {
        REQUIRE(idx < serverItems.size() && serverItems[idx]);
        return *serverItems[idx];
    }
    unsigned ordinality() const { return activities.ordinality(); }

    /// An input, or a dependency of the target's factory, for which `targetIdx` is its number there.
    struct Edge
    {
        unsigned source, sourceIdx, target, targetIdx;
        bool isDependency;
    };
    /// What each run needs to connect its activities, which would take longer to find out from their factories.
    struct Plan
    {
        std::vector<Edge> edges;     // in the order of their targets
        std::vector<unsigned> sinks; // positions
    };
    const Plan &queryPlan() const // only after loading
    {
        std::call_once(isPlanned, [this] { makePlan(); });
        return plan;
    }

    bool isMultiInstance() const { return flags.multiInstance; }
    bool isDelayed() const { return flags.delayed; }
    bool isLibrary() const { return flags.library; }
    bool isSequential() const { return flags.sequential; }
    unsigned getLibraryGraphId() const { return libraryGraphId; }
    void setLibraryGraphId(unsigned id) { libraryGraphId = id; }
    unsigned queryWorkflowId() const { return wfid; }

    void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const;

private:
    void makePlan() const;

    IArrayOf<IActivityFactory> activities;
    std::vector<IQuirnServerActivityFactory *> serverItems; // the same activities; null for those of agents
    std::unordered_map<unsigned, unsigned> positions;       // by id, including activities found in child queries
    const ActivityArrayFlags flags;
    unsigned libraryGraphId = 0;
    const unsigned wfid;
    mutable std::once_flag isPlanned;
    mutable Plan plan;
};

/// Calls visit(graph) for the graph, and then for all child queries in it.
template <class F> void forEachGraph(const ActivityArray &graph, F visit)
{
    visit(graph);
    unsigned childId;
    for (unsigned i = 0; i < graph.ordinality(); ++i)
        for (unsigned j = 0; const ActivityArray *child = graph.item(i).queryChildQuery(j, childId); ++j)
            forEachGraph(*child, visit);
}
