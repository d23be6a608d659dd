#include "platform/runtime/helperbase.h"
#include "platform/runtime/activities.h"

void rtlThrowWrongHelper(unsigned activityId, VundActivityKind kind)
{
    throwErrorf(RtlErrWrongHelper, "Helper of activity %u does not serve activity kind %u", activityId, unsigned(kind));
}

CVundProcess::CVundProcess(std::initializer_list<const char *> graphs) : graphs(graphs) {}

void CVundProcess::perform(IGlobalCodeContext *context, unsigned wfid)
{
    if (wfid)
        throwUnexpected("workflow item of a query without a workflow");
    for (const char *graph : graphs)
        context->queryCodeContext()->executeGraph(graph, false, 0, nullptr);
}

// ---- Which interface a kind needs ------------------------------------------------------------------------------

namespace {

template <class... I> bool hasAny(const IHVundArg &helper) { return (dynamic_cast<const I *>(&helper) || ...); }

struct KindInterface
{
    VundActivityKind kind;
    bool (*serves)(const IHVundArg &);
};

// Kinds that are not named need IHVundArg alone.
constexpr KindInterface kindInterfaces[] = {
    {VAKdiskwrite, hasAny<IHVundDiskWriteArg>},
    {VAKsort, hasAny<IHVundSortArg>},
    {VAKdedup, hasAny<IHVundDedupArg>},
    {VAKfilter, hasAny<IHVundFilterArg>},
    {VAKsplit, hasAny<IHVundSplitArg>},
    {VAKproject, hasAny<IHVundProjectArg>},
    {VAKrollup, hasAny<IHVundRollupArg>},
    {VAKiterate, hasAny<IHVundIterateArg>},
    {VAKaggregate, hasAny<IHVundAggregateArg>},
    {VAKhashaggregate, hasAny<IHVundHashAggregateArg>},
    {VAKfirstn, hasAny<IHVundFirstNArg>},
    {VAKsample, hasAny<IHVundSampleArg>},
    {VAKgroup, hasAny<IHVundGroupArg>},
    {VAKworkunitwrite, hasAny<IHVundWorkUnitWriteArg>},
    {VAKfunnel, hasAny<IHVundFunnelArg>},
    {VAKapply, hasAny<IHVundApplyArg>},
    {VAKhashdedup, hasAny<IHVundHashDedupArg>},
    {VAKnormalize, hasAny<IHVundNormalizeArg>},
    {VAKremoteresult, hasAny<IHVundRemoteResultArg>},
    {VAKnormalizechild, hasAny<IHVundNormalizeChildArg>},
    {VAKselectn, hasAny<IHVundSelectNArg>},
    {VAKenth, hasAny<IHVundEnthArg>},
    {VAKif, hasAny<IHVundIfArg>},
    {VAKdistribution, hasAny<IHVundDistributionArg>},
    {VAKcountproject, hasAny<IHVundCountProjectArg>},
    {VAKchoosesets, hasAny<IHVundChooseSetsArg>},
    {VAKpiperead, hasAny<IHVundPipeReadArg>},
    {VAKpipewrite, hasAny<IHVundPipeWriteArg>},
    {VAKcsvwrite, hasAny<IHVundCsvWriteArg>},
    {VAKpipethrough, hasAny<IHVundPipeThroughArg>},
    {VAKindexwrite, hasAny<IHVundIndexWriteArg>},
    {VAKchoosesetsenth, hasAny<IHVundChooseSetsExArg>},
    {VAKchoosesetslast, hasAny<IHVundChooseSetsExArg>},
    {VAKfetch, hasAny<IHVundFetchArg>},
    {VAKworkunitread, hasAny<IHVundWorkunitReadArg>},
    {VAKspill, hasAny<IHVundSpillArg>},
    {VAKcase, hasAny<IHVundCaseArg>},
    {VAKlimit, hasAny<IHVundLimitArg>},
    {VAKcsvfetch, hasAny<IHVundCsvFetchArg>},
    {VAKxmlwrite, hasAny<IHVundXmlWriteArg>},
    {VAKparse, hasAny<IHVundParseArg>},
    {VAKsideeffect, hasAny<IHVundSideEffectArg>},
    {VAKtopn, hasAny<IHVundTopNArg>},
    {VAKmerge, hasAny<IHVundMergeArg>},
    {VAKxmlfetch, hasAny<IHVundXmlFetchArg>},
    {VAKxmlparse, hasAny<IHVundXmlParseArg>},
    {VAKsoap_rowdataset, hasAny<IHVundSoapCallArg>},
    {VAKsoap_rowaction, hasAny<IHVundSoapActionArg>},
    {VAKsoap_datasetdataset, hasAny<IHVundSoapCallArg>},
    {VAKsoap_datasetaction, hasAny<IHVundSoapActionArg>},
    {VAKsequential, hasAny<IHVundSequentialArg>},
    {VAKchilditerator, hasAny<IHVundChildIteratorArg>},
    {VAKchildif, hasAny<IHVundIfArg>},
    {VAKifaction, hasAny<IHVundIfArg>},
    {VAKdiskread, hasAny<IHVundDiskReadArg>},
    {VAKdisknormalize, hasAny<IHVundDiskNormalizeArg>},
    {VAKdiskaggregate, hasAny<IHVundDiskAggregateArg>},
    {VAKdiskcount, hasAny<IHVundDiskCountArg>},
    {VAKdiskgroupaggregate, hasAny<IHVundDiskGroupAggregateArg>},
    {VAKindexread, hasAny<IHVundIndexReadArg>},
    {VAKindexnormalize, hasAny<IHVundIndexNormalizeArg>},
    {VAKindexaggregate, hasAny<IHVundIndexAggregateArg>},
    {VAKindexcount, hasAny<IHVundIndexCountArg>},
    {VAKindexgroupaggregate, hasAny<IHVundIndexGroupAggregateArg>},
    {VAKchildnormalize, hasAny<IHVundChildNormalizeArg>},
    {VAKchildaggregate, hasAny<IHVundChildAggregateArg>},
    {VAKchildgroupaggregate, hasAny<IHVundChildGroupAggregateArg>},
    {VAKskiplimit, hasAny<IHVundLimitArg>},
    {VAKchildthroughnormalize, hasAny<IHVundChildThroughNormalizeArg>},
    {VAKcsvread, hasAny<IHVundCsvReadArg, IHVundDiskReadArg>},
    {VAKxmlread, hasAny<IHVundXmlReadArg, IHVundDiskReadArg>},
    {VAKlocalresultread, hasAny<IHVundLocalResultReadArg>},
    {VAKlocalresultwrite, hasAny<IHVundLocalResultWriteArg>},
    {VAKcombine, hasAny<IHVundCombineArg>},
    {VAKrollupgroup, hasAny<IHVundRollupGroupArg>},
    {VAKcombinegroup, hasAny<IHVundCombineGroupArg>},
    {VAKsimpleaction, hasAny<IHVundActionArg>},
    {VAKloopcount, hasAny<IHVundLoopArg>},
    {VAKlooprow, hasAny<IHVundLoopArg>},
    {VAKloopdataset, hasAny<IHVundLoopArg>},
    {VAKchildcase, hasAny<IHVundCaseArg>},
    {VAKremotegraph, hasAny<IHVundRemoteArg>},
    {VAKlibrarycall, hasAny<IHVundLibraryCallArg>},
    {VAKlocalstreamread, hasAny<IHVundLocalResultReadArg>},
    {VAKprocess, hasAny<IHVundProcessArg>},
    {VAKgraphloop, hasAny<IHVundGraphLoopArg>},
    {VAKparallelgraphloop, hasAny<IHVundGraphLoopArg>},
    {VAKgraphloopresultread, hasAny<IHVundGraphLoopResultReadArg>},
    {VAKgraphloopresultwrite, hasAny<IHVundGraphLoopResultWriteArg>},
    {VAKsorted, hasAny<IHVundSortedArg>},
    {VAKnwayjoin, hasAny<IHVundNWayMergeJoinArg>},
    {VAKnwaymerge, hasAny<IHVundNWayMergeArg>},
    {VAKnwaymergejoin, hasAny<IHVundNWayMergeJoinArg>},
    {VAKnwayinput, hasAny<IHVundNWayInputArg>},
    {VAKnwaygraphloopresultread, hasAny<IHVundNWayGraphLoopResultReadArg>},
    {VAKnwayselect, hasAny<IHVundNWaySelectArg>},
    {VAKcreaterowlimit, hasAny<IHVundLimitArg>},
    {VAKexistsaggregate, hasAny<IHVundAggregateArg>},
    {VAKcountaggregate, hasAny<IHVundAggregateArg>},
    {VAKprefetchproject, hasAny<IHVundPrefetchProjectArg>},
    {VAKfiltergroup, hasAny<IHVundFilterGroupArg>},
    {VAKmemoryspillread, hasAny<IHVundDiskReadArg>},
    {VAKmemoryspillwrite, hasAny<IHVundDiskWriteArg>},
    {VAKmemoryspillsplit, hasAny<IHVundSpillArg>},
    {VAKlinkedrawiterator, hasAny<IHVundLinkedRawIteratorArg>},
    {VAKnormalizelinkedchild, hasAny<IHVundNormalizeLinkedChildArg>},
    {VAKfilterproject, hasAny<IHVundFilterProjectArg>},
    {VAKcatch, hasAny<IHVundCatchArg>},
    {VAKskipcatch, hasAny<IHVundCatchArg>},
    {VAKcreaterowcatch, hasAny<IHVundCatchArg>},
    {VAKindexgroupexists, hasAny<IHVundIndexGroupAggregateArg>},
    {VAKindexgroupcount, hasAny<IHVundIndexGroupAggregateArg>},
    {VAKhttp_rowdataset, hasAny<IHVundSoapCallArg>},
    {VAKinlinetable, hasAny<IHVundInlineTableArg>},
    {VAKstreamediterator, hasAny<IHVundStreamedIteratorArg>},
    {VAKexternalsource, hasAny<IHVundExternalArg>},
    {VAKexternalsink, hasAny<IHVundExternalArg>},
    {VAKexternalprocess, hasAny<IHVundExternalArg>},
    {VAKdictionaryworkunitwrite, hasAny<IHVundDictionaryWorkUnitWriteArg>},
    {VAKdictionaryresultwrite, hasAny<IHVundDictionaryResultWriteArg>},
    {VAKjoin, hasAny<IHVundJoinArg>},
    {VAKlookupjoin, hasAny<IHVundHashJoinArg>},
    {VAKselfjoin, hasAny<IHVundJoinArg>},
    {VAKkeyedjoin, hasAny<IHVundKeyedJoinArg>},
    {VAKalljoin, hasAny<IHVundAllJoinArg>},
    {VAKsmartjoin, hasAny<IHVundHashJoinArg>},
    {VAKjoinlight, hasAny<IHVundJoinArg>},
    {VAKselfjoinlight, hasAny<IHVundJoinArg>},
    {VAKdenormalize, hasAny<IHVundJoinArg>},
    {VAKlookupdenormalize, hasAny<IHVundHashJoinArg>},
    {VAKkeyeddenormalize, hasAny<IHVundKeyedJoinArg>},
    {VAKalldenormalize, hasAny<IHVundAllJoinArg>},
    {VAKsmartdenormalize, hasAny<IHVundHashJoinArg>},
    {VAKdenormalizegroup, hasAny<IHVundJoinArg>},
    {VAKlookupdenormalizegroup, hasAny<IHVundHashJoinArg>},
    {VAKkeyeddenormalizegroup, hasAny<IHVundKeyedJoinArg>},
    {VAKalldenormalizegroup, hasAny<IHVundAllJoinArg>},
    {VAKsmartdenormalizegroup, hasAny<IHVundHashJoinArg>},
    {VAKjsonwrite, hasAny<IHVundXmlWriteArg>},
    {VAKjsonread, hasAny<IHVundXmlReadArg, IHVundDiskReadArg>},
    {VAKtrace, hasAny<IHVundTraceArg>},
    {VAKquantile, hasAny<IHVundQuantileArg>},
    {VAKjsonfetch, hasAny<IHVundXmlFetchArg>},
    {VAKspillread, hasAny<IHVundDiskReadArg>},
    {VAKspillwrite, hasAny<IHVundDiskWriteArg>},
};

struct KindTable
{
    bool (*serves[VAKlast])(const IHVundArg &) = {};
    constexpr KindTable()
    {
        for (const KindInterface &entry : kindInterfaces)
            serves[entry.kind] = entry.serves;
    }
};
constexpr KindTable kindTable;

} // namespace

bool helperServesKind(const IHVundArg &helper, VundActivityKind kind)
{
    auto serves = kind < VAKlast ? kindTable.serves[kind] : nullptr;
    return !serves || serves(helper);
}
