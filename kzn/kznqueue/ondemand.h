#pragma once

#include "platform/core/types.h"

class IQueryFactory;
class IQuirnContextLogger;
class IQuirnQueryPacket;

// Queries that agents loaded from a workunit because a request named it. They stay until the server that ran the
// workunit releases them, or until many others were loaded after them. The server's message may get lost, and a query
// that is still needed is loaded again. Any thread.

void cacheOnDemandQuery(hash64_t queryHash, unsigned channel, IQueryFactory *query); // links
void doUnload(const IQuirnQueryPacket &packet, const IQuirnContextLogger &logctx);
/// Sends the message to the agents of all channels. `id` is that of the workunit.
void sendUnloadMessage(hash64_t queryHash, const char *id, const IQuirnContextLogger &logctx);
