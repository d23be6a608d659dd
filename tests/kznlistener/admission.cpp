// Who may run what on a listener, and how many at a time.

#include "kzn/kznprotocol/listener.h"
#include "kzn/kznprotocol/requesttree.h"
#include "platform/core/pattern.h"
#include "platform/threads/carry.h"
#include "platform/threads/cpu.h"
#include "platform/threads/lock.h"
#include "platform/tree/xml.h"

#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace {

struct Text final : IRequestText
{
    explicit Text(const char *value) : value(value) {}
    const char *text() const override { return value; }
    const char *value;
};
struct BlindText final : IRequestText
{
    const char *text() const override { return "<q></q>"; }
    void forEachPiece(Values, size_t, const std::function<bool(std::string_view)> &take) const override
    {
        take("<q>a word</q>");
    }
};

/// The error of a refused request as "CODE TEXT"; "" when it is allowed.
std::string verdict(IZorvProtocolMsgSink &sink, const char *peer, const char *query, const IRequestText &text,
                    bool isBlind)
{
    try {
        sink.checkAccess(IpAddress(peer), query, text, isBlind);
        return "";
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer error;
        error.append(e->errorCode()).append(' ');
        return e->errorMessage(error).text();
    }
}

std::string verdict(IZorvProtocolMsgSink &sink, const char *peer, const char *query, const char *text = "<q/>",
                    bool isBlind = false)
{
    return verdict(sink, peer, query, Text(text), isBlind);
}

Owned<IZorvProtocolMsgSink> createSink(unsigned poolSize = 2, bool suspended = false)
{
    return Owned<IZorvProtocolMsgSink>(createQuirnProtocolMsgSink(IpAddress("127.0.0.1"), 9876, poolSize, suspended));
}

TEST(Access, TheLastMatchingRuleDecides)
{
    Owned<IZorvProtocolMsgSink> sink = createSink();
    EXPECT_EQ(verdict(*sink, "192.0.2.1", "q"), "");
    sink->addAccess(false, false, nullptr, nullptr, nullptr, nullptr, -1);
    sink->addAccess(true, false, "192.0.2.0", "255.255.255.0", nullptr, nullptr, -1);
    sink->addAccess(false, false, "192.0.2.7", nullptr, "word|^adm", "it's closed", 2000);
    struct
    {
        const char *peer, *query, *text;
        bool isBlind;
        const char *verdict;
    } cases[] = {
        {"192.0.2.1", "q", "<q/>", false, ""},
        {"::ffff:192.0.2.1", "q", "<q/>", false, ""},
        {"192.0.2.1", "q", "<q/>", true, "1418 Access to q : <q/> from host 192.0.2.1 is not allowed "},
        {"198.51.100.1", "q", "&lt;q/>", false, "1418 Access to q : <q/> from host 198.51.100.1 is not allowed "},
        {"192.0.2.7", "q", "<q/>", false, ""},
        {"192.0.2.7", "q", "<q>a WORD</q>", false,
         "2000 Cannot run q : <q>a WORD</q> from host 192.0.2.7 because errorCode = 2000 :  it's closed"},
        {"192.0.2.8", "admin", "<q>a word</q>", false, ""},
        {"198.51.100.1", "control:state", "<q/>", false,
         "1418 Access to control:state : <q/> from host 198.51.100.1 is not allowed "},
        {"127.0.0.1", "control:state", "<q/>", false, ""}, // or nobody could open it again
    };
    for (auto &c : cases)
        EXPECT_EQ(verdict(*sink, c.peer, c.query, c.text, c.isBlind), c.verdict) << c.peer << c.query << c.text;
    EXPECT_EQ(verdict(*sink, "192.0.2.7", "q", BlindText(), true),
              "2000 Cannot run q : <q></q> from host 192.0.2.7 because errorCode = 2000 :  it's closed");

    StringBuffer info;
    sink->queryAccessInfo(info);
    EXPECT_NE(strstr(info.text(), "<AccessInfo  allow='0' allowBlind='0' base='192.0.2.7' mask='255.255.255.255' "
                                  "filter='word|^adm' errorMsg='it&apos;s closed' errorCode='2000'/>\n"),
              nullptr)
        << info.text();
}

TEST(Access, WhatARequestSaysLetsNobodyIn)
{
    Owned<IZorvProtocolMsgSink> sink = createSink();
    sink->addAccess(false, false, nullptr, nullptr, nullptr, nullptr, -1);
    sink->addAccess(true, true, nullptr, nullptr, "hello", nullptr, -1);
    const char *stranger = "192.0.2.1";
    EXPECT_EQ(verdict(*sink, stranger, "hello"), "");
    for (const char *name : {"people", "control:topology", "debug:status"})
        EXPECT_NE(verdict(*sink, stranger, name, "<q x='hello'/>"), "") << name;
    EXPECT_EQ(verdict(*sink, "127.0.0.1", "debug:status"), "");
}

TEST(Access, RulesHoldInEveryForm)
{
    struct Request final : IRequestText
    {
        const char *text() const override { return "<q>AT&amp;T\nLabs</q>"; }
        void forEachPiece(Values values, size_t, const std::function<bool(std::string_view)> &take) const override
        {
            take(values == Values::plain ? "<q>AT&T\nLabs</q>" : text());
        }
    } request;
    struct
    {
        const char *ip, *mask, *query, *peer;
        bool isRefused;
    } cases[] = {
        {"127.0.0.1", nullptr, nullptr, "::1", true},
        {"127.0.0.1", nullptr, nullptr, "::2", false},
        {"10.0.0.0", "255.0.0.0", nullptr, "::ffff:10.1.2.3", true},
        {"10.0.0.0", "255.0.0.0", nullptr, "::1", false},
        {"2001:db8::7", nullptr, nullptr, "2001:db8::7", true},
        {"2001:db8::7", nullptr, nullptr, "2001:db8::8", false},
        {"2001:db8::", "ffff:ffff::", nullptr, "2001:db8:1::8", true},
        {"2001:db8::", "ffff:ffff::", nullptr, "10.0.0.1", false},
        {nullptr, nullptr, "AT&T", "2001:db8::8", true},
        {nullptr, nullptr, "AT.*Labs", "2001:db8::8", true}, // clients choose where lines end
        {nullptr, nullptr, "AT&amp;T", "2001:db8::8", true}, // as rules had to be written before
    };
    for (auto &c : cases) {
        Owned<IZorvProtocolMsgSink> sink = createSink();
        sink->addAccess(false, false, c.ip, c.mask, c.query, nullptr, -1);
        EXPECT_EQ(!verdict(*sink, c.peer, "q", request, false).empty(), c.isRefused) << c.peer;
    }
}

TEST(Access, RulesByContentHoldForWhatNobodyCanRead)
{
    struct Rows final : IRequestText
    {
        const char *text() const override { return "rows"; }
        bool isReadable() const override { return false; }
    } rows;
    for (const char *query : {"^control:", "Eve"}) {
        Owned<IZorvProtocolMsgSink> sink = createSink();
        sink->addAccess(false, false, nullptr, nullptr, query, nullptr, -1);
        EXPECT_EQ(verdict(*sink, "192.0.2.1", "q", rows, false).empty(), *query == '^') << query;
    }
}

/// A long request is searched piece by piece, with the same result as if it was searched as a whole.
TEST(Access, RulesFindTheirWordsAnywhereInLongRequests)
{
    const struct
    {
        const char *pattern;
        std::string match;
    } parts[] = {{"s", "S"},
                 {"s", "\u017F"},
                 {"k", "\u212A"},
                 {"[^a]", "b"},
                 {"(x|yy)", "yy"},
                 {".", "\u00E9"},
                 {".", "\n"},
                 {"q?", ""},
                 {"\\.", "."},
                 {"&", "&"},
                 {"a&amp;", "a&"},
                 {"<", "<"},
                 {"[[:digit:]]", "7"},
                 {"c+", std::string(200, 'c')},
                 {"$", ""},
                 {"\\b", ""}};
    constexpr size_t pieceSize = 0x10000;
    std::mt19937 random(1);
    unsigned numRefused = 0, numLimited = 0;
    for (int i = 0; i < 300; i++) {
        std::string pattern, match;
        for (size_t n = 2 + random() % 4; n; n--) {
            const auto &part = parts[random() % std::size(parts)];
            pattern += part.pattern;
            match += part.match;
        }
        if (random() % 4 == 0 && !match.empty())
            match.pop_back();
        std::string value(pieceSize * (1 + random() % 2) - random() % 40, 'z');
        value.append(match).append(random() % 2 * pieceSize, 'z');
        Owned<IPropertyTree> tree(createPTree("q"));
        tree->writeText(random() % 2 ? "@a" : "a", value.c_str());
        tree->writeText("b", "z");
        SanitizedText request;
        request.set(tree.get(), random() % 2);

        const Owned<TextPattern> judge(new TextPattern(pattern.c_str(), true, true));
        auto isFound = [&](unsigned flags) {
            StringBuffer whole;
            toXML(tree.get(), whole, 0, ptw_oneLine | flags);
            return judge->found(whole.length(), whole.text());
        };
        const bool isRefused = judge->found(1, "0") || isFound(ptw_plainValues) ||
                               (pattern.find('&') != pattern.npos && isFound(ptw_oneLine));
        Owned<IZorvProtocolMsgSink> sink = createSink();
        sink->addAccess(false, false, nullptr, nullptr, pattern.c_str(), nullptr, -1);
        ASSERT_EQ(!verdict(*sink, "192.0.2.1", "0", request, false).empty(), isRefused) << pattern << " in " << match;
        numRefused += isRefused;
        if (judge->longestMatch() == SIZE_MAX)
            continue;
        numLimited++;
        request.forEachPiece(IRequestText::Values::plain, judge->longestMatch(), [](std::string_view piece) {
            EXPECT_LT(piece.size(), 3 * pieceSize);
            return true;
        });
    }
    EXPECT_GT(std::min(numRefused, 300 - numRefused), 60u);
    EXPECT_GT(numLimited, 100u);
}

TEST(Access, BrokenRulesAddNothing)
{
    Owned<IZorvProtocolMsgSink> sink = createSink();
    auto add = [&](const char *ip, const char *mask, const char *query) -> std::string {
        try {
            sink->addAccess(false, false, ip, mask, query, nullptr, -1);
            return "";
        } catch (IException *e) {
            Owned<IException> caught(e);
            StringBuffer text;
            return e->errorMessage(text).text();
        }
    };
    EXPECT_EQ(add(nullptr, "255.0.0.0", nullptr), "ip not specified");
    EXPECT_EQ(add("192.0.2.1", "high", nullptr), "Invalid mask");
    EXPECT_EQ(add("192.0.2.0/24", nullptr, nullptr).substr(0, 25), "Invalid ip \"192.0.2.0/24\"");
    EXPECT_NE(add(nullptr, nullptr, "("), "");
    EXPECT_EQ(verdict(*sink, "192.0.2.1", "q"), "");
}

TEST(Access, RulesMayComeWhileRequestsAreChecked)
{
    Owned<IZorvProtocolMsgSink> sink = createSink();
    std::thread checker([&] {
        while (verdict(*sink, "192.0.2.1", "q").empty()) {
        }
    });
    for (int i = 0; i < 100; i++)
        sink->addAccess(true, true, nullptr, nullptr, nullptr, nullptr, -1);
    sink->addAccess(false, true, nullptr, nullptr, nullptr, nullptr, -1);
    checker.join();
}

class SinkOwner final : public CInterfaceOf<IZorvProtocolListener>
{
public:
    explicit SinkOwner(Owned<IZorvProtocolMsgSink> taken) : sink(std::move(taken)) {}
    IZorvProtocolMsgSink *queryMsgSink() override { return sink.get(); }
    unsigned queryPort() const override { return 9876; }
    const SocketEndpoint &queryEndpoint() const override { return ep; }
    void start() override {}
    bool stop() override { return true; }
    void stopListening() override {}
    void disconnectQueue() override {}
    void runOnce(const char *) override {}

private:
    Owned<IZorvProtocolMsgSink> sink;
    SocketEndpoint ep;
};

TEST(Limiter, CountsThoseItRefusesToo)
{
    SinkOwner listener(createSink(2));
    IZorvProtocolMsgSink &sink = *listener.queryMsgSink();
    auto ask = [&] { return Owned<IActiveQueryLimiter>(createActiveQueryLimiter(listener)); };
    Owned<IActiveQueryLimiter> first = ask(), second = ask(), third = ask();
    EXPECT_TRUE(first->isAccepted() && second->isAccepted());
    EXPECT_FALSE(third->isAccepted());
    EXPECT_EQ(sink.getActiveThreadCount(), 3u);
    EXPECT_EQ(sink.getMaxActiveThreads(), 1u);
    first.clear();
    EXPECT_FALSE(ask()->isAccepted());
    second.clear();
    EXPECT_TRUE(ask()->isAccepted());
    third.clear();
    EXPECT_EQ(sink.getActiveThreadCount(), 0u);

    SinkOwner suspended(createSink(2, true));
    EXPECT_FALSE(Owned<IActiveQueryLimiter>(createActiveQueryLimiter(suspended))->isAccepted());
}

TEST(Affinity, ThreadsGoRoundTheAllowedCores)
{
    CpuSet before;
    if (!readProcessCpus(before) || before.count() < 4)
        GTEST_SKIP() << "needs four cores";
    uint64_t allowed = 0;
    std::vector<unsigned> cores;
    for (unsigned core = 0; core < 64 && cores.size() < 4; core++)
        if (before[core]) {
            allowed |= uint64_t(1) << core;
            cores.push_back(core);
        }
    if (cores.size() < 4)
        GTEST_SKIP() << "needs four of the first 64 cores";
    updateAffinity(allowed);
    auto bound = [](int bindCores) {
        CpuSet cpus;
        std::thread([&] {
            setThreadAffinity(bindCores, WorkerKind::socket);
            cpu_set_t set;
            pthread_getaffinity_np(pthread_self(), sizeof(set), &set);
            for (unsigned core = 0; core < cpus.size(); core++)
                cpus[core] = CPU_ISSET(core, &set);
        }).join();
        return cpus;
    };
    CpuSet low, high;
    low.set(cores[0]).set(cores[1]);
    high.set(cores[2]).set(cores[3]);
    EXPECT_EQ(bound(2), low);
    EXPECT_EQ(bound(2), high);
    EXPECT_EQ(bound(2), low);
    EXPECT_EQ(bound(9), low | high);
    std::thread([] {
        setThreadAffinity(1, WorkerKind::socket);
        std::vector<unsigned> counts;
        auto note = [&counts] {
            cpu_set_t set;
            pthread_getaffinity_np(pthread_self(), sizeof(set), &set);
            counts.push_back(unsigned(CPU_COUNT(&set)));
        };
        note();
        pthread_join(startSystemThread("started", 0, note), nullptr);
        clearThreadAffinity();
        note();
        EXPECT_EQ(counts, (std::vector<unsigned>{1, 4, 4}));
    }).join();
    setProcessCpus(before);
}

} // namespace
