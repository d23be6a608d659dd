#include "kzn/kzncontext/agentcontext.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/debugcontext.h"
#include "kzn/kzncontext/filecallback.h"
#include "kzn/kzncontext/querycontext.h"
#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/observe/keepgoing.h"

namespace {
/// The work on one packet. The child queries of the activity that serves the packet run in this context. They have the
/// values that came with the packet, and no workunit.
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
            sent = splitContext(*packet).values;
        if (sent.data)
            readValues();
        agentLogger.beginContext();
    }
    void beforeDispose() override
    {
        try {
            logctx.mergeStats(0, globalStats);
            if (agentLogger.endContext())
                factory->mergeStats(logctx.queryStats());
        } catch (...) {
            logCaught("Could not record the statistics of a request");
        }
        childGraphs.clear();
    }

    const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) override
    {
        REQUIRE(header);
        Owned<const IResolvedFile> file(queryAgentDynamicFileCache()->lookupDynamicFile(
            *this, filename, CDateTime(), 0, *header, isOpt, false, [this](bool begins) { waitsForAgents(begins); }));
        const bool isMissing = isOpt && !file->getNumParts(); // servers show a missing file in this way
        return isMissing ? nullptr : file.detach();
    }
    /// Returns a reason if the server wants no reply any more, or the node is stopping.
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
    void serializeValues(MemoryBuffer &out, bool stored) override
    {
        if (!stored && !sentOnceValues)
            return;
        append(out, 0, sizeOfOnce);
        if (stored)
            append(out, sizeOfOnce, sizeOfAll);
    }
    void viewConditions(MemoryBuffer &out) const override
    {
        if (sent.length > sizeOfAll)
            out.wrap(sent.length - sizeOfAll, static_cast<const byte *>(sent.data) + sizeOfAll);
    }
    void waitsForAgents(bool begins) const override { begins ? agentLogger.beginWait() : agentLogger.endWait(); }

private:
    void append(MemoryBuffer &out, unsigned from, unsigned end) const
    {
        if (from == end)
            serializePTree(nullptr, out);
        else
            out.append(end - from, static_cast<const byte *>(sent.data) + from);
    }
    void readValues() UNCHECKED_LOCKS // only the constructor calls it
    {
        MemoryBuffer values;
        values.wrap(sent.length, sent.data);
        sentOnceValues.take(deserializePTree(values));
        onceValues = sentOnceValues.get();
        if (sentOnceValues) // it works for the run that computes them
            options.liftTimeLimits();
        sizeOfOnce = sizeOfAll = sent.length - values.remaining();
        if (!values.remaining())
            return;
        context.take(deserializePTree(values, ipt_caseInsensitive | ipt_fast));
        sizeOfAll = sent.length - values.remaining();
    }

    const AgentContextLogger &agentLogger;
    PacketSection sent{nullptr, 0};         // the packet's section of values
    unsigned sizeOfOnce = 0, sizeOfAll = 0; // sizes of the values, without and with those of the request
    Owned<IPropertyTree> sentOnceValues;    // null: the values that the query has itself are used
    const QuirnPacketHeader *const header;  // the packet's; null in self tests
};
} // namespace

IQuirnAgentContext *createAgentContext(const IQueryFactory *factory, const AgentContextLogger &logctx,
                                       IQuirnQueryPacket *packet, bool hasChildren)
{
    REQUIRE(packet || selfTestMode);
    return new CAgentContext(factory, logctx, packet, hasChildren);
}
