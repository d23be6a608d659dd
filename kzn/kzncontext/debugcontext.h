#pragma once

#include "kzn/kzn/packetheader.h"
#include "platform/debugger/debuggerbases.h"

#include <random>

class AgentContextLogger;
class CQuirnServerContext;
class IQuirnQueryPacket;

/// The debug session of a run on the server. It may outlive the run. Once the run has ended, the session refuses
/// everything that needs it.
class CQuirnServerDebugContext final : public CBaseServerDebugContext
{
public:
    CQuirnServerDebugContext(const IContextLogger &logger, IPropertyTree *takenGraphs, CQuirnServerContext &ctx)
        : CBaseServerDebugContext(logger, takenGraphs), ctx(ctx)
    {
    }
    void debugInitialize(const char *id, const char *queryName, bool breakAtStart) override;
    /// Waits for a command that is being executed. After that, no command uses the run, and none of its threads waits
    /// here.
    void debugTerminate() override;
    void debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset) override;
    void debugPrintVariable(IXmlWriter *out, const char *name, const char *type) override;
    IQuirnQueryPacket *onDebugCallback(const QuirnPacketHeader &header, size32_t length, char *data) override;

protected:
    void waitForDebugger(DebugState state, IActivityDebugContext *probe) override NEEDS_LOCK(stateCrit);
    bool onDebuggerTimeout() override NEEDS_LOCK(stateCrit);
    [[noreturn]] void throwEnded() override NEEDS_LOCK(stateCrit);

private:
    void takeCounts(MemoryBuffer &in);

    CQuirnServerContext &ctx;
    Owned<IException> endReason GUARDED_BY(stateCrit); // why no thread waits for the run any more
};

/// The same session on an agent, for one packet. It asks the server at each stop.
class CAgentDebugContext final : public CBaseDebugContext
{
public:
    /// Everything is borrowed. The packet has to come from a run that is being debugged.
    CAgentDebugContext(const AgentContextLogger &logctx, const IQuirnQueryPacket &packet);

    unsigned queryChannel() const override { return channel; }
    IQuirnQueryPacket *onDebugCallback(const QuirnPacketHeader &header, size32_t length, char *data) override;

protected:
    void waitForDebugger(DebugState state, IActivityDebugContext *probe) override NEEDS_LOCK(stateCrit);
    bool onDebuggerTimeout() override NEEDS_LOCK(stateCrit);

private:
    void writeCounts(MemoryBuffer &out);
    void ask(const MemoryBuffer &question) NEEDS_LOCK(stateCrit);

    const AgentContextLogger &logctx;
    const QuirnPacketHeader &header;
    uint64_t parentActivity = 0; // the server's name for the activity that sent the packet
    const unsigned channel;
    /// The number of the last question. Its upper half is random. Otherwise an answer to another attempt at the
    /// request, which began with the same number, could be taken for an answer to this one.
    int debugSequence GUARDED_BY(stateCrit) = int(std::random_device()() & 0x7fff0000);
};
