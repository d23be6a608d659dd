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
/// Other threads may look for a request here, and end it. What they see changes only under `actCrit`, which is never
/// held while the activity runs. If the thread is that of the reader that waits for the reply, the request also ends
/// when the reader does. It then needs no reply, because the reader notices its own end.
class CQuirnWorker final : public CInterfaceOf<IPooledThread>, private IRunCheck
{
public:
    ~CQuirnWorker() override;

    // Runs it as a thread of the queue that it is started with.
    void init(void *queue) override;
    void threadmain() override;
    bool stop() override;
    bool canReuse() const override { return true; }

    /// For a thread that does not belong to a queue, but works in the place of one of its workers.
    void workFor(QuirnQueue &lender) { logctx.setQueue(&lender); }
    /// Lets others find the request here, and end it, from now on. Call `serve` next.
    void begin(const QuirnPacketHeader &header);
    /// Serves the request on the calling thread. Never throws.
    void serve(const ISerializedQuirnQueryPacket &request);

    enum class Abort
    {
        notServed,   // this worker does not serve it
        ended,       // it has just ended
        beforeStart, // its activity will not run
        refused,     // `mayAbort` refused, and the request continues
        running      // the activity was asked to end
    };
    /// Ends a request without a reply, if `mayAbort` agrees. `served` shows which agents have failed, and `runs` is
    /// true if its activity has started.
    using AbortTest = std::function<bool(const QuirnPacketHeader &served, bool runs)>;
    Abort abort(const QuirnPacketHeader &header, const AbortTest &mayAbort);
    /// Notes that a request came again. Returns true if it is served here. Sets `isStuck` if its server has been asking
    /// for it for long.
    bool noteRepeated(const QuirnPacketHeader &header, bool byServer, bool &isStuck);
    /// Prevents any reply, whatever the result here, because the request will be served again elsewhere.
    void disown() { disowned = true; }
    bool isDisowned() const { return disowned; }

private:
    void serveOrReport(const ISerializedQuirnQueryPacket &request);
    void checkAbort() override; // of the request that is being served
    bool isForNobody();
    void serveTaken(const ISerializedQuirnQueryPacket &request);
    void setPacket(IQuirnQueryPacket *taken);
    void doActivity(const ISerializedQuirnQueryPacket &request);
    Owned<IQueryFactory> findQuery(const QuirnPacketHeader &header);
    Owned<IQueryFactory> waitForQuery(const QuirnPacketHeader &header);
    void waitForValues(const IQueryFactory &query);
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

    QuirnQueue *queue = nullptr; // null: the thread does not belong to a queue
    AgentContextLogger logctx;

    mutable BriefMutex actCrit;     // guards changes of the next five
    QuirnPacketHeader packetHeader; // identifies the request; without a request, its uid is that of nobody
    Owned<IQuirnQueryPacket> packet;
    Owned<IQuirnAgentActivity> activity; // while it runs
    unsigned retries = 0;                // by the server, while the request was served
    unsigned firstRetry = 0;             // msTick

    std::atomic<bool> stopped{false};
    std::atomic<bool> abortLaunch{false}; // the request being served must not be started
    std::atomic<bool> workerThreadBusy{false};
    std::atomic<bool> disowned{false};
    IRunCheck *reader = nullptr; // the reader whose thread this is; null: it is a queue's thread
    std::atomic<bool> hasReaderEnded{false};
    bool hasReplied = false;           // an error counts, too
    std::atomic<unsigned> lastLook{0}; // msTick
};
