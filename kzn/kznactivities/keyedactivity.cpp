#include "kzn/kznactivities/keyedactivity.h"

#include "kzn/kzn/settings.h"
#include "platform/io/compress.h"
#include "platform/udp/messagepacker.h"

void CQuirnKeyedActivityFactory::openDataFile(const char *fileName)
{
    datafile = findFile(fileName, fileIsOptional);
    if (datafile)
        index = openIndex(*datafile, fileIsOptional, queryFactory.queryChannel());
}

IKeyIndex *CQuirnKeyedActivity::queryKey(unsigned part, unsigned file) const
{
    IKeyIndexSet *subFiles = index.keySet ? index.keySet->querySet(part) : nullptr;
    IKeyIndex *key = subFiles && file < subFiles->count() ? subFiles->queryKey(file) : nullptr;
    REQUIRE_AS(!key || !key->isTopLevelKey(), "!k->isTopLevelKey()");
    return key;
}

void CQuirnKeyedActivity::addKeys(IKeyIndexSet &indexes, PartNoType part) const
{
    const unsigned numParts = index.keySet ? index.keySet->length() : 0;
    const unsigned first = part.partNo, end = part.partNo ? std::min(part.partNo + 1u, numParts) : numParts;
    for (unsigned i = first; i < end; ++i)
        if (IKeyIndex *key = queryKey(i, part.fileNo))
            indexes.append(key);
}

void CQuirnKeyedActivity::mergeKeys(IKeyIndexSet &indexes, unsigned stepOffset)
{
    keys.take(indexes.count()
                  ? createKeyMerger(factory.format.record, &indexes, stepOffset, &logctx, true, !logctx.isBlind())
                  : nullptr);
    createSegmentMonitorsPending = true;
}

void CQuirnKeyedActivity::setPartNo(bool fileChanged)
{
    if (!lastPartNo.partNo) {
        Owned<IKeyIndexSet> indexes(createKeyIndexSet());
        addKeys(*indexes, lastPartNo);
        return mergeKeys(*indexes, 0);
    }
    IKeyIndex *key = queryKey(lastPartNo.partNo, lastPartNo.fileNo);
    if (key && keys && !fileChanged) // it has the same layout, so the conditions can stay
        return keys->useKey(key);
    keys.take(key ? createLocalKeyManager(factory.format.record, key, &logctx, true, !logctx.isBlind()) : nullptr);
    createSegmentMonitorsPending = true;
}

// ---- From one reply to the next ------------------------------------------------------------------------------------

/// The server has to be able to send the block back in a datagram.
constexpr unsigned maxContinuation = 48000;

bool CQuirnKeyedActivity::sendContinuationBlock(IMessagePacker &output, const MemoryBuffer &head,
                                                const MemoryBuffer &rest) const
{
    const unsigned plainSize = unsigned(sizeof(unsigned)) + 1 + head.length() + rest.length();
    const uint64_t threshold = continuationCompressThreshold;
    const bool isCompressed = threshold && plainSize > threshold;
    MemoryBuffer block;
    block.append(0u).append(isCompressed).append(head.length(), head.toByteArray());
    if (isCompressed)
        compressToBuffer(block, rest.length(), rest.toByteArray(), COMPRESS_METHOD_LZW_LITTLE_ENDIAN);
    else
        block.append(rest.length(), rest.toByteArray());

    if (isCompressed && logctx.queryTraceLevel() && (doTrace(traceQuirnPackets) || plainSize > 32767))
        logctx.CTXLOG("WARNING: continuation data size %u for %u cursor positions is large - compressed to %u",
                      plainSize, keys->numCursors(), block.length());
    if (block.length() > maxContinuation) {
        logctx.CTXLOG("ERROR: continuation data size %u for %u cursor positions is too large", block.length(),
                      keys->numCursors());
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

MemoryBuffer &CQuirnKeyedActivity::openContinuation(bool isCompressed, MemoryBuffer &room)
{
    if (!isCompressed)
        return resentInfo;
    decompressToBuffer(room, resentInfo);
    if (doTrace(traceQuirnPackets))
        logctx.CTXLOG("readContinuationInfo: decompressed from %u to %u", resentInfo.length(), room.length());
    return room;
}
