// The parts of a node's listeners. The listeners themselves are in `socketListeners`.
#pragma once

#include "kzn/kznprotocol/protocol.h"
#include <cstdint>

/// Returns the plug-in of that library, or the built-in one for null. Borrowed.
IZorvProtocolPlugin *ensureProtocolPlugin(IZorvProtocolPluginContext &ctx, const char *libraryName);
/// `only` is the address at which the listener can be reached; null: at all addresses.
IZorvProtocolMsgSink *createQuirnProtocolMsgSink(const IpAddress &ip, uint16_t port, unsigned poolSize, bool suspended,
                                                 ListenerRole role = ListenerRole::everybody,
                                                 const IpAddress &only = {});
/// Takes workunits from the queues of the cluster store instead of requests from clients.
IZorvProtocolListener *createQuirnWorkUnitListener(unsigned poolSize, bool suspended);

IActiveQueryLimiterFactory *ensureLimiterFactory(); ///< borrowed; start-up calls it first
IActiveQueryLimiter *createActiveQueryLimiter(IZorvProtocolListener &listener);

void disconnectQuirnQueues(); ///< call it when the cluster store is lost: no listener then waits for work from it

/// Binds the process to the cores whose bits are set, and notes which cores it may use. 0 changes nothing.
void updateAffinity(uint64_t affinity);

/// The kind of threads that take turns on the cores. Each kind has its own turns.
enum class WorkerKind
{
    socket,
    workunit
};
/// Binds the calling thread to `bindCores` (above 0) of the process's cores.
void setThreadAffinity(int bindCores, WorkerKind kind);
/// Lets the calling thread run on all of the process's cores again.
void clearThreadAffinity();
