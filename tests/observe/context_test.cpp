#include "platform/core/containers.h"
#include "platform/observe/log.h"
#include "platform/observe/span.h"
#include "platform/observe/statistics.h"
#include "platform/threads/thread.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/plainlogger.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

using testing::ElementsAre;
using testing::MatchesRegex;

namespace {
class TestLogger final : public SilentLogger
{
public:
    void CTXLOGva(const LogMsgCategory &category, LogMsgCode, const char *format, va_list args) const override
    {
        StringBuffer text;
        text.appendFormatV(format, args);
        lines.push_back(text.text());
        LogContextScope none(nullptr);
        EXPECT_EQ(queryThreadLogContext(), nullptr);
    }
    unsigned queryTraceLevel() const override { return 1; }

    mutable std::vector<std::string> lines;
};

class Worker : public Thread
{
public:
    explicit Worker(std::function<void()> body) : Thread("worker"), body(std::move(body)) {}
    int run() override
    {
        body();
        return 0;
    }
    std::function<void()> body;
};

void runOn(std::function<void()> body, bool inherit)
{
    Owned<Worker> worker(new Worker(std::move(body)));
    worker->start(inherit);
    worker->join();
}

TEST(LogContext, TakesTheThreadsLines)
{
    TestLogger logger;
    {
        LogContextScope scope(&logger);
        DBGLOG("one %d", 1);
        logger.CTXLOG("two");
        runOn([] { DBGLOG("three"); }, true);
        runOn([&] { EXPECT_EQ(queryThreadLogContext(), nullptr); }, false);
    }
    EXPECT_EQ(queryThreadLogContext(), nullptr);
    EXPECT_THAT(logger.lines, ElementsAre("one 1", "two", "three"));
}

TEST(LogContext, ScopesMayEndOutOfOrder)
{
    TestLogger outer, inner;
    auto first = std::make_unique<LogContextScope>(&outer);
    auto second = std::make_unique<LogContextScope>(&inner);
    first.reset();
    EXPECT_EQ(queryThreadLogContext(), &inner);
    second.reset();
    EXPECT_EQ(queryThreadLogContext(), nullptr);
}

TEST(TraceFlags, FeatureAndLevel)
{
    TraceFlags before = queryTraceFlags();
    updateTraceFlags(traceDetailed | traceHttp);
    EXPECT_TRUE(doTrace(traceHttp));
    EXPECT_TRUE(doTrace(traceHttp, traceDetailed));
    EXPECT_FALSE(doTrace(traceHttp, traceMax));
    EXPECT_FALSE(doTrace(traceSockets));
    EXPECT_TRUE(doTrace(traceStandard));
    updateTraceFlags(traceNone | traceHttp);
    EXPECT_FALSE(doTrace(traceHttp));
    updateTraceFlags(before);
}

TEST(TraceFlags, OfARequestStayWithIt)
{
    TraceFlags process = queryTraceFlags();
    updateTraceFlags(traceMax | traceAborts, false); // no request: nothing happens
    EXPECT_EQ(queryTraceFlags(), process);
    {
        LogContextScope scope(nullptr);
        updateTraceFlags(traceMax | traceAborts, false);
        EXPECT_TRUE(doTrace(traceAborts, traceMax));
        {
            LogContextScope nested(nullptr);
            EXPECT_TRUE(doTrace(traceAborts));
            updateTraceFlags(traceNone, false);
            EXPECT_FALSE(doTrace(traceStandard));
        }
        EXPECT_TRUE(doTrace(traceAborts));
        runOn([] { EXPECT_TRUE(doTrace(traceAborts, traceMax)); }, true);
        runOn([&] { EXPECT_EQ(queryTraceFlags(), process); }, false);
    }
    EXPECT_EQ(queryTraceFlags(), process);
}

struct OptionTree
{
    std::vector<std::pair<std::string, bool>> values;
    bool exists(const char *path) const { return find(path) != nullptr; }
    bool readBool(const char *path) const { return find(path)->second; }
    const std::pair<std::string, bool> *find(const char *path) const
    {
        for (const auto &value : values)
            if (value.first == path)
                return &value;
        return nullptr;
    }
};

TEST(TraceFlags, LoadedFromATree)
{
    const TraceOptions options{{"traceStandard", 1}, {"traceMax", 3}, {"traceHttp", 4}, {"traceSockets", 8}};
    OptionTree tree{{{"@traceMax", true}, {"@traceStandard", false}, {"@traceHttp", false}, {"@traceSockets", true}}};
    EXPECT_EQ(loadTraceFlags(&tree, options, traceStandard | traceHttp | traceAborts),
              traceMax | traceSockets | traceAborts);
}

constexpr const char *clientTrace = "00-0123456789abcdef0123456789abcdef-00000000000000aa-01";

std::string header(NameValueSet *taken, const char *name)
{
    Owned<NameValueSet> set(taken);
    const char *value = set->get(name);
    return value ? value : "";
}

TEST(Span, PassesIdsOn)
{
    Owned<NameValueSet> headers(new NameValueSet);
    headers->set("TRACEPARENT", clientTrace);
    headers->set("global-id", "G1");
    headers->set("Caller-Id", "C1");
    Owned<ISpan> span(createServerSpan("q", headers.get()));
    std::string local = span->queryLocalId();
    EXPECT_STREQ(span->queryGlobalId(), "G1");
    EXPECT_STREQ(span->queryCallerId(), "C1");
    std::string expected = "00-0123456789abcdef0123456789abcdef-" + local + "-01";
    EXPECT_EQ(header(span->getClientHeaders(), "traceparent"), expected);
    EXPECT_EQ(header(span->getClientHeaders(), "Caller-Id"), local);
    EXPECT_EQ(header(span->getSpanContext(), "Caller-Id"), "C1");
    StringBuffer prefix;
    EXPECT_EQ(span->appendLogPrefix(prefix).text(), "[caller:C1,local:" + local + "]");

    Owned<ISpan> child(span->createChild("graph1"));
    EXPECT_STREQ(child->queryGlobalId(), "G1");
    EXPECT_THAT(header(child->getClientHeaders(), "traceparent"),
                MatchesRegex("00-0123456789abcdef0123456789abcdef-[0-9a-f]{16}-01"));
    EXPECT_NE(header(child->getClientHeaders(), "traceparent"), expected);
}

TEST(Span, IgnoresHeadersOfAnotherForm)
{
    for (const char *bad : {"", "00-short", "01-0123456789abcdef0123456789abcdef-00000000000000aa-01",
                            "00-0123456789abcdefg123456789abcdef-00000000000000aa-01",
                            "00-00000000000000000000000000000000-00000000000000aa-01"}) {
        Owned<NameValueSet> headers(new NameValueSet);
        headers->set("traceparent", bad);
        headers->set("Global-Id", "with blank");
        headers->set("Caller-Id", std::string(129, 'x').c_str());
        Owned<ISpan> span(createServerSpan("q", headers.get()));
        EXPECT_EQ(span->queryGlobalId(), nullptr);
        EXPECT_EQ(span->queryCallerId(), nullptr);
        EXPECT_EQ(span->queryLocalId(), nullptr);
        EXPECT_THAT(header(span->getSpanContext(), "traceparent"),
                    MatchesRegex("00-[0-9a-f]{32}-[0-9a-f]{16}-[0-9a-f]{2}"));
        EXPECT_EQ(header(span->getSpanContext(), "traceparent").find("0123456789abcdef"), std::string::npos);
    }
    Owned<ISpan> span(createServerSpan("q", nullptr, nullptr, true));
    EXPECT_THAT(span->queryGlobalId(), MatchesRegex("[0-9a-f]{32}"));
}

TEST(Span, WritesOneLineWhenLogged)
{
    setSpanLogging(true);
    testing::internal::CaptureStderr();
    {
        Owned<ISpan> span(createServerSpan("my query", nullptr));
        EXPECT_TRUE(span->isRecording());
        span->setSpanAttribute("rows", uint64_t(7));
        span->setSpanAttribute("gone", "x");
        span->setSpanAttribute("gone", static_cast<const char *>(nullptr));
        span->setSpanAttribute("text", "a \"b\"");
        span->setStatus(false, "late");
    }
    setSpanLogging(false);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                MatchesRegex(".* span \"my query\" trace=[0-9a-f]+ span=[0-9a-f]+ ms=[0-9.]+ status=failed \"late\" "
                             "rows=7 text=\"a \\\\\"b\\\\\"\"\n"));
}
} // namespace
