// Requests to an agent in the same process: who serves them, what comes back, and what ends them.

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/localcollator.h"
#include "kzn/kznqueue/localreplies.h"
#include "platform/core/clock.h"
#include "tests/kit/agents.h"
#include "tests/kit/transport.h"
#include "tests/kzncontext/support.h"

#include <thread>

using testing::HasSubstr;
using namespace std::string_literals;

namespace {

// Fixture for requests that an agent in this process serves, either on the thread that comes for
// the reply or on a worker. Statistics are switched off because they would arrive as a message of
// their own ahead of the rows.
class LocalAgent : public testing::Test
{
protected:
    LocalAgent() { mergeAgentStatistics = false; }
    ~LocalAgent() override
    {
        // Sets back both settings, as some tests leave blockedLocalAgent false.
        mergeAgentStatistics = true;
        blockedLocalAgent = true;
    }

    /// The question, and whether the test's own thread answers it.
    IMessagePacker *tellThread(const TestActivity &activity) const
    {
        const bool mine = std::this_thread::get_id() == reader;
        return activity.answer(activity.question() + (mine ? "-reader" : "-worker"));
    }
    // The thread that constructs the fixture also runs the test, so a handler can compare its own
    // thread with this one.
    const std::thread::id reader = std::this_thread::get_id();
};

TEST_F(LocalAgent, ServesTheFirstRequestOnItsReadersThread)
{
    LocalAgents agents([this](TestActivity &activity) { return tellThread(activity); });
    // On a busy machine this thread may come so late for a reply that a worker was first
    std::string rows;
    // Tries again until this thread was once quick enough; one success in 100 attempts will do.
    for (int attempt = 0; attempt < 100 && rows != "a-reader "; attempt++) {
        Request request;
        request.send("a");
        rows = request.receive().rows;
        // Continuations go to a worker even when the reader comes at once, so this holds in each
        // attempt.
        request.send("b", 1, 1); // a continuation
        EXPECT_EQ(request.receive().rows, "b-worker ");
    }
    EXPECT_EQ(rows, "a-reader ");

    Request request; // more than one at a time
    request.send("c");
    request.send("d");
    // With two requests open, at least one goes to a worker. Which reply comes first is open, so
    // both are joined before the check.
    EXPECT_THAT(request.receive().rows + request.receive().rows, HasSubstr("-worker"));
}

TEST_F(LocalAgent, LeavesToWorkersWhatNobodyComesFor)
{
    Semaphore served;
    LocalAgents agents([&](TestActivity &activity) {
        served.signal();
        return tellThread(activity);
    });
    Request request;
    request.send("a");
    sleepMs(2); // the reader may still come
    // Until this call the request is held back for its reader. The wait below then shows that it
    // was served before anybody asked for the reply.
    QOQ->handOverHeld();
    EXPECT_TRUE(served.wait(10000));
    EXPECT_EQ(request.receive().rows, "a-worker ");
}

TEST_F(LocalAgent, ServesRequestsWithLongRepliesSideBySide)
{
    Semaphore served;
    LocalAgents agents(
        [&](TestActivity &activity) {
            served.signal();
            return tellThread(activity);
        },
        2);
    Request earlier, request;
    earlier.send("a", 1, 1); // a continuation
    EXPECT_EQ(earlier.receive().rows, "a-worker ");
    // Uses up the signal of the continuation, so that the wait below can only be ended by "b" or
    // "c".
    served.wait();
    request.send("b", 1);
    request.send("c", 2);
    // This thread is busy with the semaphore, so whatever signals it runs on a worker. That is
    // "c", while "b" is still held for the reader.
    EXPECT_TRUE(served.wait(10000)) << "while nobody comes for the replies";
    const std::string rows = request.receive().rows + request.receive().rows;
    EXPECT_THAT(rows, HasSubstr("b-reader "));
    EXPECT_THAT(rows, HasSubstr("c-worker "));
}

TEST_F(LocalAgent, LeavesToWorkersWhatHasToWaitForOtherReplies)
{
    LocalAgents agents([this](TestActivity &activity) { return tellThread(activity); });
    Request first, other;
    first.send("a");
    // This thread waits for a request that was never sent and cannot serve "a" meanwhile, so "a"
    // must go to a worker and not stay held until its own reader comes.
    EXPECT_FALSE(other.receiveResult(50)); // none comes
    EXPECT_EQ(first.receive().rows, "a-worker ");
}

TEST_F(LocalAgent, DoesNotServeWhatNobodyWantsAnyMore)
{
    Mutex lock;
    std::string served;
    LocalAgents agents([&](TestActivity &activity) {
        LockScope block(lock);
        served += activity.question();
        return activity.answer("");
    });
    Request stopped, other;
    stopped.send("a");
    // Ends the request while it is still held for its reader. Handing over what is held must then
    // pass over it.
    stopped.replies->interrupt(nullptr);
    sleepMs(2);
    QOQ->handOverHeld();
    // Gives a worker time to serve "a" if it was handed over after all; the result would then be
    // "ab".
    sleepMs(20);
    other.send("b");
    other.receive();
    // Taken because a worker may have written the string.
    LockScope block(lock);
    EXPECT_EQ(served, "b");
}

TEST_F(LocalAgent, ServesARequestForAReaderThatWaitsAlready)
{
    LocalAgents agents([this](TestActivity &activity) { return tellThread(activity); });
    Request request;
    // Sends from another thread while the reader waits already. The reader still has to serve the
    // request itself: tellThread looks at who serves, not at who sent.
    std::thread sender([&] {
        sleepMs(20);
        request.send("a");
    });
    EXPECT_EQ(request.receive().rows, "a-reader ");
    sender.join();
}

TEST_F(LocalAgent, CarriesRowsOfAllSizes)
{
    const unsigned block = quirnmem::DataBlock::dataSize() - 2; // what holds rows
    // A row takes 4 bytes for its length and then its data, so block - 4 fills a block exactly and
    // block - 3 is one byte too long. After block - 8 there are 4 bytes left, just enough for an
    // empty row, and the next one starts a new block. After block - 6 only 2 are left, too few for
    // a length.
    const std::vector<std::vector<unsigned>> replies = {
        {}, {0}, {10, 0, 7}, {block - 4}, {block - 4, 1}, {block - 3, 5}, {block - 8, 0, 0}, {block - 6, 3 * block, 2}};
    for (bool blocked : {true, false}) {
        blockedLocalAgent = blocked;
        // Set before each request and read by the handler that answers it; there is one request at
        // a time.
        const std::vector<unsigned> *sizes = nullptr;
        LocalAgents agents([&](TestActivity &activity) {
            Owned<IMessagePacker> reply(QOQ->createOutputStream(activity.header(), false, activity.logctx));
            unsigned bytes = 0;
            for (unsigned size : *sizes) {
                reply->getBuffer(size + 100, true); // not used after all
                // The letter depends on the size, for instance k for 10 and h for 7, so rows that
                // were mixed up would show.
                TestActivity::putRow(*reply, std::string(size, char('a' + size % 26)));
                bytes += size + 4;
            }
            // Counts what was written, not the larger buffers that were asked for and left.
            EXPECT_EQ(reply->size(), bytes);
            reply->sendMetaInfo("more", 4);
            return reply.detach();
        });
        for (const auto &reply : replies) {
            sizes = &reply;
            std::string rows;
            for (unsigned size : reply)
                rows += std::string(size, char('a' + size % 26)) + " ";
            Request request;
            request.send("");
            Reply received = request.receive();
            EXPECT_EQ(received.rows, rows) << blocked << " " << testing::PrintToString(reply);
            EXPECT_EQ(received.meta, "more");
            // The text has one space per row where the reply has a length of 4 bytes, hence 3 more
            // for each. Sizes 10, 0 and 7 make 20 characters, and 20 + 9 = 29 is 17 bytes of data
            // and 12 of lengths. The 4 is the length of "more".
            EXPECT_EQ(request.replies->queryBytesReceived(), 64 + 4 + rows.size() + 3 * reply.size());
        }
    }
}

TEST_F(LocalAgent, ReadsNothingBeyondAReply)
{
    for (bool blocked : {true, false}) {
        blockedLocalAgent = blocked;
        LocalAgents agents([](TestActivity &activity) { return activity.answer("abc"); });
        Request request;
        request.send("");
        Owned<IMessageResult> result = request.receiveResult();
        Owned<IMessageUnpackCursor> cursor(result->getCursor(request.rowManager.get()));
        result.clear(); // the cursor keeps it
        // The row takes 4 + 3 = 7 bytes, so reading 8 goes one beyond the end and has to throw.
        EXPECT_THAT(errorOf([&] { cursor->getNext(8); }), HasSubstr("1413"));
        cursor.clear();
        // With result and cursor gone, nothing of the reply may be left in the reader's memory.
        EXPECT_FALSE(request.rowManager->hasLiveRows());
    }
}

TEST_F(LocalAgent, ReportsErrors)
{
    LocalAgents agents([](TestActivity &activity) -> IMessagePacker * {
        if (activity.question() == "user")
            throw makeUserError(5, "a < b");
        // After this the handler still goes on to throw 1462, but no reply comes of it, as the
        // last check shows.
        if (activity.question() == "abort")
            activity.abort();
        if (activity.question() == "scarce")
            throwError(MSGAUD_operator, EAGAIN, "no thread");
        if (activity.question() != "other")
            throwError(1462, "gave up");
        throwError(6, "broken");
    });
    struct Case
    {
        const char *question;
        unsigned channel, retries;
        std::string rows;
    };
    // The s suffix keeps the zero byte that ends the text of the exception; the space behind it is
    // what the reader adds to each row. A user error comes back with all bits of retries set, the
    // others with 3, and EAGAIN is reported as 1406.
    for (const Case &c :
         {Case{"user", 1, 0xffff, "<Exception><Code>5</Code><Message>a &lt; b</Message></Exception>\0 "s},
          Case{"scarce", 1, 3, "<Exception><Code>1406</Code><Message>no thread</Message></Exception>\0 "s},
          Case{"other", 1, 3, "<Exception><Code>6</Code><Message>broken</Message></Exception>\0 "s}}) {
        Request request;
        request.send(c.question, c.channel);
        Reply reply = request.receive();
        EXPECT_EQ(reply.activityId, unsigned(QUIRN_EXCEPTION));
        EXPECT_EQ(reply.retries, c.retries);
        EXPECT_EQ(reply.rows, c.rows);
        // The sender's own header stays as it was; the changed retries are in the reply alone.
        EXPECT_EQ(request.header.retries, 0);
    }
    Request request;
    testing::internal::CaptureStderr();
    for (unsigned i = 0; i < 3; ++i) {
        // The agents have channel 1 only. Each of the three requests gets its error, while the log
        // may have the text at most once.
        request.send("", 2); // no such channel
        EXPECT_THAT(request.receive().rows, HasSubstr("<Code>1403</Code><Message>Quirn agent received request for "
                                                      "unregistered query: activityId=7"));
    }
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(log.find("unregistered query"), log.rfind("unregistered query")) << "the same error is logged only once";
    request.send("");
    EXPECT_THAT(request.receive().rows, HasSubstr("gave up")); // nobody would ask again
    request.send("abort");
    EXPECT_FALSE(request.receiveResult(50));
}

TEST_F(LocalAgent, AsksTheServerFromAWorker)
{
    LocalAgents agents([](TestActivity &activity) {
        // Noted before the question is sent, so that an answer cannot come while there is nothing
        // to take it.
        IPendingCallback *callback = QOQ->notePendingCallback(activity.header(), "Some::File");
        QuirnPacketHeader question(activity.header(), QUIRN_FILECALLBACK, 0);
        Owned<IMessagePacker> packer(QOQ->createOutputStream(question, true, activity.logctx));
        packer->flush();
        std::string answer = "none";
        // Catches the interruption, so that the callback is removed on this path, too. The error
        // is added to "none", which gives "none1462: Interrupted" below.
        std::string failure = errorOf([&] {
            if (callback->wait(10000))
                answer.assign(reinterpret_cast<const char *>(callback->queryData().toByteArray()),
                              callback->queryData().length());
        });
        QOQ->removePendingCallback(callback);
        return activity.answer(answer + failure);
    });
    Request request;
    request.send("");
    const QuirnPacketHeader header = request.receiveQuestion();
    EXPECT_EQ(header.activityId, unsigned(QUIRN_FILECALLBACK));
    // An answer is the file's name, a zero byte and the data. The first names another file and the
    // second has no zero byte, so neither may end the wait. The third fits, as case does not
    // count, and the fourth comes too late to replace it.
    for (const std::string &context : {"other::file\0no"s, "no end"s, "some::FILE\0here"s, "some::file\0late"s}) {
        // The header of the question goes in front, which ties the answer to the request that
        // asked.
        MemoryBuffer bytes(sizeof(header), &header);
        bytes.append(context.size(), context.data());
        Owned<IQuirnQueryPacket> packet(createQuirnPacket(bytes));
        QOQ->sendPacket(packet.get(), StringContextLogger());
    }
    EXPECT_EQ(request.receive().rows, "here ");

    request.send("");
    // Ends the wait without an answer, so wait throws and the text stays "none".
    QOQ->sendAbortCallback(request.receiveQuestion(), "some::file", StringContextLogger());
    EXPECT_EQ(request.receive().rows, "none1462: Interrupted ");

    request.send("");
    request.receiveQuestion();
    QOQ->stop();
    EXPECT_EQ(request.receive().rows, "none1462: Interrupted ") << "the node stops";
}

TEST_F(LocalAgent, DiscardsWhatNobodyWaitsFor)
{
    std::string failure;
    Semaphore readerGone, ended;
    LocalAgents agents([&](TestActivity &activity) -> IMessagePacker * {
        readerGone.wait();
        IPendingCallback *callback = QOQ->notePendingCallback(activity.header(), "some::file");
        QuirnPacketHeader question(activity.header(), QUIRN_FILECALLBACK, 0);
        Owned<IMessagePacker> packer(QOQ->createOutputStream(question, true, activity.logctx));
        // The s suffix keeps the zero bytes, at which a plain literal would end.
        TestActivity::putRow(*packer, "\0\0some::file\0"s);
        packer->flush();
        failure = errorOf([&] { callback->wait(10000); });
        QOQ->removePendingCallback(callback);
        ended.signal();
        return activity.answer("ignored");
    });
    Owned<IPacketDiscarder> discarder(createPacketDiscarder());
    {
        Request request;
        // Sent as a continuation, so that a worker takes it at once and it is not held for a
        // reader that never comes. The request ends with this block, before the handler asks its
        // question.
        request.send("", 1, 1);
    }
    readerGone.signal();
    // Waits longer than the 10 seconds of the handler, so that a callback nobody interrupts shows
    // as a missing error and not as a hang. It also makes reading the text safe, since the handler
    // signals after writing it.
    EXPECT_TRUE(ended.wait(20000));
    EXPECT_EQ(failure, "1462: Interrupted");
    discarder->stop();
}

TEST_F(LocalAgent, StopsWorkWhoseReaderIsInterrupted)
{
    Semaphore begun;
    // Needs no lock: it is written only when the handler runs on the reader's thread, which is
    // also the one that reads it.
    bool ended = false;
    LocalAgents agents([&](TestActivity &activity) -> IMessagePacker * {
        begun.signal();
        // A worker was first, so this attempt proves nothing. The handler gives up, and the loop
        // tries again.
        if (std::this_thread::get_id() != reader) {
            activity.logctx.abort();
            return nullptr;
        }
        // Ends only when the interruption from the other thread reaches the activity that the
        // reader is serving.
        while (!activity.aborted)
            sleepMs(1);
        ended = true;
        activity.logctx.noteStatistic(StNumIndexSeeks, 1);
        return nullptr;
    });
    for (int attempt = 0; attempt < 100 && !ended; attempt++) {
        Request request;
        request.send("");
        std::thread other([&] {
            begun.wait();
            // Waits for the handler to begin, so that the work is under way when the reader is
            // interrupted. The reader then gets error 77 from receiveResult.
            request.replies->interrupt(makeError(77, "enough"));
        });
        EXPECT_EQ(codeOf([&] { request.receiveResult(); }), 77);
        EXPECT_FALSE(request.receiveResult(0)); // thrown once
        other.join();
    }
    EXPECT_TRUE(ended);
}

/// Within the process nobody asks again.
TEST_F(LocalAgent, FailsRequestsThatEndWithoutAReply)
{
    // A handler that returns no reply must not leave its reader waiting, so the reader gets an
    // error instead.
    LocalAgents agents([](TestActivity &) { return nullptr; });
    Request request;
    request.send("");
    EXPECT_EQ(codeOf([&] { request.receiveResult(); }), errorOutOfMemory);
}

TEST_F(LocalAgent, FailsReadersThatRepliesAreTooLargeFor)
{
    LocalAgents agents([](TestActivity &activity) { return activity.answer(std::string(6 << 20, 'x')); });
    Request small(4 << 20), large;
    for (Request *request : {&small, &large})
        request->send("");
    // The reply of 6 MB does not fit the 4 MB of the small request. The error comes again at a
    // second try, unlike that of an interruption.
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(errorOf([&] { small.receiveResult(); }), "0: memory limit exceeded");
    // The same reply fits the other request; the extra character is the space behind the row.
    EXPECT_EQ(large.receive().rows.size(), (6u << 20) + 1);
}

TEST_F(LocalAgent, AnswersRepeatedRequestsAtOnce)
{
    LocalAgents agents([](TestActivity &activity) { return activity.answer(activity.question()); });
    Request request;
    request.send("a", 1, 1);
    Owned<IMessageResult> first = request.receiveResult();
    // The first reply is still held, and the last argument marks a repeat. With 1 the agent just
    // says that it is alive, and with 3 it sends nothing.
    request.send("b", 1, 0, 1);
    EXPECT_EQ(request.receive().activityId, unsigned(QUIRN_ALIVE));
    request.send("c", 1, 0, 3);
    EXPECT_FALSE(request.receiveResult(20));
}

TEST_F(LocalAgent, ServesAllChannels)
{
    LocalAgents agents([](TestActivity &activity) { return activity.answer("x"); }, 3);
    Request request;
    request.send("", 0);
    unsigned channels = 0;
    // A request for channel 0 is answered once by each channel. Channels 1, 2 and 3 set the bits 2
    // + 4 + 8 = 14; a channel that answered twice would leave one out.
    for (int i = 0; i < 3; i++)
        channels |= 1u << request.receive().channel;
    EXPECT_EQ(channels, 14u);
}

TEST_F(LocalAgent, LetsAWorkunitsQueryGo)
{
    LocalAgents agents([](TestActivity &activity) { return activity.answer("."); }, 3);
    // The first and the last of the three channels.
    for (unsigned channel : {1, 3})
        EXPECT_TRUE(isUnloadedOnAgents(channel)) << channel;
}

TEST_F(LocalAgent, LendsThePlaceOfAWorkerThatWaits)
{
    LocalAgents agents(
        [](TestActivity &activity) {
            const std::string question = activity.question();
            if (question.empty())
                return activity.answer(".");
            // Each handler sends the rest of the question as a request of its own and waits for
            // it, so four of them wait inside one another for "abcd". Between beginWait and
            // endWait another can use the place of the one that waits. The innermost answers ".",
            // and on the way back each adds its letter, hence ". d c b a ".
            Request nested;
            nested.send(question.substr(1), 1, 1);
            activity.logctx.beginWait();
            std::string rows = nested.receive().rows;
            activity.logctx.endWait();
            return activity.answer(rows + question[0]);
        },
        1, 1);
    Request request;
    for (int i = 0; i < 3; i++) {
        request.send("abcd", 1, 1);
        EXPECT_EQ(request.receive().rows, ". d c b a ");
    }
}

TEST_F(LocalAgent, AddsItsStatisticsToTheReply)
{
    mergeAgentStatistics = true;
    LocalAgents agents([](TestActivity &activity) {
        activity.logctx.noteStatistic(StNumIndexSeeks, 3);
        return activity.answer("x");
    });
    Request request;
    request.send("");
    // With the setting on, the statistics come as a message of their own before the rows.
    EXPECT_EQ(request.receive().activityId, unsigned(QUIRN_TRACEINFO));
    EXPECT_EQ(request.receive().rows, "x ");
}

/// The network's part of a collator. A reply is due at the reader's socket.
class RepliesOfOthers final : public CInterfaceOf<IMessageCollator>
{
public:
    IMessageResult *getNextResult(unsigned, bool &) override { return nullptr; }
    void interrupt(IException *) override {}
    ruid_t queryRUID() const override { return 5; }
    IUdpSocket *openReplySocket() override { return socket.get(); }
    unsigned receiveReplies(unsigned) override
    {
        // Counted to show how often the collator waits here. Returning 0 means that nothing came.
        ++waits;
        sleepMs(2);
        return 0;
    }
    unsigned queryBytesReceived() const override { return 0; }
    unsigned queryDuplicates() const override { return 0; }
    unsigned queryResends() const override { return 0; }

    unsigned waits = 0;

private:
    const Owned<IUdpSocket> socket{createUdpSocket(0)};
};

TEST(LocalCollator, SeesReplyThatComesWhileItHandsRequestsOver)
{
    struct Network : CInterfaceOf<IReceiveManager>
    {
        // Keeps the listener, so that the test can report a reply at a moment of its choosing. The
        // collator gets its own link to the replies.
        IMessageCollator *createMessageCollator(quirnmem::IRowManager *, ruid_t, IReplyListener *reader) override
        {
            listener = reader;
            return linked(replies.get());
        }
        void detachCollator(const IMessageCollator *) override {}
        const Owned<RepliesOfOthers> replies{new RepliesOfOthers};
        IReplyListener *listener = nullptr;
    } network;
    struct Transport : PlainTransport
    {
        explicit Transport(Network &network) : network(network) {}
        IMessagePacker *createOutputStream(const QuirnPacketHeader &, bool, const IQuirnContextLogger &) override
        {
            return nullptr;
        }
        // Called while the collator hands over its requests, just when a reply from the network
        // could be missed between looking for one and waiting.
        void handOverHeld() override { network.listener->repliesArrived(1); }
        Network &network;
    } transport(network);
    Owned<CLocalMessageCollator> collator(new CLocalMessageCollator(nullptr, 5, &network));
    // A reply from within the process is expected, too, but none is ever made.
    EXPECT_TRUE(collator->expectDirectReply(1));
    bool anyActivity;
    EXPECT_FALSE(collator->getNextResult(10000, anyActivity));
    EXPECT_EQ(network.replies->waits, 1); // it does not wait for the other reply
}

/// Readers and workers of many requests at once, while some readers leave early.
TEST_F(LocalAgent, ServesManyAtOnce)
{
    // Eight readers send 300 requests each, with 1, 2 or 3 packets in turn, which makes 600
    // packets per reader. Each fifth request leaves one reply unread, 60 per reader, so 540 are
    // counted for each.
    LocalAgents agents([](TestActivity &activity) { return activity.answer(activity.question()); });
    std::vector<std::thread> readers;
    std::atomic<unsigned> answered{0};
    for (int reader = 0; reader < 8; reader++)
        readers.emplace_back([&] {
            for (unsigned i = 0; i < 300; i++) {
                Request request;
                const unsigned packets = 1 + i % 3;
                // All packets of a request ask the same, so the order of the replies does not
                // matter.
                for (unsigned packet = 0; packet < packets; packet++)
                    request.send(std::to_string(i));
                for (unsigned packet = i % 5 == 0; packet < packets; packet++)
                    answered += request.receive().rows == std::to_string(i) + " ";
            }
        });
    for (auto &reader : readers)
        reader.join();
    EXPECT_EQ(answered, 8u * (600 - 60));
}

} // namespace
