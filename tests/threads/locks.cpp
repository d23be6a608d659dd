/*
 * Tests the locks, the condition, the singleton holder and the queue, with real threads wherever
 * exclusion or waiting matters. Several tests let their threads change plain integers under a
 * lock, so that a lock admitting two at once would show as a wrong total. The threads are joined
 * before such results are read. A lost wake-up does not fail an expectation; it leaves a join
 * waiting for ever.
 */
#include "platform/threads/lock.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

TEST(CriticalSection, ExcludesOthersUntilTheLastLeave)
{
    CriticalSection lock;
    // The attempt needs a thread of its own, because the caller may hold the lock and could then
    // enter it again. The join comes before the return, so reading the result needs no other
    // protection, and a successful attempt leaves again at once.
    auto othersGetIn = [&] {
        bool in = false;
        std::thread([&] {
            in = lock.tryEnter();
            if (in)
                lock.leave();
        }).join();
        return in;
    };
    lock.enter();
    {
        // The same thread enters a second time. The depth goes from 1 to 2, back to 1 at the
        // closing brace and to 0 at leave(), so only the last of the three attempts may succeed.
        LockScope again(lock);
        EXPECT_FALSE(othersGetIn());
    }
    EXPECT_FALSE(othersGetIn());
    lock.leave();
    EXPECT_TRUE(othersGetIn());
}

TEST(CriticalSection, WakesEveryWaiter)
{
    CriticalSection lock;
    int entered = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&] {
            for (int n = 0; n < 2000; n++) {
                LockScope block(lock);
                // The yield happens while the lock is held, at every eighth entry, which makes
                // 2000 times in 16000 entries.
                if (++entered % 8 == 0)
                    std::this_thread::yield(); // so that others fall asleep
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(entered, 8 * 2000);
}

TEST(BriefMutex, LetsEverybodyInSoonWhoWantsItWhileItIsLeft)
{
    BriefMutex lock;
    int entered = 0;
    std::vector<std::thread> threads;
    const auto begun = std::chrono::steady_clock::now();
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&, i] {
            for (int n = 0; n < 100000; n++) {
                LockScope block(lock);
                ++entered;
                // Holds the lock for 0 to 49 empty steps: n = 48 with i = 3 gives 51 % 50 = 1. The
                // fence emits no instruction but keeps the compiler from removing the loop.
                for (int pause = (n + i) % 50; pause; --pause)
                    std::atomic_signal_fence(std::memory_order_seq_cst);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(entered, 4 * 100000);
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(5));
}

TEST(UnlockScope, LeavesALockHeldOnceAndRefusesOthers)
{
    CriticalSection lock;
    LockScope held(lock);
    {
        // Gives up the lock for this scope. The thread below could not enter otherwise, and its
        // join would never return. The lock is held again after the closing brace.
        UnlockScope free(lock);
        std::thread([&] { LockScope block(lock); }).join();
    }
    LockScope twice(lock);
    // The lock is now held twice, so giving it up once would not let others in, and the
    // constructor throws. The error comes as a pointer and has to be released, so an int is thrown
    // on in its place for the macro to match.
    EXPECT_THROW(
        try { UnlockScope free(lock); } catch (IException *e) {
            e->Release();
            throw 1;
        },
        int);
}

TEST(Condition, WaitsWithoutTheLockAndComesBackWithIt)
{
    Mutex lock;
    Condition changed;
    bool isSet = false;
    LockScope block(lock);
    EXPECT_FALSE(changed.wait(lock, 10, [&] { return isSet; }));
    // This thread cannot get past its LockScope until the wait below gives the lock up. The
    // notification therefore cannot come before the wait and be missed.
    std::thread other([&] {
        LockScope theirs(lock);
        isSet = true;
        changed.notify_all();
    });
    EXPECT_TRUE(changed.wait(lock, WAIT_FOREVER, [&] { return isSet; }));
    other.join();
    // Even when the predicate throws, the wait has to come back with the lock held, since the
    // LockScope will still leave it. The next line checks that from another thread.
    EXPECT_THROW(changed.wait(lock, 10, []() -> bool { throw 1; }), int);
    std::thread([&] { EXPECT_FALSE(lock.tryEnter()); }).join();
}

TEST(ReadWriteLock, KeepsReadersAndWritersApart)
{
    ReadWriteLock lock;
    int left = 0, right = 0;
    std::atomic<bool> torn{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; i++)
        threads.emplace_back([&, i] {
            for (int n = 0; n < 3000; n++) {
                if (i < 2) {
                    WriteLockScope write(lock);
                    // A writer may read inside its own write; if it could not, it would block
                    // itself here.
                    ReadLockScope inside(lock);
                    // Both counters change under one write lock, so a reader that finds them
                    // different has been let in halfway. Two writers with 3000 rounds each make
                    // 6000.
                    left++;
                    right++;
                } else {
                    ReadLockScope read(lock);
                    torn = torn || left != right;
                }
            }
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_FALSE(torn);
    EXPECT_EQ(left, 6000);
}

TEST(ReadWriteLock, WaitingWriterStopsNewReadersButNotPresentOnes)
{
    ReadWriteLock lock;
    std::atomic<bool> isWritten{false};
    std::atomic<unsigned> reads{0};
    lock.lockRead();
    std::thread reader([&] {
        while (!isWritten) {
            ReadLockScope read(lock);
            reads++;
        }
    });
    // The reader must have been in at least once, beside the read lock held here, before the
    // writer arrives.
    while (!reads)
        std::this_thread::yield();
    std::thread writer([&] {
        WriteLockScope write(lock);
        isWritten = true;
    });
    // The count stands still for 50 ms only when the reader is kept out, which shows that the
    // writer is waiting.
    for (unsigned seen = 0; seen != reads;) { // for ever, if the reader were let in
        seen = reads;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    lock.lockRead(); // would never return if the writer went first
    EXPECT_FALSE(isWritten);
    lock.unlockRead();
    // The second unlock matches the first lockRead(). Only now can the writer enter and set the
    // flag that ends the reader's loop.
    lock.unlockRead();
    writer.join();
    reader.join();
}

TEST(Singleton, IsMadeOnceAndAgainAfterAFailure)
{
    static Singleton<int> holder;
    EXPECT_EQ(holder.query(), nullptr);
    // A maker that throws leaves the holder empty, so the threads below can still have the value
    // made.
    EXPECT_THROW(holder.query([]() -> int * { throw 1; }), int);
    std::atomic<int> made{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            EXPECT_EQ(*holder.query([&] {
                made++;
                return new int(7);
            }),
                      7);
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(made, 1);
    // detach() hands the object over to the caller, who deletes it, and leaves the holder empty.
    delete holder.detach();
    EXPECT_EQ(holder.query(), nullptr);
}

TEST(SafeQueue, TellsNullEntriesFromEmpty)
{
    SafeQueueOf<const void> queue;
    // Starts as something other than null, so that the null seen below must have come from the
    // queue. Only the result of dequeue() tells a null entry from an empty queue.
    const void *row = &queue;
    queue.enqueue(nullptr);
    EXPECT_TRUE(queue.dequeue(row));
    EXPECT_EQ(row, nullptr);
    EXPECT_FALSE(queue.dequeue(row));
}
