#include "platform/threads/keptthread.h"
#include "platform/threads/carry.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>
#include <utility>

namespace {
/// The idle threads of the process. There is no upper limit: those who wait for each other each need their own.
class Reserve
{
public:
    std::vector<KeptThread *> take(unsigned wanted)
    {
        std::lock_guard<std::mutex> block(lock);
        auto from = idle.end() - std::min<size_t>(wanted, idle.size());
        std::vector<KeptThread *> taken(from, idle.end());
        idle.erase(from, idle.end());
        return taken;
    }
    /// Room for one more thread, so that none has to find memory to come back.
    void expect()
    {
        std::lock_guard<std::mutex> block(lock);
        idle.reserve(numThreads + 1);
        numThreads++;
    }
    void dontExpect()
    {
        std::lock_guard<std::mutex> block(lock);
        numThreads--;
    }
    void putBack(KeptThread *thread) noexcept
    {
        std::lock_guard<std::mutex> block(lock);
        idle.push_back(thread);
    }
    /// False when somebody has taken it.
    bool forget(KeptThread *thread)
    {
        std::lock_guard<std::mutex> block(lock);
        const bool isIdle = std::erase(idle, thread) != 0;
        numThreads -= isIdle;
        return isIdle;
    }

private:
    std::mutex lock;
    std::vector<KeptThread *> idle;
    size_t numThreads = 0; // busy ones included
};
} // namespace

// Never destroyed: idle threads use it until the process ends.
static Reserve &reserve()
{
    static Reserve &instance = *new Reserve;
    return instance;
}

std::vector<KeptThread *> KeptThread::takeIdle(unsigned wanted) { return reserve().take(wanted); }

KeptThread *KeptThread::make()
{
    std::unique_ptr<KeptThread> thread(new KeptThread);
    reserve().expect();
    try {
        pthread_detach(startSystemThread("kept", 0, [made = thread.get()] { made->live(); }));
    } catch (...) {
        reserve().dontExpect();
        throw;
    }
    return thread.release();
}

KeptThread *KeptThread::take()
{
    std::vector<KeptThread *> idle = takeIdle(1);
    return idle.empty() ? make() : idle.front();
}

void KeptThread::putBack() { reserve().putBack(this); }

void KeptThread::run(const char *newName, std::function<void()> &&newWork,
                     std::function<void()> &&newAfterwards) noexcept
{
    std::lock_guard<std::mutex> block(lock);
    name = {};
    strncpy(name.data(), newName, name.size() - 1);
    sched_getaffinity(0, sizeof(processors), &processors);
    work = std::move(newWork);
    afterwards = std::move(newAfterwards);
    given.notify_one();
}

/// Under the lock.
void KeptThread::adapt()
{
    if (name != shownName)
        pthread_setname_np(pthread_self(), name.data());
    shownName = name;
    if (!CPU_EQUAL(&processors, &ownProcessors))
        sched_setaffinity(0, sizeof(processors), &processors);
    ownProcessors = processors;
}

void KeptThread::live()
{
    constexpr auto idleTime = std::chrono::seconds(10);
    sched_getaffinity(0, sizeof(ownProcessors), &ownProcessors);
    std::unique_lock<std::mutex> block(lock);
    for (;;) {
        if (!given.wait_until(block, std::chrono::steady_clock::now() + idleTime, [this] { return bool(work); })) {
            block.unlock();
            if (reserve().forget(this))
                break;
            block.lock();
            continue;
        }
        adapt();
        std::function<void()> mine = std::exchange(work, nullptr), last = std::exchange(afterwards, nullptr);
        block.unlock();
        mine();
        mine = nullptr;
        reserve().putBack(this);
        last();
        last = nullptr;
        block.lock();
    }
    callThreadTerminationHooks(false);
    delete this;
}
