#pragma once

#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/activitynode.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/fileformat.h"
#include "platform/runtime/keptplans.h"
#include "platform/runtime/translationmode.h"

#include <memory>

class IResolvedFile;

/// The common part of the factories of server and agent activities. Each factory is made once for a loaded query, and
/// serves all of its runs in parallel.
class CActivityFactory : public CInterface
{
public:
    const unsigned id;
    const unsigned subgraphId;
    const VundActivityKind kind;

    const KeptPlans &queryPlans() const { return plans; }

protected:
    // Each run reads these, so they are next to each other.
    const HelperFactory helperFactory; // null for placeholders
    CachedOutputMetaData meta;
    const StatisticsMapping &statsMapping;
    const std::unique_ptr<SharedStatistics> mystats; // over all runs; apart, because it is larger than all the rest

    /// Reads the node once, and asks a temporary helper for the format of the output.
    CActivityFactory(const ActivityNode &node, const StatisticsMapping &statsMapping);

    /// Returns the mode of the node, or else that of the query.
    RecordTranslationMode getEnableFieldTranslation() const;
    FileFormatMode expectedFileMode() const; // for the files that this kind of activity reads
    bool areFilesDynamic() const;            // whether only the runs know the files, regardless of the helper
    /// Finds a file that the factory keeps. Returns null if the file is optional and does not exist.
    Owned<const IResolvedFile> findFile(const char *name, bool isOpt) const;
    /// Adds a file that the factory does not keep to the list of used files, if it exists now.
    void addXrefByName(IPropertyTree &reply, const char *name) const;
    [[nodiscard]] IHVundArg *createHelper() const // new
    {
        const KeptPlans::Use use(plans);
        return helperFactory();
    }

    IQueryFactory &queryFactory;
    const bool isCodeSigned;
    KeptPlans plans; // of its helpers; they must not outlive the plans
    RecordTranslationMode recordTranslationModeHint = RecordTranslationMode::Unspecified;
    IArrayOf<ActivityArray> childQueries;
    UnsignedArray childQueryIndexes;             // ids of the child queries
    const Linked<IOutputMetaData> extractFormat; // as given by the node
};

/// Implements the interface I, which extends IActivityFactory, with CActivityFactory. The derived class has to define
/// gatherStats. The interface comes first, because runs call it and then read the members that follow.
template <class I> class ActivityFactoryOf : public I, public CActivityFactory
{
public:
    COUNT_THROUGH(CInterface)

    using Interface = I;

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
    void resetNodeProgressInfo() override { mystats->reset(); }
    IQueryFactory &queryQueryFactory() const override { return queryFactory; }
    VundActivityKind getKind() const override { return kind; }
    IOutputMetaData *queryExtractFormat() const override { return extractFormat.get(); }
    void getActivityMetrics(StringBuffer &reply) const override
    {
        CRuntimeStatisticCollection output(edgeStatistics);
        mystats->sumOutput(output);
        output.getText(mystats->getText(reply));
    }
    void getXrefInfo(IPropertyTree &, const IQuirnContextLogger &) const override {}
    void mergeStats(const CRuntimeStatisticCollection &from) const override { mystats->merge(from); }
    void sumStats(CRuntimeStatisticCollection &into) const override { mystats->sum(into); }

protected:
    using CActivityFactory::CActivityFactory;
};

/// Creates a factory that only needs the node. The lists of activities name such a function for each activity:
///
///     AgentActivityCreator *const createQuirnFetchActivityFactory = createFactory<CQuirnFetchActivityFactory>;
template <class Factory> typename Factory::Interface *createFactory(const ActivityNode &node)
{
    return new Factory(node);
}
