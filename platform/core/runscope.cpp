#include "platform/core/runscope.h"
#include "platform/core/clock.h"

#include <algorithm>
#include <cstdint>

static constexpr unsigned mostSteps = 256;
static constinit thread_local unsigned lastSteps = mostSteps;
static constinit thread_local uint64_t lastCheck = 0; // in cycles

constinit thread_local IRunCheck *currentRun = nullptr;
constinit thread_local unsigned stepsUntilCheck = mostSteps;

/// Slow steps are soon checked one by one, so that a run does not go on for long after its time is up.
void checkRunAfterSteps()
{
    const uint64_t now = cycleCount(), tookCycles = now - std::exchange(lastCheck, now);
    lastSteps = tookCycles > msToCycles(1) ? std::max(lastSteps / 16, 1u) : std::min(lastSteps * 4, mostSteps);
    stepsUntilCheck = lastSteps;
    checkRun();
}
