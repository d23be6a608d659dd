#pragma once

#include "kzn/kznqueue/packet.h"

#include <list>
#include <map>
#include <unordered_map>

/// Requests that an agent leaves to the agents ahead of it until their time is up. No request waits longer than one
/// that came later, so the first is always the next to be due.
class DelayedPacketQueue
{
public:
    /// `expires` is an msTick. The queue must not hold a request of the same identity.
    void append(ISerializedQuirnQueryPacket *taken, unsigned expires);
    ISerializedQuirnQueryPacket *find(const QuirnPacketHeader &header) const; // borrowed, or null
    void hasten(const QuirnPacketHeader &header, unsigned expires);           // the request has to be in the queue
    Owned<ISerializedQuirnQueryPacket> take(const QuirnPacketHeader &header); // null if it is not in the queue
    Owned<ISerializedQuirnQueryPacket> takeDue(unsigned now);                 // null if no request is due
    unsigned msToNext(unsigned now, unsigned most) const;

private:
    struct Entry
    {
        Owned<ISerializedQuirnQueryPacket> packet;
        unsigned waitExpires;
    };
    using Entries = std::list<Entry>;
    void expireBy(Entries::iterator last, unsigned expires);

    Entries entries;
    std::unordered_map<const QuirnPacketHeader *, Entries::iterator, RequestHash, SameRequest> places;
};

/// Has a queue for each channel and each place among its agents. Only the receiving thread may use it.
class DelayedPacketQueueManager
{
public:
    DelayedPacketQueue &queryQueue(unsigned channel, unsigned subChannel);
    unsigned msToNext(unsigned now, unsigned most) const;
    /// Calls use(packet) for each request that is due. `use` takes over the packet.
    template <class F> void forEachDue(unsigned now, F use)
    {
        for (auto &[place, queue] : queues)
            while (Owned<ISerializedQuirnQueryPacket> packet = queue.takeDue(now))
                use(std::move(packet));
    }

private:
    std::map<std::pair<unsigned, unsigned>, DelayedPacketQueue> queues;
};
