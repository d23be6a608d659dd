#pragma once

#include "kzn/kznqueue/localcollator.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/thread.h"

#include <atomic>

/// Gives held requests to the workers if no thread came for their replies. It sleeps while no requests are sent.
class HeldRequestWatch final : public Thread
{
public:
    explicit HeldRequestWatch(QuirnLocalReceiveManager &receivers) : Thread("HeldRequests"), receivers(receivers) {}

    /// Call this after a request was held.
    void note()
    {
        if (!recent.load(std::memory_order_relaxed))
            recent = true;
        if (!watching && !watching.exchange(true))
            wake.signal();
    }
    void stop();
    int run() override;

private:
    void watch();
    void handOver();

    QuirnLocalReceiveManager &receivers;
    std::vector<HeldRequest> taken; // on their way to the workers
    Semaphore wake;
    std::atomic<bool> watching{false}; // false while it sleeps: whoever holds a request then signals `wake`
    std::atomic<bool> recent{false};   // a request was held since the last look
    std::atomic<bool> stopped{false};
};
