#include "kzn/kznserver/activities/remoteindex.h"
#include "kzn/kznplan/queryoptions.h"
#include "platform/debugger/debugger.h"

CQuirnServerIndexActivity::CQuirnServerIndexActivity(IQuirnAgentContext *ctx,
                                                     const CQuirnServerBaseIndexActivityFactory *factory,
                                                     IProbeManager *probeManager, bool maySkip)
    : IndexSourceActivity(ctx, factory, probeManager),
      remote(maySkip, ctx, *this, factory->remoteId, meta, *basehelper, *this, false)
{
}

// ---- A run -------------------------------------------------------------------------------------------------------

void CQuirnServerIndexActivity::onCreate(IHVundArg *newColocalParent)
{
    IndexSourceActivity::onCreate(newColocalParent);
    // If the server finds a file at run time, agents ask the server for it. Only a reader of their replies can answer,
    // so requests are sent only when somebody reads.
    remote.onCreate(newColocalParent, indexFactory.variableFileName);
}

void CQuirnServerIndexActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    keyedCount = keysRead = 0;
    IndexSourceActivity::doStart(parentExtractSize, parentExtract, paused);
    remote.onStart(parentExtractSize, parentExtract);
}

void CQuirnServerIndexActivity::stop()
{
    remote.onStop();
    IndexSourceActivity::stop();
}

void CQuirnServerIndexActivity::reset()
{
    IndexSourceActivity::reset();
    remote.onReset();
}

void CQuirnServerIndexActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    IndexSourceActivity::gatherStats(merged);
    remote.gatherStats(merged);
}

// ---- What is read, and where -------------------------------------------------------------------------------------

void CQuirnServerIndexActivity::processAllKeys(uint64_t rowLimit, uint64_t keyedRowLimit, uint64_t chooseNLimit)
{
    remote.setLimits(rowLimit, keyedRowLimit, chooseNLimit);
    try {
        if (chooseNLimit && indexHelper.canMatchAny()) {
            findIndex();
            askForParts();
        }
        remote.flush();
    } catch (IException *e) {
        remote.setException(e); // the reader of the rows gets the failure
    }
    remote.senddone();
}

void CQuirnServerIndexActivity::askForParts()
{
    if (seekGEOffset) // agents merge all parts that one request names
        index.checkMerging();
    const bool forceRemote = !indexFactory.isLocal && (ctx->queryOptions().disableLocalOptimizations ||
                                                       seekGEOffset != 0 || index.isLeftAlone());
    const unsigned numParts = index.keySet ? index.keySet->length() : 0;
    for (unsigned part = 0; part < numParts; ++part) {
        IKeyIndexSet *subFiles = index.keySet->querySet(part);
        for (unsigned i = 0; subFiles && i < subFiles->count(); ++i) {
            IKeyIndex *key = subFiles->queryKey(i);
            if (key && !processKey(*key, i, forceRemote))
                return;
        }
    }
}

bool CQuirnServerIndexActivity::processKey(IKeyIndex &key, unsigned subFile, bool forceRemote)
{
    if (key.isTopLevelKey())
        return askForPartsOf(key, subFile, forceRemote);
    if (forceRemote) {
        constexpr unsigned onlyPart = 1;
        requestPart(onlyPart, subFile);
        return true;
    }
    const RtlRecord &record = indexFactory.format.record;
    Owned<IKeyManager> keys(seekGEOffset ? createSingleKeyMerger(record, &key, seekGEOffset, this, true, !isBlind())
                                         : createLocalKeyManager(record, &key, this, true, !isBlind()));
    const IDynamicTransform *translator = index.queryTranslator(subFile);
    keys->useTranslator(translator);
    setFilter(*keys);
    reportFilter(*keys, *this, probeManager);
    checkKeyedLimit(*keys);
    keys->rewind(false);
    keepOrder(0);
    return processSingleKey(std::move(keys), translator);
}

void CQuirnServerIndexActivity::checkKeyedLimit(IKeyManager &keys)
{
    if (keyedLimit == NoLimit64 || !(indexFactory.flags & VIRcountkeyedlimit))
        return;
    keyedCount += keys.countMatches(keyedLimit - keyedCount);
    if (keyedCount > keyedLimit)
        endAtLimit(true);
}

bool CQuirnServerIndexActivity::askForPartsOf(IKeyIndex &topLevelKey, unsigned subFile, bool forceRemote)
{
    if (topLevelKey.isLeftAlone()) {
        for (unsigned part = 1; part < index.numParts; ++part)
            requestPart(part, subFile);
        return true;
    }
    Owned<IKeyManager> keys(createLocalKeyManager(indexFactory.format.record, &topLevelKey, this, true, !isBlind()));
    setFilter(*keys);
    reportFilter(*keys, *this, probeManager);
    keys->rewind(false);
    if (!topLevelKey.isFullySorted())
        return findPart(keys->selectedPartition(), subFile, forceRemote);
    while (keys->nextMatch())
        if (!findPart(unsigned(keys->queryFilePosition()), subFile, forceRemote))
            return false;
    return true;
}

/// Reads a part, or asks for it. Returns false if nothing else is needed.
bool CQuirnServerIndexActivity::findPart(unsigned partNo, unsigned subFile, bool forceRemote)
{
    if (index.parts && !forceRemote)
        return index.visitParts(partNo, subFile,
                                [&](unsigned, IKeyIndex &key) { return processKey(key, subFile, false); });
    requestPart(partNo, subFile);
    return true;
}

void CQuirnServerIndexActivity::requestPart(unsigned partNo, unsigned subFile)
{
    ++accepted;
    keepOrder(partNo ? (partNo - 1) % numChannels + 1 : 0);
    remote.ask(partNo, subFile);
}

/// Call this before something is read from `channel`; 0 stands for this process, and for all channels. Rows are
/// returned in the order of the requests, and an agent reads the parts that one request names in their order. So
/// adjacent parts of a channel share a request, which is sent before anything else is read.
void CQuirnServerIndexActivity::keepOrder(unsigned channel)
{
    const bool isInOrder = !(indexFactory.flags & VIRunordered);
    if (isInOrder && !seekGEOffset && (!channel || channel != lastChannel))
        remote.flush();
    lastChannel = channel;
}

const void *CQuirnServerIndexActivity::createLimitFailRow(bool) { throwInternalError(); }
