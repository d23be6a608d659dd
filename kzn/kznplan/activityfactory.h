#pragma once

#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/activitynode.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/fileformat.h"
#include "platform/runtime/keptplans.h"
#include "platform/runtime/translationmode.h"

/// What the factories of server and agent activities share. Each is made once for a loaded query and serves all of its
/// runs at once.
class CActivityFactory : public CInterface
{
public:
    const unsigned id;
    const unsigned subgraphId;
    const VundActivityKind kind;

protected:
    /// Reads the node once, and asks a throw-away helper for the format of the output.
    CActivityFactory(const ActivityNode &node, const StatisticsMapping &statsMapping);

    /// The node's own mode, else the query's.
    RecordTranslationMode getEnableFieldTranslation() const;
    FileFormatMode expectedFileMode() const;      // of the files that this kind reads
    [[nodiscard]] IHVundArg *createHelper() const // new
    {
        const KeptPlans::Use use(plans);
        return helperFactory();
    }

    IQueryFactory &queryFactory;
    const HelperFactory helperFactory; // null for placeholders
    KeptPlans plans;                   // of its helpers, which it outlives
    RecordTranslationMode recordTranslationModeHint = RecordTranslationMode::Unspecified;
    IArrayOf<ActivityArray> childQueries;
    UnsignedArray childQueryIndexes; // their ids
    CachedOutputMetaData meta;
    const Linked<IOutputMetaData> extractFormat; // as in the node
    mutable SharedStatistics mystats;            // over all runs
};

/// CActivityFactory behind the interface I, which extends IActivityFactory. gatherStats is left to the class.
template <class I> class ActivityFactoryOf : public CActivityFactory, public I
{
public:
    COUNT_THROUGH(CInterface)

    void addChildQuery(unsigned childId, ActivityArray *taken) override
    {
        childQueries.append(taken);
        childQueryIndexes.append(childId);
    }
    ActivityArray *queryChildQuery(unsigned idx, unsigned &childId) const override
    {
        bool found = idx < childQueries.length();
        childId = found ? childQueryIndexes.item(idx) : 0;
        return found ? childQueries.item(idx) : nullptr;
    }
    bool hasChildQueries() const { return childQueries.length() != 0; }
    unsigned queryId() const override { return id; }
    void resetNodeProgressInfo() override { mystats.reset(); }
    IQueryFactory &queryQueryFactory() const override { return queryFactory; }
    VundActivityKind getKind() const override { return kind; }
    IOutputMetaData *queryExtractFormat() const override { return extractFormat.get(); }
    void getActivityMetrics(StringBuffer &reply) const override
    {
        CRuntimeStatisticCollection output(edgeStatistics);
        mystats.sumOutput(output, false);
        output.getText(mystats.getText(reply));
    }
    void getXrefInfo(IPropertyTree &, const IQuirnContextLogger &) const override {}
    void mergeStats(const CRuntimeStatisticCollection &from) const override { mystats.merge(from); }

protected:
    using CActivityFactory::CActivityFactory;
};
