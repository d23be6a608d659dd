#include "platform/core/runscope.h"

#include <chrono>
#include <pthread.h>
#include <thread>

static constexpr unsigned stepsBetweenChecks = 256;

constinit thread_local IRunCheck *currentRun = nullptr;
constinit thread_local unsigned stepsUntilCheck = stepsBetweenChecks;
constinit thread_local unsigned checkedMoment = 0;
alignas(64) constinit std::atomic<unsigned> currentMoment{0};

static std::atomic<bool> isMomentAwaited{false};

static void countMoments()
{
    pthread_setname_np(pthread_self(), "Moments");
    for (;; ++currentMoment) {
        isMomentAwaited.wait(false);
        isMomentAwaited = false;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

void awaitNextMoment()
{
    static const bool isCounted = [] {
        try {
            std::thread(countMoments).detach();
            return true;
        } catch (...) { // the system has no thread left: slow steps are noticed later
            return false;
        }
    }();
    if (isCounted && !isMomentAwaited.load(std::memory_order_relaxed)) {
        isMomentAwaited = true;
        isMomentAwaited.notify_one();
    }
}

void checkRunAfterSteps()
{
    stepsUntilCheck = stepsBetweenChecks;
    checkedMoment = currentMoment.load(std::memory_order_relaxed);
    awaitNextMoment();
    checkRun();
}
