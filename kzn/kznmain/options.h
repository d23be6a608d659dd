#pragma once
#include "kzn/kznprotocol/protocol.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

class IPropertyTree;
struct OptionForm;

/// Options that only start-up uses. The comment above each group names the step that sets its fields.
struct StartupOptions
{
    // readStoreOptions
    bool lockPilk;
    StringAttr workunit; // null: none

    // readModeOptions
    bool profileStartup;
    double profileStartupInterval; // seconds
    StringArray topologyServers;
    StringAttr loadWorkunit; // query library of a one-shot run; null: there is none
    bool server;             // a one-shot run starts a server, instead of running one query
    unsigned port;           // of the farm that such a server adds

    // readLoggingOptions
    bool updateSecretsInBackground;
    std::vector<std::pair<std::string, std::string>> userMetrics; // each with its name and its expression

    // readOptions
    uint64_t affinity; // 0: unchanged
    bool recordStartupEvents, recordAllEvents;
    StringAttr recordEventOptions, recordEventFilename; // null: the recorder's own defaults
    bool disableCachePrewarming;
    StringAttr profileStartupFileName;
    bool perftrace; // for the single query
    StringAttr perftraceFileName;
    StringAttr format; // of the single query's output
};
extern StartupOptions startupOptions;

// The following steps read `topology` in this order. After each step, the settings of its group are complete. An
// invalid value is thrown as an error for the operator that names the option. Between the steps, start-up passes what
// was read to other components (metrics, request ids, CPU affinity, event recorder).

/// A configuration can have a value as an attribute, as an element or as a list. This gives each the form in which it
/// is read. Start-up does so for `topology`.
void settleForms(IPropertyTree &options);

/// Reads the options of the cluster store, the lock on it, and the workunit whose debug values may still change the
/// configuration.
void readStoreOptions();

/// Tells the platform's libraries what this machine is called, and where files of other machines are found. All
/// programs need this that work with the node's files. For the directories of this machine, see platform/tree/config.h.
void readPlaces();

/// Reads the name, the clusters, whether the agent runs in the process, the encryption (and loads the packet key), and
/// what decides about a one-shot run. After this step, start-up sets `oneShotQuirn` and `runOnce`, on which later
/// defaults depend.
void readModeOptions();

/// Reads channels, trace levels and flags, and opens the log. Also reads `restarts` and the user metrics, which are
/// needed right after this.
void readLoggingOptions();

/// What the configuration of a node may say.
const OptionForm &queryOptionForm();

/// Reads all other options, including those for the platform's libraries: memory, key caches, transport, performance
/// monitor, directories.
void readOptions();

/// One listener: a "QuirnFarmProcess" element.
struct FarmOptions
{
    unsigned port; // 0: the listener takes workunits from their queue
    unsigned listenQueue;
    unsigned numThreads; // `numServerThreads` if the farm has no such option
    StringAttr protocol; // default: "native", or "ssl" with TLS
    bool tls;
    StringAttr issuer;
    bool selfSigned, disableMtls;
    StringAttr trustedPeers;
    StringAttr passphrase, certificateFileName, privateKeyFileName; // null if not set
    bool suspended;
    StringAttr so;      // null: the built-in protocol plug-in
    StringAttr config;  // null if not set
    StringAttr aclName; // null: every client may run everything
    bool isPublic;
    // This depends on all farms of the configuration together.
    ListenerRole role = ListenerRole::everybody;
    IpAddress only; // the address at which the operators' farm can be reached; null: all addresses
};
FarmOptions readFarmOptions(const IPropertyTree &farm);
/// Returns all farms, in the order of the configuration.
std::vector<FarmOptions> readFarms(const IPropertyTree &options);

/// One "Access" statement of an access list. Texts that are not set are null.
struct AccessOptions
{
    bool allow, allowBlind;
    StringAttr ip, mask, query, error;
    int errorCode; // -1: not set
};
AccessOptions readAccessOptions(const IPropertyTree &access);
