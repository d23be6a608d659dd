#include "platform/web/memoryroom.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

/// If requests need too much memory, it matters how much a request holds, and how much its client holds with others.
TEST(RequestRoom, RefusesWhoeverHoldsMost)
{
    constexpr uint64_t unit = 100000; // more than is left uncounted
    struct Requests
    {
        uint64_t client;
        unsigned count, size;
    };
    const struct
    {
        std::vector<Requests> requests; // one after another
        uint64_t refused;               // the client that loses one
    } cases[] = {
        {{{1, 1, 50}, {2, 1, 40}, {3, 1, 20}}, 1},
        {{{1, 1, 20}, {2, 1, 40}, {3, 1, 50}}, 3},
        {{{1, 16, 5}, {2, 1, 15}, {3, 1, 10}}, 1}, // many connections
        {{{1, 20, 2}, {2, 1, 50}, {3, 1, 15}}, 2}, // a proxy, with many clients
    };
    RequestRoom::setLimit(100 * unit);
    for (auto &c : cases) {
        std::vector<std::pair<uint64_t, RequestRoom>> rooms;
        std::vector<uint64_t> refused;
        for (const Requests &same : c.requests)
            for (unsigned i = 0; i < same.count; ++i) {
                RequestRoom &room = rooms.emplace_back(same.client, RequestRoom()).second;
                room.setClient(same.client);
                try {
                    room.add(same.size * unit);
                } catch (IException *e) {
                    EXPECT_EQ(Owned<IException>(e)->errorCode(), 3213);
                }
            }
        for (auto &[client, room] : rooms)
            if (room.isRefused())
                refused.push_back(client);
        EXPECT_EQ(refused, std::vector<uint64_t>{c.refused}) << &c - cases;
    }
    RequestRoom::setLimit(1 << 30);
}

} // namespace
