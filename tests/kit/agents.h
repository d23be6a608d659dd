#pragma once

// Agents in the process, whose activities are functions of the test.

#include "kzn/kzn/requestids.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznquery/loadedquery.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "kzn/kznqueue/queue.h"
#include "platform/udp/messages.h"

#include <functional>
#include <string>
#include <vector>

/// Calls a function of the test for one request.
class TestActivity final : public CInterfaceOf<IQuirnAgentActivity>
{
public:
    using Body = std::function<IMessagePacker *(TestActivity &)>;
    TestActivity(const Body &body, AgentContextLogger &logctx, IQuirnQueryPacket *packet)
        : logctx(logctx), packet(packet), body(body)
    {
    }
    IMessagePacker *process() override { return body(*this); }
    bool check() override { return false; }
    void abort() override
    {
        aborted = true;
        logctx.abort();
    }
    IQuirnQueryPacket *queryPacket() const override { return packet.get(); }
    StringBuffer &toString(StringBuffer &out) const override { return out.append("Test"); }
    unsigned queryId() const override { return 7; }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return nullptr; }

    const QuirnPacketHeader &header() const { return packet->queryHeader(); }
    std::string question() const
    {
        return {static_cast<const char *>(packet->queryContextData()), packet->getContextLength()};
    }
    /// Returns an open reply with one row.
    IMessagePacker *answer(const std::string &row) const
    {
        Owned<IMessagePacker> reply(QOQ->createOutputStream(header(), false, logctx));
        putRow(*reply, row);
        return reply.detach();
    }
    static void putRow(IMessagePacker &reply, const std::string &row)
    {
        void *room = reply.getBuffer(unsigned(row.size()), true);
        memcpy(room, row.data(), row.size());
        reply.putBuffer(room, unsigned(row.size()), true);
    }

    AgentContextLogger &logctx;
    const Linked<IQuirnQueryPacket> packet;
    std::atomic<bool> aborted{false};

private:
    const Body &body;
};

/// The agents' side of a query with one activity.
class TestAgentQuery final : public CQueryFactory
{
public:
    static constexpr hash64_t hash = 4711;
    static TestAgentQuery *load(unsigned channel, const TestActivity::Body &body);
    static inline std::atomic<bool> lacksValues{false}; // that all runs share

    MissingValues findMissingValues() const override { return {lacksValues ? "they are being computed" : ""}; }
    IAgentActivityFactory *getAgentActivityFactory(unsigned id) const override;

private:
    class Factory;
    TestAgentQuery(unsigned channel, const TestActivity::Body &body);
    ActivityArray *loadGraph(const IPropertyTree &) override { return nullptr; }

    const Owned<Factory> factory;
};

/// An activity of the engine on agents.
struct EngineActivity
{
    unsigned id;
    VundActivityKind kind;
    HelperFactory helper;
};

/// Returns whether the agents of the present transport release a workunit's query when its server tells them to.
bool isUnloadedOnAgents(unsigned channel);

/// The transport of a node whose agent is in the process, with one query.
class LocalAgents
{
public:
    explicit LocalAgents(TestActivity::Body activity, unsigned channels = 1, unsigned numWorkers = 4);
    /// Serves the engine's own activity of that kind, whose id is 7. `package` has its files. With `isDynamic`, each
    /// request says which ones.
    LocalAgents(VundActivityKind kind, HelperFactory helper, const IQuirnPackage &package, bool isDynamic,
                unsigned channels)
        : LocalAgents({{7, kind, helper}}, package, isDynamic, channels)
    {
    }
    LocalAgents(const std::vector<EngineActivity> &activities, const IQuirnPackage &package, bool isDynamic,
                unsigned channels, unsigned numWorkers = 4);
    ~LocalAgents();

private:
    void start(unsigned channels, unsigned numWorkers);

    const TestActivity::Body body;
    const unsigned channelsBefore = numChannels;
    IArrayOf<IQueryFactory> queries;
};

struct Reply
{
    unsigned activityId, retries, channel;
    std::string rows; // one after another, each followed by a blank
    std::string meta;
};

/// A request from a server: sends packets and waits for replies.
class Request
{
public:
    explicit Request(memsize_t memoryLimit = 0);
    explicit Request(quirnmem::IRowManager *rowManager);
    ~Request();
    void send(const std::string &question, unsigned channel = 1, unsigned continuation = 0, unsigned retries = 0);
    /// Fails after 10 s.
    Reply receive();
    Owned<IMessageResult> receiveResult(unsigned timeoutMs = 10000);
    /// Returns the agent's question as the header with which an answer has to begin. Fails after 10 s.
    QuirnPacketHeader receiveQuestion();

    const Linked<quirnmem::IRowManager> rowManager;
    const Owned<IMessageCollator> replies;
    QuirnPacketHeader header; // of the last packet that was sent
    unsigned sent = 0;

private:
    static const IQuirnContextLogger &queryLogger();
};
