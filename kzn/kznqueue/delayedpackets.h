#pragma once

#include "kzn/kznqueue/packet.h"

#include <list>
#include <map>
#include <unordered_map>

/// Requests that an agent leaves to those ahead of it until their time is up. None waits longer than one that came
/// later, so the first is always the next to be due.
class DelayedPacketQueue
{
public:
    /// `expires` is an msTick. None of the same identity may be there.
    void append(ISerializedQuirnQueryPacket *taken, unsigned expires);
    ISerializedQuirnQueryPacket *find(const QuirnPacketHeader &header) const; // borrowed, or null
    void hasten(const QuirnPacketHeader &header, unsigned expires);           // one that is there
    Owned<ISerializedQuirnQueryPacket> take(const QuirnPacketHeader &header); // null when it is not there
    Owned<ISerializedQuirnQueryPacket> takeDue(unsigned now);                 // null when none is due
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

/// A queue for each channel and each place among its agents. The receiving thread's alone.
class DelayedPacketQueueManager
{
public:
    DelayedPacketQueue &queryQueue(unsigned channel, unsigned subChannel);
    unsigned msToNext(unsigned now, unsigned most) const;
    /// Calls use(packet) for each that is due; it takes the packet over.
    template <class F> void forEachDue(unsigned now, F use)
    {
        for (auto &[place, queue] : queues)
            while (Owned<ISerializedQuirnQueryPacket> packet = queue.takeDue(now))
                use(std::move(packet));
    }

private:
    std::map<std::pair<unsigned, unsigned>, DelayedPacketQueue> queues;
};
