/*
 * Tracks which parts of each sender have arrived, and works out how much each may send next. For a
 * datagram, the caller finds the link and calls `note` first, because that may restart the link or
 * move `base`, on which `isNew` and `mark` depend. `shareOf` then compares all links, and
 * `makePermit` turns the share into a limit and reports the marks. Nothing here is locked, so one
 * thread has to do it all.
 */
#include "platform/udp/receivelink.h"
#include <algorithm>

bool ReceiveLink::note(const DatagramHead &head, unsigned now)
{
    switch (session.judge(head.session, now)) {
    case PeerSession::over:
        return false;
    case PeerSession::begins:
        restart(head);
        break;
    case PeerSession::present:
        if (contradicts(head, now))
            restart(head);
        break;
    }
    if (distance(highest, head.sendNo) > 0) {
        highest = head.sendNo;
        risen = now;
    }
    waiting = head.waiting;
    usual = std::max(waiting, usual);
    if (distance(base, head.oldest) > 0)
        advance(head.oldest); // the sender will not send the missing parts below any more
    if (head.flags & lateQuestion)
        settled = later(settled, head.sendNo + 1);
    return true;
}

/// Returns true if a sender asks in vain, and has never sent what this link knows of it. It does not matter from whom
/// that came. If a question has only been overtaken by later parts, it arrives soon after them.
bool ReceiveLink::contradicts(const DatagramHead &question, unsigned now) const
{
    constexpr unsigned longestWay = 500; // in ms
    return question.flags & unheard && now - risen >= longestWay &&
           (distance(question.seq, base) > 0 || distance(question.sendNo, highest) > 0);
}

/// Begins again, because the sender or this receiver is new, or because they do not understand each other.
void ReceiveLink::restart(const DatagramHead &head)
{
    base = head.oldest;
    marked.reset();
    ahead = 0;
    highest = head.sendNo;
    settled = head.sendNo - linkWindow; // nothing is known about earlier transmissions
    // A higher limit from before would otherwise survive in `makePermit`, which never lowers it.
    // `permits` goes on counting, so new permits still have higher numbers than old ones.
    limit = head.sendNo;
    toldMissing = false;
    unacknowledged = 0;
}

void ReceiveLink::advance(uint32_t to)
{
    // Once no marks are left, the rest of the way is one jump. If `base` is 10 and 12 is marked,
    // advancing to 12 ends at 13, because `base` must be a part that is missing.
    for (; ahead && base != to; base++)
        if (marked[base % linkWindow]) {
            marked.reset(base % linkWindow);
            ahead--;
        }
    base = to;
    while (marked[base % linkWindow]) {
        marked.reset(base % linkWindow);
        ahead--;
        base++;
    }
}

void ReceiveLink::mark(uint32_t seq)
{
    // Repeated parts count too, so the sender gets a permit that tells it they are there.
    unacknowledged++;
    if (!isNew(seq))
        return;
    marked.set(seq % linkWindow);
    ahead++;
    if (seq == base)
        advance(base);
}

bool ReceiveLink::needsPermitNow(const DatagramHead &head)
{
    if (head.flags & senderBlocked)
        return true;
    // `ahead` counts the parts beyond the gap at `base`. If 10 is missing and `provenBehind` is 3,
    // the arrival of 11 to 14 reports it, once for this `base`.
    if (ahead > provenBehind() && !(toldMissing && missingSince == base)) {
        toldMissing = true;
        missingSince = base;
        return true;
    }
    // If `highest` is 99 and `limit` is 110, 10 transmissions are left, so a permit is due from 20
    // unacknowledged parts on.
    return udpAllowAsyncPermits && distance(highest + 1, limit) <= int32_t(unacknowledged / 2);
}

Permit ReceiveLink::makePermit(unsigned share)
{
    limit = later(limit, highest + 1 + share);
    unacknowledged = 0;
    usual -= usual / 32;
    Permit permit;
    permit.session = session.get();
    permit.number = ++permits;
    permit.base = base;
    permit.limit = limit;
    permit.seen = highest;
    permit.settled = settled;
    // Stops at the last mark. This relies on `ahead` being the exact number of marks, all less
    // than linkWindow above `base`.
    for (unsigned place = 0, left = ahead; left; place++)
        if (marked[(base + place) % linkWindow]) {
            permit.arrived[place / 64] |= uint64_t(1) << place % 64;
            left--;
        }
    return permit;
}

ReceiveLink *ReceiveLinks::find(ServerIdentifier node)
{
    if (auto found = links.find(node.netAddress); found != links.end())
        return &found->second;
    Owned<const ITopologyServer> topology(getTopology());
    if (!topology->isAgent(node) && !topology->isServer(node))
        return nullptr;
    // References to elements of an unordered_map stay valid when others are added, so callers may
    // keep the pointer.
    return &links.try_emplace(node.netAddress, node).first->second;
}

unsigned ReceiveLinks::shareOf(const ReceiveLink &link, unsigned now) const
{
    unsigned given = 0, holders = 0, active = 0;
    for (auto &[address, other] : links) {
        const unsigned silence = other.silence(now);
        if (other.isWaiting() &&
            (!udpMaxPermitDeadTimeouts || silence < uint64_t(udpPermitTimeout) * udpMaxPermitDeadTimeouts))
            active++;
        if (&other == &link || silence >= udpPermitTimeout)
            continue;
        given += other.unused();
        holders += other.unused() != 0;
    }
    if (given >= slots || holders >= udpMaxPendingPermits)
        return udpMinSlotsPerSender;
    const unsigned wanted = active > 1 || holders ? link.demand() : std::max(link.demand(), link.usualDemand());
    const unsigned most = unsigned(uint64_t(slots) * std::min(udpMaxClientPercent, 100u) / 100);
    // The guaranteed slots come on top of the smallest bound. With 1000 slots, 300 given, 4 active
    // senders, 50 percent and 400 wanted, the bounds are 400, 700, 250 and 500, so 250 are added.
    return udpMinSlotsPerSender + std::min({wanted, slots - given, slots / std::max(active, 1u), std::max(most, 1u)});
}
