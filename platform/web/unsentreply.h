#pragma once

#include "platform/web/replypart.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <vector>

class ISocket;

/// The parts of replies that a client has not taken yet, in order. No thread has to wait for the client. Whoever sees
/// that the socket accepts more data calls `send`. One thread at a time may add and send.
class UnsentReply
{
public:
    explicit UnsentReply(ISocket &socket); // links the socket
    ~UnsentReply();
    UnsentReply(const UnsentReply &) = delete;
    UnsentReply &operator=(const UnsentReply &) = delete;

    void add(std::vector<ReplyPart> &&more); ///< all of them, or none if there is no memory
    bool isEmpty() const { return parts.empty(); }
    bool isNextOnDisk() const { return !parts.empty() && parts.front().isOnDisk(); }
    bool findRoom(RunPlace &place) { return ReplyPart::findRoom(parts, place); } ///< see there
    /// Returns true if everything was sent. Returns false if the client takes nothing for `ms`. Throws if the
    /// connection has ended.
    bool send(unsigned ms);
    /// Sends some bytes. It waits for the disk, so only the thread that sends the rests of replies may call it.
    bool sendSome();
    uint64_t silentNs() const; // how long the client has taken nothing

    /// Call this several times a second while there are unsent replies. It ends the connections of clients that have
    /// taken nothing for `longestSilenceNs`, or that take less than `leastPerSecond` bytes per second. Data counts as
    /// taken when the client's side has confirmed it, not when the system has buffered it. Clients that have taken
    /// almost nothing for a fifth of the longest silence keep their replies until others need the room.
    static void lookAtClients(uint64_t longestSilenceNs, uint64_t leastPerSecond = 0);

private:
    bool sendParts(uint64_t most);
    void look(uint64_t now, uint64_t periodNs);
    int countQueued() const;
    void end(const char *reason);

    friend void endIdleReplies(uint64_t client);

    const Linked<ISocket> socket;
    const uint64_t client; // as keyOfClient
    const uint64_t since;  // as nsTick
    std::atomic<uint64_t> taken{0}, lastTaken;
    int queued = 0; // how much was in the system's buffer at the last check
    // For the period that has begun, and for the one before it.
    uint64_t periodBegan = since;
    int64_t readBefore = -int64_t(countQueued());
    bool isHardlyRead = false;

    std::atomic<bool> hasEnded{false}; // because of the client

    std::deque<ReplyPart> parts;
};
