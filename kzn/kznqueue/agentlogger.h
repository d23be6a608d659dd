#pragma once

#include "kzn/kznplan/logger.h"
#include "platform/core/buffer.h"

class IMessagePacker;
class ISerializedQuirnQueryPacket;
class QuirnQueue;

/// The logger of an agent's worker, which is set again for each request. What the server wants to know is sent to it in
/// a separate reply, QUIRN_TRACEINFO. Each row of that reply begins with its TracingCategory:
///
///   LOG_TRACING, LOG_ERROR   a line, as LogItem::serialize writes it
///   LOG_STATVALUES           the statistics of the whole request
///   LOG_CHILDSTATS           u32 subgraph, u32 activity, its statistics
///   LOG_CHILDCOUNT           u32 subgraph, u32 activity, u32 output, u32 rows, u32 strands
class AgentContextLogger : public ContextLogger
{
public:
    explicit AgentContextLogger(const ISerializedQuirnQueryPacket *packet = nullptr);
    ~AgentContextLogger() override;

    void set(const ISerializedQuirnQueryPacket *packet); // null: none
    void flush(IMessagePacker &reply);                   // at the end of the request, together with its own reply

    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    bool collectingDetailedStatistics() const override { return false; }

    // Called by the worker's thread.
    void putStats(unsigned subGraphId, unsigned actId, const CRuntimeStatisticCollection &stats) const;
    void putStatProcessed(unsigned subGraphId, unsigned actId, unsigned idx, unsigned processed,
                          unsigned strands) const;

    /// Called before and after each wait of the request for other agents. Its worker's place is lent to others
    /// meanwhile. Any thread.
    void beginWait() const;
    void endWait() const;
    void setQueue(QuirnQueue *workersQueue) { queue = workersQueue; } // null: the thread is not a queue's

    // Called before and after each context of the request. A request may have several contexts, and the last one to end
    // has the statistics of all.
    void beginContext() const { ++contexts; }
    bool endContext() const { return --contexts == 0; }

    void abort() { aborted = true; } // the request's next statistic fails
    bool isAborted() const { return aborted; }
    bool queryDebuggerActive() const { return debuggerActive; }
    const char *queryWuid() const { return wuid.get() ? wuid.get() : ""; }

private:
    void readTraceSection(const ISerializedQuirnQueryPacket &packet);
    template <class F> void putRecord(F write) const;

    mutable MemoryBuffer traceReply; // begins with its header; empty if the server wants nothing
    bool debuggerActive = false;
    StringBuffer ip;
    StringBuffer serverPrefix;
    StringAttr wuid;
    QuirnQueue *queue = nullptr;
    mutable std::atomic<unsigned> waits{0}, contexts{0};
};
