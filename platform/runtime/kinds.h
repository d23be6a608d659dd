#pragma once

// Kinds of activities. Their numbers are fixed: they stand in the graphs.

// clang-format off
enum VundActivityKind : unsigned
{
    VAKnone = 0, VAKsubgraph, VAKdiskwrite, VAKsort, VAKdedup, VAKfilter, VAKsplit, VAKproject, VAKrollup, VAKiterate,
    VAKaggregate = 10, VAKhashaggregate, VAKfirstn, VAKsample, VAKdegroup, VAKgroup, VAKworkunitwrite, VAKfunnel,
        VAKapply, VAKhashdistribute,
    VAKhashdedup = 20, VAKnormalize, VAKremoteresult, VAKpull, VAKnormalizechild, VAKchilddataset, VAKselectn,
        VAKenth, VAKif, VAKnull,
    VAKdistribution = 30, VAKcountproject, VAKchoosesets, VAKpiperead, VAKpipewrite, VAKcsvwrite, VAKpipethrough,
        VAKindexwrite, VAKchoosesetsenth, VAKchoosesetslast,
    VAKfetch = 40, VAKworkunitread, VAKthroughaggregate, VAKspill, VAKcase, VAKlimit, VAKcsvfetch, VAKxmlwrite,
        VAKparse, VAKsideeffect,
    VAKtopn = 50, VAKmerge, VAKxmlfetch, VAKxmlparse, VAKkeyeddistribute, VAKsoap_rowdataset, VAKsoap_rowaction,
        VAKsoap_datasetdataset, VAKsoap_datasetaction, VAKkeydiff,
    VAKkeypatch = 60, VAKsequential, VAKparallel, VAKchilditerator, VAKdatasetresult, VAKrowresult, VAKchildif,
        VAKpartition, VAKlocalgraph, VAKifaction,
    VAKemptyaction = 70, VAKdiskread, VAKdisknormalize, VAKdiskaggregate, VAKdiskcount, VAKdiskgroupaggregate,
        VAKdiskexists, VAKindexread, VAKindexnormalize, VAKindexaggregate,
    VAKindexcount = 80, VAKindexgroupaggregate, VAKindexexists, VAKchildread, VAKchildnormalize, VAKchildaggregate,
        VAKchildcount, VAKchildgroupaggregate, VAKchildexists, VAKskiplimit,
    VAKchildthroughnormalize = 90, VAKcsvread, VAKxmlread, VAKlocalresultread, VAKlocalresultwrite, VAKcombine,
        VAKregroup, VAKrollupgroup, VAKcombinegroup, VAKlocalresultspill,
    VAKsimpleaction = 100, VAKloopcount, VAKlooprow, VAKloopdataset, VAKchildcase, VAKremotegraph, VAKlibrarycall,
        VAKlocalstreamread, VAKprocess, VAKgraphloop,
    VAKparallelgraphloop = 110, VAKgraphloopresultread, VAKgraphloopresultwrite, VAKgrouped, VAKsorted,
        VAKdistributed, VAKnwayjoin, VAKnwaymerge, VAKnwaymergejoin, VAKnwayinput,
    VAKnwaygraphloopresultread = 120, VAKnwayselect, VAKnonempty, VAKcreaterowlimit, VAKexistsaggregate,
        VAKcountaggregate, VAKprefetchproject, VAKprefetchcountproject, VAKfiltergroup, VAKmemoryspillread,
    VAKmemoryspillwrite = 130, VAKmemoryspillsplit, VAKsection, VAKlinkedrawiterator, VAKnormalizelinkedchild,
        VAKfilterproject, VAKcatch, VAKskipcatch, VAKcreaterowcatch, VAKsectioninput,
    VAKcaseaction = 140, VAKwhen_dataset, VAKwhen_action, VAKsubsort, VAKindexgroupexists, VAKindexgroupcount,
        VAKhashdistributemerge, VAKhttp_rowdataset, VAKinlinetable, VAKstreamediterator,
    VAKexternalsource = 150, VAKexternalsink, VAKexternalprocess, VAKdictionaryworkunitwrite,
        VAKdictionaryresultwrite, VAKjoin, VAKhashjoin, VAKlookupjoin, VAKselfjoin, VAKkeyedjoin,
    VAKalljoin = 160, VAKsmartjoin, VAKunknownjoin1, VAKunknownjoin2, VAKunknownjoin3, VAKjoinlight,
        VAKselfjoinlight, VAKlastjoin, VAKdenormalize, VAKhashdenormalize,
    VAKlookupdenormalize = 170, VAKselfdenormalize, VAKkeyeddenormalize, VAKalldenormalize, VAKsmartdenormalize,
        VAKunknowndenormalize1, VAKunknowndenormalize2, VAKunknowndenormalize3, VAKlastdenormalize, VAKdenormalizegroup,
    VAKhashdenormalizegroup = 180, VAKlookupdenormalizegroup, VAKselfdenormalizegroup, VAKkeyeddenormalizegroup,
        VAKalldenormalizegroup, VAKsmartdenormalizegroup, VAKunknowndenormalizegroup1, VAKunknowndenormalizegroup2, VAKunknowndenormalizegroup3, VAKlastdenormalizegroup,
    VAKjsonwrite = 190, VAKjsonread, VAKtrace, VAKquantile, VAKjsonfetch, VAKspillread, VAKspillwrite,
        VAKnwaydistribute, VAKnewdiskread, VAKlast
};
// clang-format on

struct IHVundArg;

// Does the helper have the interface of the kind? True for kinds without one.
bool helperServesKind(const IHVundArg &, VundActivityKind);

/// Inputs that an activity of the kind always reads. It may have more.
unsigned countNeededInputs(VundActivityKind);

/// Rows of that input may come out as they went in, so that both have one format. So have the rows that a writer takes
/// and says to have.
bool passesRowsOn(VundActivityKind, unsigned input);
