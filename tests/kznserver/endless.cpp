// Work that would go on for minutes ends with the run that it is for: in the process, on the reader's thread for an
// agent, and on an agent's worker.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/fileagent.h"
#include "tests/kit/helpers.h"
#include "tests/kit/memoryfile.h"
#include "tests/kit/package.h"
#include "tests/kit/soon.h"
#include "tests/kznserver/ids.h"

#include <gmock/gmock.h>

using testing::StartsWith;

namespace endlesswork {
namespace {

// Gives activities far more work than the limit allows and checks that each run ends soon with the
// error of the time limit. runWithLimit() sets a Limit for the current thread, and the work has to
// ask it again and again, since nothing stops a thread from outside. The first test has loops that
// yield no rows, so the check must lie inside the activity; the second has rows that are slow to
// make; the third reads files without an end, in the process and through agents, and also waits
// for the agents to finish.
constexpr unsigned limitMs = 300;

/// Of the work of a thread, and of those that help it.
class Limit final : public IRunCheck
{
public:
    void checkAbort() override
    {
        // Throws on each call once the time is up, so a caller that asks again after the first
        // error gets it again.
        if (timer.elapsedMs() > limitMs)
            throwError(errorTimeLimit, "The time is up");
    }

private:
    // Starts when the Limit is made and is not changed afterwards, so helping threads can read it
    // without a lock.
    const ElapsedTimer timer{};
};

// Returns what the run gave as text, which for a failed run begins with ERROR and the code. The
// graph is built by the caller, so its construction does not count against the limit.
std::string runWithLimit(TestGraph &graph)
{
    const ElapsedTimer timer;
    Limit limit;
    // Declared after the limit that it points to, and so destroyed before it.
    RunScope run(&limit);
    const std::string outcome = graph.run();
    EXPECT_LT(timer.elapsedMs(), soonMs);
    return outcome;
}

// ---- Activities --------------------------------------------------------------------------------------------------

constexpr uint64_t many = 200000, endless = uint64_t(1) << 40;

// Rows with the numbers from 0 on. With many there are 200000 distinct ids, few enough to be held
// in memory but 40 billion pairs when joined with themselves. With endless there are 2 to the
// 40th. With dropsAll no row ever leaves the table, so its own loop has to check the limit.
template <uint64_t count, bool dropsAll = false> struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(idMeta()) {}
    uint64_t getRowCount() override { return count; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return dropsAll ? 0 : writeId(out, unsigned(i)); }
};

/// All rows have one key, and no two match.
struct OneKey : ICompare, IHash
{
    int docompare(const void *, const void *) const override { return 0; }
    unsigned hash(const void *) const override { return 1; }
} oneKey;
struct ById : ICompare
{
    int docompare(const void *left, const void *right) const override
    {
        // Gives -1, 0 or 1: for ids 3 and 5 the first test holds, and otherwise the comparison
        // yields 1 for a greater id and 0 for an equal one.
        return idOf(left) < idOf(right) ? -1 : idOf(left) > idOf(right);
    }
} byId;
struct Slowly : ICompare
{
    int docompare(const void *left, const void *right) const override
    {
        // Spins for 20 microseconds, since a sleep could last much longer. A sort needs at least
        // 199999 comparisons for 200000 rows, about 4 seconds of comparing even if they are in
        // order already, so it cannot be done within the limit.
        for (const ElapsedTimer timer; timer.elapsedNs() < 20000;) {
        }
        return byId.docompare(left, right);
    }
} slowly;

// No pair matches, so the join hands no row on, and whoever reads from it gets no chance to check
// the time.
template <class Arg> struct Matchless : CVundArgOf<Arg>
{
    Matchless() : CVundArgOf<Arg>(idMeta()) {}
    unsigned getJoinFlags() override { return JFmanylookup; }
    bool match(const void *, const void *) override { return false; }
};
// Equal keys on both sides make all rows one group: 200000 by 200000 pairs to try, each of them
// refused by match.
template <class Arg> struct OfOneKey : Matchless<Arg>
{
    ICompare *queryLeftCompare() override { return &oneKey; }
    ICompare *queryRightCompare() override { return &oneKey; }
    ICompare *queryLeftRightCompare() override { return &oneKey; }
};
struct Lookup : OfOneKey<IHVundHashJoinArg>
{
    IHash *queryLeftHash() override { return &oneKey; }
    IHash *queryRightHash() override { return &oneKey; }
};
// The keys are all equal, but the range asks for a distance of exactly 1 while the comparison
// below gives 0 for any two rows. So every candidate is tried and none fits.
struct Distant : CVundArgOf<IHVundNWayMergeJoinArg>
{
    Distant() : CVundArgOf(idMeta()) {}
    unsigned getJoinFlags() override { return MJFhasrange; }
    ICompare *queryRowCompare() override { return &oneKey; }
    ISteppingMeta *queryStepping() override { return &stepping; }
    void getRange(unsigned, int64_t &low, int64_t &high) override { low = high = 1; }
    struct Stepping : RtlSteppingMeta, IRangeCompare
    {
        Stepping() : RtlSteppingMeta(*idMeta()->queryTypeInfo(), "id") {}
        // Returns the object itself, which is a member of the helper and lives as long as that
        // does.
        IRangeCompare *queryRangeCompare() override { return this; }
        int docompare(const void *, const void *, unsigned) const override { return 0; }
    } stepping;
};
struct None : CVundArgOf<IHVundFilterArg>
{
    None() : CVundArgOf(idMeta()) {}
    // Refuses the endless rows one after another, so the filter keeps pulling and never returns
    // one.
    bool accepts(const void *) override { return false; }
};
struct Sort : CVundArgOf<IHVundSortArg>
{
    Sort() : CVundArgOf(idMeta()) {}
    ICompare *queryRowCompare() override { return &slowly; }
};
struct DedupAll : CVundArgOf<IHVundDedupArg>
{
    DedupAll() : CVundArgOf(idMeta()) {}
    // No row equals another, so all are kept, and each new one has to be compared with those
    // before it: about 20 billion comparisons for 200000 rows.
    bool matches(const void *, const void *) override { return false; }
    unsigned getFlags() override { return HDFcompareall | HDFkeepleft; }
};
struct HashDedup : CVundArgOf<IHVundHashDedupArg>
{
    HashDedup() : CVundArgOf(idMeta()) {}
    // All keys get the same hash but differ by id, so the table degrades into one long chain that
    // is searched for each row.
    IHash *queryHash() override { return &oneKey; }
    IOutputMetaData *queryKeyMeta() override { return idMeta(); }
    size32_t createKey(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    ICompare *queryKeyCompare() override { return &byId; }
};
// Each id makes a group of its own, and all groups share one hash, so finding the group of a row
// means passing those with the same hash.
struct HashAggregate : CVundArgOf<IHVundHashAggregateArg>
{
    HashAggregate() : CVundArgOf(idMeta()) {}
    size32_t clearAggregate(ARowBuilder &out) override { return writeId(out, 0); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    size32_t mergeAggregate(ARowBuilder &out, const void *) override { return writeId(out, 0); }
    IHash *queryHash() override { return &oneKey; }
    IHash *queryGroupHash() override { return &oneKey; }
    ICompare *queryRowGroupCompare() override { return &byId; }
    ICompare *queryGroupCompare() override { return &byId; }
};
struct Normalize : CVundArgOf<IHVundNormalizeArg>
{
    Normalize() : CVundArgOf(idMeta()) {}
    // A single input row asks for 4294967295 children, and transform drops each, so the loop over
    // one row is what has to end.
    unsigned getRowCount(const void *) override { return UINT32_MAX; }
    size32_t transform(ARowBuilder &, const void *, unsigned) override { return 0; }
};
struct ChildNormalize : CVundArgOf<IHVundChildNormalizeArg>
{
    ChildNormalize() : CVundArgOf(idMeta()) {}
    bool first() override { return true; }
    // There is always another child, and none gives a row.
    bool next() override { return true; }
    size32_t transform(ARowBuilder &) override { return 0; }
};
struct Program : CVundArgOf<IHVundPipeReadArg>, ICsvToRowTransformer
{
    Program() : CVundArgOf(idMeta()) {}
    // The program prints lines with 1 until its pipe is closed, so reading ends only if the
    // activity stops it. No line becomes a row.
    char *getCommandLine() override { return rtlCopyText("yes 1"); }
    unsigned getPipeFlags() override { return VPFreadcsvfrompipe; }
    ICsvToRowTransformer *queryCsvTransformer() override { return this; }
    unsigned getMaxColumns() override { return 1; }
    ICsvParameters *queryCsvParameters() override { return &defaultCsvParameters; }
    // Drops each line, so the loop over the lines has to check the limit itself.
    size32_t transform(ARowBuilder &, const unsigned *, const char *const *) override { return 0; }
    COUNT_THROUGH(CVundArgOf<IHVundPipeReadArg>)
};

TEST(EndlessWork, OfActivitiesEndsWithTheirRun)
{
    const struct
    {
        const char *kind, *inputs;
        HelperFactory rows, helper;
    } cases[] = {
        {"inlinetable", "", nullptr, make<Table<endless, true>>},
        {"filter", "1", make<Table<endless>>, make<None>},
        {"normalize", "1", make<Table<1>>, make<Normalize>},
        {"childnormalize", "", nullptr, make<ChildNormalize>},
        {"join", "1,2", make<Table<many>>, make<OfOneKey<IHVundJoinArg>>},
        {"selfjoin", "1", make<Table<many>>, make<OfOneKey<IHVundJoinArg>>},
        {"alljoin", "1,2", make<Table<many>>, make<Matchless<IHVundAllJoinArg>>},
        {"lookupjoin", "1,2", make<Table<many>>, make<Lookup>},
        {"nwayjoin", "1,2", make<Table<many>>, make<Distant>},
        {"sort", "1", make<Table<many>>, make<Sort>},
        {"dedup", "1", make<Table<many>>, make<DedupAll>},
        {"hashdedup", "1", make<Table<many>>, make<HashDedup>},
        {"hashaggregate", "1", make<Table<many>>, make<HashAggregate>},
        {"piperead", "", nullptr, make<Program>},
    };
    // Without this the run could fail because the program is not allowed, and not because of the
    // limit. It is emptied again after the loop.
    allowedPipePrograms = StringBuffer("yes");
    for (const auto &c : cases) {
        std::string activities;
        // Each character other than a comma is the id of one table, so ids in inputs have to be
        // single digits: "1,2" makes two tables.
        for (const char *at = c.inputs; *at; ++at)
            if (*at != ',')
                activities += "<Activity id='" + std::string(1, *at) + "' kind='inlinetable'/>";
        activities += "<Activity id='3' kind='" + std::string(c.kind) + "'" +
                      (*c.inputs ? " in='" + std::string(c.inputs) + "'" : "") + "/>" +
                      "<Activity id='4' kind='workunitwrite' in='3'/>";
        TestGraph graph(activities.c_str());
        // Helpers are given for 1 and 2 even if the kind has one input and there is no activity 2.
        // Kinds without inputs have no factory for rows.
        if (c.rows)
            graph.helper(1, c.rows).helper(2, c.rows);
        graph.helper(3, c.helper);
        // Any other text means that the activity came to an end or failed in another way. The loop
        // goes on with the next kind.
        EXPECT_THAT(runWithLimit(graph), StartsWith("ERROR 1407: ")) << c.kind;
    }
    allowedPipePrograms = StringBuffer();
}

// ---- Slow rows ---------------------------------------------------------------------------------------------------

std::atomic<unsigned> numSlow;
// At 50 ms a row, 6 rows fill the limit of 300 ms.
constexpr unsigned slowMs = 50;

// Takes the finished result, so the row is written before the wait. It is counted before the wait
// too, which means that a row under way when the time runs out is included.
template <class T> T slow(T result)
{
    ++numSlow;
    sleepMs(slowMs);
    return result;
}

struct SlowTable : CVundArgOf<IHVundInlineTableArg>
{
    SlowTable() : CVundArgOf(idMeta()) {}
    // At 50 ms each these rows would take 10000 seconds.
    uint64_t getRowCount() override { return many; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return slow(writeId(out, unsigned(i))); }
};
struct SlowProject : CVundArgOf<IHVundProjectArg>
{
    SlowProject() : CVundArgOf(idMeta()) {}
    size32_t transform(ARowBuilder &out, const void *row) override { return slow(writeId(out, idOf(row))); }
};
struct SlowFilter : CVundArgOf<IHVundFilterArg>
{
    SlowFilter() : CVundArgOf(idMeta()) {}
    bool accepts(const void *) override { return slow(true); }
};
struct SlowTotals : CVundArgOf<IHVundAggregateArg>
{
    SlowTotals() : CVundArgOf(idMeta()) {}
    size32_t clearAggregate(ARowBuilder &out) override { return writeId(out, 0); }
    // Goes through processNext, so that the first row is as slow as the others and is counted
    // once.
    size32_t processFirst(ARowBuilder &out, const void *row) override { return processNext(out, row); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return slow(writeId(out, idOf(row))); }
};
// Keeps the groups by id of its base, so each input row starts a new group and processFirst has to
// be slow as well.
struct SlowGroups : HashAggregate
{
    size32_t processFirst(ARowBuilder &out, const void *row) override { return processNext(out, row); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return slow(writeId(out, idOf(row))); }
};
struct SlowJoin : Lookup
{
    // Matches every pair, unlike its bases. With a single row on the right, each left row makes
    // one output row, and the time goes into transform.
    bool match(const void *, const void *) override { return true; }
    size32_t transform(ARowBuilder &out, const void *left, const void *, unsigned, unsigned) override
    {
        return slow(writeId(out, idOf(left)));
    }
};

TEST(EndlessWork, OfSlowRowsEndsSoonAfterTheLimit)
{
    const struct
    {
        const char *kind;
        HelperFactory helper;
    } cases[] = {{"inlinetable", make<SlowTable>}, {"project", make<SlowProject>},      {"filter", make<SlowFilter>},
                 {"aggregate", make<SlowTotals>},  {"hashaggregate", make<SlowGroups>}, {"lookupjoin", make<SlowJoin>}};
    for (const auto &c : cases) {
        const bool isSource = !strcmp(c.kind, "inlinetable"), isJoin = !strcmp(c.kind, "lookupjoin");
        const std::string inputs = isSource ? "" : isJoin ? " in='1,2'" : " in='1'";
        // Both tables stand in the graph for every kind, and in= decides which are read: none for
        // a source, 1 and 2 for the join, otherwise 1.
        TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/><Activity id='3' "
                         "kind='" +
                         std::string(c.kind) + "'" + inputs + "/><Activity id='4' kind='workunitwrite' in='3'/>")
                            .c_str());
        // The right side has one row, so that the join's table is built at once and the slow part
        // begins early.
        graph.helper(1, make<Table<many>>).helper(2, make<Table<1>>).helper(3, c.helper);
        // Shared by all cases, so it has to start from 0 for each.
        numSlow = 0;
        EXPECT_THAT(runWithLimit(graph), StartsWith("ERROR 1407: ")) << c.kind;
        // Allows fewer than 2 * 300 / 50 = 12 rows, twice what fits into the limit. An activity
        // that looked at the clock only once in a thousand rows would take 50 seconds to notice.
        EXPECT_LT(numSlow, 2 * limitMs / slowMs) << c.kind;
    }
}

// ---- Files -------------------------------------------------------------------------------------------------------

/// Begins with a text, after which another one comes again and again.
class EndlessFile final : public MemoryFile
{
public:
    // Reports a size of 2 to the 40th bytes without holding them. The second text must not be
    // empty, since read() divides by its length.
    EndlessFile(std::string start, std::string rest)
        : MemoryFile({}, endless), start(std::move(start)), rest(std::move(rest))
    {
    }
    // Always fills the whole length. With the start "<Dataset>" and the rest
    // "<Row><id>1</id></Row>", ten bytes from position 5 are "set>" from the start and then
    // "<Row><" from the rest.
    size32_t read(offset_t pos, size32_t length, void *data) override
    {
        auto *to = static_cast<char *>(data);
        for (size32_t done = 0; done < length;) {
            const bool isStart = pos < start.size();
            const std::string &from = isStart ? start : rest;
            // Behind the start the position is taken modulo the length of the rest, so any offset
            // can be read without what came before. With an empty start and "1\n2\n", position 6
            // is at 2, the second line.
            const size_t at = isStart ? pos : (pos - start.size()) % rest.size();
            // copy() stops at the end of its text, so a longer request takes further rounds, each
            // from the next position.
            const size_t copied = from.copy(to + done, length - done, at);
            done += size32_t(copied);
            pos += copied;
        }
        return length;
    }

private:
    const std::string start, rest;
};

template <class Arg> struct Reads : CVundArgOf<Arg>
{
    Reads() : CVundArgOf<Arg>(idMeta()) {}
    char *getFileName() override { return rtlCopyText("a::file"); }
};
struct NoRows : Reads<IHVundDiskReadArg>
{
    void createSegmentMonitors(IIndexReadContext *conditions) override
    {
        // The file holds only zero bytes, so each id is 0 and none passes. The reader goes through
        // row after row with nothing to return.
        conditions->append(FFnone, createFieldFilter(idMeta()->queryRecordAccessor(true), "id=1"));
    }
};
struct NoChildren : Reads<IHVundDiskNormalizeArg>
{
    // The first row of the file already has children without end, so the loop over children has to
    // check the limit, not just the one over rows.
    bool first(const void *) override { return true; }
    bool next() override { return true; }
    size32_t transform(ARowBuilder &) override { return 0; }
};
struct NoLines : Reads<IHVundCsvReadArg>
{
    // Drops each line, so the reader has no rows to hand on and no reply that fills up.
    size32_t transform(ARowBuilder &, const unsigned *, const char *const *) override { return 0; }
};
struct NoElements : Reads<IHVundXmlReadArg>, IXmlToRowTransformer
{
    char *getIteratorPath() override { return rtlCopyText("/Dataset/Row"); }
    IXmlToRowTransformer *queryTransformer() override { return this; }
    // Drops each element, so the search for the next Row goes on through the repeated text.
    size32_t transform(ARowBuilder &, IColumnProvider *, IVundDiskCallback *) override { return 0; }
    COUNT_THROUGH(Reads<IHVundXmlReadArg>)
};

TEST(EndlessWork, OfReadsEndsWithTheirRun)
{
    // A long text lets read() copy 4096 bytes a round instead of a few.
    const std::string zeros(4096, '\0');
    const struct
    {
        VundActivityKind kind;
        HelperFactory helper;
        std::string start, rest;
    } cases[] = {
        {VAKdiskread, make<NoRows>, "", zeros},
        {VAKdisknormalize, make<NoChildren>, "", zeros},
        {VAKcsvread, make<NoLines>, "", "1\n2\n"},
        {VAKxmlread, make<NoElements>, "<Dataset>", "<Row><id>1</id></Row>"},
    };
    const struct
    {
        const char *name;
        unsigned channels;
        bool byAgent;
    } ways[] = {{"in the process", 1, false}, {"on the reader's thread", 1, true}, {"also on a worker", 2, true}};
    for (const auto &c : cases) {
        // Declared before the package and the file made from it, and so destroyed after them.
        StoredFile stored;
        // The factory makes a new file at each call. It holds a reference to the case, which lies
        // in the array and outlives the graphs.
        for (unsigned part = 0; part < 2; ++part)
            stored.parts.push_back([&c] { return new EndlessFile(c.start, c.rest); });
        // idMeta() keeps its own reference, so another one is added for this owner to release.
        stored.layout = Owned<IOutputMetaData>(linked(idMeta()));
        const Owned<TestPackage> package(new TestPackage);
        package->files["a::file"].take(new DataFile(stored));
        for (const auto &way : ways) {
            // One part for each channel: the two parts become one for the first ways, and the last
            // way gets a second one again as a copy of the first.
            stored.parts.resize(way.channels, stored.parts[0]);
            // Started outside the block, so it also covers the end of the graph and of the agents
            // at the closing brace.
            const ElapsedTimer timer;
            {
                LocalAgents agents(c.kind, c.helper, *package, false, way.channels);
                TestGraph graph(("<Activity id='7' kind='" + std::to_string(c.kind) +
                                 "'/><Activity id='8' kind='workunitwrite' in='7'/>")
                                    .c_str());
                graph.helper(7, c.helper).files(*package);
                // Sends the read to an agent even where one channel would let it be done in the
                // process.
                graph.options().disableLocalOptimizations = way.byAgent;
                EXPECT_THAT(runWithLimit(graph), StartsWith("ERROR 1407: ")) << c.kind << " " << way.name;
            }
            // runWithLimit() only shows that the graph has ended. An agent that still read the
            // endless file would hold up the end of the block, which this catches.
            EXPECT_LT(timer.elapsedMs(), 10000u) << "the agents go on: " << c.kind << " " << way.name;
        }
    }
}

} // namespace
} // namespace endlesswork
