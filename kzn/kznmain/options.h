#pragma once
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

class IPropertyTree;

/// What start-up itself acts on and nobody else reads. The fields are filled by the step that their group names.
struct StartupOptions
{
    // readStoreOptions
    bool lockPilk;
    StringAttr workunit; // null: none

    // readModeOptions
    bool profileStartup;
    double profileStartupInterval; // seconds
    StringArray topologyServers;
    StringAttr loadWorkunit; // query library of a one-shot run; null: none
    bool server;             // a one-shot run serves instead of running once
    unsigned port;           // of the farm that such a run adds

    // readLoggingOptions
    bool updateSecretsInBackground;
    std::vector<std::pair<std::string, std::string>> userMetrics; // name, expression

    // readOptions
    uint64_t affinity; // 0: as it is
    bool recordStartupEvents, recordAllEvents;
    StringAttr recordEventOptions, recordEventFilename; // null: the recorder's own
    bool disableCachePrewarming;
    StringAttr profileStartupFileName;
    bool perftrace; // of the single query
    StringAttr perftraceFileName;
    StringAttr format; // of a single query's output
};
extern StartupOptions startupOptions;

// The steps read `topology` in this order; each leaves the settings of its group complete. Bad values are thrown as
// errors for the operator that name the option. What belongs to other components between two steps (metrics, request
// ids, CPU affinity, event recorder, file hooks) is start-up's to do with what was read.

/// The cluster store, the lock on it and the workunit whose debug values may still change the configuration.
void readStoreOptions();

/// Name, clusters, agent in process or not, encryption (loads the packet key), and what decides about a one-shot run.
/// Afterwards start-up sets `oneShotQuirn` and `runOnce`, on which later defaults depend.
void readModeOptions();

/// Channels, trace levels and flags; opens the log. Also `restarts` and the user metrics, which come right after it.
void readLoggingOptions();

/// What no option is called, as in "prot; did you mean port?": it would else be passed over in silence.
std::vector<std::string> findUnknownOptions(const IPropertyTree &options);

/// Everything else, including what is handed to the platform's libraries: memory, key caches, transport, performance
/// monitor, directories.
void readOptions();

/// One listener: a "QuirnFarmProcess" element.
struct FarmOptions
{
    unsigned port; // 0: takes workunits from their queue
    unsigned listenQueue;
    unsigned numThreads; // `numServerThreads` when the farm has none
    StringAttr protocol; // "native" when the farm has none, "ssl" with TLS
    bool tls;
    StringAttr issuer;
    bool selfSigned, disableMtls;
    StringAttr trustedPeers;
    StringAttr passphrase, certificateFileName, privateKeyFileName; // null: none
    bool suspended;
    StringAttr so;      // null: the built-in protocol plug-in
    StringAttr config;  // null: none
    StringAttr aclName; // null: everybody may ask everything
    bool isPublic;
    // As all farms of the configuration together have it
    ListenerRole role = ListenerRole::everybody;
    IpAddress only; // where the farm of the operators can be reached; null: at all addresses
};
FarmOptions readFarmOptions(const IPropertyTree &farm);
/// All of them, in order.
std::vector<FarmOptions> readFarms(const IPropertyTree &options);

/// One "Access" statement of an access list. Texts that it does not have are null.
struct AccessOptions
{
    bool allow, allowBlind;
    StringAttr ip, mask, query, error;
    int errorCode; // -1: none
};
AccessOptions readAccessOptions(const IPropertyTree &access);

/// The reference of all options as Markdown, made from the table that reads them.
StringBuffer &describeOptions(StringBuffer &out);
