#pragma once

#include "platform/core/containers.h"
#include "platform/runtime/kinds.h"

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

/// What a loaded query keeps of one activity. Changed while the query is loaded, then used by all runs at once.
class IActivityFactory : public IInterface
{
public:
    virtual void addChildQuery(unsigned childId, ActivityArray *taken) = 0;
    virtual ActivityArray *queryChildQuery(unsigned idx, unsigned &childId) const = 0; // past the last: null and 0
    virtual unsigned queryId() const = 0;
    virtual void resetNodeProgressInfo() = 0;
    virtual IQueryFactory &queryQueryFactory() const = 0;
    virtual VundActivityKind getKind() const = 0;
    /// Of the row that the child query around the activity gets. Null: it gets other values, or there is none.
    virtual IOutputMetaData *queryExtractFormat() const { return nullptr; }
    virtual void getActivityMetrics(StringBuffer &reply) const = 0; // appends
    virtual void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const = 0;
    /// Adds the files and libraries that the activity uses.
    virtual void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const = 0;
    virtual void mergeStats(const CRuntimeStatisticCollection &from) const = 0;
    virtual IAgentActivityFactory *queryAgentFactory() { return nullptr; } // this, when it is one
};

struct ActivityArrayFlags
{
    bool multiInstance = false; // several instances may run at once, each with a context of its own
    bool delayed = false;       // built anew for each iteration
    bool library = false;
    bool sequential = false; // sinks run one after another
};

/// The activities of one graph in the order in which they were loaded. Edges name them by their position.
class ActivityArray : public CInterface
{
public:
    explicit ActivityArray(ActivityArrayFlags flags = {}, unsigned wfid = 0) : flags(flags), wfid(wfid) {}

    void append(IActivityFactory *taken); // a repeated id stands for the latest
    unsigned findActivityIndex(unsigned id) const;
    /// Of an activity in a child query: the position of the one that owns that query. Only while loading.
    unsigned recursiveFindActivityIndex(unsigned id);

    IActivityFactory &item(unsigned idx) const { return *activities.item(idx); }
    IQuirnServerActivityFactory &serverItem(unsigned idx) const // an assertion when it is none
    {
        REQUIRE(idx < serverItems.size() && serverItems[idx]);
        return *serverItems[idx];
    }
    unsigned ordinality() const { return activities.ordinality(); }

    bool isMultiInstance() const { return flags.multiInstance; }
    bool isDelayed() const { return flags.delayed; }
    bool isLibrary() const { return flags.library; }
    bool isSequential() const { return flags.sequential; }
    unsigned getLibraryGraphId() const { return libraryGraphId; }
    void setLibraryGraphId(unsigned id) { libraryGraphId = id; }
    unsigned queryWorkflowId() const { return wfid; }

    void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const;

private:
    IArrayOf<IActivityFactory> activities;
    std::vector<IQuirnServerActivityFactory *> serverItems; // the same; null for those of agents
    std::unordered_map<unsigned, unsigned> positions;       // by id, those found in child queries included
    const ActivityArrayFlags flags;
    unsigned libraryGraphId = 0;
    const unsigned wfid;
};
