#pragma once

// A node in miniature: the real listener over a sink that knows one query, "foo". It writes x into its result "Out",
// and fails for an x below 0.

#include "kzn/kzn/settings.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/clock.h"
#include "platform/observe/span.h"
#include "platform/runtime/textwriters.h"
#include "platform/threads/lock.h"
#include "platform/threads/semaphore.h"
#include "platform/web/replypart.h"
#include "platform/web/safesocket.h"
#include "tests/kit/directory.h"
#include "tests/kit/httpdate.h"
#include "tests/kit/port.h"
#include "tests/streams/support.h"

#include <atomic>
#include <functional>
#include <map>

class FakeContext final : public CInterfaceOf<IZorvProtocolMsgContext>
{
public:
    void initQuery(StringBuffer &target, const char *queryName) override
    {
        if (strcmp(queryName, "foo") != 0)
            throwErrorf(1403, "Unknown query %s", queryName);
        if (target.isEmpty())
            target.append("examples");
    }
    void noteQueryActive() override
    {
        if (beforeRun)
            beforeRun();
    }
    void noteReading(uint64_t) override {}
    void mergeMemberStats() override {}
    int getQueryPriority() override { return 0; }
    const IQuirnContextLogger &queryLogContext() override { return logger; }
    bool beginAnew(const IException &e, unsigned) override { return e.errorCode() == damaged; }
    bool checkSetBlind(bool blind) override { return logger.blind = blind; }
    void verifyAllowDebug() override { throwError(1418, "Debug queries are not permitted on this system"); }
    bool logFullQueries() override { return logsAll; }
    bool trapTooManyActiveQueries() override { return false; }
    bool getStripWhitespace() override { return true; }
    int getBindCores() override { return 0; }
    void setTraceLevel(unsigned) override {}
    void setIntercept(bool on) override { intercept = on; }
    bool getIntercept() override { return intercept; }
    void outputLogXML(IXmlStreamFlusher &out) override
    {
        StringBuffer text(" <Log/>\n");
        out.takeText(text, true);
    }
    void writeLogXML(IXmlWriter &) override {}
    void startSpan(const char *, const char *, const char *, const NameValueSet *, const SpanTimeStamp &) override {}

    static inline std::function<void()> beforeRun; // set while no request runs
    static constexpr int damaged = 1998;
    static inline std::atomic<int> faultyCopies{0}; // each makes a run fail

    QuietLogger logger;
    bool intercept = false;
    static inline std::atomic<bool> logsAll{true};
};

class FakeSink final : public CInterfaceOf<IZorvNativeProtocolMsgSink>
{
public:
    explicit FakeSink(unsigned poolSize = 10) : poolSize(poolSize) {}

    ListenerRole getRole() const override { return role; }
    const IpAddress *queryOnlyAddress() const override { return only; }
    CriticalSection &getActiveCrit() override { return crit; }
    bool getIsSuspended() const override { return false; }
    unsigned getActiveThreadCount() const override { return active; }
    unsigned getPoolSize() const override { return poolSize; }
    unsigned getMaxActiveThreads() const override { return maxActive; }
    void setMaxActiveThreads(unsigned count) override { maxActive = count; }
    unsigned incActiveThreadCount() override { return active++; }
    void decActiveThreadCount() override { active--; }
    bool noteHeld(bool isHeld) override { return (isHeld ? ++held : --held) <= poolSize; }
    unsigned getLentPlaces() const override { return std::min<unsigned>(held, poolSize); }
    void addAccess(bool, bool, const char *, const char *, const char *, const char *, int) override {}
    void checkAccess(const IpAddress &, const char *queryName, const IRequestText &text, bool) override
    {
        bool isRefused = strstr(queryName, refused);
        text.forEachPiece(IRequestText::Values::plain, SIZE_MAX,
                          [&](std::string_view whole) { return isRefused |= whole.find(refused) != whole.npos; });
        if (isRefused)
            throwError(1418, "refused");
    }
    void queryAccessInfo(StringBuffer &) override {}
    IZorvProtocolMsgContext *createMsgContext(time_t) override { return new FakeContext; }
    StringArray &getTargetNames(StringArray &targets) override
    {
        targets.append("examples");
        return targets;
    }
    void noteQuery(IZorvProtocolMsgContext *msgctx, const char *, bool hasFailed, uint64_t, uint64_t elapsedNs,
                   const QueryRunFigures &figures, bool, unsigned) override
    {
        LockScope block(crit);
        requests++;
        failed += hasFailed;
        memused += figures.memused;
        longestNs = std::max(longestNs, elapsedNs);
        lines += static_cast<FakeContext *>(msgctx)->logger.takeLines();
    }
    void onQueryMsg(IZorvProtocolMsgContext *, IPropertyTree *msg, IZorvProtocolResponse *response, unsigned flags,
                    PTreeReaderOptions, const char *, unsigned idx, QueryRunFigures &figures, StringBuffer &) override
    {
        figures.memused += 1;
        mayHaveStats = !(flags & ProtocolFlag_NoStats);
        while (msg->readBool("waitForEnd") || (msg->readBool("wait") && !mayGoOn.wait(0))) {
            if (response->isAbandoned()) // real runs fail then, too
                throwError(1461, "Client socket closed");
            sleepMs(1);
        }
        if (msg->readBool("asks")) {
            MemoryRoom room(requestMemory);
            MemoryBuffer rows;
            dynamic_cast<IZorvNativeProtocolResponse &>(*response).querySafeSocket()->askClient("rows", 0, 60000, room,
                                                                                                rows);
        }
        int x = msg->readInt("x");
        if (FakeContext::faultyCopies-- > 0) {
            msg->setAttribute("@x", "changed by the run");
            throwError(FakeContext::damaged, "This copy is damaged");
        }
        if (x < 0)
            throwErrorf(1999, "x too small%s", msg->readBool("tellsX") ? std::to_string(x).c_str() : "");
        runFoo(x, std::max(msg->readInt("rows"), 1), *response->queryZorvResultsSection());
        if (flags & ProtocolFlag_Native)
            return;
        if (msg->readBool("@log")) {
            Owned<IXmlWriter> writer(response->writeAppendContent(nullptr));
            writer->outputBeginNested("Tracing", true);
            writer->outputString(4, "line", "Log");
            writer->outputEndNested("Tracing");
        }
        response->finalize(idx);
    }
    void onControlMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg, IZorvProtocolResponse *response) override
    {
        StringBuffer reply;
        auto *context = static_cast<FakeContext *>(msgctx);
        if (strcasecmp(msg->queryName(), "control:lock") == 0)
            context->intercept = true; // the next command has to find it
        reply.appendFormat("<Endpoint ep='here'>\n <%s/>\n</Endpoint>\n", context->intercept ? "Locked" : "Free");
        response->appendContent(MarkupFmt_XML, reply.text(), "Control");
    }
    bool hasQuery(IZorvProtocolMsgContext *, const char *, const char *name) override
    {
        return strcmp(name, "foo") == 0 || strcmp(name, "other") == 0;
    }
    void onDebugMsg(IZorvProtocolMsgContext *, const char *uid, IPropertyTree *msg, IXmlWriter &out) override
    {
        if (!uid)
            throwError(1458, "Debug id not specified");
        out.outputString(unsigned(strlen(msg->queryName())), msg->queryName(), "Command");
    }

    std::string takeLines()
    {
        LockScope block(crit);
        return std::exchange(lines, {});
    }
    uint64_t queryLongestNs() // of all requests
    {
        LockScope block(crit);
        return longestNs;
    }
    std::atomic<unsigned> requests{0}, failed{0}, memused{0};
    std::atomic<unsigned> active{0}, held{0};
    std::atomic<bool> mayHaveStats{false}; // the latest request, in a workunit
    // Tests change these while workers that have answered may still run.
    std::atomic<ListenerRole> role{ListenerRole::everybody};
    std::atomic<const IpAddress *> only{nullptr};
    std::atomic<const char *> refused{"secret"}; // in the name or text of a request
    Semaphore mayGoOn;                           // for requests that wait

private:
    static void runFoo(int x, int numRows, IZorvProtocolResultsWriter &results)
    {
        bool isRaw;
        Owned<IZorvResultRows> rows(results.createRows(0));
        Owned<IXmlWriter> writer(rows->addDataset("Out", "Dataset", isRaw, XWFexpandempty, false, nullptr));
        if (writer) {
            for (int i = 0; i < numRows; ++i) {
                writer->outputBeginNested("Row", false);
                writer->outputInt(x, 4, "x");
                writer->outputEndNested("Row");
                rows->finalizeXmlRow();
            }
            writer->outputEndArray("Row");
        } else if (isRaw) {
            rows->appendRawRow(sizeof(x), &x);
        } else {
            rows->appendSimpleRow(std::to_string(x) + "\n");
        }
        rows->end();
    }

    const unsigned poolSize;
    std::atomic<unsigned> maxActive{0};
    CriticalSection crit; // also of the next two
    uint64_t longestNs = 0;
    std::string lines;
};

class FakeConfiguration final : public CInterfaceOf<IZorvProtocolPluginContext>
{
public:
    int ctxGetPropInt(const char *name, int defaultValue) const override
    {
        const char *value = ctxQueryProp(name);
        return value ? atoi(value) : defaultValue;
    }
    bool ctxGetPropBool(const char *name, bool defaultValue) const override
    {
        const char *value = ctxQueryProp(name);
        return value ? *value == 't' : defaultValue;
    }
    const char *ctxQueryProp(const char *name) const override
    {
        auto found = options.find(name);
        return found == options.end() ? nullptr : found->second.c_str();
    }
    std::map<std::string, std::string> options;
};

class ListenerTest : public testing::Test
{
protected:
    void serve(const std::map<std::string, std::string> &options = {}, unsigned poolSize = 10,
               const char *protocol = "native", const ISyncedPropertyTree *tls = nullptr)
    {
        FakeConfiguration configuration;
        configuration.options = options;
        Owned<IZorvProtocolPlugin> plugin(loadZorvProtocolPlugin(&configuration, ensureLimiterFactory()));
        port = reservePort();
        sink.take(new FakeSink(poolSize));
        listener.take(plugin->createListener(protocol, sink.get(), port, 600, nullptr, tls));
        listener->start();
    }
    /// Long requests and replies may wait there until the test ends.
    void giveDisk(uint64_t space) { DiskText::setSpace(directory.path.c_str(), space); }
    void TearDown() override
    {
        requestMemory.set(1 << 30);
        replyMemory.set(1 << 30);
        if (listener) {
            EXPECT_TRUE(listener->stop());
        }
        listener.clear();
        unloadZorvProtocolPlugin();
        giveDisk(0);
        // All requests and replies have given back what they held.
        if (sink) {
            EXPECT_EQ(sink->getLentPlaces(), 0u);
        }
        EXPECT_EQ(requestMemory.queryUsed(), 0u);
        EXPECT_EQ(replyMemory.queryUsed(), 0u);
        EXPECT_EQ(DiskText::queryUsed(), 0u);
    }

    static constexpr unsigned patienceMs = 120000; // a busy machine needs long for large requests
    ISocket *connect() { return connectSocket(SocketEndpoint(IpAddress("127.0.0.1"), port), patienceMs); }
    static void say(ISocket &socket, const std::string &bytes) { socket.write(size32_t(bytes.size()), bytes.data()); }
    static std::string hear(ISocket &socket, size_t length)
    {
        std::string bytes(length, 0);
        socket.read(size32_t(length), size32_t(length), bytes.data(), patienceMs);
        return bytes;
    }
    /// All that comes until the server closes, without the dates of HTTP replies.
    static std::string hearAll(ISocket &socket)
    {
        std::string all;
        char bytes[4096];
        try {
            for (;;)
                all.append(bytes, socket.read(1, sizeof(bytes), bytes, patienceMs));
        } catch (ISocketException *e) {
            Owned<ISocketException> caught(e);
            EXPECT_NE(e->errorCode(), SocketTimeout) << all;
        }
        return withoutDates(std::move(all));
    }
    std::string ask(const std::string &request)
    {
        Owned<ISocket> client(connect());
        say(*client, request);
        return hearAll(*client);
    }

    static std::string block(const std::string &text)
    {
        uint32_t length = __builtin_bswap32(uint32_t(text.size()));
        return std::string(reinterpret_cast<char *>(&length), 4) + text;
    }
    static std::string post(const std::string &path, const std::string &type, const std::string &body,
                            const std::string &headers = "")
    {
        return "POST " + path + " HTTP/1.1\r\nHost: h\r\n" + (type.empty() ? "" : "Content-Type: " + type + "\r\n") +
               headers + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }
    static std::string reply(const std::string &status, const std::string &type, const std::string &body,
                             const char *connection = "close")
    {
        return "HTTP/1.1 " + status + "\r\nContent-Type: " + type +
               "\r\nContent-Length: " + std::to_string(body.size()) + "\r\nConnection: " + connection + "\r\n\r\n" +
               body;
    }

    const TestDirectory directory;
    uint16_t port = 0;
    Owned<FakeSink> sink;
    Owned<IZorvProtocolListener> listener;
};
