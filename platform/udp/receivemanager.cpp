#include "platform/core/clock.h"
#include "platform/io/secret.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/threads/thread.h"
#include "platform/udp/collator.h"
#include "platform/udp/collatorlists.h"
#include "platform/udp/datagramsocket.h"
#include "platform/udp/receivelink.h"
#include "platform/udp/replysocket.h"
#include <deque>

namespace {

constexpr unsigned expectedNodes = 64; // each node may always send a few datagrams

/// Returns how many bytes a datagram of this length uses in a socket, including what the system adds.
size32_t bytesPerSlot(unsigned length) { return std::max(length, 1500u) * 5 / 4 + 700; }

unsigned slotsFor(unsigned queueSize) { return queueSize + expectedNodes * (udpMinSlotsPerSender + 1); }

using Collators = CollatorLists<MessageCollator>;

/// Finds the collators for a series of datagrams, most of which belong to the same request. While this object exists,
/// the collator that was found last cannot be detached. Readers are woken after all that has come for them was added.
class CollatorFinder
{
public:
    explicit CollatorFinder(Collators &all) : all(all) {}
    ~CollatorFinder() { leave(); }
    CollatorFinder(const CollatorFinder &) = delete;
    CollatorFinder &operator=(const CollatorFinder &) = delete;
    /// Returns null if there is none. The lock is kept, which clang cannot check.
    MessageCollator *find(ruid_t ruid) UNCHECKED_LOCKS
    {
        if (!held || ruid != last) {
            leave();
            last = ruid;
            held = &all.listOf(ruid);
            held->lock.enter();
            found = held->find(ruid);
        }
        return found;
    }

private:
    void leave() UNCHECKED_LOCKS
    {
        if (found)
            found->wakeReader();
        if (held)
            held->lock.leave();
    }

    Collators &all;
    Collators::List *held = nullptr; // the list that is locked
    ruid_t last = 0;
    MessageCollator *found = nullptr;
};

/// One thread reads all datagrams, and answers with permits. It never waits for other threads.
class ReceiveManager final : public CInterfaceOf<IReceiveManager>, private IThreaded
{
public:
    ReceiveManager(int flowPort, int dataPort, int permitPort, unsigned queueSize, bool encrypted)
        : permitPort(permitPort), key(encrypted ? &getSecretUdpKey() : nullptr), session(createSession()),
          data(dataPort, myNode.getIpAddress(), slotsFor(queueSize) * bytesPerSlot(mtu_size), udpFlowSocketsSize),
          flow(flowPort, myNode.getIpAddress(), udpFlowSocketsSize, udpFlowSocketsSize), mostSlots(slotsFor(queueSize)),
          links(mostSlots), thread("UdpReceiver", this)
    {
        makeRoomFor(mtu_size);
        thread.start();
    }
    ~ReceiveManager() override
    {
        stopping = true;
        data.shutdown();
        thread.join(WAIT_FOREVER, false);
    }

    IMessageCollator *createMessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid,
                                            IReplyListener *listener) override
    {
        Owned<MessageCollator> collator(new MessageCollator(rowManager, ruid, listener, replySockets));
        collators.add(*collator);
        return collator.detach();
    }
    void detachCollator(const IMessageCollator *collator) override { (void)collators.remove(*collator); }

private:
    void threadmain() override
    {
        if (udpAdjustThreadPriorities)
            setLinuxThreadPriority(3);
        while (!stopping) {
            try {
                step();
            } catch (...) {
                logCaught("Could not receive replies");
            }
        }
    }
    void step()
    {
        // The flow port is only read when the data port is empty. So the answer to a late question includes all that
        // was sent before it.
        DatagramSocket::Batch batch;
        if (!data.receive(batch) && !(std::exchange(flowReady, false) && flow.receive(batch)))
            flowReady = waitForDatagrams(data, flow.queryHandle(), msToNextPermit()).second;
        const unsigned now = msTick();
        {
            CollatorFinder finder(collators);
            while (!batch.left.empty())
                receive(batch.from, batch.next(), finder, now);
        }
        sendDuePermits(now);
    }

    /// Other nodes may send longer datagrams than this one. Then fewer fit into the socket's buffer.
    void makeRoomFor(unsigned length)
    {
        longest = length;
        links.slots = std::min(mostSlots, data.receiveBufferSize() / bytesPerSlot(length));
    }
    void receive(ServerIdentifier from, std::string_view bytes, CollatorFinder &finder, unsigned now)
    {
        Datagram datagram;
        if (!readDatagram(bytes.data(), bytes.size(), key, opened, datagram) || datagram.head.node != from ||
            datagram.head.receiver != myNode ||
            (datagram.head.kind != DatagramKind::part && datagram.head.kind != DatagramKind::question))
            return refuse(from);
        ReceiveLink *link = links.find(from);
        if (!link)
            return refuse(from);
        const DatagramHead &head = datagram.head;
        if (!link->note(head, now))
            return;
        if (head.kind == DatagramKind::question) {
            flowRequestsReceived.fetch_add(1, std::memory_order_relaxed);
            return sendPermit(*link, now);
        }
        dataPacketsReceived.fetch_add(1, std::memory_order_relaxed);
        if (bytes.size() > longest)
            makeRoomFor(unsigned(bytes.size()));
        if (link->isNew(head.seq)) {
            if (!deliver(datagram, finder))
                return; // there is no memory; the sender will repeat the part
        } else if (MessageCollator *collator = finder.find(head.ruid)) {
            collator->noteRepeated();
        }
        link->mark(head.seq);
        if (link->needsPermitNow(head))
            sendPermit(*link, now);
        else
            schedulePermit(*link, now);
    }

    bool deliver(const Datagram &datagram, CollatorFinder &finder)
    {
        const DatagramHead &head = datagram.head;
        std::vector<Message::Part> pieces = storeInPieces(datagram.content, datagram.length, head.part);
        if (pieces.empty())
            return false;
        MessageCollator *collator = finder.find(head.ruid);
        if (!collator) {
            unwantedDiscarded.fetch_add(1, std::memory_order_relaxed);
            // The discarder only looks at short replies. If the reader of a longer reply has gone, the reply would
            // never be complete.
            if (head.parts == 1)
                collator = finder.find(discardRuid);
        }
        if (collator)
            collator->add(head, std::move(pieces));
        return true;
    }

    void refuse(ServerIdentifier from)
    {
        if (refused++ % 1000 == 0) {
            StringBuffer text;
            logOperatorWarning("Dropped a datagram from %s that does not belong to this cluster (%llu so far)",
                               from.getText(text).text(), (unsigned long long)refused);
        }
    }

    // ---- Permits -----------------------------------------------------------------------------------------------

    void sendPermit(ReceiveLink &link, unsigned now)
    {
        const Permit permit = link.makePermit(links.shareOf(link, now));
        DatagramHead head;
        head.kind = DatagramKind::permit;
        head.node = myNode;
        head.receiver = link.node;
        head.session = session;
        sealed.clear();
        sealDatagram(head, &permit, sizeof(permit), key, sealed);
        iovec datagram{const_cast<byte *>(sealed.toByteArray()), sealed.length()};
        data.send(link.node, permitPort, &datagram, 1);
        flowPermitsSent.fetch_add(1, std::memory_order_relaxed);
        if (udpTraceFlow) {
            StringBuffer text;
            DBGLOG("Permit %u to %s: all below %u arrived, may send up to %u", permit.number,
                   link.node.getText(text).text(), permit.base, permit.limit);
        }
    }
    void schedulePermit(ReceiveLink &link, unsigned now)
    {
        if (link.permitScheduled)
            return;
        link.permitScheduled = true;
        scheduled.push_back({now + udpFlowAckTimeout, &link});
    }
    unsigned msToNextPermit() const
    {
        return scheduled.empty() ? WAIT_FOREVER : unsigned(std::max(distance(msTick(), scheduled.front().due), 0));
    }
    void sendDuePermits(unsigned now)
    {
        while (!scheduled.empty() && distance(scheduled.front().due, now) >= 0) {
            ReceiveLink &link = *scheduled.front().link;
            scheduled.pop_front();
            link.permitScheduled = false;
            if (link.hasUnacknowledged())
                sendPermit(link, now);
        }
    }

    struct ScheduledPermit
    {
        unsigned due; // msTick when the permit has to be sent
        ReceiveLink *link;
    };

    const int permitPort;
    const MemoryBuffer *const key; // null: datagrams are not encrypted
    const uint64_t session;
    const std::shared_ptr<ReplySockets> replySockets =
        std::make_shared<ReplySockets>(key); // collators may live longer than this object
    Collators collators;
    DatagramSocket data, flow;

    // Only the thread uses these.
    const unsigned mostSlots;
    ReceiveLinks links;
    size_t longest = 0;                    // the longest datagram so far, including its head
    std::deque<ScheduledPermit> scheduled; // in the order of their times, because all wait equally long
    MemoryBuffer opened, sealed;
    uint64_t refused = 0;
    bool flowReady = false;

    std::atomic<bool> stopping{false};
    CThreadedPersistent thread;
};

} // namespace

IReceiveManager *createReceiveManager(int serverFlowPort, int dataPort, int clientFlowPort, unsigned queueSize,
                                      bool encrypted)
{
    return new ReceiveManager(serverFlowPort, dataPort, clientFlowPort, queueSize, encrypted);
}
