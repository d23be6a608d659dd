/*
 * Keeps up to 200 on-demand queries, each under its hash and channel, and removes them when an
 * unload request arrives or newer ones need the room. cacheOnDemandQuery and doUnload share one
 * list under one lock, and both take entries out through takeOnDemandQuery. sendUnloadMessage is
 * the other end: it builds the request and gives it to the output queue.
 */
#include "kzn/kznqueue/ondemand.h"

#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznqueue/packet.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/lock.h"
#include "platform/udp/transport.h"

#include <algorithm>
#include <deque>

namespace {

struct OnDemandQuery
{
    hash64_t hash;
    unsigned channel;
    Linked<IQueryFactory> query;
};

Mutex onDemandQueriesCrit;
std::deque<OnDemandQuery> onDemandQueries GUARDED_BY(onDemandQueriesCrit); // the latest last

/// Returns null if there is no such query. The caller has to release it outside of the lock.
Linked<IQueryFactory> takeOnDemandQuery(hash64_t hash, unsigned channel) NEEDS_LOCK(onDemandQueriesCrit)
{
    auto place = std::find_if(onDemandQueries.begin(), onDemandQueries.end(),
                              [=](const OnDemandQuery &each) { return each.hash == hash && each.channel == channel; });
    if (place == onDemandQueries.end())
        return {};
    // Moves the link out before the erase, so the query cannot be destroyed while the lock is
    // held.
    Linked<IQueryFactory> taken = std::move(place->query);
    onDemandQueries.erase(place);
    return taken;
}

} // namespace

void cacheOnDemandQuery(hash64_t queryHash, unsigned channel, IQueryFactory *query)
{
    constexpr size_t most = 200;
    // Declared before the lock, so they are destroyed after it is released. Destroying a query may
    // take long, and other threads would have to wait.
    Linked<IQueryFactory> replaced, oldest;
    LockScope block(onDemandQueriesCrit);
    // An entry with the same key goes first, so there are no duplicates and the new one counts as
    // the latest.
    replaced = takeOnDemandQuery(queryHash, channel);
    onDemandQueries.push_back({queryHash, channel, Linked<IQueryFactory>(query)});
    if (onDemandQueries.size() <= most)
        return;
    // One call adds at most one entry, so removing one is enough: a new key makes 201 of 200, and
    // the front goes.
    oldest = std::move(onDemandQueries.front().query);
    onDemandQueries.pop_front();
}

void doUnload(const IQuirnQueryPacket &packet, const IQuirnContextLogger &logctx)
{
    const QuirnPacketHeader &header = packet.queryHeader();
    if (logctx.queryTraceLevel())
        logctx.CTXLOG("Unload received for channel %d", header.channel);
    Linked<IQueryFactory> removed;
    LockScope block(onDemandQueriesCrit);
    // If the query is not in the list, this stays null and nothing else happens.
    removed = takeOnDemandQuery(header.queryHash, header.channel);
}

void sendUnloadMessage(hash64_t queryHash, const char *id, const IQuirnContextLogger &logctx)
{
    if (!QOQ) // the node is stopping
        return;
    QuirnPacketHeader header(RemoteActivityId{queryHash, QUIRN_UNLOAD}, discardRuid, 0, 0);
    MemoryBuffer message(sizeof(header), &header);
    // The content follows the header directly: one byte of logging flags, then the id.
    message.append(byte(LOGGING_FLAGSPRESENT)).append(id);
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(message));
    if (doTrace(traceQuirnPackets))
        logctx.CTXLOG("UNLOAD sent for query %s", id);
    QOQ->sendPacket(packet.get(), logctx);
}
