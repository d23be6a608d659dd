/*
 * Tests loops whose body is a child graph that runs once for each iteration, in sequence or with
 * several iterations at once. Shared functions build the graph text: source 1 feeds loop 2, whose
 * body reads its rows from result 1 and writes the next ones to result 0. The `Loop` helper
 * answers the engine's questions from a LoopSettings, so a test varies settings and body and
 * compares the text that the graph returns. One part runs random bodies and compares them with a
 * plain model of the same steps; the others cover how loops end, fail, get stopped and overlap in
 * time. The fixture sets the global limits that the tests count on.
 */
#include "kzn/kzn/settings.h"
#include "platform/core/clock.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/project.h"
#include "tests/kznserver/loopgraphs.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <random>
#include <sstream>
#include <thread>

using testing::HasSubstr;

namespace {

// Tests fill this with designated initializers, which have to follow the order of the fields here.
struct LoopSettings
{
    unsigned flags = 0;
    int count = 0;
    // Has a meaning only together with LFparallel in `flags`. Many tests use 0 for "in sequence"
    // and then leave that flag out, but 0 with the flag is a case of its own.
    unsigned numParallel = 0;
    // If set, decides for each row whether it enters the iteration `counter` or leaves the loop.
    // If empty, all rows enter.
    std::function<bool(unsigned counter, unsigned id)> enters = nullptr;
    std::function<bool(unsigned counter, unsigned count)> continues = nullptr;
    bool runsFirst = true;
    // Number of the result in which the body says whether to go on; it matters with
    // LFnewloopagain.
    unsigned continueResult = 3;
};

struct Loop : CVundArgOf<IHVundLoopArg>
{
    explicit Loop(const LoopSettings &settings) : CVundArgOf(idMeta()), settings(settings) {}
    // LFfiltered follows from `enters`, so a test cannot set one without the other. entersLoop()
    // calls the function without checking it, and an empty std::function would throw.
    unsigned getFlags() override { return settings.flags | (settings.enters ? unsigned(LFfiltered) : 0u); }
    int getIterationCount() override { return settings.count; }
    unsigned getParallelIterations() override { return settings.numParallel; }
    bool entersLoop(unsigned counter, const void *row) override { return settings.enters(counter, idOf(row)); }
    bool continueLoop(unsigned counter, unsigned count, const void **) override
    {
        // Needs `continues` to be set, which the tests with a loop that ends by this question do.
        return settings.continues(counter, count);
    }
    // The extract is a single unsigned, 7. GivesItsBodyAnExtractOfItsOwn checks both its size and
    // its value.
    void buildParentExtract(rtlRowBuilder &out) override { out.appendValue(7u); }
    bool runsFirstIteration() override { return settings.runsFirst; }
    unsigned getContinueSequence() override { return settings.continueResult; }
    const LoopSettings settings;
};

class LoopTest : public testing::Test
{
protected:
    // These limits are globals, so the destructor sets them back to 0 for the tests that follow.
    // WithoutRowsDoesNotGoOnForEver relies on the 1000: the empty iteration 1001 is the one that
    // fails.
    LoopTest()
    {
        parallelLoopFlowLimit = 100;
        maxEmptyLoopIterations = 1000;
    }
    ~LoopTest() override
    {
        parallelLoopFlowLimit = 0;
        maxEmptyLoopIterations = 0;
    }
};

/// Source 1, loop 2, collector 9. The body reads its rows with 21 and writes them with 29.
std::string describeLoop(const char *kind, const LoopSettings &settings, const std::string &body)
{
    // A parallel loop passes rows on while the iteration before is still running, so its body
    // reads from a stream; a sequential one reads a finished result.
    const char *reader = settings.flags & LFparallel ? "localstreamread" : "localresultread";
    return std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='") + kind +
           "' in='1' _loopid='20'/><ChildQuery id='20' of='2'><Activity id='21' _graphId='20' kind='" + reader + "'/>" +
           body + "</ChildQuery>";
}

TestGraph &setLoop(TestGraph &graph, const LoopSettings &settings, const char *rows)
{
    graph.rows(1, idLayout, rows);
    // The lambda copies the settings, so the helper does not depend on the caller's object.
    // Activities 21 and 29 must exist in the body, since their helpers are attached here for every
    // loop.
    graph.helper(2, [=] { return new Loop(settings); });
    return graph.helper(21, [] { return new ReadResult(1); }).helper(29, [] { return new WriteResult(0); });
}

/// The body appends the number of each iteration.
std::string countIterations(const char *kind, LoopSettings settings, const char *rows,
                            std::string *statistics = nullptr)
{
    // The flag makes the loop supply its counter as result 2, which activity 22 reads. The funnel
    // puts it behind the rows, so an empty input and three iterations give "1; 2; 3".
    settings.flags |= LFcounter;
    TestGraph graph(
        (describeLoop(kind, settings,
                      "<Activity id='22' kind='localresultread' _graphId='20'/><Activity id='23' kind='funnel' "
                      "in='21,22'/><Activity id='29' kind='localresultwrite' in='23' _graphId='20'/>") +
         "<Activity id='9' kind='workunitwrite' in='2'/>")
            .c_str());
    setLoop(graph, settings, rows);
    graph.helper(22, [] { return new ReadResult(2); }).helper(23, [] { return new Append; });
    std::string outcome = graph.run();
    if (statistics)
        *statistics = graph.statistics();
    return outcome;
}

/// The body passes its rows on.
std::string sendRound(const char *kind, const LoopSettings &settings, const char *rows)
{
    TestGraph graph((describeLoop(kind, settings, "<Activity id='29' kind='localresultwrite' in='21' _graphId='20'/>") +
                     "<Activity id='9' kind='workunitwrite' in='2'/>")
                        .c_str());
    return setLoop(graph, settings, rows).run();
}

TEST_F(LoopTest, GivesEachIterationWhatCameOutOfTheOneBefore)
{
    struct Case
    {
        int count;
        const char *rows, *expected;
    };
    // A count of 0 or below passes the input on untouched. Empty input does not end a counted
    // loop, as its body can still make rows.
    const Case cases[] = {{0, "10; 20", "10; 20"},  {-5, "10", "10"},   {1, "10 | 20 | 30", "10; 20; 30; 1"},
                          {0, "10 | 20", "10; 20"}, {3, "", "1; 2; 3"}, {10, "0", "0; 1; 2; 3; 4; 5; 6; 7; 8; 9; 10"}};
    for (const Case &c : cases) {
        EXPECT_EQ(countIterations("loopcount", {.count = c.count}, c.rows), c.expected);
        // Here 0 is passed along with LFparallel, so the loop has to choose a number itself; 50 is
        // more than there are iterations.
        for (unsigned numParallel : {0, 1, 4, 10, 50})
            EXPECT_EQ(countIterations("loopcount", {.flags = LFparallel, .count = c.count, .numParallel = numParallel},
                                      c.rows),
                      c.expected)
                << numParallel;
    }
}

TEST_F(LoopTest, CountsWhatEachIterationDoes)
{
    for (unsigned numParallel : {1, 4}) {
        std::string statistics;
        countIterations("loopcount", {.flags = LFparallel, .count = 10, .numParallel = numParallel}, "0", &statistics);
        const std::string name = "a22:NumRowsProcessed="; // a row in each iteration
        unsigned rows = 0;
        // Adds up all places where the activity is listed, as the counts may be spread over
        // several. Each search starts behind the last match, and stoul() stops at the first
        // character that is no digit.
        for (size_t at = 0; (at = statistics.find(name, at)) != statistics.npos; at += name.size())
            rows += unsigned(std::stoul(statistics.substr(at + name.size())));
        // The graph runs twice, so ten iterations with one counter row each make 20 rows.
        constexpr unsigned runs = 2;
        EXPECT_EQ(rows, runs * 10) << statistics;
    }
}

TEST_F(LoopTest, EndsAsItsKindSays)
{
    for (unsigned flags : {0u, unsigned(LFparallel)}) { // which only counted loops can be
        // The question comes before an iteration, with its number and the rows at hand. Here 1 and
        // 2 are accepted and 3 is refused, so the body appends just 1 and 2. With no rows, `count`
        // is 0 and even the first iteration is skipped.
        auto belowThree = [](unsigned counter, unsigned count) { return counter < 3 && count; };
        EXPECT_EQ(countIterations("loopdataset", {.flags = flags, .continues = belowThree}, "10 | 20"), "10; 20; 1; 2");
        EXPECT_EQ(countIterations("loopdataset", {.flags = flags, .continues = belowThree}, ""), "");
        // Row 0 is refused in iteration 1, row 1 in iteration 2 and so on, so the rows come out
        // sorted by id although they went in as 3, 1, 2, 0.
        auto whileLarge = [](unsigned counter, unsigned id) { return id >= counter; };
        EXPECT_EQ(sendRound("looprow", {.flags = flags, .enters = whileLarge}, "3; 1; 2; 0"), "0; 1; 2; 3");
        EXPECT_EQ(sendRound("looprow", {.flags = flags}, ""), "");
    }
}

TEST_F(LoopTest, AsksItsBodyWhetherToGoOn)
{
    for (bool runsFirst : {true, false})
        for (const char *kind : {"loopdataset", "loopcount"}) {
            // The count of 9 is higher than the number of iterations expected, so a loop that
            // ignored the body's answer would show up by extra counters.
            LoopSettings settings{.flags = LFcounter | LFnewloopagain | LFparallel, .count = 9, .runsFirst = runsFirst};
            TestGraph graph((describeLoop(kind, settings,
                                          "<Activity id='22' kind='localresultread' _graphId='20'/>"
                                          "<Activity id='23' kind='split' in='22'/>"
                                          "<Activity id='24' kind='funnel' in='21,23:0'/>"
                                          "<Activity id='25' kind='sort' in='23:1'/>"
                                          "<Activity id='28' kind='localresultwrite' in='25' _graphId='20'/>"
                                          "<Activity id='29' kind='localresultwrite' in='24' _graphId='20'/>") +
                             "<Activity id='9' kind='workunitwrite' in='2'/>")
                                .c_str());
            setLoop(graph, settings, "10");
            // The counter is needed twice: output 0 of the split goes behind the rows, output 1
            // becomes the answer in result 3, the default of `continueResult`.
            graph.helper(22, [] { return new ReadResult(2); }).helper(23, [] { return new TwoWays; });
            graph.helper(24, [] { return new Append; }).helper(28, [] { return new WriteResult(3); });
            graph.activity(25, through([](Through &self, IEngineRowStream &input) -> const void * {
                               quirnmem::OwnedRow counter(input.nextRow());
                               // Counters 1 to 3 give id 1, which means go on, and 4 gives id 0.
                               // The iteration that says no still counts, so its 4 is in the
                               // output. Without a first iteration there is nobody to ask, and the
                               // input comes out as it was.
                               return counter ? self.makeId(idOf(counter.get()) < 4) : nullptr;
                           }));
            EXPECT_EQ(graph.run(), runsFirst ? "10; 1; 2; 3; 4" : "10") << kind;
        }
}

TEST_F(LoopTest, GoesOnWhileTheFirstRowOfItsOutputSaysSo)
{
    // The answer is read from result 0, the rows themselves. In iterations 1 and 2 the first row
    // is 1, so the loop goes on. In iteration 3 row 1 leaves, 0 becomes the first row and ends the
    // loop. If the loop went on, 7 would leave in iteration 5, before the 0 that enters each time.
    auto enters = [](unsigned counter, unsigned id) { return id == 1 ? counter < 3 : id == 0 || counter < 5; };
    EXPECT_EQ(sendRound("loopdataset", {.flags = LFnewloopagain, .enters = enters, .continueResult = 0}, "1; 0; 7"),
              "1; 0; 7");
}

TEST_F(LoopTest, LetsRowsLeaveEarly)
{
    auto enters = [](unsigned counter, unsigned id) { return id >= counter; };
    // A group of which nothing is left must not look like the end
    EXPECT_EQ(sendRound("loopcount", {.count = 4, .enters = enters}, "9 | 1 | 2; 0 | 8"), "0; 1; 2; 9; 8");
    for (unsigned numParallel : {1, 3, 4}) {
        std::string rows =
            sendRound("loopcount", {.flags = LFparallel, .count = 4, .numParallel = numParallel, .enters = enters},
                      "9 | 1 | 2; 0 | 8");
        // Iterations that run at once may let their rows out in any order. The ids are distinct
        // single digits, so the right length and a match for each id mean that no row is lost or
        // doubled.
        EXPECT_EQ(rows.length(), strlen("9; 1; 2; 0; 8")) << rows;
        for (const char *id : {"9", "1", "2", "0", "8"})
            EXPECT_THAT(rows, HasSubstr(id));
    }
}

// ---- Random bodies beside a plain model --------------------------------------------------------------------------

using Ids = std::vector<unsigned>;

// Writes ids in the form in which a graph takes and returns them, so that it serves for the input
// of a random loop and for its expected output.
std::string listAll(const Ids &ids)
{
    std::string text;
    for (unsigned id : ids)
        text += (text.empty() ? "" : "; ") + std::to_string(id);
    return text;
}

Ids sorted(Ids ids)
{
    std::sort(ids.begin(), ids.end());
    return ids;
}

// One random step of a loop body. apply() is the plain model of it, and StepHelpers holds the
// helpers that make real activities do the same, so a change to one needs the matching change to
// the other.
struct BodyStep
{
    enum Kind
    {
        firstRows,
        filter,
        project, // of the rows that the filter would pass; it needs no new start in each iteration
        twice,
        nothing, // an `if` that is false: its input never starts
        both,    // all rows, and behind them the first ones
        // Not a step but the upper end for drawing one at random; new kinds belong above it.
        numKinds
    } kind;
    unsigned number;

    Ids apply(const Ids &in) const
    {
        // Cut to the size of the input, since `number` may be larger than that; 0 gives no rows.
        const Ids first(in.begin(), in.begin() + std::min<size_t>(number, in.size()));
        Ids out;
        switch (kind) {
        case firstRows:
            return first;
        case filter:
            std::copy_if(in.begin(), in.end(), std::back_inserter(out), [this](unsigned id) { return accepts(id); });
            return out;
        case project:
            for (unsigned id : in)
                if (accepts(id))
                    out.push_back(id + number);
            return out;
        case twice:
            // The two rows are those that StepHelpers::Twice makes with counters 1 and 2: id 10
            // and number 3 give 13 and 16.
            for (unsigned id : in)
                out.insert(out.end(), {id + number, id + 2 * number});
            return out;
        case both:
            out = in;
            out.insert(out.end(), first.begin(), first.end());
            return out;
        default:
            return out;
        }
    }
    // Refuses the multiples of `number + 2`. The 2 keeps the divisor from being 0, or 1, which
    // would refuse every row. With number 1, id 9 is refused and 10 accepted.
    bool accepts(unsigned id) const { return id % (number + 2); }
};

struct StepHelpers
{
    struct First : CVundArgOf<IHVundFirstNArg>
    {
        explicit First(unsigned limit) : CVundArgOf(idMeta()), limit(limit) {}
        uint64_t getLimit() override { return limit; }
        const unsigned limit;
    };
    struct Filter : CVundArgOf<IHVundFilterArg>
    {
        explicit Filter(BodyStep step) : CVundArgOf(idMeta()), step(step) {}
        bool accepts(const void *row) override { return step.accepts(idOf(row)); }
        const BodyStep step;
    };
    struct Project : CVundArgOf<IHVundProjectArg>
    {
        explicit Project(BodyStep step) : CVundArgOf(idMeta()), step(step) {}
        size32_t transform(ARowBuilder &out, const void *row) override
        {
            // A size of 0 means that no row was made, so a project can drop rows as the filter
            // does.
            return step.accepts(idOf(row)) ? writeId(out, idOf(row) + step.number) : 0;
        }
        const BodyStep step;
    };
    struct Twice : CVundArgOf<IHVundNormalizeArg>
    {
        explicit Twice(unsigned number) : CVundArgOf(idMeta()), number(number) {}
        unsigned getRowCount(const void *) override { return 2; }
        size32_t transform(ARowBuilder &out, const void *row, unsigned counter) override
        {
            return writeId(out, idOf(row) + counter * number);
        }
        const unsigned number;
    };
    struct Never : CVundArgOf<IHVundIfArg>
    {
        Never() : CVundArgOf(idMeta()) {}
        bool isTrue() override { return false; }
    };
};

// A counted loop with random rows and steps, which can be predicted by the model and run as a
// graph. Both are const and start from the same members, so one object can be run with several
// degrees of parallelism against a single prediction.
class RandomLoop
{
public:
    explicit RandomLoop(std::mt19937 &random)
    {
        // The standard fixes what mt19937 returns, but not what its distributions make of it. With
        // a plain remainder, a seed gives the same loops with every library.
        auto below = [&](unsigned end) { return unsigned(random() % end); };
        count = int(below(5));
        // The order of these draws decides which loops a seed gives; adding or moving one changes
        // all that follow.
        isFiltered = below(2);
        for (unsigned i = below(4); i--;)
            steps.push_back({BodyStep::Kind(below(BodyStep::numKinds)), below(5)});
        for (unsigned i = below(12); i--;)
            rows.push_back(below(40));
    }

    // Used by the model and by the real helper alike. With a filter, id 5 leaves in iteration 1,
    // as 5 + 1 is a multiple of 3, while id 6 stays until iteration 3.
    bool enters(unsigned counter, unsigned id) const { return !isFiltered || (id + counter) % 3; }

    Ids predict() const
    {
        // Rows that leave are collected by iteration, and those still inside after the last one go
        // behind them. For rows 6 and 5, a filter, one iteration and no steps, 5 leaves and 6
        // enters, which gives "5; 6".
        Ids inside = rows, left;
        for (unsigned counter = 1; counter <= unsigned(count); ++counter) {
            Ids entering;
            for (unsigned id : inside)
                (enters(counter, id) ? entering : left).push_back(id);
            for (const BodyStep &step : steps)
                entering = step.apply(entering);
            inside = entering;
        }
        left.insert(left.end(), inside.begin(), inside.end());
        return left;
    }

    std::string run(unsigned numParallel) const // 0: in sequence
    {
        LoopSettings settings{.flags = numParallel ? LFparallel : 0u, .count = count, .numParallel = numParallel};
        // The lambda keeps a pointer to this object, which is fine because the graph that uses it
        // ends with this method.
        if (isFiltered)
            settings.enters = [this](unsigned counter, unsigned id) { return enters(counter, id); };
        // `last` is the activity whose output the next step reads. Without any steps it remains
        // 21, and the writer takes the rows straight from the reader.
        std::string body, last = "21";
        // `in` has to be a copy: callers pass `last`, which the first line here overwrites before
        // `in` is used.
        auto add = [&](unsigned id, const char *kind, std::string in) {
            last = std::to_string(id);
            body += "<Activity id='" + last + "' kind='" + kind + "' in='" + in + "'/>";
        };
        for (unsigned i = 0; i < steps.size(); ++i) {
            // Ten numbers apart, because a `both` step needs three activities: the first one uses
            // 100, 101 and 102, the next step starts at 110.
            const unsigned id = 100 + 10 * i;
            switch (steps[i].kind) {
            case BodyStep::firstRows:
                add(id, "firstn", last);
                break;
            case BodyStep::filter:
                add(id, "filter", last);
                break;
            case BodyStep::project:
                add(id, "project", last);
                break;
            case BodyStep::twice:
                add(id, "normalize", last);
                break;
            case BodyStep::both:
                // The split is 101, the firstn 100 reads its output 1, and the funnel 102 joins
                // output 0 with the firstn. Their order in the funnel puts all rows in front of
                // the first ones, as the model does.
                add(id + 1, "split", last);
                add(id, "firstn", last + ":1");
                add(id + 2, "funnel", std::to_string(id + 1) + ":0," + std::to_string(id));
                break;
            default:
                add(id, "if", last);
            }
        }
        TestGraph graph(
            (describeLoop("loopcount", settings,
                          body + "<Activity id='29' kind='localresultwrite' in='" + last + "' _graphId='20'/>") +
             "<Activity id='9' kind='workunitwrite' in='2'/>")
                .c_str());
        const std::string text = listAll(rows);
        setLoop(graph, settings, text.c_str());
        for (unsigned i = 0; i < steps.size(); ++i) {
            const BodyStep step = steps[i];
            graph.helper(100 + 10 * i, [step]() -> IHVundArg * {
                switch (step.kind) {
                case BodyStep::filter:
                    return new StepHelpers::Filter(step);
                case BodyStep::project:
                    return new StepHelpers::Project(step);
                case BodyStep::twice:
                    return new StepHelpers::Twice(step.number);
                case BodyStep::nothing:
                    return new StepHelpers::Never;
                // Serves `firstRows` and also the firstn inside `both`, which share the number
                // `id`.
                default:
                    return new StepHelpers::First(step.number);
                }
            });
            // Only a `both` step has activities with these two numbers.
            graph.helper(101 + 10 * i, [] { return new TwoWays; }).helper(102 + 10 * i, [] { return new Append; });
        }
        return withoutSecondRun(graph.run());
    }

    /// Iterations of one pass send rows out of the loop at the same time.
    bool isInOrder(unsigned numParallel) const { return !isFiltered || numParallel < 2; }

private:
    int count;
    bool isFiltered;
    std::vector<BodyStep> steps;
    Ids rows;
};

Ids parseIds(const std::string &text)
{
    Ids ids;
    std::istringstream in(text);
    // ignore() drops the semicolon and the next read skips the space. Reading ends at the first
    // thing that is no number.
    for (unsigned id; in >> id; in.ignore(1))
        ids.push_back(id);
    return ids;
}

TEST_F(LoopTest, GivesTheRowsOfAPlainModel)
{
    // The fixed seed makes the loop number in a failure message enough to find the same loop
    // again.
    std::mt19937 random(5);
    for (unsigned i = 0; i < 100; ++i) {
        const RandomLoop loop(random);
        const Ids expected = loop.predict();
        for (unsigned numParallel : {0, 1, 2, 5}) {
            const std::string rows = loop.run(numParallel);
            // Where order is open, both sides are sorted, so lost, doubled or changed rows still
            // count as failures.
            if (loop.isInOrder(numParallel))
                ASSERT_EQ(rows, listAll(expected)) << "loop " << i << ", " << numParallel << " at once";
            else
                ASSERT_EQ(sorted(parseIds(rows)), sorted(expected))
                    << "loop " << i << ", " << numParallel << " at once";
        }
    }
}

TEST_F(LoopTest, StartsTheHelpersOfItsBodyInEachIteration)
{
    struct AddStarts : CVundArgOf<IHVundProjectArg>
    {
        AddStarts() : CVundArgOf(idMeta()) {}
        // Goes 1, 2, 3 and back to 1, so the three iterations of the second run add the same
        // numbers as those of the first.
        void onStart(const byte *, MemoryBuffer *) override { starts = starts % 3 + 1; } // the graph runs twice
        size32_t transform(ARowBuilder &out, const void *row) override { return writeId(out, idOf(row) + 10 * starts); }
        unsigned starts = 0;
    };
    TestGraph graph(
        (describeLoop("loopcount", {},
                      "<Activity id='22' kind='localresultread' _graphId='20'/>"
                      "<Activity id='23' kind='project' in='22'/><Activity id='24' kind='funnel' in='21,23'/>"
                      "<Activity id='29' kind='localresultwrite' in='24' _graphId='20'/>") +
         "<Activity id='9' kind='workunitwrite' in='2'/>")
            .c_str());
    // Activity 22 reads the same result as 21, so each iteration doubles the rows and adds 10
    // times its number to the copies: 1 becomes "1; 11", then "1; 11; 21; 31", and the third
    // iteration adds 30 to those four.
    setLoop(graph, {.count = 3}, "1").helper(22, [] { return new ReadResult(1); });
    graph.helper(23, [] { return new AddStarts; }).helper(24, [] { return new Append; });
    EXPECT_EQ(graph.run(), "1; 11; 21; 31; 31; 41; 51; 61");
}

TEST_F(LoopTest, WithoutRowsDoesNotGoOnForEver)
{
    TestGraph graph(
        (describeLoop("loopcount", {}, "<Activity id='29' kind='localresultwrite' in='21' _graphId='20'/>") +
         "<Activity id='9' kind='workunitwrite' in='2'/>")
            .c_str());
    // The limit counts iterations with neither input nor output. A count of 2000 runs into it,
    // while the 1000 below just reaches it and ends normally.
    EXPECT_EQ(setLoop(graph, {.count = 2000}, "").run(),
              "ERROR 1421: Executed LOOP with empty input and output 1001 times");
    EXPECT_THAT(graph.log(), HasSubstr("Executing LOOP with empty input and output 992 times"));
    EXPECT_EQ(sendRound("loopcount", {.count = 1000}, ""), "");
}

// ---- Ending in other ways ----------------------------------------------------------------------------------------

constexpr const char *bodyWithStep = "<Activity id='22' kind='sort' in='21'/>"
                                     "<Activity id='29' kind='localresultwrite' in='22' _graphId='20'/>";

TEST_F(LoopTest, GivesItsBodyAnExtractOfItsOwn)
{
    class ExtractReader : public Through
    {
    public:
        using Through::Through;

    protected:
        void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
        {
            EXPECT_EQ(parentExtractSize, sizeof(unsigned));
            // Must be read before the base starts and kept as a number, so that nextRow() does not
            // need the extract's memory later.
            extract = parentExtractSize ? idOf(parentExtract) : 0;
            Through::doStart(parentExtractSize, parentExtract, paused);
        }
        const void *nextRow() override
        {
            quirnmem::OwnedRow row(inputStream->nextRow());
            return row ? makeId(idOf(row.get()) + extract) : nullptr;
        }
        unsigned extract = 0;
    };
    for (unsigned flags : {0u, unsigned(LFparallel)}) {
        LoopSettings settings{.flags = flags, .count = 3, .numParallel = 2};
        TestGraph graph(
            (describeLoop("loopcount", settings, bodyWithStep) + "<Activity id='9' kind='workunitwrite' in='2'/>")
                .c_str());
        // The last argument is the function that a Through would call for its rows; nextRow() is
        // overridden here, so none is needed.
        graph.activity(22, [](auto... with) { return new ExtractReader(with..., nullptr); });
        // Each of the three iterations adds the 7 from Loop::buildParentExtract(), so 1 becomes 22
        // and 2 becomes 23.
        EXPECT_EQ(setLoop(graph, settings, "1; 2").run(), "22; 23");
    }
}

TEST_F(LoopTest, TellsTheFailureOfItsBodyAgainAndAgain)
{
    for (unsigned numParallel : {0, 1, 3}) {
        LoopSettings settings{.flags = numParallel ? LFparallel : 0u, .count = 3, .numParallel = numParallel};
        TestGraph graph((describeLoop("loopcount", settings, bodyWithStep) +
                         "<Activity id='3' kind='sort' in='2'/><Activity id='9' kind='workunitwrite' in='3'/>")
                            .c_str());
        setLoop(graph, settings, "1; 2; 3");
        graph.activity(22, through([](Through &self, IEngineRowStream &input) {
                           if (++self.returned == 3)
                               throwError(9, "broken");
                           return input.nextRow();
                       }));
        // Stands behind the loop and sees its failure first. For a parallel loop it drops the
        // exception and asks for another row, which has to fail again; if the loop answered with a
        // row or an end instead, the run would not begin with the error.
        graph.activity(3, through([=](Through &, IEngineRowStream &input) {
                           try {
                               return input.nextRow();
                           } catch (IException *e) {
                               Owned<IException> first(e);
                               // detach() hands the reference over to whoever catches it next;
                               // otherwise `first` would release the exception on the way out.
                               if (!numParallel)
                                   throw first.detach();
                           }
                           return input.nextRow();
                       }));
        EXPECT_THAT(graph.run(), testing::StartsWith("ERROR 9: broken"));
    }
}

TEST_F(LoopTest, MayBeStoppedAtAnyTime)
{
    const std::string rows = listIds(1, 3000);
    for (unsigned numParallel : {0, 1, 4})
        for (unsigned taken : {0, 1, 150}) {
            LoopSettings settings{.flags = numParallel ? LFparallel : 0u, .count = 4, .numParallel = numParallel};
            TestGraph graph((describeLoop("loopcount", settings,
                                          "<Activity id='22' kind='funnel' in='21'/>"
                                          "<Activity id='29' kind='localresultwrite' in='22' _graphId='20'/>") +
                             "<Activity id='3' kind='sort' in='2'/><Activity id='9' kind='workunitwrite' in='3'/>")
                                .c_str());
            setLoop(graph, settings, rows.c_str()).helper(22, [] { return new Append(false); });
            // Takes 0, 1 or 150 of 3000 rows, so the loop is stopped while it still has plenty to
            // deliver. The body leaves ids and order alone, so the rows taken are the first ones.
            graph.activity(3, firstRows(taken));
            EXPECT_EQ(graph.run(), taken ? listIds(1, taken) : "") << numParallel;
        }
}

TEST_F(LoopTest, LeavesOtherReadersOfItsInputAlone)
{
    const std::string rows = listIds(1, 500);
    for (unsigned numParallel : {0, 1, 2}) {
        LoopSettings settings{.flags = numParallel ? LFparallel : 0u, .count = 6, .numParallel = numParallel};
        std::string description =
            describeLoop("loopcount", settings, "<Activity id='29' kind='localresultwrite' in='21' _graphId='20'/>");
        // The first match is the input of the loop, activity 2, and 6 is the length of the text
        // replaced. Afterwards the loop reads one output of a split whose other output goes to a
        // sink.
        description.replace(description.find("in='1'"), 6, "in='3:0'");
        description += "<Activity id='3' kind='split' in='1'/><Activity id='8' kind='workunitwrite' in='2'/>"
                       "<Activity id='9' kind='workunitwrite' in='3:1'/>";
        TestGraph graph(description.c_str());
        setLoop(graph, settings, rows.c_str()).helper(3, [] { return new TwoWays; });
        // With the sinks one after the other, one output of the split is used up before the other
        // is read, so rows must be kept for the second reader however the loop treats its own.
        graph.options().sinkMode = SinkMode::Sequential;
        EXPECT_EQ(graph.run(), rows + " / " + rows) << numParallel;
    }
}

TEST_F(LoopTest, FailuresThatACatchDealsWithEndNothingElse)
{
    struct Catch : CVundArgOf<IHVundCatchArg>
    {
        Catch() : CVundArgOf(idMeta()) {}
    };
    // The first pair is written out because it sets the type of the list; the braces after it
    // could not do so.
    for (auto [flags, isScarcity] : {std::pair(0u, false), {LFparallel, false}, {0u, true}, {LFparallel, true}}) {
        LoopSettings settings{.flags = flags, .count = 3, .numParallel = 3};
        TestGraph graph((describeLoop("loopcount", settings,
                                      "<Activity id='22' kind='sort' in='21'/>"
                                      "<Activity id='29' kind='localresultwrite' in='22' _graphId='20'/>") +
                         "<Activity id='8' kind='skipcatch' in='2'/><Activity id='9' kind='workunitwrite' in='8'/>"
                         "<Activity id='10' kind='inlinetable'/><Activity id='11' kind='workunitwrite' in='10'/>")
                            .c_str());
        setLoop(graph, settings, "1; 2").rows(10, idLayout, "3").helper(8, [] { return new Catch; });
        graph.activity(22, through([=](Through &, IEngineRowStream &) -> const void * {
                           if (isScarcity)
                               throw std::bad_alloc();
                           throwError(9, "broken");
                       }));
        // Rows that are missing for want of memory must not go unnoticed
        EXPECT_EQ(graph.run().substr(0, 5), isScarcity ? "ERROR" : " / 3") << flags;
    }
}

// ---- In parallel -------------------------------------------------------------------------------------------------

TEST_F(LoopTest, WaitsForAllIterationsAtOnce)
{
    // Each row costs an iteration a sleep of 1 ms, about 0.2 s for 200 rows. In sequence, eight
    // iterations would take about eight times as long as one; overlapping, a row only has to pass
    // the eight in turn while others follow. Sleeping needs no processor, so the result does not
    // depend on having eight of them.
    auto timeOf = [](int iterations) {
        LoopSettings settings{.flags = LFparallel, .count = iterations, .numParallel = 8};
        TestGraph graph((describeLoop("loopcount", settings,
                                      "<Activity id='22' kind='sort' in='21'/><Activity id='23' kind='funnel' in='22'/>"
                                      "<Activity id='29' kind='localresultwrite' in='23' _graphId='20'/>") +
                         "<Activity id='9' kind='workunitwrite' in='2'/>")
                            .c_str());
        const std::string rows = listIds(1, 200);
        setLoop(graph, settings, rows.c_str()).helper(23, [] { return new Append(false); });
        graph.activity(22, through([](Through &, IEngineRowStream &input) {
                           std::this_thread::sleep_for(std::chrono::milliseconds(1));
                           return input.nextRow();
                       }));
        // A steady clock does not jump when the system time is set. Whatever the graph costs apart
        // from the iterations is in both measurements.
        auto begun = std::chrono::steady_clock::now();
        EXPECT_EQ(graph.run(), rows);
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - begun).count();
    };
    double ratio = 100; // the best of a few: other programs run too
    // Starts above the bound so that at least one attempt is made, and ends as soon as one is good
    // enough. Load from outside can spoil single attempts, so the smallest ratio counts.
    for (unsigned attempts = 0; attempts < 5 && ratio > 1.3; ++attempts) {
        double one = timeOf(1);
        ratio = std::min(ratio, timeOf(8) / one);
    }
    RecordProperty("ratio", std::to_string(ratio));
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
    // Still well below the 8 that iterations in sequence would give.
    EXPECT_LE(ratio, 4); // the threads' own work counts
#else
    EXPECT_LE(ratio, 1.3);
#endif
}

} // namespace
