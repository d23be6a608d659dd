/*
 * Runs small query graphs and compares what comes out as text. The fixture tests read stranded and
 * grouped arrays row by row. The tests of kinds expand one macro list into tables of generated
 * helpers and put a helper as activity 3 behind inline tables, where a refusal can be a good
 * outcome; the global silentFlags carries flags from a test into its helpers. The batch tests
 * build a random graph from a seed, keep it as text plus preparing steps, and read that same graph
 * row by row and in batches.
 */
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/inputadaptors.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "platform/streams/rowbatch.h"
#include "tests/kit/context.h"
#include "tests/kit/errors.h"
#include "tests/kznserver/ids.h"

#include <random>
#include <set>

namespace {

/// Has a stream for each of some row arrays.
class StrandedInput : public CPseudoQuirnInput
{
public:
    // A strand gets the address and length of its array, not the array itself. The test therefore
    // declares the vector before the input, so that the input is destroyed first.
    explicit StrandedInput(std::vector<quirnmem::RowArray> &strands)
    {
        for (quirnmem::RowArray &rows : strands) {
            auto *strand = new CPointerArrayQuirnInput;
            strand->init(unsigned(rows.length()), rows.begin());
            streams.append(strand);
        }
    }
    // The rows are to be had from the strands alone. A consumer that read this input directly
    // would meet the end at once, and the comparison of rows would fail.
    const void *nextRow() override { return nullptr; }
    // Hands out the bare strands whatever options are asked for. The null result says that no
    // junction was made here, which leaves joining several streams to the caller.
    IStrandJunction *getOutputStreams(IQuirnAgentContext *, unsigned, UnownedArrayOf<IEngineRowStream> &to,
                                      const StrandOptions *, bool, IOrderedCallbackCollection *) override
    {
        for (CPointerArrayQuirnInput *strand : streams)
            to.append(strand);
        return nullptr;
    }

private:
    IArrayOf<CPointerArrayQuirnInput> streams;
};

struct Inputs : testing::Test
{
    void parse(quirnmem::RowArray &rows, const char *text) { parseRows(rows, *allocator, text); }
    // Gives "null" where the stream has no row, which no id can look like, so ends of groups can
    // be compared like rows. The row is released on return; the text is a copy.
    std::string next(IEngineRowStream &stream)
    {
        quirnmem::OwnedRow row(stream.nextRow());
        std::string text;
        if (row)
            appendRow(text, *meta, row.get());
        return row ? text : "null";
    }

    // Members are initialised in this order, and later ones need earlier ones: the context takes
    // the options, the allocator takes both the context and the metadata.
    QueryOptions options;
    TestContext context{options};
    Owned<IOutputMetaData> meta{createTestMeta("unsigned4 id", "")};
    Owned<IEngineRowAllocator> allocator{context.getRowAllocatorEx(meta.get(), 1, 0)};
};

TEST_F(Inputs, JoinStrandsForAConsumerOfOneStream)
{
    options.strandBlockSize = 16;
    // One strand can be read as it is, three need a junction: both branches of connectSingleStream
    // are met.
    for (unsigned numStrands : {1, 3}) {
        std::vector<quirnmem::RowArray> strands(numStrands);
        // The order in which strands are merged is not fixed, so sets are compared. They are
        // multisets because a row that came twice would go unnoticed in a plain set.
        std::multiset<std::string> expected, got;
        for (unsigned i = 0; i < numStrands; ++i)
            for (unsigned row = 0; row < 100; ++row) {
                // Ids differ between strands: strand 0 has 0 to 99, strand 2 has 200 to 299. A
                // lost row or a strand read twice thus changes the result.
                parse(strands[i], std::to_string(i * 100 + row).c_str());
                expected.insert(std::to_string(i * 100 + row));
            }
        Owned<StrandedInput> input(new StrandedInput(strands));
        Owned<IStrandJunction> junction;
        // The junction comes back through the reference and has to be kept while the stream is
        // read. With one strand it stays null, and null is then what startJunction and
        // resetJunction get below.
        IEngineRowStream *stream = connectSingleStream(&context, input.get(), 0, junction, true);
        EXPECT_EQ(bool(junction), numStrands > 1);
        startJunction(junction.get());
        for (std::string row = next(*stream); row != "null"; row = next(*stream))
            got.insert(row);
        resetJunction(junction.get());
        EXPECT_EQ(got, expected);

        std::string failure;
        // This overload has no place to hand a junction back, so several strands must make it
        // throw, while a single strand must still connect.
        try {
            connectSingleStream(&context, input.get(), 0, true);
        } catch (IException *e) {
            // Whoever catches an IException owns it; the Owned releases it.
            Owned<IException> dropped(e);
            failure = "refused";
        }
        EXPECT_EQ(failure, numStrands > 1 ? "refused" : "") << "where no junction can be kept";
    }
}

TEST_F(Inputs, OfAnArrayKeepItsGroups)
{
    quirnmem::RowArray rows;
    parse(rows, "1; 2 | 3");
    Owned<CPointerArrayQuirnInput> input(new CPointerArrayQuirnInput);
    input->init(unsigned(rows.length()), rows.begin());
    // A null ends a group, and a second null in a row ends the input. So "1; 2 | 3" reads as 1, 2,
    // null, then 3, null for the end of the last group and null for the end of everything.
    for (const char *expected : {"1", "2", "null", "3", "null", "null"})
        EXPECT_EQ(next(*input), expected);
}

} // namespace

namespace {

/// A helper that does nothing of its own.
template <class I, class... Others> IHVundArg *makeSilent(IOutputMetaData *format) { return new CVundArgOf<I>(format); }

// Makes a table entry of one item of ACTIVITY_KINDS: the kind's name and a function that creates
// its helper. Of the interfaces in the variable arguments makeSilent uses the first; the other
// parameters are there to match the list.
#define SILENT_HELPER(name, inputs, rows, groups, ...) {#name, makeSilent<__VA_ARGS__>},
const struct
{
    const char *kind;
    IHVundArg *(*makeHelper)(IOutputMetaData *);
} silentKinds[] = {ACTIVITY_KINDS(SILENT_HELPER)};
#undef SILENT_HELPER

} // namespace

/// What cannot run is refused.
TEST(Kinds, RunOrAreRefusedWhateverTheirInputs)
{
    unsigned numKinds = 0;
    for (const auto &one : silentKinds) {
        const VundActivityKind kind = findActivityKind(one.kind);
        if (kind == VAKremotegraph) // needs agents
            continue;
        for (unsigned numInputs = 0; numInputs <= 2; ++numInputs) {
            // The index is the number of inputs. Both sources stay in the graph even when activity
            // 3 reads neither.
            const char *const in[] = {"", "in='1'", "in='1,2'"};
            const std::string sources = "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>";
            // Without a reader activity 3 ends the graph itself, with one its rows are asked for.
            // Kinds that are made for one of these places are tried in the other as well.
            for (const char *reader : {"", "<Activity id='4' kind='workunitwrite' in='3'/>"}) {
                SCOPED_TRACE(std::string(one.kind) + " " + in[numInputs] + reader);
                TestGraph graph(
                    (sources + "<Activity id='3' kind='" + one.kind + "' " + in[numInputs] + "/>" + reader).c_str());
                graph.rows(1, idLayout, "1; 2").rows(2, idLayout, "1; 3").helper(3, [&] {
                    return one.makeHelper(idMeta());
                });
                const std::string outcome = graph.run();
                // With fewer inputs than the kind needs the query has to fail with an error. With
                // enough of them any outcome will do, an error too: what counts is that the run
                // comes to an end.
                EXPECT_TRUE(numInputs >= countNeededInputs(kind) || outcome.find("ERROR") == 0) << outcome;
            }
        }
        ++numKinds;
    }
    // An empty or shortened table would let the loop pass without testing much.
    EXPECT_GT(numKinds, 150u);
}

/// Nobody reads a row as one of another format, which would be the memory behind it: helpers that make no rows of their
/// own leave none, unless the query is refused.
TEST(Kinds, PassNoRowsOnInAnotherFormat)
{
    // The helper promises two fields of four bytes, but the rows of the inputs have one. Reading
    // such a row in the promised format would reach four bytes past it.
    const Owned<IOutputMetaData> longer(createTestMeta("unsigned4 id; unsigned4 more", ""));
    unsigned numRefused = 0;
    for (const auto &one : silentKinds)
        for (const char *in : {"1", "1,2"}) {
            if (findActivityKind(one.kind) == VAKremotegraph)
                continue;
            TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                                         "<Activity id='3' kind='") +
                             one.kind + "' in='" + in + "'/><Activity id='4' kind='workunitwrite' in='3'/>")
                                .c_str());
            // The id is long and unusual, so finding it in the outcome means that an input row got
            // through. It is there twice in the first input and once in the second, so that kinds
            // that compare rows find equal ones.
            graph.rows(1, idLayout, "123454321; 123454321").rows(2, idLayout, "123454321");
            graph.helper(3, [&] { return one.makeHelper(longer.get()); });
            const std::string outcome = graph.run();
            EXPECT_EQ(outcome.find("123454321"), outcome.npos) << one.kind << ": " << outcome;
            // The comparison adds 0 or 1. Counting refusals shows below that the formats are
            // really checked, and that the id is not just missing because no rows came.
            numRefused += outcome.find("but gets \"unsigned4 id\"") != outcome.npos;
        }
    EXPECT_GT(numRefused, 50u);
}

namespace {

/// What an interface calls its flags, whatever helpers say.
unsigned silentFlags;
// Wraps a helper so that the named method returns silentFlags. The requires expression looks
// whether the helper has that method at all: an override of a missing one would not compile, so
// the specialisation for false passes such a helper through unchanged. Both inherit the
// constructors, which lets wrappers be nested.
#define FLAGS(name)                                                                                                    \
    template <class Helper, bool hasThem = requires(Helper & helper) { helper.name(); }                                \
    > struct With_##name : Helper                                                                                      \
    {                                                                                                                  \
        using Helper::Helper;                                                                                          \
        unsigned name() override { return silentFlags; }                                                               \
    };                                                                                                                 \
    template <class Helper> struct With_##name<Helper, false> : Helper                                                 \
    {                                                                                                                  \
        using Helper::Helper;                                                                                          \
    };
FLAGS(getFlags)
FLAGS(getJoinFlags)
FLAGS(getAggregateFlags)
FLAGS(getAlgorithmFlags)
FLAGS(getPipeFlags)
FLAGS(getCallFlags)
FLAGS(getFetchFlags)
FLAGS(getSteppedFlags)
FLAGS(getXmlFlags)
#undef FLAGS

template <class I, class... Others> IHVundArg *makeFlagged(IOutputMetaData *format)
{
    // Each layer cares for one method and leaves the others alone, so the order of nesting does
    // not matter. The format goes through the inherited constructors down to CVundArgOf.
    return new With_getFlags<With_getJoinFlags<With_getAggregateFlags<With_getAlgorithmFlags<With_getPipeFlags<
        With_getCallFlags<With_getFetchFlags<With_getSteppedFlags<With_getXmlFlags<CVundArgOf<I>>>>>>>>>>(format);
}
#define FLAGGED_HELPER(name, inputs, rows, groups, ...) {#name, makeFlagged<__VA_ARGS__>},
const struct
{
    const char *kind;
    IHVundArg *(*makeHelper)(IOutputMetaData *);
} flaggedKinds[] = {ACTIVITY_KINDS(FLAGGED_HELPER)};
#undef FLAGGED_HELPER

} // namespace

/// A flag may ask for what a helper has not.
TEST(Kinds, RunOrAreRefusedWhateverTheirFlags)
{
    const Owned<IOutputMetaData> longer(createTestMeta("unsigned4 id; unsigned4 more", ""));
    // The fixed seed gives the same flags in each run, so a failure can be repeated.
    std::mt19937 random(1);
    constexpr const char *isRead = "<Activity id='4' kind='workunitwrite' in='3'/>";
    // A kind gets five rounds with new flags each time, two without a reader and three with one.
    for (const auto &one : flaggedKinds)
        for (const char *reader : {"", "", isRead, isRead, isRead}) {
            if (findActivityKind(one.kind) == VAKremotegraph)
                continue;
            // A bit is set only if both numbers have it, so with a chance of one in four: about 8
            // of 32 flags at a time instead of 16. Helpers look at the global when they are
            // called, so it has to be set before the graph runs.
            silentFlags = unsigned(random() & random());
            SCOPED_TRACE(one.kind + std::string(" with flags ") + std::to_string(silentFlags));
            TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                                         "<Activity id='3' kind='") +
                             one.kind + "' in='1,2'/>" + reader)
                                .c_str());
            graph.rows(1, idLayout, "123454321; 123454321; 7").rows(2, idLayout, "123454321");
            graph.helper(3, [&] { return one.makeHelper(longer.get()); });
            const std::string outcome = graph.run();
            EXPECT_EQ(outcome.find("123454321"), outcome.npos) << outcome;
        }
}

// ---- Batches -------------------------------------------------------------------------------------------------------
//
// Rows in batches are those that come one by one, with the same ends of groups and the same failures behind the same
// rows. The activities here hand on what their inputs have.

namespace {
namespace batches {

// Throws from within a helper, with the row's id as the error's number. Filter and Project use
// different ids, so the error tells which of them failed.
void failAt(const void *row, unsigned id)
{
    if (idOf(row) == id)
        throwError(id, "cannot");
}

struct Filter : CVundArgOf<IHVundFilterArg>
{
    using CVundArgOf::CVundArgOf;
    bool accepts(const void *row) override
    {
        failAt(row, 98);
        // Drops multiples of 4: 8 is dropped, 9 stays.
        return idOf(row) % 4;
    }
};
struct Project : CVundArgOf<IHVundProjectArg>
{
    using CVundArgOf::CVundArgOf;
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        failAt(row, 99);
        // A size of 0 means that no row was made, so multiples of 5 are skipped: 10 vanishes, 11
        // is copied.
        return idOf(row) % 5 ? writeId(out, idOf(row)) : 0;
    }
};
struct Concat : CVundArgOf<IHVundFunnelArg>
{
    using CVundArgOf::CVundArgOf;
    // One input is read after the other. In any other order two reads of the same graph could
    // differ without being wrong.
    bool isOrdered() override { return true; }
};
struct FirstN : CVundArgOf<IHVundFirstNArg>
{
    FirstN(IOutputMetaData *meta, unsigned skip, unsigned limit) : CVundArgOf(meta), skip(skip), limit(limit) {}
    uint64_t getSkip() override { return skip; }
    uint64_t getLimit() override { return limit; }
    const unsigned skip, limit;
};
struct Limit : CVundArgOf<IHVundLimitArg>
{
    Limit(IOutputMetaData *meta, unsigned limit) : CVundArgOf(meta), limit(limit) {}
    uint64_t getRowLimit() override { return limit; }
    const unsigned limit;
};

/// Writes down what it reads. `most`: rows in a batch; 0: one by one.
class Reader : public CQuirnServerActivity
{
public:
    Reader(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
           unsigned most, bool areKept, std::string &seen)
        : CQuirnServerActivity(ctx, factory, probeManager), most(most), areKept(areKept), seen(seen)
    {
    }
    // A sink is executed and has no reader of its own, so a call is an error.
    const void *nextRow() override { throwInternalError(); }
    void stopSink(unsigned) override { stop(); }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        start(parentExtractSize, parentExtract, false);
        // Reading happens inside errorOf, so a failure becomes text and stop() is still reached.
        // The rows before the failure survive in the member `rows`, which puts the place of the
        // failure into the comparison.
        seen = errorOf([&] { readAll(); }) + " after";
        seen += rows;
        stop();
    }

private:
    void readAll()
    {
        rows.clear();
        BatchReader batches(*inputStream, areKept);
        for (bool atEnd = false;;) {
            // A single row is owned and released at the end of the round. A row from a batch is
            // just looked at and is not released here.
            const quirnmem::OwnedRow single(most ? nullptr : inputStream->nextRow());
            const void *row = most ? batches.lookAtNext(most) : single.get();
            rows += row ? " " + std::to_string(idOf(row)) : " |";
            // The exchange notes this null and returns whether the one before was null too. Rows 1
            // and 2 in one group give " 1 2 | |": the first null sets atEnd, the second returns. A
            // row in between clears atEnd again below.
            if (!row && std::exchange(atEnd, true))
                return;
            atEnd = atEnd && !row;
        }
    }

    const unsigned most;
    const bool areKept;
    std::string &seen, rows;
};

class RandomGraph
{
public:
    // `random` is declared before isGrouped, which already draws from it. The graph is built in
    // the body, when parts and nextId are ready.
    explicit RandomGraph(unsigned seed) : random(seed), isGrouped(below(2)) { last = add(4); }
    // Makes a new TestGraph for each call from the same text and steps, so calls differ just in
    // how the Reader reads. Activity 1 is reserved for the Reader, which is why nextId starts at
    // 2.
    std::string read(unsigned most, bool areKept) const
    {
        std::string seen;
        TestGraph graph((text + "<Activity id='1' kind='workunitwrite' in='" + std::to_string(last) + "'/>").c_str());
        for (const auto &prepare : parts)
            prepare(graph);
        graph.activity(
            1, [&](auto... with) { return new Reader(with..., most, areKept, seen); }, true);
        const std::string outcome = graph.run();
        return outcome + seen;
    }
    std::string text;

private:
    unsigned below(unsigned end) { return unsigned(random() % end); }
    /// Returns the activity's id.
    unsigned add(unsigned depth)
    {
        IOutputMetaData *format = idMeta(isGrouped ? "|" : "");
        // Depth falls by one with each level and depth 0 gives a source, so the recursion ends: at
        // most four activities above a source, and at most 16 sources if all are funnels. Cases 5
        // and 6 both make a funnel.
        switch (depth ? below(7) : 0) {
        case 0:
            return addSource();
        case 1:
            // The inputs are added before addActivity takes an id, so an activity has a higher id
            // than its inputs, and the root the highest.
            return addActivity("filter", {add(depth - 1)}, [=] { return new Filter(format); });
        case 2:
            return addActivity("project", {add(depth - 1)}, [=] { return new Project(format); });
        case 3: {
            const unsigned skip = below(2) * below(9), limit = below(40);
            return addActivity("firstn", {add(depth - 1)}, [=] { return new FirstN(format, skip, limit); });
        }
        case 4: {
            const unsigned limit = 5 + below(90);
            return addActivity("limit", {add(depth - 1)}, [=] { return new Limit(format, limit); });
        }
        default:
            return addActivity("funnel", {add(depth - 1), add(depth - 1)}, [=] { return new Concat(format); });
        }
    }
    unsigned addSource()
    {
        const unsigned id = nextId++;
        std::string rows;
        // Up to 29 rows, perhaps none, with ids from 1 to 99, so 98 and 99 can make helpers fail.
        // In a grouped graph about one separator in four ends a group.
        for (unsigned i = below(30); i; --i)
            rows += (rows.empty() ? "" : isGrouped && !below(4) ? " | " : "; ") + std::to_string(1 + below(99));
        text += "<Activity id='" + std::to_string(id) + "' kind='inlinetable'/>";
        const bool fails = !below(6);
        // Steps are run once for each read, long after this method has returned, so they capture
        // copies.
        parts.push_back([=](TestGraph &graph) {
            graph.rows(id, idLayout, rows.c_str());
            if (fails)
                graph.failure(id, int(id), "broken");
        });
        return id;
    }
    unsigned addActivity(const char *kind, std::vector<unsigned> inputs, HelperMaker helper)
    {
        const unsigned id = nextId++;
        std::string in;
        for (unsigned input : inputs)
            in += (in.empty() ? "" : ",") + std::to_string(input);
        text += "<Activity id='" + std::to_string(id) + "' kind='" + kind + "' in='" + in + "'/>";
        parts.push_back([=](TestGraph &graph) { graph.helper(id, helper); });
        return id;
    }

    std::mt19937 random;
    const bool isGrouped;
    std::vector<std::function<void(TestGraph &)>> parts;
    unsigned nextId = 2, last;
};

} // namespace batches
} // namespace

TEST(Batches, HoldWhatComesOneByOne)
{
    unsigned numFailed = 0;
    for (unsigned seed = 0; seed < 300; ++seed) {
        const batches::RandomGraph graph(seed);
        const std::string expected = graph.read(0, true);
        numFailed += expected[0] != ' ';
        // Batches have 1 to 100 rows: seeds 0 to 2 read single rows, seeds 297 to 299 read 100 at
        // a time. Three seeds share a size, so both values of areKept occur with it.
        EXPECT_EQ(graph.read(1 + seed / 3, seed % 2), expected) << graph.text;
    }
    // An outcome without an error starts with the space of " after". Enough graphs have to fail,
    // or failures behind the same rows would hardly be tested.
    EXPECT_GT(numFailed, 50u);
}

/// A helper may keep no pointer to a row that it was given: a debug build shows when one does.
TEST(Batches, AreOverwrittenBehindHelpers)
{
    // Does what a helper must not do: it looks at the row of the call before.
    struct Keeps : batches::Project
    {
        using Project::Project;
        size32_t transform(ARowBuilder &out, const void *row) override
        {
            const void *const before = std::exchange(kept, row);
            return writeId(out, before ? idOf(before) : 0);
        }
        void onStart(const byte *, MemoryBuffer *) override { kept = nullptr; }
        const void *kept;
    };
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='project' in='1'/>"
                    "<Activity id='3' kind='project' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>");
    graph.rows(1, idLayout, "1; 2; 3; 4");
    graph.helper(2, [] { return new batches::Project(idMeta()); }).helper(3, [] { return new Keeps(idMeta()); });
    const std::string overwritten = std::to_string(0xDEDEDEDE);
    // The first row has no predecessor and gives 0. The other three read a row that has been
    // overwritten by then, instead of the ids 1, 2 and 3.
    EXPECT_EQ(graph.run(), "0; " + overwritten + "; " + overwritten + "; " + overwritten);
}
