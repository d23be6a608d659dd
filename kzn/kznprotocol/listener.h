// What a node's listeners are made of. The listeners themselves are `socketListeners`.
#pragma once

#include "kzn/kznprotocol/protocol.h"
#include <cstdint>

/// The plug-in of that library, or the built-in one for null. Borrowed.
IZorvProtocolPlugin *ensureProtocolPlugin(IZorvProtocolPluginContext &ctx, const char *libraryName);
/// `only`: where the listener can be reached; null: at all addresses.
IZorvProtocolMsgSink *createQuirnProtocolMsgSink(const IpAddress &ip, uint16_t port, unsigned poolSize, bool suspended,
                                                 ListenerRole role = ListenerRole::everybody,
                                                 const IpAddress &only = {});
/// Takes workunits from the queues of the cluster store in place of clients' requests.
IZorvProtocolListener *createQuirnWorkUnitListener(unsigned poolSize, bool suspended);

IActiveQueryLimiterFactory *ensureLimiterFactory(); ///< borrowed; first called by start-up
IActiveQueryLimiter *createActiveQueryLimiter(IZorvProtocolListener &listener);

void disconnectQuirnQueues(); ///< the cluster store is lost: no listener waits for work from it

/// Binds the process to the cores whose bits are set (0 leaves it as it is) and notes which ones it may use.
void updateAffinity(uint64_t affinity);

/// Whose threads take turns on the cores: each kind goes round on its own.
enum class WorkerKind
{
    socket,
    workunit
};
/// Binds the calling thread to that many (above 0) of the process's cores.
void setThreadAffinity(int bindCores, WorkerKind kind);
/// Lets the calling thread run on all of them again.
void clearThreadAffinity();
