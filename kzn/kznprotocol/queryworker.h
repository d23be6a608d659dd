#pragma once

#include "platform/core/clock.h"
#include "platform/observe/log.h"
#include "platform/threads/pool.h"

#include <ctime>

/// A thread of a listener's pool that runs a query, whether it came from a client or a queue.
class ProtocolQueryWorker : public CInterfaceOf<IPooledThread>
{
public:
    void init(void *) override { noteStart(); }
    bool canReuse() const override { return true; }
    bool stop() override // a query that has begun is answered
    {
        if (traceLevel)
            DBGLOG("QuirnQueryWorker thread stop requested with query active - ignoring");
        return true;
    }

protected:
    void noteStart(uint64_t agoNs = 0)
    {
        startNs = nsTick() - agoNs;
        startTime = time(nullptr);
    }

    uint64_t startNs = nsTick(); // start of the request
    time_t startTime = time(nullptr);
};
