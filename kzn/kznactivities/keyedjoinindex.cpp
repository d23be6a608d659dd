#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/keyedactivity.h"
#include "kzn/kznactivities/keyedjoin.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "platform/core/caught.h"

#include <algorithm>
#include <vector>

// The half of a keyed join that finds keys. An entry consists of the group of a left row as u64, and what the left row
// needs for the lookup. The answer consists of the matches, and then the end of the lookup with the number of
// candidates. The server knows the order of the left rows, so the lookups are sorted by parts here.
//
// If several files are combined, an entry can ask for a part of many of them. The matches are then in the order of the
// files.
//
// If a reply ends within a lookup, the next reply continues with the block that follows the rows (see keyedactivity.h).
// It contains the number of the entry, the number of matches sent, and the candidates and matches of the entry, each as
// u32; the part; and the cursor of the key manager.

namespace {

class CQuirnKeyedJoinIndexActivityFactory final : public CQuirnKeyedActivityFactory
{
public:
    explicit CQuirnKeyedJoinIndexActivityFactory(const ActivityNode &node)
        : CQuirnKeyedJoinIndexActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override;

private:
    CQuirnKeyedJoinIndexActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &made)
        : CQuirnKeyedJoinIndexActivityFactory(node, helperAs<IHVundKeyedJoinArg>(*made, node.id, node.kind))
    {
    }
    CQuirnKeyedJoinIndexActivityFactory(const ActivityNode &node, IHVundKeyedJoinArg &helper)
        : CQuirnKeyedActivityFactory(node, "KEYEDJOIN INDEX ",
                                     {helper.queryProjectedIndexRecordSize(), helper.getProjectedIndexFormatCrc(),
                                      helper.queryIndexRecordSize(), helper.getIndexFormatCrc()})
    {
        const unsigned flags = helper.getJoinFlags();
        fileIsOptional = flags & JFindexoptional;
        fileIsVariable = areFilesDynamic() || flags & varIndexFlags;
        if (!fileIsVariable)
            openDataFile(RtlText(helper.getIndexFileName()).get());
    }
};

class CQuirnKeyedJoinIndexActivity final : public CQuirnKeyedActivity
{
public:
    CQuirnKeyedJoinIndexActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                 const CQuirnKeyedJoinIndexActivityFactory &factory)
        : CQuirnKeyedActivity(logctx, packet, factory)
    {
    }
    void onCreate() override
    {
        CQuirnKeyedActivity::onCreate();
        readEntries();
        if (resent)
            readContinuationInfo();
    }

private:
    struct Entry
    {
        PartNoType part; // of the first file
        uint16_t numFiles;
        uint64_t group;
        const void *input; // points into the packet
    };
    enum class Next
    {
        entry,
        nothing // the reply is complete
    };

    const char *kindName() const override { return "KeyedJoinIndex"; }
    bool needsRowAllocator() const override { return false; }
    RtlText queryDynamicFileName() const override
    {
        // If the index is that of an index read, it is known already.
        return RtlText(rootIndex ? nullptr : helper.getIndexFileName());
    }
    void deserializeExtra(MemoryBuffer &in) override;

    void doProcess(IMessagePacker &output) override
    {
        setLimits();
        JoinFieldsWriter writer(output, codeContext, helper.queryJoinFieldsMeta(), queryId());
        for (; !isAborted() && inputDone < entries.size(); ++inputDone) {
            const Entry &entry = entries[inputDone];
            for (; filesDone < entry.numFiles && (resent || limits.wantsKey(found)); filesDone = nextFile(entry)) {
                usePart({entry.part.partNo, uint16_t(entry.part.fileNo + filesDone)});
                if (keys && findMatches(entry, writer, output) == Next::nothing)
                    return;
            }
            writer.writeHeader({found.candidates, entry.group, KeyedJoinHeader::noPart});
            found = {};
            filesDone = 0;
        }
        if (!isAborted())
            noteStats();
    }

    void readEntries()
    {
        const SentRows inputs(helper.queryIndexReadInputMeta());
        while (serializedCreate.remaining()) {
            Entry &entry = entries.emplace_back();
            serializedCreate.read(entry.part.partNo).read(entry.part.fileNo).read(entry.numFiles).read(entry.group);
            entry.input = inputs.take(serializedCreate);
            files.resize(std::max(files.size(), size_t(entry.part.fileNo) + entry.numFiles));
        }
        auto placeOf = [](const Entry &entry) { return entry.part.fileNo << 16 | entry.part.partNo; };
        std::stable_sort(entries.begin(), entries.end(),
                         [&](const Entry &a, const Entry &b) { return placeOf(a) < placeOf(b); });
    }

    void setLimits()
    {
        limits = KeyedJoinLimits(helper);
        rowLimit = isEveryMatchOutput(factory.getKind(), helper) ? helper.getRowLimit() : NoLimit64;
        isCountedFirst = limits.candidates && (limits.matches || limits.candidates > preabortKeyedJoinsThreshold ||
                                               (helper.getJoinFlags() & JFcountmatchabortlimit));
        needsRecords = helper.diskAccessRequired();
    }

    // ---- Files ---------------------------------------------------------------------------------------------------

    /// Reads one of the files. It is kept while others are read, because an entry can ask for many files in turn.
    struct FileKeys
    {
        PartNoType part{0xFFFF, 0xFFFF};
        Owned<IKeyManager> keys;
    };
    void usePart(PartNoType part)
    {
        if (part.fileNo != lastPartNo.fileNo) {
            if (lastPartNo.fileNo < files.size())
                files[lastPartNo.fileNo] = {lastPartNo, std::move(keys)};
            lastPartNo = files[part.fileNo].part;
            keys = std::move(files[part.fileNo].keys);
        }
        checkPartChanged(part);
    }

    /// Passes over files that have no matches for the entry.
    unsigned nextFile(const Entry &entry) const
    {
        IKeyIndexSet *const all = index.keySet ? index.keySet->querySet(entry.part.partNo) : nullptr;
        if (entry.numFiles == 1 || !keys || !all)
            return filesDone + 1;
        const unsigned next = entry.part.fileNo + filesDone + 1;
        return keys->findNextKey(*all, next) - entry.part.fileNo;
    }

    // ---- One lookup ----------------------------------------------------------------------------------------------

    void createSegmentMonitors() override
    {
        if (std::exchange(createSegmentMonitorsPending, false))
            keys->useTranslator(index.queryTranslator(lastPartNo.fileNo));
    }
    void choose(IIndexReadContext &out, const void *input)
    {
        helper.createSegmentMonitors(&out, input);
        if (rootIndex)
            rootIndex->mergeSegmentMonitors(&out);
    }
    void setFilter(IKeyManager &manager, const Entry &entry)
    {
        manager.clearFilter();
        if (entry.numFiles == 1) {
            choose(manager, entry.input);
        } else {
            if (std::exchange(chosenFor, &entry) != &entry) {
                conditions.clear();
                choose(conditions, entry.input);
            }
            conditions.handTo(manager);
        }
        manager.sealFilter();
    }
    /// Starts a lookup. Returns whether its keys have to be read. They do not if there are more candidates than the
    /// limit.
    bool startLookup()
    {
        const bool isResumed = std::exchange(resent, false);
        if (isResumed) {
            keys->restoreCursor(cursor);
            REQUIRE_AS(!cursor.remaining(), "resentInfo.remaining() == 0");
        } else if (isCountedFirst) {
            const unsigned most = limits.candidates - found.candidates;
            if (keys->countMatches(most) > most) {
                found.candidates = limits.candidates + 1; // the server drops the matches, or fails
                return false;
            }
        }
        keys->rewind(isResumed);
        return true;
    }

    /// Starts the lookup of the next entry if it is in the same part, so that its memory is fetched during this one.
    void startNext()
    {
        const Entry *next = inputDone + 1 < entries.size() ? &entries[inputDone + 1] : nullptr;
        if (!next || next->part != lastPartNo || !lastPartNo.partNo || next->numFiles > 1 || isCountedFirst)
            return;
        try {
            if (!nextKeys || nextKeysPart != lastPartNo) {
                IKeyIndex *key = queryKey(lastPartNo.partNo, lastPartNo.fileNo);
                nextKeys.take(createLocalKeyManager(factory.format.record, key, &logctx, true, !logctx.isBlind()));
                nextKeys->useTranslator(index.queryTranslator(lastPartNo.fileNo));
                nextKeysPart = lastPartNo;
            }
            setFilter(*nextKeys, *next);
            nextKeys->rewind(false);
            nextKeys->aim();
            startedFor = next;
        } catch (...) {
            dropCaught(); // the failure occurs again when it is this entry's turn
        }
    }

    Next findMatches(const Entry &entry, JoinFieldsWriter &writer, IMessagePacker &output)
    {
        if (std::exchange(startedFor, nullptr) == &entry) {
            std::swap(keys, nextKeys);
        } else {
            createSegmentMonitors();
            setFilter(*keys, entry);
            if (!startLookup())
                return Next::entry;
        }
        startNext();
        TransformCallbackAssociation association(callback, keys.get(), &logctx);
        while (limits.wantsKey(found) && !isAborted() && keys->nextMatch()) {
            ++found.candidates;
            if (!limits.wantsRow(found))
                continue;
            const byte *row = keys->queryRow();
            if (!helper.indexMatches(entry.input, row, &callback)) {
                ++rejected;
                callback.finishedRow();
                continue;
            }
            ++found.matches;
            if (++processed > rowLimit) {
                noteStats();
                limitExceeded(false);
                return Next::nothing;
            }
            writeMatch({keys->queryFilePosition(), entry.group, lastPartNo.partNo}, row, writer);
            callback.finishedRow();
            if (output.size() > indexReadChunkSize && !isContinuationRefused && sendContinuation(output))
                return Next::nothing;
        }
        return Next::entry;
    }

    void writeMatch(const KeyedJoinHeader &header, const byte *row, JoinFieldsWriter &writer)
    {
        if (needsRecords)
            writer.writeHeader(header);
        else
            writer.writeMatch(header, [&](ARowBuilder &out) { return helper.extractJoinFields(out, row, &callback); });
    }

    // ---- From one reply to the next ------------------------------------------------------------------------------

    bool sendContinuation(IMessagePacker &output)
    {
        MemoryBuffer rest;
        rest.append(inputDone).append(processed).append(found.candidates).append(found.matches);
        rest.append(lastPartNo.partNo).append(lastPartNo.fileNo);
        keys->saveCursor(rest);
        isContinuationRefused = !sendContinuationBlock(output, MemoryBuffer(), rest);
        if (isContinuationRefused)
            return false;
        noteStats();
        return true;
    }
    void readContinuationInfo()
    {
        bool isCompressed;
        resentInfo.read(isCompressed);
        MemoryBuffer expanded;
        MemoryBuffer &rest = openContinuation(isCompressed, expanded);
        PartNoType part;
        rest.read(inputDone).read(processed).read(found.candidates).read(found.matches);
        rest.read(part.partNo).read(part.fileNo);
        cursor.append(rest.remaining(), rest.current());
        REQUIRE(inputDone < entries.size() && entries[inputDone].part.partNo == part.partNo);
        filesDone = part.fileNo - entries[inputDone].part.fileNo;
        REQUIRE(filesDone < entries[inputDone].numFiles);
        processedBefore = processed;
        usePart(part);
        REQUIRE(keys);
    }
    void noteStats()
    {
        const unsigned accepted = processed - processedBefore;
        logctx.noteStatistic(StNumIndexAccepted, accepted);
        logctx.noteStatistic(StNumIndexRejected, rejected);
        logctx.noteStatistic(StNumIndexRowsRead, accepted + rejected);
        for (IKeyManager *used : {keys.get(), nextKeys.get()})
            if (used)
                used->noteCounts();
    }

    IHVundKeyedJoinArg &helper = static_cast<IHVundKeyedJoinArg &>(*basehelper);
    CIndexTransformCallback callback;
    Owned<IQuirnAgentActivity> rootIndexActivity; // null if the join has its own index
    IIndexReadActivityInfo *rootIndex = nullptr;  // belongs to rootIndexActivity

    KeyedJoinLimits limits;
    uint64_t rowLimit = NoLimit64; // limit for matches, over all replies to the request
    bool isCountedFirst = false;   // if set, most entries that exceed their limit need not be read
    bool needsRecords = false;     // the other half of the join provides the fields

    std::vector<Entry> entries;
    std::vector<FileKeys> files;       // the current file has its manager in `keys` instead
    Owned<IKeyManager> nextKeys;       // look ahead for the next entry
    PartNoType nextKeysPart{0, 0};     // the part that they read
    const Entry *startedFor = nullptr; // this entry
    KeptConditions conditions;         // for an entry with several files
    const Entry *chosenFor = nullptr;  // this entry
    unsigned inputDone = 0;            // number of entries before the current one
    unsigned filesDone = 0;            // number of files of the current entry before the one that is being read
    unsigned processed = 0;            // number of matches sent, including earlier replies
    unsigned processedBefore = 0;
    KeyedJoinCount found; // for the current entry
    unsigned rejected = 0;
    MemoryBuffer cursor; // where the current entry continues
    bool isContinuationRefused = false;
};

IQuirnAgentActivity *CQuirnKeyedJoinIndexActivityFactory::createActivity(AgentContextLogger &logctx,
                                                                         IQuirnQueryPacket *packet) const
{
    return startActivity(new CQuirnKeyedJoinIndexActivity(logctx, packet, *this));
}

/// Reads the data of an index read that is the right side of the join: its activity as u32, its query as u64, and what
/// its helper has written on the server, after its length as u32. The index read is created as if it had a request of
/// its own, and then provides the index.
void CQuirnKeyedJoinIndexActivity::deserializeExtra(MemoryBuffer &in)
{
    if (!(helper.getJoinFlags() & JFindexfromactivity))
        return;
    RemoteActivityId id;
    unsigned length;
    in.read(id.activityId).read(id.queryHash).read(length);
    REQUIRE_AS(id.activityId, "indexActivityId.activityId");
    const void *created = in.take(length);

    QuirnPacketHeader header(queryHeader());
    header.continueSequence = 0;
    header.activityId = id.activityId;
    header.queryHash = id.queryHash;
    const PacketContext sent = splitContext(*packet);
    MemoryBuffer context;
    context.wrap(sent.context.length, sent.context.data);
    const unsigned extractSize = context.peek<unsigned>() + unsigned(sizeof(unsigned));
    MemoryBuffer request(sizeof(header), &header);
    request.append(packet->getTraceLength(), packet->queryTraceInfo());
    if (sent.values.data) // the trace section says whether there are values
        request.append(sent.values.length).append(sent.values.length, sent.values.data);
    request.append(extractSize, context.take(extractSize)).append(length, created);

    Owned<IAgentActivityFactory> indexFactory(
        factory.queryQueryFactory().getAgentActivityFactory(id.activityId & ~QUIRN_PRIORITY_MASK));
    REQUIRE_AS(indexFactory, "indexActivityFactory != NULL");
    Owned<IQuirnQueryPacket> indexPacket(createQuirnPacket(request));
    // The index read may ask the server for the file. The server answers only if it is waiting for the request.
    indexPacket->queryHeader().continueSequence = queryHeader().continueSequence;
    rootIndexActivity.take(indexFactory->createActivity(logctx, indexPacket.get()));
    rootIndex = rootIndexActivity->queryIndexReadActivity();
    varFileInfo.take(rootIndex->getVarFileInfo());
    index.translators.take(rootIndex->getTranslators());
    index.keySet.take(rootIndex->getKeySet());
}

} // namespace

AgentActivityCreator *const createQuirnKeyedJoinIndexActivityFactory =
    createFactory<CQuirnKeyedJoinIndexActivityFactory>;
