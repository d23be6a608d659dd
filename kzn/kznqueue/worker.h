#pragma once

#include "kzn/kznplan/agentactivity.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/packet.h"
#include "platform/core/runscope.h"
#include "platform/threads/lock.h"
#include "platform/threads/pool.h"

class IAgentActivityFactory;
class IQueryFactory;
class QuirnQueue;

void traceHeader(const IQuirnContextLogger &logctx, const char *what, const QuirnPacketHeader &header,
                 TraceFlags level = traceStandard);

/// Serves requests, one at a time: finds the query, runs the activity that the request names, and sends its reply or
/// its error.
///
/// Other threads may look for a request here, and end it. What they see changes under `actCrit` alone, which is never
/// held while the activity runs. When the thread is that of the reader who waits for the reply, the reader's own end
/// ends the request, too. That needs no reply: the reader finds out by itself.
class CQuirnWorker final : public CInterfaceOf<IPooledThread>, private IRunCheck
{
public:
    ~CQuirnWorker() override;

    // As a thread of the queue that it is started with
    void init(void *queue) override;
    void threadmain() override;
    bool stop() override;
    bool canReuse() const override { return true; }

    /// For a thread that is none of a queue's, but works in the place of one.
    void workFor(QuirnQueue &lender) { logctx.setQueue(&lender); }
    /// From now on others find the request here, and may end it. `serve` comes next.
    void begin(const QuirnPacketHeader &header);
    /// On the calling thread. Never throws.
    void serve(const ISerializedQuirnQueryPacket &request);

    enum class Abort
    {
        notServed,   // it is not this worker's
        ended,       // only just
        beforeStart, // its activity will not run
        refused,     // it goes on
        running      // the activity was asked to end
    };
    /// Ends a request without a reply, if `mayAbort` agrees. `served` knows which agents have failed, `runs` tells that
    /// its activity has started.
    using AbortTest = std::function<bool(const QuirnPacketHeader &served, bool runs)>;
    Abort abort(const QuirnPacketHeader &header, const AbortTest &mayAbort);
    /// For a request that came again: true when it is served here. `isStuck`: its server has long been asking for it.
    bool noteRepeated(const QuirnPacketHeader &header, bool byServer, bool &isStuck);
    /// The request will be served once more elsewhere: no reply, whatever comes of it here.
    void disown() { disowned = true; }
    bool isDisowned() const { return disowned; }

private:
    void serveOrReport(const ISerializedQuirnQueryPacket &request);
    void checkAbort() override; // of the request in hand
    bool isForNobody();
    void serveTaken(const ISerializedQuirnQueryPacket &request);
    void setPacket(IQuirnQueryPacket *taken);
    void doActivity(const ISerializedQuirnQueryPacket &request);
    Owned<IQueryFactory> findQuery(const QuirnPacketHeader &header);
    Owned<IQueryFactory> waitForQuery(const QuirnPacketHeader &header);
    void runActivity(const ISerializedQuirnQueryPacket &request, const IAgentActivityFactory &factory,
                     unsigned mySubChannel, uint64_t began);
    bool mayReplyGetLost(const ISerializedQuirnQueryPacket &request);
    bool publishActivity(IQuirnAgentActivity *taken);
    void releaseActivity();
    void dropBeforeStart();
    void throwRemoteException(IException *taken, bool isUser);
    void endReader(const QuirnPacketHeader &header);
    bool leavesReaderWaiting(const QuirnPacketHeader &header) const;
    bool offerToOthers(IException *e, unsigned mySubChannel);
    void sendException(IException *e, unsigned mySubChannel, bool isUser);

    QuirnQueue *queue = nullptr; // null: not a thread of one
    AgentContextLogger logctx;

    mutable BriefMutex actCrit;     // changes of the next five
    QuirnPacketHeader packetHeader; // what names the request; without one its uid is nobody's
    Owned<IQuirnQueryPacket> packet;
    Owned<IQuirnAgentActivity> activity; // while it runs
    unsigned retries = 0;                // of the server, while it was served
    unsigned firstRetry = 0;             // msTick

    std::atomic<bool> stopped{false};
    std::atomic<bool> abortLaunch{false}; // the request in hand must not be started
    std::atomic<bool> workerThreadBusy{false};
    std::atomic<bool> disowned{false};
    IRunCheck *reader = nullptr; // whose thread this is; null: a queue's
    std::atomic<bool> hasReaderEnded{false};
    bool hasReplied = false;           // also with an error
    std::atomic<unsigned> lastLook{0}; // msTick
};
