#include "kzn/kzncontext/agentcontext.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/debugcontext.h"
#include "kzn/kzncontext/filecallback.h"
#include "kzn/kzncontext/querycontext.h"
#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/observe/keepgoing.h"

namespace {
/// The work on one packet: child queries of the activity that serves it run in here. There are no stored values and no
/// workunit.
class CAgentContext final : public CQuirnContextBase
{
public:
    CAgentContext(const IQueryFactory *factory, const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                  bool hasChildren)
        : CQuirnContextBase(factory, logctx), agentLogger(logctx), header(packet ? &packet->queryHeader() : nullptr)
    {
        if (packet && packet->getTraceLength()) {
            const byte flags = *packet->queryTraceInfo();
            options.setFromAgentLoggingFlags(flags & LOGGING_FLAGSPRESENT ? flags : 0);
            if (logctx.queryDebuggerActive() && hasChildren) {
                debugContext.take(new CAgentDebugContext(logctx, *packet));
                probeManager.take(createDebugManager(debugContext.get(), "agentDebugger"));
            }
        }
        if (packet)
            once = splitContext(*packet).once;
        if (once.data) {
            MemoryBuffer values;
            values.wrap(once.length, once.data);
            sentOnceValues.take(deserializePTree(values));
            onceValues = sentOnceValues.get();
        }
        agentLogger.beginContext();
    }
    void beforeDispose() override
    {
        try {
            logctx.mergeStats(0, globalStats);
            if (agentLogger.endContext())
                factory->mergeStats(logctx.queryStats());
        } catch (...) {
            logCaught("Figures of a request are lost");
        }
        childGraphs.clear();
    }

    const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) override
    {
        REQUIRE(header);
        return queryAgentDynamicFileCache()->lookupDynamicFile(*this, filename, CDateTime(), 0, *header, isOpt, false,
                                                               [this](bool begins) { waitsForAgents(begins); });
    }
    /// The server wants no reply any more, or the node ends.
    IException *getReasonToEnd() override
    {
        if (!aborted)
            return CQuirnContextBase::getReasonToEnd();
        try {
            throwAborted();
        } catch (IException *e) {
            return e;
        }
    }
    IQuirnWriteHandler *createWriteHandler(const char *, bool, bool, const StringArray &, bool) override
    {
        throwInternalError();
    }
    void onFileCallback(const QuirnPacketHeader &asker, const char *lfn, bool isOpt, bool isLocal,
                        bool isPrivilegedUser) override
    {
        answerFileCallback(*this, asker, lfn, isOpt, isLocal, isPrivilegedUser);
    }
    IQuirnServerContext *queryServerContext() override { return nullptr; }
    void serializeOnceValues(MemoryBuffer &out) override { out.append(once.length, once.data); }
    void waitsForAgents(bool begins) const override { begins ? agentLogger.beginWait() : agentLogger.endWait(); }

private:
    const AgentContextLogger &agentLogger;
    PacketSection once{nullptr, 0};        // of the packet
    Owned<IPropertyTree> sentOnceValues;   // the same, read; null: the query's own are used
    const QuirnPacketHeader *const header; // the packet's; null in self tests
};
} // namespace

IQuirnAgentContext *createAgentContext(const IQueryFactory *factory, const AgentContextLogger &logctx,
                                       IQuirnQueryPacket *packet, bool hasChildren)
{
    REQUIRE(packet || selfTestMode);
    return new CAgentContext(factory, logctx, packet, hasChildren);
}
