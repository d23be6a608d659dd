#pragma once
#include "kzn/kzn/setting.h"
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"
#include "platform/threads/lock.h"
#include <ctime>

class ClientCertificate;
class IPerfMonHook;
class IPropertyTree;
class ISyncedPropertyTree;
class IZorvProtocolListener;
class SocketEndpoint;

// What start-up sets for the whole process. Everything here is written before the first listener starts, unless it is a
// Setting.

extern Owned<IPropertyTree> topology; // the configuration; control commands write changed attributes into it
inline Mutex topologyCrit;            // held to change attributes, or to read the whole configuration, while the node
                                      // serves
extern StringBuffer topologyFile;     // path of the legacy configuration file
extern bool useOldTopology;           // the legacy file exists and is used
extern StringBuffer codeDirectory;    // working directory at start; ends in a separator
extern hash64_t originalTopologyHash;
extern Setting<hash64_t> currentTopologyHash; // differs from the original once a control command changed a setting

extern bool oneShotQuirn; // a query library or workunit was named: the node runs that one query
extern bool runOnce;      // the node runs that query only once, and ends

extern IArrayOf<IZorvProtocolListener> socketListeners; // one for each farm, in farm order
extern Setting<time_t> startupTime;                     // when the latest listener was started
extern unsigned quirnPort;                              // port of the first farm that takes commands; 0: none yet
extern Owned<IPropertyTree> quirnPortTlsClientConfig;   // null: the first farm does not use TLS
extern SocketEndpoint debugEndpoint;                    // this node with `quirnPort`
inline Setting<bool> isHealthWatched;                   // the health check has been used
inline Setting<bool> isLeaving;                         // the node was told to stop, and serves only requests that
                                                        // still arrive
extern Setting<bool> shuttingDown;
extern Setting<bool> isEndDue; // the node no longer waits before it stops: requests that still run fail

extern Owned<ClientCertificate> clientCert; // for outgoing calls; never null after the options have been read
extern Owned<IPerfMonHook> perfMonHook;
