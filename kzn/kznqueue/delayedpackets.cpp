/*
 * Requests stand in a list, and a hash map finds them by a pointer to the header inside their
 * packet. Both append and hasten use expireBy to keep the expiry times from decreasing towards the
 * end, which lets takeDue and msToNext look at the front alone.
 */
#include "kzn/kznqueue/delayedpackets.h"

#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/observe/traceflags.h"

#include <algorithm>

// The signed difference survives a wrap of the tick counter: due 5 and now 0xFFFFFFFB give 10.
static int msUntil(unsigned due, unsigned now) { return int(due - now); }

void DelayedPacketQueue::append(ISerializedQuirnQueryPacket *taken, unsigned expires)
{
    Owned<ISerializedQuirnQueryPacket> packet(taken);
    const QuirnPacketHeader &header = packet->queryHeader();
    packet->noteQueued(0);
    if (doTrace(traceQuirnPackets))
        DBGLOG("Adding delayed packet %s expires in %u ms", header.toString().text(), expires - msTick());
    Entries added; // if there is no memory, nothing has changed yet
    added.push_back({std::move(packet), expires});
    places[&header] = added.begin();
    // Splicing moves the node itself, so the iterator just stored in `places` stays valid.
    entries.splice(entries.end(), added);
    expireBy(std::prev(entries.end()), expires);
}

void DelayedPacketQueue::expireBy(Entries::iterator last, unsigned expires)
{
    // Walks towards the front and lowers later times. With 100, 180, 300 and the last hastened to
    // 150, the result is 100, 150, 150. An equal time does not end the walk, since append passes
    // an entry that already has it.
    for (;; --last) {
        if (msUntil(last->waitExpires, expires) > 0)
            last->waitExpires = expires;
        else if (last->waitExpires != expires)
            return;
        if (last == entries.begin())
            return;
    }
}

ISerializedQuirnQueryPacket *DelayedPacketQueue::find(const QuirnPacketHeader &header) const
{
    auto place = places.find(&header);
    return place == places.end() ? nullptr : place->second->packet.get();
}

void DelayedPacketQueue::hasten(const QuirnPacketHeader &header, unsigned expires)
{
    expireBy(places.at(&header), expires);
}

Owned<ISerializedQuirnQueryPacket> DelayedPacketQueue::take(const QuirnPacketHeader &header)
{
    auto place = places.find(&header);
    if (place == places.end())
        return {};
    const Entries::iterator entry = place->second;
    // The key points into the packet, so it has to leave the map while the packet still exists.
    places.erase(place);
    Owned<ISerializedQuirnQueryPacket> packet = std::move(entry->packet);
    entries.erase(entry);
    return packet;
}

Owned<ISerializedQuirnQueryPacket> DelayedPacketQueue::takeDue(unsigned now)
{
    if (entries.empty() || msUntil(entries.front().waitExpires, now) > 0)
        return {};
    return take(entries.front().packet->queryHeader());
}

unsigned DelayedPacketQueue::msToNext(unsigned now, unsigned most) const
{
    return entries.empty() ? most : unsigned(std::clamp(msUntil(entries.front().waitExpires, now), 0, int(most)));
}

DelayedPacketQueue &DelayedPacketQueueManager::queryQueue(unsigned channel, unsigned subChannel)
{
    REQUIRE(subChannel);
    return queues[{channel, subChannel}];
}

unsigned DelayedPacketQueueManager::msToNext(unsigned now, unsigned most) const
{
    // Each queue's answer is the limit for the next, which leaves the smallest.
    for (auto &[place, queue] : queues)
        most = queue.msToNext(now, most);
    return most;
}
