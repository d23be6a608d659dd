#include "platform/web/memoryroom.h"
#include "platform/core/error.h"
#include "platform/io/socket.h"
#include "platform/threads/lock.h"
#include "platform/web/unsentreply.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <tuple>
#include <unordered_map>

uint64_t keyOfClient(const ISocket &socket)
{
    SocketEndpoint peer;
    socket.getPeer(peer);
    uint64_t halves[2];
    memcpy(halves, peer.address.queryBytes(), sizeof(halves));
    return halves[peer.address.isIPv4()]; // in IPv6, the second half is the client's choice
}

// ---- Replies ---------------------------------------------------------------------------------------------------

ReplyMemory replyMemory;

void ReplyRoom::count()
{
    const uint64_t added = size - counted;
    replyMemory.inUse += added;
    if (reply)
        *reply += added;
    counted = size;
}

void ReplyRoom::countWithinLimit()
{
    constexpr int errorReplyMemory = 3212;
    count();
    if (!replyMemory.isExceeded() || UnsentReply::makeRoom(size))
        return;
    // Nobody knows how long the reply would get. But if it has more than all others together, it hardly helps to wait
    // for them.
    const bool isTooLarge = (reply ? reply->load() : size) > replyMemory.limit / 2;
    throwError(isTooLarge ? MSGAUD_user : MSGAUD_operator, errorReplyMemory,
               "The reply is too large, or other replies take too much memory");
}

// ---- Requests --------------------------------------------------------------------------------------------------

struct RequestRoom::Holder
{
    const uint64_t client;
    uint64_t bytes = 0;
    std::function<void()> end = nullptr; // null: a thread reads the request, and will notice
    std::atomic<bool> isRefused{false};
};

/// All requests that hold much.
struct RequestRoom::Holders
{
    static Holders &get()
    {
        static Holders &instance = *new Holders; // never destroyed, because threads may use it until the process ends
        return instance;
    }
    void add(Holder &holder) NEEDS_LOCK(lock) { clients[holder.client].holders.insert(&holder); }
    void remove(Holder &holder) NEEDS_LOCK(lock)
    {
        set(holder, 0);
        const auto client = clients.find(holder.client);
        client->second.holders.erase(&holder);
        if (client->second.holders.empty())
            clients.erase(client);
    }
    void set(Holder &holder, uint64_t bytes) NEEDS_LOCK(lock)
    {
        Client &client = clients[holder.client];
        auto entry = client.holders.extract(&holder);
        const uint64_t added = bytes - holder.bytes;
        inUse += added;
        client.bytes += added;
        holder.bytes = bytes;
        client.holders.insert(std::move(entry));
    }
    void keepLimit() NEEDS_LOCK(lock)
    {
        while (inUse > limit) {
            Holder &most = findMost();
            set(most, 0);
            most.isRefused = true;
            if (most.end)
                most.end();
        }
    }

    Mutex lock;
    uint64_t inUse GUARDED_BY(lock) = 0;
    std::atomic<uint64_t> limit{1 << 30};

private:
    struct ByBytes
    {
        bool operator()(const Holder *left, const Holder *right) const
        {
            return std::tie(left->bytes, left) < std::tie(right->bytes, right);
        }
    };
    struct Client
    {
        uint64_t bytes = 0;
        std::set<Holder *, ByBytes> holders;

        Holder &largest() const { return **holders.rbegin(); }
        double weight() const { return bytes ? double(bytes) * double(largest().bytes) : 0; }
    };
    /// Both the request and its client count. Otherwise a client could use many connections to hold more than all
    /// others with smaller requests, or others would suffer from the proxy that they share.
    Holder &findMost() const NEEDS_LOCK(lock)
    {
        auto isLess = [](const auto &left, const auto &right) { return left.second.weight() < right.second.weight(); };
        return std::max_element(clients.begin(), clients.end(), isLess)->second.largest();
    }

    std::unordered_map<uint64_t, Client> clients GUARDED_BY(lock);
};

void RequestRoom::setLimit(uint64_t bytes) { Holders::get().limit = bytes; }

void RequestRoom::Release::operator()(Holder *holder) const noexcept
{
    Holders &all = Holders::get();
    {
        LockScope block(all.lock);
        all.remove(*holder);
    }
    delete holder;
}

void RequestRoom::hold(uint64_t bytes, std::function<void()> end)
{
    Holders &all = Holders::get();
    std::unique_ptr<Holder> made(holder ? nullptr : new Holder{client});
    LockScope block(all.lock);
    if (made) {
        all.add(*made);
        holder.reset(made.release());
    }
    holder->end = std::move(end);
    if (!holder->isRefused) {
        all.set(*holder, bytes);
        all.keepLimit();
    } else if (holder->end) { // it was refused while a thread still read it
        holder->end();
    }
}

void RequestRoom::count()
{
    hold(size, nullptr);
    due = size + step;
    if (isRefused())
        throw makeRefusal();
}

void RequestRoom::leave(uint64_t bytes, std::function<void()> end)
{
    constexpr uint64_t little = 0x1000;
    if (holder || bytes >= little)
        hold(bytes, std::move(end));
}

void RequestRoom::stay()
{
    LockScope block(Holders::get().lock);
    holder->end = nullptr;
    if (holder->isRefused)
        due = 0;
}

bool RequestRoom::isRefused() const { return holder && holder->isRefused; }

IException *RequestRoom::makeRefusal() const
{
    constexpr int errorRequestMemory = 3213;
    return size > Holders::get().limit
               ? makeError(MSGAUD_user, errorRequestMemory, "This request takes too much memory: send less at a time")
               : makeError(MSGAUD_operator, errorRequestMemory,
                           "Requests take too much memory together: try again later");
}
