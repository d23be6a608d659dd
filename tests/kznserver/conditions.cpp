/*
 * Runs small graphs whose activities choose between inputs or carry out actions, and checks what
 * came out and what was done. Actions have no rows to show, so their helpers call note(), which
 * appends to the shared string `done`. ActionGraph::act() clears it, runs the graph and returns
 * the notes of one run, followed by the outcome if there is one. In the graph texts `after` lists
 * the actions an activity depends on as id and number, where the number is a branch or, for WHEN,
 * a time.
 */
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/control.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "tests/kznserver/ids.h"

// Choices between inputs, and actions.

namespace {

// ---- IF and CASE -------------------------------------------------------------------------------------------------

struct If : CVundArgOf<IHVundIfArg>
{
    // Serves the IF between datasets and the one between actions alike.
    explicit If(bool cond) : CVundArgOf(idMeta()), cond(cond) {}
    bool isTrue() override { return cond; }
    const bool cond;
};

struct Branch : CVundArgOf<IHVundCaseArg>
{
    explicit Branch(unsigned number) : CVundArgOf(idMeta()), number(number) {}
    unsigned getBranchNumber() override { return number; }
    const unsigned number;
};

/// The outcome, and which of the sources ran.
std::string choose(const char *kind, unsigned numInputs, HelperMaker helper)
{
    // The sources get the ids from 1 on, the activity under test is 8 and reads them in that
    // order, and 9 collects its rows.
    std::string sources, in;
    for (unsigned id = 1; id <= numInputs; ++id) {
        sources += "<Activity id='" + std::to_string(id) + "' kind='inlinetable'/>";
        in += (id > 1 ? "," : "") + std::to_string(id);
    }
    TestGraph graph((sources + "<Activity id='8' kind='" + kind + "' in='" + in +
                     "'/><Activity id='9' kind='workunitwrite' in='8'/>")
                        .c_str());
    // There are three texts, so numInputs must not exceed 3.
    const char *rows[] = {"1; 2", "3 | 4", "5"};
    for (unsigned id = 1; id <= numInputs; ++id)
        graph.rows(id, idLayout, rows[id - 1]);
    graph.helper(8, std::move(helper));
    std::string outcome = graph.run();
    // A source that was started has an entry such as "e2_0:NumStarts" in the statistics. Looking
    // for it shows that the inputs not chosen were not even started, which the rows alone could
    // not tell.
    for (unsigned id = 1; id <= numInputs; ++id)
        if (graph.statistics().find("e" + std::to_string(id) + "_0:NumStarts") != std::string::npos)
            outcome += " by " + std::to_string(id);
    return outcome;
}

TEST(Choice, RunsOneInput)
{
    auto chooseIf = [](unsigned numInputs, bool cond) { return choose("if", numInputs, [=] { return new If(cond); }); };
    EXPECT_EQ(chooseIf(2, true), "1; 2 by 1");
    EXPECT_EQ(chooseIf(2, false), "3 | 4 by 2"); // the collector goes by the format that the helper says
    EXPECT_EQ(chooseIf(1, true), "1; 2 by 1");
    // Without a second input a false condition gives no rows, and the only source stays unstarted.
    EXPECT_EQ(chooseIf(1, false), "");

    // Branches count from 0. Numbers past the end take the last input, so 2, 3 and 4 all give "5
    // by 3".
    const char *expected[] = {"1; 2 by 1", "3 | 4 by 2", "5 by 3", "5 by 3", "5 by 3"};
    for (unsigned branch = 0; branch < 5; ++branch)
        EXPECT_EQ(choose("case", 3, [=] { return new Branch(branch); }), expected[branch]) << branch;
}

struct TwoBehindThree : CVundArgOf<IHVundFirstNArg>
{
    TwoBehindThree() : CVundArgOf(idMeta()) {}
    uint64_t getLimit() override { return 2; }
    uint64_t getSkip() override { return 3; }
};

// Skipping three rows and taking two gives a full page from six rows, the single row 14 from four,
// and nothing from exactly three or from none. The rows must be counted in the chosen input alone.
TEST(Choice, HasPages)
{
    const char *const pages[] = {"4; 5", "14", "", ""};
    for (unsigned branch = 0; branch < std::size(pages); ++branch) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='inlinetable'/>"
                        "<Activity id='5' kind='case' in='1,2,3,4'/><Activity id='6' kind='firstn' in='5'/>"
                        "<Activity id='7' kind='workunitwrite' in='6'/>");
        graph.rows(1, idLayout, "1; 2; 3; 4; 5; 6").rows(2, idLayout, "11; 12; 13; 14");
        graph.rows(3, idLayout, "21; 22; 23").rows(4, idLayout, "");
        graph.helper(5, [=] { return new Branch(branch); });
        graph.helper(6, [] { return new TwoBehindThree; });
        EXPECT_EQ(graph.run(), pages[branch]) << branch;
    }
}

// ---- Actions -----------------------------------------------------------------------------------------------------

std::string done; // what the actions of a run did, in order
// Actions of a parallel activity may note something at the same time.
CriticalSection doneCrit;

void note(const std::string &what)
{
    LockScope block(doneCrit);
    done += what;
}

/// Notes its name, a letter; "x" fails, "y" fails with something else than an exception of ours.
template <class I> struct Act : CVundSinkArgOf<I>
{
    explicit Act(char name) : name(name) {}
    void action() override
    {
        // The note comes before the failure, so a failed action still leaves its letter: "x ERROR
        // 42: cannot".
        note({name});
        if (name == 'x')
            throwError(42, "cannot");
        if (name == 'y')
            throw 1;
    }
    const char name;
};

struct Sequence : CVundSinkArgOf<IHVundSequentialArg>
{
    explicit Sequence(unsigned num) : num(num) {}
    unsigned numBranches() override { return num; }
    const unsigned num;
};

/// Actions for the letters in `names`, with ids from 101 on, and those in `description`.
struct ActionGraph : TestGraph
{
    // describe() is static because it is called for the base class, before this object exists. The
    // position of a letter decides its id: in "abc" the letter c is 103. A '-' fills an id that
    // the graph does not use, so "--bpsf" puts b at 103.
    ActionGraph(const std::string &description, const std::string &names)
        : TestGraph((describe(names) + description).c_str())
    {
        for (unsigned i = 0; i < names.size(); ++i)
            helper(101 + i, [name = names[i]] { return new Act<IHVundActionArg>(name); });
    }
    /// What was done in the two runs, when it was the same.
    std::string act()
    {
        // `done` outlives a test, so notes of an earlier graph would otherwise be counted in.
        done.clear();
        std::string outcome = run();
        // Two runs that note "ab" leave "abab", which is cut into equal halves. Actions whose
        // order may vary between runs cannot be tested this way.
        size_t half = done.size() / 2;
        EXPECT_EQ(done.substr(0, half), done.substr(half));
        return done.substr(0, half) + (outcome.empty() ? "" : " " + outcome);
    }

private:
    static std::string describe(const std::string &names)
    {
        std::string text;
        // They are internal, so they run only when another activity asks for them, and a '-' that
        // nobody asks for is never noted.
        for (unsigned i = 0; i < names.size(); ++i)
            text += "<Activity id='" + std::to_string(101 + i) + "' kind='simpleaction' _internal='1'/>";
        return text;
    }
};

TEST(Sequential, RunsItsBranchesInOrderUntilOneFails)
{
    auto run = [](const char *names, unsigned num) {
        // The dependencies are listed out of order on purpose: the number after the colon gives
        // the order, not the place in the list.
        ActionGraph graph("<Activity id='1' kind='sequential' after='103:3,101:1,102:2'/>", names);
        graph.helper(1, [=] { return new Sequence(num); });
        return graph.act();
    };
    EXPECT_EQ(run("abc", 3), "abc");
    // The helper's number of branches counts, not the number of dependencies, so nothing is run
    // here.
    EXPECT_EQ(run("abc", 0), "");
    EXPECT_EQ(run("axc", 3), "ax ERROR 42: cannot");
}

// The two actions may be noted in either order, so act() and its comparison of halves do not fit.
// The notes are counted instead: two actions in two runs make 4. After a failure only the outcome
// is compared.
TEST(Parallel, RunsAllAndReportsAFailure)
{
    auto run = [](const char *names) {
        ActionGraph graph("<Activity id='1' kind='parallel' _internal='1' after='101:1,102:2'/>"
                          "<Activity id='2' kind='sequential' after='1:1'/>",
                          names);
        graph.helper(1, [] { return new CVundSinkArgOf<IHVundArg>; }).helper(2, [] { return new Sequence(1); });
        done.clear();
        std::string outcome = graph.run();
        return outcome.empty() ? std::to_string(done.size()) : outcome;
    };
    EXPECT_EQ(run("ab"), "4");
    EXPECT_EQ(run("ax"), "ERROR 42: cannot");
}

// Number 1 is the branch for true and 2 the one for false. With "ax" and a false condition the
// failure of the chosen action becomes that of the whole.
TEST(IfAction, RunsOneOfTwo)
{
    auto run = [](const char *names, bool cond) {
        ActionGraph graph("<Activity id='1' kind='ifaction' after='101:1,102:2'/>", names);
        graph.helper(1, [=] { return new If(cond); });
        return graph.act();
    };
    EXPECT_EQ(run("ab", true), "a");
    EXPECT_EQ(run("ab", false), "b");
    EXPECT_EQ(run("ax", false), "x ERROR 42: cannot");
}

// Activity 1 is both the first and the second step of 2, yet its action must be noted once: "ab",
// not "aab".
TEST(Actions, DoTheirWorkOnceForAllWhoNeedIt)
{
    ActionGraph graph("<Activity id='1' kind='sequential' _internal='1' after='101:1'/>"
                      "<Activity id='2' kind='sequential' after='1:1,1:2,102:3'/>",
                      "ab");
    graph.helper(1, [] { return new Sequence(1); }).helper(2, [] { return new Sequence(3); });
    EXPECT_EQ(graph.act(), "ab");
}

/// Executes its one dependency until it has been told twice how that went.
class AsksTwice : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    void execute(unsigned size, const byte *extract) override
    {
        start(size, extract, false);
        // A failure must not end the loop, since the point is what the second call tells. Each
        // call adds "+" for success, the code of an exception, or "?" for an int that came through
        // as it was thrown.
        for (unsigned i = 0; i < 2; ++i) {
            try {
                dependencies[0].activity->execute(size, extract);
                note("+");
            } catch (IException *e) {
                note(std::to_string(e->errorCode()));
                // The exception is caught by pointer, so the handler has to release it.
                e->Release();
            } catch (int) {
                note("?");
            }
        }
        stop();
    }
    const void *nextRow() override { return nullptr; }
};

TEST(Actions, FailForAllWhoNeedThem)
{
    auto run = [](const char *kind, const char *names) {
        ActionGraph graph("<Activity id='1' _internal='1' after='101:1' kind='" + std::string(kind) +
                              "'/><Activity id='2' kind='sort' after='1:1'/>",
                          names);
        graph.activity(
            2, [](auto... with) { return new AsksTwice(with...); }, true);
        // A side effect acts through its own helper, while a sequential activity needs action 101
        // to do something. Either way the letter is noted by the same code in Act.
        if (std::string(kind) == "sideeffect")
            graph.helper(1, [=] { return new Act<IHVundSideEffectArg>(names[0]); });
        else
            graph.helper(1, [] { return new Sequence(1); });
        std::string outcome = graph.act();
        // Only the notes are of interest, so a possible outcome behind the first space is cut off.
        return outcome.substr(0, outcome.find(' '));
    };
    for (const char *kind : {"sequential", "sideeffect"}) {
        EXPECT_EQ(run(kind, "a"), "a++");
        // Reads as x, 42, 42: the action ran once, and both callers were told of its failure.
        EXPECT_EQ(run(kind, "x"), "x4242");
        // The int thrown by "y" arrives as an exception with code 1413, both times, and so no "?"
        // appears.
        EXPECT_EQ(run(kind, "y"), "y14131413");
    }
}

// The brackets show that start() and end() are called once around the rows. For rows 1 and 2 the
// notes are "<12>", and without rows "<>".
struct ApplyEach : CVundSinkArgOf<IHVundApplyArg>
{
    void start() override { note("<"); }
    void apply(const void *row) override { note(std::to_string(idOf(row))); }
    void end() override { note(">"); }
};

// The border between groups does not matter here: 3 follows 2 without another start or end.
TEST(Apply, ActsOnEachRow)
{
    ActionGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='apply' in='1'/>", "");
    graph.rows(1, idLayout, "1; 2 | 3").helper(2, [] { return new ApplyEach; });
    EXPECT_EQ(graph.act(), "<123>");
}

struct Split : CVundArgOf<IHVundSplitArg>
{
    Split() : CVundArgOf(idMeta()) {}
    unsigned numBranches() override { return 2; }
};

/// The outcome of actions over 3, which acts on each row of a splitter that has another reader: 4, which runs first.
std::string actOnSplit(const std::string &actions, unsigned lengthOf5, bool cond)
{
    // Letters a, b and x are 101, 102 and 103. Activity 3 is internal and runs only if `actions`
    // leads to it, while 4 always runs and puts "1; 2" at the end of the outcome.
    ActionGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='split' in='1'/>"
                      "<Activity id='3' kind='apply' in='2:0' _internal='1'/>"
                      "<Activity id='4' kind='workunitwrite' in='2:1'/>" +
                          actions,
                      "abx");
    graph.rows(1, idLayout, "1; 2").helper(2, [] { return new Split; }).helper(3, [] { return new ApplyEach; });
    // Helpers are given for 5 to 8 whether or not `actions` contains these activities.
    graph.helper(5, [=] { return new Sequence(lengthOf5); });
    graph.helper(8, [] { return new CVundSinkArgOf<IHVundArg>; });
    for (unsigned id : {6, 7})
        graph.helper(id, [=] { return new If(cond); });
    return graph.act();
}

// A branch that is not taken may hold 3, a reader of the splitter. It may be stopped only if no
// other path still leads to it, and 4 must get its rows in either case. In the first case 3 lies
// in both branches, so a true condition runs it directly and a false one through 5. In the second
// it lies only behind 5, so a true condition leaves it unused and notes just "b".
TEST(IfAction, StopsOnlyWhatNobodyElseRuns)
{
    const struct
    {
        // In the third graph 5 runs 6 and then 3. If the condition is false, 6 passes over 3 and
        // does a, but 3 must still be able to run afterwards: "a<12>". If it is true, 6 has run 3
        // already, and it is not run again: "<12>".
        const char *actions;
        // It is 0 where the graph has no activity 5.
        unsigned lengthOf5;
        // In the fourth graph both 6 and 7 pass over 3 when the condition is false, so a and b are
        // all that is noted. In the fifth 3 runs in neither case: 7 takes b, or goes to 6, which
        // takes a under the same condition. In the last one 3 is followed by a, as the success of
        // 3 is what a waits for.
        const char *whenTrue, *whenFalse;
    } cases[] = {
        {"<Activity id='5' kind='sequential' _internal='1' after='101:1,3:2'/>"
         "<Activity id='6' kind='ifaction' after='3:1,5:2'/>",
         2, "<12>", "a<12>"},
        {"<Activity id='5' kind='sequential' _internal='1' after='101:1,3:2'/>"
         "<Activity id='6' kind='ifaction' after='102:1,5:2'/>",
         2, "b", "a<12>"},
        {"<Activity id='6' kind='ifaction' _internal='1' after='3:1,101:2'/>"
         "<Activity id='5' kind='sequential' after='6:1,3:2'/>",
         2, "<12>", "a<12>"},
        {"<Activity id='6' kind='ifaction' _internal='1' after='3:1,101:2'/>"
         "<Activity id='7' kind='ifaction' _internal='1' after='3:1,102:2'/>"
         "<Activity id='5' kind='sequential' after='6:1,7:2'/>",
         2, "<12>", "ab"},
        {"<Activity id='6' kind='ifaction' _internal='1' after='3:1,101:2'/>"
         "<Activity id='7' kind='ifaction' after='102:1,6:2'/>",
         0, "b", "a"},
        {"<Activity id='8' kind='when_action' _internal='1' after='3:1,101:success'/>"
         "<Activity id='6' kind='ifaction' after='102:1,8:2'/>",
         0, "b", "<12>a"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(actOnSplit(c.actions, c.lengthOf5, true), c.whenTrue + std::string(" 1; 2")) << c.actions;
        EXPECT_EQ(actOnSplit(c.actions, c.lengthOf5, false), c.whenFalse + std::string(" 1; 2")) << c.actions;
    }
}

// Activity 5 fails at its first step, x, and so never comes to 3. The IF does not turn to its
// other branch because of that, and 3 stays undone. For WHEN, 3 is also the action after a
// failure, so it must still be able to read its rows although 5 has given it up.
TEST(When, RunsAfterAFailureWhatTheFailedActionNeededToo)
{
    const std::string failing = "<Activity id='5' kind='sequential' _internal='1' after='103:1,3:2'/>";
    EXPECT_EQ(actOnSplit(failing + "<Activity id='6' kind='ifaction' after='5:1,3:2'/>", 2, true),
              "x ERROR 42: cannot");
    EXPECT_EQ(actOnSplit(failing + "<Activity id='8' kind='when_action' after='5:1,3:failure'/>", 2, true),
              "x<12> ERROR 42: cannot");
}

TEST(SideEffect, MayStandInTheWayOfADataset)
{
    struct WithRows : Act<IHVundSideEffectArg>
    {
        using Act::Act;
        // The activity is read as a dataset here, so its helper has to tell a row format, though
        // no row comes.
        IOutputMetaData *queryOutputMeta() override { return idMeta(); }
    };
    for (const char *names : {"a", "x"}) {
        ActionGraph graph("<Activity id='1' kind='sideeffect'/><Activity id='2' kind='workunitwrite' in='1'/>", "");
        graph.helper(1, [=] { return new WithRows(names[0]); });
        EXPECT_EQ(graph.act(), *names == 'a' ? "a" : "x ERROR 42: cannot");
    }
}

// ---- WHEN --------------------------------------------------------------------------------------------------------

constexpr const char *everyTime = "103:-4,104:-3,105:-1,106:-2"; // before, beside, after success, after failure

struct First : CVundArgOf<IHVundFirstNArg>
{
    First() : CVundArgOf(idMeta()) {}
    uint64_t getLimit() override { return 1; }
};

// The letters stand at 103 to 106 and so match the times in everyTime: b before, p beside, s after
// success, f after failure.
TEST(When, ChoosesWhatFollowsADataset)
{
    // With onlyFirst, a reader that takes one row stands between WHEN and the collector, so that
    // the dataset can be left before its end.
    auto run = [](const char *names, const char *rows, bool fails = false, bool onlyFirst = false) {
        const std::string collect = onlyFirst ? "<Activity id='3' kind='firstn' in='2'/>"
                                                "<Activity id='4' kind='workunitwrite' in='3'/>"
                                              : "<Activity id='4' kind='workunitwrite' in='2'/>";
        ActionGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='when_dataset' in='1' after='" +
                              std::string(everyTime) + "'/>" + collect,
                          names);
        graph.rows(1, idLayout, rows);
        if (fails)
            graph.failure(1, 7, "no more");
        graph.helper(2, [=] { return new CVundArgOf<IHVundArg>(idMeta(rows)); }).helper(3, [] { return new First; });
        return graph.act();
    };
    EXPECT_EQ(run("--bpsf", "1; 2"), "bps 1; 2");
    EXPECT_EQ(run("--bpsf", "1 | 2"), "bps 1 | 2");
    EXPECT_EQ(run("--bpsf", "1; 2", true), "bpf ERROR 7: no more");
    EXPECT_EQ(run("--bpsf", "1; 2", false, true), "bp 1"); // nobody saw the end
    // The one row that is taken is also the last, so this counts as a success, unlike the case
    // above.
    EXPECT_EQ(run("--bpsf", "1", false, true), "bps 1");
    EXPECT_EQ(run("--xpsf", "1"), "xf ERROR 42: cannot"); // a failed start
    // The dataset itself succeeded, so a failure of the action that follows does not set off f.
    EXPECT_EQ(run("--bpxf", "1"), "bpx ERROR 42: cannot");
    // The first 15 characters reach up to the colon after the code; the message behind it is left
    // open.
    EXPECT_EQ(run("--bpyf", "1").substr(0, 15), "bpy ERROR 1413:");
}

// Here 101 is the action that the others are arranged around. In "a-xpsf" the action before it
// fails, so neither a nor p runs and f does. In "a-bpxf" the one after success fails, which does
// not lead to f.
TEST(When, ChoosesWhatFollowsAnAction)
{
    auto run = [](const char *names) {
        ActionGraph graph("<Activity id='1' kind='when_action' after='101:1," + std::string(everyTime) + "'/>", names);
        graph.helper(1, [] { return new CVundSinkArgOf<IHVundArg>; });
        return graph.act();
    };
    EXPECT_EQ(run("a-bpsf"), "bpas");
    EXPECT_EQ(run("x-bpsf"), "bpxf ERROR 42: cannot");
    EXPECT_EQ(run("a-xpsf"), "xf ERROR 42: cannot");
    EXPECT_EQ(run("a-bpxf"), "bpax ERROR 42: cannot");
}

/// A source that gives up when the query is aborted, as those of files do.
class ChecksForAbort : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    // It has no rows, so the only thing to observe is whether checkAbort() lets it come to its
    // end.
    const void *nextRow() override
    {
        checkAbort();
        return nullptr;
    }
};

// Action 101 fails, and 2 then reads the source. If the failure had already aborted the query for
// this reader, the source would throw and the notes would lack the closing ">". The expected "x<>"
// shows a complete pass over no rows.
TEST(When, MayReadDataAfterAFailure)
{
    ActionGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='apply' _internal='1' in='1'/>"
                      "<Activity id='3' kind='when_action' after='101:1,2:-2'/>",
                      "x");
    graph.activity(1, [](auto... with) { return new ChecksForAbort(with...); });
    graph.helper(1, [] { return new CVundArgOf<IHVundArg>(idMeta()); });
    graph.helper(2, [] { return new ApplyEach; }).helper(3, [] { return new CVundSinkArgOf<IHVundArg>; });
    EXPECT_EQ(graph.act(), "x<> ERROR 42: cannot");
}

TEST(When, DoesNothingWhereItWasNotReached)
{
    // 101 and 102 lie in a branch that is not taken, or behind a failure.
    for (bool fails : {false, true}) {
        // Activity 2 begins with 103, which is b or x. For the IF the condition is true, so 1 lies
        // in the other branch; for the sequence, x fails before 1 is reached. Neither counts as a
        // success or a failure of 1, so a, s and f must all stay silent, even though the query as
        // a whole fails in the second case.
        ActionGraph graph("<Activity id='1' kind='when_action' _internal='1' after='101:1,102:-1,104:-2'/>"
                          "<Activity id='2' after='103:1,1:2' kind='" +
                              std::string(fails ? "sequential" : "ifaction") + "'/>",
                          fails ? "asxf" : "asbf");
        graph.helper(1, [] { return new CVundSinkArgOf<IHVundArg>; });
        if (fails)
            graph.helper(2, [] { return new Sequence(2); });
        else
            graph.helper(2, [] { return new If(true); });
        EXPECT_EQ(graph.act(), fails ? "x ERROR 42: cannot" : "b");
    }
}

} // namespace
