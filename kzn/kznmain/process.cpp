#include "kzn/kzn/process.h"
#include "kzn/kznprotocol/protocol.h"
#include "platform/io/socket.h"
#include "platform/observe/monitor.h"
#include "platform/tree/tree.h"
#include "platform/web/websettings.h"

Owned<IPropertyTree> topology;
StringBuffer topologyFile;
bool useOldTopology = false;
StringBuffer codeDirectory;
hash64_t originalTopologyHash = 0;
Setting<hash64_t> currentTopologyHash;

bool oneShotQuirn = false;
bool runOnce = false;

IArrayOf<IZorvProtocolListener> socketListeners;
Setting<time_t> startupTime;
unsigned quirnPort = 0;
Owned<IPropertyTree> quirnPortTlsClientConfig;
SocketEndpoint debugEndpoint;
Setting<bool> shuttingDown, isEndDue;

Owned<ClientCertificate> clientCert;
Owned<IPerfMonHook> perfMonHook;
