/*
 * Checks server activities one by one, then graph results, the context of a graph instance, and
 * whole graphs under random choices and memory limits. Most tests build a Fixture, whose factory
 * makes an Activity that yields no rows. Helper and activity append a word for each call to the
 * shared string events, which the test compares with the expected order of calls. Every new
 * Fixture clears that string, so fixtures have to exist before anything is noted that a test wants
 * to see. The tests at the end run complete graphs and compare their textual outcome, errors
 * included.
 */
#include "kzn/kznserver/activity.h"
#include "kzn/kzn/passing.h"
#include "kzn/kznserver/activitygraph.h"
#include "kzn/kznserver/inputadaptors.h"
#include "platform/core/errorof.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"
#include "tests/kit/context.h"
#include "tests/kit/errors.h"
#include "tests/kit/rows.h"
#include "tests/kznserver/choices.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// Words end with a space and stand in the order of the calls, so one comparison checks both number
// and order.
std::string events; // of the helper and the activities

struct NotingHelper : CVundArgOf<IHVundArg>
{
    void onCreate(ICodeContext *c, IHVundArg *parent, MemoryBuffer *extra) override
    {
        CVundArgOf::onCreate(c, parent, extra);
        events += "create ";
    }
    void onStart(const byte *, MemoryBuffer *) override { events += "start "; }
};

// Makes some members of the base class public for the tests and notes the calls that reach it from
// outside.
class Activity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    // Null means the end of the rows, so this activity is empty from the beginning.
    const void *nextRow() override { return nullptr; }
    void stopSink(unsigned idx) override { events += "stopSink" + std::to_string(idx) + " "; }
    void execute(unsigned, const byte *) override { events += "execute "; }

    using CQuirnServerActivity::makeWrappedException;
    using CQuirnServerActivity::state;
    using CQuirnServerActivity::wrapped;
};

/// Everything that a single activity needs.
struct Fixture
{
    // The hints are pasted as XML into the node, next to its id of 12, which appears in the
    // expected messages.
    explicit Fixture(const char *hints = "")
    {
        std::string xml = std::string("<node id='12'>") + hints + "</node>";
        tree.take(createPTreeFromXMLString(xml.c_str()));
        // Reads query and tree through this at each call. A test that changes options after the
        // constructor has to call make again, because the member factory was built before the
        // change.
        make = [this] {
            ActivityNode node{12, 1, VAKsort, query, []() -> IHVundArg * { return new NotingHelper; }, *tree};
            return new SimpleServerFactory<Activity>(node);
        };
        factory.take(make());
        // The string is global, so words of earlier tests would otherwise be compared as well.
        events.clear();
    }
    // Runs onCreate of the activity but doesn't start it. The helper's own onCreate follows only
    // at the first start, as the first test below shows.
    Owned<Activity> create()
    {
        Owned<Activity> activity(static_cast<Activity *>(factory->createActivity(&context, nullptr)));
        activity->onCreate(nullptr);
        return activity;
    }

    // The order of these members matters: context is initialised from query.options, and factory,
    // being last, is destroyed before the tree and the query it was made from.
    TestQueryFactory query;
    TestContext context{query.options};
    Owned<IPropertyTree> tree;
    std::function<SimpleServerFactory<Activity> *()> make;
    Owned<SimpleServerFactory<Activity>> factory;
};

// ---- States ------------------------------------------------------------------------------------------------------

TEST(Activity, CreatesItsHelperAtTheFirstStartOnly)
{
    Fixture f;
    Owned<Activity> activity = f.create();
    // The second round uses the same activity after a reset, so a helper created anew would add
    // another "create".
    for (int run = 0; run < 2; ++run) {
        activity->start(0, nullptr, false);
        activity->stop();
        activity->reset();
    }
    EXPECT_EQ(events, "create start start ");
    EXPECT_EQ(f.context.log, "");
}

TEST(Activity, GoesOnAfterASecondStartWithAWarning)
{
    Fixture f;
    Owned<Activity> activity = f.create();
    activity->start(0, nullptr, false);
    // There is no stop or reset in between. The activity warns in the log, yet still calls onStart
    // of the helper, hence two "start" in events.
    activity->start(0, nullptr, false);
    EXPECT_EQ(events, "create start start ");
    EXPECT_EQ(f.context.log, "[test@12] STATE: Expected state to be reset, but was started, in activity 12\n");
    activity->stop();
    activity->reset();
}

TEST(Activity, StopsItsDependenciesAlsoWhenItNeverStarted)
{
    Fixture f;
    Owned<Activity> sink = f.create(), other = f.create(), activity = f.create();
    // The last argument is the control id. stop reaches only the dependency with 0 and hands it
    // the index 3, which gives "stopSink3".
    activity->addDependency(*sink, 3, 0);
    activity->addDependency(*other, 4, 1); // another control id
    activity->stop();
    // A second stop has to do nothing, otherwise "stopSink3" would be noted twice.
    activity->stop();
    EXPECT_EQ(events, "stopSink3 ");
    activity->reset();
    EXPECT_EQ(activity->state, STATEreset);
}

TEST(Activity, ThatIsResetWhileItRunsIsStoppedOrAFailure)
{
    Fixture f;
    Owned<Activity> activity = f.create();
    activity->start(0, nullptr, false);
    // The death happens in a child process, so in this process the activity is still started and
    // can be reset again below. The text is a regular expression, which is why the brackets are
    // escaped.
    EXPECT_DEATH(activity->reset(), "Activity 12 \\(sort\\) was reset without being stopped first");
    // With this global switched off, the same reset stops the activity by itself and goes through.
    endAtLateStops = false;
    activity->reset();
    EXPECT_EQ(activity->state, STATEreset);

    // Now the late stop becomes an exception instead, and the activity stays in STATEstarted, so
    // it still needs a proper stop and reset.
    f.query.options.failOnLeaks = true;
    activity->start(0, nullptr, false);
    EXPECT_EQ(errorOf([&] { activity->reset(); }), "1413: STATE: activity 12 reset without stop");
    EXPECT_EQ(activity->state, STATEstarted);
    // Set back because the variable outlives this test, and later ones would run with the changed
    // value.
    endAtLateStops = true;
    activity->stop();
    activity->reset();
}

TEST(Activity, NamesItselfOnceInFailures)
{
    Fixture f;
    Owned<Activity> activity = f.create();
    IException *wrapped = activity->makeWrappedException(makeError(7, "bad"));
    EXPECT_EQ(errorOf([&] { throw wrapped; }), "7: bad (in sort 12)");
    // The inner call has added the name already, so the outer one must leave the text alone.
    wrapped = activity->makeWrappedException(activity->makeWrappedException(makeError(7, "bad")));
    EXPECT_EQ(errorOf([&] { throw wrapped; }), "7: bad (in sort 12)");
    // An exception of the standard library has no code of its own; wrapped turns it into one with
    // 1413.
    EXPECT_EQ(errorOf([&] { activity->wrapped([] { throw std::runtime_error("worse"); }); }),
              "1413: worse (in sort 12)");
    // User errors keep their text without the name of an activity.
    EXPECT_EQ(errorOf([&] { throw activity->makeWrappedException(makeUserError(8, "mine")); }), "8: mine");
    IException *passing = new ErrorOf<IPassingFailure>(MSGAUD_none, 7, "not now");
    // Wrapping must not lose the kind of the exception, as mayPass still has to recognise it
    // afterwards.
    EXPECT_TRUE(mayPass(*Owned<IException>(activity->makeWrappedException(passing))));
}

TEST(Activity, KeepsTimersOfItsOwnHelper)
{
    Fixture f;
    Owned<Activity> activity = f.create();
    ISectionTimer *timer = activity->registerTimer(12, "lookup");
    // The same id and name give the same timer, so an activity that registers again after a reset
    // goes on with the old one.
    EXPECT_EQ(timer, activity->registerTimer(12, "lookup"));
    // One complete section, so that the timer has something to report in the statistics.
    timer->endSection(timer->beginSection());
    StringBuffer text;
    EXPECT_NE(std::string(activity->getStats(text).text()).find("lookup"), std::string::npos);
}

// ---- Characteristics and factories -------------------------------------------------------------------------------

TEST(Activity, TellsWhatItsDependenciesAreLike)
{
    Fixture slow("<hint name='hasrowlatency' value='1'/>"), plain;
    Owned<Activity> latent = slow.create(), quick = plain.create();
    auto text = [](IQuirnServerActivity &activity) {
        StringBuffer out;
        return std::string(getText(activity.getSourceCharacteristics(), out).text());
    };
    Owned<Activity> a = plain.create(), b = plain.create(), c = plain.create();
    // The three cases: a depends on a quick activity, b on one with row latency, and c on b. Since
    // b has no latency itself but only slow dependencies, c shows that slowness is passed on
    // through more than one level.
    a->addDependency(*quick, 0, 0);
    b->addDependency(*latent, 0, 0);
    c->addDependency(*b, 0, 0);
    EXPECT_EQ(text(*quick), "none");
    EXPECT_EQ(text(*latent), "hasRowLatency");
    EXPECT_EQ(text(*a), "hasDependencies");
    EXPECT_EQ(text(*b), "hasDependencies|slowDependencies");
    EXPECT_EQ(text(*c), "hasDependencies|slowDependencies");
}

TEST(Factory, TakesHintsBeforeTheOptionsOfTheQuery)
{
    Fixture plain;
    plain.query.options.sinkMode = SinkMode::Parallel;
    plain.query.options.heapFlags = 5;
    plain.query.options.startInputsSequentially = true;
    // A new factory, as the one from the constructor was made before these options were set.
    Owned<IQuirnServerActivityFactory> byOptions(plain.make());
    EXPECT_EQ(byOptions->getSinkMode(), SinkMode::Parallel);
    EXPECT_EQ(byOptions->getHeapFlags(), 5u);
    EXPECT_TRUE(byOptions->startInputsSequentially());
    EXPECT_FALSE(byOptions->isActivityCodeSigned());

    Fixture hinted("<hint name='sinkmode' value='Automatic-Persistent'/><hint name='heapflags' value='1'/>"
                   "<hint name='startinputssequentially' value='0'/><att name='signedBy' value=''/>");
    // Both queries now have equal options, so each difference comes from a hint: Parallel becomes
    // AutomaticPersistent, 5 becomes 1 and true becomes false. The hint of 0 shows that a hint can
    // also switch something off.
    hinted.query.options = plain.query.options;
    Owned<IQuirnServerActivityFactory> byHints(hinted.make());
    EXPECT_EQ(byHints->getSinkMode(), SinkMode::AutomaticPersistent);
    EXPECT_EQ(byHints->getHeapFlags(), 1u);
    EXPECT_FALSE(byHints->startInputsSequentially());
    EXPECT_FALSE(byHints->isActivityCodeSigned());
}

TEST(Factory, RefusesASecondInput)
{
    Fixture f;
    f.factory->setInput(0, 3, 1);
    // Input 0 is taken already. Just the first 64 characters are compared, which leaves out the
    // end of the message.
    EXPECT_EQ(errorOf([&] { f.factory->setInput(0, 4, 0); }).substr(0, 64),
              "1447: Internal error: id = 12 : setInput() called twice for inpu");
    // The activity has a single input, so index 1 is out of bounds even though nothing was set
    // there.
    EXPECT_EQ(errorOf([&] { f.factory->setInput(1, 4, 0); }).substr(0, 64),
              "1447: Internal error: id = 12 : setInput() parameter out of boun");
}

// ---- Results -----------------------------------------------------------------------------------------------------

TEST(GraphResults, TellMissingOnesFromUnwrittenOnes)
{
    Fixture f;
    CGraphResults results(f.context);
    quirnmem::RowArray none;
    // Writing number 3 first leaves 0 to 2 as gaps. Reading 1 therefore finds an uninitialised
    // result, while 4 lies beyond the end and counts as not calculated. Number 3 exists but holds
    // no rows, so it cannot give a single one.
    results.setResult(3, std::make_unique<CGraphResult>(none));
    EXPECT_EQ(errorOf([&] { results.getLinkedRowResult(1); }),
              "1436: Internal Error: Reading uninitialised graph result");
    EXPECT_EQ(errorOf([&] { results.getLinkedRowResult(4); }),
              "1436: Error reading graph result 4 before it is calculated");
    EXPECT_EQ(errorOf([&] { results.getLinkedRowResult(3); }), "1436: Internal Error: Expected a single row result");
    quirnmem::RowArray rows;
    results.takeRows(3, rows);
    EXPECT_EQ(rows.length(), 0u);
    // takeRows has moved the result out, so a second attempt fails like one for a result that was
    // never written.
    EXPECT_EQ(errorOf([&] { results.takeRows(3, rows); }),
              "1436: Error reading graph result 3 before it is calculated");
}

// Separates rows with "; " as in the texts given to parseRows, so that a result can be compared
// with the text it was made from.
std::string textOf(const byte *const *begin, const byte *const *end, IOutputMetaData &meta)
{
    std::string text;
    for (const byte *const *row = begin; row != end; ++row)
        appendRow(text.append(row == begin ? "" : "; "), meta, *row);
    return text;
}

TEST(GraphResults, GiveQueryCodeRowSetsAndKeepReplacedRows)
{
    Fixture f;
    const Owned<IOutputMetaData> meta(createTestMeta("unsigned4 id", ""));
    const Owned<IEngineRowAllocator> allocator(f.context.getRowAllocatorEx(meta.get(), 1, 0));
    const Owned<Activity> writer = f.create();
    CGraphResults results(f.context);
    // Sets of zero, one, four and five rows.
    for (const char *text : {"", "1", "1; 2; 3; 4", "1; 2; 3; 4; 5"}) {
        const auto store = [&](const char *ids) {
            quirnmem::RowArray rows;
            parseRows(rows, *allocator, ids);
            results.setResult(0, createGraphResult(rows, *writer));
        };
        store(text);
        // Both callers ask for the same result and release what they got. The rows must survive
        // the release by the first caller, or the second would read freed ones.
        for (unsigned caller : {1, 2}) {
            unsigned count;
            const byte **rows;
            results.getLinkedResult(count, rows, 0);
            EXPECT_EQ(textOf(rows, rows + count, *meta), text) << caller;
            rtlReleaseRowset(count, rows);
        }
        // Fetched before the replacement: the reference to the old result and its rows has to stay
        // valid after store puts a new one in its place, until clear.
        const CGraphResult &first = results.find(0);
        store("6");
        EXPECT_EQ(textOf(first.begin(), first.end(), *meta), text);
        const quirnmem::OwnedRow last(results.getLinkedRowResult(0));
        // Looks at the first byte only, which holds the whole value 6 when the lowest byte of the
        // id comes first.
        EXPECT_EQ(*static_cast<const byte *>(last.get()), 6);
        results.clear();
    }
    // Every link given out has been released by now: row sets by their callers, single rows by
    // OwnedRow, and replaced results by clear.
    EXPECT_FALSE(f.context.queryRowManager().hasLiveRows());
}

// ---- The context of an instance ----------------------------------------------------------------------------------

TEST(GraphContext, AbortsAloneWithTheFirstReason)
{
    Fixture f;
    Owned<ActivityArray> none(new ActivityArray);
    CActivityGraph graph(f.context, nullptr, 7, nullptr, *none, nullptr);
    ActivityGraphAgentContext context(f.context, *f.context.queryCodeContext());
    ActivityGraphCodeContext code(context, graph);

    Owned<IException> interrupted(createInterruptedSemaphoreException()), late(makeError(9, "late"));
    // An interrupted semaphore is not a reason to abort, so checkAbort doesn't throw after it.
    context.notifyAbort(interrupted.get());
    context.checkAbort();
    // Null aborts with the general text. The error "late" comes second and must not replace that
    // reason.
    context.notifyAbort(nullptr);
    context.notifyAbort(late.get());
    EXPECT_EQ(errorOf([&] { context.checkAbort(); }), "1413: Query was aborted");
    // The context around this one is not aborted along with it.
    f.context.checkAbort();
    context.forgetAbort();
    context.checkAbort();

    context.setLibrary("graph1", unsigned(ResultSequenceOnce));
    context.setLoopCounter(3);
    StringBuffer prefix;
    // Composed of the prefix of the outer context, the name of the library graph and the loop
    // counter in braces.
    EXPECT_STREQ(context.getLogPrefix(prefix).text(), "test:graph1{3}");
    // The graph was created with id 7, so the code context finds it under that number as the local
    // query.
    EXPECT_EQ(code.resolveLocalQuery(7), graph.queryLocalGraph());
}

} // namespace

// QUIRN_TEST_CHOICES=N runs N graphs
TEST(Choices, OfARequestTakeEffectInAllActivities)
{
    const char *wanted = getenv("QUIRN_TEST_CHOICES");
    choices::Random random;
    unsigned numSame = 0;
    // A text without a number counts as 0. No graph runs then, and the last check fails because 0
    // is not more than 0.
    const unsigned number = wanted ? unsigned(atoi(wanted)) : 400;
    for (unsigned i = 0; i < number; ++i) {
        const choices::ChoosingGraph graph(random);
        // The first run changes the values in onStart, the second has the final ones from the
        // beginning.
        const std::string found = graph.run(true), expected = graph.run(false);
        const auto isRefused = [](const std::string &outcome) { return outcome.starts_with("ERROR 1405"); };
        if (found.find("A request cannot choose these flags") != found.npos || isRefused(found) || isRefused(expected))
            continue; // some flags are refused when the query is loaded
        ASSERT_EQ(found, expected) << graph.describe();
        ++numSame;
    }
    // Skipped graphs prove nothing, so more than half have to be compared: at least 201 of 400.
    EXPECT_GT(numSame, number / 2);
}

// ---- Memory ------------------------------------------------------------------------------------------------------

namespace {

constexpr memsize_t megabyte = 1 << 20;

/// Texts of a megabyte.
struct LargeRows : CVundArgOf<IHVundInlineTableArg>
{
    LargeRows() : CVundArgOf(format()) {}
    // Static, because the constructors pass the result to their base class. All three helpers
    // share this one format.
    static IOutputMetaData *format()
    {
        static const Owned<IOutputMetaData> meta(createTestMeta("string text", ""));
        return meta.get();
    }
    uint64_t getRowCount() override { return 100; }
    // A row is a length of four bytes followed by that many equal letters. Row 0 consists of 'a',
    // row 25 of 'z' and row 26 of 'a' again.
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        constexpr unsigned length = megabyte;
        byte *row = out.ensureCapacity(4 + length, "text");
        memcpy(row, &length, 4);
        memset(row + 4, int('a' + i % 26), length);
        return 4 + length;
    }
};
struct CopyLarge : CVundArgOf<IHVundProjectArg>
{
    CopyLarge() : CVundArgOf(LargeRows::format()) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // Texts vary in size, so it is asked of each row; here it is 4 + 1048576 bytes.
        const size32_t size = queryOutputMeta()->getRecordSize(row);
        memcpy(out.ensureCapacity(size, "text"), row, size);
        return size;
    }
};
struct FirstText : CVundArgOf<IHVundTopNArg>, ICompare
{
    FirstText() : CVundArgOf(LargeRows::format()) {}
    // Four bytes of length, equal in all rows, and then the first letter. That is enough, as a
    // text repeats one letter.
    int docompare(const void *left, const void *right) const override { return memcmp(left, right, 5); }
    ICompare *queryRowCompare() override { return this; }
    int64_t getLimit() override { return 1; }
};

struct ManyRows : CVundArgOf<IHVundInlineTableArg>
{
    ManyRows() : CVundArgOf(idMeta()) {}
    uint64_t getRowCount() override { return 200000; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override { return writeId(out, unsigned(i)); }
};

} // namespace

TEST(Memory, HoldsFewOfManyLargeRows)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='project' in='1'/>"
                    "<Activity id='3' kind='topn' in='2'/><Activity id='4' kind='workunitwrite' in='3'/>");
    // The input makes 100 rows of a megabyte. They fit into 16 only if rows are released as soon
    // as they have been copied or have lost against the best one.
    graph.options().memoryLimit = 16 * megabyte;
    graph.helper(1, [] { return new LargeRows; }).helper(2, [] { return new CopyLarge; });
    graph.helper(3, [] { return new FirstText; });
    EXPECT_EQ(graph.run(), std::string(megabyte, 'a'));
}

TEST(Memory, OfTablesCountsAndMayBeAllOfIt)
{
    // Rows of 16 bytes, and as much and more for the places where they are found
    const struct
    {
        const char *kind, *inputs;
        choices::Maker make;
        choices::Chosen chosen;
    } cases[] = {
        {"hashaggregate", "1", choices::makeChoosing<choices::Groups>, {}},
        {"hashdedup", "1", choices::makeChoosing<choices::HashDedup>, {.flags = HDFkeepbest}},
        {"lookupjoin", "1,2", choices::makeChoosing<choices::Join>, {.flags = JFmanylookup}},
    };
    // The key stays number 0, the id modulo a million, so the 200000 ids are all different and
    // every row needs its own place in the table.
    for (const auto &c : cases) {
        TestGraph graph((std::string("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>") +
                         "<Activity id='3' kind='" + c.kind + "' in='" + c.inputs + "'/>" +
                         "<Activity id='4' kind='workunitwrite' in='3'/>")
                            .c_str());
        graph.options().memoryLimit = 5 * megabyte;
        graph.helper(1, [] { return new ManyRows; }).helper(2, [] { return new ManyRows; });
        // Both values are the same, so the flags hold from the beginning and don't change in
        // onStart.
        graph.helper(3, [&c] { return c.make(c.chosen, c.chosen); });
        // Stays 0 if the graph ends in any other way than with this error, and the check below
        // then fails and prints the outcome.
        unsigned inUse = 0;
        const std::string outcome = graph.run();
        sscanf(outcome.c_str(), "ERROR 3030: Memory limit exceeded: %u bytes", &inUse);
        // The limit is 5242880 bytes and three quarters of it are 3932160. The rows alone take
        // 200000 * 16 = 3200000, so this is reached only if the tables are counted too.
        EXPECT_GT(inUse, 5 * megabyte * 3 / 4) << c.kind << ": " << outcome;
    }
}
