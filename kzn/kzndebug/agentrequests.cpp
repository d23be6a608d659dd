// Answers a server that debugs a query whose child graphs run on this agent.

#include "kzn/kznplan/agentrequests.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzndebug/proxyids.h"
#include "kzn/kzndebug/requests.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/debugger/debugger.h"
#include "platform/runtime/textwriters.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

#include <deque>
#include <optional>
#include <string>

/// Writes nothing if the graph or the edge is gone.
static void executeRequest(MemoryBuffer &request, IXmlWriter &out)
{
    byte type;
    uint64_t proxyId;
    unsigned first, count;
    const char *id;
    bool flag;
    request.read(type).read(proxyId);
    if (type > DEBUGREQUEST_GETRESETGLOBALCOUNTS)
        throwInternalError();
    const ProxyUse target(proxyId);
    if (type == DEBUGREQUEST_PRINTEDGE) {
        request.read(first).read(count);
        if (IActivityDebugContext *edge = target.queryEdge())
            edge->printEdge(&out, first, count);
        return;
    }
    IDebugGraphManager *graph = target.queryGraph();
    if (!graph)
        return;
    switch (type) {
    case DEBUGREQUEST_OUTPUTCHILDGRAPH:
        request.read(first);
        return graph->outputChildGraph(&out, first);
    case DEBUGREQUEST_OUTPUTLINKSFORCHILDGRAPH:
        request.read(id);
        return graph->outputLinksForChildGraph(&out, id);
    case DEBUGREQUEST_LOOKUPACTIVITYBYEDGEID: {
        request.read(id);
        out.outputBeginNested("Result", true);
        if (const Owned<IActivityDebugContext> edge{graph->lookupActivityByEdgeId(id)})
            out.outputUInt(edge->queryProxyId(), 8, "@proxyId");
        return out.outputEndNested("Result");
    }
    case DEBUGREQUEST_SETBREAKPOINT: {
        Owned<IBreakpointInfo> breakpoint(new CBreakpointInfo(request));
        request.read(flag);
        return flag ? graph->queryContext()->removeBreakpoint(*breakpoint)
                    : graph->queryContext()->addBreakpoint(breakpoint.detach());
    }
    case DEBUGREQUEST_SEARCHHISTORIES: {
        const Owned<IRowMatcher> matcher(createRowMatcher(request));
        request.read(flag);
        return graph->searchHistories(&out, matcher.get(), flag);
    }
    case DEBUGREQUEST_GETRESETGLOBALCOUNTS:
        constexpr bool reset = true;
        graph->queryContext()->debugCounts(&out, 0, reset);
    }
}

// ---- Answers ---------------------------------------------------------------------------------------------------

namespace {

/// Keeps the last answers. If a request comes again because its answer was lost, it must not be executed again, because
/// counts are only reported once.
class GivenAnswers
{
public:
    /// Returns true if the request is new. Otherwise sets `answer` if the request was answered before, and leaves it
    /// empty if it is still being executed.
    bool begin(const QuirnPacketHeader &header, std::optional<std::string> &answer)
    {
        LockScope block(crit);
        if (const Entry *known = find(header)) {
            answer = known->answer;
            return false;
        }
        constexpr size_t numKept = 64;
        if (entries.size() == numKept)
            entries.pop_front();
        entries.push_back({header.serverId, header.uid, {}});
        return true;
    }
    void end(const QuirnPacketHeader &header, const std::string &answer)
    {
        constexpr size_t longestKept = 0x10000; // longer answers are rows, which can be listed again
        if (answer.size() > longestKept)
            return fail(header);
        LockScope block(crit);
        if (Entry *entry = find(header))
            entry->answer = answer;
    }
    /// Forgets the request, so that it may be tried again.
    void fail(const QuirnPacketHeader &header)
    {
        LockScope block(crit);
        std::erase_if(entries, [&](const Entry &entry) { return entry.isOf(header); });
    }

private:
    struct Entry
    {
        bool isOf(const QuirnPacketHeader &header) const { return uid == header.uid && server == header.serverId; }

        ServerIdentifier server;
        uint32_t uid;
        std::optional<std::string> answer;
    };
    Entry *find(const QuirnPacketHeader &header) NEEDS_LOCK(crit)
    {
        for (Entry &entry : entries)
            if (entry.isOf(header))
                return &entry;
        return nullptr;
    }

    Mutex crit;
    std::deque<Entry> entries GUARDED_BY(crit); // oldest first
};

} // namespace

static void sendAnswer(const QuirnPacketHeader &request, const std::string &text, const AgentContextLogger &logctx)
{
    constexpr bool outOfBand = true, variable = true;
    const QuirnPacketHeader header(request, QUIRN_DEBUGREQUEST, 0);
    Owned<IMessagePacker> output(QOQ->createOutputStream(header, outOfBand, logctx));
    const auto length = unsigned(text.size() + 1);
    void *row = output->getBuffer(length, variable);
    memcpy(row, text.c_str(), length);
    output->putBuffer(row, length, variable);
    output->flush();
}

void doDebugRequest(const IQuirnQueryPacket &packet, const AgentContextLogger &logctx)
{
    static GivenAnswers givenAnswers;
    const QuirnPacketHeader &header = packet.queryHeader();
    if (header.findMySubChannel()) // only the first agent runs debugged queries
        return;
    std::optional<std::string> answer;
    if (givenAnswers.begin(header, answer)) {
        try {
            MemoryBuffer data;
            data.wrap(packet.getContextLength(), packet.queryContextData());
            CommonXmlWriter writer(0);
            executeRequest(data, writer);
            answer = writer.str();
            givenAnswers.end(header, *answer);
        } catch (...) {
            givenAnswers.fail(header);
            throw;
        }
    }
    if (answer)
        sendAnswer(header, *answer, logctx);
}
