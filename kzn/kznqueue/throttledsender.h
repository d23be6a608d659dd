#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"

#include <deque>
#include <functional>

/// Sends requests no faster than a limit allows. Each KiB, or part of one, takes a token.
class QuirnThrottledPacketSender final : public Thread
{
public:
    using Write = std::function<void(IQuirnQueryPacket &)>;
    QuirnThrottledPacketSender(TokenBucket &bucket, Write write);
    ~QuirnThrottledPacketSender() override;

    void sendPacket(IQuirnQueryPacket *packet); // links
    void stop();                                // waiting packets are not sent
    int run() override;

private:
    Linked<IQuirnQueryPacket> next(); // null: it was stopped

    const Linked<TokenBucket> bucket;
    const Write write;
    Mutex lock;
    Condition changed;
    std::deque<Linked<IQuirnQueryPacket>> queue GUARDED_BY(lock);
    bool stopped GUARDED_BY(lock) = false;
};
