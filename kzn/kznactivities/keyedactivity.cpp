#include "kzn/kznactivities/keyedactivity.h"

void CQuirnKeyedActivityFactory::openDataFile(const char *fileName, bool isOpt, const ActivityNode &node)
{
    datafile = findFile(fileName, isOpt, node);
    if (datafile)
        index = openIndex(*datafile, isOpt, queryFactory.queryChannel());
}

void CQuirnKeyedActivity::addKeys(IKeyIndexSet &keys, PartNoType part) const
{
    const unsigned numParts = index.keySet ? index.keySet->length() : 0;
    const unsigned first = part.partNo, end = part.partNo ? std::min(part.partNo + 1u, numParts) : numParts;
    for (unsigned i = first; i < end; ++i) {
        IKeyIndexSet *subFiles = index.keySet->querySet(i);
        IKeyIndex *key = subFiles && part.fileNo < subFiles->count() ? subFiles->queryKey(part.fileNo) : nullptr;
        if (!key)
            continue;
        REQUIRE_AS(!key->isTopLevelKey(), "!k->isTopLevelKey()");
        keys.append(key);
    }
}

void CQuirnKeyedActivity::mergeKeys(IKeyIndexSet &keys, unsigned stepOffset)
{
    tlk.take(keys.count() ? createKeyMerger(factory.format.record, &keys, stepOffset, &logctx, true, !logctx.isBlind())
                          : nullptr);
    createSegmentMonitorsPending = true;
}

void CQuirnKeyedActivity::setPartNo(bool fileChanged)
{
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    addKeys(*keys, lastPartNo);
    if (!lastPartNo.partNo || !keys->count())
        return mergeKeys(*keys, 0);
    if (tlk && !fileChanged) // of the same layout: the conditions stay
        return tlk->useKey(keys->queryKey(0));
    tlk.take(createLocalKeyManager(factory.format.record, keys->queryKey(0), &logctx, true, !logctx.isBlind()));
    createSegmentMonitorsPending = true;
}
