#pragma once

#include "platform/core/types.h"

class IQueryFactory;
class IQuirnContextLogger;
class IQuirnQueryPacket;

// Queries that agents loaded from a workunit, because a request named it. They stay until the server that ran the
// workunit lets them go, or many came after them: its word may get lost, and what is still needed is loaded again. Any
// thread.

void cacheOnDemandQuery(hash64_t queryHash, unsigned channel, IQueryFactory *query); // links
void doUnload(const IQuirnQueryPacket &packet, const IQuirnContextLogger &logctx);
/// To the agents of all channels. `id`: the workunit's.
void sendUnloadMessage(hash64_t queryHash, const char *id, const IQuirnContextLogger &logctx);
