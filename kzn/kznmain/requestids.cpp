#include "kzn/kznmain/requestids.h"
#include <atomic>

static std::atomic<uint32_t> nextRuid{0}, nextInstanceId{0};

uint32_t getNextRuid()
{
    uint32_t id;
    do
        id = ++nextRuid;
    while (id <= 2); // after 2^32 requests they come round again
    return id;
}

uint32_t getNextInstanceId() { return ++nextInstanceId; }

void setStartRuid(unsigned restarts)
{
    nextRuid = restarts << 16;
    nextInstanceId = restarts * 10000;
}
