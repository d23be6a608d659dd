#include "kzn/kznprotocol/idleclients.h"
#include "platform/core/clock.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>
#include <unordered_map>

static constexpr uint64_t nsPerMs = 1000000, noLimit = UINT64_MAX;
static constexpr unsigned lockedCommandMs = 30000, lockedByNodeMs = 90000, restOfRequestMs = 30000, endMs = 2000;

/// The number of idle clients of all listeners together. They have to leave descriptors for files and agents.
static std::atomic<unsigned> numIdle{0};
static unsigned mostIdle()
{
    rlimit limit;
    return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? unsigned(std::min<rlim_t>(limit.rlim_cur, INT32_MAX) / 4 * 3) : 500;
}

static int openOrThrow(int fd)
{
    if (fd < 0)
        throwErrorf(errno, "Clients cannot be watched (%s)", strerrordesc_np(errno));
    return fd;
}

static bool watchFor(uint32_t events, int watch, int fd, void *mark, int operation = EPOLL_CTL_ADD)
{
    epoll_event event{};
    event.events = events;
    event.data.ptr = mark;
    return epoll_ctl(watch, operation, fd, &event) == 0;
}

static constexpr uint32_t whatComes = EPOLLIN | EPOLLRDHUP;

/// Returns whether the client has left, so that no worker is needed for it.
static bool hasLeft(const epoll_event &event, const ISocket &socket)
{
    char next;
    return (event.events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) &&
           recv(socket.queryHandle(), &next, 1, MSG_PEEK | MSG_DONTWAIT) <= 0;
}

/// Drops what has arrived. Returns false if that was all.
static bool dropInput(const ISocket &socket)
{
    constexpr size_t mostAtOnce = 0x100000;
    return recv(socket.queryHandle(), nullptr, mostAtOnce, MSG_TRUNC | MSG_DONTWAIT) > 0;
}

IdleClients::IdleClients(const IListenSocket &listening, unsigned keepAliveMs)
    : watch(openOrThrow(epoll_create1(EPOLL_CLOEXEC))),
      wakeUp(openOrThrow(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))), limitNs{noLimit,
                                                                           noLimit,
                                                                           keepAliveMs * nsPerMs,
                                                                           lockedCommandMs * nsPerMs,
                                                                           lockedByNodeMs * nsPerMs,
                                                                           restOfRequestMs * nsPerMs,
                                                                           handshakeMs * nsPerMs,
                                                                           endMs * nsPerMs,
                                                                           noLimit}
{
    // Neither of these marks can be the address of a session.
    if (!watchFor(whatComes, watch, listening.queryHandle(), this) || !watchFor(whatComes, watch, wakeUp, &lists))
        openOrThrow(-1);
}

IdleClients::~IdleClients()
{
    clear();
    ::close(watch);
    ::close(wakeUp);
}

void IdleClients::wake() noexcept
{
    const uint64_t one = 1;
    if (::write(wakeUp, &one, sizeof(one)) < 0) {
        // If the counter is full, the thread stays awake anyway.
    }
}

void IdleClients::add(std::unique_ptr<ClientSession> session)
{
    ClientSession &added = *session;
    const int fd = added.socket->queryHandle();
    bool isWatched, endsSooner;
    {
        LockScope block(crit);
        const ClientSession::Wait wait = added.queryWait();
        List &list = lists[wait];
        added.since = nsTick();
        endsSooner = list.empty() && limitNs[wait] != noLimit && added.since + limitNs[wait] < wakesAt;
        added.place = list.insert(list.end(), std::move(session));
        ++numIdle;
        isWatched = fd >= 0 && watchFor(added.unsent ? EPOLLOUT : whatComes, watch, fd, &added);
        if (!isWatched)
            session = takeOut(added);
        else if (const size_t bytes = added.unfinished.size())
            added.room.leave(bytes, [this, &added, fd] { endWait(added, fd); });
    }
    if (endsSooner && isWatched)
        wake();
}

/// Has the listener's thread take out a session whose request was refused. A client that can still be told so is at
/// once ready.
void IdleClients::endWait(ClientSession &session, int fd) const
{
    if (session.unfinished.body.hasBegun)
        watchFor(whatComes | EPOLLOUT, watch, fd, &session, EPOLL_CTL_MOD);
    else
        ::shutdown(fd, SHUT_RDWR);
}

std::unique_ptr<ClientSession> IdleClients::takeOut(ClientSession &session)
{
    session.room.goOn();
    std::unique_ptr<ClientSession> taken = std::move(*session.place);
    lists[taken->queryWait()].erase(taken->place);
    --numIdle;
    epoll_ctl(watch, EPOLL_CTL_DEL, taken->socket->queryHandle(), nullptr);
    return taken;
}

unsigned IdleClients::msToNextEnd(unsigned ms)
{
    LockScope block(crit);
    const uint64_t now = nsTick();
    for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait) {
        if (limitNs[wait] == noLimit || lists[wait].empty())
            continue;
        const uint64_t end = lists[wait].front()->since + limitNs[wait];
        ms = unsigned(std::min<uint64_t>(ms, end > now ? (end - now) / nsPerMs + 1 : 0));
    }
    wakesAt = ms == WAIT_FOREVER ? noLimit : now + ms * nsPerMs;
    return ms;
}

bool IdleClients::wait(unsigned ms, Sessions &ready)
{
    constexpr int mostAtOnce = 64;
    epoll_event events[mostAtOnce];
    ms = msToNextEnd(ms);
    const int count = epoll_wait(watch, events, mostAtOnce, ms == WAIT_FOREVER ? -1 : int(std::min(ms, 1u << 30)));
    bool wantsToConnect = false;
    for (int i = 0; i < count; ++i) {
        void *mark = events[i].data.ptr;
        if (mark == this) {
            wantsToConnect = true;
        } else if (mark == &lists) {
            uint64_t calls;
            if (::read(wakeUp, &calls, sizeof(calls)) < 0) {
                // The next round will read it.
            }
        } else {
            auto &waiting = *static_cast<ClientSession *>(mark);
            std::unique_ptr<ClientSession> session;
            {
                LockScope block(crit);
                if (waiting.wait == ClientSession::ending && dropInput(*waiting.socket))
                    continue;
                session = takeOut(waiting);
            }
            if (session->room.isRefused())
                session->unfinished.body.text = {}; // others need the memory before a worker is free for this client
            if (session->wait != ClientSession::ending && !hasLeft(events[i], *session->socket))
                ready.push_back(std::move(session));
        }
    }
    endExpired();
    static const unsigned most = mostIdle();
    while (numIdle > most && endSome()) {
    }
    return wantsToConnect;
}

void IdleClients::endExpired()
{
    for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait) {
        for (;;) {
            std::unique_ptr<ClientSession> expired; // destroyed without the lock, because others may wait for it
            LockScope block(crit);
            if (limitNs[wait] == noLimit || lists[wait].empty() ||
                nsTick() - lists[wait].front()->since < limitNs[wait])
                break;
            expired = takeOut(*lists[wait].front());
        }
    }
}

bool IdleClients::hasUnanswered() const
{
    LockScope block(crit);
    return !lists[ClientSession::firstRequest].empty() || !lists[ClientSession::restOfRequest].empty() ||
           !lists[ClientSession::handshake].empty() || !lists[ClientSession::ending].empty();
}

bool IdleClients::hasUnsent() const
{
    LockScope block(crit);
    return !lists[ClientSession::roomForReply].empty();
}

static bool isInRequest(unsigned wait)
{
    return wait == ClientSession::restOfRequest || wait == ClientSession::roomForReply;
}

bool IdleClients::endSome()
{
    constexpr size_t part = 16; // few searches end many
    Sessions ended;             // destroyed without the lock
    LockScope block(crit);
    for (const bool losesAnswer : {false, true}) {
        std::unordered_map<uint64_t, unsigned> numOfClient;
        size_t count = 0;
        for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait)
            if (isInRequest(wait) == losesAnswer)
                for (const auto &session : lists[wait]) {
                    ++numOfClient[session->client()];
                    ++count;
                }
        if (!count)
            continue;
        auto hasFewer = [](auto &left, auto &right) { return left.second < right.second; };
        const uint64_t most = std::max_element(numOfClient.begin(), numOfClient.end(), hasFewer)->first;
        for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait)
            if (isInRequest(wait) == losesAnswer)
                for (auto at = lists[wait].begin(); at != lists[wait].end() && ended.size() <= count / part;) {
                    ClientSession &session = **at++;
                    if (session.client() == most)
                        ended.push_back(takeOut(session));
                }
        return true;
    }
    return false;
}

void IdleClients::clear()
{
    while (endSome()) {
    }
}
