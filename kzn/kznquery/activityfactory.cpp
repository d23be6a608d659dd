#include "kzn/kznplan/activityfactory.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"

CActivityFactory::CActivityFactory(const ActivityNode &node, const StatisticsMapping &statsMapping)
    : id(node.id), subgraphId(node.subgraphId), kind(node.kind), queryFactory(node.queryFactory),
      helperFactory(node.helperFactory), extractFormat(node.extractFormat), mystats(statsMapping)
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
