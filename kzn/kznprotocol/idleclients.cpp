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

static constexpr uint64_t nsPerMs = 1000000, noLimit = UINT64_MAX;
static constexpr unsigned lockedCommandMs = 30000, lockedByNodeMs = 90000, restOfRequestMs = 30000;
static constexpr size_t mostUnfinishedBytes = 64 << 20; // of all clients of a listener together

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

static bool watchFor(uint32_t events, int watch, int fd, void *mark)
{
    epoll_event event{};
    event.events = events;
    event.data.ptr = mark;
    return epoll_ctl(watch, EPOLL_CTL_ADD, fd, &event) == 0;
}

static constexpr uint32_t whatComes = EPOLLIN | EPOLLRDHUP;

/// Returns whether the client has left, so that no worker is needed for it.
static bool hasLeft(const epoll_event &event, const ISocket &socket)
{
    char next;
    return (event.events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) &&
           recv(socket.queryHandle(), &next, 1, MSG_PEEK | MSG_DONTWAIT) <= 0;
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
        unfinishedBytes += added.unfinished.size();
        isWatched = fd >= 0 && watchFor(added.unsent ? EPOLLOUT : whatComes, watch, fd, &added);
        if (!isWatched)
            session = takeOut(added);
    }
    if (endsSooner && isWatched)
        wake();
}

std::unique_ptr<ClientSession> IdleClients::takeOut(ClientSession &session)
{
    std::unique_ptr<ClientSession> taken = std::move(*session.place);
    lists[taken->queryWait()].erase(taken->place);
    --numIdle;
    unfinishedBytes -= taken->unfinished.size();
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
            std::unique_ptr<ClientSession> session;
            {
                LockScope block(crit);
                session = takeOut(*static_cast<ClientSession *>(mark));
            }
            if (!hasLeft(events[i], *session->socket))
                ready.push_back(std::move(session));
        }
    }
    endExpired();
    limitUnfinished();
    static const unsigned most = mostIdle();
    while (numIdle > most && endLongest()) {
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
           !lists[ClientSession::handshake].empty();
}

bool IdleClients::hasUnsent() const
{
    LockScope block(crit);
    return !lists[ClientSession::roomForReply].empty();
}

void IdleClients::limitUnfinished()
{
    for (;;) {
        std::unique_ptr<ClientSession> longest;
        LockScope block(crit);
        if (unfinishedBytes <= mostUnfinishedBytes)
            return;
        ClientSession *first = nullptr; // of those that hold some
        for (const ClientSession::Wait wait : {ClientSession::restOfRequest, ClientSession::roomForReply}) {
            const List &list = lists[wait];
            const auto holder =
                std::find_if(list.begin(), list.end(), [](auto &one) { return one->unfinished.size(); });
            if (holder != list.end() && (!first || (*holder)->since < first->since))
                first = holder->get();
        }
        longest = takeOut(*first);
    }
}

bool IdleClients::endLongest()
{
    std::unique_ptr<ClientSession> longest;
    LockScope block(crit);
    ClientSession *first = nullptr;
    for (List &list : lists)
        if (!list.empty() && (!first || list.front()->since < first->since))
            first = list.front().get();
    if (first)
        longest = takeOut(*first);
    return first;
}

void IdleClients::clear()
{
    while (endLongest()) {
    }
}
