#include "platform/web/unsentreply.h"
#include "platform/core/clock.h"
#include "platform/io/socket.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unordered_set>

static constexpr uint64_t nsPerSecond = 1000000000;

namespace {
struct AllReplies
{
    Mutex lock;
    std::unordered_set<UnsentReply *> replies GUARDED_BY(lock);
    uint64_t latestLook GUARDED_BY(lock) = 0; // as nsTick
};
AllReplies &all = *new AllReplies; // never destroyed, because threads may use it until the process ends
} // namespace

UnsentReply::UnsentReply(ISocket &socket)
    : socket(&socket), client(keyOfClient(socket)), since(nsTick()), lastTaken(since)
{
    LockScope block(all.lock);
    all.replies.insert(this);
}

UnsentReply::~UnsentReply()
{
    LockScope block(all.lock);
    all.replies.erase(this);
}

void UnsentReply::add(std::vector<ReplyPart> &&more)
{
    parts.insert(parts.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
}

uint64_t UnsentReply::silentNs() const
{
    const uint64_t now = nsTick(), last = lastTaken.load(std::memory_order_relaxed);
    return now > last ? now - last : 0;
}

// ---- Sending ---------------------------------------------------------------------------------------------------

/// Returns true if everything was sent.
bool UnsentReply::sendParts(uint64_t most)
{
    constexpr size32_t mostAtOnce = 0x10000;
    if (hasEnded)
        throw makeSocketError(SocketBrokenPipe, "The reply was dropped because its client did not read it");
    StringBuffer copy;
    while (!parts.empty() && most) {
        ReplyPart &first = parts.front();
        const size32_t wanted = std::min(first.length(), mostAtOnce);
        const size32_t sent = socket->writeSome(wanted, first.read(wanted, copy));
        if (sent) {
            lastTaken.store(nsTick(), std::memory_order_relaxed);
            taken += sent;
        }
        most -= std::min<uint64_t>(most, sent);
        first.skip(sent);
        if (!first.length())
            parts.pop_front();
        if (sent < wanted)
            break;
    }
    return parts.empty();
}

bool UnsentReply::send(unsigned ms)
{
    while (!sendParts(UINT64_MAX)) {
        pollfd entry{socket->queryHandle(), POLLOUT, 0};
        if (!ms || poll(&entry, 1, int(ms)) == 0)
            return false;
    }
    return true;
}

bool UnsentReply::sendSome()
{
    // Other clients have their turn, too, and soon if the disk is slow.
    const uint64_t mostAtOnce = isNextOnDisk() ? 0x10000 : 0x80000;
    return sendParts(mostAtOnce);
}

// ---- Clients that do not read ----------------------------------------------------------------------------------

/// Returns how many bytes the system has, and the client does not.
int UnsentReply::countQueued() const
{
    int bytes = 0;
    return ioctl(socket->queryHandle(), SIOCOUTQ, &bytes) == 0 ? bytes : -1;
}

/// Checks whether the client has taken data. The system may accept data for a client that reads nothing, and a client
/// may be reading data that the system accepted long ago.
void UnsentReply::look(uint64_t now, uint64_t periodNs)
{
    constexpr int leastProgress = 4096; // bytes that count as a sign of life, however many checks they take
    const int present = countQueued();
    if (present < 0)
        return;
    if (const uint64_t ns = now - periodBegan; ns >= periodNs) {
        constexpr uint64_t nsPerByte = 1'000'000;
        const int64_t read = int64_t(taken) - present;
        isHardlyRead = present && read - readBefore < int64_t(ns / nsPerByte);
        readBefore = read;
        periodBegan = now;
    }
    if (!present || present + leastProgress <= queued) // it may also be the node that is late
        lastTaken.store(now, std::memory_order_relaxed);
    else if (present <= queued)
        return;
    queued = present;
}

void UnsentReply::end(const char *reason)
{
    if (hasEnded.exchange(true))
        return;
    SocketEndpoint peer;
    StringBuffer client;
    socket->getPeer(peer);
    const LogContextScope noContext(nullptr); // the context of this thread may belong to another request
    DBGLOG("The reply to %s was cut off: %s", peer.getEndpointText(client).text(), reason);
    socket->shutdown(); // whoever sends the reply, or waits for its client, notices this
}

void endIdleReplies(uint64_t client)
{
    constexpr uint64_t longestNs = 10 * nsPerSecond;
    LockScope block(all.lock);
    for (UnsentReply *reply : all.replies)
        if (reply->client == client && reply->silentNs() >= longestNs)
            reply->end("the client has stopped reading, and has no room for other replies");
        else if (reply->isHardlyRead)
            reply->end("the client reads less than 1 KB in a second, and there is no room for other replies");
}

void UnsentReply::lookAtClients(uint64_t longestSilenceNs, uint64_t leastPerSecond)
{
    constexpr uint64_t shortestNs = nsPerSecond / 10; // between two checks, by any thread
    const uint64_t now = nsTick();
    LockScope block(all.lock);
    if (now - all.latestLook < shortestNs)
        return;
    all.latestLook = now;
    for (UnsentReply *reply : all.replies) {
        reply->look(now, longestSilenceNs / 5);
        if (reply->silentNs() >= longestSilenceNs)
            reply->end("the client has stopped reading");
        else if (leastPerSecond && (now - reply->since) / nsPerSecond > reply->taken / leastPerSecond)
            reply->end("the client reads too slowly, and the node is stopping");
    }
}
