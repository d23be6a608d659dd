#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kzn/settings.h"
#include "platform/io/compress.h"
#include "platform/udp/messagepacker.h"

CQuirnIndexActivityFactory::CQuirnIndexActivityFactory(const ActivityNode &node, const char *name,
                                                       IHVundIndexReadBaseArg &helper)
    : CQuirnKeyedActivityFactory(node, name, IndexFormat(helper))
{
    if (!isVariable(helper))
        openDataFile(RtlText(helper.getFileName()).get(), helper.getFlags() & VIRoptional, node);
}

bool CQuirnIndexActivityFactory::isVariable(IHVundIndexReadBaseArg &helper) const
{
    return areFilesDynamic() || helper.getFlags() & (VIRvarfilename | VIRdynamicfilename);
}

CQuirnIndexActivity::CQuirnIndexActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                         const CQuirnIndexActivityFactory &factory, unsigned steppingOffset)
    : CQuirnKeyedActivity(logctx, packet, factory), indexHelper(static_cast<IHVundIndexReadBaseArg &>(*basehelper)),
      steppingOffset(steppingOffset)
{
    variableFileName = factory.isVariable(indexHelper);
    isOpt = indexHelper.getFlags() & VIRoptional;
}

void CQuirnIndexActivity::onCreate()
{
    CQuirnKeyedActivity::onCreate();
    numParts = unsigned(serializedCreate.remaining() / sizeof(PartNoType));
    inputData = static_cast<const byte *>(serializedCreate.take(numParts * sizeof(PartNoType)));
    inputCount = steppingOffset ? std::min(numParts, 1u) : numParts;
    indexHelper.setCallback(&callback);
    if (resent)
        readContinuationInfo();
}

// ---- Parts ---------------------------------------------------------------------------------------------------------

PartNoType CQuirnIndexActivity::partAt(unsigned i) const
{
    PartNoType part; // the list may begin anywhere
    memcpy(&part, inputData + i * sizeof(part), sizeof(part));
    return part;
}

void CQuirnIndexActivity::selectPart(unsigned input)
{
    if (!steppingOffset)
        return checkPartChanged(partAt(input));
    if (tlk)
        return;
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    for (unsigned i = 0; i < numParts; ++i)
        addKeys(*keys, lastPartNo = partAt(i));
    mergeKeys(*keys, steppingOffset);
}

bool CQuirnIndexActivity::openPart()
{
    selectPart(inputsDone);
    if (!tlk)
        return false;
    createSegmentMonitors();
    tlk->rewind(std::exchange(resent, false));
    return true;
}

void CQuirnIndexActivity::createSegmentMonitors()
{
    if (!std::exchange(createSegmentMonitorsPending, false))
        return;
    tlk->useTranslator(index.queryTranslator(lastPartNo.fileNo));
    applyFilter(*tlk, indexHelper);
}

// ---- Limits --------------------------------------------------------------------------------------------------------

bool CQuirnIndexActivity::checkKeyedLimit(uint64_t keyedLimit, bool alsoWhenLarge)
{
    const bool isWanted =
        (indexHelper.getFlags() & VIRcountkeyedlimit) || (alsoWhenLarge && keyedLimit > preabortIndexReadsThreshold);
    if (keyedLimit == NoLimit64 || !isWanted || inputsDone || keyprocessed || resent)
        return true;
    uint64_t total = 0;
    for (unsigned i = 0; i < inputCount && !isAborted(); ++i) {
        selectPart(i);
        if (!tlk)
            continue;
        createSegmentMonitors();
        total += tlk->countMatches(keyedLimit - total);
        if (total > keyedLimit) {
            limitExceeded(true);
            return false;
        }
    }
    return true;
}

void CQuirnIndexActivity::failLimit(bool keyed)
{
    noteStats(); // an aborted request takes none
    limitExceeded(keyed);
}

void CQuirnIndexActivity::noteStats()
{
    const unsigned read = keyprocessed - keyprocessedBefore;
    logctx.noteStatistic(StNumIndexAccepted, read - skipped);
    logctx.noteStatistic(StNumIndexRejected, skipped);
    logctx.noteStatistic(StNumIndexRowsRead, read);
}

// ---- From one reply to the next ------------------------------------------------------------------------------------

/// So that the server can send it back in a datagram.
constexpr unsigned maxContinuation = 48000;

bool CQuirnIndexActivity::sendContinuation(IMessagePacker &output)
{
    MemoryBuffer rest;
    rest.append(inputsDone).append(processed).append(keyprocessed);
    rest.append(lastPartNo.partNo).append(lastPartNo.fileNo);
    tlk->saveCursor(rest);

    const unsigned plainSize = sizeof(unsigned) + 2 + rest.length();
    const uint64_t threshold = continuationCompressThreshold;
    const bool isCompressed = threshold && plainSize > threshold;
    MemoryBuffer block;
    block.append(0u).append(isCompressed).append(lastRowCompleteMatch);
    if (isCompressed)
        compressToBuffer(block, rest.length(), rest.toByteArray(), COMPRESS_METHOD_LZW_LITTLE_ENDIAN);
    else
        block.append(rest.length(), rest.toByteArray());

    if (isCompressed && logctx.queryTraceLevel() && (doTrace(traceQuirnPackets) || plainSize > 32767))
        logctx.CTXLOG("WARNING: continuation data size %u for %u cursor positions is large - compressed to %u",
                      plainSize, tlk->numCursors(), block.length());
    if (block.length() > maxContinuation) {
        logctx.CTXLOG("ERROR: continuation data size %u for %u cursor positions is too large", block.length(),
                      tlk->numCursors());
        if (!isCompressed)
            logctx.CTXLOG("ERROR: set continuationCompressThreshold to compress it");
        logctx.CTXLOG("ERROR: result will be sent as single message, and performance may be degraded");
        return false;
    }
    const unsigned length = block.length() - unsigned(sizeof(unsigned));
    block.writeAt(0, length);
    output.sendMetaInfo(block.toByteArray(), block.length());
    return true;
}

void CQuirnIndexActivity::readContinuationInfo()
{
    bool isCompressed;
    resentInfo.read(isCompressed).read(lastRowCompleteMatch);
    MemoryBuffer expanded;
    if (isCompressed) {
        decompressToBuffer(expanded, resentInfo);
        if (doTrace(traceQuirnPackets))
            logctx.CTXLOG("readContinuationInfo: decompressed from %u to %u", resentInfo.length(), expanded.length());
    }
    MemoryBuffer &rest = isCompressed ? expanded : resentInfo;
    PartNoType part;
    rest.read(inputsDone).read(processed).read(keyprocessed).read(part.partNo).read(part.fileNo);
    keyprocessedBefore = keyprocessed;
    REQUIRE(inputsDone < inputCount);
    selectPart(inputsDone);
    REQUIRE(tlk && lastPartNo == part);
    createSegmentMonitors();
    tlk->restoreCursor(rest);
    REQUIRE_AS(!rest.remaining() && !resentInfo.remaining(), "resentInfo.remaining() == 0");
}
