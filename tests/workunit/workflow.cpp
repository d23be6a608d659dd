/*
 * Runs small workflows written as XML through the engine, without a store, and compares which
 * items ran, what was thrown or reported and which state is left. Machine fills in the hooks of
 * WorkflowMachine: items come from the XML, events from a list, and persists go to a callback. For
 * an item with code the engine calls Query, which notes the number and then calls what the test
 * has set for it. A test sets code, events and runPersist before run() and reads the lists and
 * counters afterwards. The text from saved() can build a second Machine that goes on as a later
 * run would.
 */
#include "platform/workunit/workflow.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/helperbase.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/globalcontext.h"
#include "tests/runtime/support.h"

#include <condition_variable>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <thread>

using testing::ElementsAre;

namespace {
/// The generated code of the tests: notes each item, then does what the test says for it.
class Query : public CInterfaceOf<IOxtProcess>
{
public:
    void perform(IGlobalCodeContext *ctx, unsigned wfid) override
    {
        EXPECT_EQ(ctx->queryCodeContext()->getWorkflowId(), wfid);
        {
            // The lock covers just the list. The code of an item runs outside it, so items in
            // several threads can overlap and even wait for each other. The number is noted first,
            // so an item that fails is in the list, too.
            std::lock_guard block(lock);
            ran.push_back(wfid);
        }
        if (auto found = code.find(wfid); found != code.end())
            found->second();
    }
    // Filled before the run and only read during it, so it needs no lock. What the functions share
    // between threads is up to each test.
    std::map<unsigned, std::function<void()>> code;
    std::vector<unsigned> ran;

private:
    std::mutex lock;
};

SilentLogger logger;

class Machine : public WorkflowMachine
{
public:
    // More than 1 thread makes getParallelFlag ask for parallel running. The XML is parsed once
    // here and kept for begin.
    explicit Machine(const char *items, unsigned threads = 1)
        : WorkflowMachine(logger), tree(createPTreeFromXMLString(items)), threads(threads)
    {
    }
    void run()
    {
        PlainGlobalContext ctx;
        perform(&ctx, query.get());
    }
    /// "code: message" of the failure, or "" when there is none.
    std::string runAndFail()
    {
        return errorOf([this] { run(); });
    }
    // Usable only after a run has called begin, which creates the items.
    CWorkflowItems &items() { return *workflow; }
    /// As a later run finds them.
    std::string saved()
    {
        // The items pass through setWorkflow of a fresh workunit, so the text holds just what a
        // workunit keeps. Code, events and reports do not carry over to a machine built from it.
        Owned<IWorkUnit> wu(createLocalWorkUnit("<WorkUnit/>"));
        wu->setWorkflow(*workflow);
        StringBuffer text;
        return toXML(wu->queryWorkflowTree(), text).text();
    }

    Owned<Query> query{new Query};
    std::vector<std::string> reports;
    std::vector<std::pair<std::string, std::string>> events; // still to come
    // Must be set if an item of mode persist can be reached, because calling an empty function
    // throws.
    std::function<void(CWorkflowItem &)> runPersist;
    // The item at which checkForAbort throws an abort, or 0 for none. It is atomic because the
    // code of an item sets it while the engine is running.
    std::atomic<unsigned> abortAt{0};
    // Counts the calls of end, which has to come once for a run, also for one that fails.
    int ends = 0;
    int waits = 0; // for others that went first

    using WorkflowMachine::canStartOver;
    using WorkflowMachine::listInputPersists;
    using WorkflowMachine::runDependencies;
    using WorkflowMachine::runDependency;
    using WorkflowMachine::runItem;

protected:
    // Builds the items anew from the XML, so their state is what the text says and not what an
    // earlier call left.
    void begin() override { workflow.take(new CWorkflowItems(tree.get())); }
    void end() override { ends++; }
    void schedulingStart() override {}
    bool schedulingPull() override
    {
        if (events.empty())
            return false;
        // This is a copy, because the event is erased before its strings are used. The event is
        // used up even if no item wants it, and true is returned then, too: it says that there was
        // an event, not that it fitted.
        auto [name, text] = events.front();
        events.erase(events.begin());
        for (unsigned i = 0; i < workflow->ordinality(); i++)
            if (workflow->at(i).wantsEvent(name.c_str(), text.c_str()))
                workflow->at(i).noteEvent(name.c_str(), text.c_str());
        return true;
    }
    bool schedulingPullStop() override { return schedulingPull(); }
    void reportContingencyFailure(const char *type, IException *e) override
    {
        StringBuffer text(type);
        reports.push_back(e->errorMessage(text.append(": ")).text());
    }
    void checkForAbort(unsigned wfid, IException *e) override
    {
        // Without the test for 0, a call for item number 0 would count as an abort while none is
        // wanted. When the abort is thrown it replaces e, which is therefore released here.
        if (!abortAt || wfid != abortAt)
            return;
        releaseIfSet(e);
        throw new WorkflowException(0, "aborted", wfid, WorkflowException::ABORT, MSGAUD_user);
    }
    void doExecutePersistItem(CWorkflowItem &item) override { runPersist(item); }
    // Takes no lock of its own. The parallel test below checks that critical items don't overlap,
    // so the caller has to see to that.
    void doExecuteCriticalItem(CWorkflowItem &item) override
    {
        runDependencies(item);
        runItem(item);
    }
    void noteTiming(unsigned, time_t, uint64_t) override {}
    IRemoteConnection *startPersist(const char *) override { return nullptr; }
    void finishPersist(const char *, IRemoteConnection *) override {}
    void letOthersGoFirst() override { waits++; }
    void deleteLRUPersists(const char *, unsigned) override {}
    void updatePersist(IRemoteConnection *, const char *, unsigned, uint64_t) override {}
    bool checkFreezePersists(const char *, unsigned) override { return false; }
    // No persist is up to date or frozen here, so one that is reached gets built through
    // runPersist.
    bool isPersistUptoDate(Owned<IRemoteConnection> &, CWorkflowItem &, const char *, unsigned, uint64_t, bool) override
    {
        return false;
    }
    void checkPersistSupported() override {}
    bool isPersistAlreadyLocked(const char *) override { return false; }
    bool getParallelFlag() const override { return threads > 1; }
    unsigned getThreadNumFlag() const override { return threads; }

private:
    Owned<IPropertyTree> tree;
    unsigned threads;
};

// The message is captured as a pointer, so it must outlive the run; the tests pass literals. Such
// a failure reads "7: message" in the expectations.
std::function<void()> failing(const char *message)
{
    return [message] { throw makeError(7, message); };
}
} // namespace

TEST(Workflow, RunsEachItemOnceInputsFirst)
{
    // Top items run by number and not by their place in the text, so 3 goes before 4. It runs
    // child 5, then 2 with its input 1 first, then 6. When 4 follows, its inputs 2 and 1 are done
    // and are not repeated. The sequence itself has no code to run, so 3 is not in the list.
    Machine machine("<Workflow>"
                    "<Item wfid='4'><Dependency wfid='2'/><Dependency wfid='1'/></Item>"
                    "<Item wfid='1'/><Item wfid='2'><Dependency wfid='1'/></Item>"
                    "<Item wfid='3' mode='sequential'><Child wfid='5'/><Child wfid='2'/><Child wfid='6'/></Item>"
                    "<Item wfid='5'/><Item wfid='6'/><Item wfid='7' state='2'/></Workflow>");
    machine.run();
    EXPECT_THAT(machine.query->ran, ElementsAre(5, 1, 2, 6, 4)); // top items: 3, 4 and 7, which was done before
    EXPECT_EQ(machine.ends, 1);
    EXPECT_EQ(machine.items().item(4).state, ItemState::done);
}

TEST(Workflow, ConditionsRunOneBranch)
{
    for (bool value : {true, false}) {
        Machine machine("<Workflow>"
                        "<Item wfid='1' mode='condition'><Child wfid='2'/><Child wfid='3'/><Child wfid='4'/></Item>"
                        "<Item wfid='5' mode='condition'><Child wfid='6'/><Child wfid='7'/></Item>"
                        "<Item wfid='2'/><Item wfid='3'/><Item wfid='4'/><Item wfid='6'/><Item wfid='7'/></Workflow>");
        // The first child is the test, the second runs for true and the third for false. For
        // false, item 1 goes on to 4, while item 5 has no third child and runs nothing after its
        // test 6.
        machine.query->code[2] = [&] { machine.setCondition(value); };
        machine.query->code[6] = [&] { machine.setCondition(value); };
        machine.run();
        if (value)
            EXPECT_THAT(machine.query->ran, ElementsAre(2, 3, 6, 7));
        else
            EXPECT_THAT(machine.query->ran, ElementsAre(2, 4, 6));
    }
}

/// Each of the conditions asks what its own test said, also when that ran for another one or in an earlier run.
TEST(Workflow, TestsKeepTheirAnswers)
{
    constexpr const char *items =
        "<Workflow><Item wfid='1' mode='condition'><Child wfid='2'/><Child wfid='3'/></Item>"
        "<Item wfid='4' mode='condition'><Child wfid='5'/><Child wfid='6'/></Item>"
        "<Item wfid='7' mode='condition'><Child wfid='2'/><Child wfid='8'/><Child wfid='9'/></Item>"
        "<Item wfid='2'/><Item wfid='3'/><Item wfid='5'/><Item wfid='6'/><Item wfid='8'/><Item wfid='9'/></Workflow>";
    // Item 1 asks test 2, gets true and runs 3. Item 4 asks test 5, gets false and has no branch
    // for it. Item 7 asks test 2 again, which is done and not repeated; its answer true leads to
    // 8. If the latest answer counted, the false of test 5 would lead to 9.
    Machine machine(items);
    machine.query->code[2] = [&] { machine.setCondition(true); };
    machine.query->code[5] = [&] { machine.setCondition(false); };
    machine.query->code[8] = failing("branch");
    EXPECT_EQ(machine.runAndFail(), "7: branch");
    EXPECT_THAT(machine.query->ran, ElementsAre(2, 3, 5, 8));

    // The new machine has no code that sets a condition, so the true that leads to 8 can only come
    // from the saved text. The finished items don't run again, and 9 stays out.
    Machine again(machine.saved().c_str());
    again.run();
    EXPECT_THAT(again.query->ran, ElementsAre(8));
}

TEST(Workflow, RetriesWithFreshInputsAndThrowsTheFirstFailure)
{
    const char *items = "<Workflow><Item wfid='1' recovery='2' retries='2' onFailure='4'><Dependency wfid='3'/></Item>"
                        "<Item wfid='2'/><Item wfid='3'/><Item wfid='4'/></Workflow>";
    {
        Machine machine(items);
        int failures = 2;
        // The counter is lowered before the message is made, so the failures are called 1 and 0
        // and the third try passes. Each recovery 2 is followed by input 3 and then by item 1, and
        // the last try sees the failure just before it.
        machine.query->code[1] = [&] {
            if (failures--)
                throw makeErrorf(7, "failure %d", failures);
            EXPECT_EQ(machine.queryLastFailCode(), 7);
            EXPECT_STREQ(machine.queryLastFailMessage(), "failure 0");
        };
        machine.run();
        EXPECT_THAT(machine.query->ran, ElementsAre(3, 1, 2, 3, 1, 2, 3, 1));
    }
    {
        Machine machine(items);
        int count = 0;
        // One try and 2 retries make 3 failures, of which the first is thrown. The clause for
        // failure runs after the last one, and its own failure is only reported, so it can't hide
        // that of the item.
        machine.query->code[1] = [&] { throw makeErrorf(7, "failure %d", ++count); };
        machine.query->code[4] = failing("clause");
        EXPECT_EQ(machine.runAndFail(), "7: failure 1");
        EXPECT_EQ(count, 3);
        EXPECT_THAT(machine.reports, ElementsAre("FAILURE: clause"));
        EXPECT_EQ(machine.items().item(1).state, ItemState::failed);
        EXPECT_EQ(machine.ends, 1);
    }
    {
        Machine machine(items);
        machine.query->code[1] = failing("item");
        machine.query->code[2] = failing("recovery");
        EXPECT_EQ(machine.runAndFail(), "7: item");
        EXPECT_THAT(machine.query->ran, ElementsAre(3, 1, 2, 4)); // a recovery that fails ends the retries
    }
}

TEST(Workflow, FailureOfASuccessClauseIsReportedAlone)
{
    // Clause 2 needs the item that it belongs to. That is done by then, so it is neither run again
    // nor taken for a loop. As run() throws nothing, the failing clause does not keep item 3 from
    // running.
    Machine machine("<Workflow><Item wfid='1' onSuccess='2'/><Item wfid='2'><Dependency wfid='1'/></Item>"
                    "<Item wfid='3'/></Workflow>");
    machine.query->code[2] = failing("clause");
    machine.run();
    EXPECT_THAT(machine.reports, ElementsAre("SUCCESS: clause"));
    EXPECT_THAT(machine.query->ran, ElementsAre(1, 2, 3));
}

/// Whoever ends a run, no clause deals with what fails then.
TEST(Workflow, TheEndOfARunEndsRetriesAndClauses)
{
    // A struct inside a function can't use the function's ordinary local variables, so the flag
    // that it shares with the test is static. It therefore has to be reset for each case.
    static bool isLate;
    struct : IRunCheck
    {
        void checkAbort() override
        {
            if (isLate)
                throw makeError(1407, "late");
        }
    } limit;
    RunScope run(&limit);
    // In turn, the run ends in the item itself, in its recovery, in its clause for failure and in
    // its clause for success. Whatever would come next, be it a retry, a clause or item 4, must
    // not start, so ran stops at the item named by last.
    const struct
    {
        const char *item;
        bool fails;    // of itself
        unsigned last; // the item in which the run ends
        std::vector<unsigned> ran;
    } cases[] = {{"recovery='2' retries='2' onFailure='3'", false, 1, {1}},
                 {"recovery='2' retries='2' onFailure='3'", true, 2, {1, 2}},
                 {"onFailure='3'", true, 3, {1, 3}},
                 {"onSuccess='3'", false, 3, {1, 3}}};
    for (const auto &c : cases)
        for (bool isAborted : {false, true}) {
            Machine machine(("<Workflow><Item wfid='1' " + std::string(c.item) +
                             "/><Item wfid='2'/><Item wfid='3'/><Item wfid='4'/></Workflow>")
                                .c_str());
            isLate = false;
            if (c.fails)
                machine.query->code[1] = failing("item");
            // In the first case last is 1 and this becomes the code of item 1; in the others item
            // 1 keeps what was set above. The flag is set before the throw, so the engine finds
            // the run ended when it deals with the failure.
            machine.query->code[c.last] = [&] {
                isLate = true; // who aborts a workunit ends its run, too
                machine.abortAt = isAborted ? c.last : 0;
                throw makeError(7, "too late");
            };
            // The failure of the last item comes out, or the abort that replaces it. In the cases
            // where item 1 failed before, its "item" is not thrown, although it came first.
            EXPECT_EQ(machine.runAndFail(), isAborted ? "0: aborted" : "7: too late") << c.item << c.last;
            EXPECT_EQ(machine.query->ran, c.ran) << c.item << c.last;
            EXPECT_THAT(machine.reports, ElementsAre()) << c.item << c.last;
            // The next run must not count as ended, so the flag goes back first. That run starts
            // again with item 1 if it had failed. If the clause for success was cut off, item 1 is
            // done and only clause 3 is still owed.
            isLate = false;
            Machine again(machine.saved().c_str());
            again.run();
            EXPECT_EQ(again.query->ran.front(), c.fails ? 1 : c.last) << c.item << c.last;
        }
}

TEST(Workflow, RefusesLoops)
{
    const char *loops[] = {
        "<Workflow><Item wfid='1'><Dependency wfid='2'/></Item><Item wfid='2'><Dependency wfid='1'/></Item></Workflow>",
        "<Workflow><Item wfid='1' mode='sequential'><Child wfid='1'/></Item></Workflow>",
    };
    // A loop of two dependencies and an item that is its own child are both named by item 1, and
    // they are found before any code has run.
    for (const char *items : loops) {
        Machine machine(items);
        EXPECT_EQ(machine.runAndFail(), "4144: Workflow item 1 depends on itself");
        EXPECT_TRUE(machine.query->ran.empty());
    }
    // Item 1 can run by itself; the loop closes only when its clause asks for it while it is not
    // done. So the loop is reported as the clause's failure, and the failure of the item is
    // thrown.
    Machine clause("<Workflow><Item wfid='1' onFailure='2'/><Item wfid='2'><Dependency wfid='1'/></Item></Workflow>");
    clause.query->code[1] = failing("item");
    EXPECT_EQ(clause.runAndFail(), "7: item");
    EXPECT_THAT(clause.reports, ElementsAre("FAILURE: Workflow item 1 depends on itself"));
}

TEST(Workflow, PersistsReportTheirVersionAndKnowTheirInputs)
{
    Machine machine("<Workflow><Item wfid='1' mode='persist' persistName='p' persistWfid='2'>"
                    "<Dependency wfid='3'/></Item>"
                    "<Item wfid='2'/><Item wfid='3'><Dependency wfid='4'/></Item><Item wfid='4' mode='persist'/>"
                    "</Workflow>");
    // Persist 4 is found although item 1 reaches it only through the ordinary item 3. Item 4 comes
    // back into this callback while the inputs of 1 are running and just runs its code. The
    // version, item 2, is run after the inputs and before the build, hence 4, 3, 2, 1.
    machine.runPersist = [&](CWorkflowItem &item) {
        if (item.wfid == 1) {
            EXPECT_THAT(machine.listInputPersists(item), ElementsAre(&machine.items().item(4)));
            machine.runDependencies(item);
            machine.runDependency(item, item.persistWfid);
        }
        machine.runItem(item);
    };
    machine.run();
    EXPECT_THAT(machine.query->ran, ElementsAre(4, 3, 2, 1));
}

TEST(Workflow, StartsOverWithoutRepeatingWhatIsDone)
{
    // Item 6 needs the persist 3, whose first run gives way.
    const std::string use = "<Item wfid='6'><Dependency wfid='3'/></Item>"
                            "<Item wfid='3' mode='persist' persistName='p' persistWfid='4'/><Item wfid='4'/>";
    // Starting over repeats what was not finished: in the first case 4 and 3 run, 3 gives way, and
    // both run again before 6 and 9. A finished item 5 is not repeated, with retries or without.
    // It is refused if the clause of 5 needs the persist, or if 5 has retries and a persist as its
    // input. In the last case the event that item 8 was given must survive, so 8 still runs.
    struct
    {
        std::string items;
        std::vector<unsigned> ran; // empty: it cannot start over
    } cases[] = {
        {use + "<Item wfid='9'/>", {4, 3, 4, 3, 6, 9}},
        {use + "<Item wfid='5'/>", {5, 4, 3, 4, 3, 6}},
        {use + "<Item wfid='5' retries='2'/>", {5, 4, 3, 4, 3, 6}},
        {use + "<Item wfid='5' onSuccess='8'/><Item wfid='8'><Dependency wfid='3'/></Item>", {}},
        {use + "<Item wfid='5' retries='2'><Dependency wfid='7'/></Item><Item wfid='7' mode='persist'/>", {}},
        {"<Item wfid='8' event='e' eventCount='1'><Dependency wfid='3'/></Item><Item wfid='3' mode='persist'/>",
         {3, 3, 8}}};
    for (auto &test : cases) {
        Machine machine(("<Workflow>" + test.items + "</Workflow>").c_str());
        machine.events = {{"e", ""}};
        int builds = 0;
        machine.runPersist = [&](CWorkflowItem &item) {
            if (item.persistWfid)
                machine.runDependency(item, item.persistWfid);
            machine.runItem(item);
            // Only the first build of item 3 gives way, and it does so after its code has run, so
            // 3 is noted once for each try. Other persists, such as 7, are not counted.
            if (item.wfid == 3 && ++builds == 1)
                throw new WorkflowException(7, "in the way", 0, WorkflowException::GIVE_WAY, MSGAUD_user);
        };
        EXPECT_EQ(machine.runAndFail(), test.ran.empty() ? "7: in the way" : "") << test.items;
        // Others are let go first exactly once when the run starts over, and not at all when it
        // can't.
        EXPECT_EQ(machine.waits, !test.ran.empty());
        if (!test.ran.empty()) {
            EXPECT_EQ(machine.query->ran, test.ran) << test.items;
        }
    }
}

TEST(Workflow, EventsRunTheirItemsAgain)
{
    // The text "old one" does not fit the pattern, "new one" fits with FILE for file, and "new
    // two" uses up the count of 2, so "new three" comes too late. Each accepted event runs input
    // 3, item 2 and its clause 5 again, while item 1 runs only once.
    Machine machine("<Workflow><Item wfid='1'/><Item wfid='2' event='file' eventText='new*' eventCount='2' "
                    "onSuccess='5'><Dependency wfid='3'/></Item><Item wfid='3'/><Item wfid='4' event='never'/>"
                    "<Item wfid='5'/></Workflow>");
    machine.events = {{"file", "old one"}, {"FILE", "new one"}, {"file", "new two"}, {"file", "new three"}};
    std::vector<std::string> seen;
    machine.query->code[2] = [&] {
        seen.push_back(machine.queryEventName() + ("=" + std::string(machine.queryEventExtra())));
    };
    machine.run();
    EXPECT_THAT(seen, ElementsAre("FILE=new one", "file=new two"));
    EXPECT_THAT(machine.query->ran, ElementsAre(1, 3, 2, 5, 3, 2, 5));
    // Item 4 still wants an event that has not come, so the workunit goes on waiting although item
    // 2 has had all of its own. The name of the last event is gone after the run.
    EXPECT_TRUE(machine.isWaitingForEvents());
    EXPECT_STREQ(machine.queryEventName(), "");
    EXPECT_EQ(machine.items().item(2).eventCount, 0);
}

/// Each event comes to a machine of its own, because the workunit waits in between.
TEST(Workflow, EventsRunTheirItemsInLaterRuns)
{
    std::string items = "<Workflow><Item wfid='1'/><Item wfid='2' event='file'><Dependency wfid='3'/></Item>"
                        "<Item wfid='3'/></Workflow>";
    // Item 2 has no count, so it wants another event after each run. Item 1 is done after the
    // first run, but input 3 runs again with each event. Handing on saved() carries this from one
    // machine to the next.
    for (int run = 0; run < 3; run++) {
        Machine machine(items.c_str());
        machine.events = {{"file", "new"}};
        machine.run();
        EXPECT_TRUE(machine.isWaitingForEvents());
        if (run == 0)
            EXPECT_THAT(machine.query->ran, ElementsAre(1, 3, 2));
        else
            EXPECT_THAT(machine.query->ran, ElementsAre(3, 2));
        items = machine.saved();
    }
}

/// A run that failed before its persist was built has the version reported again.
TEST(Workflow, VersionsOfPersistsAreReportedToEachRun)
{
    std::string items = "<Workflow><Item wfid='1' mode='persist' persistName='p' persistWfid='2'/><Item wfid='2'/>"
                        "</Workflow>";
    for (bool fails : {true, false}) {
        Machine machine(items.c_str());
        machine.runPersist = [&](CWorkflowItem &item) {
            machine.runDependency(item, item.persistWfid);
            machine.runItem(item);
        };
        if (fails)
            machine.query->code[1] = failing("build");
        // The first of the two runs fails on purpose, so the message is ignored. Item 2 is done by
        // then, yet the second run, made from the saved text, must run it again before the build.
        machine.runAndFail();
        EXPECT_THAT(machine.query->ran, ElementsAre(2, 1));
        items = machine.saved();
    }
}

TEST(Workflow, ParallelItemsRunAtTheSameTimeAndShareInputs)
{
    Machine machine("<Workflow><Item wfid='1' mode='parallel'><Child wfid='2'/><Child wfid='3'/></Item>"
                    "<Item wfid='2'><Dependency wfid='4'/></Item><Item wfid='3'><Dependency wfid='4'/></Item>"
                    "<Item wfid='4'/></Workflow>",
                    2);
    std::mutex lock;
    std::condition_variable met;
    int waiting = 0;
    bool inTime = true;
    // Items 2 and 3 share this code, and each waits until both have come. If they ran one after
    // the other, the first would wait 20 seconds in vain and clear inTime. The flag is written
    // while the lock is held again.
    machine.query->code[2] = machine.query->code[3] = [&] {
        std::unique_lock block(lock);
        waiting++;
        met.notify_all();
        inTime &= met.wait_for(block, std::chrono::seconds(20), [&] { return waiting == 2; });
    };
    machine.run();
    EXPECT_TRUE(inTime);
    // Input 4 is needed by both items and must run once, before either of them. The order of 2 and
    // 3 is open, so it is not checked.
    EXPECT_EQ(machine.query->ran.size(), 3u);
    EXPECT_EQ(machine.query->ran[0], 4u);
}

/// Conditions and critical items whose inputs other threads run at the same moment: nothing may wait for ever, every
/// item runs once, and no two critical ones overlap.
TEST(Workflow, ParallelItemsWithSingleSlotsNeverBlockEachOther)
{
    constexpr int groups = 8;
    std::string items = "<Workflow><Item wfid='900'/>";
    // Group 1 has the items 10 to 14: condition 10 with test 11 and branch 12, critical item 13,
    // and 14 as input of 10 and 13. Both 11 and 14 need 24 from the next group, and group 8 needs
    // 900. This makes a long chain that several threads enter at different places.
    for (int group = 1; group <= groups; group++) {
        auto id = [group](int n) { return "'" + std::to_string(group * 10 + n) + "'"; };
        std::string next = "'" + std::to_string(group < groups ? group * 10 + 14 : 900) + "'";
        items += "<Item wfid=" + id(0) + " mode='condition'><Dependency wfid=" + id(4) + "/><Child wfid=" + id(1) +
                 "/><Child wfid=" + id(2) + "/></Item><Item wfid=" + id(1) + "><Dependency wfid=" + next +
                 "/></Item><Item wfid=" + id(2) + "/><Item wfid=" + id(3) +
                 " mode='critical' critical='x'><Dependency wfid=" + id(4) + "/></Item><Item wfid=" + id(4) +
                 "><Dependency wfid=" + next + "/></Item>";
    }
    items += "</Workflow>";
    // Which thread gets where first differs from round to round, so the run is repeated to meet
    // many orders, each time with a new machine.
    for (int round = 0; round < 50; round++) {
        Machine machine(items.c_str(), 4);
        std::atomic<int> inCritical{0};
        for (int group = 1; group <= groups; group++) {
            machine.query->code[unsigned(group * 10 + 1)] = [&] { machine.setCondition(true); };
            machine.query->code[unsigned(group * 10 + 3)] = [&] {
                // The old value must be 0: any other means that a second critical item is inside.
                // Yielding before the way out makes an overlap more likely to show.
                EXPECT_EQ(inCritical++, 0);
                std::this_thread::yield();
                inCritical--;
            };
        }
        machine.run();
        // Duplicates stand side by side after sorting, so unique returns the end only if no item
        // ran twice. Each group has 4 items with code, as the condition itself is not noted, and
        // with item 900 that makes 33.
        std::sort(machine.query->ran.begin(), machine.query->ran.end());
        EXPECT_EQ(std::unique(machine.query->ran.begin(), machine.query->ran.end()), machine.query->ran.end());
        EXPECT_EQ(machine.query->ran.size(), size_t(groups * 4 + 1));
    }
}

/// A clause that needs what waits for the item that it belongs to.
TEST(Workflow, ClausesNeverWaitForTheirOwnItem)
{
    // Item 2 fails and starts a clause or recovery that needs 4, which needs 3, which waits for 2.
    // Waiting here would last for ever. In the third workflow the clause is itself parallel, so
    // another thread may get to 4 and the engine must still notice.
    const char *const failingItems[] = {
        "<Item wfid='2' onFailure='4'/>",
        "<Item wfid='2' retries='1' recovery='4'/>",
        "<Item wfid='2' onFailure='5'/><Item wfid='5' mode='parallel'><Child wfid='4'/><Child wfid='6'/></Item>"
        "<Item wfid='6'/>",
    };
    for (const char *failing : failingItems) {
        std::string items = "<Workflow><Item wfid='1' mode='parallel'><Child wfid='2'/><Child wfid='3'/></Item>"
                            "<Item wfid='3'><Dependency wfid='2'/></Item><Item wfid='4'><Dependency wfid='3'/></Item>";
        Machine machine((items + failing + "</Workflow>").c_str(), 4);
        // The sleep gives another thread time to begin waiting for item 2 before it fails. Without
        // it the case that matters might not come up.
        machine.query->code[2] = [] {
            sleepMs(20); // until others wait
            throw makeError(7, "two");
        };
        EXPECT_EQ(machine.runAndFail(), "7: two") << failing;
    }
}

TEST(Workflow, FirstFailureOfParallelItemsEndsTheRun)
{
    Machine machine("<Workflow><Item wfid='1'/><Item wfid='2'><Dependency wfid='3'/></Item>"
                    "<Item wfid='3'/><Item wfid='4'><Dependency wfid='3'/></Item></Workflow>",
                    3);
    // Items 2 and 4 both need 3. Its one failure must come out unchanged, and 2 must not run
    // without its input. Whether item 1 gets to run is a matter of timing, so the list is not
    // compared as a whole.
    machine.query->code[3] = failing("shared");
    EXPECT_EQ(machine.runAndFail(), "7: shared");
    EXPECT_FALSE(testing::Value(machine.query->ran, testing::Contains(2u)));
}

TEST(Workflow, ItemsKeepTheirStateInAWorkunit)
{
    Owned<IWorkUnit> wu(createLocalWorkUnit(
        "<WorkUnit><Workflow><Item wfid='3' mode='persist' persistName='p' persistCopies='2' persistRefresh='false' "
        "persistWfid='4' onFailure='4' event='e' eventCount='5'><Dependency wfid='4'/></Item>"
        "<Item wfid='4'/></Workflow></WorkUnit>"));
    // This pointer is kept across setWorkflow to show that a reader of the old tree still finds
    // both items after the workunit has got new ones.
    const IPropertyTree *before = wu->queryWorkflowTree();
    Owned<CWorkflowItems> items(getWorkflowItems(*wu));
    // Changes only this list of items; the workunit learns of it through setWorkflow. The list
    // read back afterwards must hold this state as well as all that was in the XML.
    items->item(4).state = ItemState::done;
    wu->setWorkflow(*items);
    EXPECT_EQ(before->countMatches("Item"), 2u); // still there for its readers
    Owned<CWorkflowItems> again(getWorkflowItems(*wu));
    const CWorkflowItem &item = again->item(3);
    EXPECT_EQ(again->item(4).state, ItemState::done);
    EXPECT_EQ(item.mode, ItemMode::persist);
    EXPECT_STREQ(item.persistName.get(), "p");
    EXPECT_FALSE(item.persistRefresh);
    EXPECT_EQ(item.persistCopies, 2);
    EXPECT_EQ(item.eventCount, 5);
    EXPECT_NE(item.dependencies.find(4), NotFound);
    wu->resetWorkflow();
    // Replaces the list that item refers into, so item must not be used from here on. The reset
    // has made item 4 ready to run again.
    again.take(getWorkflowItems(*wu));
    EXPECT_EQ(again->item(4).state, ItemState::ready);
}
