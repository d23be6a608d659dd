#pragma once

#include "kzn/kznactivities/activity.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/activityfactory.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/statistics.h"

class IActivityGraph;

/// Base of the factories of the agents' activities: one for each node of a query and channel, used by all workers of
/// that channel. A kind adds its files, and createActivity, which returns `startActivity(new ...)`.
class CAgentActivityFactory : public ActivityFactoryOf<IAgentActivityFactory>
{
public:
    /// `name`: the first word of toString, borrowed.
    CAgentActivityFactory(const ActivityNode &node, const StatisticsMapping &stats, const char *name)
        : ActivityFactoryOf(node, stats), name(name)
    {
    }

    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const override;
    void gatherStats(IStatisticGatherer &builder, int channel, bool reset) const override;
    StringBuffer &toString(StringBuffer &out) const override { return out.appendFormat("%s%p", name, this); }
    const char *queryQueryName() const override { return queryFactory.queryQueryName(); }

    using CActivityFactory::getEnableFieldTranslation;
    [[nodiscard]] IHVundArg *getHelper() const { return createHelper(); } // new
    /// In the context, with the helper as their parent.
    void createChildGraphs(IQuirnAgentContext *ctx, IHVundArg *helper, IArrayOf<IActivityGraph> &graphs) const;
    /// Files become known by each request, whatever the helper says.
    bool areFilesDynamic() const;
    const IResolvedFile *queryDataFile() const { return datafile.get(); }
    bool isFileVariable() const { return fileIsVariable; }
    bool isFileOptional() const { return fileIsOptional; }

protected:
    /// Null when an optional file does not exist.
    Owned<const IResolvedFile> findFile(const char *fileName, bool isOpt, const ActivityNode &node) const;
    template <class Activity> static Activity *startActivity(Activity *taken)
    {
        Owned<Activity> activity(taken);
        activity->onCreate();
        return activity.detach();
    }

    // Of kinds that read a file, known since the query was loaded
    bool fileIsVariable = false;         // only each request knows it
    bool fileIsOptional = false;         // a missing file has no rows
    Owned<const IResolvedFile> datafile; // null: none

private:
    const char *const name;
};
