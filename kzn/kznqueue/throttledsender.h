#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/threads/pool.h"
#include "platform/threads/thread.h"

#include <deque>
#include <functional>

/// Sends requests no faster than a limit allows: a token for each KiB begun.
class QuirnThrottledPacketSender final : public Thread
{
public:
    using Write = std::function<void(IQuirnQueryPacket &)>;
    QuirnThrottledPacketSender(TokenBucket &bucket, Write write);
    ~QuirnThrottledPacketSender() override;

    void sendPacket(IQuirnQueryPacket *packet); // links
    void stop();                                // what waits is not sent
    int run() override;

private:
    Linked<IQuirnQueryPacket> next(); // null: stopped

    const Linked<TokenBucket> bucket;
    const Write write;
    Mutex lock;
    Condition changed;
    std::deque<Linked<IQuirnQueryPacket>> queue GUARDED_BY(lock);
    bool stopped GUARDED_BY(lock) = false;
};
