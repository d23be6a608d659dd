/*
 * Runs small activity graphs around a sequential and a parallel graph loop and compares their
 * rows, errors and statistics with fixed texts. Helpers give the loop its number of iterations and
 * tell each reader in the body which result to take: 0 is the loop's input, n is what iteration n
 * wrote. The fixture sets the global limit on iterations and builds the graph that several tests
 * share. Other tests build their own bodies, to read several results at once or to make a very
 * long pipeline. Activity ids tie helpers to the graph text, so both must change together.
 */
#include "kzn/kzn/settings.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/order.h"
#include "tests/kznserver/loopgraphs.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

struct GraphLoop : CVundArgOf<IHVundGraphLoopArg>
{
    // A count of zero or less is allowed, and the loop then gives its input unchanged, as the
    // cases with 0 and -3 expect.
    explicit GraphLoop(int count) : CVundArgOf(idMeta()), count(count) {}
    unsigned getFlags() override { return GLFcounter; }
    int getIterationCount() override { return count; }
    const int count;
};

/// A sequential loop tells its body the iteration's number as result 0.
unsigned queryIteration(ICodeContext &ctx)
{
    // Iterations count from 1, so a counter of 0 means that the context has none and the number
    // must come from the result instead.
    if (unsigned counter = ctx.getGraphLoopCounter())
        return counter;
    // 20 is the id of the child query in these graphs, so a body under another id could not use
    // this. The owned row keeps its link until the id has been read from it.
    quirnmem::OwnedRow row(ctx.resolveLocalQuery(20)->getLinkedRowResult(0));
    return idOf(row.get());
}

using Choose = std::function<int(unsigned iteration)>;

// Turns the number of the running iteration into the number of the result to read. With `before`,
// iteration 1 reads 0, the loop's input. A choice of -1 means no rows and is not an error here.
struct ReadIteration : CVundArgOf<IHVundGraphLoopResultReadArg>
{
    explicit ReadIteration(Choose choose) : CVundArgOf(idMeta()), choose(std::move(choose)) {}
    int querySequence() override { return choose(queryIteration(*ctx)); }
    const Choose choose;
};

// Tests hand these very pointers around, because the kind is recognised by comparing addresses.
constexpr const char *kinds[] = {"graphloop", "parallelgraphloop"};

class GraphLoopTest : public testing::Test
{
protected:
    // The limit is a global, so the destructor has to put it back to 0, or it would carry over
    // into tests that run later.
    GraphLoopTest() { maxGraphLoopIterations = 1000; }
    ~GraphLoopTest() override { maxGraphLoopIterations = 0; }

    /// Each iteration gives the rows of two earlier ones.
    static std::string runPairs(const char *kind, int count, const Choose &first, const Choose &second,
                                std::string *statistics = nullptr)
    {
        // Compares pointers and not characters: `kind` must be an element of `kinds`, since an
        // equal string from elsewhere could count as sequential. The parallel loop also needs its
        // child query marked as delayed.
        bool isParallel = kind == kinds[1];
        // The split 3 feeds both the loop 2 and a second sink 9. Sink 8 writes what the loop
        // gives, sink 9 the untouched input, which is why the expected texts end in " / 1; 2". In
        // the body, funnel 23 puts the rows of reader 21 before those of reader 22.
        TestGraph graph(
            (std::string("<Activity id='1' kind='inlinetable'/><Activity id='3' kind='split' in='1'/>"
                         "<Activity id='2' in='3:0' _loopid='20' kind='") +
             kind + "'/><ChildQuery id='20' of='2'" + (isParallel ? " delayed='1'" : "") +
             "><Activity id='21' kind='graphloopresultread' _graphId='20'/>"
             "<Activity id='22' kind='graphloopresultread' _graphId='20'/>"
             "<Activity id='23' kind='funnel' in='21,22'/>"
             "<Activity id='24' kind='graphloopresultwrite' in='23' _graphId='20'/></ChildQuery>"
             "<Activity id='8' kind='workunitwrite' in='2'/><Activity id='9' kind='workunitwrite' in='3:1'/>")
                .c_str());
        graph.options().sinkMode = SinkMode::Sequential;
        graph.rows(1, idLayout, "1; 2").helper(3, [] { return new TwoWays; });
        graph.helper(2, [=] { return new GraphLoop(count); });
        graph.helper(21, [=] { return new ReadIteration(first); });
        graph.helper(22, [=] { return new ReadIteration(second); });
        graph.helper(23, [] { return new Append; });
        graph.helper(24, [] { return new CVundArgOf<IHVundGraphLoopResultWriteArg>(idMeta()); });
        std::string outcome = graph.run();
        // Taken after the run and before the graph goes out of scope. Callers that pass no string
        // just get the rows.
        if (statistics)
            *statistics = graph.statistics();
        return outcome;
    }
};

// A start goes through all iterations. Each holds a lock or more, of which the thread sanitizer follows 64, and needs
// stack, of which the address sanitizer makes much more.
#if defined(__SANITIZE_THREAD__)
constexpr int manyIterations = 15;
#elif defined(__SANITIZE_ADDRESS__)
constexpr int manyIterations = 100;
#else
// Equals the limit that the fixture sets, so this case runs the longest loop still allowed.
constexpr int manyIterations = 1000;
#endif

// -1 names no result, so a reader with this choice adds no rows.
int nothing(unsigned) { return -1; }
int before(unsigned iteration) { return int(iteration) - 1; }
// In iteration 1 this is -1 and gives nothing; in iteration 2 it is 0, the loop's input.
int twoBefore(unsigned iteration) { return int(iteration) - 2; }
int input(unsigned) { return 0; }

TEST_F(GraphLoopTest, LetsIterationsReadAllEarlierOnes)
{
    struct Case
    {
        int count;
        Choose first, second;
        const char *expected;
    };
    // With `before` and `twoBefore`, the number of "1; 2" pairs in results 0 to 4 is 1, 1, 2, 3,
    // 5, hence five pairs after four iterations. With `before` twice it doubles: 1, 2, 4. Reading
    // the input twice gives two pairs whatever the count, and reading nothing leaves the loop's
    // part empty.
    const Case cases[] = {{0, before, before, "1; 2"},
                          {-3, before, before, "1; 2"},
                          {1, before, twoBefore, "1; 2"},
                          {4, before, twoBefore, "1; 2; 1; 2; 1; 2; 1; 2; 1; 2"}, // as the Fibonacci numbers grow
                          {2, before, before, "1; 2; 1; 2; 1; 2; 1; 2"},
                          {manyIterations, before, nothing, "1; 2"},
                          {3, input, input, "1; 2; 1; 2"}, // nobody reads 1 and 2
                          {3, nothing, nothing, ""}};
    for (const Case &c : cases)
        for (const char *kind : kinds)
            EXPECT_EQ(runPairs(kind, c.count, c.first, c.second), std::string(c.expected) + " / 1; 2")
                << kind << " " << c.count;
}

TEST_F(GraphLoopTest, RefusesWhatCannotBe)
{
    // Iteration 2 asks for result 2, which is its own, while the others read the input. The two
    // kinds of loop notice this at different places, so their messages differ.
    auto own = [](unsigned iteration) { return iteration == 2 ? 2 : 0; };
    EXPECT_EQ(runPairs(kinds[0], 3, own, nothing),
              "ERROR 1436: Error reading graph result 2 before it is calculated (in graphloopresultread 21)");
    EXPECT_EQ(runPairs(kinds[1], 3, own, nothing), "ERROR 1436: Error reading graph result 2 from iteration 2");
    // 1001 is one more than the fixture's limit, and both kinds must refuse it with the same
    // message.
    for (const char *kind : kinds)
        EXPECT_EQ(runPairs(kind, 1001, before, nothing), "ERROR 1422: Attempt to execute graph 1001 times");
}

#ifndef __SANITIZE_THREAD__ // which follows 64 locks at most
// The count of 1000 is within the limit on iterations, so the refusal must come from the depth of
// the pipeline. A thousand iterations of about a hundred activities each would make some 100,000
// that read from each other.
TEST_F(GraphLoopTest, RefusesAPipelineThatIsTooLong)
{
    // Each iteration reads the one before it through a hundred activities
    std::string body = "<Activity id='100' kind='graphloopresultread' _graphId='20'/>";
    // Activity 101 reads 100, 102 reads 101, and so on up to 199, from which the writer 200 takes
    // its rows.
    for (unsigned id = 101; id < 200; ++id)
        body += "<Activity id='" + std::to_string(id) + "' kind='pull' in='" + std::to_string(id - 1) + "'/>";
    TestGraph graph(("<Activity id='1' kind='inlinetable'/>"
                     "<Activity id='2' in='1' _loopid='20' kind='parallelgraphloop'/><ChildQuery id='20' of='2' "
                     "delayed='1'>" +
                     body +
                     "<Activity id='200' kind='graphloopresultwrite' in='199' _graphId='20'/></ChildQuery>"
                     "<Activity id='8' kind='workunitwrite' in='2'/>")
                        .c_str());
    graph.rows(1, idLayout, "1; 2").helper(2, [] { return new GraphLoop(1000); });
    graph.helper(100, [] { return new ReadIteration(before); });
    // These ids must be the same as in the loop that wrote the text. Each activity only passes on
    // the next row of its input.
    for (unsigned id = 101; id < 200; ++id)
        graph.activity(id, through([](Through &, IEngineRowStream &input) { return input.nextRow(); }));
    graph.helper(200, [] { return new CVundArgOf<IHVundGraphLoopResultWriteArg>(idMeta()); });
    // Only the start of the message is compared, because the place named after it is not fixed by
    // this test.
    EXPECT_THAT(graph.run(), testing::StartsWith("ERROR 1422: Too many activities read from each other at "));
}
#endif

TEST_F(GraphLoopTest, ReportsWhatItsIterationsDid)
{
    std::string statistics;
    // The second reader gives nothing, so an iteration passes on the two rows of the one before it
    // and their number does not grow.
    runPairs(kinds[1], 3, before, nothing, &statistics);
    // Two runs of three iterations with two rows each
    EXPECT_THAT(statistics, HasSubstr("cg20:sg20:a24:NumRowsProcessed=12\n"));
}

// ---- Several results as inputs -----------------------------------------------------------------------------------

struct ReadSeveral : CVundArgOf<IHVundNWayGraphLoopResultReadArg>
{
    explicit ReadSeveral(int other) : CVundArgOf(idMeta()), other(other) {}
    void getSelection(VundNumberList &list) override
    {
        // The first iteration selects only result 0; later ones select the one before them and
        // then `other`. With `other` 0, iteration 3 selects 2 and 0.
        unsigned iteration = queryIteration(*ctx);
        int numbers[] = {int(iteration) - 1, other};
        list.isAll = false;
        // The length is in bytes, not in numbers: 4 for one int, 8 for both. Both are copied below
        // in either case, but the length hides the second one in iteration 1.
        list.length = iteration == 1 ? sizeof(int) : sizeof numbers;
        // Allocated with malloc and not freed here, so whoever takes the list has to free it.
        list.numbers = malloc(sizeof numbers);
        memcpy(list.numbers, numbers, sizeof numbers);
    }
    const int other;
};

/// Reads the concrete inputs of its own one, as n-way activities do.
class ReadConcreteInputs : public Through
{
public:
    // Takes the three arguments that the generic lambda of the test forwards. `Through` gets no
    // function, as nextRow is overridden here.
    ReadConcreteInputs(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager)
        : Through(ctx, factory, probeManager, nullptr)
    {
    }
    const void *nextRow() override
    {
        // `returned` is the index of the concrete stream being read. It stays put when a row is
        // returned, so the next call goes on with the same stream, and moves on at a null. Streams
        // thus follow one another in the order of the selection, without merging.
        for (; returned < input->numConcreteOutputs(); ++returned)
            if (const void *row = input->queryConcreteOutputStream(returned)->nextRow())
                return row;
        return nullptr;
    }
    void stop() override
    {
        // Stops all concrete streams, also those not read to their end, before the base class
        // stops.
        for (unsigned i = 0; i < input->numConcreteOutputs(); ++i)
            input->queryConcreteOutputStream(i)->stop();
        Through::stop();
    }

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // The own input starts first, since the selection depends on the iteration; only then are
        // its concrete inputs counted and started with the same extract.
        Through::startInputs(parentExtractSize, parentExtract, paused);
        for (unsigned i = 0; i < input->numConcreteOutputs(); ++i)
            input->queryConcreteInput(i)->start(parentExtractSize, parentExtract, paused);
    }
};

TEST_F(GraphLoopTest, OffersSeveralResultsAsInputs)
{
    auto runNWay = [](const char *kind, int other) {
        bool isParallel = kind == kinds[1];
        TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/>"
                                     "<Activity id='2' in='1' _loopid='20' kind='") +
                         kind + "'/><ChildQuery id='20' of='2'" + (isParallel ? " delayed='1'" : "") +
                         "><Activity id='21' kind='nwaygraphloopresultread' _graphId='20'/>"
                         "<Activity id='22' kind='nwaymerge' in='21'/>"
                         "<Activity id='24' kind='graphloopresultwrite' in='22' _graphId='20'/></ChildQuery>"
                         "<Activity id='8' kind='workunitwrite' in='2'/>")
                            .c_str());
        graph.rows(1, idLayout, "1; 2").helper(2, [] { return new GraphLoop(3); });
        graph.helper(21, [=] { return new ReadSeveral(other); });
        // Replaces the merge that the text names, so activity 22 needs no helper and no order of
        // rows.
        graph.activity(22, [](auto... with) { return new ReadConcreteInputs(with...); });
        graph.helper(24, [] { return new CVundArgOf<IHVundGraphLoopResultWriteArg>(idMeta()); });
        return graph.run();
    };
    for (const char *kind : kinds) {
        // Iteration 1 reads the input and gives one pair. Iteration 2 reads results 1 and 0 and
        // gives two, iteration 3 reads 2 and 0 and gives three.
        EXPECT_EQ(runNWay(kind, 0), "1; 2; 1; 2; 1; 2") << kind;
        // Unlike for a reader of a single result, -1 is an error in a list. It first appears in
        // iteration 2 and is printed as unsigned, hence 4294967295.
        EXPECT_THAT(runNWay(kind, -1), HasSubstr("ERROR 1436: Error reading graph result 4294967295")) << kind;
    }
}

/// An `if` chooses between a reader of the result and one of several; the other one never starts. The loop's input has
/// a splitter then, which would keep all rows for it.
TEST_F(GraphLoopTest, KeepsNoRowsForReadersThatNeverStart)
{
    struct If : CVundArgOf<IHVundIfArg>
    {
        explicit If(bool isFirst) : CVundArgOf(idMeta()), isFirst(isFirst) {}
        bool isTrue() override { return isFirst; }
        const bool isFirst;
    };
    struct Merge : CVundArgOf<IHVundNWayMergeArg>
    {
        Merge() : CVundArgOf(idMeta()) {}
        ICompare *queryRowCompare() override { return &order; }
        ISteppingMeta *queryStepping() override { return &stepping; }
        // The helper hands out the addresses of these two members, so they must live as long as it
        // does.
        RtlFieldOrder order{*idMeta()->queryTypeInfo(), "id"};
        RtlSteppingMeta stepping{*idMeta()->queryTypeInfo(), "id"};
    };
    const std::string rows = listIds(1, 1000);
    // In the only iteration, reader 21 and the merge both read result 0, so either branch must
    // give the same thousand rows.
    for (bool isFirst : {true, false}) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/>"
                        "<Activity id='2' in='1' _loopid='20' kind='parallelgraphloop'/><ChildQuery id='20' of='2' "
                        "delayed='1'><Activity id='21' kind='graphloopresultread' _graphId='20'/>"
                        "<Activity id='22' kind='nwaygraphloopresultread' _graphId='20'/>"
                        "<Activity id='23' kind='nwaymerge' in='22'/><Activity id='25' kind='if' in='21,23'/>"
                        "<Activity id='24' kind='graphloopresultwrite' in='25' _graphId='20'/></ChildQuery>"
                        "<Activity id='8' kind='workunitwrite' in='2'/>");
        graph.rows(1, idLayout, rows.c_str()).helper(2, [] { return new GraphLoop(1); });
        graph.helper(21, [] { return new ReadIteration(before); }).helper(22, [] { return new ReadSeveral(0); });
        graph.helper(23, [] { return new Merge; }).helper(24, [] {
            return new CVundArgOf<IHVundGraphLoopResultWriteArg>(idMeta());
        });
        graph.helper(25, [=] { return new If(isFirst); });
        graph.scarcity(1000); // a start that fails half-way must not forget a reader, either
        EXPECT_EQ(graph.run(), rows) << isFirst;
    }
}

} // namespace
