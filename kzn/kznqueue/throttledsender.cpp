/*
 * Callers leave requests in a queue under the lock, and one thread takes them out in order, waits
 * for the tokens that each one's size costs and passes it to the write function. So callers do not
 * wait for the limit.
 */
#include "kzn/kznqueue/throttledsender.h"

#include "platform/observe/keepgoing.h"
#include "platform/observe/timing.h"

QuirnThrottledPacketSender::QuirnThrottledPacketSender(TokenBucket &bucket, Write write)
    : Thread("QuirnThrottledPacketSender"), bucket(&bucket), write(std::move(write))
{
}

QuirnThrottledPacketSender::~QuirnThrottledPacketSender() = default;

void QuirnThrottledPacketSender::sendPacket(IQuirnQueryPacket *packet)
{
    {
        LockScope block(lock);
        queue.emplace_back(packet);
    }
    changed.notify_one();
}

void QuirnThrottledPacketSender::stop()
{
    {
        LockScope block(lock);
        stopped = true;
    }
    changed.notify_one();
    join();
}

Linked<IQuirnQueryPacket> QuirnThrottledPacketSender::next()
{
    LockScope block(lock);
    while (!stopped && queue.empty())
        changed.wait(lock);
    if (stopped)
        return {};
    Linked<IQuirnQueryPacket> packet = std::move(queue.front());
    queue.pop_front();
    return packet;
}

int QuirnThrottledPacketSender::run()
{
    while (Linked<IQuirnQueryPacket> packet = next()) {
        try {
            {
                TIME_SECTION("bucket_wait");
                // The division rounds down, so one is added for the rest: 3000 bytes take 2 + 1 =
                // 3 tokens.
                bucket->take(packet->queryHeader().packetlength / 1024 + 1);
            }
            write(*packet);
        } catch (...) {
            logCaught("QuirnThrottledPacketSender");
        }
        // This is reached after a failed write, too, because the error was only logged.
        packet->noteTimeSent();
    }
    return 0;
}
