// Takes workunits from the queues of the cluster store and runs them.

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznlistener/workunitworker.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznprotocol/listener.h"
#include "platform/environment/environment.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/store/store.h"
#include "platform/threads/lock.h"
#include "platform/threads/thread.h"
#include "platform/tree/tree.h"
#include "platform/workunit/jobqueue.h"

#include <atomic>

namespace {

// Come on top of the configured pool size: a pool of 30 gets up to 35 threads before lent places
// are added.
constexpr unsigned spareThreads = 5;
constexpr unsigned retryMs = 30000; // used if there are no queues
// Keeps an error that recurs at once from turning the loop of `run` into a busy one.
constexpr unsigned pauseAfterErrorMs = 1000;

class QuirnWorkUnitListener;

/// The listeners that exist. The store may be lost while the node's listeners are still being created, or have been
/// released.
struct
{
    Mutex crit;
    // Holds no references. An entry is valid because the constructor adds it and the destructor
    // removes it, both under the lock.
    UnownedArrayOf<QuirnWorkUnitListener> listeners GUARDED_BY(crit);
} existing;

// One thread waits on the queues and passes each workunit to a pool of workers. `running` says
// whether to go on, `stopping` ends a pause, and `queue` lets other threads end a wait for the
// next item.
class QuirnWorkUnitListener final : public Thread, public IZorvProtocolListener, public IThreadFactory
{
public:
    // Has no network endpoint, hence the empty address and port 0; the sink serves to create
    // contexts and to count threads.
    QuirnWorkUnitListener(unsigned poolSize, bool suspended)
        : Thread("QuirnListener"), sink(createQuirnProtocolMsgSink(IpAddress(), 0, poolSize, suspended))
    {
        LockScope block(existing.crit);
        existing.listeners.append(this);
    }
    // Waits while `disconnectQuirnQueues` goes through the list, so that function cannot call a
    // listener that is already destroyed.
    ~QuirnWorkUnitListener() override
    {
        LockScope block(existing.crit);
        existing.listeners.removeItem(this);
    }
    COUNT_THROUGH(Thread)

    IZorvProtocolMsgSink *queryMsgSink() override { return sink.get(); }
    unsigned queryPort() const override { return 0; }
    const SocketEndpoint &queryEndpoint() const override { throwUnexpectedCall("queryEndpoint"); }
    void start() override;
    bool stop() override;
    void stopListening() override { cancelWait("stopListening"); }
    // Ends the current wait but leaves `running` set. The loop in `serveQueues` then looks at the
    // connection and, if that is lost, returns so that `run` waits for the store again.
    void disconnectQueue() override { cancelWait("disconnectQueue"); }
    void runOnce(const char *wuid) override;
    IPooledThread *createNew() override { return new QuirnWorkUnitWorker(*this); }
    int run() override;

private:
    bool waitForStore(const IQuirnPilkHelper &pilk);
    void listen(IQuirnPilkHelper &pilk);
    void serveQueues(IQuirnPilkHelper &pilk, const char *names);
    void handOver(IJobQueue &from, IJobQueueItem &item);
    void cancelWait(const char *operation);
    void setQueue(IJobQueue *newQueue);

    const Owned<IZorvProtocolMsgSink> sink;
    Owned<ThreadPool> pool; // set from `start` on
    std::atomic<bool> running{false};
    Semaphore stopping; // signalled to end a pause

    Mutex queueCrit;
    Linked<IJobQueue> queue GUARDED_BY(queueCrit); // set while this listens; the thread has its own reference
};

// The pool and `running` are set before the thread starts: the thread ends at once if it finds
// `running` false, and it uses the pool without a test.
void QuirnWorkUnitListener::start()
{
    REQUIRE(!running);
    ThreadPoolOptions options;
    options.maxThreads = sink->getPoolSize() + spareThreads;
    // Asked for by the pool as it works, so threads that hold something are made up for by
    // additional ones, up to the limit of the sink.
    options.extraThreads = [this] { return sink->getLentPlaces(); };
    pool.take(new ThreadPool("QuirnSocketWorkerPool", this, options));
    running = true;
    Thread::start();
}

// Configured names take precedence; otherwise the names are derived from the name of the topology.
StringBuffer &getQueueNames(StringBuffer &out)
{
    if (const char *names = topology->queryText("@queueNames"))
        return out.append(names);
    return getQuirnQueueNames(out, topology->queryText("@name"));
}

// The queue is reset after each round, also after one that threw, so `cancelWait` does not act on
// a queue that is no longer served. The helper is kept between rounds; if connecting throws, it is
// still null and the next round tries again.
int QuirnWorkUnitListener::run()
{
    for (Owned<IQuirnPilkHelper> pilk; running; setQueue(nullptr)) {
        try {
            if (!pilk)
                pilk.take(connectToPilk(0));
            if (waitForStore(*pilk))
                listen(*pilk);
        } catch (...) { // there is no memory
            logCaught("quirn: Waiting on queues");
            // `stop` signals the semaphore, so the pause does not delay the end.
            stopping.wait(pauseAfterErrorMs);
        }
    }
    return 0;
}

// Serves the queues until the connection is lost or the listener stops. Only a failure of the
// store's client is handled here; others go on to `run`, which logs them and pauses.
void QuirnWorkUnitListener::listen(IQuirnPilkHelper &pilk)
{
    try {
        StringBuffer names;
        // The names are read again in the next round, so a listener without queues looks for them
        // every 30 seconds.
        if (getQueueNames(names).isEmpty())
            stopping.wait(retryMs);
        else
            serveQueues(pilk, names.text());
    } catch (IPilkClient_Exception *e) {
        Owned<IException> caught(e);
        if (traceLevel)
            logException(MCoperatorWarning, e, "quirn: Pilk connection lost");
        // Makes `connected` false, so that the next round waits for a new connection instead of
        // using the broken one.
        pilk.disconnect();
    }
}

/// Returns false if the listener stops.
bool QuirnWorkUnitListener::waitForStore(const IQuirnPilkHelper &pilk)
{
    if (running && !pilk.connected() && traceLevel)
        DBGLOG("quirn: Waiting for pilk connection before waiting for queue");
    constexpr unsigned lookMs = 1000; // a lost connection is soon renewed
    while (running && !pilk.connected())
        stopping.wait(lookMs);
    return running;
}

// The queue is published after it is connected and before `running` is read. If `stop` comes too
// early to find a queue to cancel, the loop sees that `running` is false and does not begin to
// wait.
void QuirnWorkUnitListener::serveQueues(IQuirnPilkHelper &pilk, const char *names)
{
    if (traceLevel)
        DBGLOG("quirn: Waiting on queue(s) '%s'", names);
    Owned<IJobQueue> own(createJobQueue(names));
    own->connect();
    setQueue(own.get());
    pilk.noteQueuesRunning(names);
    while (running && pilk.connected()) {
        Owned<IJobQueueItem> item(own->dequeue());
        // There is no item when the wait was cancelled; the loop condition then decides whether to
        // go on.
        if (item)
            handOver(*own, *item);
    }
}

// Gives the item to a worker, or back to its queue if no worker could be started. A refused item
// is not put back, as it would be dequeued and refused again and again.
void QuirnWorkUnitListener::handOver(IJobQueue &from, IJobQueueItem &item)
{
    const char *wuid = item.queryWorkunitId();
    if (traceLevel)
        logMessage(MCoperatorProgress, 0, "quirn: Dequeued workunit request '%s'", wuid);
    if (*wuid == '-') { // a program to run, which only the command line may name
        logMessage(MCoperatorWarning, 0, "quirn: Refused workunit request '%s'", wuid);
        return;
    }
    try {
        // A local variable, so the address passed to the pool is valid only until `start` returns
        // or throws.
        WorkUnitJob job{wuid, &item};
        pool->start(&job);
    } catch (...) {
        // This includes the case that `stop` ends the wait for a free worker, so a workunit
        // dequeued during a shutdown is not lost.
        const Owned<IException> failure(takeCaught());
        logException(failure.get(), "quirn: Workunit %s returns to its queue", wuid);
        from.requeue(&item);
    }
}

void QuirnWorkUnitListener::setQueue(IJobQueue *newQueue)
{
    LockScope block(queueCrit);
    queue.set(newQueue);
}

// Keeps the lock during the call, so the listening thread cannot replace the queue meanwhile.
// Without a queue there is no wait to end.
void QuirnWorkUnitListener::cancelWait(const char *operation)
{
    LockScope block(queueCrit);
    if (!queue)
        return;
    DBGLOG("QuirnWorkUnitListener::%s", operation);
    queue->cancelWait();
}

// The exchange lets one caller do the work; a second call, or one before `start`, returns true
// without touching the pool. `running` is cleared first, so that whatever wakes the thread finds
// it false. The thread is joined before the workers, since it could otherwise still hand over
// items.
bool QuirnWorkUnitListener::stop()
{
    if (!running.exchange(false))
        return true;
    cancelWait("stop");
    stopping.signal();
    pool->stopAll(); // also ends a wait for a free worker
    join();
    return pool->joinAll();
}

// Runs the workunit on the calling thread and returns when it is done. It needs neither `start`
// nor the pool, and the job has no queue item because it came from no queue.
void QuirnWorkUnitListener::runOnce(const char *wuid)
{
    Owned<IPooledThread> worker(createNew());
    WorkUnitJob job{wuid, nullptr};
    worker->init(&job);
    worker->threadmain();
}

} // namespace

IZorvProtocolListener *createQuirnWorkUnitListener(unsigned poolSize, bool suspended)
{
    if (traceLevel)
        DBGLOG("Creating Quirn workunit listener, pool size %u%s", poolSize, suspended ? " SUSPENDED" : "");
    adhocQuirn = true;
    return new QuirnWorkUnitListener(poolSize, suspended);
}

// Takes the lock of the list and then, in `cancelWait`, that of each listener's queue. Code that
// holds a queue's lock must therefore not wait for the list's lock.
void disconnectQuirnQueues()
{
    LockScope block(existing.crit);
    for (auto *listener : existing.listeners)
        listener->disconnectQueue();
}
