/*
 * Offers a table of steps, each a piece of graph text with makers for its helpers, and a class
 * that links chosen steps into one graph and runs it. The helpers are kept as simple as their
 * interfaces allow: rows are bare ids, and results depend on plain arithmetic on these. `Chain`
 * replaces the placeholders in the text by real ids, and registers helpers and rows under the same
 * ids. A step's position in the chain decides its ids, so the passes that write text and register
 * helpers must agree. `countRows` reduces a printed result to the sizes of its groups.
 */
#pragma once

// Chains of activities that take rows in groups, for tests of what becomes of these.

#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/activities/result.h"
#include "tests/kit/indexes.h"
#include "tests/kznserver/ids.h"

#include <list>

namespace groupchains {

// One shared object without state serves as order and as hash, for rows and for keys, since both
// are a bare id. Comparing 7 with 13 gives -6; the hash of a row is its id, so equal ids hash
// alike.
inline struct Order : ICompare, IHash
{
    int docompare(const void *left, const void *right) const override { return int(idOf(left)) - int(idOf(right)); }
    unsigned hash(const void *row) const override { return idOf(row); }
} order;

// Calls any two rows equal, so rows count as being in order however they come.
inline struct Equal : ICompare
{
    int docompare(const void *, const void *) const override { return 0; }
} equal;

/// What helpers of several interfaces have in common. None says that there are groups.
template <class I> struct Plain : CVundArgOf<I>
{
    // Rows come in and go out in the one id layout, which lets steps follow each other in any
    // order.
    Plain() : CVundArgOf<I>(idMeta()) {}
};
template <class I> struct Makes : Plain<I>
{
    // Gives size 0 and writes nothing for an id that 5 divides, such as 10; transforms return that
    // 0 as their own result. Ids such as 7 or 13 are written as they are.
    static size32_t copy(ARowBuilder &out, const void *row) { return idOf(row) % 5 ? writeId(out, idOf(row)) : 0; }
};

struct Filter : CVundArgOf<IHVundFilterArg> // without any format
{
    // Drops ids that 3 divides: of 1, 2, 7, 13 and 21 only 21 goes.
    bool accepts(const void *row) override { return idOf(row) % 3; }
};
struct FilterGroup : Plain<IHVundFilterGroupArg>
{
    // Decides by the size of the group alone, so groups of a single row go.
    bool accepts(unsigned count, const void **) override { return count > 1; }
};
struct Sort : Plain<IHVundSortArg>
{
    ICompare *queryRowCompare() override { return &order; }
};
struct Sorted : Plain<IHVundSortedArg>
{
    // Uses `equal` and not `order`, because the step may get rows in any order from the one before
    // it.
    ICompare *queryRowCompare() override { return &equal; }
};
struct TopN : Plain<IHVundTopNArg>
{
    ICompare *queryRowCompare() override { return &order; }
    int64_t getLimit() override { return 2; }
};
struct Dedup : Plain<IHVundDedupArg>
{
    bool matches(const void *left, const void *right) override { return idOf(left) == idOf(right); }
};
struct HashDedup : Plain<IHVundHashDedupArg>
{
    // The key is the row's id again, so the same object can hash the row and compare the keys.
    IHash *queryHash() override { return &order; }
    IOutputMetaData *queryKeyMeta() override { return idMeta(); }
    size32_t createKey(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    ICompare *queryKeyCompare() override { return &order; }
};
struct Rollup : Plain<IHVundRollupArg>
{
    bool matches(const void *left, const void *right) override { return idOf(left) == idOf(right); }
    // Keeps the left row and always writes it, so unlike the helpers with `copy` it leaves out no
    // id.
    size32_t transform(ARowBuilder &out, const void *left, const void *) override { return writeId(out, idOf(left)); }
};
struct RollupGroup : Makes<IHVundRollupGroupArg>
{
    // The first row stands for the whole group, so a group that begins with 10 gives size 0 even
    // if others follow. It relies on the group having at least one row.
    size32_t transform(ARowBuilder &out, unsigned, const void **rows) override { return copy(out, rows[0]); }
};
struct FirstN : Plain<IHVundFirstNArg>
{
    uint64_t getLimit() override { return 2; }
};
struct Sample : Plain<IHVundSampleArg>
{
    unsigned getProportion() override { return 2; }
};
struct Enth : Plain<IHVundEnthArg>
{
    uint64_t getDenominator() override { return 2; }
};
struct Project : Makes<IHVundProjectArg>
{
    size32_t transform(ARowBuilder &out, const void *row) override { return copy(out, row); }
};
// Fits both interfaces whose transform takes a row and a number. `this->` is needed because the
// base depends on the template's parameter, and the compiler would not look for `copy` there
// otherwise.
template <class I> struct CountProject : Makes<I>
{
    size32_t transform(ARowBuilder &out, const void *row, uint64_t) override { return this->copy(out, row); }
};
struct Iterate : Makes<IHVundIterateArg>
{
    // Ignores the previous row, so a result depends on the current one only.
    size32_t transform(ARowBuilder &out, const void *, const void *row, unsigned) override { return copy(out, row); }
};
struct Process : Makes<IHVundProcessArg>
{
    IOutputMetaData *queryRightMeta() override { return idMeta(); }
    size32_t transform(ARowBuilder &out, ARowBuilder &right, const void *row, const void *, unsigned) override
    {
        // Both records are filled before `copy` decides, so the right one is valid for the next
        // call even when the result is size 0.
        writeId(out, 0);
        writeId(right, 0);
        return copy(out, row);
    }
};
struct Prefetch : Makes<IHVundPrefetchProjectArg>
{
    size32_t transform(ARowBuilder &out, const void *row, IOxtGraphResults *, uint64_t) override
    {
        return copy(out, row);
    }
};
struct Normalize : Makes<IHVundNormalizeArg>
{
    // Gives id % 3 copies: one for 7, two for 2 and none for 21. For 10 it asks for one, which the
    // transform then leaves out.
    unsigned getRowCount(const void *row) override { return idOf(row) % 3; }
    size32_t transform(ARowBuilder &out, const void *row, unsigned) override { return copy(out, row); }
};
struct ChooseSets : Plain<IHVundChooseSetsArg>
{
    unsigned getNumSets() override { return 1; }
    void takeCounts(unsigned *) override {}
    // Odd ids give 1, even ones 0.
    unsigned getRowAction(const void *row) override { return idOf(row) % 2; }
};
struct ChooseSetsEx : Plain<IHVundChooseSetsExArg>
{
    unsigned getNumSets() override { return 1; }
    // There is one set, so only the first limit may be written.
    void fillLimits(int64_t *limits) override { limits[0] = 2; }
    unsigned getCategory(const void *row) override { return idOf(row) % 2; }
};
struct Group : Plain<IHVundGroupArg>
{
    // Compares the tens: 1, 2 and 7 belong together, while 13 and 21 each begin a new group.
    bool sameGroup(const void *left, const void *right) override { return idOf(left) / 10 == idOf(right) / 10; }
};
struct Limit : Plain<IHVundLimitArg>
{
    // Inputs of up to a thousand rows stay within the limit, so the step then passes them all.
    uint64_t getRowLimit() override { return 1000; }
};
struct Quantile : Plain<IHVundQuantileArg>
{
    unsigned getFlags() override { return TQFfirst | TQFlast; }
    ICompare *queryRowCompare() override { return &order; }
};
struct If : Plain<IHVundIfArg>
{
    // Takes the first branch. In a step that is the chain so far; in the `if` that `Chain` adds as
    // activity 5 it is the separate row 4.
    bool isTrue() override { return true; }
};
struct Case : Plain<IHVundCaseArg>
{
    // Branches count from 0, so this is the chain and not the extra source.
    unsigned getBranchNumber() override { return 0; }
};
struct Select : Plain<IHVundNWaySelectArg>
{
    // The steps give this activity a single input, and 1 is its number.
    unsigned getInputNumber() override { return 1; }
};
struct Merge : Plain<IHVundMergeArg>
{
    ICompare *queryRowCompare() override { return &order; }
};
struct Combine : Makes<IHVundCombineArg>
{
    // Only the first input's row counts; it alone decides whether there is a result.
    size32_t transform(ARowBuilder &out, unsigned, const void **rows) override { return copy(out, rows[0]); }
};
template <class I> struct LeftOf : Makes<I>
{
    // Takes the left row whatever matched, so a left row with several matches is repeated.
    size32_t transform(ARowBuilder &out, const void *left, const void *, unsigned, unsigned) override
    {
        return this->copy(out, left);
    }
};
template <class I> struct Join : LeftOf<I>
{
    // Left and right rows share one layout, so one order does for either side and for comparing
    // across.
    ICompare *queryLeftCompare() override { return &order; }
    ICompare *queryRightCompare() override { return &order; }
    ICompare *queryLeftRightCompare() override { return &order; }
};
struct LookupJoin : Join<IHVundHashJoinArg>
{
    // Both sides must hash alike, or equal ids would not find each other.
    IHash *queryLeftHash() override { return &order; }
    IHash *queryRightHash() override { return &order; }
};
template <class I> struct Count : Plain<I>
{
    // The count is kept as the id of an ordinary row, so later steps can read it like any other.
    // It starts at 0 and grows by one a row; partial counts of 3 and 4 merge to 7.
    size32_t clearAggregate(ARowBuilder &out) override { return writeId(out, 0); }
    size32_t processNext(ARowBuilder &out, const void *) override { return writeId(out, idOf(out.row()) + 1); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        return writeId(out, idOf(out.row()) + idOf(partial));
    }
};
struct FirstOfKey : Count<IHVundHashAggregateArg>
{
    // The aggregate is the id itself, so it also serves as its own key and the same order and hash
    // fit rows and aggregates.
    size32_t processFirst(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row)); }
    // Leaves the aggregate as it is and returns the size it already has; a 0 here would not
    // describe the row.
    size32_t processNext(ARowBuilder &, const void *) override { return sizeof(unsigned); }
    IHash *queryHash() override { return &order; }
    IHash *queryGroupHash() override { return &order; }
    ICompare *queryRowGroupCompare() override { return &order; }
    ICompare *queryGroupCompare() override { return &order; }
};
struct Parse : Makes<IHVundParseArg> // a match for each digit
{
    const char *queryPattern() override { return "."; }
    // The text is a fresh copy for each row, so the activity must free it.
    bool mustFreeSearchText() override { return true; }
    void getSearchText(size32_t &length, char *&text, const void *row) override
    {
        const std::string digits = std::to_string(idOf(row));
        length = size32_t(digits.size());
        // `digits` ends with this call, so its characters have to be copied. For id 13 the text is
        // "13", which matches twice and gives the row twice.
        text = rtlCopyText(digits.c_str());
    }
    size32_t transform(ARowBuilder &out, const void *row, IMatchedResults *, IMatchWalker *) override
    {
        return copy(out, row);
    }
};
template <bool isForEachRow> struct Pipe : Plain<IHVundPipeThroughArg>
{
    // `cat` returns what it is sent, so the rows come back unchanged with one process or one for
    // each row.
    char *getCommandLine() override { return rtlCopyText("cat"); }
    char *getRowCommandLine(const void *) override { return rtlCopyText("cat"); }
    bool recreateEachRow() override { return isForEachRow; }
    // The multiplication gives the flag for true and 0 for false, so groups are made only when
    // each row has its own process.
    unsigned getPipeFlags() override { return isForEachRow * VPFgroupeachrow; }
};
// A row takes 12 bytes, 4 of key and 8 of payload; `writeIndex` relies on this size.
constexpr const char *indexLayout = "bigunsigned4 id; payload: bigunsigned8 place @fileposition";
struct KeyedJoin : Makes<IHVundKeyedJoinArg> // with the index of `writeIndex`
{
    static IOutputMetaData *indexMeta()
    {
        // Made at the first call and kept until the program ends, so the plain pointers given out
        // stay valid.
        static const Owned<IOutputMetaData> made(createRecordMeta(indexLayout));
        return made.get();
    }
    // The index holds even ids only. The outer join keeps left rows with odd ids, which would
    // otherwise vanish.
    unsigned getJoinFlags() override { return JFnewfilters | JFleftouter; }
    char *getIndexFileName() override { return rtlCopyText("index"); }
    IOutputMetaData *queryIndexRecordSize() override { return indexMeta(); }
    IOutputMetaData *queryIndexReadInputMeta() override { return idMeta(); }
    size32_t extractIndexReadInput(ARowBuilder &out, const void *left) override { return writeId(out, idOf(left)); }
    void createSegmentMonitors(IIndexReadContext *filters, const void *sent) override
    {
        // The index stores its key with the highest byte first, so the bytes are swapped: on a
        // little-endian machine 2 is then 00 00 00 02 in memory, as `writeIndex` lays it out.
        const unsigned id = __builtin_bswap32(idOf(sent));
        filters->append(FFnone, createValueFilter(*indexMeta()->queryTypeInfo(), 0, sizeof id, &id));
    }
    IOutputMetaData *queryJoinFieldsMeta() override { return idMeta(); }
    size32_t extractJoinFields(ARowBuilder &out, const void *, IVundIndexCallback *) override
    {
        // Matches bring 1 and the default right row brings 0, but the transform looks at neither.
        return writeId(out, 1);
    }
    size32_t createDefaultRight(ARowBuilder &out) override { return writeId(out, 0); }
    size32_t transform(ARowBuilder &out, const void *left, const void *, uint64_t, unsigned) override
    {
        return copy(out, left);
    }
};
inline Owned<IResolvedFile> writeIndex(const std::string &directory)
{
    std::vector<std::string> rows;
    // Writes the twenty even ids from 0 to 38 in ascending order.
    for (unsigned id = 0; id < 40; id += 2) {
        std::string row(12, 0);
        // The last byte of the 4-byte key. One byte is enough, as the ids stay below 40; the
        // payload stays 0.
        row[3] = char(id);
        rows.push_back(row);
    }
    return TestIndex(indexLayout, rows).write(directory);
}

struct Read : Plain<IHVundLocalResultReadArg>
{
    // In the body of the loop, rows are read from result 1 and written to result 0. The library
    // call's helpers below use the numbers the other way round, so the pairs cannot be exchanged.
    unsigned querySequence() override { return 1; }
};
struct Write : Plain<IHVundLocalResultWriteArg>
{
    unsigned querySequence() override { return 0; }
};
struct Loop : Plain<IHVundLoopArg>
{
    int getIterationCount() override { return 2; }
};
struct Call : CVundArgOf<IHVundLibraryCallArg>
{
    // Gives the same format for whichever output is asked for.
    IOutputMetaData *queryOutputMeta(unsigned) override { return idMeta(); }
};
struct ReadInputOfCall : Plain<IHVundLocalResultReadArg>
{
    unsigned querySequence() override { return 0; }
};
struct WriteOutputOfCall : Plain<IHVundLocalResultWriteArg>
{
    unsigned querySequence() override { return 1; }
};
struct GraphLoop : Plain<IHVundGraphLoopArg>
{
    int getIterationCount() override { return 2; }
};
struct ReadInput : Plain<IHVundGraphLoopResultReadArg>
{
    // Each iteration reads the loop's input, not the one before it, so the result is that of a
    // single pass.
    int querySequence() override { return 0; }
};

// Gives a new helper at each call, so a step can appear in many chains, or twice in one. As a
// plain function it fits the pointers in `Step`.
template <class Helper> IHVundArg *make() { return new Helper; }

/// Activities with an input. "@" is what they read, "#0" gives their rows, "#9" stands for a source of rows.
struct Step
{
    // Only points to the text, which must outlive the step. A single digit follows each "#", which
    // leaves #0 to #8 for activities and child queries.
    const char *activities;
    // The position is the digit after "#". An id that belongs to a child query has no helper, so a
    // null keeps its place and the later ones keep their numbers.
    std::vector<IHVundArg *(*)()> helpers; // of #0, #1, ...
};

inline Step one(const char *kind, IHVundArg *(*helper)())
{
    // The steps keep pointers into these strings. A list never moves its elements when it grows,
    // whereas a vector could move short strings and leave the pointers dangling.
    static std::list<std::string> texts;
    texts.push_back(std::string("<Activity id='#0' in='@' kind='") + kind + "'/>");
    return {texts.back().c_str(), {helper}};
}

// Chains point to elements of this vector, which is constant, so they stay where they are. Later
// entries spell out their text because they need a second source, a child query or an attribute.
// The library calls declare body and helpers together, with one body that groups and one that
// takes the top rows.
inline const std::vector<Step> steps{
    one("filter", make<Filter>),
    one("filtergroup", make<FilterGroup>),
    one("sort", make<Sort>),
    one("sorted", make<Sorted>),
    one("topn", make<TopN>),
    one("dedup", make<Dedup>),
    one("hashdedup", make<HashDedup>),
    one("rollup", make<Rollup>),
    one("rollupgroup", make<RollupGroup>),
    one("firstn", make<FirstN>),
    one("sample", make<Sample>),
    one("enth", make<Enth>),
    one("selectn", make<Plain<IHVundSelectNArg>>),
    one("project", make<Project>),
    one("countproject", make<CountProject<IHVundCountProjectArg>>),
    one("filterproject", make<CountProject<IHVundFilterProjectArg>>),
    one("prefetchproject", make<Prefetch>),
    one("iterate", make<Iterate>),
    one("process", make<Process>),
    one("normalize", make<Normalize>),
    one("choosesets", make<ChooseSets>),
    one("choosesetslast", make<ChooseSetsEx>),
    one("choosesetsenth", make<ChooseSetsEx>),
    one("group", make<Group>),
    one("degroup", make<Plain<IHVundArg>>),
    one("limit", make<Limit>),
    one("skiplimit", make<Limit>),
    one("catch", make<Plain<IHVundCatchArg>>),
    one("skipcatch", make<Plain<IHVundCatchArg>>),
    one("trace", make<Plain<IHVundTraceArg>>),
    one("pull", make<Plain<IHVundArg>>),
    one("quantile", make<Quantile>),
    one("when_dataset", make<Plain<IHVundArg>>),
    one("nonempty", make<Plain<IHVundArg>>),
    one("regroup", make<Plain<IHVundArg>>),
    one("funnel", make<Plain<IHVundFunnelArg>>),
    one("merge", make<Merge>),
    one("combine", make<Combine>),
    one("nwayselect", make<Select>),
    one("aggregate", make<Count<IHVundAggregateArg>>),
    one("hashaggregate", make<FirstOfKey>),
    one("selfjoin", make<Join<IHVundJoinArg>>),
    one("spillread", make<Plain<IHVundDiskReadArg>>),
    one("parse", make<Parse>),
    one("pipethrough", make<Pipe<false>>),
    one("pipethrough", make<Pipe<true>>),
    one("keyedjoin", make<KeyedJoin>),
    {"<Activity id='#0' in='@' kind='hashaggregate' grouped='1'/>", {make<FirstOfKey>}},
    {"<Activity id='#0' in='@,#9' kind='if'/>", {make<If>}},
    {"<Activity id='#0' in='@,#9' kind='case'/>", {make<Case>}},
    {"<Activity id='#0' in='@,#9' kind='alljoin'/>", {make<LeftOf<IHVundAllJoinArg>>}},
    {"<Activity id='#0' in='@,#9' kind='lookupjoin'/>", {make<LookupJoin>}},
    {"<Activity id='#0' in='@,#9' kind='join'/>", {make<Join<IHVundJoinArg>>}},
    {"<Activity id='#0' in='#1' kind='nwayselect'/><Activity id='#1' in='@' kind='nwayinput'/>",
     {make<Select>, make<Plain<IHVundNWayInputArg>>}},
    {"<Activity id='#0' in='#1:0' kind='pull'/><Activity id='#1' in='@' kind='split'/>",
     {make<Plain<IHVundArg>>, make<Plain<IHVundSplitArg>>}},
    {"<Activity id='#0' in='@' kind='loopcount' _loopid='#1'/><ChildQuery id='#1' of='#0'>"
     "<Activity id='#2' kind='localresultread' _graphId='#1'/><Activity id='#3' in='#2' kind='group'/>"
     "<Activity id='#4' in='#3' kind='localresultwrite' _graphId='#1'/></ChildQuery>",
     {make<Loop>, nullptr, make<Read>, make<Group>, make<Write>}},
    {"<Activity id='#0' in='@' kind='librarycall' libname='other'><att name='_outputUsed' value='0'/>"
     "</Activity><ChildQuery id='#1' of='#0'><Activity id='#2' kind='localstreamread' _graphId='#1'/>"
     "<Activity id='#3' in='#2' kind='group'/><Activity id='#4' in='#3' kind='localresultwrite' _graphId='#1'/>"
     "</ChildQuery>",
     {make<Call>, nullptr, make<ReadInputOfCall>, make<Group>, make<WriteOutputOfCall>}},
    {"<Activity id='#0' in='@' kind='librarycall' libname='other'><att name='_outputUsed' value='0'/>"
     "</Activity><ChildQuery id='#1' of='#0'><Activity id='#2' kind='localstreamread' _graphId='#1'/>"
     "<Activity id='#3' in='#2' kind='topn'/><Activity id='#4' in='#3' kind='localresultwrite' _graphId='#1'/>"
     "</ChildQuery>",
     {make<Call>, nullptr, make<ReadInputOfCall>, make<TopN>, make<WriteOutputOfCall>}},
    {"<Activity id='#0' in='@' kind='graphloop' _loopid='#1'/><ChildQuery id='#1' of='#0'>"
     "<Activity id='#2' kind='graphloopresultread' _graphId='#1'/><Activity id='#3' in='#2' kind='project'/>"
     "<Activity id='#4' in='#3' kind='graphloopresultwrite' _graphId='#1'/></ChildQuery>",
     {make<GraphLoop>, nullptr, make<ReadInput>, make<Project>, make<Plain<IHVundGraphLoopResultWriteArg>>}},
    {"<Activity id='#0' in='@' kind='parallelgraphloop' _loopid='#1'/><ChildQuery id='#1' of='#0' delayed='1'>"
     "<Activity id='#2' kind='graphloopresultread' _graphId='#1'/><Activity id='#3' in='#2' kind='project'/>"
     "<Activity id='#4' in='#3' kind='graphloopresultwrite' _graphId='#1'/></ChildQuery>",
     {make<GraphLoop>, nullptr, make<ReadInput>, make<Project>, make<Plain<IHVundGraphLoopResultWriteArg>>}},
};

// Puts the chosen steps between a table of rows and a sink. Fill `chosen`, set `files` if a step
// needs the index, then call `run`, which changes nothing in the chain and can be repeated with
// other settings.
class Chain
{
public:
    std::string run(const std::string &rows, bool isCounted, unsigned numStrands) const
    {
        std::string text = "<Activity id='1' kind='inlinetable'/>", last = "1";
        // Each step owns ten ids, the first 10 to 19, the next 20 to 29. Ids below 10 belong to
        // the activities that the chain adds itself.
        unsigned base = 10;
        for (const Step *step : chosen) {
            text += place(step->activities, last, base);
            // A step that names #9 needs a second source, which is added here as a table of its
            // own.
            if (strstr(step->activities, "#9"))
                text += place("<Activity id='#9' kind='inlinetable'/>", last, base);
            // #0 gives the step's rows, so it becomes the input of the next one: a filter as first
            // step reads 1 and is 10, and the second step then reads 10.
            last = std::to_string(base);
            base += 10;
        }
        // Puts the chain in the second branch of an `if` that takes the first, so it is part of
        // the graph but its rows are not asked for. `exchange` gives the old end of the chain for
        // the text and makes 5 the new one.
        if (!isRead)
            text += "<Activity id='4' kind='inlinetable'/><Activity id='5' kind='if' in='4," +
                    std::exchange(last, "5") + "'/>";
        if (isCounted)
            text += "<Activity id='2' kind='aggregate' in='" + std::exchange(last, "2") + "'/>";
        TestGraph graph((text + "<Activity id='3' kind='workunitwrite' in='" + last + "'/>").c_str());
        graph.options().forceNumStrands = numStrands;
        // With blocks of two rows, even a short input is split up: five rows need three blocks.
        graph.options().strandBlockSize = 2;
        if (files)
            graph.files(*files);
        // These helpers and rows are registered whether or not the text has activities 2, 4 and 5.
        graph.rows(1, idLayout, rows.c_str()).helper(2, make<Count<IHVundAggregateArg>>);
        graph.rows(4, idLayout, "4").helper(5, make<If>);
        // Starts over and counts as the first loop did; with another start or stride, helpers
        // would go to the wrong activities.
        base = 10;
        for (const Step *step : chosen) {
            for (unsigned i = 0; i < step->helpers.size(); ++i)
                if (step->helpers[i])
                    graph.helper(base + i, step->helpers[i]);
            graph.rows(base + 9, idLayout, "1; 2; 7; 13; 21");
            base += 10;
        }
        return graph.run();
    }
    // Names the steps for a message, one to a line, with their placeholders as they stand in the
    // table.
    std::string describe() const
    {
        std::string text;
        for (const Step *step : chosen)
            text += std::string(step->activities) + "\n";
        return text;
    }
    // Not owned: the steps must outlive the chain. The order is that of the data, and a step may
    // occur twice, since its ids come from its position.
    std::vector<const Step *> chosen;
    // Borrowed too, and must be set when a step reads the index; a null leaves the graph without
    // files.
    const IQuirnPackage *files = nullptr; // with "index"
    bool isRead = true;                   // else the result is a row 4 of another branch

private:
    static std::string place(const char *activities, const std::string &input, unsigned base)
    {
        std::string text;
        // With input "10" and base 20, "@" becomes 10 and "#3" becomes 23. `++c` steps over the
        // digit, so a "#" must have one after it, and neither sign can be used in the text for
        // anything else.
        for (const char *c = activities; *c; ++c)
            text += *c == '@' ? input : *c == '#' ? std::to_string(base + unsigned(*++c - '0')) : std::string(1, *c);
        return text;
    }
};

/// "1; 2 | 3" has 2 and 1.
inline std::string countRows(const std::string &groups)
{
    std::string counts;
    // An empty text has no groups and gives an empty result, not a count of 1.
    for (size_t at = 0; at != groups.npos && !groups.empty();) {
        const size_t end = groups.find(" | ", at);
        const std::string group = groups.substr(at, end == groups.npos ? end : end - at);
        // Rows are separated by semicolons, so there is one more row than there are semicolons.
        counts += (counts.empty() ? "" : "; ") + std::to_string(1 + std::count(group.begin(), group.end(), ';'));
        // Steps over the three characters of " | ". In "1; 2 | 3" the separator is at 4, so the
        // second group begins at 7; without another separator `npos` ends the loop.
        at = end == groups.npos ? end : end + 3;
    }
    return counts;
}

} // namespace groupchains
