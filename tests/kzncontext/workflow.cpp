// The items of a query's workflow: which run, and how PERSIST and CRITICAL ones share and exclude between runs, threads
// and processes, some of which are killed.

#include "kzn/kzncontext/workflow.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/helperbase.h"
#include "platform/store/catalogue.h"
#include "platform/tree/xml.h"
#include "platform/workunit/stored.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/context.h"
#include "tests/kit/errors.h"
#include "tests/kit/globalcontext.h"
#include "tests/kzncontext/support.h"
#include "tests/store/support.h"

#include <atomic>
#include <map>
#include <thread>

using testing::HasSubstr;

namespace {

/// What the items of a query do; those without an entry only note that they ran.
using Code = std::map<unsigned, std::function<void(IGlobalCodeContext &)>>;

/// One run of a workflow. All that the machine needs of a context.
class WorkflowRun : public PlainGlobalContext, private CInterfaceOf<IOxtProcess>
{
public:
    // With a workunit, the machine takes its items from there and `start` stays null. Without one,
    // the items are selected from the tree, either those computed once or the others, depending on
    // `doOnce`. More than one thread also turns on parallel execution. The machine is built from
    // `start` and the logger, which are declared before it for that reason.
    WorkflowRun(const char *items, IConstWorkUnit *wu, Code code, bool doOnce = false, unsigned threads = 1)
        : tree(createPTreeFromXMLString(items)), start(wu ? nullptr : selectWorkflowItems(tree.get(), doOnce)),
          code(std::move(code)),
          machine(createQuirnWorkflowMachine(start.get(), wu, doOnce, threads > 1, threads, logger))
    {
    }
    /// The items that ran, or "code: text" of the failure.
    std::string perform()
    {
        // This object is both the context and the process of the run. The list of items is
        // returned if there was no failure; otherwise the failure takes its place, and which items
        // ran before it is not told.
        const std::string failure = errorOf([&] { machine->perform(this, this); });
        return failure.empty() ? ran : failure;
    }
    const std::string &log() const { return logger.log; }

private:
    // Called by the machine for each item, from several threads in a parallel run. The lock covers
    // the list alone: the code of an item may wait for another thread's item, which would never
    // start if the lock were still held. An item is noted before its code runs, so the list gives
    // the order of starts.
    void perform(IGlobalCodeContext *, unsigned wfid) override
    {
        {
            LockScope block(crit);
            ran += (ran.empty() ? "" : " ") + std::to_string(wfid);
        }
        if (auto found = code.find(wfid); found != code.end())
            found->second(*this);
    }
    void returnPersistVersion(const char *name, unsigned oxtCRC, uint64_t allCRC, bool isFile) override
    {
        // The machine is waiting for this while it runs the version item of a persist. The new
        // object passes to the machine.
        machine->returnPersistVersion(new PersistVersion(name, oxtCRC, allCRC, isFile));
    }

    Owned<IPropertyTree> tree;
    const Owned<CWorkflowItems> start; // null with a workunit
    Code code;
    QueryOptions options;
    TestContext logger{options};
    CriticalSection crit;
    std::string ran;
    Owned<CQuirnWorkflowMachine> machine; // goes first: its locks end with it
};

Owned<IWorkUnitFactory> factory() { return Owned<IWorkUnitFactory>(getWorkUnitFactory()); }

/// A stored one of its own for each run.
Owned<IConstWorkUnit> createWorkUnit(const char *items, const std::map<std::string, std::string> &options = {})
{
    // The items and options are written through the writable workunit, and the caller gets one
    // that is opened by its id. Each call makes a new workunit, so runs meet in the store through
    // persists and locks and not through their own results.
    Owned<IWorkUnit> wu(factory()->create("test", "ann"));
    wu->queryTree()->addChild(nullptr, createPTreeFromXMLString(items));
    for (const auto &[name, value] : options)
        wu->setOption(name.c_str(), value.c_str());
    return Owned<IConstWorkUnit>(factory()->open(wu->queryId()));
}

// The code of a version item. The capture copies the pointer and not the text, so the name has to
// outlive the returned function; most callers pass literals.
std::function<void(IGlobalCodeContext &)> reports(const char *name, unsigned oxtCRC, uint64_t allCRC,
                                                  bool isFile = false)
{
    return [=](IGlobalCodeContext &ctx) { ctx.returnPersistVersion(name, oxtCRC, allCRC, isFile); };
}

// Locks the workunit for this one statement: the writable object is a temporary, and its release
// at the semicolon ends the lock. Values under the persist sequence are shared, so it does not
// matter which workunit they are written through.
void storePersist(IConstWorkUnit &wu, const char *name, int64_t value)
{
    Owned<IWorkUnit>(wu.lock())->setResultInt(name, ResultSequencePersist, value);
}

// Gives 0 for a persist that has no value, so tests store other numbers than 0.
int64_t readPersist(IConstWorkUnit &wu, const char *name)
{
    Owned<IWorkUnitResult> result(wu.getResult(name, ResultSequencePersist));
    return result ? result->getInt() : 0;
}

class Workflow : public StoreTest
{
};

/// Item 1 is the persist, 2 reports its version, 3 is what it is built of.
constexpr const char *onePersist = "<Workflow><Item wfid='1' mode='persist' persistName='~sales::p' persistWfid='2'>"
                                   "<Dependency wfid='3'/></Item><Item wfid='2'/><Item wfid='3'/></Workflow>";

// The function for item 1 refers to the workunit, which has to outlive the returned code. Item 3
// gets no entry and merely notes that it ran. The value is stored without the leading ~ that the
// reported name has.
Code buildsPersist(IConstWorkUnit &wu, int64_t value, unsigned oxtCRC, uint64_t allCRC)
{
    return {{1, [&wu, value](auto &) { storePersist(wu, "sales::p", value); }},
            {2, reports("~sales::p", oxtCRC, allCRC)}};
}

} // namespace

TEST(PredeployedWorkflow, RunsWhatIsItsShareAndRefusesWhatNeedsAWorkUnit)
{
    // The two passes share the work: the pass for requests leaves out item 2 even though item 1
    // depends on it, and the once pass runs 2 and 3 but not 1.
    constexpr const char *shared = "<Workflow><Item wfid='1'><Dependency wfid='2'/></Item><Item wfid='2' mode='once'/>"
                                   "<Item wfid='3' mode='once'/></Workflow>";
    EXPECT_EQ(WorkflowRun(shared, nullptr, {}, false).perform(), "1");
    EXPECT_EQ(WorkflowRun(shared, nullptr, {}, true).perform(), "2 3");
    // Item 3 is not marked as once, but it is the clause of an item that is. It must not run in
    // the request's pass, where item 2 does not run either.
    constexpr const char *withClause = "<Workflow><Item wfid='1'/><Item wfid='2' mode='once' onSuccess='3'/>"
                                       "<Item wfid='3'/></Workflow>";
    EXPECT_EQ(WorkflowRun(withClause, nullptr, {}, false).perform(), "1");

    auto run = [](const char *attributes) {
        std::string items = std::string("<Workflow><Item wfid='1' ") + attributes + "/></Workflow>";
        return WorkflowRun(items.c_str(), nullptr, {}).perform();
    };
    // These modes need what a workunit provides, so such an item fails the run instead of being
    // run as an ordinary one. Scheduling has a code of its own; the two others come with 0.
    EXPECT_EQ(run("mode='critical' critical='c'"), "0: CRITICAL not supported when running predeployed queries");
    EXPECT_EQ(run("mode='persist'"), "0: PERSIST not supported when running predeployed queries");
    EXPECT_EQ(run("event='e'"), "1417: Scheduling not supported when running predeployed queries");
}

// ---- Persists ----------------------------------------------------------------------------------------------------

/// In requests, these values are always there, whether an item names them or not.
TEST_F(Workflow, AWorkUnitComputesWhatIsComputedOnceFirst)
{
    ASSERT_TRUE(connectStore());
    // Items 3 and 4 are computed once and come before 1 and 2. Item 5 is marked the same way but
    // serves as the failure clause of item 1, which succeeds, so it does not run. The order within
    // each pair is left open, which makes four valid results.
    constexpr const char *items = "<Workflow><Item wfid='1' onFailure='5'/><Item wfid='2'><Dependency wfid='3'/></Item>"
                                  "<Item wfid='3' mode='once'/><Item wfid='4' mode='once'/>"
                                  "<Item wfid='5' mode='once'/></Workflow>";
    for (unsigned threads : {1, 3}) {
        const std::string ran = WorkflowRun(items, createWorkUnit(items).get(), {}, false, threads).perform();
        EXPECT_THAT(ran, testing::AnyOf("3 4 1 2", "4 3 1 2", "3 4 2 1", "4 3 2 1"));
    }
}

TEST_F(Workflow, PersistsAreBuiltWhenTheyAreStale)
{
    ASSERT_TRUE(connectStore());
    struct Case
    {
        unsigned oxtCRC;
        uint64_t allCRC;
        const char *refresh;
        bool isFile;
        const char *ran;
        const char *logged;
    };
    // The highest bit is set in this version, as it is in 0xFFFFFFFF. The second case finds the
    // persist up to date only if both numbers come back from the store without a loss of bits or a
    // change of sign.
    constexpr uint64_t large = 0xFEDCBA9876543210;
    // The cases build on each other, as each finds the version that the one before left. The fifth
    // differs in both numbers but may not rebuild, so 5 and 6 stay stored. The sixth reports just
    // these, which leaves the missing file as its one reason to build.
    const Case cases[] = {
        {0xFFFFFFFF, large, "1", false, "3 2 1", "Building PERSIST('~sales::p'): It hasn't been calculated before"},
        {0xFFFFFFFF, large, "1", false, "3 2", "PERSIST('~sales::p') is up to date"},
        {5, large, "1", false, "3 2 1", "Rebuilding PERSIST('~sales::p'): OXT has changed"},
        {5, 6, "1", false, "3 2 1", "Rebuilding PERSIST('~sales::p'): Input files have changed"},
        {7, 8, "0", false, "3 2", "Not rebuilding PERSIST('~sales::p'): due to REFRESH(false)"},
        {5, 6, "1", true, "3 2 1", "Rebuilding PERSIST('~sales::p'): Persistent file does not exist"},
    };
    for (const Case &c : cases) {
        std::string items(onePersist);
        items.insert(items.find("persistName"), std::string("persistRefresh='") + c.refresh + "' ");
        Owned<IConstWorkUnit> wu = createWorkUnit(items.c_str());
        Code code = buildsPersist(*wu, 1, c.oxtCRC, c.allCRC);
        // Replaces the version item from buildsPersist, which has no parameter for whether the
        // persist is a file.
        code[2] = reports("~sales::p", c.oxtCRC, c.allCRC, c.isFile);
        WorkflowRun run(items.c_str(), wu.get(), code);
        EXPECT_EQ(run.perform(), c.ran) << c.logged;
        EXPECT_THAT(run.log(), HasSubstr(c.logged));
        // The machine leaves the workunit running even if it had to look at locks; setting the
        // final state is up to the context's done().
        EXPECT_EQ(wu->getState(), WUStateRunning);
    }
}

TEST_F(Workflow, PersistsFollowThoseThatTheyWereBuiltFrom)
{
    ASSERT_TRUE(connectStore());
    // Persist a (items 1 and 2) depends on persist b (items 3 and 4). Nothing is known of a's own
    // inputs beyond that, so a new b is the one thing that can make it stale here.
    constexpr const char *items =
        "<Workflow><Item wfid='1' mode='persist' persistName='a' persistWfid='2'><Dependency wfid='3'/></Item>"
        "<Item wfid='2'/><Item wfid='3' mode='persist' persistName='b' persistWfid='4'/><Item wfid='4'/></Workflow>";
    // Another query that knows b but not a. When it rebuilds b, a is left behind, and the next run
    // of the full query has to notice.
    constexpr const char *withoutA =
        "<Workflow><Item wfid='3' mode='persist' persistName='b' persistWfid='4'/><Item wfid='4'/></Workflow>";
    auto run = [&](uint64_t versionOfB, bool isAlone = false) {
        const char *of = isAlone ? withoutA : items;
        Owned<IConstWorkUnit> wu = createWorkUnit(of);
        return WorkflowRun(of, wu.get(),
                           {{1, [&](auto &) { storePersist(*wu, "a", 1); }},
                            {2, reports("a", 1, 1)},
                            {3, [&](auto &) { storePersist(*wu, "b", 1); }},
                            {4, reports("b", 1, versionOfB)}})
            .perform();
    };
    Owned<IConstWorkUnit> wu = createWorkUnit(items);
    EXPECT_EQ(run(1), "4 3 2 1");
    EXPECT_EQ(run(1), "4 2");
    // The time stamp of the b that a was built from. Putting it back further below makes the new b
    // look as old as the first one, so that comparing times would miss the change. Item 1 has to
    // run nevertheless, because a has recorded which version of b it used.
    const int64_t second = readPersist(*wu, "b$when");
    EXPECT_EQ(run(2, true), "4 3");
    storePersist(*wu, "b$when", second); // as if it were the same one
    EXPECT_EQ(run(2), "4 2 1");
    EXPECT_EQ(run(2), "4 2");

    // A query that knows no inputs of the persist has built it
    const struct
    {
        int builtAfterB;
        const char *ran;
    } cases[] = {{1, "4 2"}, {0, "4 2 1"}, {-1, "4 2 1"}};
    // Without recorded inputs, the times decide. A stamp of a that is 1 later than that of b
    // counts as current. An equal one does not, since it cannot tell which was built first, and an
    // earlier one does not either. A rebuild records the inputs again, so each round has to empty
    // them first.
    for (const auto &one : cases) {
        Owned<IWorkUnit>(wu->lock())->setResultString("a$inputs", ResultSequencePersist, 0, "");
        storePersist(*wu, "a$when", second + one.builtAfterB);
        EXPECT_EQ(run(2), one.ran) << one.builtAfterB;
    }
}

TEST_F(Workflow, PersistsThatCannotBeUsedFailTheirItem)
{
    ASSERT_TRUE(connectStore());
    struct Case
    {
        const char *name;
        const char *option;
        Code code;
        const char *failure;
    };
    // The first four never get as far as building: the name cannot be used, the version item
    // reports nothing, it reports another name (upper and lower case differ), or the persist is
    // frozen but has no value. Being frozen turns what would be a rebuild into error 1413; in the
    // last case the version fits and just the version item runs.
    const Case cases[] = {
        {"a/b", "", {}, "0: Invalid persist name used : 'a/b'"},
        {"p",
         "",
         {},
         "0: Internal error in generated code: for wfid 1, persist CRC wfid 2 did not call returnPersistVersion"},
        {"p",
         "",
         {{2, reports("P", 1, 1)}},
         "0: Failed workflow/persist consistency check: wfid 1, WU persist name p, runtime persist name P"},
        {"p", "freezepersists", {{2, reports("p", 1, 1)}}, "1413: Frozen PERSIST('p') hasn't been calculated "},
        {"built", "freezepersists", {{2, reports("built", 1, 1)}}, "1413: Frozen PERSIST('built') OXT has changed"},
        {"built", "freezepersists", {{2, reports("built", 4, 1)}}, "2"},
    };
    for (const Case &c : cases) {
        std::string items = std::string("<Workflow><Item wfid='1' mode='persist' persistWfid='2' persistName='") +
                            c.name + "'/><Item wfid='2'/></Workflow>";
        Owned<IConstWorkUnit> wu = createWorkUnit(items.c_str(), {{c.option, "1"}});
        // A persist made by hand: a value and the version 4 of its OXT. That is why reporting 1
        // fails and reporting 4 succeeds. The name "p" of the other cases has no value in the
        // store.
        storePersist(*wu, "built", 1);
        storePersist(*wu, "built$oxtcrc", 4);
        EXPECT_EQ(WorkflowRun(items.c_str(), wu.get(), c.code).perform(), c.failure);
    }
}

TEST_F(Workflow, ARunNeverWaitsForItself)
{
    // Both persists have one lock, and the second is built while the first is
    constexpr const char *items =
        "<Workflow>"
        "<Item wfid='1' mode='persist' persistName='a::b' persistWfid='2'><Dependency wfid='3'/></Item><Item wfid='2'/>"
        "<Item wfid='3' mode='persist' persistName='a--b' persistWfid='4'/><Item wfid='4'/>"
        "<Item wfid='5' mode='critical' critical='c d'><Dependency wfid='6'/></Item>"
        "<Item wfid='6' mode='critical' critical='c d'/></Workflow>";
    ASSERT_TRUE(connectStore());
    // Characters that a lock name cannot have are replaced, so a::b and a--b both end up as a__b.
    // A run that took this for two locks would wait for its own.
    constexpr const char *lock = "/PersistRunLocks/a__b";
    // Runs inside the items that build. While a persist is built its lock has to be exclusive, so
    // even a connection for reading must time out, also when the build is nested in another one
    // with the same lock.
    auto isExclusive = [&](auto &) {
        EXPECT_THAT(errorOf([&] { connectTo(lock, StoreModeRead); }), HasSubstr("Timeout"));
    };
    // The number of threads also serves as the OXT version that the items report, so the persists
    // of the first pass are stale in the second and get built again.
    for (unsigned threads : {1, 4}) {
        Owned<IConstWorkUnit> wu = createWorkUnit(items, {{"expandPersistInputDependencies", "1"}});
        WorkflowRun run(
            items, wu.get(),
            {{1, isExclusive}, {2, reports("a::b", threads, 1)}, {3, isExclusive}, {4, reports("a--b", threads, 1)}},
            false, threads);
        ElapsedTimer timer;
        std::string ran = run.perform();
        if (threads == 1) {
            EXPECT_EQ(ran, "2 4 3 1 6 5");
        }
        // Six items of one digit each and five blanks between them. In a parallel run the order is
        // open, but an item that ran twice or not at all changes the length.
        EXPECT_EQ(ran.length(), 11u) << "each item once";
        EXPECT_LT(timer.elapsedMs(), 4000u);
        // `run` still exists, so it keeps the lock of the persists it used, by now in a form that
        // other readers can share but a writer cannot. The lock of the critical section is already
        // gone, as it ends with its item; the blank in "c d" appears in its name as .32.
        EXPECT_TRUE(connectTo(lock, StoreModeRead)) << "readers share it";
        EXPECT_THAT(errorOf([&] { connectTo(lock, StoreModeWrite); }), HasSubstr("Timeout")) << "until the run ends";
        EXPECT_FALSE(connectTo("/WorkUnitCriticalLocks/c.32d", StoreModeNone));
    }
}

TEST_F(Workflow, RunsThatWantToBuildTheSamePersistLetOneOfThem)
{
    ASSERT_TRUE(connectStore());
    std::atomic<int> readers{0}, builds{0};
    auto run = [&] {
        Owned<IConstWorkUnit> wu = createWorkUnit(onePersist);
        Code code = buildsPersist(*wu, 1, 1, 1);
        code[2] = [&](IGlobalCodeContext &ctx) {
            // Each run waits until the other one has got here too. Both then know that there is no
            // persist yet and both want to go from reading to building, which only one of them can
            // do at a time. The counter does not go down, so a repeated version item passes at
            // once.
            for (++readers; readers < 2;) // both hold the read lock now
                sleepMs(1);
            ctx.returnPersistVersion("~sales::p", 1, 1, false);
        };
        // The capture copies the function that the entry has had so far. Calling code[1] from
        // inside instead would call this lambda again.
        code[1] = [&, build = code[1]](IGlobalCodeContext &ctx) {
            ++builds;
            build(ctx);
        };
        WorkflowRun run(onePersist, wu.get(), code);
        EXPECT_THAT(run.perform(), testing::AnyOf("3 2 1", "3 2"));
        EXPECT_EQ(wu->getState(), WUStateRunning);
    };
    std::thread other(run);
    run();
    other.join();
    // The run that came second has to look at the persist again once it gets the lock. It then
    // finds the version it wanted and ends with "3 2".
    EXPECT_EQ(builds, 1);
}

/// Each of two runs uses a persist that the other one wants to build in its own version.
TEST_F(Workflow, RunsThatWaitForEachOtherBothEnd)
{
    ASSERT_TRUE(connectStore());
    // Lets two runs collide over two persists that they name in opposite order, and returns what
    // became of the earlier workunit and of the later one, with " / " between them. `otherItem` is
    // item 1, which decides whether the later run is able to start over.
    auto runBoth = [](const std::string &c, const std::string &d, const char *otherItem) {
        auto describe = [&](const std::string &first, const std::string &second) {
            return std::string("<Workflow>") + otherItem + "<Item wfid='2' mode='persist' persistName='" + first +
                   "' persistWfid='3'/><Item wfid='3'/><Item wfid='4' mode='persist' persistName='" + second +
                   "' persistWfid='5'/><Item wfid='5'/></Workflow>";
        };
        // These two make the collision certain. `builders` holds each run in its first build until
        // the other one builds too, so each then keeps a persist that the other needs.
        // `isOtherWaiting` holds back the later run, version 2, until the earlier one waits for
        // its second persist.
        std::atomic<int> builders{0};
        std::atomic<bool> isOtherWaiting{false};
        auto run = [&](const char *items, IConstWorkUnit &wu, const std::string &first, const std::string &second,
                       unsigned version) {
            Code code{{3, reports(first.c_str(), 1, version)},
                      {4, [&](auto &) { storePersist(wu, second.c_str(), version); }}};
            code[2] = [&, version](auto &) {
                for (++builders; builders < 2;) // each has one that it then reads to its end
                    sleepMs(1);
                storePersist(wu, first.c_str(), version);
            };
            code[5] = [&, version](IGlobalCodeContext &ctx) {
                while (version == 2 && !isOtherWaiting)
                    sleepMs(1);
                ctx.returnPersistVersion(second.c_str(), 1, version, false);
            };
            return WorkflowRun(items, &wu, code).perform();
        };
        const std::string forward = describe(c, d), backward = describe(d, c);
        // Which run gives way depends on the order of the workunit ids, so the second id has to
        // sort behind the first.
        Owned<IConstWorkUnit> earlier = createWorkUnit(forward.c_str()), later;
        do // within one second, ids are in any order
            later = createWorkUnit(backward.c_str());
        while (strcmp(later->queryId(), earlier->queryId()) < 0);
        // A run that waits leaves a notice under its id in the store. Polling for it shows that
        // the earlier run is really waiting, which a sleep of fixed length could not promise.
        std::thread watcher([&] {
            StringBuffer notice("RunWaits/");
            appendLockName(notice, earlier->queryId());
            while (!connectTo(notice.text(), StoreModeNone))
                sleepMs(10);
            isOtherWaiting = true;
        });
        std::string ran;
        std::thread other([&] { ran = run(forward.c_str(), *earlier, c, d, 1); });
        const std::string outcome = run(backward.c_str(), *later, d, c, 2);
        other.join();
        watcher.join();
        return ran + " / " + outcome;
    };
    std::string withOthers;
    // Runs beside the other pair to save time. Its persists have names of their own, so the two
    // pairs do not get in each other's way.
    std::thread other([&] { withOthers = runBoth("e", "f", "<Item wfid='1'><Dependency wfid='2'/></Item>"); });
    // The later run has done 1 3 2 5 when it meets the earlier one. It gives up its first persist
    // so that the other can go on, and then does 3 2 5 4 anew. Item 1 uses no persist, so it is
    // not repeated.
    EXPECT_EQ(runBoth("c", "d", "<Item wfid='1'/>"), "1 3 2 5 4 / 1 3 2 5 3 2 5 4") << "the later one starts over";
    other.join();
    // Here item 1 depends on the first persist and has already run with its value. Giving the
    // persist up would leave that item with a value that no longer holds, so the later run fails,
    // and the error names a workunit.
    EXPECT_THAT(withOthers, testing::StartsWith("3 2 1 5 4 / 1413: Cannot build PERSIST('e'): workunit wu-"));
}

/// Each run needs the critical sections and persists of the others, in another order, and its own version of each
/// persist.
TEST_F(Workflow, RunsThatNeedTheSameLocksGoOnAsSoonAsTheseAreFree)
{
    ASSERT_TRUE(connectStore());
    constexpr unsigned numRuns = 8, numPersists = 3;
    // Runs with odd and even numbers nest the critical sections m and n in opposite order, and the
    // persists are rotated: run 1 names k1, k2, k0 and run 2 names k2, k0, k1. The persist at
    // position i has the items 3 + 2i and 4 + 2i, so the last pair is 7 and 8.
    auto describe = [](unsigned run) {
        std::string items = "<Workflow><Item wfid='1' mode='critical' critical='";
        items += run % 2 ? "m'><Dependency wfid='2'/></Item><Item wfid='2' mode='critical' critical='n'/>"
                         : "n'><Dependency wfid='2'/></Item><Item wfid='2' mode='critical' critical='m'/>";
        for (unsigned i = 0; i < numPersists; ++i)
            items += "<Item wfid='" + std::to_string(3 + 2 * i) + "' mode='persist' persistName='k" +
                     std::to_string((run + i) % numPersists) + "' persistWfid='" + std::to_string(4 + 2 * i) +
                     "'/><Item wfid='" + std::to_string(4 + 2 * i) + "'/>";
        return items + "</Workflow>";
    };
    auto run = [&](unsigned number) {
        const std::string items = describe(number);
        Owned<IConstWorkUnit> wu = createWorkUnit(items.c_str());
        Code code;
        for (unsigned i = 0; i < numPersists; ++i) {
            const std::string name = "k" + std::to_string((number + i) % numPersists);
            // The name is captured by value because it ends with this pass of the loop, long
            // before the item runs. The workunit lives until the run is over and can be referred
            // to. Reporting the run's own number makes a persist that another run built count as
            // stale.
            code[3 + 2 * i] = [&wu, name, number](auto &) { storePersist(*wu, name.c_str(), number); };
            code[4 + 2 * i] = [name, number](IGlobalCodeContext &ctx) {
                ctx.returnPersistVersion(name.c_str(), 1, number, false);
            };
        }
        const std::string outcome = WorkflowRun(items.c_str(), wu.get(), code).perform();
        // A successful run returns numbers and blanks, while a failure reads "code: text", so a
        // colon tells them apart.
        EXPECT_THAT(outcome, testing::Not(HasSubstr(":"))) << "a failure";
    };
    const ElapsedTimer timer;
    std::vector<std::thread> runs;
    for (unsigned number = 0; number < numRuns; ++number)
        runs.emplace_back(run, number);
    for (std::thread &one : runs)
        one.join();
    // A bound for all eight runs together. It is exceeded if runs sit out the timeout of a lock
    // instead of being woken when it is free.
    EXPECT_LT(timer.elapsedMs(), 20000u);
}

TEST_F(Workflow, APersistWhoseBuilderIsKilledIsBuiltAgain)
{
    std::string onceOnly(onePersist);
    // With this attribute a persist that has a value is not rebuilt just because its version
    // differs, as the fifth case of PersistsAreBuiltWhenTheyAreStale shows.
    onceOnly.insert(onceOnly.find("persistName"), "persistRefresh='0' ");
    // The other process first builds a complete persist of version 1. It then begins on version 2,
    // stores the new value, reports that it has got this far and stays inside the item. When it is
    // killed, the store has a value of 2 from a build that never finished.
    OtherProcess builder([](OtherProcess &parent) {
        Owned<IConstWorkUnit> wu = createWorkUnit(onePersist);
        WorkflowRun(onePersist, wu.get(), buildsPersist(*wu, 1, 1, 1)).perform();
        wu = createWorkUnit(onePersist);
        Code code = buildsPersist(*wu, 2, 1, 2);
        code[1] = [&](auto &) {
            storePersist(*wu, "sales::p", 2);
            parent.tell();
            parent.hear(); // never: killed here
        };
        WorkflowRun(onePersist, wu.get(), code).perform();
    });
    ASSERT_EQ(builder.hear(), '.');
    ASSERT_TRUE(connectStore());
    Owned<IConstWorkUnit> wu = createWorkUnit(onceOnly.c_str());
    // Gives the run below time to reach the lock and wait. The value must still be 2 then, because
    // a living builder holds the lock, however long it takes. Killing the process is what frees
    // the lock.
    std::thread killer([&] {
        sleepMs(300);
        EXPECT_EQ(readPersist(*wu, "sales::p"), 2) << "nobody builds meanwhile";
        builder.kill();
    });
    // Neither the version that was there before nor REFRESH(false) makes it a whole one
    WorkflowRun run(onceOnly.c_str(), wu.get(), buildsPersist(*wu, 3, 1, 1));
    EXPECT_EQ(run.perform(), "3 2 1");
    killer.join();
    EXPECT_EQ(readPersist(*wu, "sales::p"), 3);
}

TEST_F(Workflow, OldCopiesOfAPersistMakeRoom)
{
    ASSERT_TRUE(connectStore());
    // Publishes an empty file with one part and then overwrites its access time in the store, so
    // that the age of the copies is set by the test and not by the clock.
    auto publish = [](const char *name, const char *accessed, bool isPersistent = true) {
        Owned<IFileDescriptor> desc(createFileDescriptor());
        desc->setLogicalName(name);
        desc->setPartCount(1);
        Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(desc.get()));
        file->queryProperties().writeBool("@persistent", isPersistent);
        file->publishAs(name);
        std::string path = std::string("FileAccess/File[@name='") + name + "']";
        Owned<IRemoteConnection> access = connectTo(path.c_str(), StoreModeWrite | StoreModeCreate);
        access->queryTree()->setAttribute("@accessed", accessed);
        access->commit();
    };
    // Candidates for removal are x_p1, x_p2 and x_p4. The others have to stay for one reason each:
    // the run uses x_p3, x_p5 is not marked persistent, the name of x_p5a does not end in digits
    // after the _p, and y_p6 belongs to another persist.
    publish("x_p1", "2024-01-03T00:00:00");
    publish("x_p2", "2024-01-02T00:00:00");
    publish("x_p3", "2024-01-01T00:00:00"); // the run reads it
    publish("x_p4", "2024-01-04T00:00:00");
    publish("x_p5", "2024-01-01T00:00:00", false);
    publish("x_p5a", "2024-01-01T00:00:00");
    publish("y_p6", "2024-01-01T00:00:00");
    constexpr const char *items =
        "<Workflow><Item wfid='1' mode='persist' persistName='~x_p3' persistWfid='2' persistRefresh='0'/>"
        "<Item wfid='2'/><Item wfid='3' mode='persist' persistName='~x_p9' persistWfid='4' persistCopies='2'/>"
        "<Item wfid='4'/></Workflow>";
    Owned<IConstWorkUnit> wu = createWorkUnit(items);
    // x_p3 gets a value so that item 1, which may not refresh it, uses it as it is. The values of
    // x_p2 are there to see whether they go along with their file.
    storePersist(*wu, "x_p3", 1);
    storePersist(*wu, "x_p2", 1);
    storePersist(*wu, "x_p2$crc", 1);
    EXPECT_EQ(WorkflowRun(items, wu.get(), {{2, reports("~x_p3", 1, 1)}, {4, reports("~x_p9", 1, 1)}}).perform(),
              "2 4 3");
    std::vector<std::string> left;
    Owned<IPTreeIterator> files(queryDistributedFileDirectory().findEntries("*"));
    for (bool more = files->first(); more; more = files->next())
        left.push_back(files->query().queryAttribute("@name"));
    // Two copies may exist, and x_p9 is about to be one of them, so a single old one can stay. By
    // access time that is x_p4 of January 4, and x_p1 and x_p2 have to go. x_p9 is not in the
    // list, as item 3 has no code that would publish it.
    EXPECT_THAT(left, testing::UnorderedElementsAre("x_p3", "x_p4", "x_p5", "x_p5a", "y_p6"));
    EXPECT_EQ(readPersist(*wu, "x_p3"), 1);
    // Values left without their file would make a later run believe that the persist is still
    // there.
    for (const char *gone : {"x_p2", "x_p2$crc"})
        EXPECT_FALSE(Owned<IWorkUnitResult>(wu->getResult(gone, ResultSequencePersist))) << gone;
}

// ---- Critical sections, aborts -----------------------------------------------------------------------------------

TEST_F(Workflow, CriticalItemsExcludeThoseOfOtherThreadsAndProcesses)
{
    constexpr const char *items = "<Workflow><Item wfid='1' mode='critical' critical='count'/></Workflow>";
    const std::string file = directory + "/count";
    // Each pass reads a number and writes it back plus 1 after a pause of 2 ms. If two of them
    // were ever inside at once, both would read the same number and one step would be lost. A file
    // that does not exist yet counts as 0.
    auto count = [&](unsigned times) {
        for (unsigned i = 0; i < times; ++i) {
            Owned<IConstWorkUnit> wu = createWorkUnit(items);
            WorkflowRun(items, wu.get(),
                        {{1,
                          [&](auto &) {
                              int value = 0; // read, and written somewhat later
                              if (FILE *in = fopen(file.c_str(), "r")) {
                                  EXPECT_EQ(fscanf(in, "%d", &value), 1);
                                  fclose(in);
                              }
                              sleepMs(2);
                              FILE *out = fopen(file.c_str(), "w");
                              fprintf(out, "%d", value + 1);
                              fclose(out);
                          }}})
                .perform();
        }
    };
    // Takes the critical section and stays in it. The word to the parent comes from inside the
    // item, so once the parent has heard it, the lock is certainly held.
    OtherProcess victim([&](OtherProcess &parent) {
        Owned<IConstWorkUnit> wu = createWorkUnit(items);
        WorkflowRun(items, wu.get(),
                    {{1,
                      [&](auto &) {
                          parent.tell();
                          parent.hear(); // never: killed with the lock
                      }}})
            .perform();
    });
    ASSERT_EQ(victim.hear(), '.');
    OtherProcess other([&](OtherProcess &) { count(20); });
    ASSERT_TRUE(connectStore());
    std::thread thread([&] { count(20); });
    // By now a thread and another process want to count. That there is still no file shows that
    // the lock keeps both out. After the kill it has to become free without the help of its owner.
    sleepMs(100);
    EXPECT_NE(access(file.c_str(), F_OK), 0);
    victim.kill();
    count(20);
    thread.join();
    EXPECT_EQ(other.join(), 0);
    int total = 0;
    FILE *in = fopen(file.c_str(), "r");
    EXPECT_EQ(fscanf(in, "%d", &total), 1);
    fclose(in);
    // Three counters with 20 passes each: the other process, the thread and this one. Every lost
    // update would lower the sum by 1.
    EXPECT_EQ(total, 60);
}

TEST_F(Workflow, AnAbortedRunWaitsForNoLock)
{
    ASSERT_TRUE(connectStore());
    constexpr unsigned createAndWrite = StoreModeWrite | StoreModeCreate;
    // The test itself holds both locks for writing until it ends, so the runs below have no chance
    // to get them and can end only by being interrupted.
    Owned<IRemoteConnection> critical = connectTo("/WorkUnitCriticalLocks/c", createAndWrite);
    Owned<IRemoteConnection> persist = connectTo("/PersistRunLocks/sales__p", createAndWrite);
    // The abort is requested 200 ms after the start, when the run is already waiting. No item is
    // expected to have run, and the bound of a minute is wide: what counts is that the wait ends
    // at all.
    auto abortWaiting = [](const char *items) {
        Owned<IConstWorkUnit> wu = createWorkUnit(items);
        std::thread client([&] {
            sleepMs(200);
            requestAbort(wu->queryId());
        });
        ElapsedTimer timer;
        EXPECT_EQ(WorkflowRun(items, wu.get(), {}).perform(), "0: Workunit abort request received");
        EXPECT_LT(timer.elapsedMs(), 60000u);
        client.join();
    };
    std::thread other([&] { abortWaiting(onePersist); });
    constexpr const char *isCritical = "<Workflow><Item wfid='1' mode='critical' critical='c'/></Workflow>";
    abortWaiting(isCritical);
    other.join();

    // The second way to end a wait: a check that belongs to the thread and not to the workunit. It
    // throws once 200 ms have passed, so the error arrives only if the wait for the lock calls it
    // again and again. `limit` is declared before the scope that points to it and so outlives it.
    struct TimeLimit : IRunCheck
    {
        void checkAbort() override
        {
            if (timer.elapsedMs() > 200)
                throwError(1407, "too late");
        }
        const ElapsedTimer timer;
    } limit;
    const RunScope scope(&limit);
    EXPECT_EQ(WorkflowRun(isCritical, createWorkUnit(isCritical).get(), {}).perform(), "1407: too late");
}

// ---- What the workunit is told -----------------------------------------------------------------------------------

TEST_F(Workflow, TellsTheWorkUnitWhatBecameOfItsItems)
{
    ASSERT_TRUE(connectStore());
    constexpr const char *items = "<Workflow><Item wfid='1' onSuccess='2'/><Item wfid='2'/></Workflow>";
    auto failing = [](const char *text) { return [text](auto &) { throwError(7, text); }; };
    Owned<IConstWorkUnit> wu = createWorkUnit(items);
    // A failing success clause does not fail the run: the result is the list of items. The failure
    // is visible in the state of item 2 and in a message of the workunit.
    EXPECT_EQ(WorkflowRun(items, wu.get(), {{2, failing("late")}}).perform(), "1 2");
    Owned<IPropertyTree> tree(wu->getTree());
    EXPECT_EQ(tree->readInt("Workflow/Item[@wfid='1']/@state"), int(ItemState::done));
    EXPECT_EQ(tree->readInt("Workflow/Item[@wfid='2']/@state"), int(ItemState::failed));
    StringBuffer text;
    EXPECT_THAT(toXML(tree.get(), text).text(),
                testing::AllOf(HasSubstr("SUCCESS clause failed (execution will continue): 7: late"),
                               HasSubstr("\"w1\""), HasSubstr("TimeElapsed"), HasSubstr("WhenStarted")));
    // The same workunit again. The states stored by the first run tell the second that nothing is
    // left to do, and the failed clause is not repeated either.
    EXPECT_EQ(WorkflowRun(items, wu.get(), {}).perform(), "") << "what is done is not done again";

    wu = createWorkUnit(items);
    // Makes an abort and an error of the item meet. The item waits until the workunit knows of the
    // abort and then fails, so both are certain to be there when the machine looks. The run has to
    // end as aborted, with the error kept as a message.
    auto abortAndFail = [&](auto &) {
        requestAbort(wu->queryId());
        while (!wu->isAborting()) // it is looked for once a second
            sleepMs(10);
        throwError(7, "early");
    };
    EXPECT_EQ(WorkflowRun(items, wu.get(), {{1, abortAndFail}}).perform(), "0: Workunit abort request received");
    tree.take(wu->getTree());
    text.clear();
    EXPECT_THAT(toXML(tree.get(), text).text(), HasSubstr("Abort takes precedence over error: 7: early (in item 1)"));
}

// ---- In the context of a run -------------------------------------------------------------------------------------

namespace {
// A FunctionQuery whose process runs the items of a workflow, for tests that go through a whole
// server context. The base class gets a function that refers to this object; it is merely stored
// during construction and called later, when `tree` and `code` exist.
class WorkflowQuery : public FunctionQuery
{
public:
    WorkflowQuery(const char *items, Code code)
        : FunctionQuery([this](IGlobalCodeContext &ctx) { perform(ctx); }), tree(createPTreeFromXMLString(items)),
          code(std::move(code))
    {
    }
    // The context calls this for the items of a request or workunit and, with `isOnce`, for those
    // computed once. The items are selected anew each time, and `start`, mutable because the
    // method is const, holds the latest selection.
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *wu, bool isOnce, const IQuirnContextLogger &logctx,
                                                 const QueryOptions &) const override
    {
        start.take(selectWorkflowItems(tree.get(), isOnce));
        return createQuirnWorkflowMachine(start.get(), wu, isOnce, false, 1, logctx);
    }
    // Grows over all runs of this query; tests that look at single runs empty it with
    // std::exchange.
    std::string ran;

private:
    void perform(IGlobalCodeContext &ctx)
    {
        unsigned wfid = ctx.queryCodeContext()->getWorkflowId();
        // Noted before the code runs, as in WorkflowRun. Here, however, every item needs an entry:
        // at() throws for a missing one, which is why some tests give an item an empty function.
        ran += std::to_string(wfid) + " ";
        code.at(wfid)(ctx);
    }

    Owned<IPropertyTree> tree;
    mutable Owned<CWorkflowItems> start;
    const Code code;
};
} // namespace

TEST(WorkflowOfRequest, TakesTheBranchThatItsValuesChoose)
{
    // Item 1 has three children: 2 computes the condition, 3 runs if it is true and 4 if it is
    // false. Item 5 provides the limit, which is computed once for all requests.
    constexpr const char *items =
        "<Workflow><Item wfid='1' mode='condition'><Child wfid='2'/><Child wfid='3'/><Child wfid='4'/></Item>"
        "<Item wfid='2'><Dependency wfid='5'/></Item><Item wfid='3'/><Item wfid='4'/><Item wfid='5' mode='once'/>"
        "</Workflow>";
    auto answers = [](const char *text) {
        return [=](IGlobalCodeContext &ctx) { ctx.queryCodeContext()->setResultVarString("size", 0, text); };
    };
    const Code code{
        {2,
         [](IGlobalCodeContext &ctx) {
             ICodeContext &values = *ctx.queryCodeContext();
             // The limit is 10 and the comparison is strict, so an id of 11 gives "large" and an
             // id of 10 gives "small".
             ctx.setWorkflowCondition(values.getResultInt("id", ResultSequenceStored) >
                                      values.getResultInt("limit", ResultSequenceOnce));
         }},
        {3, answers("large")},
        {4, answers("small")},
        {5, [](IGlobalCodeContext &ctx) { ctx.queryCodeContext()->setResultInt("limit", ResultSequenceOnce, 10, 8); }}};
    const Owned<WorkflowQuery> query(new WorkflowQuery(items, code)); // the thread that computes its values has it, too
    auto run = [&](const char *request) {
        RequestRun run(*query, request);
        run.context->process();
        run.context->done(false);
        return run.reply->sent;
    };
    EXPECT_THAT(run("<sales><id>11</id></sales>"), HasSubstr("size=large"));
    EXPECT_THAT(run("<sales><id>10</id></sales>"), HasSubstr("size=small"));
    // Item 5 comes after 2 because its value is computed when item 2 first asks for it, and 2 is
    // noted on starting. The second request finds the limit already there and runs just 2 and 4.
    EXPECT_EQ(query->ran, "2 5 3 2 4 ");
}

TEST_F(Workflow, WorkUnitsSharePersistsThroughTheirContexts)
{
    ASSERT_TRUE(connectStore());
    constexpr const char *items =
        "<Workflow><Item wfid='1' mode='persist' persistName='~sales::p' persistWfid='2'/><Item wfid='2'/>"
        "<Item wfid='3'><Dependency wfid='1'/></Item></Workflow>";
    constexpr unsigned persist = unsigned(ResultSequencePersist);
    // Item 1 builds a persist of three results of different kinds and item 3 reads them back. In
    // the second workunit item 1 does not run, so what item 3 reads there can only come from the
    // store.
    WorkflowQuery query(items, {{1,
                                 [](IGlobalCodeContext &ctx) {
                                     ICodeContext &code = *ctx.queryCodeContext();
                                     code.setResultInt("sales::p", persist, 9, 8);
                                     code.setResultData("sales::d", persist, 2, "\x0a\xff");
                                     code.setResultSet("sales::set", persist, true, 2, "ab", nullptr);
                                 }},
                                {2, reports("~sales::p", 1, 1)},
                                {3, [](IGlobalCodeContext &ctx) {
                                     ICodeContext &code = *ctx.queryCodeContext();
                                     EXPECT_EQ(code.getResultInt("sales::p", persist), 9);
                                     EXPECT_TRUE(ctx.isResult("sales::d", persist));
                                     EXPECT_FALSE(ctx.isResult("sales::none", persist));
                                     unsigned length;
                                     void *data;
                                     code.getResultData(length, data, "sales::d", persist);
                                     EXPECT_EQ(std::string(static_cast<char *>(data), length), "\x0a\xff");
                                     rtlFree(data);
                                     bool isAll;
                                     code.getResultSet(isAll, length, data, "sales::set", persist, nullptr, nullptr);
                                     EXPECT_TRUE(isAll);
                                     EXPECT_EQ(std::string(static_cast<char *>(data), length), "ab");
                                     rtlFree(data);
                                 }}});
    // The first workunit builds the persist; the second checks its version and uses it. Each has
    // its own context, and done() is what turns the state into completed.
    for (const char *ran : {"2 1 3 ", "2 3 "}) {
        Owned<IConstWorkUnit> wu = createWorkUnit(items);
        StringContextLogger logger("test");
        Owned<IQuirnServerContext> context(createWorkUnitServerContext(wu.get(), &query, logger));
        context->process();
        context->done(false);
        EXPECT_EQ(std::exchange(query.ran, ""), ran);
        EXPECT_EQ(wu->getState(), WUStateCompleted);
    }
}

/// The value of the second version does not reach the store.
TEST_F(Workflow, APersistWithoutItsValueIsNotBuilt)
{
    ASSERT_TRUE(connectStore());
    std::string value;
    unsigned version = 0;
    // Item 1 writes whatever `value` holds at the time and item 2 reports the current `version`.
    // Both are set by `run` before each pass, so one query object can play different builds.
    WorkflowQuery query(onePersist, {{1,
                                      [&](IGlobalCodeContext &ctx) {
                                          ctx.queryCodeContext()->setResultRaw("sales::p",
                                                                               unsigned(ResultSequencePersist),
                                                                               int(value.size()), value.data());
                                      }},
                                     {2, [&](auto &ctx) { reports("~sales::p", version, 1)(ctx); }},
                                     {3, [](auto &) {}}});
    const size_t largest = largestStoredResult;
    auto run = [&](unsigned newVersion, size_t size) {
        version = newVersion;
        value.assign(size, 'x');
        Owned<IConstWorkUnit> wu = createWorkUnit(onePersist);
        StringContextLogger logger("test");
        Owned<IQuirnServerContext> context(createWorkUnitServerContext(wu.get(), &query, logger));
        // The limit is a global variable, so it is lowered just for the time of the run. codeOf
        // turns the exception into a number, and so the next line restores the limit after a
        // failure as well.
        largestStoredResult = 1000;
        int failure = codeOf([&] { context->process(); });
        largestStoredResult = largest;
        context->done(failure != 0);
        return std::to_string(failure) + ": " + std::exchange(query.ran, "");
    };
    EXPECT_EQ(run(1, 10), "0: 3 2 1 ");
    // 2000 bytes exceed the limit of 1000, so item 1 runs but its value is not stored. The next
    // pass reports the same version 2 and has to build all the same: had the failed one left its
    // version behind, readers would get a persist without its value. The last pass then finds it
    // up to date.
    EXPECT_EQ(run(2, 2000), std::to_string(WUErrResultTooLarge) + ": 3 2 1 ");
    EXPECT_EQ(run(2, 10), "0: 3 2 1 ");
    EXPECT_EQ(run(2, 10), "0: 3 2 ");
}

TEST_F(Workflow, AnAbortedRunEndsAsAborted)
{
    ASSERT_TRUE(connectStore());
    constexpr const char *items = "<Workflow><Item wfid='1'/><Item wfid='2'/></Workflow>";
    Owned<IConstWorkUnit> wu = createWorkUnit(items);
    bool isImpatient = true;
    // Item 1 requests the abort and returns normally as soon as the workunit knows of it. So it is
    // not the item that fails; the machine has to notice the abort before it goes on.
    WorkflowQuery query(items, {{1,
                                 [&](auto &) {
                                     if (!isImpatient)
                                         return;
                                     requestAbort(wu->queryId());
                                     while (!wu->isAborting())
                                         sleepMs(5);
                                 }},
                                {2, [](auto &) {}}});
    // The same workunit runs twice. The first run must end as aborted and not as failed, though
    // done() is told of a failure in both cases. The second, which does not ask for an abort, has
    // to complete in spite of the first.
    for (WUState end : {WUStateAborted, WUStateCompleted}) {
        StringContextLogger logger("test");
        Owned<IQuirnServerContext> context(createWorkUnitServerContext(wu.get(), &query, logger));
        std::string failure = errorOf([&] { context->process(); });
        context->done(!failure.empty());
        EXPECT_EQ(wu->getState(), end) << failure;
        isImpatient = false;
    }
}

TEST_F(Workflow, AFailedRunWaitsForNoMoreEvents)
{
    ASSERT_TRUE(connectStore());
    constexpr const char *items = "<Workflow><Item wfid='1' event='file'/></Workflow>";
    WorkflowQuery query(items, {{1, [](auto &) { throwError(7, "no such file"); }}});
    Owned<IConstWorkUnit> wu = createWorkUnit(items);
    // The entry under which a workunit waits for events. Its presence after the first run and its
    // absence after the second are what the test is about.
    const std::string schedule = std::string("Schedule/Wait[@wuid='") + wu->queryId() + "']";
    auto run = [&] {
        StringContextLogger logger("test");
        Owned<IQuirnServerContext> context(createWorkUnitServerContext(wu.get(), &query, logger));
        int failure = codeOf([&] { context->process(); });
        context->done(failure != 0);
        return failure;
    };
    // The event has not happened, so the item does not run. That is no failure: the workunit is
    // left waiting, with its entry in the schedule.
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(wu->getState(), WUStateWait);
    {
        // Plays the arrival of the event by adding it to the entry. The block ends the connection,
        // and with it the write lock, before the next run needs the entry.
        Owned<IRemoteConnection> entry = connectTo(schedule.c_str(), StoreModeWrite);
        ASSERT_TRUE(entry);
        entry->queryTree()->addChild("Event", createPTree("Event"))->setAttribute("@name", "file");
        entry->commit();
    }
    // Now the item runs and fails with 7. A failed workunit must not be started by further events,
    // so its entry has to be gone.
    EXPECT_EQ(run(), 7);
    EXPECT_EQ(wu->getState(), WUStateFailed);
    EXPECT_FALSE(connectTo(schedule.c_str(), StoreModeNone));
}
