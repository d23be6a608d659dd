/*
 * Tests both kinds of semaphore: counting, time limits, and interruption by an error that a
 * waiting thread then throws. The later tests pair two semaphores, one counting items and the
 * other free space or consent, so that producer and consumer drive each other. Error codes serve
 * as evidence of which interrupt a wait has met.
 */
#include "platform/core/text.h"
#include "platform/threads/semaphore.h"
#include "tests/kit/errors.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <vector>

// Gives the code of the error that the wait throws, or 0 when it returns normally, whether
// signalled or timed out.
static int thrownBy(InterruptableSemaphore &semaphore, unsigned ms = WAIT_FOREVER)
{
    return codeOf([&] { semaphore.wait(ms); });
}

TEST(Semaphore, CountsAndTimesOut)
{
    Semaphore semaphore(1);
    EXPECT_TRUE(semaphore.wait(0));
    EXPECT_FALSE(semaphore.wait(0));
    auto before = std::chrono::steady_clock::now();
    EXPECT_FALSE(semaphore.wait(30));
    EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(30));
    semaphore.signal(2);
    semaphore.wait();
    semaphore.wait();
    EXPECT_FALSE(semaphore.wait(0));
}

TEST(Semaphore, MayBeDestroyedByTheWokenThread)
{
    for (int i = 0; i < 500; i++) {
        auto semaphore = std::make_unique<Semaphore>();
        // The thread gets a raw pointer, as the owner is reset while it may still be inside
        // signal(). So signal() must not touch the semaphore once the waiter can go on. The moment
        // is short, hence 500 rounds.
        std::thread signaller([borrowed = semaphore.get()] { borrowed->signal(); });
        semaphore->wait();
        semaphore.reset();
        signaller.join();
    }
}

TEST(InterruptableSemaphore, KeepsTheFirstExceptionForAllWaits)
{
    InterruptableSemaphore semaphore(1);
    std::atomic<int> sum{0};
    // Uses up the initial count, so that the three waiters have nothing to take and can only leave
    // by the interrupt.
    semaphore.wait();
    std::vector<std::thread> waiters;
    for (int i = 0; i < 3; i++)
        waiters.emplace_back([&] { sum += thrownBy(semaphore); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    semaphore.interrupt(makeError(5, "first"));
    semaphore.interrupt(makeError(6, "second"));
    for (auto &waiter : waiters)
        waiter.join();
    // Three waiters with code 5 each. A single one that got the second error would make it 16.
    EXPECT_EQ(sum, 15);
    semaphore.signal();
    EXPECT_EQ(thrownBy(semaphore), 5);    // goes before the count
    EXPECT_EQ(thrownBy(semaphore, 0), 5); // and before a time-out
    // Clears the interrupt as well as setting the count; otherwise the waits below would still
    // throw.
    semaphore.reinitialise(2);
    EXPECT_TRUE(semaphore.wait(0));
    EXPECT_TRUE(semaphore.wait(0));
    EXPECT_FALSE(semaphore.wait(0));
}

TEST(InterruptableSemaphore, ConsumedInterruptIsOneSignal)
{
    InterruptableSemaphore semaphore(2, OnInterrupt::consume);
    semaphore.interrupt(makeError(5, "once"));
    // Only one wait gets the error, and it costs nothing of the count: the two signals given at
    // the start are still there.
    EXPECT_EQ(thrownBy(semaphore), 5);
    EXPECT_TRUE(semaphore.wait(0));
    EXPECT_TRUE(semaphore.wait(0));
    EXPECT_FALSE(semaphore.wait(0));
}

TEST(InterruptableSemaphore, WithoutAReasonThrowsItsOwnKind)
{
    InterruptableSemaphore semaphore;
    semaphore.interrupt();
    try {
        semaphore.wait();
        FAIL();
    } catch (IException *e) {
        Owned<IException> caught(e);
        StringBuffer text;
        EXPECT_NE(dynamic_cast<InterruptedSemaphoreException *>(e), nullptr);
        EXPECT_STREQ(e->errorMessage(text).text(), "Semaphore interrupted");
        EXPECT_EQ(e->errorAudience(), MSGAUD_none);
    }
}

TEST(InterruptableSemaphore, WakesTheConsumerOfManyItemsRarely)
{
    InterruptableSemaphore ready, taken;
    std::thread producer([&] {
        for (int i = 0; i < 20000; ++i)
            ready.signalOneOfMany();
        // Adds no item, but the consumer must learn of everything signalled so far. The producer
        // next waits for taken, which the consumer signals only after all 20000 items, so an item
        // held back here would block both.
        ready.signal(0);
        for (int i = 0; i < 20; ++i) { // these wait for each other
            taken.wait();
            ready.signalOneOfMany();
        }
        taken.wait();
        ready.interrupt(makeError(5, "stop"));
    });
    unsigned numWaits = 0;
    // The sum has to come out exactly: left is unsigned, so taking one too many would wrap it
    // round and the loop would go on.
    for (unsigned left = 20000; left; ++numWaits)
        left -= ready.takeMany();
    // At most 2500 waits, which means 8 or more items for each on average.
    EXPECT_LE(numWaits, 20000 / 8);
    for (int i = 0; i < 20; ++i) {
        taken.signal();
        // The producer sends one item for each signal of taken, so exactly one can be there. It
        // has to arrive without a signal(0) after it.
        EXPECT_EQ(ready.takeMany(), 1u);
    }
    taken.signal();
    EXPECT_EQ(codeOf([&] { ready.takeMany(); }), 5);
    producer.join();
}

TEST(InterruptableSemaphore, HandsRowsFromProducerToConsumerUntilStopped)
{
    for (int round = 0; round < 50; round++) {
        InterruptableSemaphore space(4), ready;
        std::atomic<int> made{0};
        std::thread producer([&] {
            // Runs until the wait throws; the stop code 9 is not 0.
            while (!thrownBy(space)) {
                made++;
                ready.signal();
            }
        });
        for (int i = 0; i < 200; i++) {
            ready.wait();
            space.signal();
        }
        space.interrupt(makeError(9, "stop"));
        producer.join();
        EXPECT_GE(made, 200);
        // Four free places at the start and 200 given back allow 204 items. There may be fewer,
        // because the interrupt goes before places that are still free.
        EXPECT_LE(made, 204);
    }
}
