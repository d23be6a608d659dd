#include "kzn/kznprotocol/idleclients.h"
#include "platform/core/clock.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <tuple>
#include <unistd.h>
#include <unordered_map>

static constexpr uint64_t nsPerMs = 1000000, noLimit = UINT64_MAX / 2; // can be added to a time
static constexpr unsigned lockedCommandMs = 30000, lockedByNodeMs = 90000, restOfRequestMs = 30000, endMs = 2000;
static constexpr unsigned turnMs = 50000;   // proxies wait for a minute
static constexpr unsigned lookEveryMs = 10; // for requests that wait for memory

/// All sets of idle clients, and the clients in them. These have to leave descriptors for files and agents.
static std::atomic<unsigned> numSets{0}, numIdle{0};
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
static uint32_t eventsFor(const ClientSession &session)
{
    return session.unsent ? EPOLLOUT : session.wait == ClientSession::turn ? 0 : whatComes;
}

/// Returns whether the client has left, so that no worker is needed for it. While it is held up, only the end of its
/// connection is told.
static bool hasLeft(const epoll_event &event, const ClientSession &session)
{
    char next;
    return !eventsFor(session) || ((event.events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) &&
                                   recv(session.socket->queryHandle(), &next, 1, MSG_PEEK | MSG_DONTWAIT) <= 0);
}

/// Drops what has arrived. Returns false if that was all.
static bool dropInput(const ISocket &socket)
{
    constexpr size_t mostAtOnce = 0x100000;
    return recv(socket.queryHandle(), nullptr, mostAtOnce, MSG_TRUNC | MSG_DONTWAIT) > 0;
}

IdleClients::IdleClients(const IListenSocket *listening, unsigned keepAliveMs)
    : watch(openOrThrow(epoll_create1(EPOLL_CLOEXEC))), wakeUp(openOrThrow(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))),
      limitNs{keepAliveMs * nsPerMs,     noLimit,          noLimit, handshakeMs * nsPerMs,     endMs * nsPerMs,
              restOfRequestMs * nsPerMs, turnMs * nsPerMs, noLimit, lockedCommandMs * nsPerMs, lockedByNodeMs * nsPerMs}
{
    // Neither of these marks can be the address of a session.
    if ((listening && !watchFor(whatComes, watch, listening->queryHandle(), this)) ||
        !watchFor(whatComes, watch, wakeUp, &lists))
        openOrThrow(-1);
    ++numSets;
}

IdleClients::~IdleClients()
{
    clear();
    --numSets;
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
        endsSooner = list.empty() &&
                     added.since + (wait == ClientSession::turn ? lookEveryMs * nsPerMs : limitNs[wait]) < wakesAt;
        if (wait == ClientSession::turn)
            added.unfinished.joinQueue(); // in the order of the list
        added.place = list.insert(list.end(), std::move(session));
        ++numIdle;
        isWatched = fd >= 0 && watchFor(eventsFor(added), watch, fd, &added);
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
    epoll_ctl(watch, EPOLL_CTL_DEL, taken->socket->queryHandle(), nullptr);
    return taken;
}

unsigned IdleClients::msToNextEnd(unsigned ms)
{
    LockScope block(crit);
    const uint64_t now = nsTick();
    for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait) {
        if (lists[wait].empty())
            continue;
        const uint64_t end = lists[wait].front()->since + limitNs[wait];
        ms = unsigned(std::min<uint64_t>(ms, wait == ClientSession::turn ? lookEveryMs
                                             : end > now                 ? (end - now) / nsPerMs + 1
                                                                         : 0));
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
            auto &waiting = *static_cast<ClientSession *>(mark); // only this thread takes it out
            if (waiting.wait == ClientSession::ending && dropInput(*waiting.socket))
                continue;
            std::unique_ptr<ClientSession> session;
            {
                LockScope block(crit);
                session = takeOut(waiting);
            }
            if (session->wait != ClientSession::ending && !hasLeft(events[i], *session))
                ready.push_back(std::move(session));
        }
    }
    endExpired(ready);
    while (hasTooMany() && endSome()) {
    }
    return wantsToConnect;
}

/// Clients that are held up go on, one after another. Those whose time is over are told so.
void IdleClients::endExpired(Sessions &ready)
{
    for (unsigned wait = 0; wait < ClientSession::numWaits; ++wait) {
        for (;;) {
            std::unique_ptr<ClientSession> expired; // destroyed without the lock, because others may wait for it
            LockScope block(crit);
            if (lists[wait].empty())
                break;
            ClientSession &first = *lists[wait].front();
            const uint64_t waited = nsTick() - first.since;
            const bool isLate = waited >= limitNs[wait];
            if (!isLate && !(wait == ClientSession::turn && first.unfinished.mayGoOn()))
                break;
            if (wait == ClientSession::nextRequest && limitNs[wait] && waited < first.readingNs) {
                first.readingNs -= waited;
                first.since += waited;
                lists[wait].splice(lists[wait].end(), lists[wait], first.place);
                continue;
            }
            expired = takeOut(first);
            if (wait != ClientSession::turn)
                continue;
            if (isLate)
                expired->unfinished.endPatience();
            ready.push_back(std::move(expired));
        }
    }
}

bool IdleClients::has(ClientSession::Wait first, ClientSession::Wait last) const
{
    LockScope block(crit);
    return std::any_of(lists + first, lists + last + 1, [](const List &list) { return !list.empty(); });
}

/// A set with no more than its share keeps all of its clients, whatever comes to the others.
bool IdleClients::hasTooMany() const
{
    static const unsigned most = mostIdle();
    if (numIdle <= most)
        return false;
    size_t count = 0;
    LockScope block(crit);
    for (const List &list : lists)
        count += list.size();
    return count > most / numSets;
}

/// Returns whether the client has sent something, so that its session is about to leave.
static bool hasSent(const ClientSession &session)
{
    char next;
    return !session.unsent && session.wait != ClientSession::ending &&
           recv(session.socket->queryHandle(), &next, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
}

bool IdleClients::endSome()
{
    constexpr size_t part = 64;              // so that few searches end many
    constexpr double patienceInRequest = 50; // how many times longer a client may be silent within a request
    constexpr double many = 32;              // for one client; with more, short silence hardly helps it
    struct Candidate
    {
        ClientSession *session;
        bool isInRequest;
        double number = 0, weight = 0;
    };
    std::vector<Candidate> found;
    {
        LockScope block(crit);
        for (const List &list : lists)
            for (const std::unique_ptr<ClientSession> &session : list)
                found.push_back({session.get(), session->queryWait() >= ClientSession::restOfRequest});
    }
    // Only this thread takes sessions out, so these stay. Others can be added meanwhile.
    std::sort(found.begin(), found.end(), [](const Candidate &left, const Candidate &right) {
        return std::tie(left.isInRequest, left.session->since) > std::tie(right.isInRequest, right.session->since);
    });
    const uint64_t now = nsTick();
    std::unordered_map<uint64_t, unsigned> numOfClient; // so far: those that it would miss more come first
    for (Candidate &one : found) {
        one.number = ++numOfClient[keyOfClient(*one.session->socket)];
        const double excess = std::max(one.number / many, 1.0);
        one.weight =
            double(now - one.session->since) * one.number * excess * excess / (one.isInRequest ? patienceInRequest : 1);
    }
    std::sort(found.begin(), found.end(),
              [](const Candidate &left, const Candidate &right) { return left.weight < right.weight; });
    Sessions ended; // destroyed without the lock
    LockScope block(crit);
    std::vector<ClientSession *> spared; // they have sent something, but their clients have many others
    for (size_t count = (found.size() + part - 1) / part; ended.size() < count && !found.empty(); found.pop_back()) {
        const Candidate &next = found.back();
        if (next.number <= many)
            for (; ended.size() < count && !spared.empty(); spared.pop_back())
                ended.push_back(takeOut(*spared.back()));
        if (!hasSent(*next.session) && ended.size() < count)
            ended.push_back(takeOut(*next.session));
        else if (next.number > many)
            spared.push_back(next.session);
    }
    return !ended.empty();
}

void IdleClients::clear()
{
    Sessions ended; // destroyed without the lock
    LockScope block(crit);
    for (List &list : lists)
        while (!list.empty())
            ended.push_back(takeOut(*list.front()));
}
