#include "platform/core/runscope.h"

#include <chrono>
#include <exception>
#include <pthread.h>
#include <thread>

constinit thread_local IRunCheck *currentRun = nullptr;
constinit thread_local unsigned checkedMoment = 0;
alignas(64) constinit std::atomic<unsigned> currentMoment{0};

static std::atomic<bool> isMomentAwaited{false};

/// Each moment wakes a thread, which takes some 20 us in a virtual machine. With moments of 1 ms, small requests would
/// take a tenth more processor time.
static void countMoments()
{
    pthread_setname_np(pthread_self(), "Moments");
    for (;; ++currentMoment) {
        isMomentAwaited.wait(false);
        isMomentAwaited = false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

void awaitNextMoment()
{
    try {
        [[maybe_unused]] static const bool isCounted = (std::thread(countMoments).detach(), true);
    } catch (const std::exception &) { // there is no thread or memory left: the next run tries it again
        return;
    }
    if (!isMomentAwaited.load(std::memory_order_relaxed)) {
        isMomentAwaited = true;
        isMomentAwaited.notify_one();
    }
}

void checkRunInNewMoment()
{
    checkedMoment = currentMoment.load(std::memory_order_relaxed);
    awaitNextMoment();
    checkRun();
}
