#include "kzn/kznqueue/agentlogger.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/packet.h"
#include "kzn/kznqueue/workqueue.h"
#include "platform/core/clock.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

AgentContextLogger::AgentContextLogger(const ISerializedQuirnQueryPacket *packet)
{
    myNode.getText(ip);
    set(packet);
}

AgentContextLogger::~AgentContextLogger() = default;

void AgentContextLogger::set(const ISerializedQuirnQueryPacket *packet)
{
    LockScope block(crit);
    intercept = blind = debuggerActive = false;
    aborted = false;
    start = cycleCount();
    wuid.clear();
    log.clear();
    traceReply.clear();
    serverPrefix.clear();
    channel = 0;
    reset();
    if (!packet)
        return;
    readTraceSection(*packet);
    const QuirnPacketHeader &header = packet->queryHeader();
    channel = header.channel;
    if (intercept || mergeAgentStatistics) {
        const QuirnPacketHeader traceHeader(header, QUIRN_TRACEINFO, 0);
        traceReply.append(sizeof(traceHeader), &traceHeader);
    }
}

void AgentContextLogger::readTraceSection(const ISerializedQuirnQueryPacket &packet)
{
    const byte *trace = packet.queryTraceInfo();
    if (!trace)
        return;
    const TracePrefix prefix = findTracePrefix(trace, packet.getTraceLength());
    if (*trace & LOGGING_FLAGSPRESENT) {
        intercept = *trace & LOGGING_INTERCEPTED;
        blind = *trace & LOGGING_BLIND;
        debuggerActive = *trace & LOGGING_DEBUGGERACTIVE;
        if (*trace & LOGGING_TRACELEVELSET)
            ctxTraceLevel = (trace[1] & ~LEVEL_WITHVALUES) - 1u;
        if (*trace & LOGGING_WUID)
            wuid.set(strcspn(prefix.text, "@:"), prefix.text);
    }
    serverPrefix.append(prefix.length, prefix.text).append('|');
}

StringBuffer &AgentContextLogger::getLogPrefix(StringBuffer &out) const
{
    return channel ? out.append(serverPrefix).append(ip).append(':').append(channel) : out;
}

void AgentContextLogger::flush(IMessagePacker &reply)
{
    if (traceReply.length()) {
        LockScope block(crit);
        if (mergeAgentStatistics)
            putRecord([this](MemoryBuffer &out) { return stats.serialize(out.append(byte(LOG_STATVALUES))); });
        for (const LogItem *item : log)
            putRecord([item](MemoryBuffer &out) {
                item->serialize(out);
                return true;
            });
        log.clear();
    }
    if (traceReply.length() > sizeof(QuirnPacketHeader))
        reply.flushBehind(traceReply, sizeof(QuirnPacketHeader));
    else
        reply.flush();
    if (traceReply.length() > mtu_size) // do not keep the memory of a long reply
        traceReply = {};
    traceReply.clear();
}

/// Appends the record that write(out) writes, unless it returns false: then the record is not worth sending.
template <class F> void AgentContextLogger::putRecord(F write) const
{
    const unsigned start = traceReply.length();
    if (write(traceReply.append(0u)))
        traceReply.writeAt(start, unsigned(traceReply.length() - start - sizeof(unsigned)));
    else
        traceReply.setLength(start);
}

void AgentContextLogger::putStats(unsigned subGraphId, unsigned actId, const CRuntimeStatisticCollection &from) const
{
    if (!traceReply.length() || !mergeAgentStatistics)
        return;
    putRecord([&](MemoryBuffer &out) {
        return from.serialize(out.append(byte(LOG_CHILDSTATS)).append(subGraphId).append(actId));
    });
}

void AgentContextLogger::putStatProcessed(unsigned subGraphId, unsigned actId, unsigned idx, unsigned processed,
                                          unsigned strands) const
{
    if (!traceReply.length() || !mergeAgentStatistics)
        return;
    putRecord([&](MemoryBuffer &out) {
        out.append(byte(LOG_CHILDCOUNT)).append(subGraphId).append(actId).append(idx).append(processed).append(strands);
        return true;
    });
}

void AgentContextLogger::beginWait() const
{
    if (queue && waits++ == 0)
        queue->lendPlace();
}

void AgentContextLogger::endWait() const
{
    if (queue && --waits == 0)
        queue->returnPlace();
}
