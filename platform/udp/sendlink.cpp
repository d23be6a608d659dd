#include "platform/udp/sendlink.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include <algorithm>

/// Collects datagrams that can be sent together. Callers hold the link's lock, which is released while they are sent.
class SendLink::Batch
{
public:
    /// Sends at most `most` datagrams together.
    Batch(SendContext &context, ServerIdentifier to, Mutex &held, size_t most)
        : context(context), to(to), held(held), most(most)
    {
        if (context.key)
            // Must not move while datagrams point into it.
            sealed.ensureCapacity(DatagramSocket::maxBatchBytes + 0x4000);
    }
    Batch(const Batch &) = delete;
    Batch &operator=(const Batch &) = delete;

    void add(DatagramHead head, const OutgoingPart &part)
    {
        const size_t contentLength = part.length;
        // Keeps the block, because the part may arrive and be released during a flush.
        Linked<quirnmem::DataBlock> data(part.block.get());
        size_t length = sizeof(head) + contentLength + (context.key ? sealOverhead : 0);
        if (count && (length > datagrams[0].iov_len || bytes + datagrams[0].iov_len > DatagramSocket::maxBatchBytes))
            flush();
        byte *start = data->data();
        // Only the last datagram may be shorter than the others.
        if (count && datagrams[0].iov_len - length <= mostPadding) {
            head.padding = uint16_t(datagrams[0].iov_len - length);
            memset(start + sizeof(head) + contentLength, 0, head.padding);
            length += head.padding;
        }
        if (context.key) {
            const unsigned position = sealed.length();
            sealDatagram(head, start + sizeof(head), contentLength + head.padding, context.key, sealed);
            start = const_cast<byte *>(sealed.toByteArray()) + position;
        } else {
            memcpy(start, &head, sizeof(head));
        }
        blocks[count] = std::move(data);
        datagrams[count++] = {start, length};
        bytes += length;
        if (length < datagrams[0].iov_len || count == most)
            flush();
    }
    /// Returns false if there was nothing to send. Otherwise the link may have changed in the meantime.
    bool flush() UNCHECKED_LOCKS // clang only knows the link's lock by its other name
    {
        if (!count)
            return false;
        {
            UnlockScope free(held);
            context.socket.send(to, context.dataPort, datagrams, count);
            for (size_t i = 0; i < count; i++)
                blocks[i].clear();
        }
        dataPacketsSent.fetch_add(unsigned(count), std::memory_order_relaxed);
        count = bytes = 0;
        sealed.clear();
        return true;
    }

private:
    static constexpr size_t mostPadding = 256;

    SendContext &context;
    const ServerIdentifier to;
    Mutex &held;
    const size_t most;
    Linked<quirnmem::DataBlock> blocks[DatagramSocket::maxBatch];
    iovec datagrams[DatagramSocket::maxBatch];
    size_t count = 0, bytes = 0;
    MemoryBuffer sealed;
};

// ---- Replies ---------------------------------------------------------------------------------------------------

void SendLink::send(std::vector<OutgoingPart> &&parts)
{
    const unsigned chosen = parts.front().reply->queue;
    LockScope block(lock);
    if (chosen)
        waitForRoom(chosen);
    const bool wasIdle = isIdle();
    if (wasIdle)
        heard = quiet = msTick();
    append(queues[chosen], parts);
    sendAllowed();
    if (wasIdle)
        context->wakeTicker();
}

/// Adds all of the parts, or none if there is no memory.
void SendLink::append(std::deque<OutgoingPart> &queue, std::vector<OutgoingPart> &parts)
{
    const auto added = unsigned(parts.size());
    try {
        for (const OutgoingPart &part : parts)
            if (!part.number && part.reply->request)
                answers.emplace(part.reply->request, part.reply);
        queue.insert(queue.end(), std::make_move_iterator(parts.begin()), std::make_move_iterator(parts.end()));
    } catch (...) {
        for (const OutgoingPart &part : parts)
            if (!part.number && part.reply->request)
                forget(*part.reply);
        throw;
    }
    waiting += added;
    parts.clear();
}

void SendLink::waitForRoom(unsigned queue)
{
    auto hasRoom = [&]() NEEDS_LOCK(lock) { return closed || queues[queue].size() < context->queueSize; };
    if (!closed && hasRoom())
        return;
    StringBuffer text;
    if (receiverLost) // workers have to serve others, too
        throwErrorf(MSGAUD_operator, 3041, "Reply to %s could not be sent: it has been silent for more than %u ms",
                    to.getText(text).text(), udpRequestDeadTimeout);
    // A slow receiver gives permits, but one that cannot be heard may hold only a few of the threads. Otherwise it
    // would soon hold all of them, also those that other nodes and this node's own clients need.
    constexpr unsigned silenceMs = 1000, lookMs = 250, mostForSilent = 4;
    ElapsedTimer timer;
    ++waiters;
    const AtEnd end([count = &waiters] { --*count; });
    while (!room.wait(lock, std::min(lookMs, udpDataSendTimeout), hasRoom))
        if (const bool isSilent = msTick() - heard >= silenceMs && waiters > mostForSilent;
            isSilent || timer.elapsedMs() >= udpDataSendTimeout)
            throwErrorf(MSGAUD_operator, 3041, "Reply to %s could not be sent within %u ms", to.getText(text).text(),
                        unsigned(timer.elapsedMs()));
    if (closed)
        throwErrorf(MSGAUD_operator, 3041, "Reply to %s could not be sent: this node is stopping",
                    to.getText(text).text());
}

bool SendLink::isQueued(uint64_t request)
{
    LockScope block(lock);
    return answers.count(request) != 0;
}

bool SendLink::dropQueued(uint64_t request)
{
    LockScope block(lock);
    auto [first, last] = answers.equal_range(request);
    if (first == last)
        return false;
    for (auto each = first; each != last; ++each)
        each->second->dropped = true;
    answers.erase(first, last);
    removeDropped();
    return true;
}

/// The next datagram tells the receiver not to wait for the dropped parts.
void SendLink::removeDropped()
{
    for (uint32_t seq = base; seq != next; seq++)
        if (Slot &slot = slotOf(seq); slot.part.block && slot.part.reply->dropped) {
            lost -= slot.lost;
            slot = Slot();
        }
    advanceBase();
    waiting = 0;
    for (auto &queue : queues) {
        std::erase_if(queue, [](const OutgoingPart &part) { return part.reply->dropped; });
        waiting += unsigned(queue.size());
    }
    room.notify_all();
}

void SendLink::advanceBase()
{
    while (base != next && !slotOf(base).part.block)
        base++;
}

void SendLink::clear()
{
    for (auto &queue : queues)
        queue.clear();
    answers.clear();
    for (; base != next; base++)
        slotOf(base) = Slot();
    waiting = lost = 0;
    asked = false; // if the receiver comes back, it may not know of the question
    room.notify_all();
}

void SendLink::dropAll()
{
    LockScope block(lock);
    clear();
}

void SendLink::close()
{
    LockScope block(lock);
    closed = true;
    clear();
}

// ---- Sending ---------------------------------------------------------------------------------------------------

void SendLink::sendAllowed()
{
    if (sending)
        return;
    if (maySend() && (lost || waiting)) {
        sending = true;
        const AtEnd end([flag = &sending] { *flag = false; });
        // Several datagrams that are sent together may be treated as a long one.
        Batch batch(*context, to, lock, losesLong ? 1 : DatagramSocket::maxBatch);
        uint32_t seq;
        do {
            while (maySend() && (takeLost(seq) || takeWaiting(seq)))
                transmit(seq, batch);
        } while (batch.flush());
    }
    // If the window is full, a question does not help. The missing part will bring a permit when it arrives, and if it
    // is lost again, the silence leads to a question.
    if ((lost || waiting) && !maySend() && !asked)
        ask(senderBlocked);
}

bool SendLink::takeLost(uint32_t &seq)
{
    if (!lost)
        return false;
    for (seq = base; !slotOf(seq).lost;)
        seq++;
    slotOf(seq).lost = false;
    slotOf(seq).repeated = true;
    lost--;
    packetsResent.fetch_add(1, std::memory_order_relaxed);
    return true;
}

bool SendLink::takeWaiting(uint32_t &seq)
{
    if (!waiting || !hasPlace())
        return false;
    const unsigned chosen = chooseQueue();
    auto &queue = queues[chosen];
    seq = next++;
    slotOf(seq) = {std::move(queue.front())};
    queue.pop_front();
    waiting--;
    if (queue.size() + 1 == context->queueSize)
        room.notify_all();
    return true;
}

/// Chooses the first queue that is not empty. But after udpOutQsPriority parts in a row, it is the turn of the next
/// one.
unsigned SendLink::chooseQueue()
{
    unsigned chosen = 0;
    while (queues[chosen].empty())
        chosen++;
    if (udpOutQsPriority <= 0 || !chosen)
        return chosen;
    unsigned lower = chosen + 1;
    while (lower < queues.size() && queues[lower].empty())
        lower++;
    if (lower == queues.size())
        return chosen;
    if (inRow++ < unsigned(udpOutQsPriority))
        return chosen;
    inRow = 0;
    return lower;
}

DatagramHead SendLink::makeHead() const
{
    DatagramHead head;
    head.node = context->node;
    head.receiver = to;
    head.session = context->session;
    head.waiting = waiting + lost;
    head.oldest = base;
    return head;
}

void SendLink::transmit(uint32_t seq, Batch &batch)
{
    Slot &slot = slotOf(seq);
    const OutgoingReply &reply = *slot.part.reply;
    slot.sendNo = sendNo++;
    DatagramHead head = makeHead();
    asked = head.waiting && (!maySend() || (!lost && !hasPlace()));
    if (asked)
        askedWith = slot.sendNo;
    head.flags =
        uint16_t((asked ? senderBlocked : 0) | (reply.queue ? 0 : outOfBand) | (slot.repeated ? sentAgain : 0));
    head.sendNo = slot.sendNo;
    head.seq = seq;
    head.ruid = reply.ruid;
    head.message = reply.message;
    head.part = slot.part.number;
    head.parts = reply.parts;
    head.headerLength = uint16_t(reply.headerLength);
    head.metaLength = reply.metaLength;
    batch.add(head, slot.part);
}

void SendLink::ask(unsigned flags)
{
    asked = true;
    DatagramHead head = makeHead();
    head.kind = DatagramKind::question;
    head.flags |= uint16_t(flags);
    head.sendNo = sendNo - 1;
    head.seq = next;
    MemoryBuffer sealed;
    sealDatagram(head, nullptr, 0, context->key, sealed);
    iovec datagram{const_cast<byte *>(sealed.toByteArray()), sealed.length()};
    context->socket.send(to, context->questionPort, &datagram, 1);
    flowRequestsSent.fetch_add(1, std::memory_order_relaxed);
}

bool SendLink::tick()
{
    constexpr unsigned longAgain = 600000; // in ms
    LockScope block(lock);
    const unsigned now = msTick();
    if (losesLong && now - losesLongSince >= longAgain)
        losesLong = false;
    if (isIdle())
        return false;
    if (now - quiet < patience)
        return true;
    if (udpRequestDeadTimeout && now - heard >= udpRequestDeadTimeout) {
        StringBuffer text;
        logOperatorWarning("No answer from %s for %u ms: its replies are dropped", to.getText(text).text(),
                           now - heard);
        receiverLost = true;
        clear();
        return false;
    }
    if (udpTraceTimeouts) {
        StringBuffer text;
        DBGLOG("No permit from %s for %u ms", to.getText(text).text(), now - heard);
    }
    quiet = now;
    unsigned flags = lateQuestion | senderBlocked;
    if (const unsigned most = 8 * udpRequestTimeout; patience < most) {
        patience = std::min(2 * patience, most);
    } else { // either side may be wrong about the other, so the next permit is accepted in any case
        peer = PeerSession();
        flags |= unheard;
    }
    ask(flags);
    return true;
}

// ---- Permits ---------------------------------------------------------------------------------------------------

void SendLink::receive(const Datagram &datagram, unsigned now)
{
    const Permit permit = datagram.getPermit();
    LockScope block(lock);
    if (permit.session != context->session)
        return;
    const auto judgement = peer.judge(datagram.head.session, now);
    if (judgement == PeerSession::over || distance(next, permit.base) > 0 ||
        (judgement == PeerSession::present && distance(lastPermit, permit.number) <= 0))
        return;
    lastPermit = permit.number;
    heard = quiet = now;
    receiverLost = false;
    patience = udpRequestTimeout;
    if (distance(permit.seen, askedWith) <= 0) // otherwise the answer is on its way
        asked = false;
    limit = later(limit, permit.limit);

    const uint32_t proven = later(permit.seen - provenBehind(), permit.settled);
    bool anyGivenUp = false;
    for (uint32_t seq = base; seq != next; seq++) {
        Slot &slot = slotOf(seq);
        if (!slot.part.block)
            continue;
        if (permit.hasArrived(seq)) {
            lastArrived = later(lastArrived, slot.sendNo);
            arrived(slot);
        } else if (!slot.lost && distance(slot.sendNo, proven) > 0 && udpResendLostPackets &&
                   (udpResendAllMissingPackets || !lost)) {
            slot.lost = true;
            lost++;
            if (cannotArrive(slot, now)) {
                giveUp(slot.part, now);
                anyGivenUp = true;
            }
        }
    }
    advanceBase();
    if (anyGivenUp) {
        std::erase_if(answers, [](const auto &each) { return each.second->dropped; });
        removeDropped();
    }
    sendAllowed();
}

/// Called after another loss of a part. If other parts arrive, the receiver is there and has memory for them.
bool SendLink::cannotArrive(Slot &slot, unsigned now) const
{
    constexpr unsigned leastLosses = 16, leastMs = 1000;
    if (!slot.losses++) {
        slot.firstLoss = slot.sendNo;
        slot.lostSince = now;
    }
    return slot.losses >= leastLosses && now - slot.lostSince >= leastMs && distance(slot.firstLoss, lastArrived) > 0;
}

void SendLink::giveUp(const OutgoingPart &part, unsigned now)
{
    if (!losesLong.exchange(true)) {
        StringBuffer text;
        logOperatorWarning("Datagrams of %u bytes do not reach %s, but shorter ones do, and are used instead (see "
                           "mtuPayload)",
                           unsigned(sizeof(DatagramHead)) + part.length, to.getText(text).text());
    }
    losesLongSince = now;
    part.reply->dropped = true;
}

void SendLink::arrived(Slot &slot)
{
    lost -= slot.lost;
    OutgoingReply &reply = *slot.part.reply;
    if (--reply.left == 0 && reply.request && !reply.dropped)
        forget(reply);
    slot = Slot();
}

void SendLink::forget(const OutgoingReply &reply)
{
    auto [first, last] = answers.equal_range(reply.request);
    const auto place = std::find_if(first, last, [&](auto &each) { return each.second.get() == &reply; });
    if (place != last)
        answers.erase(place);
}
