// A request's way from its first byte to its last log line: in this process, and through the real program.

#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznmain/metrics.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/sharedquery.h"
#include "platform/core/clock.h"
#include "platform/observe/blindlog.h"
#include "platform/observe/span.h"
#include "platform/observe/termination.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/textwriters.h"
#include "tests/kit/context.h"
#include "tests/kit/directory.h"
#include "tests/kit/port.h"
#include "tests/kznprotocol/support.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

/// Knows one query by any name, or none.
class PackageManager final : public CInterfaceOf<IQuirnQueryPackageManagerSet>
{
public:
    explicit PackageManager(unsigned packages, IQueryFactory *query = nullptr) : packages(packages), query(query) {}
    void requestReload(bool, bool, bool) override {}
    void load() override {}
    IQueryFactory *getQuery(const char *, StringBuffer *, IArrayOf<IQueryFactory> *,
                            const IQuirnContextLogger &) const override
    {
        return query.getLink();
    }
    QueryUse *getQueryUse(const char *, StringBuffer &) const override
    {
        return query ? new QueryUse(query.get()) : nullptr;
    }
    IQueryFactory *lookupLibrary(const char *, unsigned) const override { return nullptr; }
    unsigned getActivePackageCount() const override { return packages; }

private:
    const unsigned packages;
    const Linked<IQueryFactory> query;
};

std::string lookUp(IZorvProtocolMsgContext &context, const char *target, const char *query)
{
    try {
        StringBuffer querySet(target);
        context.initQuery(querySet, query);
        return "found";
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        return describeError(e, text).text();
    }
}

TEST(MessageContext, SaysWhyThereIsNoQuery)
{
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), 9876, 1, false));
    Owned<IZorvProtocolMsgContext> context(sink->createMsgContext(0));
    globalPackageSetManager.take(new PackageManager(1));
    EXPECT_EQ(lookUp(*context, "", ""), "1403: ERROR: Query name not specified");
    EXPECT_EQ(lookUp(*context, "", "sales"), "1403: Unknown query sales");
    EXPECT_EQ(lookUp(*context, "shop", "sales"), "1403: Unknown query sales, in target shop");
    globalPackageSetManager.take(new PackageManager(0));
    EXPECT_EQ(lookUp(*context, "shop", "sales"), "1450: Unknown query sales (no packages active)");
    globalPackageSetManager.clear();
}

TEST(MessageContext, EveryRequestIsCountedOnceAndNoneStaysActive)
{
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), 9876, 1, false));
    unsigned active = unknownQueryStats.active(), count = unknownQueryStats.count(),
             failed = unknownQueryStats.failedCount();
    auto note = [&](IZorvProtocolMsgContext *context, bool hasFailed) {
        sink->noteQuery(context, "peer", hasFailed, 0, 1000000, {}, false, 0);
    };
    Owned<IZorvProtocolMsgContext> context(sink->createMsgContext(0));
    EXPECT_EQ(unknownQueryStats.active(), active + 1);
    context.clear(); // the client closed without a request
    EXPECT_EQ(unknownQueryStats.active(), active);

    context.take(sink->createMsgContext(0));
    note(context.get(), true);
    EXPECT_EQ(unknownQueryStats.active(), active);
    EXPECT_EQ(unknownQueryStats.failedCount(), failed + 1);
    note(context.get(), false); // the next command on a connection that holds a lock
    context.take(sink->createMsgContext(0));
    context->noteQueryActive();
    EXPECT_EQ(combinedQueryStats.active(), 1u);
    note(context.get(), false);
    context.clear();
    EXPECT_EQ(unknownQueryStats.active(), active);
    EXPECT_EQ(combinedQueryStats.active(), 0u);
    EXPECT_EQ(unknownQueryStats.count(), count + 3);
}

TEST(MessageContext, TheClientsIdsLabelTheLog)
{
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), 9876, 1, false));
    Owned<IZorvProtocolMsgContext> context(sink->createMsgContext(0));
    auto label = [&] {
        StringBuffer text;
        return std::string(context->queryLogContext().getLogPrefix(text).text());
    };
    NameValueSet headers(true);
    context->startSpan(nullptr, "examples", "sales", &headers, SpanTimeStamp());
    EXPECT_EQ(label().find("127.0.0.1:9876{"), 0u) << label();
    context->startSpan("order-7", "examples", "sales", &headers, SpanTimeStamp());
    EXPECT_EQ(label().find("127.0.0.1:9876{order-7}"), 0u) << label();
    headers.set("Global-Id", "global-1");
    context->startSpan("order-7", "examples", "sales", &headers, SpanTimeStamp());
    EXPECT_EQ(label().find("127.0.0.1:9876{global-1}"), 0u) << label();
}

TEST(MessageContext, LinesOfBlindRequestsLeaveOutTheirTexts)
{
    Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), 9876, 1, false));
    auto write = [&](bool isBlind) {
        Owned<IZorvProtocolMsgContext> context(sink->createMsgContext(0));
        context->setIntercept(true);
        context->checkSetBlind(isBlind);
        const IQuirnContextLogger &logger = context->queryLogContext();
        Owned<IException> failure(makeError(1409, "no number: SECRET"));
        logger.CTXLOG("%5.1f%% of %-9s and %.*s took %llu ms", 12.5, "SECRET", 3, "SECRET", 7ull);
        logger.logOperatorException(failure.get(), nullptr, 0, "in %s", "SECRET");
        logOpenly(logger, "COMPLETE: %s", "sales");
        LogContextScope inRun(&logger);
        logException(failure.get());
        CommonXmlWriter writer(0);
        context->writeLogXML(writer);
        return std::string(writer.str());
    };
    const std::string open = write(false), blind = write(true);
    for (const char *line : {" 12.5% of SECRET    and SEC took 7 ms", "1409: no number: SECRET: in SECRET",
                             "COMPLETE: sales", ">1409: no number: SECRET<"})
        EXPECT_NE(open.find(line), open.npos) << line << open;
    for (const char *line : {" 12.5% of (hidden) and (3 hidden bytes) took 7 ms", "ERROR: 1409: in (hidden)",
                             "COMPLETE: sales", ">(hidden)<"})
        EXPECT_NE(blind.find(line), blind.npos) << line << blind;
    EXPECT_EQ(blind.find("SEC"), blind.npos) << blind;
}

/// Reads three rows in each run.
class ReadingQuery final : public TestQueryFactory
{
public:
    void mergeStats(const CRuntimeStatisticCollection &from) const override { total.merge(from); }
    mutable CRuntimeStatisticCollection total{allStatistics};

private:
    struct Process : CInterfaceOf<IOxtProcess>
    {
        void perform(IGlobalCodeContext *ctx, unsigned) override
        {
            ctx->queryCodeContext()->queryContextLogger().noteStatistic(StNumDiskRowsRead, 3);
        }
    };
    IOxtProcess *createProcess() const override { return new Process; }
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                 const QueryOptions &) const override
    {
        return nullptr;
    }
    IQuirnServerContext *createContext(IPropertyTree *request, IZorvProtocolResponse *protocol, unsigned flags,
                                       const ContextLogger &logctx, PTreeReaderOptions readFlags,
                                       const char *querySetName) const override
    {
        return createQuirnServerContext(request, protocol, this, flags, logctx, readFlags, querySetName);
    }
    void noteQuery(time_t, bool, unsigned, unsigned, unsigned, unsigned) const override {}
    void onTermination(TerminationCallbackInfo *taken) const override { taken->Release(); }
};

TEST_F(ListenerTest, MembersOfAnArrayCountOnceForTheirQuery)
{
    Owned<ReadingQuery> query(new ReadingQuery);
    globalPackageSetManager.take(new PackageManager(1, query.get()));
    port = reservePort();
    Owned<IZorvProtocolMsgSink> realSink(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), port, 10, false));
    FakeConfiguration configuration;
    Owned<IZorvProtocolPlugin> plugin(loadZorvProtocolPlugin(&configuration, ensureLimiterFactory()));
    listener.take(plugin->createListener("native", realSink.get(), port, 600, nullptr, nullptr));
    listener->start();
    uint64_t runs = 0;
    for (unsigned members : {1, 4, 1}) {
        std::string array;
        for (unsigned i = 0; i < members; i++)
            array += "<fooRequest/>";
        const std::string answer = ask(post("/any", "text/xml", "<fooRequestArray>" + array + "</fooRequestArray>"));
        EXPECT_NE(answer.find("200 OK"), answer.npos) << answer;
        EXPECT_EQ(answer.find("Exception"), answer.npos) << answer;
        runs += members;
        EXPECT_EQ(query->total.get(StNumDiskRowsRead), 3 * runs);
    }
    EXPECT_TRUE(listener->stop());
    listener.clear();
    globalPackageSetManager.clear();
}

/// The program that serves one query library.
class Server : public testing::Test
{
protected:
    void SetUp() override
    {
        port = reservePort();
        std::filesystem::path bin = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::vector<std::string> arguments{
            bin / "start_query",    "--loadWorkunit=" + (bin.parent_path() / "lib/libpeople.so").string(),
            "--server=true",        "--port=" + std::to_string(port),
            "--traceLevel=1",       "--logging.disabled=false",
            "--logFullQueries=true"};
        std::vector<char *> argv;
        for (auto &argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 2, (directory + "/log").c_str(), O_WRONLY | O_CREAT, 0600);
        posix_spawn_file_actions_addchdir_np(&actions, directory.c_str());
        ASSERT_EQ(posix_spawn(&pid, argv[0], &actions, nullptr, argv.data(), environ), 0);
        posix_spawn_file_actions_destroy(&actions);
        for (int i = 0; i < 6000 && log().find("Waiting for queries") == std::string::npos; i++)
            sleepMs(10);
    }
    void TearDown() override
    {
        int status = -1;
        kill(pid, SIGINT);
        waitpid(pid, &status, 0);
        EXPECT_EQ(status, 0) << log();
    }
    std::string log() const { return readFile(directory + "/log"); }
    std::string get(const std::string &target) const
    {
        Owned<ISocket> client(connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), 5000));
        std::string text = "GET " + target + " HTTP/1.1\r\nHost: h\r\n\r\n";
        client->write(size32_t(text.size()), text.data());
        std::string all;
        char bytes[4096];
        try {
            for (;;)
                all.append(bytes, client->read(1, sizeof(bytes), bytes, 10000));
        } catch (ISocketException *e) {
            Owned<ISocketException> caught(e);
        }
        return all.substr(std::min(all.size(), all.find("\r\n\r\n") + 4));
    }

    uint16_t port = 0;
    pid_t pid = 0;
    const TestDirectory place;
    const std::string &directory = place.path;
};

TEST_F(Server, RunsARealQuery)
{
    std::string people = "{\"People\": {\"Row\": [{\"id\": 0,\"name\": \"n0\"},{\"id\": 1,\"name\": \"n1\"},"
                         "{\"id\": 2,\"name\": \"n2\"}]}";
    EXPECT_EQ(get("/any/quirn/json"), "{\"quirnResponse\":  {\"sequence\": 0,\"Results\":  " + people + "}}}");
    std::string more = get("/any/quirn/json?@log=1&@summaryStats=1&@uid=u7");
    EXPECT_NE(more.find(people + ",\"Tracing\": {\"Log\": ["), std::string::npos) << more;
    EXPECT_NE(more.find("\"SummaryStats\": \" COMPLETE: quirn u7 memory="), std::string::npos) << more;
    for (int i = 0; i < 3000 && log().find("COMPLETE: quirn u7[") == std::string::npos; i++)
        usleep(10000); // it is written a little later
    EXPECT_NE(log().find("COMPLETE: quirn u7["), std::string::npos) << log();
}

} // namespace
