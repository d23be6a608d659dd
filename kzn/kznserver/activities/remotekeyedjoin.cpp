#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/activities/keyedjoin.h"
#include "kzn/kznserver/activities/remotelookup.h"
#include "platform/rowmem/rowmem.h"

// A keyed join through agents:
//
//     left input -> KeyedLookup -> agents with the index -> consumer
//
// If the index does not have everything that the join needs, its keys lead to records of a data file:
//
//     left input -> KeyedLookup -> agents with the index -> [thread] -> agents with the file -> consumer
//
// Meanwhile, JoinGroups keeps the left rows. The consumer joins them in their order, each one when all its matches have
// arrived. It also does the lookups, unless the rows of the left input arrive with a delay: then a thread does them. If
// the input is short, the consumer does the work of the other thread, too.

namespace {

/// Returns the rows of the agents, each after its header.
class KeyedJoinRemoteAdaptor final : public CRemoteResultAdaptor
{
public:
    /// `file` is the file of the run, if only the run knows it. Null means that the activity names the file.
    KeyedJoinRemoteAdaptor(IQuirnAgentContext *ctx, RemoteLookups<CQuirnServerKeyedJoinBase> &activity,
                           const RemoteActivityId &remoteId, IHVundArg &helper, const Owned<const IResolvedFile> *file)
        : CRemoteResultAdaptor(ctx, activity, remoteId, nullptr, helper, activity, true), file(file)
    {
    }
    /// Call this if matches own other rows, and so are sent in their disk form.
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
        REQUIRE(length >= sizeof(KeyedJoinHeader));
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

class RemoteKeyedJoin final : public RemoteLookups<CQuirnServerKeyedJoinBase>
{
public:
    RemoteKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                    IProbeManager *probeManager);

    void onCreate(IHVundArg *colocalParent) override;
    void reset() override;
    bool runsChildQueries() const override
    {
        return RemoteLookups::runsChildQueries() || (rootIndex && rootIndex->queryActivity()->runsChildQueries());
    }
    void serializeConditions(MemoryBuffer &out) override;
    void serializeExtra(MemoryBuffer &out) override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;
    void onLimitExceeded(bool) override { helper.onLimitExceeded(); }

    // Called on the thread that reads the left input
    void processEOG() override;
    void processPause() override;
    bool fireException(IException *e) override;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void lookUp(const void *takenRow) override;
    void endThreads() override;
    LookedUpRow *nextLookedUp() override;
    bool isNextReady() const override { return allRead || groups.hasNext(); }
    bool readMore() override;

private:
    void findDataFile();
    const void *makeHeader(const KeyedJoinHeader &header) const;
    void injectMatches(uint64_t token);
    void wake(CRemoteResultAdaptor &reader);

    /// Asks for the records that the keys lead to.
    class RecordThread final : public RestartableThread
    {
    public:
        explicit RecordThread(RemoteKeyedJoin &owner) : RestartableThread("KeyedFetch"), owner(owner) {}
        int run() override;

    private:
        RemoteKeyedJoin &owner;
    };
    void startRecordThread();
    bool requestRecords(unsigned most);
    void requestRecord(KeyedJoinHeader key);

    KeyedJoinRemoteAdaptor keys;                     // finds the keys
    std::unique_ptr<KeyedJoinRemoteAdaptor> records; // fetches the records; null if none are needed
    RecordThread recordThread{*this};
    JoinGroups groups;
    SentRow fetchInput;

    // These are for one run
    Owned<const IResolvedFile> varDataFile;
    Linked<IFilePartMap> map;
    uint64_t numLeft = 0;         // number of left rows that were joined
    quirnmem::RowArray arrived;   // matches of the lookup whose answer is being read
    bool recordsMissing = false;  // the consumer still has to ask for records
    bool hasRecordThread = false; // a thread asks for the records
};

RemoteKeyedJoin::RemoteKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                                 IProbeManager *probeManager)
    : RemoteLookups(keys, ctx, factory, probeManager), keys(ctx, *this, factory.remoteId, helper, nullptr),
      fetchInput(factory.fetchInputMeta.get())
{
    likely = likelyRows;
    if (!factory.isLocal)
        lookup.leaveFaultyAlone();
    if (!factory.isHalfKeyed)
        records = std::make_unique<KeyedJoinRemoteAdaptor>(ctx, *this, factory.recordsId, helper, &varDataFile);
}

void RemoteKeyedJoin::onCreate(IHVundArg *newColocalParent)
{
    RemoteLookups::onCreate(newColocalParent);
    // If the server finds a file at run time, agents ask the server for it. Only a reader of their replies can answer,
    // so requests are sent only when somebody reads.
    keys.onCreate(newColocalParent, factory.variableIndexFileName);
    if (records)
        records->onCreate(newColocalParent, factory.variableFetchFileName);
    const bool ownsRows = matchMeta->getMetaFlags() & MDFneedserializedisk;
    if (ownsRows || !records)
        matchAllocator.take(createRowAllocator(matchMeta.get()));
    if (!records)
        lookup.setMatchAllocator(matchAllocator.get());
    if (ownsRows)
        (records ? *records : keys).setMatches(*matchMeta, matchAllocator.get());
}

// ---- A run -------------------------------------------------------------------------------------------------------

void RemoteKeyedJoin::serializeConditions(MemoryBuffer &out)
{
    if (rootIndex && rootIndex->queryActivity()->runsChildQueries())
        rootIndex->queryActivity()->serializeConditions(out);
}

/// Writes what the agents' half of the join needs. If only the run knows the index, this includes the time and checksum
/// of the file.
void RemoteKeyedJoin::serializeExtra(MemoryBuffer &out)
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

void RemoteKeyedJoin::findDataFile()
{
    map = factory.map;
    if (records && factory.variableFetchFileName) {
        varDataFile.take(resolveLFNFlat(RtlText(helper.getFileName()).get(),
                                        helper.getFetchFlags() & FFdatafileoptional, factory.isActivityCodeSigned()));
        map.take(varDataFile ? varDataFile->getFileMap() : nullptr);
    }
}

void RemoteKeyedJoin::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    RemoteLookups::doStart(parentExtractSize, parentExtract, paused);
    findDataFile();
    keys.onStart(parentExtractSize, parentExtract);
    if (records)
        records->onStart(parentExtractSize, parentExtract);
    const QueryOptions &options = ctx->queryOptions();
    startLookups(parentExtractSize, parentExtract, paused,
                 records ? options.fullKeyedJoinPreload : options.keyedJoinPreload);
    recordsMissing = records.get();
    if (records && !isInputDone())
        startRecordThread();
}

void RemoteKeyedJoin::endThreads()
{
    if (records)
        records->onStop();
    if (std::exchange(hasRecordThread, false)) {
        keys.fireException(nullptr);
        recordThread.giveUp();
        recordThread.join();
    }
    RemoteLookups::endThreads();
}

void RemoteKeyedJoin::reset()
{
    RemoteLookups::reset();
    if (records)
        records->onReset();
    groups.reset();
    arrived.clear();
    numLeft = 0;
    varDataFile.clear();
    map.clear();
}

bool RemoteKeyedJoin::fireException(IException *e)
{
    if (records)
        records->fireException(e);
    return keys.fireException(e);
}

void RemoteKeyedJoin::gatherStats(CRuntimeStatisticCollection &merged) const
{
    RemoteLookups::gatherStats(merged);
    if (records)
        records->gatherStats(merged);
}

// ---- Left rows ---------------------------------------------------------------------------------------------------

void RemoteKeyedJoin::lookUp(const void *takenRow)
{
    quirnmem::OwnedRow left(takenRow);
    const uint64_t token = groups.queryNextToken();
    wrapped([&] { lookup.find(left.get(), token); });
    if (lookup.hasSeveralKeys())
        lookup.joinFiles(); // so that agents are asked once about the row, not once for each file
    unsigned pending = 0;
    for (const KeyedLookup::Part &part : lookup.parts)
        pending += part.partNo ? 1 : numChannels;
    if (records && lookup.isReadHere) { // the keys lead to records
        quirnmem::RowArray none;
        groups.add(std::move(left), pending + 1, none, 0);
        injectMatches(token);
    } else if (groups.add(std::move(left), pending, lookup.matches, lookup.found.candidates) && !pending) {
        wake(keys);
    }
    const SentRow &input = lookup.queryInput();
    for (const KeyedLookup::Part &part : lookup.parts) {
        REQUIRE(part.subFile + part.numFiles - 1 <= UINT16_MAX);
        input.writeEntry(keys, part.partNo, part.subFile, KeyedJoinQuestion{uint16_t(part.numFiles), token},
                         input.isFixedSize());
    }
}

void RemoteKeyedJoin::processEOG()
{
    if (meta.isGrouped() && groups.addEnd())
        wake(keys);
}

/// Sends what was written, because the consumer may wait for it before it allows more.
void RemoteKeyedJoin::processPause()
{
    keys.flush();
    if (records)
        wake(keys); // the reader of the keys then does the same
}

const void *RemoteKeyedJoin::makeHeader(const KeyedJoinHeader &header) const
{
    void *row = ctx->queryRowManager().allocate(sizeof(header), activityId);
    memcpy(row, &header, sizeof(header));
    return row;
}

void RemoteKeyedJoin::injectMatches(uint64_t token)
{
    Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
    while (lookup.matches.length())
        result->append(lookup.matches.takeFirst());
    result->append(makeHeader({lookup.found.candidates, token, KeyedJoinHeader::noPart}));
    keys.injectResult(std::move(result));
}

/// Wakes the reader of this adaptor. It may be waiting for answers although the first group needs none. The message
/// ends the lookup of no group, and only makes the reader look again.
void RemoteKeyedJoin::wake(CRemoteResultAdaptor &reader)
{
    Owned<CRowArrayMessageResult> result(new CRowArrayMessageResult);
    result->append(makeHeader({0, 0, KeyedJoinHeader::noPart}));
    reader.injectResult(std::move(result));
}

// ---- Records -----------------------------------------------------------------------------------------------------

int RemoteKeyedJoin::RecordThread::run()
{
    try {
        owner.requestRecords(NotFound);
    } catch (...) {
        reportCurrent(owner);
    }
    return 0;
}

void RemoteKeyedJoin::startRecordThread()
{
    recordsMissing = false;
    hasRecordThread = true;
    records->setFlowControl(true);
    keys.setReaderSends(false); // the thread reads what the consumer asks for
    StringBuffer prefix("[");
    recordThread.start(ctx->getLogPrefix(prefix).append("] ").text(), true);
}

/// Asks for up to `most` records; NotFound means that there is no limit. Returns false if there are more.
bool RemoteKeyedJoin::requestRecords(unsigned most)
{
    for (; most; most -= most != NotFound) {
        const quirnmem::OwnedRow row(keys.nextRow());
        if (!row) {
            records->flush();
            records->senddone();
            return true;
        }
        const KeyedJoinHeader header = KeyedJoinHeader::of(row.get());
        if (!header.thisGroup)
            records->flush();
        if (!header.isEnd())
            requestRecord(header);
        else if (quirnmem::RowArray none; !header.thisGroup || groups.endLookup(header.thisGroup, header.fpos, none))
            wake(*records);
    }
    return false;
}

void RemoteKeyedJoin::requestRecord(KeyedJoinHeader key)
{
    if (!map) // the file is optional, and missing
        return;
    const unsigned partNo = findPart(*map, key.fpos);
    const quirnmem::OwnedRow left = groups.expectRecord(key);
    fetchInput.make([&](ARowBuilder &out) { return helper.extractFetchInput(out, left.get()); });
    fetchInput.writeEntry(*records, partNo, 0, key, fetchInput.isFixedSize());
}

// ---- Replies -----------------------------------------------------------------------------------------------------

LookedUpRow *RemoteKeyedJoin::nextLookedUp()
{
    numLeft += current && current->left;
    LookedUpRow *next = groups.queryComplete(current);
    if (puller.needsExpect(numLeft))
        puller.expect(numLeft, ahead.countInput(countJoined(), numLeft));
    REQUIRE(next || !allRead || groups.isEmpty());
    return next;
}

bool RemoteKeyedJoin::readMore()
{
    if (recordsMissing) { // there is no thread yet, because the input may be short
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
    // For an index, the end of the lookup follows the matches. A record is an answer by itself.
    if (header.isEnd() ? header.thisGroup != 0 : bool(records))
        groups.endLookup(header.thisGroup, header.isEnd() ? header.fpos : 0, arrived);
    return true;
}

} // namespace

IQuirnServerActivity *createRemoteKeyedJoin(IQuirnAgentContext *ctx,
                                            const CQuirnServerKeyedJoinActivityFactory &factory,
                                            IProbeManager *probeManager)
{
    return new RemoteKeyedJoin(ctx, factory, probeManager);
}
