#include "platform/core/runscope.h"

static constexpr unsigned stepsBetweenChecks = 256;

constinit thread_local IRunCheck *currentRun = nullptr;
constinit thread_local unsigned stepsUntilCheck = stepsBetweenChecks;

void checkRunAfterSteps()
{
    stepsUntilCheck = stepsBetweenChecks;
    checkRun();
}
