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
    QuirnQueue *queue = nullptr; // where its workers would find it
};

/// Gathers the replies to one request of this process.
///
/// It may hold one packet of the request back. The thread that comes for the reply then serves it itself: that saves
/// the way to a worker and back, which takes longer than many a look-up. A packet that nobody comes for goes to the
/// workers soon after.
///
/// Serving on the reader's thread has two ends besides its own. An interrupt aborts it. And what asks the server for
/// something would wait for itself: it is disowned, and starts again on a worker.
///
/// Replies from other nodes lie in a collator of the network's, which tells this one of them. Short ones come to a
/// socket of its own: while any are due there, the reader waits at it, and others wake it through it.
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
    void detach(); // from now on what arrives is dropped

    /// Where to send a channel's first request from, whose reply may then come back to the reader directly. Null: as
    /// any other.
    IUdpSocket *expectDirectReply(unsigned channel);

    /// False, and nothing is taken, when it holds one already.
    bool hold(HeldRequest &request);
    /// One that was held since before that time (nsTick).
    HeldRequest takeHeld(uint64_t before);
    /// True when that request is served on its reader's thread, which now leaves it to a worker.
    bool disown(const QuirnPacketHeader &header);

    Owned<IMessageCollator> fromNetwork; // stays as it was made; null: there are no other nodes
    Owned<CLocalMessageCollator> next;   // in its list, under the lock of that

private:
    void repliesArrived(unsigned count) override;
    bool isReady() const NEEDS_LOCK(crit) { return memLimitExceeded || interruption || first || networkReplies; }
    void wait(unsigned timeoutMs) NEEDS_LOCK(crit);
    void waitAtSocket(unsigned timeoutMs) NEEDS_LOCK(crit);
    void noteAnswered(const IMessageResult &reply);
    void wakeReader() NEEDS_LOCK(crit);
    void serveHeld() NEEDS_LOCK(crit); // leaves it meanwhile
    LocalMessageResult *takeFirst() NEEDS_LOCK(crit);

    mutable Mutex crit;
    Condition arrived;
    LocalMessageResult *first GUARDED_BY(crit) = nullptr, *last GUARDED_BY(crit) = nullptr; // waiting, owned
    Owned<IException> interruption GUARDED_BY(crit);
    Linked<quirnmem::IRowManager> rowManager GUARDED_BY(crit); // of the query that reads; may be null
    bool memLimitExceeded GUARDED_BY(crit) = false;
    bool detached GUARDED_BY(crit) = false;
    unsigned networkReplies GUARDED_BY(crit) = 0; // in `fromNetwork`
    /// Channels: a second agent's reply must not pass for another channel's.
    std::vector<unsigned> dueAtSocket GUARDED_BY(crit);
    bool isAtSocket GUARDED_BY(crit) = false; // the reader waits there, and nobody has woken it
    unsigned totalBytesReceived GUARDED_BY(crit) = 0;

    HeldRequest held GUARDED_BY(crit);
    QuirnPacketHeader served GUARDED_BY(crit); // what `server` works on
    Linked<CQuirnWorker> server GUARDED_BY(crit);

    const ruid_t id;
};

class QuirnLocalReceiveManager final : public CInterfaceOf<IReceiveManager>
{
public:
    IMessageCollator *createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                            IReplyListener *listener) override;
    void detachCollator(const IMessageCollator *collator) override;

    /// From now on readers get replies from other nodes, too.
    void connect(IReceiveManager &manager) { network.set(&manager); }

    // New references, or null
    CLocalMessageCollator *findCollator(ruid_t ruid);
    CLocalMessageCollator *lookupCollator(ruid_t ruid); // else the one that gets what nobody waits for

    /// Adds those of all collators.
    void takeHeld(uint64_t before, std::vector<HeldRequest> &taken);
    /// For a request of this process that gets no reply, mostly for want of memory: its reader is not to wait.
    void endReader(ruid_t ruid);

private:
    CollatorLists<CLocalMessageCollator> collators;
    Linked<IReceiveManager> network; // ends before the collators, which it knows
};
