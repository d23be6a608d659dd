#include "platform/web/unfinishedrequest.h"
#include "platform/io/socket.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

class UnfinishedRequests : public testing::Test
{
protected:
    static constexpr uint64_t limit = 10000000;
    static constexpr unsigned length = 1000000;

    UnfinishedRequests() { requestMemory.set(limit); }
    ~UnfinishedRequests() override { requestMemory.set(1 << 30); }
    static void send(UnfinishedRequest &request)
    {
        const std::vector<byte> piece(10000);
        for (unsigned sent = 0; sent < length; sent += unsigned(piece.size()))
            request.append(piece.size(), piece.data());
    }
};

TEST_F(UnfinishedRequests, WhoOnlyAnnouncesMuchKeepsNobodyOut)
{
    std::vector<UnfinishedRequest> greedy;
    EXPECT_EQ(codeOf([&] {
                  for (;;) {
                      greedy.emplace_back().client = 1;
                      greedy.back().begin(length);
                  }
              }),
              3213);
    EXPECT_GT(greedy.size(), 2u);
    UnfinishedRequest honest;
    honest.client = 2;
    honest.begin(length);
    send(honest);
    honest.complete();
    EXPECT_EQ(honest.text.length(), length);
}

TEST_F(UnfinishedRequests, WhoWaitsTooLongForMemoryIsToldSo)
{
    UnfinishedRequest request;
    request.begin(length);
    send(request);
    MemoryRoom others(requestMemory);
    EXPECT_TRUE(others.reserve(limit - 2 * length, limit));
    EXPECT_EQ(codeOf([&] { request.complete(); }), SocketTimeout);
    EXPECT_TRUE(request.pause());
    EXPECT_FALSE(request.mayGoOn());
    request.endPatience();
    EXPECT_EQ(errorOf([&] { request.complete(); }), "3213: Requests take too much memory together: try again later");
}

} // namespace
