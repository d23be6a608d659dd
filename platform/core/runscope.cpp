#include "platform/core/runscope.h"

#include <chrono>
#include <thread>

static constexpr unsigned stepsBetweenChecks = 256;

constinit thread_local IRunCheck *currentRun = nullptr;
constinit thread_local unsigned stepsUntilCheck = stepsBetweenChecks;
constinit thread_local unsigned checkedMoment = 0;
alignas(64) constinit std::atomic<unsigned> currentMoment{0};

void countMoments()
{
    static const bool isCounted = [] {
        try {
            std::thread([] {
                for (;; ++currentMoment)
                    std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }).detach();
            return true;
        } catch (...) { // the system has no thread left: slow steps are noticed later
            return false;
        }
    }();
    (void)isCounted;
}

void checkRunAfterSteps()
{
    stepsUntilCheck = stepsBetweenChecks;
    checkedMoment = currentMoment.load(std::memory_order_relaxed);
    checkRun();
}
