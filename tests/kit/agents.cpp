/*
 * Runs agents inside the test process and talks to them as a server would. LocalAgents loads one
 * query per channel, numbered from 1, and then starts the global queue manager QOQ; Request sends
 * packets through QOQ and collects the replies under its own RUID. The queries serve either an
 * activity that calls a function of the test or factories of the engine itself. A Request uses QOQ
 * when it is built and when it is destroyed, so it has to live within the lifetime of a
 * LocalAgents.
 */
#include "tests/kit/agents.h"
#include "kzn/kzn/settings.h"
#include "platform/workunit/workunit.h"

#include "kzn/kznactivities/activities.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznqueue/ondemand.h"
#include "kzn/kznstate/package.h"
#include "platform/core/clock.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/threads/semaphore.h"

#include <map>

// Makes a TestActivity for each packet. It holds the query and the body by reference: a link to
// the query, which owns this factory, would be a cycle, and the body has to outlive the query.
class TestAgentQuery::Factory final : public CInterfaceOf<IAgentActivityFactory>
{
public:
    Factory(IQueryFactory &query, const TestActivity::Body &body) : query(query), body(body) {}
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return new TestActivity(body, logctx, packet);
    }
    StringBuffer &toString(StringBuffer &out) const override { return out.append("Test"); }
    const char *queryQueryName() const override { return "test"; }
    void addChildQuery(unsigned, ActivityArray *) override {}
    ActivityArray *queryChildQuery(unsigned, unsigned &childId) const override
    {
        childId = 0;
        return nullptr;
    }
    unsigned queryId() const override { return 7; }
    void resetNodeProgressInfo() override {}
    IQueryFactory &queryQueryFactory() const override { return query; }
    VundActivityKind getKind() const override { return VAKdiskread; }
    void getActivityMetrics(StringBuffer &) const override {}
    void gatherStats(IStatisticGatherer &, int, bool) const override {}
    void getXrefInfo(IPropertyTree &, const IQuirnContextLogger &) const override {}
    void mergeStats(const CRuntimeStatisticCollection &) const override {}

private:
    IQueryFactory &query;
    const TestActivity::Body &body;
};

// The factory receives *this before the query is complete, which works because its constructor
// only stores the reference.
TestAgentQuery::TestAgentQuery(unsigned channel, const TestActivity::Body &body)
    : CQueryFactory({"test", nullptr, queryRootQuirnPackage(), hash, channel, false}), factory(new Factory(*this, body))
{
}

// The caller owns the returned query. The cast is right only if obtain gives back a
// TestAgentQuery; EngineAgentQuery is obtained under the same hash, so do not mix the two kinds on
// one channel.
TestAgentQuery *TestAgentQuery::load(unsigned channel, const TestActivity::Body &body)
{
    Owned<CQueryFactory> query(obtain(hash, channel, false, [&] { return new TestAgentQuery(channel, body); }));
    query->init();
    return static_cast<TestAgentQuery *>(query.detach());
}

// The caller gets a link of its own, or null for an id other than 7.
IAgentActivityFactory *TestAgentQuery::getAgentActivityFactory(unsigned id) const
{
    return id == 7 ? factory.getLink() : nullptr;
}

namespace {

// Builds its factories from the given list in the constructor, instead of from a graph, and finds
// them by activity id.
class EngineAgentQuery final : public CQueryFactory
{
public:
    EngineAgentQuery(unsigned channel, const std::vector<EngineActivity> &activities, const IQuirnPackage &package,
                     bool isDynamic)
        : CQueryFactory({"test", nullptr, package, TestAgentQuery::hash, channel, isDynamic}), node(createPTree("node"))
    {
        constexpr unsigned subgraph = 1;
        for (const auto &[id, kind, helper] : activities) {
            const ActivityNode described{id, subgraph, kind, *this, helper, *node, {TestAgentQuery::hash, id}, this};
            factories[id].take(findAgentActivity(kind)(described));
            // This helper is made only to learn whether the activity is a keyed join that also
            // reads from disk; it is released at the end of the round.
            const Owned<IHVundArg> made(helper());
            auto *join = dynamic_cast<IHVundKeyedJoinArg *>(made.get());
            // Such a join has a second half that fetches rows. It is stored under the same id with
            // the fetchHalf bit set, so the plain lookup by id finds either half.
            if (join && join->diskAccessRequired())
                factories[id | RemoteActivityId::fetchHalf].take(createQuirnKeyedJoinFetchActivityFactory(described));
        }
    }
    IQuirnAgentContext *createAgentContext(const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                           bool hasChildren) const override
    {
        // The leading :: selects the free function; without it the name would mean this member.
        return ::createAgentContext(this, logctx, packet, hasChildren);
    }
    IAgentActivityFactory *getAgentActivityFactory(unsigned id) const override
    {
        auto found = factories.find(id);
        return found == factories.end() ? nullptr : found->second.getLink();
    }
    IConstWorkUnit *queryWorkUnit() const override { return nullptr; }

private:
    ActivityArray *loadGraph(const IPropertyTree &) override { return nullptr; }

    // Declared before the factories, which were given a reference to it, so that it is destroyed
    // after them.
    const Owned<IPropertyTree> node;
    std::map<unsigned, Owned<IAgentActivityFactory>> factories;
};

} // namespace

// The body is moved into the member first, because the factories of the queries keep a reference
// to it. The queries are loaded before start, so they are in place when the workers begin.
LocalAgents::LocalAgents(TestActivity::Body activity, unsigned channels, unsigned numWorkers)
    : body(std::move(activity))
{
    for (unsigned channel = 1; channel <= channels; ++channel)
        queries.append(TestAgentQuery::load(channel, body));
    start(channels, numWorkers);
}

LocalAgents::LocalAgents(const std::vector<EngineActivity> &activities, const IQuirnPackage &package, bool isDynamic,
                         unsigned channels, unsigned numWorkers)
{
    numChannels = channels; // files are distributed over these
    for (unsigned channel = 1; channel <= channels; ++channel) {
        Owned<CQueryFactory> query(CQueryFactory::obtain(TestAgentQuery::hash, channel, false, [&] {
            return new EngineAgentQuery(channel, activities, package, isDynamic);
        }));
        query->init();
        queries.append(query.detach());
    }
    start(channels, numWorkers);
}

// Sets process-wide state, so only one LocalAgents may exist at a time: a second one would
// overwrite QOQ.
void LocalAgents::start(unsigned channels, unsigned numWorkers)
{
    localAgent = true;
    numChannels = channels;
    QOQ = createOutputQueueManager(numWorkers, false);
    QOQ->start();
}

LocalAgents::~LocalAgents()
{
    // The workers have to be finished before the members go, since they may still be using the
    // queries and the body. QOQ is a plain pointer and needs the explicit Release.
    QOQ->stop();
    QOQ->join();
    QOQ->Release();
    QOQ = nullptr;
    numChannels = channelsBefore;
}

const IQuirnContextLogger &Request::queryLogger()
{
    static const StringContextLogger logger("request");
    return logger;
}

// The temporary Owned lives until the other constructor has linked the manager, which leaves
// rowManager with the only reference from here.
Request::Request(memsize_t memoryLimit)
    : Request(Owned<quirnmem::IRowManager>(quirnmem::createRowManager(memoryLimit)).get())
{
}

Request::Request(quirnmem::IRowManager *rowManager)
    : rowManager(rowManager), replies(QOQ->queryReceiveManager()->createMessageCollator(rowManager, getNextRuid()))
{
}

Request::~Request() { QOQ->queryReceiveManager()->detachCollator(replies.get()); }

bool isUnloadedOnAgents(unsigned channel)
{
    constexpr hash64_t hash = 99;
    static const TestActivity::Body none;
    const Owned<TestAgentQuery> query(TestAgentQuery::load(9, none));
    cacheOnDemandQuery(hash, channel, query.get());
    // Shows that the cache took a reference. Otherwise the wait below would succeed at once and
    // prove nothing.
    REQUIRE(query->IsShared());
    sendUnloadMessage(hash, "W1", StringContextLogger("test"));
    // The message is handled asynchronously, so this polls up to 5000 times, for about 5 s or
    // longer.
    for (int i = 0; i < 5000 && query->IsShared(); ++i)
        sleepMs(1);
    return !query->IsShared();
}

void Request::send(const std::string &question, unsigned channel, unsigned continuation, unsigned retries)
{
    // The sequence number counts the packets of this request: 0 for the first, 1 for the second.
    // continuation and retries have to fit in 16 bits.
    header.init({TestAgentQuery::hash, 7}, replies->queryRUID(), channel, sent++);
    header.continueSequence = uint16_t(continuation);
    header.retries = uint16_t(retries);
    MemoryBuffer message(sizeof(header), &header);
    message.append(byte(LOGGING_FLAGSPRESENT)).append("test");
    if (continuation)
        message.append(0u);
    message.append(question.size(), question.data());
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(message));
    QOQ->sendPacket(packet.get(), queryLogger());
}

// Returns null if nothing arrives in time; the callers turn that into an error.
Owned<IMessageResult> Request::receiveResult(unsigned timeoutMs)
{
    bool anyActivity;
    return Owned<IMessageResult>(replies->getNextResult(timeoutMs, anyActivity));
}

QuirnPacketHeader Request::receiveQuestion()
{
    Owned<IMessageResult> question = receiveResult();
    if (!question)
        throwError(1, "No question");
    unsigned length;
    // A copy, because the header lies in the result, which is released on return. It hides the
    // member of the same name, which stays as it was.
    QuirnPacketHeader header(*static_cast<const QuirnPacketHeader *>(question->getMessageHeader(length)));
    header.retries = 0;
    return header;
}

Reply Request::receive()
{
    Owned<IMessageResult> result = receiveResult();
    if (!result)
        throwError(1, "No reply");
    unsigned length;
    auto header = static_cast<const QuirnPacketHeader *>(result->getMessageHeader(length));
    Reply reply{header->activityId, header->retries, header->channel, "", ""};
    if (auto meta = static_cast<const char *>(result->getMessageMetadata(length)))
        reply.meta.assign(meta, length);
    Owned<IMessageUnpackCursor> cursor(result->getCursor(rowManager.get()));
    while (const RecordLengthType *place = cursor->getNextLength()) {
        // Copied bytewise, so the length need not be aligned. Rows "a" and "bc" end up as "a bc ".
        memcpy(&length, place, sizeof(length));
        quirnmem::OwnedRow row(cursor->getNext(int(length)));
        reply.rows.append(static_cast<const char *>(row.get()), length).append(" ");
    }
    return reply;
}
