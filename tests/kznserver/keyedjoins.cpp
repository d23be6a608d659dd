#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznserver/activity.h"
#include "platform/index/keycache.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/hints.h"
#include "platform/runtime/rowwriter.h"
#include "platform/threads/cpu.h"
#include "tests/kit/agents.h"
#include "tests/kit/datafile.h"
#include "tests/kit/helpers.h"
#include "tests/kit/indexes.h"
#include "tests/kit/joins.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"
#include "tests/kznserver/ids.h"

#include <map>
#include <numeric>
#include <thread>

// Joins to an index against the nested loop of the other joins, on random small inputs: with and without a data file,
// in the process and through agents, in all formats that travel between them.

namespace {

constexpr const char *keyLayout = "bigunsigned4 key; payload: unsigned4 id; bigunsigned8 place @fileposition";
constexpr const char *olderKeyLayout =
    "bigunsigned4 key; payload: string padding; unsigned4 id; bigunsigned8 place @fileposition";
constexpr const char *recordLayout = "string padding; unsigned4 id";

IOutputMetaData *metaOf(const char *text)
{
    static std::map<std::string, Owned<IOutputMetaData>> made;
    Owned<IOutputMetaData> &meta = made[text];
    if (!meta)
        meta.take(createRecordMeta(text));
    return meta.get();
}
const RtlRecord &recordOf(const char *text) { return *metaOf(text)->queryTypeInfo(); }

struct Wanted
{
    JoinCase join;
    bool isFull = false, isGrouped = false, isDynamic = false;
    bool isTextSent = false;             // what is sent for a left row has no fixed size
    const char *fields = "unsigned4 id"; // of the right side
    bool isIndexOptional = false, isDataFileOptional = false, hasIndexRead = false;
    unsigned highestId = 1000; // of the index read
    unsigned highestRight = 0; // id that the conditions on the index allow; 0: any
    uint64_t rowLimit = NoLimit64;
    unsigned copies = 0; // KJ... flags: what the join may leave out
    bool isSlow = false; // as lookups that wait for a disk are: others help
} wanted;
std::atomic<unsigned> numLookingUp{0}; // threads in a slow join
const std::thread::id reader = std::this_thread::get_id();
std::atomic<unsigned> numElsewhere{0}; // left rows that another thread looked up
std::atomic<unsigned> numInAll{0};     // left rows that were looked up

/// What the agents compare with, as a number or a text.
size32_t writeSent(ARowBuilder &out, const void *left)
{
    const uint32_t id = rowOf(left).id;
    if (wanted.isTextSent)
        return RtlRowWriter(out, recordOf("string id")).put(std::to_string(id)).finish();
    memcpy(out.row(), &id, sizeof(id));
    return sizeof(id);
}
Row readSent(const void *sent)
{
    if (wanted.isTextSent)
        return {unsigned(std::stoul(std::string(RtlDynRow(recordOf("string id"), sent).getText(0))))};
    return {idOf(sent)};
}

constexpr unsigned unfit = 9999; // id of a left row that cannot be looked up

struct KeyedJoin : CVundArgOf<IHVundKeyedJoinArg>
{
    KeyedJoin() : CVundArgOf(Owned<IOutputMetaData>(createTestMeta(joinLayout, wanted.isGrouped ? "|" : ""))) {}
    unsigned getJoinFlags() override
    {
        return wanted.join.flags | JFnewfilters | (wanted.isIndexOptional ? JFindexoptional : 0u) |
               (wanted.hasIndexRead ? JFindexfromactivity : 0u);
    }
    unsigned getAtMostLimit() override { return wanted.join.atmost; }
    unsigned getKeepLimit() override { return wanted.join.keep; }
    unsigned getMatchAbortLimit() override { return wanted.join.limit; }
    uint64_t getRowLimit() override { return wanted.rowLimit; }

    char *getIndexFileName() override { return wanted.hasIndexRead ? nullptr : rtlCopyText("index"); }
    IOutputMetaData *queryIndexRecordSize() override { return metaOf(keyLayout); }
    IOutputMetaData *queryIndexReadInputMeta() override
    {
        return metaOf(wanted.isTextSent ? "string id" : "unsigned4 id");
    }
    size32_t extractIndexReadInput(ARowBuilder &out, const void *left) override { return writeSent(out, left); }
    bool leftRowCanMatch(const void *left) override
    {
        if (wanted.isSlow) {
            numLookingUp += !numLookedUp;
            if (++numLookedUp % 32 == 0)
                sleepMs(1);
        }
        ++numInAll;
        numElsewhere += std::this_thread::get_id() != reader;
        if (rowOf(left).id == unfit)
            throwError(6, "unfit");
        return keyOf(rowOf(left).id) != 5;
    }
    void createSegmentMonitors(IIndexReadContext *filters, const void *sent) override
    {
        const unsigned key = keyOf(readSent(sent).id);
        if (wanted.highestRight) {
            FieldRanges ranges;
            REQUIRE(ranges.addIntegers(recordOf(keyLayout), "id", 0, wanted.highestRight));
            REQUIRE(ranges.addIntegers(recordOf(keyLayout), "key", key, key));
            return filters->append(recordOf(keyLayout), ranges);
        }
        const uint32_t stored = __builtin_bswap32(key);
        filters->append(FFnone, createValueFilter(recordOf(keyLayout), 0, sizeof(stored), &stored));
    }
    bool indexMatches(const void *sent, const void *keyRow, IVundIndexCallback *) override
    {
        return wanted.isFull || isMatch(readSent(sent), {unsigned(RtlDynRow(recordOf(keyLayout), keyRow).getUInt(1))});
    }
    unsigned getCopies() override { return wanted.copies; }
    IOutputMetaData *queryJoinFieldsMeta() override { return metaOf(wanted.fields); }
    size32_t extractJoinFields(ARowBuilder &out, const void *row, IVundIndexCallback *) override
    {
        return writeFields(out,
                           unsigned(RtlDynRow(recordOf(wanted.isFull ? recordLayout : keyLayout), row).getUInt(1)));
    }
    size32_t createDefaultRight(ARowBuilder &out) override { return writeFields(out, missingRight.id); }

    bool diskAccessRequired() override { return wanted.isFull; }
    char *getFileName() override { return rtlCopyText("file"); }
    unsigned getFetchFlags() override { return wanted.isDataFileOptional ? FFdatafileoptional : 0u; }
    IOutputMetaData *queryDiskRecordSize() override { return metaOf(recordLayout); }
    IOutputMetaData *queryFetchInputMeta() override { return queryIndexReadInputMeta(); }
    size32_t extractFetchInput(ARowBuilder &out, const void *left) override { return writeSent(out, left); }
    bool fetchMatches(const void *sent, const void *record) override
    {
        return isMatch(readSent(sent), {unsigned(RtlDynRow(recordOf(recordLayout), record).getUInt(1))});
    }

    size32_t transform(ARowBuilder &out, const void *left, const void *right, uint64_t, unsigned counter) override
    {
        const Row match = readFields(right);
        if (match.id != missingRight.id && wanted.join.isSkipped(match))
            return 0;
        return write(out, joined(rowOf(left), match, counter, match.id == missingRight.id ? 1 : 3));
    }
    size32_t transformOnFail(ARowBuilder &out, const void *left, const void *right, uint64_t, IException *e) override
    {
        REQUIRE(e->errorCode() == 1434);
        return write(out, joined(rowOf(left), readFields(right), 0, 7));
    }
    size32_t transformGroup(ARowBuilder &out, const void *left, const void *firstRight, unsigned count,
                            const void **rows) override
    {
        Row row = rowOf(left);
        if (!count)
            row = joined(row, readFields(firstRight), 0, 1);
        for (unsigned i = 0; i < count; ++i)
            row = joined(row, readFields(rows[i]), 0, 3);
        return write(out, row);
    }

    static size32_t write(ARowBuilder &out, Row row)
    {
        memcpy(out.row(), &row, sizeof row);
        return sizeof row;
    }
    static size32_t writeFields(ARowBuilder &out, unsigned id)
    {
        const RtlRecord &record = recordOf(wanted.fields);
        if (!strcmp(wanted.fields, "unsigned4 id"))
            return RtlRowWriter(out, record).put(uint64_t(id)).finish();
        if (!strcmp(wanted.fields, "string text"))
            return RtlRowWriter(out, record).put(std::string(id % 7, '0') + std::to_string(id)).finish();
        const Owned<IEngineRowAllocator> allocator(out.queryAllocator()->getChildAllocator(metaOf("unsigned4 id")));
        RtlLinkedDatasetBuilder children(allocator.get());
        for (unsigned child : {id, id + 1}) {
            RtlDynamicRowBuilder builder(allocator.get());
            children.append(builder.finish(RtlRowWriter(builder, recordOf("unsigned4 id")).put(child).finish()));
        }
        const size32_t count = children.count();
        return RtlRowWriter(out, record).putRows(count, children.linkRows()).finish();
    }
    static Row readFields(const void *fields)
    {
        const RtlDynRow row(recordOf(wanted.fields), fields);
        if (!strcmp(wanted.fields, "unsigned4 id"))
            return {unsigned(row.getUInt(0))};
        if (!strcmp(wanted.fields, "string text"))
            return {unsigned(std::stoul(std::string(row.getText(0))))};
        size32_t count;
        const byte **rows = row.queryRows(0, count);
        REQUIRE(count == 2 && idOf(rows[1]) == idOf(rows[0]) + 1);
        return {idOf(rows[0])};
    }
    unsigned numLookedUp = 0;
};
constexpr std::initializer_list<const char *> fieldFormats{"unsigned4 id", "string text", "dataset{unsigned4 id} ids"};

/// Brings the index, and leaves some of it out.
struct IndexRead : CVundArgOf<IHVundIndexReadArg>
{
    IndexRead() : CVundArgOf(metaOf("unsigned4 id")) {}
    char *getFileName() override { return rtlCopyText("index"); }
    IOutputMetaData *queryDiskRecordSize() override { return metaOf(keyLayout); }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        filters->append(FFnone,
                        createFieldFilter(recordOf(keyLayout), ("id=.." + std::to_string(wanted.highestId)).c_str()));
    }
    size32_t transform(ARowBuilder &, const void *) override { return 0; }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }
};

/// Its rows need no row memory when the join looks at each of them once.
struct CopyKeyedLeft : CVundArgOf<IHVundProjectArg>
{
    CopyKeyedLeft() : CVundArgOf(Owned<IOutputMetaData>(createTestMeta(joinLayout, wanted.isGrouped ? "|" : ""))) {}
    size32_t transform(ARowBuilder &out, const void *row) override { return KeyedJoin::write(out, rowOf(row)); }
};

// ---- Files -------------------------------------------------------------------------------------------------------

struct Way // to get the matches
{
    unsigned numParts, numChannels;
    bool throughAgents = false, isSimple = true, isSmall = false;
};
constexpr std::initializer_list<Way> ways{{1, 1},
                                          {1, 2},
                                          {1, 1, false, false},
                                          {1, 1, true},
                                          {3, 1, false},
                                          {7, 2, false},
                                          {7, 7, false},
                                          {7, 2, false, true, true},
                                          {3, 3, false, false, true}};

class KeyedJoins : public NodeTest
{
protected:
    KeyedJoins() { wanted = {}; }
    ~KeyedJoins() override
    {
        mtu_size = mtuBefore;
        minPayloadSize = payloadBefore;
        indexReadChunkSize = chunkBefore;
        continuationCompressThreshold = compressBefore;
        simpleLocalKeyedJoins = true;
        useMemoryMappedIndexes = false;
    }

    /// Returns the rows in the order in which matches with the same key are found. Every second file has another
    /// layout. If agents read several parts, the rows of a key are in all files. Otherwise only the first file has
    /// several parts, and each key is in one file.
    Rows createFiles(Rows right, const Way &way, unsigned numFiles = 1)
    {
        const unsigned numParts = way.numParts;
        const bool areKeysInAll = numParts > 1 && !way.isSmall;
        std::vector<std::string> parts(numParts);
        std::vector<uint64_t> positions;
        for (unsigned i = 0; i < right.size(); ++i) {
            const unsigned part = i * 5 % numParts; // not in the index's order
            MemoryBuffer record;
            RtlBufferRowBuilder builder(record);
            builder.finish(
                RtlRowWriter(builder, recordOf(recordLayout)).put(std::string(i % 3, 'x')).put(right[i].id).finish());
            positions.push_back(LocalPositionFlag | uint64_t(part) << 48 | parts[part].size());
            parts[part].append(reinterpret_cast<const char *>(record.toByteArray()), record.length());
        }
        package->files["file"].take(writeDataFile(directory, parts).detach());

        std::vector<size_t> order(right.size());
        std::iota(order.begin(), order.end(), 0u);
        std::stable_sort(order.begin(), order.end(),
                         [&](size_t a, size_t b) { return keyOf(right[a].id) < keyOf(right[b].id); });
        std::vector<std::vector<std::string>> keys(numFiles);
        std::vector<Rows> rowsOf(numFiles);
        for (size_t i : order) {
            const unsigned file = (areKeysInAll ? right[i].id * 7 : keyOf(right[i].id)) % numFiles;
            rowsOf[file].push_back(right[i]);
            const bool isOlder = file % 2;
            MemoryBuffer row;
            RtlBufferRowBuilder builder(row);
            RtlRowWriter writer(builder, recordOf(isOlder ? olderKeyLayout : keyLayout));
            writer.put(keyOf(right[i].id));
            if (isOlder)
                writer.put("older");
            builder.finish(writer.put(right[i].id).put(positions[i]).finish());
            keys[file].emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
        }
        Owned<IResolvedFileCreator> index(createResolvedFile("all", nullptr, true));
        for (unsigned file = numFiles; file--;) {
            const TestIndex made(file % 2 ? olderKeyLayout : keyLayout, keys[file]);
            index->addSubFile(made.write(directory, file && !areKeysInAll ? 1 : numParts, way.isSmall).get());
        }
        package->files["index"].take(index.detach());

        Rows found;
        for (unsigned part = 0; part < numParts; ++part)
            for (unsigned file = numFiles; file--;) {
                const Rows &rows = rowsOf[file];
                found.insert(found.end(), rows.begin() + long(rows.size() * part / numParts),
                             rows.begin() + long(rows.size() * (part + 1) / numParts));
            }
        return found;
    }

    /// `more`: changes the graph before it runs.
    std::string run(
        const std::string &left, const Way &way, const std::function<void(TestGraph &)> &more = [](TestGraph &) {})
    {
        const VundActivityKind kind = wanted.join.kind;
        simpleLocalKeyedJoins = way.isSimple;
        std::vector<EngineActivity> remote{{7, kind, make<KeyedJoin>}};
        std::string activities = "<Activity id='1' kind='inlinetable'>", inputs = "1";
        activities += areLeftDelayed ? "<hint name='hasrowlatency' value='1'/></Activity>" : "</Activity>";
        if (areLeftCopied) {
            activities += "<Activity id='3' kind='project' in='1'/>";
            inputs = "3";
        }
        if (wanted.hasIndexRead) {
            remote.push_back({2, VAKindexread, make<IndexRead>});
            activities += "<Activity id='2' kind='indexread'/>";
            inputs += ",2";
        }
        LocalAgents agents(remote, *package, wanted.isDynamic, way.numChannels);
        activities += "<Activity id='7' kind='" + std::to_string(kind) + "' in='" + inputs + "' local='" +
                      std::to_string(agentChannel != 0) + "'/>" + behind;
        if (isChildQuery)
            activities =
                "<Activity id='10' kind='sideeffect'/><ChildQuery id='20' of='10'>" + activities + "</ChildQuery>";
        TestGraph graph(activities.c_str());
        graph.rows(1, joinLayout, left.c_str())
            .helper(3, make<CopyKeyedLeft>)
            .helper(7, make<KeyedJoin>)
            .files(*package, wanted.isDynamic, agentChannel);
        if (wanted.hasIndexRead)
            graph.helper(2, make<IndexRead>);
        graph.options().disableLocalOptimizations = way.throughAgents;
        more(graph);
        return graph.run();
    }
    /// With each way, for joins to the index alone and to the data file.
    void forAllWays(const std::function<void(const Way &)> &check)
    {
        const Wanted before = wanted;
        for (const Way &way : ways)
            for (bool isFull : {false, true}) {
                SCOPED_TRACE(std::to_string(way.numParts) + " parts, " + std::to_string(way.numChannels) + " channels" +
                             (way.throughAgents ? ", forced" : "") + (way.isSimple ? "" : ", not simple") +
                             (isFull ? ", full" : ", half"));
                wanted = before;
                wanted.isFull = isFull;
                check(way);
            }
    }

    std::string behind = "<Activity id='8' kind='workunitwrite' in='7'/>"; // the join
    bool isChildQuery = false, areLeftCopied = false, areLeftDelayed = false;
    unsigned agentChannel = 0; // whose agent runs the graph
    const Owned<TestPackage> package{new TestPackage};
    const unsigned mtuBefore = mtu_size, payloadBefore = minPayloadSize, chunkBefore = indexReadChunkSize;
    const uint64_t compressBefore = continuationCompressThreshold;
};

TEST_F(KeyedJoins, DoWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKkeyedjoin, VAKkeyeddenormalize, VAKkeyeddenormalizegroup})
        for (unsigned type : {0u, 0u + JFleftouter, 0u + JFleftonly})
            for (int i = 0; i < 25 && !HasFatalFailure(); ++i) {
                wanted = {};
                JoinCase &join = wanted.join;
                join.kind = kind;
                join.flags = type | random.oneOf({0u, 0u, 0u + JFtransformMaySkip, 0u + JFtransformmatchesleft}) |
                             random.oneOf({0u, 0u + JFonfail, 0u + JFmatchAbortLimitSkips}) |
                             random.oneOf({0u, 0u + JFcountmatchabortlimit});
                join.keep = random.oneOf({0u, 0u, 1u, 2u});
                join.limit = random.oneOf({0u, 0u, 1u, 3u});
                join.atmost = random.oneOf({0u, 0u, 1u, 2u, 4u});
                wanted.isFull = random.below(2);
                if (wanted.isFull)
                    join.flags |= JFfetchMayFilter;
                wanted.isDynamic = random.below(4) == 0;
                wanted.isTextSent = random.below(2);
                wanted.fields = random.oneOf(fieldFormats);
                wanted.hasIndexRead = random.below(4) == 0;
                wanted.highestRight = random.oneOf({0u, 45u, 1000u});

                mtu_size = random.oneOf({mtuBefore, 300u});
                minPayloadSize = random.oneOf({payloadBefore, 30u});
                indexReadChunkSize = random.oneOf({chunkBefore, 1u, 60u});
                continuationCompressThreshold = random.oneOf({0u, 1u, 1024u});
                preabortKeyedJoinsThreshold = random.oneOf({0u, 100u});

                wanted.copies = wanted.isTextSent ? 0 : random.oneOf({0u, 0u + KJcopiesinput});
                const bool areAllAccepted = random.below(2);
                if (areAllAccepted)
                    wanted.copies |= KJacceptsall;

                Groups left{random.rows()};
                if (random.below(3) == 0)
                    left = {random.rows(), random.rows(), random.rows()};
                std::erase_if(left, [](const Rows &group) { return group.empty(); });
                wanted.isGrouped = left.size() > 1;
                Rows right = random.rows();
                if (areAllAccepted) { // then isMatch is always true
                    for (Rows &group : left)
                        for (Row &row : group)
                            row.id += 1 - row.id % 5;
                    for (Row &row : right)
                        row.id += 1 - row.id % 5;
                }
                const Way way = random.oneOf(ways);
                const unsigned numFiles = random.oneOf({1u, 1u, 2u, 4u});
                Rows found = createFiles(right, way, numFiles);
                useMemoryMappedIndexes = i % 3;
                areLeftCopied = i % 2;
                areLeftDelayed = i % 4 < 2;

                std::erase_if(found, [&](Row row) { // helper says so
                    return keyOf(row.id) == 5 || (wanted.highestRight && row.id > wanted.highestRight);
                });
                std::string expected = joinNested(join, left, found);
                if (!expected.starts_with("ERROR")) // just enough
                    wanted.rowLimit = uint64_t(std::count(expected.begin(), expected.end(), ','));
                std::string result = run(textOf(left), way);
                if (result.starts_with("ERROR 1434: More than " + std::to_string(join.limit) +
                                       " match candidates in keyed join 7 for row <id>"))
                    result = "ERROR 1408";
                ASSERT_EQ(result, expected)
                    << i << ": kind " << kind << " flags " << std::hex << join.flags << std::dec << " keep "
                    << join.keep << " atmost " << join.atmost << " limit " << join.limit
                    << (wanted.isFull ? " full" : " half") << " dynamic " << wanted.isDynamic << " text "
                    << wanted.isTextSent << " files " << numFiles << " fields " << wanted.fields << " read "
                    << wanted.hasIndexRead << " up to " << wanted.highestRight << " chunk " << indexReadChunkSize
                    << " mtu " << mtu_size << " parts " << way.numParts << " channels " << way.numChannels << " simple "
                    << way.isSimple << " agents " << way.throughAgents << "\nleft " << textOf(left) << "\nright "
                    << textOf({right});
            }
}

TEST_F(KeyedJoins, OfLongInputsKeepOrderAndGroups)
{
    Random random;
    Rows right(14);
    for (Row &row : right)
        row.id = 10 + random.below(50);
    Rows found = right;
    std::erase_if(found, [&](Row row) { return keyOf(row.id) == 5; }); // helper says so
    areLeftCopied = true;
    for (const JoinCase &join : {JoinCase{VAKkeyedjoin, JFleftouter}, JoinCase{VAKkeyeddenormalize},
                                 JoinCase{VAKkeyedjoin, JFmatchAbortLimitSkips, 0, 0, 3}})
        for (const size_t numGroups : {1, 400}) {
            wanted.isSlow = !wanted.isSlow;
            numLookingUp = 0;
            wanted.join = join;
            wanted.isGrouped = numGroups > 1;
            createFiles(right, {1, 1}, wanted.isGrouped ? 3 : 1);
            Groups left(numGroups);
            for (unsigned i = 0; i < 9000; ++i)
                left[i * numGroups / 9000].push_back({random.below(90)});
            EXPECT_EQ(run(textOf(left), {1, 1}), joinNested(join, left, found));
            EXPECT_TRUE(!wanted.isSlow || numLookingUp > 1 || getAffinityCpus() == 1);
            EXPECT_EQ(run(textOf(left), {1, 1}, [](TestGraph &graph) { graph.failure(1, 5, "broken"); }),
                      "ERROR 5: broken");
        }
}

Rows rowsWithKeys(unsigned first, unsigned last)
{
    Rows rows;
    for (unsigned key = first; key <= last; ++key)
        rows.push_back({key * 10 + 1});
    return rows;
}

TEST_F(KeyedJoins, CountTheRowsOfTheirRun)
{
    wanted.join.kind = VAKkeyedjoin;
    forAllWays([&](const Way &way) {
        createFiles(rowsWithKeys(1, 4), way);
        wanted.rowLimit = 3;
        EXPECT_EQ(run("12,0; 22,0; 32,0", way), "12,1113; 22,2113; 32,3113");
        wanted.rowLimit = 2;
        EXPECT_THAT(run("12,0; 22,0; 32,0", way), testing::HasSubstr("Row limit exceeded"));
    });
}

TEST_F(KeyedJoins, GiveALoopWhatTheyGiveOneAfterAnother)
{
    struct ReadRows : CVundArgOf<IHVundLocalResultReadArg>
    {
        ReadRows() : CVundArgOf(metaOf(joinLayout)) {}
        unsigned querySequence() override { return 1; }
    };
    struct WriteRows : CVundArgOf<IHVundLocalResultWriteArg>
    {
        WriteRows() : CVundArgOf(metaOf(joinLayout)) {}
        unsigned querySequence() override { return 0; }
    };
    struct ThreeTimes : CVundArgOf<IHVundLoopArg>
    {
        ThreeTimes() : CVundArgOf(metaOf(joinLayout)) {}
        int getIterationCount() override { return 3; }
    };
    wanted.join.kind = VAKkeyedjoin;
    const Way way{1, 1};
    const std::string left = "12,0; 22,0; 62,0";
    createFiles({{11}, {16}, {21}, {31}}, way); // the first row has two matches, the last one has none
    for (const unsigned most : {4, 5, 9}) {     // rows of an iteration; the third has nine
        wanted.rowLimit = NoLimit64;
        std::string expected = left;
        for (int i = 0; i < 3; ++i)
            expected = run(expected, way);
        wanted.rowLimit = most;
        LocalAgents agents({}, *package, false, 1);
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='loopcount' in='1' _loopid='20'/>"
                        "<ChildQuery id='20' of='2'><Activity id='21' kind='localresultread' _graphId='20'/>"
                        "<Activity id='7' kind='keyedjoin' in='21'/>"
                        "<Activity id='29' kind='localresultwrite' in='7' _graphId='20'/></ChildQuery>"
                        "<Activity id='9' kind='workunitwrite' in='2'/>");
        graph.rows(1, joinLayout, left.c_str()).helper(2, make<ThreeTimes>).helper(7, make<KeyedJoin>);
        graph.helper(21, make<ReadRows>).helper(29, make<WriteRows>).files(*package, false, 0);
        const std::string rows = graph.run();
        if (most == 9) {
            EXPECT_EQ(rows, expected);
            EXPECT_THAT(graph.statistics(), testing::HasSubstr("a7:NumIndexAccepted=34\n")); // of two runs
        } else
            EXPECT_THAT(rows, testing::HasSubstr("Row limit exceeded"));
    }
}

TEST_F(KeyedJoins, LookFewRowsUpWithoutAThreadUnlessTheyAreDelayed)
{
    wanted.join.kind = VAKkeyedjoin;
    forAllWays([&](const Way &way) {
        createFiles(rowsWithKeys(1, 4), way);
        for (bool isDelayed : {false, true}) {
            areLeftDelayed = isDelayed;
            numElsewhere = 0;
            EXPECT_EQ(run("12,0; 22,0; 32,0", way), "12,1113; 22,2113; 32,3113");
            EXPECT_TRUE(isDelayed || !numElsewhere);
        }
    });
}

TEST_F(KeyedJoins, PassFailuresOn)
{
    wanted.join.kind = VAKkeyedjoin;
    forAllWays([&](const Way &way) {
        createFiles(rowsWithKeys(1, 4), way);
        auto fail = [](TestGraph &graph) { graph.failure(1, 5, "broken"); };
        EXPECT_EQ(run("12,0; 22,0", way, fail), "ERROR 5: broken");
        EXPECT_EQ(run("", way, fail), "ERROR 5: broken");
    });
}

struct FirstRows : CVundArgOf<IHVundFirstNArg>
{
    FirstRows(IOutputMetaData *format, uint64_t limit) : CVundArgOf(format), limit(limit) {}
    uint64_t getLimit() override { return limit; }
    const uint64_t limit;
};

TEST_F(KeyedJoins, FailWhenItIsTheTurnOfTheRow)
{
    wanted.join.kind = VAKkeyedjoin;
    wanted.isSlow = true;
    createFiles(rowsWithKeys(1, 4), {1, 1});
    behind = "<Activity id='9' kind='firstn' in='7'/><Activity id='8' kind='workunitwrite' in='9'/>";
    for (const unsigned place : {0, 40, 64, 500, 511, 512, 2999}) {
        std::string left;
        for (unsigned i = 0; i < 3000; ++i)
            left += (i ? "; " : "") + std::to_string(i == place ? unfit : 12) + ",0";
        for (const unsigned limit : {place, place + 1}) {
            auto first = [&](TestGraph &graph) {
                graph.helper(9, [=] { return new FirstRows(metaOf(joinLayout), limit); });
            };
            const std::string rows = run(left, {1, 1}, first);
            if (limit == place)
                EXPECT_EQ(std::count(rows.begin(), rows.end(), ','), place);
            else
                EXPECT_EQ(rows, "ERROR 6: unfit (in keyedjoin 7)");
        }
    }
}

TEST_F(KeyedJoins, NeedTheirFilesUnlessTheyAreOptional)
{
    wanted.join = {VAKkeyedjoin, JFleftouter};
    for (bool isDynamic : {false, true})
        forAllWays([&](const Way &way) {
            wanted.isDynamic = isDynamic;
            createFiles(rowsWithKeys(1, 4), way);
            const std::string file = wanted.isFull ? "file" : "index";
            package->files.erase(file);
            wanted.isIndexOptional = wanted.isDataFileOptional = true;
            EXPECT_EQ(run("12,0; 22,0", way), "12,9901; 22,9901");
            wanted.isIndexOptional = wanted.isDataFileOptional = false;
            if (isDynamic) {
                EXPECT_EQ(run("12,0; 22,0", way), "ERROR 1410: No file " + file);
            }
        });
}

TEST_F(KeyedJoins, FindOnAnAgentWhatItsChannelHas)
{
    wanted.join.kind = VAKkeyedjoin;
    const Way way{4, 2};
    for (bool isFull : {false, true}) {
        wanted.isFull = isFull;
        createFiles(rowsWithKeys(1, 4), way); // one row in each part
        agentChannel = 1;
        EXPECT_EQ(run("12,0; 22,0; 32,0; 42,0", way), "12,1113; 32,3113");
        agentChannel = 2;
        EXPECT_EQ(run("12,0; 22,0; 32,0; 42,0", way), "22,2113; 42,4113");
    }
}

TEST_F(KeyedJoins, MayBeLeftEarly)
{
    wanted.join.kind = VAKkeyedjoin;
    wanted.isSlow = true;
    behind = "<Activity id='9' kind='firstn' in='7'/><Activity id='8' kind='workunitwrite' in='9'/>";
    std::string left = "12,0";
    for (unsigned i = 1; i < 3000; ++i)
        left += "; " + std::to_string(i % 4 * 10 + 12) + ",0";
    forAllWays([&](const Way &way) {
        createFiles(rowsWithKeys(1, 4), way);
        auto first = [](TestGraph &graph) { graph.helper(9, [] { return new FirstRows(metaOf(joinLayout), 2); }); };
        EXPECT_EQ(run(left, way, first), "12,1113; 22,2113");
        auto many = [](TestGraph &graph) { graph.helper(9, [] { return new FirstRows(metaOf(joinLayout), 1000); }); };
        const std::string rows = run(left, way, many); // while others look ahead
        EXPECT_EQ(std::count(rows.begin(), rows.end(), ';'), 999);
    });
}

struct PageOfRows : FirstRows
{
    explicit PageOfRows(unsigned skipped) : FirstRows(metaOf(joinLayout), 50), skipped(skipped) {}
    uint64_t getSkip() override { return skipped; }
    const unsigned skipped;
};

TEST_F(KeyedJoins, LookUpHardlyMoreThanAPageNeeds)
{
    wanted.join = {VAKkeyedjoin, JFleftonly};
    std::string left = "12,0"; // every fifth row has no match
    for (unsigned i = 1; i < 3000; ++i)
        left += "; " + std::to_string(i % 10 * 10 + 12) + ",0";
    forAllWays([&](const Way &way) {
        createFiles(rowsWithKeys(2, 10), way);
        const unsigned skipped = wanted.isFull ? 300 : 0;
        // The limit is known to the join itself, but not behind a project if the reader takes a few rows at a time.
        for (const std::string changed : {"7", "6"}) {
            behind = (changed == "6" ? "<Activity id='6' kind='project' in='7'/>" : "") +
                     ("<Activity id='9' kind='firstn' in='" + changed + "'/>") +
                     "<Activity id='8' kind='workunitwrite' in='9'/>";
            numInAll = 0;
            const std::string rows = run(left, way, [=](TestGraph &graph) {
                graph.helper(6, make<CopyKeyedLeft>).helper(9, [=] { return new PageOfRows(skipped); });
            });
            EXPECT_EQ(std::count(rows.begin(), rows.end(), ';'), 49);
            constexpr unsigned runs = 2, leftOfRow = 5;
            EXPECT_LE(numInAll, runs * leftOfRow * (skipped + 50) * (changed == "7" ? 1.25 : 2.5));
        }
    });
}

/// Evaluates its child query many times.
class ManyQueries : public CQuirnServerActivity
{
public:
#ifdef __SANITIZE_THREAD__ // which takes a megabyte for each run
    static constexpr unsigned numRuns = 120;
#else
    static constexpr unsigned numRuns = 300;
#endif

    ManyQueries(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                std::function<void(unsigned)> prepare)
        : CQuirnServerActivity(ctx, factory, probeManager), prepare(std::move(prepare))
    {
    }
    void execute(unsigned size, const byte *extract) override
    {
        start(size, extract, false);
        Owned<IVundChildGraph> child(ctx->queryCodeContext()->resolveChildQuery(20, nullptr));
        memsize_t used = 0;
        for (unsigned i = 0; i < numRuns; ++i) {
            prepare(i);
            Owned<IOxtGraphResults>(child->evaluate(0, nullptr));
            if (i == 100)
                used = ctx->queryRowManager().getMemoryUsage();
        }
        EXPECT_LE(ctx->queryRowManager().getMemoryUsage(), used + (2 << 20));
        stop();
    }
    void stopSink(unsigned) override { stop(); }
    const void *nextRow() override { return nullptr; }

private:
    const std::function<void(unsigned)> prepare;
};

TEST_F(KeyedJoins, RunThousandsOfTimesInARequest)
{
    wanted.join.kind = VAKkeyedjoin;
    isChildQuery = true;
    forAllWays([&](const Way &way) {
        wanted.isDynamic = way.numChannels > 1; // then every other run finds another index
        createFiles(rowsWithKeys(2, 2), way);
        const auto less = package->files;
        createFiles(rowsWithKeys(1, 4), way);
        const auto all = package->files;
        const auto choose = [&](unsigned i) { package->files = wanted.isDynamic && i % 2 ? less : all; };
        const std::string found = run("12,0; 22,0", way, [&](TestGraph &graph) {
            graph.activity(
                10, [&](auto... arguments) { return new ManyQueries(arguments..., choose); }, true);
        });
        std::string expected;
        for (unsigned i = 0; i < ManyQueries::numRuns; ++i)
            expected += wanted.isDynamic && i % 2 ? "22,2113" : "12,1113; 22,2113";
        EXPECT_EQ(found, expected);
    });
}

} // namespace
