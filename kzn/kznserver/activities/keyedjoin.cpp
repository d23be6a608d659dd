#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filepartmap.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/keyedlookup.h"
#include "kzn/kznserver/activities/parallellookup.h"
#include "kzn/kznserver/activities/remotelookup.h"
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/rowruns.h"
#include "kzn/kznstate/package.h"
#include "platform/debugger/debugger.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/streams/prefixedrows.h"

// Keyed joins and denormalizes: the right side is an index.
//
//     left input -> [thread] KeyedLookup -> agents with the index -> consumer
//
// When the index has not all that the join needs, its keys lead to the records of a data file:
//
//     left input -> [thread] KeyedLookup -> agents with the index -> [thread] -> agents with the file -> consumer
//
// JoinGroups holds the left rows meanwhile. The consumer joins them in their order, each when all its matches have
// come. It does the threads' work itself where inputs are short. An index of one part it reads without agents, too, and
// for a long input it has other threads help with that.

namespace {

constexpr size32_t headerSize = sizeof(KeyedJoinHeader);

const byte *fieldsOf(const void *match) { return static_cast<const byte *>(match) + headerSize; }

// ---- Factory -----------------------------------------------------------------------------------------------------

class CQuirnServerKeyedJoinActivityFactory final : public CQuirnServerMultiInputFactory
{
public:
    explicit CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node)
        : CQuirnServerKeyedJoinActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const override
    {
        if (datafile)
            addXrefFileInfo(reply, *datafile);
        if (indexfile)
            addXrefFileInfo(reply, *indexfile);
    }

    ReadIndex openIndex(const IResolvedFile &file, bool isOpt) const
    {
        ReadIndex opened;
        opened.open(file, format, getEnableFieldTranslation(), isOpt, isLocal ? queryFactory.queryChannel() : 0,
                    queryFactory.queryQueryName());
        return opened;
    }

    const RemoteActivityId remoteId, recordsId; // of the halves on agents: one finds keys, the other one records
    const bool isLocal;                         // the graph runs on an agent, for the parts of its channel
    const IndexFormat format;
    const unsigned joinFlags;
    const bool isHalfKeyed; // the index has all that the join needs
    const bool variableIndexFileName;
    const bool variableFetchFileName;
    ReadIndex index;          // of a fixed name
    Linked<IFilePartMap> map; // likewise of the data file; null: it is missing, or not needed
    bool isSimple;            // every lookup can be done here

private:
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &made)
        : CQuirnServerKeyedJoinActivityFactory(node, helperAs<IHVundKeyedJoinArg>(*made, node.id, node.kind))
    {
    }
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, IHVundKeyedJoinArg &helper);

    Owned<const IResolvedFile> findFile(const char *name, bool isOpt) const
    {
        return Owned<const IResolvedFile>(queryFactory.queryPackage().lookupFileName(
            name, isOpt, true, true, queryFactory.queryWorkUnit(), true, isCodeSigned));
    }
    bool isOneKeyHere() const
    {
        IKeyIndexSet *part = index.keySet && index.keySet->length() == 1 ? index.keySet->querySet(0) : nullptr;
        IKeyIndex *key = part && part->count() == 1 ? part->queryKey(0) : nullptr;
        return key && !key->isTopLevelKey();
    }

    Owned<const IResolvedFile> indexfile, datafile;
};

CQuirnServerKeyedJoinActivityFactory::CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node,
                                                                           IHVundKeyedJoinArg &helper)
    : CQuirnServerMultiInputFactory(node, keyedJoinStatistics), remoteId(node.remoteId), recordsId(remoteId.fetchId()),
      isLocal(node.tree.readBool("att[@name='local']/@value") && node.queryFactory.queryChannel()),
      format(helper.queryProjectedIndexRecordSize(), helper.getProjectedIndexFormatCrc(), helper.queryIndexRecordSize(),
             helper.getIndexFormatCrc()),
      joinFlags(helper.getJoinFlags()), isHalfKeyed(!helper.diskAccessRequired()),
      variableIndexFileName(allFilesDynamic || queryFactory.isDynamic() || (joinFlags & varIndexFlags)),
      variableFetchFileName(allFilesDynamic || queryFactory.isDynamic() ||
                            (helper.getFetchFlags() & (FFvarfilename | FFdynamicfilename)))
{
    size32_t indexLayoutSize = 0;
    REQUIRE_AS(helper.queryIndexLayout(indexLayoutSize) || !indexLayoutSize, "indexLayoutSize== 0");
    SentRow::check(helper.queryIndexReadInputMeta());
    if (!variableIndexFileName) {
        const bool isOpt = joinFlags & JFindexoptional;
        indexfile = findFile(RtlText(helper.getIndexFileName()).get(), isOpt);
        if (indexfile)
            index = openIndex(*indexfile, isOpt);
    }
    if (!isHalfKeyed) {
        SentRow::check(helper.queryFetchInputMeta());
        if (!variableFetchFileName)
            datafile = findFile(RtlText(helper.getFileName()).get(), helper.getFetchFlags() & FFdatafileoptional);
        if (datafile)
            map.take(datafile->getFileMap());
    }
    const bool isAllHere = isLocal || (isOneKeyHere() && !queryFactory.queryOptions().disableLocalOptimizations);
    isSimple = isHalfKeyed && isAllHere && simpleLocalKeyedJoins;
}

// ---- Replies -----------------------------------------------------------------------------------------------------

/// Returns the agents' rows, each behind its header.
class KeyedJoinRemoteAdaptor final : public CRemoteResultAdaptor
{
public:
    /// `file`: the one of the run, if only that knows it; null: as the activity tells.
    KeyedJoinRemoteAdaptor(IQuirnAgentContext *ctx, RemoteLookupActivity &activity, const RemoteActivityId &remoteId,
                           IHVundArg &helper, bool isSimple, const Owned<const IResolvedFile> *file)
        : CRemoteResultAdaptor(ctx, activity, remoteId, nullptr, helper, activity, true, isSimple), file(file)
    {
    }
    /// Matches own other rows, and come in their disk form.
    void setMatches(IOutputMetaData &matches, IEngineRowAllocator *borrowed)
    {
        allocator = borrowed;
        deserializer.take(matches.createDiskDeserializer(ctx->queryCodeContext(), activity.queryId()));
        stream.take(createBufferSerialStream(buffer));
        source.setStream(stream.get());
    }

protected:
    void serializeFamily(MemoryBuffer &out) const override
    {
        if (!file)
            CRemoteResultAdaptor::serializeFamily(out);
        else if (*file)
            serializeFile(out, file->get());
    }
    const void *makeRow(quirnmem::OwnedRow received, unsigned length) override
    {
        REQUIRE(length >= headerSize);
        if (!deserializer || KeyedJoinHeader::of(received.get()).isEnd())
            return received.detach();
        buffer.wrap(length, received.get());
        RtlDynamicRowBuilder row(allocator);
        const size32_t size = deserializer->deserialize(row, source);
        return row.finish(size);
    }

private:
    const Owned<const IResolvedFile> *const file;
    IEngineRowAllocator *allocator = nullptr;
    Owned<IOutputRowDeserializer> deserializer;
    MemoryBuffer buffer;
    Owned<ISerialInputStream> stream;
    CStreamRowSource source;
};

// ---- The join ----------------------------------------------------------------------------------------------------

class CQuirnServerKeyedJoinActivity final : public RemoteLookupActivity, public IRowRuns
{
public:
    CQuirnServerKeyedJoinActivity(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory *factory,
                                  IProbeManager *probeManager);

    void onCreate(IHVundArg *colocalParent) override;
    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx == 1 ? indexReadInput : RemoteLookupActivity::queryInput(idx);
    }
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void reset() override;
    void serializeExtra(MemoryBuffer &out) override;
    const IResolvedFile *queryVarFileInfo() const override { return varIndexFile.get(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override;

    const void *nextRow() override;
    IRowRuns *queryRowRuns() override { return this; }
    void nextRows(quirnmem::RowArray &taken, unsigned most) override;
    void onLimitExceeded(bool isKeyed) override;

    // On the thread that reads the left input
    void processEOG() override;
    bool fireException(IException *e) override;

protected:
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return isSimple ? CQuirnServerActivity::getActivityCharacteristics()
                        : RemoteLookupActivity::getActivityCharacteristics();
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void lookUp(const void *takenRow) override;
    void endThreads() override;

private:
    // Start
    void startIndexRead(unsigned parentExtractSize, const byte *parentExtract);
    void findFiles();
    void setLimits();

    // Requests
    const void *makeHeader(const KeyedJoinHeader &header) const;
    void injectMatches(uint64_t token);
    void wake(CRemoteResultAdaptor &reader);

    /// Asks for the records that keys lead to.
    class RecordThread final : public RestartableThread
    {
    public:
        explicit RecordThread(CQuirnServerKeyedJoinActivity &owner) : RestartableThread("KeyedFetch"), owner(owner) {}
        int run() override;

    private:
        CQuirnServerKeyedJoinActivity &owner;
    };
    void startRecordThread();
    bool requestRecords(unsigned most);
    void requestRecord(KeyedJoinHeader key);

    // The output
    bool readMore();
    bool readReply();
    const void *nextCounted();
    const void *nextJoined();
    const void *startRow();
    const void *nextMatch();
    const void *denormalize();
    const void *joinGroup(const void *left, const void *firstRight, unsigned count, const void **rights);
    const void *unmatched(const void *left);
    const void *limitExceeded(const void *left);
    [[noreturn]] void failLimit(const void *left);

    // Long inputs without agents
    struct Assistant
    {
        Assistant(CQuirnServerKeyedJoinActivity &owner, IHVundArg &taken);
        const Owned<IHVundArg> ownHelper;
        KeyedLookup lookup;
    };
    void gatherRows();
    void lookUpBatch();

    template <class Transform> const void *makeRow(Transform transform)
    {
        RtlDynamicRowBuilder builder(rowAllocator.get());
        const size32_t size = wrapped([&] { return transform(builder); });
        return size ? builder.finish(size) : nullptr;
    }
    bool has(unsigned flag) const { return factory.joinFlags & flag; }

    IHVundKeyedJoinArg &helper = helperOf<IHVundKeyedJoinArg>();
    const CQuirnServerKeyedJoinActivityFactory &factory;
    const bool isSimple, preserveGroups;
    KeyedJoinRemoteAdaptor keys;                     // finds keys
    std::unique_ptr<KeyedJoinRemoteAdaptor> records; // fetches what they lead to; null when that is not needed
    RecordThread recordThread{*this};
    KeyedLookup lookup;
    JoinGroups groups;
    const Owned<CPrefixedOutputMeta> matchMeta; // a header and the join's fields; its allocators outlive the activity
    Owned<IEngineRowAllocator> matchAllocator;
    SentRow fetchInput;

    // An index read that brings the index, and conditions of its own
    IFinalQuirnInput *indexReadInput = nullptr;
    unsigned indexReadIdx = 0;
    Owned<IStrandJunction> indexReadJunction;
    IEngineRowStream *indexReadStream = nullptr;
    IIndexReadActivityInfo *rootIndex = nullptr;

    // Of a run
    Owned<const IResolvedFile> varIndexFile, varDataFile;
    Linked<IFilePartMap> map;
    quirnmem::RowArray arrived; // matches of the lookup whose answer is being read
    Linked<IException> failure; // of the left input, when the consumer itself reads it
    quirnmem::OwnedRow defaultRight;
    Owned<IEngineRowAllocator> defaultRightAllocator;
    uint64_t rowLimit = noRowLimit, rowsOfRun = 0;
    unsigned atMost = 0, abortLimit = 0, keepLimit = 0; // 0xFFFFFFFF: none
    uint64_t atmostsTriggered = 0;
    const byte *parentExtract = nullptr;
    uint64_t numLeft = 0; // rows that were looked up without agents
    CoreShare ownCore;
    std::vector<std::unique_ptr<Assistant>> assistants;
    std::vector<KeyedLookup *> lookups;  // of the assistants
    std::optional<ParallelLookup> batch; // only then
    bool allRead = false;                // no further answers
    bool recordsMissing = false;         // some are to be asked for by the consumer
    bool hasRecordThread = false;        // which does that

    // What is being joined
    LookedUpRow *current = nullptr;
    size_t nextRight = 0;    // of its matches, for joins that return a row for each
    unsigned kept = 0;       // of these rows
    bool anyInGroup = false; // a row was returned since the last end of a group
};

CQuirnServerKeyedJoinActivity::CQuirnServerKeyedJoinActivity(IQuirnAgentContext *ctx,
                                                             const CQuirnServerKeyedJoinActivityFactory *factory,
                                                             IProbeManager *probeManager)
    : RemoteLookupActivity(ctx, factory, probeManager, keys), factory(*factory), isSimple(factory->isSimple),
      preserveGroups(meta.isGrouped()), keys(ctx, *this, factory->remoteId, helper, isSimple, nullptr),
      lookup(helper, factory->format.record, *this),
      matchMeta(new CPrefixedOutputMeta(headerSize, &rtlNeedMeta(helper.queryJoinFieldsMeta()))),
      fetchInput(factory->isHalfKeyed ? nullptr : helper.queryFetchInputMeta())
{
    if (!factory->isHalfKeyed)
        records = std::make_unique<KeyedJoinRemoteAdaptor>(ctx, *this, factory->recordsId, helper, false, &varDataFile);
}

void CQuirnServerKeyedJoinActivity::onCreate(IHVundArg *newColocalParent)
{
    rowAllocator.take(createRowAllocatorEx(meta, quirnmem::QHFblocked));
    RemoteLookupActivity::onCreate(newColocalParent);
    // Agents ask the server for a file that it has found at run time, and only who reads their replies answers.
    keys.onCreate(newColocalParent, factory.variableIndexFileName);
    if (records)
        records->onCreate(newColocalParent, factory.variableFetchFileName);
    const bool ownsRows = matchMeta->getMetaFlags() & MDFneedserializedisk;
    if (ownsRows || !records)
        matchAllocator.take(createRowAllocator(matchMeta.get()));
    if (!records)
        lookup.setMatchAllocator(matchAllocator.get());
    if (isSimple)
        batch.emplace(ctx->queryRowManager(), *matchAllocator);
    if (ownsRows)
        (records ? *records : keys).setMatches(*matchMeta, matchAllocator.get());
}

// ---- Inputs ------------------------------------------------------------------------------------------------------

void CQuirnServerKeyedJoinActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    if (idx != 1)
        return RemoteLookupActivity::setInput(idx, newSourceIdx, borrowed);
    indexReadInput = borrowed;
    indexReadIdx = newSourceIdx;
}

void CQuirnServerKeyedJoinActivity::connectInputStreams(bool consumerOrdered)
{
    RemoteLookupActivity::connectInputStreams(consumerOrdered);
    if (indexReadInput && !indexReadStream)
        indexReadStream = connectSingleStream(ctx, indexReadInput, indexReadIdx, indexReadJunction, consumerOrdered);
}

void CQuirnServerKeyedJoinActivity::startIndexRead(unsigned parentExtractSize, const byte *parentExtract)
{
    if (!indexReadInput)
        return;
    indexReadInput->start(parentExtractSize, parentExtract, true);
    startJunction(indexReadJunction.get());
    rootIndex = indexReadInput->queryIndexReadActivity();
    if (!rootIndex)
        throwErrorf(errorInternal, "Index in keyed join %u could not be resolved", activityId);
}

void CQuirnServerKeyedJoinActivity::findFiles()
{
    ReadIndex index = factory.index;
    if (rootIndex) {
        varIndexFile.take(rootIndex->getVarFileInfo());
        index.translators.take(rootIndex->getTranslators());
        index.keySet.take(rootIndex->getKeySet());
    } else if (factory.variableIndexFileName) {
        varIndexFile.take(resolveLFNIndex(RtlText(helper.getIndexFileName()).get(), has(JFindexoptional),
                                          factory.isActivityCodeSigned()));
        if (varIndexFile)
            index = factory.openIndex(*varIndexFile, false);
    }
    lookup.start(index, rootIndex);

    map = factory.map;
    if (records && factory.variableFetchFileName) {
        varDataFile.take(resolveLFNFlat(RtlText(helper.getFileName()).get(),
                                        helper.getFetchFlags() & FFdatafileoptional, factory.isActivityCodeSigned()));
        map.take(varDataFile ? varDataFile->getFileMap() : nullptr);
    }
}

/// What the agents' half of the join reads back, with the time and checksum of the file that it expects because only
/// the run knows the index.
void CQuirnServerKeyedJoinActivity::serializeExtra(MemoryBuffer &out)
{
    if (!has(JFindexfromactivity))
        return;
    REQUIRE(rootIndex);
    const RemoteActivityId &id = rootIndex->queryRemoteId();
    out.append(id.activityId).append(id.queryHash);
    const unsigned lengthPlace = out.length();
    out.append(0u);
    IQuirnServerActivity *indexRead = rootIndex->queryActivity();
    indexRead->serializeCreateStartContext(out);
    if (const IResolvedFile *file = indexRead->queryVarFileInfo())
        CRemoteResultAdaptor::serializeFile(out, file);
    out.writeAt(lengthPlace, unsigned(out.length() - lengthPlace - sizeof(unsigned)));
    if (!varIndexFile)
        CRemoteResultAdaptor::serializeFile(out, nullptr);
}

// ---- A run -------------------------------------------------------------------------------------------------------

static unsigned limitOrNone(unsigned limit) { return limit ? limit : UINT32_MAX; }

void CQuirnServerKeyedJoinActivity::setLimits()
{
    rowLimit = helper.getRowLimit();
    atMost = limitOrNone(helper.getAtMostLimit());
    abortLimit = helper.getAtMostLimit() ? UINT32_MAX : limitOrNone(helper.getMatchAbortLimit());
    keepLimit = limitOrNone(helper.getKeepLimit());
}

void CQuirnServerKeyedJoinActivity::doStart(unsigned parentExtractSize, const byte *newParentExtract, bool paused)
{
    RemoteLookupActivity::doStart(parentExtractSize, newParentExtract, paused);
    startIndexRead(parentExtractSize, newParentExtract);
    parentExtract = newParentExtract;
    setLimits();
    if (!defaultRight && has(JFleftouter | JFonfail)) {
        if (!defaultRightAllocator)
            defaultRightAllocator.take(createRowAllocator(helper.queryJoinFieldsMeta()));
        RtlDynamicRowBuilder builder(defaultRightAllocator.get());
        const size32_t size = helper.createDefaultRight(builder);
        defaultRight.take(builder.finish(size));
    }
    findFiles();
    if (!isSimple)
        keys.onStart(parentExtractSize, parentExtract);
    if (records)
        records->onStart(parentExtractSize, parentExtract);
    if (isSimple)
        return puller.start(parentExtractSize, parentExtract, paused, unsigned(ctx->queryOptions().keyedJoinPreload),
                            true, ctx);
    startLookups(parentExtractSize, parentExtract, paused);
    recordsMissing = records.get();
    if (records && !isInputDone())
        startRecordThread();
}

void CQuirnServerKeyedJoinActivity::endThreads()
{
    ownCore.giveBack();
    if (isSimple) {
        if (batch)
            batch->endThreads();
        return puller.endThread();
    }
    if (records)
        records->onStop();
    if (std::exchange(hasRecordThread, false)) {
        keys.fireException(nullptr);
        recordThread.giveUp();
        recordThread.join();
    }
    RemoteLookupActivity::endThreads();
}

void CQuirnServerKeyedJoinActivity::stop()
{
    RemoteLookupActivity::stop();
    safeStop(indexReadStream);
}

void CQuirnServerKeyedJoinActivity::reset()
{
    RemoteLookupActivity::reset();
    if (records)
        records->onReset();
    if (indexReadInput)
        indexReadInput->reset();
    resetJunction(indexReadJunction.get());
    auto note = [this](StatisticKind kind, uint64_t &value) {
        if (value)
            noteStatistic(kind, value);
        value = 0;
    };
    for (const std::unique_ptr<Assistant> &assistant : assistants) {
        lookup.accepted += assistant->lookup.accepted;
        lookup.rejected += assistant->lookup.rejected;
    }
    if (batch)
        batch->clear();
    lookups.clear();
    assistants.clear();
    numLeft = 0;
    note(StNumIndexAccepted, lookup.accepted);
    note(StNumIndexRejected, lookup.rejected);
    note(StNumAtmostTriggered, atmostsTriggered);
    current = nullptr;
    nextRight = kept = 0;
    rowsOfRun = 0;
    anyInGroup = allRead = false;
    rootIndex = nullptr;
    groups.reset();
    arrived.clear();
    lookup.reset();
    varIndexFile.clear();
    varDataFile.clear();
    map.clear();
    failure.clear();
    defaultRight.clear();
}

bool CQuirnServerKeyedJoinActivity::fireException(IException *e)
{
    if (isSimple) { // the next call for a row meets it
        failure.set(e);
        return true;
    }
    if (records)
        records->fireException(e);
    return keys.fireException(e);
}

void CQuirnServerKeyedJoinActivity::gatherStats(CRuntimeStatisticCollection &merged) const
{
    RemoteLookupActivity::gatherStats(merged);
    if (records)
        records->gatherStats(merged);
    if (matchAllocator)
        matchAllocator->gatherStats(merged);
}

void CQuirnServerKeyedJoinActivity::onLimitExceeded(bool isKeyed)
{
    noteLimit(isKeyed);
    helper.onLimitExceeded();
}

// ---- Left rows ---------------------------------------------------------------------------------------------------

void CQuirnServerKeyedJoinActivity::lookUp(const void *takenRow)
{
    quirnmem::OwnedRow left(takenRow);
    if (isSimple) {
        ++numLeft;
        return batch->add(std::move(left));
    }
    const uint64_t token = groups.queryNextToken();
    lookup.find(left.get(), token);
    unsigned pending = 0;
    for (const KeyedLookup::Part &part : lookup.parts)
        pending += part.partNo ? 1 : numChannels;
    if (records && lookup.isReadHere) { // its keys lead to records
        quirnmem::RowArray none;
        groups.add(std::move(left), pending + 1, none, 0);
        injectMatches(token);
    } else if (groups.add(std::move(left), pending, lookup.matches, lookup.candidates) && !pending) {
        wake(keys);
    }
    for (const KeyedLookup::Part &part : lookup.parts)
        lookup.queryInput().writeEntry(keys, part.partNo, part.subFile, token, lookup.queryInput().isFixedSize());
}

void CQuirnServerKeyedJoinActivity::processEOG()
{
    if (!preserveGroups)
        return;
    if (isSimple)
        batch->addEnd();
    else if (groups.addEnd())
        wake(keys);
}

const void *CQuirnServerKeyedJoinActivity::makeHeader(const KeyedJoinHeader &header) const
{
    void *row = ctx->queryRowManager().allocate(headerSize, activityId);
    memcpy(row, &header, headerSize);
    return row;
}

void CQuirnServerKeyedJoinActivity::injectMatches(uint64_t token)
{
    Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
    while (lookup.matches.length())
        result->append(lookup.matches.takeFirst());
    result->append(makeHeader({lookup.candidates, token, KeyedJoinHeader::noPart}));
    keys.injectResult(result.detach());
}

/// Whoever reads there may wait for answers while the first group needs none. The end of no group lets him look again.
void CQuirnServerKeyedJoinActivity::wake(CRemoteResultAdaptor &reader)
{
    Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
    result->append(makeHeader({0, 0, KeyedJoinHeader::noPart}));
    reader.injectResult(result.detach());
}

// ---- Records -----------------------------------------------------------------------------------------------------

int CQuirnServerKeyedJoinActivity::RecordThread::run()
{
    try {
        owner.requestRecords(NotFound);
    } catch (...) {
        reportCurrent(owner, "Unexpected exception while records were requested");
    }
    return 0;
}

void CQuirnServerKeyedJoinActivity::startRecordThread()
{
    recordsMissing = false;
    hasRecordThread = true;
    records->setFlowControl(true);
    StringBuffer prefix("[");
    recordThread.start(ctx->getLogPrefix(prefix).append("] ").text(), true);
}

/// False: there are more. NotFound: no limit.
bool CQuirnServerKeyedJoinActivity::requestRecords(unsigned most)
{
    for (; most; most -= most != NotFound) {
        const quirnmem::OwnedRow row(keys.nextRow());
        if (!row) {
            records->flush();
            records->senddone();
            return true;
        }
        const KeyedJoinHeader header = KeyedJoinHeader::of(row.get());
        if (!header.isEnd())
            requestRecord(header);
        else if (quirnmem::RowArray none; !header.thisGroup || groups.endLookup(header.thisGroup, header.fpos, none))
            wake(*records);
    }
    return false;
}

void CQuirnServerKeyedJoinActivity::requestRecord(KeyedJoinHeader key)
{
    if (!map) // an optional file that is missing
        return;
    const unsigned partNo = findPart(*map, key.fpos);
    const quirnmem::OwnedRow left = groups.expectRecord(key);
    fetchInput.make([&](ARowBuilder &out) { return helper.extractFetchInput(out, left.get()); });
    fetchInput.writeEntry(*records, partNo, 0, key, fetchInput.isFixedSize());
}

// ---- The output --------------------------------------------------------------------------------------------------

const void *CQuirnServerKeyedJoinActivity::nextRow()
{
    ActivityTimer timer(activityStats, timeActivities);
    return nextCounted();
}

/// Ends with the rows that were looked up already, so that none is kept back for long.
void CQuirnServerKeyedJoinActivity::nextRows(quirnmem::RowArray &taken, unsigned most)
{
    ActivityTimer timer(activityStats, timeActivities);
    taken.ensure(taken.length() + most);
    const void *row;
    do {
        row = nextCounted();
        taken.append(row);
    } while (row && --most && isSimple && batch->hasNext());
}

const void *CQuirnServerKeyedJoinActivity::nextCounted()
{
    quirnmem::OwnedRow row(nextJoined());
    if (!row)
        return nullptr;
    anyInGroup = true;
    ++processed;
    if (++rowsOfRun > rowLimit) {
        onLimitExceeded(false);
        throwInternalError(); // it has to throw
    }
    return row.detach();
}

/// Null: a group of the input has ended, or all.
const void *CQuirnServerKeyedJoinActivity::nextJoined()
{
    for (;;) {
        if (current)
            if (const void *row = nextMatch())
                return row;
        current = isSimple ? batch->next() : groups.queryComplete(current);
        if (current && current->left) {
            if (const void *row = startRow())
                return row;
        } else if (current) {
            if (std::exchange(anyInGroup, false)) // a group without rows has no end either
                return nullptr;
        } else if (allRead) {
            REQUIRE(groups.isEmpty());
            return nullptr;
        } else {
            allRead = !readMore();
        }
    }
}

bool CQuirnServerKeyedJoinActivity::readMore()
{
    if (!isSimple)
        return readReply();
    if (!batch->hasMore()) {
        batch->clear();
        if (failure)
            throw failure.getLink();
        if (puller.atEOF())
            return false;
        gatherRows();
    }
    if (batch->hasMore())
        lookUpBatch();
    return true;
}

// ---- Long inputs without agents ----------------------------------------------------------------------------------

CQuirnServerKeyedJoinActivity::Assistant::Assistant(CQuirnServerKeyedJoinActivity &owner, IHVundArg &taken)
    : ownHelper(&taken),
      lookup(helperAs<IHVundKeyedJoinArg>(taken, owner.activityId, owner.getKind()), owner.factory.format.record, owner)
{
    ownHelper->onCreate(&owner.interceptedCtx, owner.colocalParent, nullptr);
    ownHelper->onStart(owner.parentExtract, nullptr);
    lookup.setMatchAllocator(owner.matchAllocator.get());
    lookup.startLike(owner.lookup);
}

/// Who reads little of the output is not to wait for many rows. What else runs for the helper is not made for several
/// threads.
void CQuirnServerKeyedJoinActivity::gatherRows()
{
    constexpr unsigned fewRows = 64;
    const bool isBatchUseful = numLeft >= fewRows && !rootIndex && !childGraphs.length() && !debugging;
    try {
        puller.pullRecords(isBatchUseful ? unsigned(std::min<uint64_t>(3 * numLeft, ParallelLookup::maxRows)) : 1);
    } catch (...) {
        reportCurrent(*this, "Unexpected exception while the left side was read"); // behind the rows before it
    }
}

void CQuirnServerKeyedJoinActivity::lookUpBatch()
{
    if (const unsigned useful = batch->countUsefulThreads()) {
        if (ownCore.isEmpty())
            ownCore.takeOne();
        CoreShare cores;
        const unsigned numThreads = cores.takeFree(useful);
        while (assistants.size() < numThreads) {
            assistants.push_back(std::make_unique<Assistant>(*this, factory.getHelper()));
            lookups.push_back(&assistants.back()->lookup);
        }
        if (numThreads)
            batch->start(lookups, numThreads, std::move(cores));
    }
    batch->lookUpNext(lookup);
}

// ---- Replies of agents -------------------------------------------------------------------------------------------

bool CQuirnServerKeyedJoinActivity::readReply()
{
    if (recordsMissing) { // without a thread, as for a short input
        constexpr unsigned fewKeys = 500;
        records->setFlowControl(false);
        recordsMissing = !requestRecords(fewKeys);
        if (recordsMissing)
            startRecordThread();
    }
    quirnmem::OwnedRow row((records ? *records : keys).nextRow());
    if (!row)
        return false;
    const KeyedJoinHeader header = KeyedJoinHeader::of(row.get());
    REQUIRE(!arrived.length() || header.thisGroup == KeyedJoinHeader::of(arrived.item(0)).thisGroup);
    if (!header.isEnd())
        arrived.append(row.detach());
    // Of an index, the end of the lookup follows its matches. A record is an answer of its own.
    if (header.isEnd() ? header.thisGroup != 0 : bool(records))
        groups.endLookup(header.thisGroup, header.isEnd() ? header.fpos : 0, arrived);
    return true;
}

/// The one row that the left row gives, unless it gives one for each match.
const void *CQuirnServerKeyedJoinActivity::startRow()
{
    const void *left = current->left.get();
    nextRight = current->numMatches;
    kept = 0;
    if (current->candidates > abortLimit)
        return limitExceeded(left);
    const bool isOver = current->candidates > atMost;
    atmostsTriggered += isOver;
    if (isOver || !current->numMatches)
        return unmatched(left);
    if (has(JFexclude))
        return nullptr;
    if (getKind() == VAKkeyeddenormalize)
        return denormalize();
    if (getKind() == VAKkeyedjoin) {
        nextRight = 0;
        return nullptr;
    }
    std::vector<const void *> rights(std::min<size_t>(current->numMatches, keepLimit));
    std::transform(current->matches, current->matches + rights.size(), rights.begin(), fieldsOf);
    return joinGroup(left, rights[0], unsigned(rights.size()), rights.data());
}

const void *CQuirnServerKeyedJoinActivity::nextMatch()
{
    while (nextRight < current->numMatches && kept < keepLimit) {
        const void *left = current->left.get(), *right = fieldsOf(current->matches[nextRight++]);
        const void *row = has(JFtransformmatchesleft) ? current->left.getLink() : makeRow([&](ARowBuilder &out) {
            return helper.transform(out, left, right, 0, unsigned(nextRight));
        });
        if (row) {
            ++kept;
            return row;
        }
    }
    return nullptr;
}

/// The left row, changed by one match after the other.
const void *CQuirnServerKeyedJoinActivity::denormalize()
{
    quirnmem::OwnedRow row(current->left.getLink());
    unsigned changes = 0;
    for (size_t i = 0; i < current->numMatches && changes < keepLimit; ++i) {
        const void *match = current->matches[i];
        const void *changed = makeRow([&](ARowBuilder &out) {
            return helper.transform(out, row.get(), fieldsOf(match), KeyedJoinHeader::of(match).fpos, unsigned(i + 1));
        });
        if (!changed)
            continue;
        row.take(changed);
        ++changes;
    }
    return changes ? row.detach() : nullptr;
}

const void *CQuirnServerKeyedJoinActivity::joinGroup(const void *left, const void *firstRight, unsigned count,
                                                     const void **rights)
{
    if (has(JFtransformmatchesleft))
        return current->left.getLink();
    return makeRow([&](ARowBuilder &out) { return helper.transformGroup(out, left, firstRight, count, rights); });
}

const void *CQuirnServerKeyedJoinActivity::unmatched(const void *left)
{
    if (!has(JFleftouter) || has(JFrightouter))
        return nullptr;
    if (getKind() == VAKkeyeddenormalize || has(JFtransformmatchesleft))
        return current->left.getLink();
    if (getKind() == VAKkeyeddenormalizegroup)
        return joinGroup(left, defaultRight.get(), 0, nullptr);
    return makeRow([&](ARowBuilder &out) { return helper.transform(out, left, defaultRight.get(), 0, 0); });
}

const void *CQuirnServerKeyedJoinActivity::limitExceeded(const void *left)
{
    if (!has(JFmatchAbortLimitSkips | JFonfail))
        failLimit(left);
    if (IDebuggableContext *debugger = ctx->queryDebugContext())
        debugger->checkBreakpoint(DebugStateLimit, nullptr, static_cast<IActivityBase *>(this));
    if (has(JFmatchAbortLimitSkips))
        return nullptr;
    Owned<IException> reason;
    try {
        failLimit(left);
    } catch (IException *e) {
        reason.take(e);
    }
    return makeRow(
        [&](ARowBuilder &out) { return helper.transformOnFail(out, left, defaultRight.get(), 0, reason.get()); });
}

void CQuirnServerKeyedJoinActivity::failLimit(const void *left)
{
    helper.onMatchAbortLimitExceeded();
    CommonXmlWriter xml(0);
    IOutputMetaData &leftMeta = rtlNeedMeta(puller.queryInput()->queryOutputMeta());
    if (!isBlind() && (leftMeta.getMetaFlags() & MDFhasxml))
        leftMeta.toXML(static_cast<const byte *>(left), xml);
    throwErrorf(errorKeyedMatchLimit, "More than %u match candidates in keyed join %u for row %s", abortLimit,
                activityId, xml.str());
}

IQuirnServerActivity *CQuirnServerKeyedJoinActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                           IProbeManager *probeManager) const
{
    return new CQuirnServerKeyedJoinActivity(ctx, this, probeManager);
}

} // namespace

IQuirnServerActivityFactory *createQuirnServerKeyedJoinActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerKeyedJoinActivityFactory(node);
}
