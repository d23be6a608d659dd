#include "platform/runtime/kinds.h"

unsigned countNeededInputs(VundActivityKind kind)
{
    switch (kind) {
    case VAKsort:
    case VAKdedup:
    case VAKfilter:
    case VAKsplit:
    case VAKproject:
    case VAKrollup:
    case VAKiterate:
    case VAKaggregate:
    case VAKhashaggregate:
    case VAKfirstn:
    case VAKsample:
    case VAKdegroup:
    case VAKgroup:
    case VAKworkunitwrite:
    case VAKapply:
    case VAKhashdedup:
    case VAKnormalize:
    case VAKpull:
    case VAKnormalizechild:
    case VAKselectn:
    case VAKenth:
    case VAKdistribution:
    case VAKcountproject:
    case VAKchoosesets:
    case VAKpipewrite:
    case VAKpipethrough:
    case VAKchoosesetsenth:
    case VAKchoosesetslast:
    case VAKspill:
    case VAKlimit:
    case VAKparse:
    case VAKtopn:
    case VAKxmlparse:
    case VAKsoap_datasetdataset:
    case VAKsoap_datasetaction:
    case VAKdatasetresult:
    case VAKrowresult:
    case VAKskiplimit:
    case VAKlocalresultwrite:
    case VAKrollupgroup:
    case VAKloopcount:
    case VAKlooprow:
    case VAKloopdataset:
    case VAKprocess:
    case VAKgraphloopresultwrite:
    case VAKsorted:
    case VAKcreaterowlimit:
    case VAKexistsaggregate:
    case VAKcountaggregate:
    case VAKprefetchproject:
    case VAKfiltergroup:
    case VAKmemoryspillwrite:
    case VAKmemoryspillsplit:
    case VAKnormalizelinkedchild:
    case VAKfilterproject:
    case VAKcatch:
    case VAKskipcatch:
    case VAKcreaterowcatch:
    case VAKdictionaryworkunitwrite:
    case VAKdictionaryresultwrite:
    case VAKselfjoin:
    case VAKkeyedjoin:
    case VAKselfjoinlight:
    case VAKkeyeddenormalize:
    case VAKkeyeddenormalizegroup:
    case VAKtrace:
    case VAKquantile:
        return 1;
    case VAKjoin:
    case VAKlookupjoin:
    case VAKalljoin:
    case VAKsmartjoin:
    case VAKjoinlight:
    case VAKdenormalize:
    case VAKlookupdenormalize:
    case VAKalldenormalize:
    case VAKsmartdenormalize:
    case VAKdenormalizegroup:
    case VAKlookupdenormalizegroup:
    case VAKalldenormalizegroup:
    case VAKsmartdenormalizegroup:
        return 2;
    default:
        return 0;
    }
}

bool passesRowsOn(VundActivityKind kind, unsigned input)
{
    switch (kind) {
    case VAKdiskwrite:
    case VAKsort:
    case VAKdedup:
    case VAKfilter:
    case VAKsplit:
    case VAKrollup: // what matches nothing
    case VAKfirstn:
    case VAKsample:
    case VAKdegroup:
    case VAKgroup:
    case VAKworkunitwrite:
    case VAKfunnel:
    case VAKhashdedup:
    case VAKpull:
    case VAKselectn:
    case VAKenth:
    case VAKif:
    case VAKchoosesets:
    case VAKcsvwrite:
    case VAKindexwrite:
    case VAKchoosesetsenth:
    case VAKchoosesetslast:
    case VAKspill:
    case VAKcase:
    case VAKlimit:
    case VAKxmlwrite:
    case VAKtopn:
    case VAKmerge:
    case VAKchildif:
    case VAKskiplimit:
    case VAKlocalresultwrite:
    case VAKregroup:
    case VAKloopcount:
    case VAKlooprow:
    case VAKloopdataset:
    case VAKchildcase:
    case VAKgraphloop:
    case VAKparallelgraphloop:
    case VAKgraphloopresultwrite:
    case VAKsorted:
    case VAKnwaymerge:
    case VAKnwayinput:
    case VAKnwayselect:
    case VAKnonempty:
    case VAKcreaterowlimit:
    case VAKfiltergroup:
    case VAKmemoryspillwrite:
    case VAKmemoryspillsplit:
    case VAKcatch:
    case VAKskipcatch:
    case VAKcreaterowcatch:
    case VAKwhen_dataset:
    case VAKdictionaryworkunitwrite:
    case VAKdictionaryresultwrite:
    case VAKjsonwrite:
    case VAKtrace:
    case VAKspillwrite:
        return true;
    case VAKdenormalize: // the left row, changed by one match after the other
    case VAKlookupdenormalize:
    case VAKkeyeddenormalize:
    case VAKalldenormalize:
    case VAKsmartdenormalize:
        return input == 0;
    default:
        return false;
    }
}
