// How agents answer requests of a debugger.

#include "kzn/kzndebug/requests.h"
#include "kzn/kzndebug/proxyids.h"
#include "platform/debugger/debugger.h"
#include "tests/kit/agents.h"

#include <gtest/gtest.h>

namespace {

struct Edge final : CInterfaceOf<IActivityDebugContext>
{
    const char *queryEdgeId() const override { return "1_0"; }
    uint64_t queryProxyId() override { return proxyId.get(this); }
    void printEdge(IXmlWriter *out, unsigned startRow, unsigned numRows) override
    {
        out->outputUInt(startRow * 10 + numRows + ++asked, 4, "n");
    }
    std::atomic<unsigned> asked{0};
    ProxyId proxyId;
};

/// The answer's text, or "ERROR" and what went wrong.
std::string ask(const MemoryBuffer &request, uint32_t uid = getNextRuid())
{
    StringContextLogger logger("test");
    quirnmem::RunMemory rows = quirnmem::createRowManager(0, nullptr, logger);
    Owned<IMessageCollator> replies(QOQ->queryReceiveManager()->createMessageCollator(rows.get(), uid));
    QuirnPacketHeader header({.activityId = QUIRN_DEBUGREQUEST}, uid, 1, 0);
    MemoryBuffer bytes(sizeof(header), &header);
    bytes.append(byte(LOGGING_FLAGSPRESENT)).append("PROXY").append(request.length(), request.toByteArray());
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
    QOQ->sendPacket(packet.get(), logger);
    bool anyActivity;
    Owned<IMessageResult> reply(replies->getNextResult(10000, anyActivity));
    QOQ->queryReceiveManager()->detachCollator(replies.get());
    if (!reply)
        return "no answer";
    unsigned length;
    auto answer = static_cast<const QuirnPacketHeader *>(reply->getMessageHeader(length));
    Owned<IMessageUnpackCursor> cursor(reply->getCursor(rows.get()));
    RecordLengthType size;
    memcpy(&size, cursor->getNextLength(), sizeof(size));
    quirnmem::OwnedRow row(cursor->getNext(int(size)));
    return (answer->activityId == QUIRN_EXCEPTION ? "ERROR " : "") + std::string(static_cast<const char *>(row.get()));
}

TEST(DebugRequests, FindWhatIsThereAndAreExecutedOnce)
{
    LocalAgents agents([](TestActivity &) { return nullptr; });
    Owned<Edge> edge(new Edge);
    const uint64_t id = edge->queryProxyId();
    EXPECT_EQ(edge->queryProxyId(), id);
    const uint32_t uid = getNextRuid();
    for (int repeated = 0; repeated < 3; ++repeated)
        EXPECT_EQ(ask(makeDebugRequest(DEBUGREQUEST_PRINTEDGE, id, 2, 0), uid), "<n>21</n>\n");
    EXPECT_EQ(ask(makeDebugRequest(DEBUGREQUEST_PRINTEDGE, id, 2, 0)), "<n>22</n>\n");
    EXPECT_EQ(ask(makeDebugRequest(DEBUGREQUEST_OUTPUTCHILDGRAPH, id, 0)), ""); // it is no graph
    EXPECT_EQ(ask(makeDebugRequest(DEBUGREQUEST_PRINTEDGE, id + 1, 0, 0)), "");

    MemoryBuffer unknown, cut;
    unknown.append(byte(7)).append(id);
    cut.append(byte(DEBUGREQUEST_PRINTEDGE)).append(uint32_t(id));
    EXPECT_NE(ask(unknown).find("<Code>1413"), std::string::npos);
    EXPECT_EQ(ask(cut).find("ERROR"), 0u);

    edge->proxyId.withdraw();
    EXPECT_EQ(ask(makeDebugRequest(DEBUGREQUEST_PRINTEDGE, id, 2, 0)), "");
    EXPECT_EQ(edge->queryProxyId(), 0u);
}

} // namespace
