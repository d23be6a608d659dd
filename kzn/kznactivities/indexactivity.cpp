/*
 * Finds the keys of an index for the kinds that read, count or aggregate them. onCreate takes the
 * conditions and the list of parts from the packet and, for a resent request, restores the state
 * of the last reply. A derived class may then call checkKeyedLimit, and runs forEachPart, which
 * opens one part after another, or a single ordered view of them all if there is a stepping
 * offset. The counters run on across replies, so that limits apply to the whole read.
 */
#include "kzn/kznactivities/indexactivity.h"
#include "kzn/kzn/settings.h"
#include "platform/udp/messagepacker.h"

CQuirnIndexActivityFactory::CQuirnIndexActivityFactory(const ActivityNode &node, const char *name,
                                                       IHVundIndexReadBaseArg &helper)
    : CQuirnKeyedActivityFactory(node, name, IndexFormat(helper))
{
    const unsigned flags = helper.getFlags();
    fileIsOptional = flags & VIRoptional;
    fileIsVariable = areFilesDynamic() || flags & (VIRvarfilename | VIRdynamicfilename);
    if (!fileIsVariable)
        openDataFile(RtlText(helper.getFileName()).get());
}

CQuirnIndexActivity::CQuirnIndexActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                         const CQuirnIndexActivityFactory &factory, unsigned steppingOffset)
    : CQuirnKeyedActivity(logctx, packet, factory), indexHelper(static_cast<IHVundIndexReadBaseArg &>(*basehelper)),
      steppingOffset(steppingOffset)
{
}

void CQuirnIndexActivity::onCreate()
{
    CQuirnKeyedActivity::onCreate();
    // The conditions have to be read before the parts, because the list of parts takes whatever is
    // left of the data.
    sentConditions = readConditions(factory.format.record);
    numParts = unsigned(serializedCreate.remaining() / sizeof(PartNoType));
    inputData = static_cast<const byte *>(serializedCreate.take(numParts * sizeof(PartNoType)));
    // With a stepping offset, a list of 3 parts becomes one input and an empty list none, so
    // forEachPart runs at most once.
    inputCount = steppingOffset ? std::min(numParts, 1u) : numParts;
    indexHelper.setCallback(&callback);
    if (resent)
        readContinuationInfo();
}

// ---- Parts ---------------------------------------------------------------------------------------------------------

PartNoType CQuirnIndexActivity::partAt(unsigned i) const
{
    PartNoType part; // copied, because the list may not be aligned
    memcpy(&part, inputData + i * sizeof(part), sizeof(part));
    return part;
}

void CQuirnIndexActivity::selectPart(unsigned input)
{
    if (!steppingOffset)
        return checkPartChanged(partAt(input));
    // The combined keys are built only once. checkKeyedLimit may have done it already, and
    // openPart then uses the same ones.
    if (keys)
        return;
    Owned<IKeyIndexSet> indexes(createKeyIndexSet());
    // `lastPartNo` ends up as the last part of the list. createSegmentMonitors takes the
    // translator of its file, and a continuation is checked against it.
    for (unsigned i = 0; i < numParts; ++i)
        addKeys(*indexes, lastPartNo = partAt(i));
    // A single index can be read without merging if its rows already come in the wanted order.
    // This depends on the conditions, so they are set before isOrderedFrom is asked. If the answer
    // is no, mergeKeys takes over.
    if (indexes->count() == 1) {
        keys.take(createLocalKeyManager(factory.format.record, indexes->queryKey(0), &logctx, true, !logctx.isBlind()));
        createSegmentMonitorsPending = true;
        createSegmentMonitors();
        if (keys->isOrderedFrom(steppingOffset)) // as in a search for one word
            return;
    }
    mergeKeys(*indexes, steppingOffset);
}

bool CQuirnIndexActivity::openPart()
{
    selectPart(inputsDone);
    if (!keys)
        return false;
    createSegmentMonitors();
    // Only the first part opened after a continuation gets true, since readContinuationInfo has
    // restored its cursor. Later parts get false.
    keys->rewind(std::exchange(resent, false));
    return true;
}

void CQuirnIndexActivity::createSegmentMonitors()
{
    // The flag makes repeated calls harmless: the conditions are set once for newly opened keys,
    // and further calls return here.
    if (!std::exchange(createSegmentMonitorsPending, false))
        return;
    keys->useTranslator(index.queryTranslator(lastPartNo.fileNo));
    keys->clearFilter();
    choose(*keys);
    keys->sealFilter();
}

// ---- Limits --------------------------------------------------------------------------------------------------------

bool CQuirnIndexActivity::checkKeyedLimit(uint64_t keyedLimit, bool alsoWhenLarge)
{
    const bool isWanted =
        (indexHelper.getFlags() & VIRcountkeyedlimit) || (alsoWhenLarge && keyedLimit > preabortIndexReadsThreshold);
    // The count is made only before anything has been read. A later reply skips it, as do reads
    // without a keyed limit.
    if (keyedLimit == NoLimit64 || !isWanted || inputsDone || keyprocessed || resent)
        return true;
    uint64_t total = 0;
    for (unsigned i = 0; i < inputCount && !isAborted(); ++i) {
        selectPart(i);
        if (!keys)
            continue;
        createSegmentMonitors();
        // Each part is given only what the earlier ones left: with a limit of 100 and 60 matches
        // so far, it gets 40. The subtraction cannot wrap, because the loop ends as soon as the
        // total exceeds the limit.
        total += keys->countMatches(keyedLimit - total);
        if (total > keyedLimit) {
            limitExceeded(true);
            return false;
        }
    }
    return true;
}

void CQuirnIndexActivity::failLimit(bool keyed)
{
    noteStats(); // do it first: an aborted request takes no statistics
    limitExceeded(keyed);
}

void CQuirnIndexActivity::noteStats()
{
    // Leaves out the keys of earlier replies, which were noted then. With 100 keys before, 130 now
    // and 4 skipped, this reply has read 30 and accepted 26.
    const unsigned read = keyprocessed - keyprocessedBefore;
    logctx.noteStatistic(StNumIndexAccepted, read - skipped);
    logctx.noteStatistic(StNumIndexRejected, skipped);
    logctx.noteStatistic(StNumIndexRowsRead, read);
}

// ---- From one reply to the next ------------------------------------------------------------------------------------

bool CQuirnIndexActivity::sendContinuation(IMessagePacker &output)
{
    // readContinuationInfo reads these values back in the same order, so both have to change
    // together.
    MemoryBuffer rest;
    rest.append(inputsDone).append(processed).append(keyprocessed);
    rest.append(lastPartNo.partNo).append(lastPartNo.fileNo);
    keys->saveCursor(rest);

    MemoryBuffer head;
    head.append(lastRowCompleteMatch);
    return sendContinuationBlock(output, head, rest);
}

void CQuirnIndexActivity::readContinuationInfo()
{
    bool isCompressed;
    resentInfo.read(isCompressed).read(lastRowCompleteMatch);
    MemoryBuffer expanded;
    MemoryBuffer &rest = openContinuation(isCompressed, expanded);
    PartNoType part;
    rest.read(inputsDone).read(processed).read(keyprocessed).read(part.partNo).read(part.fileNo);
    keyprocessedBefore = keyprocessed;
    // This has to be checked before selectPart, which would otherwise read beyond the list of
    // parts.
    REQUIRE(inputsDone < inputCount);
    selectPart(inputsDone);
    // The cursor is valid only for the keys it was saved from, so the request has to lead to the
    // same part again. The conditions are also set before the cursor is restored.
    REQUIRE(keys && lastPartNo == part);
    createSegmentMonitors();
    keys->restoreCursor(rest);
    REQUIRE_AS(!rest.remaining() && !resentInfo.remaining(), "resentInfo.remaining() == 0");
}
