#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/threads/pool.h"

#include <functional>
#include <list>
#include <unordered_map>
#include <vector>

class CQuirnWorker;

/// Requests in the order of their arrival. A request can also be found by its identity, quickly even among many.
class WaitingRequests
{
public:
    void append(Linked<ISerializedQuirnQueryPacket> request);
    // Returns null if no request waits.
    Owned<ISerializedQuirnQueryPacket> takeFirst();
    Owned<ISerializedQuirnQueryPacket> take(const QuirnPacketHeader &header);
    ISerializedQuirnQueryPacket *find(const QuirnPacketHeader &header) const; // borrowed
    size_t size() const { return places.size(); }

private:
    using Requests = std::list<Owned<ISerializedQuirnQueryPacket>>;
    using Places = std::unordered_multimap<const QuirnPacketHeader *, Requests::iterator, RequestHash, SameRequest>;
    Owned<ISerializedQuirnQueryPacket> remove(Places::iterator place);

    Requests requests;
    Places places; // the keys are the headers of the requests themselves
};

/// Notices of other agents that came before the request they are about. Only the receiving thread may use it.
class IBYTIbuffer
{
public:
    explicit IBYTIbuffer(unsigned numOrphans) : orphans(numOrphans) { REQUIRE(numOrphans); }
    void add(const QuirnPacketHeader &notice, unsigned lifetimeMs); // replaces the oldest notice
    /// Returns the notice, whose retry word shows its sender, or null if there was none lately.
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
/// A worker that waits for other agents lends its place, so that another thread may work meanwhile. Otherwise nodes
/// whose workers all wait for each other would wait forever.
class QuirnQueue final : public CInterfaceOf<IThreadFactory>
{
public:
    QuirnQueue(unsigned numWorkers, const char *name);
    IPooledThread *createNew() override;

    // If one of these throws, the request is not in the queue.
    void enqueue(ISerializedQuirnQueryPacket *taken, uint64_t ibytiDelay);
    /// Drops the request if the same one is waiting already. The waiting one then also knows which agents have failed.
    void enqueueUnique(ISerializedQuirnQueryPacket *taken, unsigned subChannel, uint64_t ibytiDelay);
    /// Takes a waiting request out. Returns null if it is not in the queue, or if `mayGo` returns false.
    using HeaderTest = std::function<bool(const QuirnPacketHeader &waiting)>;
    Owned<ISerializedQuirnQueryPacket> remove(const QuirnPacketHeader &header, const HeaderTest &mayGo = {});
    /// Notes that a request came again. Returns true if it still waits here.
    bool noteRepeated(const QuirnPacketHeader &header);
    /// Visits the workers, each of which may be idle. The walk ends when `visit` returns false.
    void forEachWorker(const std::function<bool(CQuirnWorker &)> &visit);

    void start(); // starts all threads now
    void stop();  // asks the threads to end
    void join();

    /// Lets a thread that does not belong to the queue serve one of its requests, in the place of a worker. Returns
    /// false if no place is free, or if other requests wait already.
    bool takePlace();
    void leavePlace();

    // The following functions are for the workers.
    /// Waits for a request. `taker` has begun it when it leaves the queue, so a thread that wants to end it finds it in
    /// one place or the other at any moment. Null: the worker's thread has to end, and is not counted any more.
    Owned<ISerializedQuirnQueryPacket> next(CQuirnWorker &taker);
    void lendPlace();
    void returnPlace();

    IBYTIbuffer *queryIBYTIbuffer() const { return earlyNotices.get(); } // null when none are kept

private:
    enum class Comer // who comes to a waiting request
    {
        none,
        idleWorker,
        newWorker // its place is reserved already
    };
    bool hasPlace() const NEEDS_LOCK(qcrit) { return started - idle + guests < numWorkers + lent; }
    Comer offerPlace() NEEDS_LOCK(qcrit); // call the result once the lock is free
    void call(Comer worker);
    void startWorker();
    Comer append(const Linked<ISerializedQuirnQueryPacket> &request, uint64_t ibytiDelay) NEEDS_LOCK(qcrit);
    void callTo(const Linked<ISerializedQuirnQueryPacket> &request, Comer worker);

    const unsigned numWorkers;
    const std::unique_ptr<IBYTIbuffer> earlyNotices;
    Mutex availCrit; // held by the one worker that waits with "@limitWaitingWorkers"

    Mutex qcrit;
    Condition available;
    WaitingRequests waiting GUARDED_BY(qcrit);
    unsigned started GUARDED_BY(qcrit) = 0; // workers that have not ended
    unsigned idle GUARDED_BY(qcrit) = 0;
    unsigned guests GUARDED_BY(qcrit) = 0; // threads from outside that work in the place of a worker
    unsigned lent GUARDED_BY(qcrit) = 0;
    bool stopping GUARDED_BY(qcrit) = false;

    ThreadPool workers; // destroyed first
};
