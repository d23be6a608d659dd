#pragma once

#include "kzn/kznqueue/localreplies.h"
#include "kzn/kznqueue/packet.h"
#include "platform/udp/collatorlists.h"

#include <vector>

class CQuirnWorker;
class QuirnQueue;

/// A request that no worker has seen yet.
struct HeldRequest
{
    Owned<ISerializedQuirnQueryPacket> packet;
    QuirnQueue *queue = nullptr; // the queue whose workers would serve it
};

/// Gathers the replies to one request of this process.
///
/// It may hold back the first packet for each channel of this node. The thread that comes for the replies then serves
/// these packets itself, one after another. This saves the way to a worker and back, which takes longer than many
/// look-ups. Packets that no thread has come for soon go to the workers: threads that work for long look for them now
/// and then, and so does a thread that has to wait for other replies (IQuirnOutputQueueManager::handOverHeld).
///
/// Serving on the reader's thread can also end early, in two ways. An interrupt aborts it. And an activity that asks
/// the server for something would wait for itself, so it is disowned and starts again on a worker.
///
/// Replies from other nodes are kept in a collator of the network's, which notifies this one. Short replies come to a
/// socket of its own: while any are due there, the reader waits at the socket, and other threads wake it through the
/// socket.
class CLocalMessageCollator final : public CInterfaceOf<IMessageCollator>, private IReplyListener
{
public:
    /// `network` may be null.
    CLocalMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid, IReceiveManager *network);
    ~CLocalMessageCollator() override;

    /// May run an activity on the calling thread.
    IMessageResult *getNextResult(unsigned timeoutMs, bool &anyActivity) override;
    void interrupt(IException *taken) override;
    ruid_t queryRUID() const override { return id; }
    unsigned queryBytesReceived() const override;
    unsigned queryDuplicates() const override { return fromNetwork ? fromNetwork->queryDuplicates() : 0; }
    unsigned queryResends() const override { return fromNetwork ? fromNetwork->queryResends() : 0; }

    void enqueueMessage(bool outOfBand, LocalMessageResult *taken);
    void detach(); // drops all replies that arrive from now on

    /// Returns the socket from which to send a channel's first request, so that the reply can come back to the reader
    /// directly. Null: send it like any other request.
    IUdpSocket *expectDirectReply(unsigned channel);

    /// Returns false, and takes nothing, if it holds enough already, or if the reader is busy. Of requests that take
    /// long, it holds only one.
    bool hold(HeldRequest &request, bool isLong);
    /// Takes the oldest held request if it was held before that time (nsTick).
    HeldRequest takeHeld(uint64_t before);
    /// Returns true if that request is served on its reader's thread, which now leaves it to a worker.
    bool disown(const QuirnPacketHeader &header);

    Owned<IMessageCollator> fromNetwork; // never changes; null if there are no other nodes
    Owned<CLocalMessageCollator> next;   // in the list of collators, guarded by the lock of the list

private:
    void repliesArrived(unsigned count) override;
    bool isReady() const NEEDS_LOCK(crit) { return memLimitExceeded || interruption || first || networkReplies; }
    bool wait(unsigned timeoutMs) NEEDS_LOCK(crit);
    bool waitFor(unsigned timeoutMs) NEEDS_LOCK(crit);
    void waitAtSocket(unsigned timeoutMs) NEEDS_LOCK(crit);
    void noteAnswered(const IMessageResult &reply);
    void wakeReader() NEEDS_LOCK(crit);
    void serveHeld() NEEDS_LOCK(crit); // releases the lock while it serves
    LocalMessageResult *takeFirst() NEEDS_LOCK(crit);

    mutable Mutex crit;
    Condition arrived;
    LocalMessageResult *first GUARDED_BY(crit) = nullptr, *last GUARDED_BY(crit) = nullptr; // waiting replies, owned
    Owned<IException> interruption GUARDED_BY(crit);
    Linked<quirnmem::IRowManager> rowManager GUARDED_BY(crit); // of the query that reads; may be null
    bool memLimitExceeded GUARDED_BY(crit) = false;
    bool detached GUARDED_BY(crit) = false;
    unsigned networkReplies GUARDED_BY(crit) = 0; // replies that wait in `fromNetwork`
    /// The channels whose replies are due. It lists channels because a second agent's reply must not count as that of
    /// another channel.
    std::vector<unsigned> dueAtSocket GUARDED_BY(crit);
    bool isAtSocket GUARDED_BY(crit) = false; // the reader waits at the socket, and no thread has woken it
    unsigned totalBytesReceived GUARDED_BY(crit) = 0;

    static constexpr unsigned mostHeld = 4;
    HeldRequest takeOldest() NEEDS_LOCK(crit);
    HeldRequest held[mostHeld] GUARDED_BY(crit); // the oldest first
    unsigned numHeld GUARDED_BY(crit) = 0;
    QuirnPacketHeader served GUARDED_BY(crit); // the request that `server` works on
    Linked<CQuirnWorker> server GUARDED_BY(crit);

    const ruid_t id;
};

class QuirnLocalReceiveManager final : public CInterfaceOf<IReceiveManager>
{
public:
    IMessageCollator *createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                            IReplyListener *listener) override;
    void detachCollator(const IMessageCollator *collator) override;

    /// Lets readers get replies from other nodes, too, from now on.
    void connect(IReceiveManager &manager) { network.set(&manager); }

    // Returns a new reference, or null.
    CLocalMessageCollator *findCollator(ruid_t ruid);
    CLocalMessageCollator *lookupCollator(ruid_t ruid); // if there is none, the one for replies that nobody waits for

    /// Adds the held requests of all collators.
    void takeHeld(uint64_t before, std::vector<HeldRequest> &taken);
    /// Ends the wait of the reader if a request of this process gets no reply, mostly for lack of memory.
    void endReader(ruid_t ruid);

private:
    CollatorLists<CLocalMessageCollator> collators;
    Linked<IReceiveManager> network; // destroyed before the collators, which it uses
};
