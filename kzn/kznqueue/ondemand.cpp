#include "kzn/kznqueue/ondemand.h"

#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznqueue/packet.h"
#include "platform/observe/contextlogger.h"
#include "platform/threads/lock.h"
#include "platform/udp/transport.h"

#include <map>

static CriticalSection onDemandQueriesCrit;
static std::map<std::pair<hash64_t, unsigned>, Linked<IQueryFactory>> onDemandQueryCache; // by hash and channel

void cacheOnDemandQuery(hash64_t queryHash, unsigned channel, IQueryFactory *query)
{
    Linked<IQueryFactory> replaced(query); // is released outside of the lock
    LockScope block(onDemandQueriesCrit);
    std::swap(onDemandQueryCache[{queryHash, channel}], replaced);
}

void doUnload(const IQuirnQueryPacket &packet, const IQuirnContextLogger &logctx)
{
    const QuirnPacketHeader &header = packet.queryHeader();
    if (logctx.queryTraceLevel())
        logctx.CTXLOG("Unload received for channel %d", header.channel);
    Linked<IQueryFactory> removed;
    LockScope block(onDemandQueriesCrit);
    auto place = onDemandQueryCache.find({header.queryHash, header.channel});
    if (place == onDemandQueryCache.end())
        return;
    removed = std::move(place->second);
    onDemandQueryCache.erase(place);
}

void sendUnloadMessage(hash64_t queryHash, const char *id, const IQuirnContextLogger &logctx)
{
    QuirnPacketHeader header(RemoteActivityId{queryHash, QUIRN_UNLOAD}, discardRuid, 0, 0);
    MemoryBuffer message(sizeof(header), &header);
    message.append(byte(LOGGING_FLAGSPRESENT)).append(id);
    Owned<IQuirnQueryPacket> packet(createQuirnPacket(message));
    if (doTrace(traceQuirnPackets))
        logctx.CTXLOG("UNLOAD sent for query %s", id);
    QOQ->sendPacket(packet.get(), logctx);
}
