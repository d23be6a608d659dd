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
    intercept = blind = anyOutput = debuggerActive = checkingHeap = false;
    aborted = false;
    start = cycleCount();
    wuid.clear();
    log.clear();
    output.clear();
    if (!packet) {
        StringContextLogger::set("");
        channel = 0;
        return;
    }
    StringBuffer name;
    readTraceSection(*packet, name);
    const QuirnPacketHeader &header = packet->queryHeader();
    channel = header.channel;
    StringContextLogger::set(name.append(ip).append(':').append(channel).text());

    if (intercept || mergeAgentStatistics) {
        QuirnPacketHeader replyHeader(header, QUIRN_TRACEINFO, 0);
        output.take(QOQ->createOutputStream(replyHeader, false, *this));
    }
}

void AgentContextLogger::readTraceSection(const ISerializedQuirnQueryPacket &packet, StringBuffer &name)
{
    const byte *trace = packet.queryTraceInfo();
    if (!trace)
        return;
    const TracePrefix prefix = findTracePrefix(trace, packet.getTraceLength());
    if (*trace & LOGGING_FLAGSPRESENT) {
        intercept = *trace & LOGGING_INTERCEPTED;
        blind = *trace & LOGGING_BLIND;
        checkingHeap = *trace & LOGGING_CHECKINGHEAP;
        debuggerActive = *trace & LOGGING_DEBUGGERACTIVE;
        if (*trace & LOGGING_TRACELEVELSET)
            ctxTraceLevel = (trace[1] & ~LEVEL_WITHONCEVALUES) - 1u;
        if (*trace & LOGGING_WUID)
            wuid.set(strcspn(prefix.text, "@:"), prefix.text);
    }
    name.append(prefix.length, prefix.text).append('|');
}

void AgentContextLogger::flush(IMessagePacker &reply)
{
    if (!output)
        return reply.flush();
    {
        LockScope block(crit);
        MemoryBuffer record;
        if (mergeAgentStatistics && stats.serialize(record.append(byte(LOG_STATVALUES))))
            putRecord(record);
        for (const LogItem *item : log) {
            record.clear();
            item->serialize(record);
            putRecord(record);
        }
        log.clear();
    }
    if (anyOutput)
        reply.flushBehind(*output);
    else
        reply.flush();
    output.clear();
}

void AgentContextLogger::putRecord(const MemoryBuffer &record) const
{
    void *room = output->getBuffer(record.length(), true);
    memcpy(room, record.toByteArray(), record.length());
    output->putBuffer(room, record.length(), true);
    anyOutput = true;
}

void AgentContextLogger::putStats(unsigned subGraphId, unsigned actId, const CRuntimeStatisticCollection &from) const
{
    if (!output || !mergeAgentStatistics)
        return;
    MemoryBuffer record;
    record.append(byte(LOG_CHILDSTATS)).append(subGraphId).append(actId);
    if (from.serialize(record))
        putRecord(record);
}

void AgentContextLogger::putStatProcessed(unsigned subGraphId, unsigned actId, unsigned idx, unsigned processed,
                                          unsigned strands) const
{
    if (!output || !mergeAgentStatistics)
        return;
    MemoryBuffer record;
    record.append(byte(LOG_CHILDCOUNT)).append(subGraphId).append(actId).append(idx).append(processed).append(strands);
    putRecord(record);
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
