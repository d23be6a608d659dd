#pragma once

#include "platform/core/containers.h"
#include "platform/core/error.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <pthread.h>
#include <type_traits>

// Clang checks that a member marked GUARDED_BY(lock) is only used while that lock is held. ./test runs this check.
#if defined(__clang__)
#define LOCK_ATTRIBUTE(x) __attribute__((x))
#else
#define LOCK_ATTRIBUTE(x)
#endif
#define GUARDED_BY(lock) LOCK_ATTRIBUTE(guarded_by(lock))
/// Marks a function whose caller has to hold the lock.
#define NEEDS_LOCK(...) LOCK_ATTRIBUTE(exclusive_locks_required(__VA_ARGS__))
/// Marks a function that takes the lock and keeps it.
#define TAKES_LOCK(...) LOCK_ATTRIBUTE(acquire_capability(__VA_ARGS__))
#define LEAVES_LOCK(...) LOCK_ATTRIBUTE(release_capability(__VA_ARGS__))
#define TRIES_LOCK LOCK_ATTRIBUTE(try_acquire_capability(true))
#define UNCHECKED_LOCKS LOCK_ATTRIBUTE(no_thread_safety_analysis) // marks a function that clang cannot check

/// All time-outs are in ms. 0 means not to wait.
constexpr unsigned WAIT_FOREVER = 0xFFFFFFFF;

/// Knows in a debug build which thread holds a mutex. A thread that takes a mutex which it already holds would wait for
/// ever, so a debug build ends the process there.
class MutexHolder
{
public:
#ifdef QUIRN_DEBUG
    void expectOther() const
    {
        if (holder.load(std::memory_order_relaxed) == pthread_self())
            endProcess();
    }
    void set() { holder.store(pthread_self(), std::memory_order_relaxed); }
    void clear() { holder.store(0, std::memory_order_relaxed); }

private:
    [[noreturn]] static void endProcess();

    std::atomic<pthread_t> holder{0};
#else
    void expectOther() const {}
    void set() {}
    void clear() {}
#endif
};

/// The system's mutex. Condition works only with this kind.
class LOCK_ATTRIBUTE(capability("mutex")) Mutex
{
public:
    constexpr Mutex() = default;
    void enter() TAKES_LOCK()
    {
        holder.expectOther();
        mutex.lock();
        holder.set();
    }
    bool tryEnter() TRIES_LOCK
    {
        if (!mutex.try_lock())
            return false;
        holder.set();
        return true;
    }
    void leave() LEAVES_LOCK()
    {
        holder.clear();
        mutex.unlock();
    }

private:
    friend class Condition;
    std::mutex mutex;
    [[no_unique_address]] MutexHolder holder;
};

/// Lets threads sleep until something that a mutex guards has changed. They must hold the mutex. It is released while
/// they sleep.
class Condition : private std::condition_variable
{
public:
    using std::condition_variable::notify_all;
    using std::condition_variable::notify_one;

    void wait(Mutex &held) NEEDS_LOCK(held)
    {
        Held block(held);
        std::condition_variable::wait(block);
    }
    /// Returns false if the time is up.
    bool wait(Mutex &held, unsigned ms) NEEDS_LOCK(held) { return wait(held, std::chrono::milliseconds(ms)); }
    bool wait(Mutex &held, std::chrono::microseconds time) NEEDS_LOCK(held)
    {
        Held block(held);
        return wait_for(block, time) == std::cv_status::no_timeout;
    }
    /// Waits until `isReady` returns true. Returns false if it does not within `ms`. A lambda has to name the lock that
    /// it needs: `[this]() NEEDS_LOCK(lock) { return ended; }`.
    template <class IsReady> bool wait(Mutex &held, unsigned ms, IsReady isReady) NEEDS_LOCK(held)
    {
        Held block(held);
        if (ms != WAIT_FOREVER)
            return wait_for(block, std::chrono::milliseconds(ms), isReady);
        std::condition_variable::wait(block, isReady);
        return true;
    }

private:
    struct Held : std::unique_lock<std::mutex>
    {
        explicit Held(Mutex &held) : unique_lock(held.mutex, std::adopt_lock), holder(held.holder) { holder.clear(); }
        ~Held()
        {
            release();
            holder.set();
        }
        MutexHolder &holder;
    };
};

/// A mutex for locks that are rarely contended. If it is free, taking and releasing it are one instruction each,
/// without a call.
class LOCK_ATTRIBUTE(capability("mutex")) BriefMutex
{
public:
    constexpr BriefMutex() = default;
    BriefMutex(const BriefMutex &) = delete;
    BriefMutex &operator=(const BriefMutex &) = delete;

    void enter() TAKES_LOCK()
    {
        if (tryEnter())
            return;
        holder.expectOther();
        wait();
        holder.set();
    }
    bool tryEnter() TRIES_LOCK
    {
        State now = isFree;
        if (!state.compare_exchange_strong(now, isHeld, std::memory_order_acquire, std::memory_order_relaxed))
            return false;
        holder.set();
        return true;
    }
    void leave() LEAVES_LOCK()
    {
        holder.clear();
        if (state.exchange(isFree, std::memory_order_release) == isWanted)
            wake();
    }

private:
    enum State : int
    {
        isFree,
        isHeld,
        isWanted // held, and other threads may be sleeping
    };
    void wait();
    void wake();

    std::atomic<State> state{isFree};
    [[no_unique_address]] MutexHolder holder;
};

/// A mutex that its holder may take again. It is free after as many calls of `leave` as of `enter`.
class LOCK_ATTRIBUTE(capability("mutex")) CriticalSection
{
public:
    constexpr CriticalSection() = default;
    CriticalSection(const CriticalSection &) = delete;
    CriticalSection &operator=(const CriticalSection &) = delete;

    void enter() TAKES_LOCK()
    {
        if (!isMine()) {
            mutex.enter();
            holder.store(pthread_self(), std::memory_order_relaxed);
        }
        depth++;
    }
    bool tryEnter() TRIES_LOCK
    {
        // A thread that calls this expects others, so it writes without reading first. Otherwise it would fetch the
        // cache line twice.
        if (mutex.tryEnter())
            holder.store(pthread_self(), std::memory_order_relaxed);
        else if (!isMine())
            return false;
        depth++;
        return true;
    }
    void leave() LEAVES_LOCK()
    {
        if (--depth == 0) {
            holder.store(0, std::memory_order_relaxed);
            mutex.leave();
        }
    }
    bool isHeldOnce() const { return isMine() && depth == 1; }

private:
    /// Relaxed order is sufficient, because only the calling thread itself can have stored its own id.
    bool isMine() const { return holder.load(std::memory_order_relaxed) == pthread_self(); }

    BriefMutex mutex;
    unsigned depth = 0; // only the holder uses it
    std::atomic<pthread_t> holder{0};
};

/// Holds one of these locks until the end of the block, except between a `leave` and the next `enter`.
template <class Lock> class LOCK_ATTRIBUTE(scoped_lockable) LockScope
{
public:
    explicit LockScope(Lock &taken) TAKES_LOCK(taken) : lock(taken) { lock.enter(); }
    ~LockScope() LEAVES_LOCK()
    {
        if (isHeld)
            lock.leave();
    }
    LockScope(const LockScope &) = delete;
    LockScope &operator=(const LockScope &) = delete;

    void enter() TAKES_LOCK()
    {
        lock.enter();
        isHeld = true;
    }
    void leave() LEAVES_LOCK()
    {
        isHeld = false;
        lock.leave();
    }

private:
    Lock &lock;
    bool isHeld = true;
};

/// Releases a lock that the caller holds exactly once, and takes it again at the end of the block.
template <class Lock> class LOCK_ATTRIBUTE(scoped_lockable) UnlockScope
{
public:
    explicit UnlockScope(Lock &left) LEAVES_LOCK(left) : lock(left)
    {
        if constexpr (std::is_same_v<Lock, CriticalSection>)
            REQUIRE(lock.isHeldOnce());
        lock.leave();
    }
    ~UnlockScope() LEAVES_LOCK() { lock.enter(); }
    UnlockScope(const UnlockScope &) = delete;
    UnlockScope &operator=(const UnlockScope &) = delete;

private:
    Lock &lock;
};

/// A lock for many readers or one writer. New readers have to wait for a waiting writer, but a thread that is already
/// reading can always take the lock again. Asking to write while reading is an assertion failure. The writer may take
/// the lock again, for reading or writing. Each thread has to release what it has taken.
class LOCK_ATTRIBUTE(capability("mutex")) ReadWriteLock
{
public:
    constexpr ReadWriteLock() = default;
    ReadWriteLock(const ReadWriteLock &) = delete;
    ReadWriteLock &operator=(const ReadWriteLock &) = delete;

    void lockRead() LOCK_ATTRIBUTE(acquire_shared_capability());
    void unlockRead() LOCK_ATTRIBUTE(release_shared_capability());
    void lockWrite() TAKES_LOCK();
    void unlockWrite() LEAVES_LOCK();

private:
    bool isWriter() const { return writer.load(std::memory_order_relaxed) == pthread_self(); }

    std::atomic<uint32_t> state{0}; // the number of reading threads, plus a high bit while a writer waits or writes
    std::mutex writers;             // held by the current writer
    std::atomic<pthread_t> writer{0};
    unsigned writerDepth = 0; // only the writer uses it
};

class LOCK_ATTRIBUTE(scoped_lockable) ReadLockScope
{
public:
    explicit ReadLockScope(ReadWriteLock &taken) LOCK_ATTRIBUTE(acquire_shared_capability(taken)) : lock(taken)
    {
        lock.lockRead();
    }
    ~ReadLockScope() LEAVES_LOCK() { lock.unlockRead(); }
    ReadLockScope(const ReadLockScope &) = delete;
    ReadLockScope &operator=(const ReadLockScope &) = delete;

private:
    ReadWriteLock &lock;
};

class LOCK_ATTRIBUTE(scoped_lockable) WriteLockScope
{
public:
    explicit WriteLockScope(ReadWriteLock &taken) TAKES_LOCK(taken) : lock(taken) { lock.lockWrite(); }
    ~WriteLockScope() LEAVES_LOCK() { lock.unlockWrite(); }
    WriteLockScope(const WriteLockScope &) = delete;
    WriteLockScope &operator=(const WriteLockScope &) = delete;

private:
    ReadWriteLock &lock;
};

/// Holds one object, which is created when it is first requested. It never destroys the object. To destroy it, call
/// `detach` and release the result.
template <class T> class Singleton
{
public:
    constexpr Singleton() = default;

    /// Returns a borrowed pointer, or null if the object was not created yet.
    T *query() const { return instance.load(std::memory_order_acquire); }

    /// Creates the object if there is none. If `make` throws, the next call tries again.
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

    /// Removes the object and returns it. A new object can be created afterwards.
    T *detach() { return instance.exchange(nullptr, std::memory_order_acq_rel); }

private:
    std::atomic<T *> instance{nullptr};
    BriefMutex lock;
};

/// A queue of borrowed pointers that takes its own lock in each call. Null is a valid entry. To find out whether the
/// queue is empty, use ordinality() or dequeue(entry).
template <class T> class SafeQueueOf
{
public:
    void enqueue(T *entry)
    {
        LockScope block(lock);
        queue.enqueue(entry);
    }
    T *dequeue()
    {
        LockScope block(lock);
        return queue.dequeue();
    }
    /// Returns false if the queue is empty.
    bool dequeue(T *&entry)
    {
        LockScope block(lock);
        if (!queue.ordinality())
            return false;
        entry = queue.dequeue();
        return true;
    }
    unsigned ordinality() const
    {
        LockScope block(lock);
        return queue.ordinality();
    }

private:
    mutable BriefMutex lock;
    QueueOf<T> queue GUARDED_BY(lock);
};
