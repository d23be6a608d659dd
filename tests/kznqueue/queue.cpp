// A queue of requests that came from other nodes: repeated ones, and those that end before or while they are served.

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/worker.h"
#include "kzn/kznqueue/workqueue.h"
#include "platform/core/clock.h"
#include "tests/kit/agents.h"
#include "tests/kzncontext/support.h"

#include <thread>

namespace {

ISerializedQuirnQueryPacket *makeRequest(unsigned uid, unsigned retries = 0)
{
    QuirnPacketHeader header({TestAgentQuery::hash, 7}, uid, 1, 0);
    header.retries = uint16_t(retries);
    MemoryBuffer bytes(sizeof(header), &header);
    bytes.append(byte(LOGGING_FLAGSPRESENT)).append("test");
    return createSerializedQuirnPacket(bytes);
}

// Differs from the header in makeRequest in the activity id and the last argument. The tests
// expect remove and abort to find the request nevertheless.
QuirnPacketHeader headerOf(unsigned uid) { return {RemoteActivityId{}, uid, 1, 0x8000}; }

class Queue : public testing::Test
{
protected:
    // The worker has to be gone before the members that the agent uses are destroyed.
    ~Queue() override
    {
        queue.stop();
        queue.join();
    }
    // Asks workers until one answers something other than notServed. The callback objects only to
    // a request that runs already while evenRunning is false, which is how a test gets refused.
    CQuirnWorker::Abort abort(unsigned uid, bool evenRunning = true)
    {
        auto result = CQuirnWorker::Abort::notServed;
        queue.forEachWorker([&](CQuirnWorker &worker) {
            result =
                worker.abort(headerOf(uid), [=](const QuirnPacketHeader &, bool runs) { return !runs || evenRunning; });
            return result == CQuirnWorker::Abort::notServed;
        });
        return result;
    }

    Semaphore begun, goOn;
    std::atomic<unsigned> aborted{0};
    // Not atomic: the worker appends before it signals begun, so a test may read this only after
    // waiting for begun.
    std::string served; // "uid:retries " of each
    LocalAgents agents{[this](TestActivity &activity) -> IMessagePacker * {
        served += std::to_string(activity.header().uid) + ":" + std::to_string(activity.header().retries) + " ";
        begun.signal();
        // Waits in short steps, so that an abort is noticed although nobody signals goOn.
        while (!activity.aborted && !goOn.wait(1))
            ;
        aborted += activity.aborted;
        return nullptr;
    }};
    // With one worker, whatever arrives while request 10 is served stays in the queue. Declared
    // last, it is destroyed first, before the semaphores and the agents.
    QuirnQueue queue{1, ""};
};

TEST_F(Queue, HoldsEachRequestOnce)
{
    queue.enqueue(makeRequest(10), 0);
    EXPECT_TRUE(begun.wait(10000));
    queue.enqueueUnique(makeRequest(11), 0, 0);
    queue.enqueueUnique(makeRequest(12), 0, 0);
    queue.enqueueUnique(makeRequest(11, 0x31), 0, 0); // the third agent has failed
    queue.enqueueUnique(makeRequest(13), 0, 0);
    EXPECT_TRUE(queue.remove(headerOf(12)));
    EXPECT_FALSE(queue.remove(headerOf(12)));
    EXPECT_FALSE(queue.remove(headerOf(10)));
    // One signal each for 10, 11 and 13. A fourth begin, of the repeated 11 or the removed 12,
    // would end the wait of 20 below.
    goOn.signal(3);
    EXPECT_TRUE(begun.wait(10000) && begun.wait(10000));
    EXPECT_FALSE(begun.wait(20));
    // The repeat of 11 came with 0x31, which is 49. The waiting request went from 0 to 48, so the
    // lowest bit was not taken over.
    EXPECT_EQ(served, "10:0 11:48 13:0 ");
}

TEST_F(Queue, EndsWhatItServes)
{
    queue.enqueue(makeRequest(10), 0);
    EXPECT_TRUE(begun.wait(10000));
    EXPECT_EQ(abort(11), CQuirnWorker::Abort::notServed);
    EXPECT_EQ(abort(10, false), CQuirnWorker::Abort::refused);
    EXPECT_EQ(aborted, 0u);
    EXPECT_EQ(abort(10), CQuirnWorker::Abort::running);
    // As there is a single worker, the begin of 11 proves that 10 has ended and has been counted
    // in aborted.
    queue.enqueue(makeRequest(11), 0);
    EXPECT_TRUE(begun.wait(10000));
    EXPECT_EQ(aborted, 1u);
    goOn.signal();
}

TEST(QueueThatStops, EndsWorkersThatHaveJustStarted)
{
    for (unsigned round = 0; round < 300; ++round) {
        QuirnQueue queue(8, "");
        std::thread starter([&] { queue.start(); });
        // May come before, during or after start; join has to return in each case.
        queue.stop();
        starter.join();
        queue.join();
    }
}

TEST(Requests, AreSentAgainUntilAcknowledged)
{
    ASSERT_EQ(packetAcknowledgeTimeout, 100u);
    Owned<ISerializedQuirnQueryPacket> request(makeRequest(10));
    Owned<IQuirnQueryPacket> packet(request->deserialize());
    const unsigned sent = msTick();
    EXPECT_FALSE(packet->resendNeeded(sent + 5000)); // not sent yet
    packet->noteTimeSent();
    auto neededAfter = [&](int ms) { return packet->resendNeeded(sent + unsigned(ms)); };
    EXPECT_FALSE(neededAfter(-1));
    EXPECT_FALSE(neededAfter(100));
    // A true answer also doubles the wait from 100 to 200, so the same question for 200 is then
    // answered with false.
    EXPECT_TRUE(neededAfter(5000));
    EXPECT_FALSE(neededAfter(200)); // twice as long for the next
    packet->setAcknowledged();
    EXPECT_FALSE(neededAfter(5000));
    packet->clearAcknowledged(); // its agent went silent
    packet->noteTimeSent();
    // 150 lies between the first wait of 100 and the doubled one of 200, so true shows that the
    // doubling was undone.
    EXPECT_TRUE(packet->resendNeeded(msTick() + 150)); // the first one again
}

TEST(EarlyNotices, AreKeptForAWhile)
{
    IBYTIbuffer notices(2);
    for (unsigned uid : {10, 11, 12})
        notices.add(headerOf(uid), uid == 12 ? 0 : 10000);
    EXPECT_FALSE(notices.find(headerOf(10))); // the oldest made room
    EXPECT_TRUE(notices.find(headerOf(11)));
    sleepMs(2);
    EXPECT_FALSE(notices.find(headerOf(12)));
    EXPECT_FALSE(notices.find(headerOf(0)));
}

} // namespace
