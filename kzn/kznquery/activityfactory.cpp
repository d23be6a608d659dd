#include "kzn/kznplan/activityfactory.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznstate/package.h"

CActivityFactory::CActivityFactory(const ActivityNode &node, const StatisticsMapping &statsMapping)
    : id(node.id), subgraphId(node.subgraphId), kind(node.kind), helperFactory(node.helperFactory),
      statsMapping(statsMapping), mystats(std::make_unique<SharedStatistics>(statsMapping)),
      queryFactory(node.queryFactory), isCodeSigned(node.isCodeSigned()), extractFormat(node.extractFormat)
{
    if (helperFactory) {
        const KeptPlans::Learning learning(plans);
        Owned<IHVundArg> helper(helperFactory());
        meta.set(helper->queryOutputMeta());
    }
    if (const char *hint = node.tree.queryText("hint[@name='layouttranslation']/@value"))
        recordTranslationModeHint = getTranslationMode(hint, true);
}

RecordTranslationMode CActivityFactory::getEnableFieldTranslation() const
{
    return recordTranslationModeHint != RecordTranslationMode::Unspecified
               ? recordTranslationModeHint
               : queryFactory.queryOptions().enableFieldTranslation;
}

bool CActivityFactory::areFilesDynamic() const { return queryFactory.areFilesDynamic(); }

static Owned<const IResolvedFile> lookup(const IQueryFactory &query, const char *name, bool isOpt, bool cacheResult,
                                         bool isCodeSigned)
{
    constexpr bool useCache = true, ignoreForeignPrefix = true;
    return Owned<const IResolvedFile>(query.queryPackage().lookupFileName(
        name, isOpt, useCache, cacheResult, query.queryWorkUnit(), ignoreForeignPrefix, isCodeSigned));
}

Owned<const IResolvedFile> CActivityFactory::findFile(const char *name, bool isOpt) const
{
    return lookup(queryFactory, name, isOpt, true, isCodeSigned);
}

void CActivityFactory::addXrefByName(IPropertyTree &reply, const char *name) const
{
    if (const Owned<const IResolvedFile> file = lookup(queryFactory, name, true, false, isCodeSigned))
        addXrefFileInfo(reply, *file);
}

FileFormatMode CActivityFactory::expectedFileMode() const
{
    switch (kind) {
    case VAKcsvread:
    case VAKcsvfetch:
        return FileFormatMode::csv;
    case VAKxmlread:
    case VAKxmlfetch:
        return FileFormatMode::xml;
    case VAKjsonread:
    case VAKjsonfetch:
        return FileFormatMode::json;
    default:
        return FileFormatMode::flat;
    }
}
