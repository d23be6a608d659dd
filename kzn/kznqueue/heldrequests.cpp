#include "kzn/kznqueue/heldrequests.h"

#include "kzn/kznqueue/workqueue.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"

static constexpr unsigned quietTicks = 200; // waking this thread costs the caller more than many looks cost here
static constexpr uint64_t graceNs = 300000;

void HeldRequestWatch::stop()
{
    stopped = true;
    wake.signal();
    join();
}

int HeldRequestWatch::run()
{
    for (;;) {
        wake.wait();
        if (stopped)
            return 0;
        watch();
    }
}

void HeldRequestWatch::watch()
{
    for (unsigned quiet = 0; !stopped;) {
        sleepMs(1);
        handOver();
        quiet = recent.exchange(false) ? 0 : quiet + 1;
        if (quiet < quietTicks)
            continue;
        watching = false;
        // A request that was held before `watching` was set has not signalled.
        if (!recent || watching.exchange(true))
            return;
        quiet = 0;
    }
}

void HeldRequestWatch::handOver()
{
    try {
        receivers.takeHeld(nsTick() - graceNs, taken);
        for (; !taken.empty(); taken.pop_back())
            taken.back().queue->enqueue(taken.back().packet.getLink(), 0);
    } catch (...) { // the next look comes soon
        logCaught("Cannot give a request to the workers");
        recent = true;
    }
}
