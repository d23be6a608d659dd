// Runs on the server from their creation to their end: where results go, what ends a run, and what is written of it.

#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kzncontext/extensions.h"
#include "kzn/kzncontext/workflow.h"
#include "platform/threads/semaphore.h"
#include "platform/workunit/workunit.h"
#include "tests/kzncontext/support.h"

#include <thread>

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

/// What the run's activities see of it.
IQuirnAgentContext &agentView(IQuirnServerContext &context) { return dynamic_cast<IQuirnAgentContext &>(context); }

// Results with a sequence number are sent to the client, while a stored one stays in the context.
// With n given as 1, the client gets 2, and the 5 stored afterwards can be read back but is not in
// the reply.
TEST(ServerRun, NumberedResultsGoToTheClient)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        ICodeContext &code = *ctx.queryCodeContext();
        code.setResultInt("n", 0, code.getResultInt("n", stored) + 1, 8);
        code.setResultVarString("s", 1, "abc");
        code.setResultInt("n", stored, 5, 8);
    }));
    RequestRun run(*query, "<Query><n>1</n></Query>");
    run.context->process();
    run.context->done(false);
    EXPECT_EQ(run.reply->sent, "n=2 s=abc flush ");
    EXPECT_EQ(run.code().getResultInt("n", stored), 5);
}

TEST(ServerRun, AFailedGraphIsEndedAndItsFailurePassedOn)
{
    // The failure of graph2 leaves the loop, so graph3 is missing from the recorded calls. graph2
    // is aborted before its reset, and its statistics are still collected.
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        for (const char *graph : {"graph1", "graph2", "graph3"})
            ctx.queryCodeContext()->executeGraph(graph, false, 0, nullptr);
    }));
    query->graphs["graph1"] = [] {};
    query->graphs["graph2"] = [] { throwError(77, "no luck"); };
    RequestRun run(*query, "<Query/>");
    EXPECT_EQ(errorOf([&] { run.context->process(); }), "77: no luck");
    EXPECT_EQ(query->calls, "graph1 reset statistics graph2 abort reset statistics ");
    // An exception that is not one of the platform's own is passed on under code 1413 with its
    // text kept. The context can still run graphs after the failure before.
    query->graphs["graph2"] = [] { throw std::runtime_error("the house burns"); };
    EXPECT_EQ(errorOf([&] { run.code().executeGraph("graph2", false, 0, nullptr); }), "1413: the house burns");
    EXPECT_EQ(run.code().getWorkflowId(), 0u);
    EXPECT_THAT(errorOf([&] { run.code().executeGraph("graph1", false, 1, "x"); }),
                HasSubstr("parentExtractSize == 0"));
    EXPECT_EQ(codeOf([&] { run.code().executeGraph("graph1", true, 0, nullptr); }), errorInternal);
}

TEST(ServerRun, AGraphIsNoChildQueryOfItself) // it would wait for its own end
{
    std::string error;
    Owned<FunctionQuery> query(new FunctionQuery(
        [](IGlobalCodeContext &ctx) { ctx.queryCodeContext()->executeGraph("graph1", false, 0, nullptr); }));
    RequestRun run(*query, "<Query/>");
    // Set after the run is made because the graph refers to it. The error is caught inside the
    // graph, so process ends normally and the text can be checked afterwards.
    query->graphs["graph1"] = [&] {
        error = errorOf([&] { Owned<IVundChildGraph> child(run.code().resolveChildQuery(0, nullptr)); });
    };
    run.context->process();
    EXPECT_THAT(error, HasSubstr("There is no child query 0"));
}

TEST(ServerRun, EndsWhenItIsAborted)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    Owned<IException> first(makeError(1, "first")), second(makeError(2, "second"));
    Owned<IException> interruption(createInterruptedSemaphoreException());
    {
        RequestRun run(*query, "<Query/>");
        IQuirnAgentContext &ctx = agentView(*run.context);
        // An interrupted semaphore does not count as a reason to abort: the check that follows
        // must not throw, and the place for the first real reason stays free.
        ctx.notifyAbort(interruption.get());
        ctx.checkAbort();
        ctx.notifyAbort(first.get());
        ctx.notifyAbort(second.get());
        // An abort is lasting. The first reason is thrown at each check, and the second does not
        // replace it.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(errorOf([&] { ctx.checkAbort(); }), "1: first");
    }
    RequestRun run(*query, "<Query/>");
    IQuirnAgentContext &ctx = agentView(*run.context);
    ctx.notifyException(first.get());
    ctx.notifyException(second.get());
    EXPECT_EQ(errorOf([&] { ctx.throwPendingException(); }), "1: first");
    // Unlike an abort, a pending exception is used up by being thrown, so this second call returns
    // quietly. The second exception was dropped when it came.
    ctx.throwPendingException();
    // Even without a reason the run counts as aborted and gets a general message.
    ctx.notifyAbort(nullptr);
    EXPECT_EQ(errorOf([&] { ctx.checkAbort(); }), "1413: Query was aborted");
}

TEST(ServerRun, HasLimitsOfTime)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // The pairs fit a tenth of the limit, held between 10 and 5000 ms: 50 would give 5 and is
    // raised to 10, 1000 gives 100, and 100000 would give 10000 and is lowered to 5000. No limit
    // means the longest interval.
    const std::pair<unsigned, unsigned> intervals[] = {{0, 5000}, {50, 10}, {1000, 100}, {100000, 5000}};
    for (auto [limit, interval] : intervals) {
        query->options.timeLimit = limit;
        RequestRun run(*query, "<Query/>");
        EXPECT_EQ(agentView(*run.context).checkInterval(), interval);
    }
    query->options.timeLimit = 5;
    query->options.warnTimeLimit = 1;
    RequestRun late(*query, "<Query/>");
    late.logger.setIntercept(true);
    // Twice the limit of 5 ms, so the first check is already too late. The second one has to fail
    // in the same way.
    sleepMs(10);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(errorOf([&] { agentView(*late.context).checkAbort(); }),
                  "1407: Query sales exceeded time limit (5 ms) - terminated");

    RequestRun again(*query, "<Query/>");
    // What the late run returns is handed to the new one, whose elapsed time then includes the 10
    // ms that the late run slept.
    again.context->allowToGiveWay(late.context->allowToGiveWay(0));
    EXPECT_GE(again.code().getElapsedMs(), 10u) << "a request that starts over gets no more time";

    // With 0 there is no upper limit. The lower one makes process hold back the empty query until
    // 30 ms have passed, and the wait is noted as a delay.
    query->options.timeLimit = 0;
    query->options.minTimeLimit = 30;
    RequestRun held(*query, "<Query/>");
    held.context->process();
    EXPECT_GE(held.code().getElapsedMs(), 30u);
    EXPECT_GT(held.logger.queryStats().get(StTimeDelayed), 0u);
    RequestRun asked(*query, "<Query minTimeLimit='10000'/>");
    // The false ends the holding that the request asked for, but not the 30 ms of the query
    // itself. The elapsed time therefore lies above 30 and far below the 10000 asked for.
    asked.context->watchHolding([](bool) { return false; }); // other requests have no place while it is held back
    asked.context->process();
    EXPECT_GE(asked.code().getElapsedMs(), 30u);
    EXPECT_LT(asked.code().getElapsedMs(), 5000u);

    socketCheckInterval = 5;
    query->options.minTimeLimit = 60000;
    RequestRun abandoned(*query, "<Query/>");
    // A client that is gone ends the holding early, well before the 60000 ms, and process does not
    // throw for it.
    abandoned.reply->isConnected = false;
    abandoned.context->process();
    EXPECT_LT(abandoned.code().getElapsedMs(), 30000u);
}

TEST(ServerRun, WatchesItsClient)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // So long an interval that the run does not look at the connection itself, which the count of
    // 0 checks confirms.
    socketCheckInterval = 600000;
    RequestRun run(*query, "<Query/>");
    agentView(*run.context).checkAbort();
    EXPECT_EQ(run.reply->checks, 0u);
    // That the client has left is noticed even though the run's own next check is far off.
    run.reply->isLeft = true; // somebody else has looked
    sleepMs(2);
    EXPECT_EQ(errorOf([&] { agentView(*run.context).checkAbort(); }), "1461: Client socket closed");
    // The failure is not remembered, in contrast to an abort. Once the flag is off, the next check
    // passes again.
    run.reply->isLeft = false;
    socketCheckInterval = 5;
    // Longer than the interval of 5 ms, so exactly one look at the connection is due.
    sleepMs(6);
    agentView(*run.context).checkAbort();
    EXPECT_EQ(run.reply->checks, 1u);
    run.reply->isConnected = false;
    sleepMs(6);
    EXPECT_EQ(errorOf([&] { agentView(*run.context).checkAbort(); }), "1461: Client socket closed");
    // The interval is global and would otherwise go on to the tests that follow.
    socketCheckInterval = 0;
}

TEST(ServerRun, RefusesDebugging)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    // The refusal comes while the run is being created, so the construction itself stands inside
    // errorOf. It takes the uid as well: debug alone is let through below.
    EXPECT_EQ(errorOf([&] { RequestRun run(*query, "<Query debug='1' uid='x'/>"); }),
              "1418: Debug query not permitted here");
    RequestRun harmless(*query, "<Query debug='1'/>");
}

// Outside the test because the callbacks capture nothing and receive just their text.
std::string ended;
TEST(ServerRun, CallsBackAtItsEnd)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        IEngineContext &engine = *ctx.queryCodeContext()->queryEngineContext();
        // Each callback gets its own id as text, so "ab" shows both the order of registration and
        // that neither runs twice.
        for (const char *id : {"a", "b"})
            engine.onTermination([](const char *text) { ended += text; }, id, false);
    }));
    {
        RequestRun run(*query, "<Query/>");
        run.context->process();
        run.context->done(false);
        // done does not call them yet. They run when the context goes at the end of the block.
        EXPECT_EQ(ended, "");
    }
    EXPECT_EQ(ended, "ab");
}

TEST(ServerRun, TellsWhoRuns)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) {}));
    RequestRun run(*query, "<Query/>");
    ICodeContext &code = run.code();
    // The strings returned belong to the caller, so RtlText takes them over and the text is copied
    // out.
    auto text = [](char *made) { return std::string(RtlText(made).get()); };
    EXPECT_EQ(text(code.getWuid()), "");
    EXPECT_EQ(text(code.getJobName()), "sales");
    EXPECT_EQ(text(code.getClusterName()), "fast");
    EXPECT_EQ(text(code.getPlatform()), "quirn");
    StringBuffer id;
    EXPECT_STREQ(code.queryEngineContext()->getQueryId(id, true).text(), "Q12345");
    run.context->queryGlobalCodeContext()->restoreCluster();
    // Requests for what a run cannot give fail with an error instead of returning an empty value.
    EXPECT_EQ(codeOf([&] { code.getResultHash("x", 0); }), errorInternal);
    EXPECT_EQ(codeOf([&] { code.getFilePart("x", false); }), errorUnimplemented);
}

// The order of the members matters: the context is created from the workunit and the logger, so
// both have to be declared before it. They are also destroyed after it.
struct WorkUnitRun
{
    WorkUnitRun(FunctionQuery &query, const char *xml)
        : wu(createLocalWorkUnit(xml)), context(createWorkUnitServerContext(wu.get(), &query, logger))
    {
    }
    std::string xml()
    {
        Owned<IPropertyTree> tree(wu->getTree());
        StringBuffer text;
        return toXML(tree.get(), text).text();
    }
    StringContextLogger logger{"test"};
    Owned<IWorkUnit> wu;
    Owned<IQuirnServerContext> context;
};

TEST(WorkUnitRun, ReadsItsParametersAndKeepsItsResults)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        ICodeContext &code = *ctx.queryCodeContext();
        code.executeGraph("graph1", false, 0, nullptr);
        code.setResultInt("sum", 0, code.getResultInt("x", stored) + code.getResultInt("y", stored), 8);
        // fail leaves a message in the workunit but does not end the run, whose state is still
        // completed.
        ctx.fail(7, "a hint");
    }));
    query->graphs["graph1"] = [] {};
    // x is given twice and the first one counts, so the sum is 1 + 2 = 3 and not 11.
    WorkUnitRun run(*query, "<WorkUnit id='W1'><Parameters><x>1</x><y>2</y><x>9</x></Parameters></WorkUnit>");
    EXPECT_EQ(run.wu->getState(), WUStateRunning);
    run.context->process();
    run.context->done(false);
    EXPECT_EQ(run.wu->getState(), WUStateCompleted);
    Owned<IWorkUnitResult> sum(run.wu->getResult("sum", 0));
    ASSERT_TRUE(sum);
    EXPECT_EQ(sum->getInt(), 3);
    std::string xml = run.xml();
    EXPECT_THAT(xml, HasSubstr("a hint"));
    EXPECT_THAT(xml, HasSubstr("w3:graph1"));
}

TEST(WorkUnitRun, EndsAsFailedWithTheReason)
{
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &) { throwError(99, "no stock"); }));
    WorkUnitRun run(*query, "<WorkUnit id='W2'/>");
    EXPECT_EQ(codeOf([&] { run.context->process(); }), 99);
    // process passes the error on to its caller, who has to report it through done(true). The
    // state and the reason are read after that.
    run.context->done(true);
    EXPECT_EQ(run.wu->getState(), WUStateFailed);
    EXPECT_THAT(run.xml(), HasSubstr("no stock"));
}

/// A result that the workunit cannot take is lost for good: nobody else has it.
TEST(WorkUnitRun, ALostResultFailsTheRun)
{
    Owned<FunctionQuery> query(
        new FunctionQuery([](IGlobalCodeContext &ctx) { ctx.queryCodeContext()->setResultInt("n", 500000, 1, 8); }));
    WorkUnitRun run(*query, "<WorkUnit id='W3'/>");
    run.context->process();
    // process does not throw for the lost result, and done is even told that nothing failed. The
    // run has to remember the loss by itself until here.
    run.context->done(false);
    EXPECT_EQ(run.wu->getState(), WUStateFailed);
    EXPECT_THAT(run.xml(), HasSubstr("Invalid result sequence"));
}

/// Its only item fails the first time.
class RetriedQuery : public FunctionQuery
{
public:
    using FunctionQuery::FunctionQuery;
    // One retry means that the item may run twice. The text is shared with the test below, which
    // puts it into a workunit.
    static constexpr const char *workflow = "<Workflow><Item wfid='1' retries='1'/></Workflow>";
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *wu, bool doOnce, const IQuirnContextLogger &logctx,
                                                 const QueryOptions &) const override
    {
        // A workunit brings its own workflow, so the items made here are passed for plain requests
        // alone.
        return createQuirnWorkflowMachine(wu ? nullptr : items.get(), wu, doOnce, false, 1, logctx);
    }

private:
    const Owned<IPropertyTree> tree{createPTreeFromXMLString(workflow)};
    // Made from the tree, which therefore has to be declared first.
    const Owned<CWorkflowItems> items{selectWorkflowItems(tree.get(), false)};
};

// The item extends three results and then breaks off, so its second attempt meets what the first
// one left. Each result must hold one attempt's part: "xy" and not "xyxy", 2 rows and not 4. The
// same is tried for a request and for a workunit.
TEST(WorkUnitRun, AnItemThatRunsAgainExtendsResultsAnew)
{
    constexpr auto kept = unsigned(ResultSequenceInternal);
    const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id"));
    // Appending rows needs the server's context, which the function is not given. The run lambda
    // sets this pointer before it starts process.
    IQuirnServerContext *server = nullptr;
    unsigned attempts = 0;
    Owned<FunctionQuery> query(new RetriedQuery([&](IGlobalCodeContext &ctx) {
        ctx.setResultDataset("bytes", kept, 2, "xy", 1, true);
        ctx.setResultDataset("out", 0, 2, "xy", 1, true);
        Owned<IEngineRowAllocator> allocator(ctx.queryCodeContext()->getRowAllocator(meta.get(), 1));
        quirnmem::RowArray parsed;
        parseRows(parsed, *allocator, "7; 8");
        const byte **rows = allocator->allocateRowset(2);
        for (unsigned i = 0; i < 2; ++i) {
            rows[i] = static_cast<const byte *>(parsed.item(i));
            // parsed releases its rows when it goes, so the rowset needs links of its own.
            quirnmem::linkRow(rows[i]);
        }
        server->appendResultDeserialized("rows", kept, 2, rows, true, meta.get());
        // Thrown after the results are extended, since otherwise there would be nothing to take
        // back. The count goes up in either case, so the second attempt gets through.
        if (!attempts++)
            throwError(7, "broken off");
    }));
    auto run = [&](IQuirnServerContext &context) {
        server = &context;
        attempts = 0;
        context.process();
        EXPECT_EQ(attempts, 2u);
        unsigned length;
        void *bytes;
        ICodeContext &code = *context.queryGlobalCodeContext()->queryCodeContext();
        // The bytes returned belong to the caller and have no closing zero to rely on, hence the
        // length and the rtlFree.
        code.getResultRaw(length, bytes, "bytes", kept, nullptr, nullptr);
        EXPECT_EQ(std::string(static_cast<char *>(bytes), length), "xy");
        rtlFree(bytes);
        Owned<IEngineRowAllocator> allocator(code.getRowAllocator(meta.get(), 1));
        size32_t count;
        const byte **rows;
        code.getResultRowset(count, rows, "rows", kept, allocator.get(), false, nullptr, nullptr);
        EXPECT_EQ(count, 2u);
        rtlReleaseRowset(count, rows);
    };
    RequestRun request(*query, "<Query/>");
    run(*request.context);
    WorkUnitRun workunit(*query, (std::string("<WorkUnit id='W5'>") + RetriedQuery::workflow + "</WorkUnit>").c_str());
    run(*workunit.context);
    Owned<IWorkUnitResult> out(workunit.wu->getResult("out", 0));
    EXPECT_EQ(out->getTotalRows(), 1u);

    ResultExtensions extensions; // of two items that write at the same time
    for (auto [item, length] : {std::pair{1u, 2u}, {2u, 3u}, {1u, 4u}})
        extensions.add(item, "out", 0, length, 1);
    std::string taken;
    // The pieces lie as 2, 3 and 4 bytes, the middle one from item 2. Item 1 is taken back from
    // the end: its 4 have nothing behind them, and once they are gone its 2 have just the 3 of the
    // other item behind them.
    for (const ResultExtensions::Piece &piece : extensions.takeItem(1))
        taken += std::to_string(piece.length) + " before " + std::to_string(piece.behind) + "; ";
    EXPECT_EQ(taken, "4 before 0; 2 before 3; ");
}

TEST(WorkUnitRun, LeakedRowsFailTheRun)
{
    // Declared outside the run so that the row is still held when done looks for leaks. process
    // succeeds, and it is the leak that turns the run into a failed one.
    quirnmem::OwnedRow forgotten;
    Owned<FunctionQuery> query(new FunctionQuery(
        [&](IGlobalCodeContext &ctx) { forgotten.take(ctx.queryCodeContext()->cloneVString("left behind")); }));
    query->options.failOnLeaks = true;
    WorkUnitRun run(*query, "<WorkUnit id='W4'/>");
    run.context->process();
    run.context->done(false);
    EXPECT_EQ(run.wu->getState(), WUStateFailed);
    EXPECT_THAT(run.xml(), HasSubstr("Row leaks detected"));
    forgotten.clear(); // while its memory is there
}

/// The threads of the computation read the values that it has written already.
TEST(OnceValues, AreComputedOnceForAllRuns)
{
    static std::atomic<int> computed;
    constexpr unsigned once = unsigned(ResultSequenceOnce);
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        ICodeContext &code = *ctx.queryCodeContext();
        ++computed;
        code.setResultInt("base", once, 20, 8);
        // Another thread reads "base" before the computation is over, so 20 has to be visible to
        // it already. Joining it here makes sure that "value" is written before the function
        // returns.
        std::thread([&] { code.setResultInt("value", once, code.getResultInt("base", once) + 1, 8); }).join();
    }));
    std::vector<std::thread> runs;
    // Four runs may ask at once. All of them must see 21, while the counter shows that the
    // function ran for one of them.
    for (int i = 0; i < 4; ++i)
        runs.emplace_back([&] {
            RequestRun run(*query, "<Query/>");
            EXPECT_EQ(run.code().getResultInt("value", once), 21);
        });
    for (std::thread &run : runs)
        run.join();
    EXPECT_EQ(computed, 1);
}

TEST(OnceValues, ThatLackAgentsAreNoFaultOfTheRequestAndComputedAgain)
{
    constexpr unsigned once = unsigned(ResultSequenceOnce);
    // Static, so that the function can read it without capturing anything and the test can switch
    // the failure off between two reads.
    static int failure;
    Owned<FunctionQuery> query(new FunctionQuery([](IGlobalCodeContext &ctx) {
        if (failure)
            throwError(failure, "No agent answers");
        ctx.queryCodeContext()->setResultRaw("codes", once, 2, "ab");
    }));
    auto read = [&] {
        return errorOf([&] {
            // Inside errorOf from the creation of the run on, so the failure is caught whether it
            // comes then or at the reading of the value.
            RequestRun run(*query, "<Query/>");
            unsigned length = 0;
            void *codes = nullptr;
            run.code().getResultRaw(length, codes, "codes", once, nullptr, nullptr);
            EXPECT_EQ(std::string(static_cast<char *>(codes), length), "ab");
            rtlFree(codes);
        });
    };
    failure = 1406;
    EXPECT_EQ(read(), "1406: No agent answers");
    failure = 0;
    // The failed attempt is not kept: the same query computes its values again for the next
    // request, which then gets "ab".
    EXPECT_EQ(read(), "");
}
} // namespace
