#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/threads/pool.h"

#include <atomic>
#include <functional>
#include <list>
#include <unordered_map>
#include <vector>

class CQuirnWorker;

/// Requests in the order of their arrival. One is also found by what names it, however many there are.
class WaitingRequests
{
public:
    void append(Linked<ISerializedQuirnQueryPacket> request);
    // Null when there is none
    Owned<ISerializedQuirnQueryPacket> takeFirst();
    Owned<ISerializedQuirnQueryPacket> take(const QuirnPacketHeader &header);
    ISerializedQuirnQueryPacket *find(const QuirnPacketHeader &header) const; // borrowed
    size_t size() const { return places.size(); }

private:
    using Requests = std::list<Owned<ISerializedQuirnQueryPacket>>;
    using Places = std::unordered_multimap<const QuirnPacketHeader *, Requests::iterator, RequestHash, SameRequest>;
    Owned<ISerializedQuirnQueryPacket> remove(Places::iterator place);

    Requests requests;
    Places places; // by the headers of the requests themselves
};

/// Notices of other agents that came before the request they are about. The receiving thread's alone.
class IBYTIbuffer
{
public:
    explicit IBYTIbuffer(unsigned numOrphans) : orphans(numOrphans) { REQUIRE(numOrphans); }
    void add(const QuirnPacketHeader &notice, unsigned lifetimeMs); // in the place of the oldest
    /// The notice, whose retry word tells its sender; null: there was none lately.
    const QuirnPacketHeader *find(const QuirnPacketHeader &request) const;

private:
    struct Orphan
    {
        QuirnPacketHeader notice;
        unsigned expires = 0; // msTick
        bool used = false;
    };
    std::vector<Orphan> orphans;
    size_t tail = 0; // the next place to be written
};

/// The requests of one priority and the threads that work on them. Threads are started as they are needed.
///
/// A worker that waits for other agents lends its place: one more thread may work meanwhile. Otherwise nodes whose
/// workers all wait for each other would never go on.
class QuirnQueue final : public CInterfaceOf<IThreadFactory>
{
public:
    QuirnQueue(unsigned numWorkers, const char *name);
    IPooledThread *createNew() override;

    // When one of these throws, the request is not in the queue.
    void enqueue(ISerializedQuirnQueryPacket *taken, uint64_t ibytiDelay);
    /// Drops it when the same one waits already, which then knows as well which agents have failed.
    void enqueueUnique(ISerializedQuirnQueryPacket *taken, unsigned subChannel, uint64_t ibytiDelay);
    /// Takes a waiting request out; null when it is not there, or `mayGo` answers no.
    using HeaderTest = std::function<bool(const QuirnPacketHeader &waiting)>;
    Owned<ISerializedQuirnQueryPacket> remove(const QuirnPacketHeader &header, const HeaderTest &mayGo = {});
    /// For a request that came again: true when it still waits here.
    bool noteRepeated(const QuirnPacketHeader &header);
    /// The workers, each of which may be idle. False ends the walk.
    void forEachWorker(const std::function<bool(CQuirnWorker &)> &visit);

    void start(); // all threads now
    void stop();  // asks them to end
    void join();

    /// Work on one of its requests by a thread that is none of its own, in the place of a worker. False: none is free,
    /// or others wait already.
    bool takePlace();
    void leavePlace();

    // For the workers
    /// Waits for a request, which `taker` has begun when it leaves the queue: at each moment who wants to end it finds
    /// it here or there. Null: the worker's thread is to end, and is not counted any more.
    Owned<ISerializedQuirnQueryPacket> next(CQuirnWorker &taker, const std::atomic<bool> &stopped);
    void lendPlace();
    void returnPlace();

    IBYTIbuffer *queryIBYTIbuffer() const { return earlyNotices.get(); } // null when none are kept

private:
    enum class Comer // to a waiting request
    {
        none,
        idleWorker,
        newWorker // reserved already
    };
    bool hasPlace() const NEEDS_LOCK(qcrit) { return started - idle + guests < numWorkers + lent; }
    Comer offerPlace() NEEDS_LOCK(qcrit); // to be called once the lock is free
    void call(Comer worker);
    void startWorker();
    Comer append(const Linked<ISerializedQuirnQueryPacket> &request, uint64_t ibytiDelay) NEEDS_LOCK(qcrit);
    void callTo(const Linked<ISerializedQuirnQueryPacket> &request, Comer worker);

    const unsigned numWorkers;
    const std::unique_ptr<IBYTIbuffer> earlyNotices;
    Mutex availCrit; // with "@limitWaitingWorkers" held by the one worker that waits

    Mutex qcrit;
    Condition available;
    WaitingRequests waiting GUARDED_BY(qcrit);
    unsigned started GUARDED_BY(qcrit) = 0; // workers that have not ended
    unsigned idle GUARDED_BY(qcrit) = 0;
    unsigned guests GUARDED_BY(qcrit) = 0; // threads of others that work in the place of a worker
    unsigned lent GUARDED_BY(qcrit) = 0;
    bool stopping GUARDED_BY(qcrit) = false;

    ThreadPool workers; // ends first
};
