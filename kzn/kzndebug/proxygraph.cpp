// Debugs graphs that run on agents. Each operation is a request to the agent, which answers with XML.

#include "kzn/kzndebug/proxygraph.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/requestids.h"
#include "kzn/kzndebug/requests.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include "platform/udp/messages.h"

#include <cstdlib>
#include <cstring>

namespace {

/// The collector of one request's replies.
class ReplyScope
{
public:
    // Registers for the replies to one ruid. It has to exist before the packet is sent, or a quick
    // answer would find no collector.
    ReplyScope(quirnmem::IRowManager &rowManager, ruid_t ruid)
        : collator(QOQ->queryReceiveManager()->createMessageCollator(&rowManager, ruid))
    {
    }
    // Runs before the member is released, so the receive manager still gets a live collator to
    // detach.
    ~ReplyScope() { QOQ->queryReceiveManager()->detachCollator(collator.get()); }
    // A copy would detach the same collator a second time.
    ReplyScope(const ReplyScope &) = delete;
    ReplyScope &operator=(const ReplyScope &) = delete;
    IMessageCollator *operator->() const { return collator.get(); }

private:
    const Owned<IMessageCollator> collator;
};

// What edges and graphs on an agent have in common: the address of the object there, made of
// proxyId, channel and agent, and the way to send it a request and read the answer.
class CProxyDebugContext : public CFindable
{
protected:
    CProxyDebugContext(unsigned channel, const ServerIdentifier &agent, uint64_t proxyId)
        : proxyId(proxyId), channel(channel), agent(agent)
    {
    }
    /// If `output` is null, the answer is not wanted.
    void sendProxyRequest(IXmlWriter *output, const MemoryBuffer &request) const;
    Owned<IPropertyTree> askForTree(const MemoryBuffer &request) const;

    const uint64_t proxyId;
    const unsigned channel;
    const ServerIdentifier agent; // the first of the agents that the debugged request chose; null within the process

private:
    Owned<IQuirnQueryPacket> createPacket(const MemoryBuffer &request) const;
    Owned<IMessageResult> waitForReply(const ReplyScope &replies, IQuirnQueryPacket &packet) const;

    const StringContextLogger logctx{"CProxyDebugContext"};
};

// Builds the header, a flag byte, the log prefix and then the request, in the order in which they
// are sent. Every packet gets a new ruid, which ties the answer to its ReplyScope, and the first
// subchannel names the one agent that is to answer.
Owned<IQuirnQueryPacket> CProxyDebugContext::createPacket(const MemoryBuffer &request) const
{
    QuirnPacketHeader header({.activityId = QUIRN_DEBUGREQUEST}, getNextRuid(), channel, 0);
    header.subChannels[0] = agent;
    MemoryBuffer packet(sizeof(header), &header);
    packet.append(byte(LOGGING_FLAGSPRESENT)).append("PROXY").append(request.length(), request.toByteArray());
    return Owned<IQuirnQueryPacket>(createQuirnPacket(packet));
}

// Waits three times for 5000 ms, so it gives up after about 15 seconds. A wait that saw some
// activity uses up a turn too, but sends nothing, since an answer seems to be on its way.
Owned<IMessageResult> CProxyDebugContext::waitForReply(const ReplyScope &replies, IQuirnQueryPacket &packet) const
{
    constexpr unsigned patience = 3, waitMs = 5000;
    for (unsigned attempt = 0; attempt < patience; ++attempt) {
        bool anyActivity = false;
        Owned<IMessageResult> reply(replies->getNextResult(waitMs, anyActivity));
        if (reply)
            return reply;
        if (anyActivity)
            continue;
        DBGLOG("Retrying debug request");
        // The same packet goes out again with the same ruid, so the collector that is already
        // waiting accepts the answer to either copy.
        QOQ->sendPacket(&packet, logctx);
    }
    StringBuffer name;
    throwErrorf(errorDebugger, "Agent %s does not answer", agent.getText(name).text());
}

// Sends one request and blocks until its answer is there. The answer is a single row of text that
// ends with a null byte; a failure on the agent is thrown here as an exception.
void CProxyDebugContext::sendProxyRequest(IXmlWriter *output, const MemoryBuffer &request) const
{
    constexpr memsize_t noLimit = 0;
    // Declared first and so destroyed last: the reply, the cursor and the row below use its memory
    // and have to be gone before it.
    const quirnmem::RunMemory rowManager = quirnmem::createRowManager(noLimit, nullptr, logctx);
    const Owned<IQuirnQueryPacket> packet = createPacket(request);
    const ReplyScope replies(*rowManager, packet->queryHeader().uid);
    QOQ->sendPacket(packet.get(), logctx);
    const Owned<IMessageResult> reply = waitForReply(replies, *packet);

    unsigned length;
    auto header = static_cast<const QuirnPacketHeader *>(reply->getMessageHeader(length));
    REQUIRE(length == sizeof(*header));
    const Owned<IMessageUnpackCursor> rows(reply->getCursor(rowManager.get()));
    if (header->activityId == QUIRN_EXCEPTION)
        throwRemoteException(*rows);
    REQUIRE_AS(header->activityId == QUIRN_DEBUGREQUEST, "header->activityId == QUIRN_DEBUGREQUEST");
    const RecordLengthType *place = rows->getNextLength();
    REQUIRE_AS(place, "rowlen");
    RecordLengthType size;
    // Copied bytewise because the length may not be aligned within the message.
    memcpy(&size, place, sizeof(size));
    // getNext takes an int, so a larger size would turn negative. A size of 0 would make the test
    // of the last byte below read in front of the text.
    REQUIRE(size && size <= INT32_MAX);
    const quirnmem::OwnedRow row(rows->getNext(int(size)));
    auto text = static_cast<const char *>(row.get());
    // The size includes the final null byte: the answer <a/> has size 5, and text[4] must be 0.
    // The text is used as a C string below, which would run past the row without it.
    REQUIRE(text && !text[size - 1]);
    // Even an unwanted answer is awaited and checked first, so a breakpoint that the agent refuses
    // with an exception is still reported.
    if (!output)
        return;
    output->outputString(0, nullptr, nullptr);
    // askForTree parses what is written here, so the text has to go in as markup and not escaped.
    output->outputQuoted(text);
}

/// Returns null if the answer was empty.
Owned<IPropertyTree> CProxyDebugContext::askForTree(const MemoryBuffer &request) const
{
    CommonXmlWriter answer(0);
    // An answer may have several elements side by side, such as two edges, and XML needs a single
    // root. Callers therefore look for their elements below Answer.
    answer.outputBeginNested("Answer", true);
    sendProxyRequest(&answer, request);
    answer.outputEndNested("Answer");
    return Owned<IPropertyTree>(createPTreeFromXMLString(answer.str()));
}

// ---- Edges -----------------------------------------------------------------------------------------------------

class CProxyActivityDebugContext final : public CProxyDebugContext, public IActivityDebugContext
{
public:
    COUNT_THROUGH(CProxyDebugContext)

    CProxyActivityDebugContext(unsigned channel, const ServerIdentifier &agent, uint64_t proxyId, const char *edgeId)
        : CProxyDebugContext(channel, agent, proxyId), edgeId(edgeId)
    {
    }

    void printEdge(IXmlWriter *out, unsigned startRow, unsigned numRows) override
    {
        sendProxyRequest(out, makeDebugRequest(DEBUGREQUEST_PRINTEDGE, proxyId, startRow, numRows));
    }
    // The rows are kept by the probe on the agent, so there is no local history whose size could
    // change.
    void setHistoryCapacity(unsigned) override
    {
        throwErrorf(errorDebugger,
                    "Edge %s is on an agent. To set how many rows it keeps, send `history` without edgeId",
                    edgeId.get());
    }
    const char *queryEdgeId() const override { return edgeId.get(); }
    // the agent has already checked the breakpoints
    IBreakpointInfo *debuggerCallback(unsigned, const void *) override { return nullptr; }

private:
    const StringAttr edgeId;
};

// ---- Graphs ----------------------------------------------------------------------------------------------------

class CProxyDebugGraphManager final : public CProxyDebugContext, public IDebugGraphManager
{
public:
    COUNT_THROUGH(CProxyDebugContext)

    CProxyDebugGraphManager(unsigned id, const QuirnPacketHeader &header, uint64_t proxyId)
        : CProxyDebugContext(header.channel, header.subChannels[0], proxyId), id(id),
          idString(StringBuffer().append(id).append('#').append(channel).text())
    {
    }
    // All three have to agree, because the same number on another channel or agent stands for a
    // different graph.
    bool isOf(const QuirnPacketHeader &header, uint64_t otherId) const
    {
        return proxyId == otherId && channel == header.channel && agent == header.subChannels[0];
    }

    bool linkIfAlive() const override { return isAliveAndLink(); }
    IActivityDebugContext *lookupActivityByEdgeId(const char *edgeId) override;
    // Setting and removing use the same request type; the flag at its end tells them apart, with
    // true for removal. There is no output, but the call still waits for the agent to confirm.
    void setBreakpoint(IBreakpointInfo &bp) override { send(nullptr, DEBUGREQUEST_SETBREAKPOINT, bp, false); }
    void removeBreakpoint(IBreakpointInfo &bp) override { send(nullptr, DEBUGREQUEST_SETBREAKPOINT, bp, true); }
    void searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows) override
    {
        send(out, DEBUGREQUEST_SEARCHHISTORIES, *matcher, fullRows);
    }
    void outputChildGraph(IXmlWriter *out, unsigned sequence) override
    {
        sendProxyRequest(out, makeDebugRequest(DEBUGREQUEST_OUTPUTCHILDGRAPH, proxyId, sequence));
    }
    void outputLinksForChildGraph(IXmlWriter *out, const char *parentId) override
    {
        sendProxyRequest(out, makeDebugRequest(DEBUGREQUEST_OUTPUTLINKSFORCHILDGRAPH, proxyId, parentId));
    }
    void mergeRemoteCounts(IDebuggableContext *into) const override;
    uint64_t queryProxyId() override { return proxyId; }
    const char *queryIdString() const override { return idString.get(); }
    unsigned queryId() const override { return id; }
    // The activities exist in the agent's process, so a local pointer cannot name one of them.
    // Properties are dropped and lookups find nothing.
    void setNodeProperty(IActivityBase *, const char *, const char *) override {}
    DebugActivityRecord *getNodeByActivityBase(const IActivityBase *) const override { return nullptr; }

    // Only the agent's own graph has these.
    const char *queryGraphName() const override { throwInternalError(); }
    void getXGMML(IXmlWriter *, unsigned) override { throwInternalError(); }
    IDebuggableContext *queryContext() const override { throwInternalError(); }
    void setHistoryCapacity(unsigned) override { throwInternalError(); }
    void clearHistories() override { throwInternalError(); }
    void serializeProxyGraphs(MemoryBuffer &) override { throwInternalError(); }
    void deserializeProxyGraphs(DebugState, MemoryBuffer &, const IActivityBase *, const QuirnPacketHeader &) override
    {
        throwInternalError();
    }
    void noteAgentGraph(IDebugGraphManager *) override { throwInternalError(); }

private:
    // The request holds the type, the proxy id, the object and finally the flag, and the agent has
    // to read them in that order.
    template <class Object> void send(IXmlWriter *out, DebugRequestType type, Object &object, bool flag) const
    {
        MemoryBuffer request = makeDebugRequest(type, proxyId);
        object.serialize(request);
        sendProxyRequest(out, request.append(flag));
    }
    bool isOnChannel(const char *edgeId) const;

    const unsigned id;
    // Graph 7 on channel 2 is 7#2, which keeps the proxies for several channels of one graph
    // apart.
    const StringAttr idString;
    // Not held during a request, which can last many seconds; other lookups of known edges go on
    // meanwhile.
    Mutex crit;
    MapStringToMyClass<IActivityDebugContext> edges GUARDED_BY(crit);
};

// Reads the channel from the end of the edge id: 5_0.2#3 belongs to channel 3. An id without '#'
// is an edge of the server, so no agent is asked about it.
bool CProxyDebugGraphManager::isOnChannel(const char *edgeId) const
{
    const char *place = strrchr(edgeId, '#');
    return place && strtoul(place + 1, nullptr, 10) == channel;
}

// Returns a link that the caller has to release, whether the edge was known or is new. Ids of
// other channels are turned away before anything is sent, so a search through many proxies costs
// one request at most per proxy on the right channel.
IActivityDebugContext *CProxyDebugGraphManager::lookupActivityByEdgeId(const char *edgeId)
{
    if (!isOnChannel(edgeId))
        return nullptr;
    {
        LockScope block(crit);
        if (IActivityDebugContext *known = edges.getValue(edgeId))
            return linked(known);
    }
    // The lock is free here, so two threads can miss the same edge and both ask for it. Each then
    // returns a working proxy of its own.
    const Owned<IPropertyTree> answer =
        askForTree(makeDebugRequest(DEBUGREQUEST_LOOKUPACTIVITYBYEDGEID, proxyId, edgeId));
    const IPropertyTree *result = answer->queryChildNamed("Result");
    const auto id = uint64_t(result ? result->readInt64("@proxyId") : 0);
    // A missing Result and an id of 0 both mean that the agent does not know the edge. This is not
    // remembered, so an edge that appears later can still be found.
    if (!id)
        return nullptr;
    // The edge takes over the channel and agent of the graph but has its own proxy id, so its
    // requests go straight to the probe.
    Owned<IActivityDebugContext> edge(new CProxyActivityDebugContext(channel, agent, id, edgeId));
    LockScope block(crit);
    edges.setValue(edgeId, edge.get());
    return edge.detach();
}

// Adds the agent's row counts to the records of `into`. As they are added and not assigned, an
// answer must hold just the rows that have not been merged before. If two agents report 10 and 15
// for one edge id, its record rises by 25.
void CProxyDebugGraphManager::mergeRemoteCounts(IDebuggableContext *into) const
{
    const Owned<IPropertyTree> answer = askForTree(makeDebugRequest(DEBUGREQUEST_GETRESETGLOBALCOUNTS, proxyId));
    for (const IPropertyTree &edge : eachMatch(*answer, "edge")) {
        const Owned<IGlobalEdgeRecord> record(into->getEdgeRecord(edge.queryAttribute("@edgeId")));
        // Uses the sequence of `into`, so that merged counts fit in with those made locally.
        record->incrementCount(edge.readInt("@count"), into->querySequence());
    }
}

} // namespace

// The caller owns the new graph. Nothing is sent yet, so an agent that is gone shows up at the
// first request.
IDebugGraphManager *createProxyDebugGraphManager(unsigned graphId, const QuirnPacketHeader &agent, uint64_t proxyId)
{
    return new CProxyDebugGraphManager(graphId, agent, proxyId);
}

// Accepts any graph, and a local one simply gives false. A caller can thus search a mixed list for
// an existing proxy before it creates another.
bool isProxyOf(const IDebugGraphManager &graph, const QuirnPacketHeader &agent, uint64_t proxyId)
{
    auto *proxy = dynamic_cast<const CProxyDebugGraphManager *>(&graph);
    return proxy && proxy->isOf(agent, proxyId);
}
