/*
 * Keeps one table of server activities as a macro that takes the name of another macro and calls
 * it once for each row, with the creator's name first and its kinds after it. Whoever expands the
 * table decides what a row turns into, so declarations and any other use of the rows follow the
 * same list. Here it is expanded once, into a declaration of each creator, and the files of the
 * families define those pointers. A new activity therefore needs both a row and a definition of
 * the same name. The dummy creator stands apart, because it belongs to no kind.
 */
#pragma once

#include "kzn/kznplan/dispatch.h"

// Lists every activity of the server: the function that creates its factory, and the kinds that this factory serves.
// The function is in the file of its family, next to the activity. Kinds that are not listed exist by name only.
// clang-format off
#define SERVER_ACTIVITIES(ACTIVITY) \
    /* the graph's own */ \
    ACTIVITY(createQuirnServerSplitActivityFactory, VAKsplit) \
    ACTIVITY(createQuirnServerThroughSpillActivityFactory, VAKspill, VAKmemoryspillsplit) \
    ACTIVITY(createQuirnServerConcatActivityFactory, VAKfunnel) \
    ACTIVITY(createQuirnServerNullActivityFactory, VAKnull) \
    ACTIVITY(createQuirnServerNWayInputActivityFactory, VAKnwayinput) \
    ACTIVITY(createQuirnServerLoopActivityFactory, VAKloopcount, VAKlooprow, VAKloopdataset) \
    ACTIVITY(createQuirnServerGraphLoopActivityFactory, VAKgraphloop, VAKparallelgraphloop) \
    ACTIVITY(createQuirnServerGraphLoopResultReadActivityFactory, VAKgraphloopresultread) \
    ACTIVITY(createQuirnServerGraphLoopResultWriteActivityFactory, VAKgraphloopresultwrite) \
    ACTIVITY(createQuirnServerNWayGraphLoopResultReadActivityFactory, VAKnwaygraphloopresultread) \
    ACTIVITY(createQuirnServerLocalResultReadActivityFactory, VAKlocalresultread) \
    ACTIVITY(createQuirnServerLocalResultStreamReadActivityFactory, VAKlocalstreamread) \
    ACTIVITY(createQuirnServerLocalResultWriteActivityFactory, VAKlocalresultwrite) \
    ACTIVITY(createQuirnServerDictionaryResultWriteActivityFactory, VAKdictionaryresultwrite) \
    ACTIVITY(createQuirnServerLibraryCallActivityFactory, VAKlibrarycall) \
    /* order and sets */ \
    ACTIVITY(createQuirnServerSortActivityFactory, VAKsort) \
    ACTIVITY(createQuirnServerSortedActivityFactory, VAKsorted) \
    ACTIVITY(createQuirnServerQuantileActivityFactory, VAKquantile) \
    ACTIVITY(createQuirnServerTopNActivityFactory, VAKtopn) \
    ACTIVITY(createQuirnServerMergeActivityFactory, VAKmerge) \
    ACTIVITY(createQuirnServerNWayMergeActivityFactory, VAKnwaymerge) \
    ACTIVITY(createQuirnServerNWaySelectActivityFactory, VAKnwayselect) \
    ACTIVITY(createQuirnServerNWayMergeJoinActivityFactory, VAKnwayjoin, VAKnwaymergejoin) \
    ACTIVITY(createQuirnServerCombineActivityFactory, VAKcombine) \
    ACTIVITY(createQuirnServerCombineGroupActivityFactory, VAKcombinegroup) \
    ACTIVITY(createQuirnServerRegroupActivityFactory, VAKregroup) \
    ACTIVITY(createQuirnServerNonEmptyActivityFactory, VAKnonempty) \
    ACTIVITY(createQuirnServerGroupActivityFactory, VAKgroup) \
    ACTIVITY(createQuirnServerDegroupActivityFactory, VAKdegroup) \
    ACTIVITY(createQuirnServerDedupActivityFactory, VAKdedup) \
    ACTIVITY(createQuirnServerHashDedupActivityFactory, VAKhashdedup) \
    ACTIVITY(createQuirnServerRollupActivityFactory, VAKrollup) \
    ACTIVITY(createQuirnServerRollupGroupActivityFactory, VAKrollupgroup) \
    /* aggregates */ \
    ACTIVITY(createQuirnServerAggregateActivityFactory, VAKaggregate, VAKexistsaggregate, VAKcountaggregate) \
    ACTIVITY(createQuirnServerHashAggregateActivityFactory, VAKhashaggregate) \
    ACTIVITY(createQuirnServerDistributionActivityFactory, VAKdistribution) \
    ACTIVITY(createQuirnServerNewChildAggregateActivityFactory, VAKchildaggregate) \
    ACTIVITY(createQuirnServerNewChildGroupAggregateActivityFactory, VAKchildgroupaggregate) \
    /* joins */ \
    ACTIVITY(createQuirnServerJoinActivityFactory, VAKjoin, VAKjoinlight, VAKdenormalize, VAKdenormalizegroup) \
    ACTIVITY(createQuirnServerLookupJoinActivityFactory, VAKlookupjoin, VAKsmartjoin, VAKlookupdenormalize, VAKsmartdenormalize, VAKlookupdenormalizegroup, VAKsmartdenormalizegroup) \
    ACTIVITY(createQuirnServerAllJoinActivityFactory, VAKalljoin, VAKalldenormalize, VAKalldenormalizegroup) \
    ACTIVITY(createQuirnServerSelfJoinActivityFactory, VAKselfjoin, VAKselfjoinlight) \
    ACTIVITY(createQuirnServerKeyedJoinActivityFactory, VAKkeyedjoin, VAKkeyeddenormalize, VAKkeyeddenormalizegroup) \
    /* projects, filters and selections */ \
    ACTIVITY(createQuirnServerProjectActivityFactory, VAKproject, VAKcountproject) \
    ACTIVITY(createQuirnServerPrefetchProjectActivityFactory, VAKprefetchproject) \
    ACTIVITY(createQuirnServerFilterProjectActivityFactory, VAKfilterproject) \
    ACTIVITY(createQuirnServerFilterActivityFactory, VAKfilter) \
    ACTIVITY(createQuirnServerFilterGroupActivityFactory, VAKfiltergroup) \
    ACTIVITY(createQuirnServerFirstNActivityFactory, VAKfirstn) \
    ACTIVITY(createQuirnServerSelectNActivityFactory, VAKselectn) \
    ACTIVITY(createQuirnServerSampleActivityFactory, VAKsample) \
    ACTIVITY(createQuirnServerEnthActivityFactory, VAKenth) \
    ACTIVITY(createQuirnServerChooseSetsActivityFactory, VAKchoosesets) \
    ACTIVITY(createQuirnServerChooseSetsEnthActivityFactory, VAKchoosesetsenth) \
    ACTIVITY(createQuirnServerChooseSetsLastActivityFactory, VAKchoosesetslast) \
    ACTIVITY(createQuirnServerIterateActivityFactory, VAKiterate) \
    ACTIVITY(createQuirnServerProcessActivityFactory, VAKprocess) \
    ACTIVITY(createQuirnServerLimitActivityFactory, VAKlimit) \
    ACTIVITY(createQuirnServerSkipLimitActivityFactory, VAKskiplimit, VAKcreaterowlimit) \
    ACTIVITY(createQuirnServerCatchActivityFactory, VAKcatch, VAKskipcatch, VAKcreaterowcatch) \
    ACTIVITY(createQuirnServerTraceActivityFactory, VAKtrace) \
    ACTIVITY(createQuirnServerPullActivityFactory, VAKpull) \
    /* child datasets */ \
    ACTIVITY(createQuirnServerNormalizeActivityFactory, VAKnormalize) \
    ACTIVITY(createQuirnServerNormalizeChildActivityFactory, VAKnormalizechild) \
    ACTIVITY(createQuirnServerNormalizeLinkedChildActivityFactory, VAKnormalizelinkedchild) \
    ACTIVITY(createQuirnServerNewChildNormalizeActivityFactory, VAKchildnormalize) \
    ACTIVITY(createQuirnServerNewChildThroughNormalizeActivityFactory, VAKchildthroughnormalize) \
    ACTIVITY(createQuirnServerChildIteratorActivityFactory, VAKchilditerator) \
    ACTIVITY(createQuirnServerLinkedRawIteratorActivityFactory, VAKlinkedrawiterator) \
    ACTIVITY(createQuirnServerStreamedIteratorActivityFactory, VAKstreamediterator) \
    /* conditions and actions */ \
    ACTIVITY(createQuirnServerIfActivityFactory, VAKif, VAKchildif) \
    ACTIVITY(createQuirnServerIfActionActivityFactory, VAKifaction) \
    ACTIVITY(createQuirnServerCaseActivityFactory, VAKcase, VAKchildcase) \
    ACTIVITY(createQuirnServerWhenActivityFactory, VAKwhen_dataset) \
    ACTIVITY(createQuirnServerWhenActionActivityFactory, VAKwhen_action) \
    ACTIVITY(createQuirnServerSequentialActionActivityFactory, VAKsequential) \
    ACTIVITY(createQuirnServerParallelActionActivityFactory, VAKparallel) \
    ACTIVITY(createQuirnServerActionActivityFactory, VAKsimpleaction) \
    ACTIVITY(createQuirnServerApplyActivityFactory, VAKapply) \
    ACTIVITY(createQuirnServerSideEffectActivityFactory, VAKsideeffect) \
    /* sources and results */ \
    ACTIVITY(createQuirnServerInlineTableActivityFactory, VAKinlinetable) \
    ACTIVITY(createQuirnServerParseActivityFactory, VAKparse) \
    ACTIVITY(createQuirnServerXmlParseActivityFactory, VAKxmlparse) \
    ACTIVITY(createQuirnServerWorkUnitReadActivityFactory, VAKworkunitread) \
    ACTIVITY(createQuirnServerWorkUnitWriteActivityFactory, VAKworkunitwrite) \
    ACTIVITY(createQuirnServerWorkUnitWriteDictActivityFactory, VAKdictionaryworkunitwrite) \
    ACTIVITY(createQuirnServerDatasetResultActivityFactory, VAKdatasetresult, VAKrowresult) \
    ACTIVITY(createQuirnServerSpillReadActivityFactory, VAKmemoryspillread, VAKspillread) \
    ACTIVITY(createQuirnServerDiskWriteActivityFactory, VAKdiskwrite, VAKcsvwrite, VAKxmlwrite, VAKmemoryspillwrite, VAKjsonwrite, VAKspillwrite) \
    ACTIVITY(createQuirnServerIndexWriteActivityFactory, VAKindexwrite) \
    /* files, indexes and graphs on agents */ \
    ACTIVITY(createQuirnServerDiskReadActivityFactory, VAKdiskread, VAKcsvread, VAKxmlread, VAKjsonread, VAKdisknormalize, VAKdiskaggregate, VAKdiskcount, VAKdiskgroupaggregate) \
    ACTIVITY(createQuirnServerFetchActivityFactory, VAKfetch, VAKcsvfetch, VAKxmlfetch, VAKjsonfetch) \
    ACTIVITY(createQuirnServerIndexReadActivityFactory, VAKindexread) \
    ACTIVITY(createQuirnServerIndexNormalizeActivityFactory, VAKindexnormalize) \
    ACTIVITY(createQuirnServerIndexAggregateActivityFactory, VAKindexaggregate) \
    ACTIVITY(createQuirnServerIndexCountActivityFactory, VAKindexcount) \
    ACTIVITY(createQuirnServerIndexGroupAggregateActivityFactory, VAKindexgroupaggregate, VAKindexgroupexists, VAKindexgroupcount) \
    ACTIVITY(createQuirnServerRemoteActivityFactory, VAKremotegraph) \
    ACTIVITY(createQuirnServerRemoteResultActivityFactory, VAKremoteresult) \
    /* calls to others */ \
    ACTIVITY(createQuirnServerPipeReadActivityFactory, VAKpiperead) \
    ACTIVITY(createQuirnServerPipeWriteActivityFactory, VAKpipewrite) \
    ACTIVITY(createQuirnServerPipeThroughActivityFactory, VAKpipethrough) \
    ACTIVITY(createQuirnServerSoapRowCallActivityFactory, VAKsoap_rowdataset, VAKhttp_rowdataset) \
    ACTIVITY(createQuirnServerSoapRowActionActivityFactory, VAKsoap_rowaction) \
    ACTIVITY(createQuirnServerSoapDatasetCallActivityFactory, VAKsoap_datasetdataset) \
    ACTIVITY(createQuirnServerSoapDatasetActionActivityFactory, VAKsoap_datasetaction) \
    ACTIVITY(createQuirnServerExternalActivityFactory, VAKexternalsource, VAKexternalsink, VAKexternalprocess)
// clang-format on

#define DECLARE_ACTIVITY(create, ...) extern ServerActivityCreator *const create;
// The row for VAKspill and VAKmemoryspillsplit becomes "extern ServerActivityCreator *const
// createQuirnServerThroughSpillActivityFactory;", and its kinds vanish in the unused "...". Rows
// have from one to eight kinds, so a macro given to the table has to be variadic. The extern
// matters: a const pointer at namespace scope is local to its source file unless an earlier
// declaration says otherwise. A file that defines a creator must therefore include this header, or
// the linker does not find the pointer. Headings inside the table must stay block comments, since
// the backslashes join its lines and "//" would swallow the rows that follow.
SERVER_ACTIVITIES(DECLARE_ACTIVITY)
#undef DECLARE_ACTIVITY

/// Creates the factory that takes the place of every node of a suspended query. It looks for the node's files and
/// creates no activity.
extern ServerActivityCreator *const createQuirnServerDummyActivityFactory;
