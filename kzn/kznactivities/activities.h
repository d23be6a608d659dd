#pragma once

#include "kzn/kznplan/dispatch.h"

// Lists every activity that works on agents, in the same form as the server's list in kznserver/activities.h.
// clang-format off
#define AGENT_ACTIVITIES(ACTIVITY) \
    ACTIVITY(createQuirnFetchActivityFactory, VAKfetch) \
    ACTIVITY(createQuirnCSVFetchActivityFactory, VAKcsvfetch) \
    ACTIVITY(createQuirnXMLFetchActivityFactory, VAKxmlfetch, VAKjsonfetch) \
    ACTIVITY(createQuirnDiskReadActivityFactory, VAKdiskread) \
    ACTIVITY(createQuirnCsvReadActivityFactory, VAKcsvread) \
    ACTIVITY(createQuirnXmlReadActivityFactory, VAKxmlread, VAKjsonread) \
    ACTIVITY(createQuirnDiskNormalizeActivityFactory, VAKdisknormalize) \
    ACTIVITY(createQuirnDiskAggregateActivityFactory, VAKdiskaggregate) \
    ACTIVITY(createQuirnDiskCountActivityFactory, VAKdiskcount) \
    ACTIVITY(createQuirnDiskGroupAggregateActivityFactory, VAKdiskgroupaggregate) \
    ACTIVITY(createQuirnIndexReadActivityFactory, VAKindexread) \
    ACTIVITY(createQuirnIndexNormalizeActivityFactory, VAKindexnormalize) \
    ACTIVITY(createQuirnIndexAggregateActivityFactory, VAKindexaggregate) \
    ACTIVITY(createQuirnIndexCountActivityFactory, VAKindexcount) \
    ACTIVITY(createQuirnIndexGroupAggregateActivityFactory, VAKindexgroupaggregate, VAKindexgroupexists, VAKindexgroupcount) \
    ACTIVITY(createQuirnRemoteActivityFactory, VAKremotegraph) \
    ACTIVITY(createQuirnKeyedJoinIndexActivityFactory, VAKkeyedjoin, VAKkeyeddenormalize, VAKkeyeddenormalizegroup)
// clang-format on

#define DECLARE_ACTIVITY(create, ...) extern AgentActivityCreator *const create;
AGENT_ACTIVITIES(DECLARE_ACTIVITY)
#undef DECLARE_ACTIVITY

/// Creates the factory for the half of a keyed join that fetches records. The other half is in the list.
extern AgentActivityCreator *const createQuirnKeyedJoinFetchActivityFactory;
/// Creates the factory that takes the place of every node of a suspended query. It looks for the node's files and
/// serves no packets.
extern AgentActivityCreator *const createQuirnDummyActivityFactory;
