#pragma once

#include "platform/core/containers.h"
#include "platform/core/error.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <pthread.h>

// Clang proves of a member marked GUARDED_BY(lock) that it is only used under that lock (-Wthread-safety).
#if defined(__clang__)
#define LOCK_ATTRIBUTE(x) __attribute__((x))
#else
#define LOCK_ATTRIBUTE(x)
#endif
#define GUARDED_BY(lock) LOCK_ATTRIBUTE(guarded_by(lock))
#define NEEDS_LOCK(...) LOCK_ATTRIBUTE(exclusive_locks_required(__VA_ARGS__)) // of a function: its caller holds it
#define UNCHECKED_LOCKS LOCK_ATTRIBUTE(no_thread_safety_analysis)             // of one that clang cannot follow

/// A mutex for the many locks that nobody else wants: taking and leaving it free is one instruction each, without a
/// call.
class BriefMutex
{
public:
    constexpr BriefMutex() = default;
    BriefMutex(const BriefMutex &) = delete;
    BriefMutex &operator=(const BriefMutex &) = delete;

    void lock()
    {
        if (!try_lock())
            wait();
    }
    bool try_lock()
    {
        State now = isFree;
        return state.compare_exchange_strong(now, isHeld, std::memory_order_acquire, std::memory_order_relaxed);
    }
    void unlock()
    {
        if (state.exchange(isFree, std::memory_order_release) == isWanted)
            wake();
    }

private:
    enum State : int
    {
        isFree,
        isHeld,
        isWanted // held, and somebody may sleep
    };
    void wait();
    void wake();

    std::atomic<State> state{isFree};
};

/// A mutex that its holder may enter again; it is free once every enter has had its leave.
class LOCK_ATTRIBUTE(capability("mutex")) CriticalSection
{
public:
    constexpr CriticalSection() = default;
    CriticalSection(const CriticalSection &) = delete;
    CriticalSection &operator=(const CriticalSection &) = delete;

    void enter() LOCK_ATTRIBUTE(acquire_capability()) UNCHECKED_LOCKS
    {
        if (!isMine()) {
            mutex.lock();
            holder.store(pthread_self(), std::memory_order_relaxed);
        }
        depth++;
    }
    bool tryEnter() LOCK_ATTRIBUTE(try_acquire_capability(true)) UNCHECKED_LOCKS
    {
        // Whoever tries expects others, so this does not look before it writes: that would fetch the line twice.
        if (mutex.try_lock())
            holder.store(pthread_self(), std::memory_order_relaxed);
        else if (!isMine())
            return false;
        depth++;
        return true;
    }
    void leave() LOCK_ATTRIBUTE(release_capability()) UNCHECKED_LOCKS
    {
        if (--depth == 0) {
            holder.store(0, std::memory_order_relaxed);
            mutex.unlock();
        }
    }
    bool isHeldOnce() const { return isMine() && depth == 1; }

private:
    /// Only the calling thread itself can have stored its own id, so a relaxed look is enough.
    bool isMine() const { return holder.load(std::memory_order_relaxed) == pthread_self(); }

    BriefMutex mutex;
    unsigned depth = 0; // the holder's
    std::atomic<pthread_t> holder{0};
};

class LOCK_ATTRIBUTE(scoped_lockable) LockScope
{
public:
    explicit LockScope(CriticalSection &section) LOCK_ATTRIBUTE(acquire_capability(section)) : lock(section)
    {
        lock.enter();
    }
    ~LockScope() LOCK_ATTRIBUTE(release_capability()) { lock.leave(); }
    LockScope(const LockScope &) = delete;
    LockScope &operator=(const LockScope &) = delete;

private:
    CriticalSection &lock;
};

/// Leaves a lock that the caller holds exactly once, and takes it again at the end.
class LOCK_ATTRIBUTE(scoped_lockable) UnlockScope
{
public:
    explicit UnlockScope(CriticalSection &section) LOCK_ATTRIBUTE(release_capability(section)) : lock(section)
    {
        REQUIRE(lock.isHeldOnce());
        lock.leave();
    }
    ~UnlockScope() LOCK_ATTRIBUTE(release_capability()) { lock.enter(); }
    UnlockScope(const UnlockScope &) = delete;
    UnlockScope &operator=(const UnlockScope &) = delete;

private:
    CriticalSection &lock;
};

/// Many readers or one writer. A waiting writer goes before new readers, but a thread that reads already is always let
/// in again. Asking to write while reading is an assertion failure; the writer may take the lock again for either.
/// What a thread has taken it gives back itself.
class ReadWriteLock
{
public:
    constexpr ReadWriteLock() = default;
    ReadWriteLock(const ReadWriteLock &) = delete;
    ReadWriteLock &operator=(const ReadWriteLock &) = delete;

    void lockRead();
    void unlockRead();
    void lockWrite();
    void unlockWrite();

private:
    bool isWriter() const { return writer.load(std::memory_order_relaxed) == pthread_self(); }

    std::atomic<uint32_t> state{0}; // number of reading threads, and a high bit while a writer waits or writes
    std::mutex writers;             // held by the one writer
    std::atomic<pthread_t> writer{0};
    unsigned writerDepth = 0; // the writer's
};

class ReadLockScope
{
public:
    explicit ReadLockScope(ReadWriteLock &taken) : lock(taken) { lock.lockRead(); }
    ~ReadLockScope() { lock.unlockRead(); }
    ReadLockScope(const ReadLockScope &) = delete;
    ReadLockScope &operator=(const ReadLockScope &) = delete;

private:
    ReadWriteLock &lock;
};

class WriteLockScope
{
public:
    explicit WriteLockScope(ReadWriteLock &taken) : lock(taken) { lock.lockWrite(); }
    ~WriteLockScope() { lock.unlockWrite(); }
    WriteLockScope(const WriteLockScope &) = delete;
    WriteLockScope &operator=(const WriteLockScope &) = delete;

private:
    ReadWriteLock &lock;
};

/// Holds one object that is made when first asked for. It never destroys it: who needs that detaches it.
template <class T> class Singleton
{
public:
    constexpr Singleton() = default;

    /// Borrowed; null before the first make.
    T *query() const { return instance.load(std::memory_order_acquire); }

    /// A make that throws leaves the holder empty; the next caller tries again.
    template <class F> T *query(F make)
    {
        if (T *made = query())
            return made;
        LockScope block(lock);
        T *made = query();
        if (!made) {
            made = make();
            instance.store(made, std::memory_order_release);
        }
        return made;
    }

    /// Takes the object out; the holder may be filled again.
    T *detach() { return instance.exchange(nullptr, std::memory_order_acq_rel); }

private:
    std::atomic<T *> instance{nullptr};
    CriticalSection lock;
};

/// A queue of borrowed pointers with its own lock around each call. Null entries are real ones: whether the queue is
/// empty is told by ordinality() or by dequeue(entry).
template <class T> class SafeQueueOf
{
public:
    void enqueue(T *entry)
    {
        LockScope block(lock);
        queue.enqueue(entry);
    }
    void enqueueHead(T *entry)
    {
        LockScope block(lock);
        queue.enqueueHead(entry);
    }
    T *dequeue()
    {
        LockScope block(lock);
        return queue.dequeue();
    }
    /// False when the queue is empty.
    bool dequeue(T *&entry)
    {
        LockScope block(lock);
        if (!queue.ordinality())
            return false;
        entry = queue.dequeue();
        return true;
    }
    T *item(unsigned fromOldest) const
    {
        LockScope block(lock);
        return queue.item(fromOldest);
    }
    void replace(unsigned fromOldest, T *entry)
    {
        LockScope block(lock);
        queue.replace(fromOldest, entry);
    }
    T *remove(unsigned fromOldest)
    {
        LockScope block(lock);
        return queue.remove(fromOldest);
    }
    unsigned ordinality() const
    {
        LockScope block(lock);
        return queue.ordinality();
    }
    void clear()
    {
        LockScope block(lock);
        queue.clear();
    }

private:
    mutable CriticalSection lock;
    QueueOf<T> queue;
};

using SafeRowQueue = SafeQueueOf<const void>;
