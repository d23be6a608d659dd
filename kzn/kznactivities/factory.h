#pragma once

#include "kzn/kznactivities/activity.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/activityfactory.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/statistics.h"
#include "platform/observe/timing.h"

class IActivityGraph;

/// Base of the factories of the agents' activities. There is one for each node of a query and channel, and all workers
/// of this channel use it. A derived class adds its files, and createActivity, which returns `startActivity(new ...)`.
class CAgentActivityFactory : public ActivityFactoryOf<IAgentActivityFactory>
{
public:
    /// `name` is the first word of toString, and names the time that the activities take. It is borrowed.
    CAgentActivityFactory(const ActivityNode &node, const StatisticsMapping &stats, const char *name)
        : ActivityFactoryOf(node, stats), times(observe::activeTimerSection(name)), name(name)
    {
    }

    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const override;
    void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const override;
    StringBuffer &toString(StringBuffer &out) const override { return out.appendFormat("%s%p", name, this); }
    const char *queryQueryName() const override { return queryFactory.queryQueryName(); }

    using CActivityFactory::getEnableFieldTranslation;
    [[nodiscard]] IHVundArg *getHelper() const { return createHelper(); } // new reference
    /// Creates the child graphs in this context, with the helper as their parent.
    void createChildGraphs(IQuirnAgentContext *ctx, IHVundArg *helper, IArrayOf<IActivityGraph> &graphs) const;
    const IResolvedFile *queryDataFile() const { return datafile.get(); }
    bool isFileVariable() const { return fileIsVariable; }
    bool isFileOptional() const { return fileIsOptional; }

    observe::SectionTimes &times;

protected:
    template <class Activity> static Activity *startActivity(Activity *taken)
    {
        Owned<Activity> activity(taken);
        activity->onCreate();
        return activity.detach();
    }

    // For kinds that read a file; set when the query is loaded
    bool fileIsVariable = false;         // whether only each request knows the file
    bool fileIsOptional = false;         // if set, a missing file has no rows
    Owned<const IResolvedFile> datafile; // null if there is none

private:
    const char *const name;
};
