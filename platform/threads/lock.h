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

// Clang proves of a member marked GUARDED_BY(lock) that it is only used under that lock; ./test has it look.
#if defined(__clang__)
#define LOCK_ATTRIBUTE(x) __attribute__((x))
#else
#define LOCK_ATTRIBUTE(x)
#endif
#define GUARDED_BY(lock) LOCK_ATTRIBUTE(guarded_by(lock))
#define NEEDS_LOCK(...) LOCK_ATTRIBUTE(exclusive_locks_required(__VA_ARGS__)) // of a function: its caller holds it
#define TAKES_LOCK(...) LOCK_ATTRIBUTE(acquire_capability(__VA_ARGS__))       // ... and keeps it
#define LEAVES_LOCK(...) LOCK_ATTRIBUTE(release_capability(__VA_ARGS__))
#define TRIES_LOCK LOCK_ATTRIBUTE(try_acquire_capability(true))
#define UNCHECKED_LOCKS LOCK_ATTRIBUTE(no_thread_safety_analysis) // of one that clang cannot follow

/// Every time-out is in ms; 0 looks without waiting.
constexpr unsigned WAIT_FOREVER = 0xFFFFFFFF;

/// Who holds a mutex, which only a debug build knows: a thread that enters again what it holds would wait for ever, so
/// the process ends there.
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

/// The system's mutex, the only kind that a Condition works with.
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

/// Where threads sleep until what a mutex guards has changed. They hold it, and leave it for that time.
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
    /// False: time is up.
    bool wait(Mutex &held, unsigned ms) NEEDS_LOCK(held)
    {
        Held block(held);
        return wait_for(block, std::chrono::milliseconds(ms)) == std::cv_status::no_timeout;
    }
    /// Until `isReady` holds. False: it does not, and time is up. As a lambda it says itself what it needs:
    /// `[this]() NEEDS_LOCK(lock) { return ended; }`.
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

/// A mutex for the many locks that nobody else wants: taking and leaving it free is one instruction each, without a
/// call.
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
        isWanted // held, and somebody may sleep
    };
    void wait();
    void wake();

    std::atomic<State> state{isFree};
    [[no_unique_address]] MutexHolder holder;
};

/// A mutex that its holder may enter again; it is free once every enter has had its leave.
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
        // Whoever tries expects others, so this does not look before it writes: that would fetch the line twice.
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
    /// Only the calling thread itself can have stored its own id, so a relaxed look is enough.
    bool isMine() const { return holder.load(std::memory_order_relaxed) == pthread_self(); }

    BriefMutex mutex;
    unsigned depth = 0; // the holder's
    std::atomic<pthread_t> holder{0};
};

/// Holds one of these locks to its end, but for the time between a leave and an enter.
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

/// Leaves a lock that the caller holds exactly once, and takes it again at the end.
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

/// Many readers or one writer. A waiting writer goes before new readers, but a thread that reads already is always let
/// in again. Asking to write while reading is an assertion failure; the writer may take the lock again for either.
/// What a thread has taken it gives back itself.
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

    std::atomic<uint32_t> state{0}; // number of reading threads, and a high bit while a writer waits or writes
    std::mutex writers;             // held by the one writer
    std::atomic<pthread_t> writer{0};
    unsigned writerDepth = 0; // the writer's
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
    BriefMutex lock;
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
    mutable BriefMutex lock;
    QueueOf<T> queue GUARDED_BY(lock);
};

using SafeRowQueue = SafeQueueOf<const void>;
