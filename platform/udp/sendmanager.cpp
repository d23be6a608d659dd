/*
 * Cuts replies into parts of datagram size and passes them to the link of the node that asked. A
 * packer collects rows, and its flush either puts the whole reply into one short datagram on the
 * caller's socket or hands the parts to SendLink::send. The manager keeps one link per destination
 * address, made on first use, and all links share one SendContext. A single thread reads the
 * permits that arrive on the context's socket, passes them to the links, and calls their tick at
 * intervals that depend on whether there is anything to send.
 */
#include "platform/core/clock.h"
#include "platform/io/secret.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"
#include "platform/udp/messages.h"
#include "platform/udp/replysocket.h"
#include "platform/udp/sendlink.h"
#include <algorithm>

namespace {

/// Writes a reply directly into the blocks that are sent.
class MessagePacker final : public CInterfaceOf<IMessagePacker>
{
public:
    // The header becomes the first bytes of the content, and reply->headerLength must already be
    // set. In putInFront, the "header" passed here is a whole finished content, of which the real
    // header is only the beginning.
    MessagePacker(std::shared_ptr<SendLink> link, std::shared_ptr<OutgoingReply> reply, unsigned partSize,
                  TokenBucket *bucket, const void *header, unsigned headerLength)
        : link(std::move(link)), reply(std::move(reply)), partSize(partSize), bucket(bucket)
    {
        append(header, headerLength);
    }

    // Only one row can be open at a time, because place remembers just the last one. A row is
    // never split while the caller writes it: with 100 bytes of room, a fixed row of 100 bytes is
    // written directly into the block, and one of 101 bytes goes to the spill buffer.
    void *getBuffer(unsigned len, bool variable) override
    {
        const size_t prefix = variable ? sizeof(RecordLengthType) : 0;
        const size_t needed = prefix + len;
        if (needed <= room()) {
            place = end();
        } else {
            if (spill.length() < needed)
                spill.setLength(needed);
            place = const_cast<byte *>(spill.toByteArray());
        }
        return place + prefix;
    }
    // Closes the row that getBuffer opened, and fails if buf is not the pointer that it returned.
    // The length is only known now, so the prefix is written here and not in getBuffer.
    void putBuffer(const void *buf, unsigned len, bool variable) override
    {
        const size_t prefix = variable ? sizeof(RecordLengthType) : 0;
        REQUIRE(place && buf == place + prefix);
        if (variable)
            memcpy(place, &len, sizeof(len));
        // Nothing has been added since getBuffer, so a row in the block still starts at the end of
        // the last part, and it is enough to extend that part. A row in the spill buffer is
        // copied, and may be spread over several parts.
        if (place == end())
            parts.back().length += uint32_t(prefix + len);
        else
            append(place, prefix + len);
        // Counts rows with their length prefixes, but neither the header nor the metadata.
        committed += unsigned(prefix + len);
        place = nullptr;
    }
    void sendMetaInfo(const void *buf, unsigned len) override { meta.append(len, buf); }
    unsigned size() const override { return committed; }
    void flush() override { flushBehind({}, 0); }
    // The socket is only remembered, not owned, so it has to live until the flush.
    void answerAt(IUdpSocket &socket, uint16_t port) override
    {
        replySocket = &socket;
        replyPort = port;
    }
    // Works once: the link is moved out, so a second flush does nothing. If first is not empty, it
    // is a finished content that travels ahead of this reply, in the same datagram or as a reply
    // of its own.
    void flushBehind(const MemoryBuffer &first, unsigned headerLength) override
    {
        if (!link)
            return;
        // This has to come first, because sendShort needs the metadata in the part and its length
        // in the reply.
        finish();
        const std::shared_ptr<SendLink> to = std::move(link);
        // If this fails, the parts are still untouched and can take the normal way over the link.
        if (replyPort && sendShort(*to, first, headerLength))
            return;
        if (first.length())
            putInFront(first, headerLength);
        to->send(std::move(parts));
    }

private:
    /// Completes the reply.
    void finish()
    {
        // Metadata may be added between rows, so it was kept apart until now. It follows the last
        // row.
        append(meta.toByteArray(), meta.length());
        REQUIRE(parts.size() <= maxParts);
        reply->metaLength = meta.length();
        // Both are set before the link gets the parts, since left counts down from here as they
        // arrive.
        reply->parts = reply->left = unsigned(parts.size());
        // Replies in queue 0 are not throttled. Each other part costs one token per started KB,
        // roughly: 400 bytes cost 1, 1300 bytes cost 2.
        if (bucket && reply->queue)
            for (const OutgoingPart &part : parts)
                bucket->take(part.length / 1024 + 1);
    }
    /// Returns false if both replies do not fit into one datagram, or if the system refuses it.
    bool sendShort(const SendLink &to, const MemoryBuffer &first, unsigned headerLength) const
    {
        const size_t before = first.length() ? ShortReplies::spaceFor(first.length()) : 0;
        // This also refuses a reply without any part, so front() is valid below.
        if (parts.size() != 1 || before + ShortReplies::spaceFor(parts.front().length) > partSize)
            return false;
        const OutgoingPart &own = parts.front();
        ShortReplies replies(to.queryNode(), to.queryReceiver(), reply->ruid);
        if (before)
            replies.add(first.toByteArray(), first.length(), headerLength, 0);
        // The block begins with room for the head of a link's datagram, so the content starts
        // behind it.
        replies.add(own.block->data() + sizeof(DatagramHead), own.length, reply->headerLength, reply->metaLength);
        return replies.send(*replySocket, {to.queryReceiver().getIpAddress(), replyPort}, to.queryKey());
    }
    void putInFront(const MemoryBuffer &first, unsigned headerLength)
    {
        // The copy keeps the ruid, the request and the queue. Its message number is the second of
        // the two that openPacker reserved, so the two replies cannot be confused.
        auto other = std::make_shared<OutgoingReply>(*reply);
        other->message = reply->message + 1;
        other->headerLength = headerLength;
        // Without a link, this packer can only cut the content into parts. Its finish also fills
        // in the counts of the copy and takes tokens for it.
        MessagePacker packer(nullptr, std::move(other), partSize, bucket.get(), first.toByteArray(), first.length());
        packer.finish();
        parts.insert(parts.begin(), std::make_move_iterator(packer.parts.begin()),
                     std::make_move_iterator(packer.parts.end()));
    }
    size_t room() const { return parts.empty() ? 0 : partSize - parts.back().length; }
    byte *end() const
    {
        return parts.empty() ? nullptr : parts.back().block->data() + sizeof(DatagramHead) + parts.back().length;
    }
    // Fills the last part before it allocates another, and allocates only when there is a byte to
    // store, so no part is empty. With a partSize of 400, 900 bytes become parts of 400, 400 and
    // 100, numbered 0, 1 and 2.
    void append(const void *data, size_t length)
    {
        for (auto *from = static_cast<const byte *>(data); length;) {
            if (!room())
                parts.push_back({reply, Owned<quirnmem::DataBlock>(bufferManager->allocate()), unsigned(parts.size())});
            const size_t piece = std::min(length, room());
            memcpy(end(), from, piece);
            parts.back().length += uint32_t(piece);
            from += piece;
            length -= piece;
        }
    }

    std::shared_ptr<SendLink> link; // null after the flush
    const std::shared_ptr<OutgoingReply> reply;
    const unsigned partSize;
    const Linked<TokenBucket> bucket;
    std::vector<OutgoingPart> parts;
    IUdpSocket *replySocket = nullptr; // sends a short reply to this port
    uint16_t replyPort = 0;            // 0: the reply uses the link
    byte *place = nullptr;             // start of the open row, with its length
    MemoryBuffer spill;                // for rows that do not fit into the last part
    MemoryBuffer meta;
    unsigned committed = 0;
};

/// Logs a line of counters from time to time, while there is traffic.
class TrafficReport
{
public:
    void tick(unsigned now)
    {
        const unsigned interval = udpStatsReportInterval;
        if (!interval || !udpTraceLevel || now - last < interval)
            return;
        // This is set even if nothing is logged, so a quiet node looks at the counters only once
        // per interval.
        last = now;
        const unsigned traffic = dataPacketsSent + dataPacketsReceived;
        if (traffic == std::exchange(reported, traffic))
            return;
        DBGLOG("UDP: %u datagrams sent, %u of them again; %u received; permits: %u sent, %u received; questions: %u "
               "sent, %u received; %u replies unwanted",
               dataPacketsSent.load(), packetsResent.load(), dataPacketsReceived.load(), flowPermitsSent.load(),
               flowPermitsReceived.load(), flowRequestsSent.load(), flowRequestsReceived.load(),
               unwantedDiscarded.load());
    }

private:
    unsigned last = msTick(), reported = 0;
};

class SendManager final : public CInterfaceOf<ISendManager>, private IThreaded
{
public:
    // A part must fit into a data block and into mtu_size, with the head and, if encrypted, the
    // overhead of sealing taken off. An mtu_size below 576 counts as 576. The limit of three
    // queues matches the array in SendLink.
    SendManager(int flowPort, int dataPort, int permitPort, unsigned queueSize, unsigned numQueues,
                const IpAddress &own, TokenBucket *bucket, bool encrypted)
        : context(std::make_shared<SendContext>(nodeOf(own), createSession(), dataPort, flowPort, queueSize,
                                                encrypted ? &getSecretUdpKey() : nullptr, permitPort, own)),
          numQueues(std::clamp(numQueues, 1u, 3u)), bucket(bucket),
          partSize(unsigned(std::min<size_t>(std::max(mtu_size, 576u), quirnmem::DataBlock::dataSize()) -
                            sizeof(DatagramHead) - (encrypted ? sealOverhead : 0))),
          thread("UdpPermits", this)
    {
        thread.start();
    }
    ~SendManager() override
    {
        // The flag is set before the shutdown, so the thread sees it when it returns from the
        // socket. The links are closed after the join, when no tick can run. Packers may still
        // hold a link, which keeps the context alive.
        stopping = true;
        context->socket.shutdown();
        thread.join(WAIT_FOREVER, false);
        for (auto &[address, link] : links)
            link->close();
    }

    IMessagePacker *openPacker(ruid_t ruid, uint64_t request, const void *header, unsigned headerLength,
                               ServerIdentifier destination, unsigned queue) override
    {
        auto reply = std::make_shared<OutgoingReply>();
        // A queue beyond the last one means the last one. Queue 0 is out of band; its replies get
        // request 0, so isQueued does not find them.
        reply->queue = std::min(queue, numQueues - 1);
        reply->request = reply->queue ? request : 0;
        reply->ruid = ruid;
        // Two numbers, because another reply may be sent before this one.
        reply->message = messages.fetch_add(2, std::memory_order_relaxed);
        reply->headerLength = headerLength;
        std::shared_ptr<SendLink> link = linkTo(destination);
        // Replies out of band are mostly short, and have to arrive over any link.
        const unsigned size = reply->queue && !link->needsShortParts() ? partSize : std::min(partSize, shortPart);
        return new MessagePacker(std::move(link), std::move(reply), size, bucket.get(), header, headerLength);
    }
    // This and the next three only look for the link. A node that was never sent anything has
    // none, and the answer is false.
    bool isQueued(uint64_t request, ServerIdentifier destination) override
    {
        auto link = findLink(destination);
        return link && link->isQueued(request);
    }
    bool dropQueued(uint64_t request, ServerIdentifier destination) override
    {
        auto link = findLink(destination);
        return link && link->dropQueued(request);
    }
    void dropAll(ServerIdentifier destination) override
    {
        if (auto link = findLink(destination))
            link->dropAll();
    }
    bool isLost(ServerIdentifier destination) override
    {
        auto link = findLink(destination);
        return link && link->isLost();
    }

private:
    static ServerIdentifier nodeOf(const IpAddress &address)
    {
        ServerIdentifier node;
        node.setIp(address);
        return node;
    }
    std::shared_ptr<SendLink> findLink(ServerIdentifier to)
    {
        ReadLockScope block(lock);
        auto found = links.find(to.netAddress);
        return found == links.end() ? nullptr : found->second;
    }
    std::shared_ptr<SendLink> linkTo(ServerIdentifier to)
    {
        if (auto link = findLink(to))
            return link;
        // Two threads may get here for the same node. Then try_emplace keeps the link that came
        // first, and both use it.
        auto made = std::make_shared<SendLink>(context, to);
        WriteLockScope block(lock);
        return links.try_emplace(to.netAddress, std::move(made)).first->second;
    }

    /// Reads permits, and asks for those that are overdue. If there is nothing to send, it sleeps for longer, until
    /// there is.
    void threadmain() override
    {
        constexpr unsigned quietInterval = 100; // ms
        if (udpAdjustThreadPriorities)
            setLinuxThreadPriority(3);
        // An interval of 0 makes the first round tick at once.
        unsigned interval = 0, lastTick = msTick();
        while (!stopping) {
            try {
                // With the default of 20 ms, this is 10 ms. The lower bound of 1 keeps the loop
                // from spinning.
                const unsigned busyInterval = std::max(udpRequestTimeout / 2, 1u);
                DatagramSocket::Batch batch;
                if (context->socket.receive(batch)) {
                    interval = busyInterval;
                    while (!batch.left.empty())
                        receive(batch.from, batch.next());
                } else if (waitForDatagrams(context->socket, context->wake.query(), interval).second) {
                    // Reading resets the event. Otherwise, each later wait would return
                    // immediately. The shorter interval then makes the tick due, even in the
                    // middle of a long sleep.
                    eventfd_t count;
                    eventfd_read(context->wake.query(), &count);
                    interval = busyInterval;
                }
                if (msTick() - lastTick >= interval) {
                    lastTick = msTick();
                    context->sleepsLong = true; // before it looks, so that it misses nothing
                    const bool isBusy = tick();
                    // While the flag stays true, the first wakeTicker clears it and writes the
                    // event. With frequent ticks, nobody needs to make that system call.
                    if (isBusy)
                        context->sleepsLong = false;
                    interval = isBusy ? busyInterval : std::max(quietInterval, busyInterval);
                }
            } catch (...) {
                logCaught("Could not send replies");
            }
        }
    }
    void receive(ServerIdentifier from, std::string_view bytes)
    {
        Datagram datagram;
        // The head may be read only after readDatagram has succeeded. The node that it names must
        // be the one that the datagram came from.
        if (!readDatagram(bytes.data(), bytes.size(), context->key, opened, datagram) || datagram.head.node != from ||
            datagram.head.receiver != context->node || datagram.head.kind != DatagramKind::permit)
            return;
        // A permit never creates a link.
        if (auto link = findLink(from)) {
            flowPermitsReceived.fetch_add(1, std::memory_order_relaxed);
            link->receive(datagram, msTick());
        }
    }
    /// Returns whether any link has something to send.
    bool tick()
    {
        // The links are copied so that the lock is not held while they send.
        std::vector<std::shared_ptr<SendLink>> all;
        {
            ReadLockScope block(lock);
            for (auto &[address, link] : links)
                all.push_back(link);
        }
        bool isAnyBusy = false;
        // This does not short-circuit: each link has to tick, even if an earlier one was busy.
        for (auto &link : all)
            isAnyBusy |= link->tick();
        traffic.tick(msTick());
        return isAnyBusy;
    }

    const std::shared_ptr<SendContext> context;
    const unsigned numQueues;
    const Linked<TokenBucket> bucket;
    static constexpr unsigned shortPart = 400; // content of a datagram that every link can carry
    const unsigned partSize;                   // content of a full datagram
    std::atomic<uint32_t> messages{0};

    ReadWriteLock lock;
    // The links, by address. They are never removed.
    std::unordered_map<uint32_t, std::shared_ptr<SendLink>> links GUARDED_BY(lock);

    // Only the thread uses these.
    MemoryBuffer opened;
    TrafficReport traffic;

    std::atomic<bool> stopping{false};
    // Declared last, so everything that the thread uses is constructed before it.
    CThreadedPersistent thread;
};

} // namespace

ISendManager *createSendManager(int flowPort, int dataPort, int clientFlowPort, unsigned queueSize, unsigned numQueues,
                                const IpAddress &ownIp, TokenBucket *bucket, bool encrypted)
{
    return new SendManager(flowPort, dataPort, clientFlowPort, queueSize, numQueues, ownIp, bucket, encrypted);
}
