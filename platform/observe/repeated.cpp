#include "platform/observe/repeated.h"
#include "platform/core/clock.h"
#include "platform/threads/lock.h"

#include <string>
#include <unordered_map>

static constexpr unsigned pauseMs = 600000;

bool isDueAgain(const char *text)
{
    struct Logged
    {
        Mutex lock;
        std::unordered_map<std::string, unsigned> at GUARDED_BY(lock); // when each text last came, from msTick
    };
    static Logged &logged = *new Logged; // never destroyed, because threads may log until the process ends
    const unsigned now = msTick();
    LockScope block(logged.lock);
    std::erase_if(logged.at, [now](const auto &one) { return now - one.second >= pauseMs; });
    return logged.at.insert_or_assign(text, now).second;
}
