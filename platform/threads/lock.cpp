#include "platform/threads/lock.h"

#include <cstdio>
#include <cstdlib>

#ifdef QUIRN_DEBUG
void MutexHolder::endProcess()
{
    fputs("A thread enters a mutex that it already holds. If this is intended, use a CriticalSection\n", stderr);
    abort();
}
#endif

/// A thread that had to wait takes the lock as `isWanted`, because other threads may still be waiting.
void BriefMutex::wait()
{
    while (state.exchange(isWanted, std::memory_order_acquire) != isFree)
        state.wait(isWanted, std::memory_order_relaxed);
}

void BriefMutex::wake() { state.notify_one(); }

// `state` counts the reading threads. A writer first takes `writers`. Then it sets the high bit, which stops new
// readers, and waits until the last reader has left.
static constexpr uint32_t writerBit = 0x80000000;

namespace {
/// The locks that the calling thread is reading, so that it can take them again while a writer waits. This is a plain
/// array, because locks are used even after the thread-local objects were destroyed.
struct ReadHold
{
    const ReadWriteLock *lock;
    unsigned depth;
};
} // namespace
static constexpr unsigned maxReadHolds = 32;
static thread_local ReadHold readHolds[maxReadHolds];
static thread_local unsigned numReadHolds = 0;

static ReadHold *findReadHold(const ReadWriteLock *lock)
{
    for (unsigned i = numReadHolds; i-- > 0;)
        if (readHolds[i].lock == lock)
            return &readHolds[i];
    return nullptr;
}

void ReadWriteLock::lockRead()
{
    if (isWriter()) {
        writerDepth++;
        return;
    }
    if (ReadHold *hold = findReadHold(this)) {
        hold->depth++;
        return;
    }
    REQUIRE(numReadHolds < maxReadHolds);
    uint32_t now = state.load(std::memory_order_relaxed);
    for (;;) {
        if (now & writerBit) {
            state.wait(now, std::memory_order_relaxed);
            now = state.load(std::memory_order_relaxed);
        } else if (state.compare_exchange_weak(now, now + 1, std::memory_order_acquire, std::memory_order_relaxed)) {
            break;
        }
    }
    readHolds[numReadHolds++] = {this, 1};
}

void ReadWriteLock::unlockRead()
{
    if (isWriter()) {
        unlockWrite();
        return;
    }
    ReadHold *hold = findReadHold(this);
    REQUIRE(hold != nullptr);
    if (--hold->depth)
        return;
    *hold = readHolds[--numReadHolds];
    if (state.fetch_sub(1, std::memory_order_release) == (writerBit | 1))
        state.notify_all();
}

void ReadWriteLock::lockWrite()
{
    if (isWriter()) {
        writerDepth++;
        return;
    }
    REQUIRE(findReadHold(this) == nullptr);
    writers.lock();
    uint32_t now = state.fetch_or(writerBit, std::memory_order_acquire) | writerBit;
    while (now != writerBit) {
        state.wait(now, std::memory_order_acquire);
        now = state.load(std::memory_order_acquire);
    }
    writer.store(pthread_self(), std::memory_order_relaxed);
    writerDepth = 1;
}

void ReadWriteLock::unlockWrite()
{
    REQUIRE(isWriter());
    if (--writerDepth)
        return;
    writer.store(0, std::memory_order_relaxed);
    state.store(0, std::memory_order_release);
    state.notify_all();
    writers.unlock();
}
