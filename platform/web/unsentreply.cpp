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

UnsentReply::UnsentReply(ISocket &socket) : socket(&socket), since(nsTick()), lastTaken(since)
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
    auto added = parts.insert(parts.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
    for (; added != parts.end(); ++added)
        left += added->length();
}

uint64_t UnsentReply::silentNs() const
{
    const uint64_t now = nsTick(), last = lastTaken.load(std::memory_order_relaxed);
    return now > last ? now - last : 0;
}

// ---- Sending ---------------------------------------------------------------------------------------------------

/// Returns true if nothing is left.
bool UnsentReply::sendSome(uint64_t &most)
{
    constexpr size32_t mostAtOnce = 0x10000;
    if (hasEnded)
        throw makeSocketError(SocketBrokenPipe, "The reply was dropped because its client did not read it");
    StringBuffer fromDisk;
    while (!parts.empty() && most) {
        const ReplyPart &first = parts.front();
        const size32_t wanted = std::min(first.length() - sentOfFirst, mostAtOnce);
        const size32_t sent = socket->writeSome(wanted, first.read(sentOfFirst, wanted, fromDisk));
        if (sent) {
            lastTaken.store(nsTick(), std::memory_order_relaxed);
            taken += sent;
            left -= sent;
        }
        most -= std::min<uint64_t>(most, sent);
        sentOfFirst += sent;
        if (sentOfFirst == first.length()) {
            parts.pop_front();
            sentOfFirst = 0;
        }
        if (sent < wanted)
            break;
    }
    return parts.empty();
}

bool UnsentReply::send(unsigned ms, uint64_t most)
{
    for (;;) {
        if (sendSome(most))
            return true;
        pollfd entry{socket->queryHandle(), POLLOUT, 0};
        if (!ms || !most || poll(&entry, 1, int(ms)) == 0)
            return false;
    }
}

// ---- Clients that do not read ----------------------------------------------------------------------------------

/// Checks whether the client has taken data. The system may accept data for a client that reads nothing, and a client
/// may be reading data that the system accepted long ago.
void UnsentReply::look(uint64_t now)
{
    constexpr int leastProgress = 4096; // bytes that count as a sign of life, however many checks they take
    int present = 0;
    if (ioctl(socket->queryHandle(), SIOCOUTQ, &present) != 0)
        return;
    if (present + leastProgress <= queued)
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

void UnsentReply::lookAtClients(uint64_t longestSilenceNs, uint64_t leastPerSecond)
{
    constexpr uint64_t shortestNs = nsPerSecond / 10; // between two checks, by any thread
    const uint64_t now = nsTick();
    LockScope block(all.lock);
    if (now - all.latestLook < shortestNs)
        return;
    all.latestLook = now;
    for (UnsentReply *reply : all.replies) {
        reply->look(now);
        if (reply->silentNs() >= longestSilenceNs)
            reply->end("the client has stopped reading");
        else if (leastPerSecond && (now - reply->since) / nsPerSecond > reply->taken / leastPerSecond)
            reply->end("the client reads too slowly, and the node is stopping");
    }
}
