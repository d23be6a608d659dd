#include "kzn/kznmain/optiontable.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznmain/options.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/environment/nas.h"
#include "platform/index/keycache.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"
#include "platform/observe/log.h"
#include "platform/observe/span.h"
#include "platform/remotefile/remotefile.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/cpu.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"
#include "platform/web/websettings.h"
#include "platform/workunit/graphcache.h"

#include <algorithm>
#include <unistd.h>

// The table's targets must exist before the table does.
StartupOptions startupOptions;
PendingOptions pendingOptions;
FarmOptions farmOptions;
AccessOptions accessOptions;
TopologyOptions topologyOptions;

namespace {

constexpr const char *none = nullptr;
constexpr OptionCheck any = nullptr;
using enum OptionType;

OptionTarget by(OptionTarget::Action action) { return OptionTarget(action); }
const OptionTarget noEffect, readElsewhere; // the latter: by its name, with its default written again there

// ---- Defaults that depend on something --------------------------------------------------------------------------

int64_t quietOnce(int64_t level) { return runOnce ? 0 : level; }
const OptionDefault levelUnlessOnce([] { return quietOnce(1); }, "1; 0 when a single query runs");
const OptionDefault whenTracing([] { return int64_t(traceLevel != 0); }, "true unless `@traceLevel` is 0");
OptionDefault halfOf(SettingLocality where)
{
    if (where == LocalFiles)
        return OptionDefault([] { return int64_t(maxFilesOpen[LocalFiles] / 2); }, "half of `@maxLocalFilesOpen`");
    return OptionDefault([] { return int64_t(maxFilesOpen[RemoteFiles] / 2); }, "half of `@maxRemoteFilesOpen`");
}

// ---- Checks -----------------------------------------------------------------------------------------------------

void atMost100(OptionValue &value)
{
    if (unsigned(value.number) > 100) // negative ones, too
        value.number = 100;
}

void atLeast1(OptionValue &value)
{
    if (value.number == 0)
        value.number = 1;
}

constexpr int usualStrandBlock = 512;

void usualStrandBlockWhen0(OptionValue &value)
{
    if (value.number <= 0)
        value.number = usualStrandBlock;
}

void notNegative(OptionValue &value)
{
    if (value.number < 0)
        value.number = 0;
}

void keepWithin(OptionValue &value, int64_t least, int64_t most)
{
    const int64_t sound = std::clamp(value.number, least, most);
    if (sound != value.number && value.name)
        logOperatorWarning("%s cannot be %lld - using %lld", value.name, (long long)value.number, (long long)sound);
    value.number = sound;
}

/// For numbers of threads, requests or bytes: beyond these they are mistakes that could end the node.
template <int64_t least, int64_t most> void within(OptionValue &value) { keepWithin(value, least, most); }

constexpr int64_t mostThreads = 5000; // of a kind
constexpr int64_t mostHelpers = 256;  // threads for one thing
constexpr int64_t mostQueued = 100000;

/// Each packet of such a request gets so many.
void threadsOfAggregate(OptionValue &value)
{
    const int64_t cpus = std::max(queryMachineCpus(), 1u);
    keepWithin(value, 0, 4 * cpus);
    if (value.number == 0)
        value.number = cpus;
}

/// MiB, up to the machine's memory.
void cacheSize(OptionValue &value)
{
    static const int64_t memory = (int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE)) >> 20;
    keepWithin(value, 0, memory > 0 ? memory : INT32_MAX);
}

void threadsOfLoading(OptionValue &value)
{
    keepWithin(value, 0, mostHelpers);
    atLeast1(value);
}

void niceValue(OptionValue &value) { value.number = value.number < 0 ? 0 : value.number > 19 ? 19 : value.number; }

void notWithLocalAgent(OptionValue &value) { value.number = value.number && !localAgent; }

void offWhenOneShot(OptionValue &value) { value.number = value.number && !oneShotQuirn; }

void onWhenOneShot(OptionValue &value) { value.number = value.number || oneShotQuirn; }

// Milliseconds to nanoseconds; 0 and all ones are "never".
void fileAge(OptionValue &value)
{
    uint32_t ms = uint32_t(value.number);
    value.number = ms == 0 || ms == UINT32_MAX ? -1 : int64_t(ms) * 1000000;
}

void belowMaximum(const OptionValue &value, SettingLocality where, const char *what)
{
    if (unsigned(value.number) >= maxFilesOpen[where])
        throwErrorf(MSGAUD_operator, errorSettings,
                    "Invalid settings - min%sFilesOpen should be less than max%sFilesOpen", what, what);
}

void belowMaxLocalFiles(OptionValue &value) { belowMaximum(value, LocalFiles, "Local"); }

void belowMaxRemoteFiles(OptionValue &value) { belowMaximum(value, RemoteFiles, "Remote"); }

void ioPriority(OptionValue &value)
{
    if (value.number > 7) {
        logOperatorWarning("Invalid backgroundCopyPrio %d specified - using %d", int(value.number), 7);
        value.number = 7;
    } else if (value.number < 0) {
        logOperatorWarning("Invalid backgroundCopyPrio %d specified - using 0", int(value.number));
        value.number = 0;
    }
}

void timeToLive(OptionValue &value)
{
    if (value.number < 0) {
        logOperatorWarning("multicastTTL value (%d) invalid, must be >=0, resetting to %u", int(value.number), 1u);
        value.number = 1;
    } else if (value.number > 255) {
        logOperatorWarning("multicastTTL value (%d) invalid, must be <=%u, resetting to maximum", int(value.number),
                           255u);
        value.number = 255;
    }
}

void flowAckTimeout(OptionValue &value)
{
    if (value.number != 0)
        return;
    value.number = 5;
    if (!localAgent)
        logOperatorWarning("Bad or missing value for udpFlowAckTimeout - using %u", unsigned(value.number));
}

void warnOf0(const OptionValue &value, const char *what)
{
    if (value.number == 0 && !localAgent)
        logUserError("Bad value for %s - using %u", what, 0u);
}

void permitDeadTimeouts(OptionValue &value) { warnOf0(value, "udpMaxPermitDeadTimeouts"); }

void requestDeadTimeout(OptionValue &value) { warnOf0(value, "udpRequestDeadTimeout"); }

void payloadSize(OptionValue &value)
{
    if (value.number != 0 && (value.number < 1400 || value.number > 9000))
        throwError(MSGAUD_operator, errorSettings, "Invalid settings - mtuPayload should be between 1400 and 9000");
}

void noneWhenEmpty(OptionValue &value)
{
    if (value.text && !*value.text)
        value.text = nullptr;
}

void portNumber(OptionValue &value)
{
    if (value.number < 0 || value.number > 65535)
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - port %d should be between 0 and 65535",
                    int(value.number));
}

// ---- Actions ----------------------------------------------------------------------------------------------------

void readLazyOpen(const OptionValue &value)
{
    if (!value.text || equalNoCase(value.text, "smart")) {
        lazyOpen = restarts != 0;
        return;
    }
    lazyOpen = topology->readBool("@lazyOpen");
}

void readFieldTranslation(const OptionValue &value)
{
    try {
        fieldTranslationEnabled = getTranslationMode(value.text, false);
    } catch (IException *e) {
        e->Release();
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - fieldTranslationEnabled should not be '%s'",
                    value.text);
    }
}

void readBackgroundCopyClass(const OptionValue &value)
{
    const char *name = value.text;
    if (!name || !*name)
        return;
    if (equalNoCase(name, "none"))
        backgroundCopyClass = 0;
    else if (equalNoCase(name, "best-effort"))
        backgroundCopyClass = 2;
    else if (equalNoCase(name, "idle"))
        backgroundCopyClass = 3;
    else
        logOperatorWarning("Invalid backgroundCopyClass %s specified - ignored", name);
}

void useNAS(const OptionValue &value)
{
    if (value.number)
        useNASTranslation(topology.get());
    setRemoteNameTranslator(value.number ? translateNASName : nullptr);
}

uint64_t mebibytes(const OptionValue &value) { return uint64_t(value.number) << 20; }

} // namespace

const std::vector<OptionGroup> optionTable = {
    {OptionStep::Store,
     "Cluster store",
     {
         {"@lockPilk", none, Bool, false, any, to(startupOptions.lockPilk),
          "Work without the cluster store, from the state saved on this machine"},
         {"@pilkServers", none, Text, none, any, to(fileNameServicePilk), "Servers of the cluster store, a comma list"},
         {"@workunit", none, Text, none, noneWhenEmpty, to(startupOptions.workunit),
          "Id of a workunit to run once. Its debug values `quirn:NAME` override the options `@NAME`"},
     }},

    {OptionStep::Mode,
     "The node",
     {
         {"expert/@profileStartup", none, Bool, false, any, to(startupOptions.profileStartup),
          "Write a flame graph of the start-up"},
         {"expert/@profileStartupInterval", none, Real, 0.2, any, to(startupOptions.profileStartupInterval),
          "Seconds between its samples"},
         {"@localAgent", "@localSlave", Bool, false, any, to(localAgent),
          "Agent work runs inside this process. Needs a single channel"},
         {"@encryptInTransit", none, Bool, false, notWithLocalAgent,
          to(encryptInTransit,
             [](const OptionValue &value) {
                 if (value.number)
                     initSecretUdpKey();
             }),
          "Encrypt the packets between nodes with the key from the secret store"},
         {"@topologyServers", none, Text, none, any, to(startupOptions.topologyServers), "Accepted, without effect"},
         {"@name", none, Text, none, any, to(quirnName), "Name of the process and its cluster"},
         {"@loadWorkunit", none, Text, none, noneWhenEmpty, to(startupOptions.loadWorkunit),
          "Query library to run once"},
         {"@server", none, Bool, false, any, to(startupOptions.server),
          "Serve the one query library or workunit as the query `quirn`, instead of running it once"},
         {"@port", none, Int, 9876, portNumber, to(startupOptions.port), "Port for that when no farm is configured"},
     }},

    {OptionStep::Logging,
     "Channels, tracing and log",
     {
         {"@numChannels", none, Int, 0, any, to(numChannels),
          "Number of agent channels, to be checked against the layout. 0: whatever the layout gives"},
         {"@channels", none, Text, none, any, to(pendingOptions.channels),
          "Channels of this node: numbers, each with an optional `:` and replication level, a comma list"},
         {"@resolveLocally", none, Bool, OptionDefault(nullptr, "true when there are no `@pilkServers`"), any,
          readElsewhere, "Queries may name files by their path on this machine"},
         {"@traceLevel", none, Int, levelUnlessOnce, atMost100, to(traceLevel), "How much is logged, 0 to 100"},
         {"logging/@disabled", none, Bool, false, any, readElsewhere, "Turned off by a `@traceLevel` other than 0"},
         {"@udpStatsReportInterval", none, Int,
          OptionDefault([] { return int64_t(traceLevel ? 60000 : 0); }, "60000; 0 when `@traceLevel` is 0"), any,
          to(udpStatsReportInterval), "Milliseconds between reports of the transport's counters. 0: none"},
         {"@udpTraceFlow", none, Bool, false, any, to(udpTraceFlow), "Log the transport's flow control"},
         {"@udpTraceTimeouts", none, Bool, false, any, to(udpTraceTimeouts), "Log the transport's time-outs"},
         {"@udpTraceLevel", none, Int, levelUnlessOnce, any, to(udpTraceLevel), "How much the transport logs"},
         {"@memTraceLevel", none, Int, levelUnlessOnce, any,
          by([](const OptionValue &value) { quirnmem::setMemTraceLevel(unsigned(value.number)); }),
          "How much the row memory logs"},
         {"@soapTraceLevel", none, Int, levelUnlessOnce, any, to(soapTraceLevel),
          "How much outgoing web calls log. 5: requests and responses, too"},
         {"@soapLogSepString", none, Text, none, any, by([](const OptionValue &value) {
              if (value.text)
                  setSoapSepString(value.text);
          }),
          "Text in the place of line ends in their log"},
         {"@miscDebugTraceLevel", none, Int, 0, any, to(miscDebugTraceLevel),
          "Above 5: log where files are looked for"},
         {"@traceSpans", none, Bool, false, any,
          by([](const OptionValue &value) { setSpanLogging(value.number != 0); }),
          "Log a line for each request and workunit: ids, time and statistics"},
         {"@traceRemoteFiles", none, Bool, false, any, to(traceRemoteFiles), "Log the locations of file parts"},
         {"expert/@testAgentFailure", none, Int, 0, any, to(testAgentFailure),
          "Bits that make agents misbehave; for tests"},
         {"@stdlog", none, Bool, whenTracing, any, to(pendingOptions.stdlog), "Log to standard error"},
         {"@forceStdLog", none, Bool, false, any, to(pendingOptions.forceStdLog), "The same, whatever `@stdlog` says"},
         {"@minlog", none, Bool, false, any, to(pendingOptions.minlog), "Without time and thread there"},
         {"@logfile", none, Text, none, any, to(pendingOptions.logfile),
          "Log to this file, or to a new one each day in this directory"},
         {"@useLogQueue", none, Bool, true, any, to(pendingOptions.useLogQueue), "A thread of its own writes the log"},
         {"@logQueueLen", none, Int, 512, within<0, 10 * mostQueued>, to(pendingOptions.logQueueLen),
          "Messages that may wait for it"},
         {"@logQueueDrop", none, Int, 32, within<0, 10 * mostQueued>, to(pendingOptions.logQueueDrop),
          "Messages dropped when so many wait"},
         {"@enableSysLog", none, Bool, true, any, to(pendingOptions.enableSysLog),
          "With `@logfile`: messages for the operator also go to the system log"},
         {"@updateSecretsInBackground", none, Bool,
          OptionDefault([] { return int64_t(!runOnce); }, "true; false when a single query runs"), any,
          to(startupOptions.updateSecretsInBackground), "Follow changes of the secret store"},
         {"@restarts", none, Int, 0, any, to(restarts), "How often the node was restarted"},
     }},

    {OptionStep::Main,
     "Network, files and libraries",
     {
         {"@preferredSubnet", none, Text, none, noneWhenEmpty, to(pendingOptions.preferredSubnet),
          "Subnet of the address under which this node is known"},
         {"@preferredSubnetMask", none, Text, "255.255.255.0", any, to(pendingOptions.preferredSubnetMask), "Its mask"},
         {"@useNASTranslation", none, Bool, true, any, by(useNAS), "Find remote files below the mounts of `NAS/Mount`"},
         {"@linuxYield", none, Bool, false, any, to(linuxYield), "Give the processor away at each look for an abort"},
         {"@useMemoryMappedIndexes", none, Bool, false, any, to(useMemoryMappedIndexes), "Map index files into memory"},
         {"@flushKeyvexCacheOnOOM", none, Bool, true, any, to(flushKeyvexCacheOnOOM),
          "Drop the index caches when memory runs out"},
         {"expert/@recordStartupEvents", none, Bool, false, any, to(startupOptions.recordStartupEvents),
          "Record events until start-up completes"},
         {"expert/@recordAllEvents", none, Bool, false, any, to(startupOptions.recordAllEvents), "Record events"},
         {"expert/@recordEventOptions", none, Text, none, any, to(startupOptions.recordEventOptions),
          "Options of the event recorder"},
         {"expert/@recordEventFilename", none, Text, none, any, to(startupOptions.recordEventFilename), "Its file"},
         {"expert/@workunitGraphCacheEnabled", none, Bool, OptionDefault::builtIn(), any, to(workunitGraphCacheEnabled),
          "Keep parsed workunit graphs"},
         {"@kestroveLookupTimeout", none, Int, 10000, any,
          to(kestroveLookupTimeout, [](const OptionValue &value) { setRemoteFileTimeouts(unsigned(value.number), 0); }),
          "Milliseconds to wait for a remote file"},
         {"@affinity", none, Int64, 0, any, to(startupOptions.affinity),
          "Bit mask of the cores that the process may use. 0: all"},
         {"@systemMonitorInterval", none, Int, 60000, any, to(pendingOptions.systemMonitorInterval),
          "Milliseconds between the performance monitor's lines. 0: none"},
         {"expert/@useLegacyAES", none, Bool, false, any,
          by([](const OptionValue &value) { setLegacyAES(value.number != 0); }), "Only warns: there is no older mode"},
     }},

    {OptionStep::Main,
     "Memory and index caches",
     {
         {"@memoryStatsInterval", none, Int64, 60, any,
          to(memoryStatsInterval,
             [](const OptionValue &value) { quirnmem::setMemoryStatsInterval(uint64_t(value.number)); }),
          "Seconds between reports of the row memory. 0: none"},
         {"@memTraceSizeLimit", none, Int64, 0, any,
          by([](const OptionValue &value) { quirnmem::setMemTraceSizeLimit(memsize_t(value.number)); }),
          "Log rows of at least so many bytes. 0: none"},
         {"@totalMemoryLimit", none, Size, 0, any, to(pendingOptions.totalMemoryLimit),
          "Size of the row memory, such as `4G`, and limit of all HTTP replies; requests may take half as much. 0: 1 "
          "GiB. "
          "Held to 75% of the memory below"},
         {"@heapUseHugePages", none, Bool, false, any, to(pendingOptions.hugePages), "Row memory in huge pages"},
         {"@heapUseTransparentHugePages", none, Bool, true, any, to(pendingOptions.transparentHugePages),
          "Let the system choose huge pages for it"},
         {"@heapRetainMemory", none, Bool, false, any, to(pendingOptions.retainMemory), "Keep free pages"},
         {"@heapLockMemory", none, Bool, true, any, to(pendingOptions.lockMemory), "Never swap it out"},
         {"resources/@memory", none, Size, 0, any, to(pendingOptions.memory), "Memory that the node may use in all"},
         {"serverResources/@memory", none, Size, 0, any, to(pendingOptions.serverMemory),
          "The same with `@server`, when `resources` says nothing"},
         {"channelResources/@memory", none, Size, 0, any, to(pendingOptions.channelMemory),
          "The same without `@server`"},
         {"@compressPayloadInMemory", none, Bool, false, any,
          by([](const OptionValue &value) { setCompressPayloadInMemory(value.number != 0); }),
          "Keep cached index rows packed"},
         {"@nodeCacheMem", none, Int, 100, cacheSize,
          to(nodeCacheMB, [](const OptionValue &value) { setNodeCacheMem(mebibytes(value)); }),
          "MiB of the cache of index branches"},
         {"@leafCacheMem", none, Int, 50, cacheSize,
          to(leafCacheMB, [](const OptionValue &value) { setLeafCacheMem(mebibytes(value)); }),
          "MiB of the cache of index leaves"},
         {"@blobCacheMem", none, Int, 0, cacheSize,
          to(blobCacheMB, [](const OptionValue &value) { setBlobCacheMem(mebibytes(value)); }),
          "MiB of the cache of index blobs"},
         {"@nodeFetchThresholdNs", none, Int64, nullptr, any, by([](const OptionValue &value) {
              if (value.text)
                  setNodeFetchThresholdNs(value.number);
          }),
          "Log index reads that take longer, in nanoseconds"},
         {"@cacheReportPeriodSeconds", none, Int, 300, any, to(cacheReportPeriodSeconds),
          "Seconds between saves of what the page cache holds. 0: never"},
     }},

    {OptionStep::Main,
     "Defaults of queries",
     {
         {"@defaultMemoryLimit", none, Int64, 0, any, to(defaultMemoryLimit), "Bytes of row memory. 0: no limit"},
         {"@defaultLowPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[LowPriority]),
          "Milliseconds after which a low-priority query ends. 0: never"},
         {"@defaultHighPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[HighPriority]), "At high priority"},
         {"@defaultSLAPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[SLAPriority]), "At SLA priority"},
         {"@defaultLowPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[LowPriority]),
          "Milliseconds after which a warning is logged. 0: never"},
         {"@defaultHighPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[HighPriority]),
          "At high priority"},
         {"@defaultSLAPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[SLAPriority]),
          "At SLA priority"},
         {"@defaultLowPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[LowPriority]),
          "Milliseconds that a query takes at least"},
         {"@defaultHighPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[HighPriority]),
          "At high priority"},
         {"@defaultSLAPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[SLAPriority]),
          "At SLA priority"},
         {"@defaultStripLeadingWhitespace", none, Bool, true, any, to(defaultXmlReadFlags),
          "Ignore white space around values in requests"},
         {"@defaultParallelJoinPreload", none, Int, 0, any, to(defaultParallelJoinPreload),
          "Rows that parallel joins read ahead. -1: all"},
         {"@defaultConcatPreload", none, Int, 0, any, to(defaultConcatPreload), "The same of concatenations"},
         {"@defaultFetchPreload", none, Int, 0, any, to(defaultFetchPreload), "The same of fetches"},
         {"@defaultFullKeyedJoinPreload", none, Int, 0, any, to(defaultFullKeyedJoinPreload),
          "The same of full keyed joins"},
         {"@defaultKeyedJoinPreload", none, Int, 0, any, to(defaultKeyedJoinPreload), "The same of half keyed joins"},
         {"@defaultPrefetchProjectPreload", none, Int, 10, any, to(defaultPrefetchProjectPreload),
          "The same of prefetch projects"},
         {"@defaultStrandBlockSize", none, Int, usualStrandBlock, usualStrandBlockWhen0, to(defaultStrandBlockSize),
          "Rows in a block of a strand"},
         {"@defaultForceNumStrands", none, Int, 0, any, to(defaultForceNumStrands),
          "Strands of each activity. 0: as the activity wants"},
         {"@checkingHeap", none, Bool, false, any, to(defaultCheckingHeap), "Look for damaged rows; slow"},
         {"@disableLocalOptimizations", none, Bool, false, any, to(defaultDisableLocalOptimizations),
          "Read local indexes by the general way"},
         {"@coresPerQuery", none, Int, 0, any, to(coresPerQuery), "Cores to which a query is bound. 0: not bound"},
         {"@fieldTranslationEnabled", none, Text, "PayloadRemoveOnly", any, by(readFieldTranslation),
          "How files of another layout are read: `None`, `Payload`, `AlwaysDisk`, `AlwaysOXT` or `PayloadRemoveOnly`"},
         {"@ignoreMissingFiles", none, Bool, false, any, to(pretendAllOpt), "Treat every file as optional"},
         {"@traceActivityCharacteristics", none, Bool, false, any, to(traceActivityCharacteristics),
          "Log what activities know of their sources"},
         {"@timeActivities", none, Bool, true, any, to(defaultTimeActivities), "Activities time themselves"},
         {"@traceEnabled", none, Bool, false, any, to(defaultTraceEnabled), "TRACE activities log"},
         {"@traceLimit", none, Int, 10, any, to(defaultTraceLimit), "Rows that each of them logs"},
         {"@collectFactoryStatistics", none, Bool, true, any, to(defaultCollectFactoryStatistics),
          "Keep the statistics of all runs of a query"},
         {"@executeDependenciesSequentially", none, Bool, false, any, to(defaultExecuteDependenciesSequentially),
          "Run the dependencies of an activity one by one"},
         {"@startInputsSequentially", none, Bool, false, any, to(defaultStartInputsSequentially),
          "Start the inputs of an activity one by one"},
         {"@noSeekBuildIndex", none, Bool, false, any, to(defaultNoSeekBuildIndex),
          "Write indexes that can be sent as a stream"},
         {"@alwaysFailOnLeaks", none, Bool, false, any, to(alwaysFailOnLeaks),
          "Fail a query whose activities were not stopped"},
         {"@sinkMode", none, Text, "Automatic", any,
          by([](const OptionValue &value) { defaultSinkMode = getSinkMode(value.text); }),
          "How the outputs of a graph run: `sequential`, `parallel`, `parallelpersistent`, `automatic`, "
          "`automatic-parallel` or `automatic-persistent`"},
         {"@preloadOnceData", none, Bool, true, any, to(preloadOnceData), "Compute ONCE values when a query loads"},
         {"@reloadRetriesSuspended", none, Bool, true, any, to(reloadRetriesFailed),
          "A reload tries queries that failed to load again"},
         {"@allFilesDynamic", none, Bool, false, any, to(allFilesDynamic), "Look files up for each run"},
         {"@lockSuperFiles", none, Bool, false, any, to(lockSuperFiles), "Do not follow changes of superfiles"},
         {"@statsExpiryTime", none, Int, 3600, any, to(statsExpiryTime),
          "Seconds that the records of single runs are kept"},
     }},

    {OptionStep::Main,
     "Graphs and activities",
     {
         {"@parallelLoopFlowLimit", none, Int, 100, within<1, mostQueued>, to(parallelLoopFlowLimit),
          "Rows that a parallel LOOP has under way"},
         {"@traceStrands", none, Bool, false, any, to(traceStrands), "Log the making of strands"},
         {"@maxEmptyLoopIterations", none, Int, 1000, any, to(maxEmptyLoopIterations),
          "A LOOP with more iterations on no rows fails"},
         {"@maxGraphLoopIterations", none, Int, 1000, any, to(maxGraphLoopIterations),
          "A graph loop of more iterations fails"},
         {"@watchActivityId", none, Int, 0, any, to(watchActivityId),
          "Log the starts and stops of this activity. 0: of none"},
         {"@traceStartStop", none, Bool, false, any, to(traceStartStop), "Log the start and stop of activities"},
         {"@minimumInterestingActivityMs", none, Int64, 10, notNegative,
          by([](const OptionValue &value) { minimumInterestingActivityCycles = msToCycles(uint64_t(value.number)); }),
          "Activities that take less are left out of traces"},
         {"@parallelAggregate", none, Int, 0, threadsOfAggregate, to(parallelAggregate),
          "Threads of an aggregate over a file, at most four for each core. 0: one for each"},
         {"@indexReadChunkSize", none, Int, 60000, within<0, 100000000>, to(indexReadChunkSize),
          "Bytes after which an agent's reply is continued in another"},
         {"@preabortKeyedJoinsThreshold", none, Int, 100, any, to(preabortKeyedJoinsThreshold),
          "Keyed joins with a higher limit count their matches first"},
         {"@preabortIndexReadsThreshold", none, Int, 100, any, to(preabortIndexReadsThreshold),
          "Index reads with a higher limit count their matches first"},
         {"@continuationCompressThreshold", none, Int64, 1024, any, to(continuationCompressThreshold),
          "Compress longer states of continued reads. 0: never"},
         {"@simpleLocalKeyedJoins", none, Bool, true, any, to(simpleLocalKeyedJoins),
          "Keyed joins on a local index take a shorter way"},
         {"@minPayloadSize", none, Int, 800, within<0, 60000>, to(minPayloadSize),
          "Least room for entries in a request to agents, in bytes"},
         {"@dynPriorityAdjustTime", none, Int, 0, notNegative, by([](const OptionValue &value) {
              dynPriorityAdjustCycles = value.number ? msToCycles(uint64_t(value.number)) : 0;
          }),
          "Milliseconds after which a low-priority query goes to the background. 0: never"},
         {"@lowTimeout", none, Int, 10000, any, to(lowTimeout),
          "Milliseconds that all agents may be silent about a low-priority request before it fails"},
         {"@highTimeout", none, Int, 2000, any, to(highTimeout), "At high priority"},
         {"@slaTimeout", none, Int, 2000, any, to(slaTimeout), "At SLA priority"},
         {"@perChannelFlowLimit", none, Int, 10, within<1, mostQueued>, to(perChannelFlowLimit),
          "Requests that a remote read has under way for each channel"},
     }},

    {OptionStep::Main,
     "Requests and control",
     {
         {"@readTimeout", none, Int, 300, any, to(readTimeout), "Seconds to wait for more data of a client"},
         {"@enableHeartBeat", none, Bool, true, any, to(enableHeartBeat), "Tell clients that a query still runs"},
         {"@debugPermitted", none, Bool, true, any, to(debugPermitted), "Queries may run under the debugger"},
         {"@socketCheckInterval", none, Int,
          OptionDefault([] { return quietOnce(5000); }, "5000; 0 when a single query runs"), any,
          to(socketCheckInterval), "Milliseconds between looks whether the client is still there. 0: none"},
         {"@actResetLogPeriod", none, Int, 300, any, to(actResetLogPeriod),
          "Seconds in which one run may log errors of stopping activities. 0: none does"},
         {"@agentQueryReleaseDelaySeconds", "@slaveQueryReleaseDelaySeconds", Int, 60, any,
          to(agentQueryReleaseDelaySeconds), "Seconds that replaced queries stay loaded on agents"},
         {"@parallelQueryLoadThreads", none, Int, 0, threadsOfLoading, to(parallelQueryLoadThreads),
          "Queries that load at the same time. 0: one"},
         {"@maxLockAttempts", none, Int, 5, any, to(maxLockAttempts),
          "Attempts to lock all servers for a control command"},
         {"@maxBlockSize", none, Int, 10000000, any, to(maxBlockSize), "Bytes of the largest request"},
         {"@logFullQueries", none, Bool, false, any, to(logFullQueries),
          "Log the text of every request. Without it that of GET requests (at a `@traceLevel` above 0) and of those "
          "that fail is logged. `@blindLogging` leaves the values out"},
         {"expert/@alwaysSendSummaryStats", none, Bool, false, any, to(alwaysSendSummaryStats),
          "Replies carry a summary of statistics"},
         {"@blindLogging", none, Bool, false, any, to(blindLogging),
          "Log the text of requests without the values in it, also when they fail"},
         {"@trapTooManyActiveQueries", none, Bool, true, any, to(trapTooManyActiveQueries),
          "Log it as an error when a query is refused because too many run"},
         {"@requestArrayThreads", none, Int, 5, within<1, mostHelpers>, to(numRequestArrayThreads),
          "Requests of one array that run at the same time"},
         {"@leaveTime", none, Int,
          OptionDefault([] { return int64_t(-1); }, "5000 if anybody has asked for the health check, else 0"), any,
          to(leaveTime),
          "Milliseconds for which a node that was told to end goes on to serve, while its health check fails"},
         {"@serverThreads", none, Int, 30, within<1, mostThreads>, to(numServerThreads),
          "Threads of a farm that names no number"},
     }},

    {OptionStep::Main,
     "Agents",
     {
         {"@blockedLocalAgent", none, Bool, true, any, to(blockedLocalAgent),
          "Replies inside the process are packed into blocks"},
         {"@acknowledgeAllRequests", none, Bool, true, any, to(acknowledgeAllRequests),
          "Agents acknowledge requests; those that are not are sent again"},
         {"@packetAcknowledgeTimeout", none, Int, 100, any, to(packetAcknowledgeTimeout),
          "Milliseconds to wait for that"},
         {"@traceThreadStartDelay", none, Bool, true, any, to(traceThreadStartDelay),
          "Log agent threads that are slow to start"},
         {"@adjustBGThreadNiceValue", none, Int, 5, niceValue, to(adjustBGThreadNiceValue),
          "Nice value of background threads, 0 to 19"},
         {"@multicastPort", none, Int, 8887, portNumber, to(kznMulticastPort), "Port on which agents receive requests"},
         {"@doIbytiDelay", none, Bool, true, any, to(doIbytiDelay),
          "Agents leave a request to those ahead of them first"},
         {"@minIbytiDelay", none, Int, 2, any, to(minIbytiDelay), "Milliseconds that they wait at least"},
         {"@initIbytiDelay", none, Int, 50, any, to(initIbytiDelay), "Milliseconds that they wait at first"},
         {"@fastLaneQueue", none, Bool, true, any, to(fastLaneQueue),
          "High-priority replies have a queue of their own"},
         {"@udpMulticastBufferSize", none, Int, 262142, any, to(udpMulticastBufferSize),
          "Bytes of the receive buffer for requests"},
         {"@agentThreads", "@slaveThreads", Int, 30, within<1, mostThreads>, to(numAgentThreads),
          "Threads of each agent queue"},
         {"@checkCompleted", none, Bool, true, any, to(checkCompleted),
          "Do no work again whose reply only waits to be sent"},
         {"@prestartAgentThreads", "@prestartSlaveThreads", Bool, false, any, to(prestartAgentThreads),
          "Start all agent threads at once"},
         {"@delaySubchannelPackets", none, Bool, false, any, to(delaySubchannelPackets),
          "Pause 100 ms after each request; for tests"},
         {"@IBYTIbufferSize", none, Int, 10, within<0, mostQueued>, to(IBYTIbufferSize),
          "Early notices of other agents that are kept"},
         {"@IBYTIbufferLifetime", none, Int, OptionDefault([] { return int64_t(initIbytiDelay); }, "`@initIbytiDelay`"),
          any, to(IBYTIbufferLifetime), "Milliseconds for which they are kept"},
         {"@mergeAgentStatistics", "@mergeSlaveStatistics", Bool, true, any, to(mergeAgentStatistics),
          "Agents send their statistics back"},
         {"@limitWaitingWorkers", none, Bool, false, any, to(limitWaitingWorkers),
          "Only one idle agent thread at a time waits for work"},
     }},

    {OptionStep::Main,
     "Files",
     {
         {"@callbackRetries", none, Int, 3, any, to(callbackRetries), "Attempts to ask the server for a dynamic file"},
         {"@callbackTimeout", none, Int, 5000, any, to(callbackTimeout), "Milliseconds of each"},
         {"@copyResources", none, Bool, true, offWhenOneShot, to(copyResources),
          "Copy remote files to this machine. Off in one-shot runs"},
         {"@useRemoteResources", none, Bool, true, onWhenOneShot, to(useRemoteResources),
          "Read remote files where they are. On in one-shot runs"},
         {"@checkFileDate", none, Bool, true, any, to(checkFileDate), "A copy must have the time of the original"},
         {"@lazyOpen", none, Text, "smart", any, by(readLazyOpen),
          "Serve before all files are open: true, false, or `smart` for only after a restart"},
         {"@alwaysTrustFormatCrcs", none, Bool, true, any, to(alwaysTrustFormatCrcs),
          "Equal format checksums mean equal layouts"},
         {"@ignoreOrphans", none, Bool, true, any, to(ignoreOrphans), "Pass over outdated local copies"},
         {"@backgroundCopyClass", none, Text, "none", any, by(readBackgroundCopyClass),
          "I/O priority class of copying: `none`, `best-effort` or `idle`"},
         {"@backgroundCopyPrio", none, Int, 0, ioPriority, to(backgroundCopyPrio), "Level in it, 0 to 7"},
         {"@traceTranslations", none, Bool, true, any, to(traceTranslations), "Log how other layouts are read"},
         {"@useHardLink", none, Bool, false, any, to(useHardLink), "Link instead of copying where possible"},
         {"@localFilesExpire", none, Int, OptionDefault([] { return int64_t(-1); }, "never"), fileAge,
          to(maxFileAgeNS[LocalFiles]), "Milliseconds after which an unused local file is closed. 0: never"},
         {"@remoteFilesExpire", none, Int, 3600000, fileAge, to(maxFileAgeNS[RemoteFiles]), "The same of remote files"},
         {"@maxLocalFilesOpen", none, Int, 20000, any, to(maxFilesOpen[LocalFiles]), "Local files open at most"},
         {"@maxRemoteFilesOpen", none, Int, 1000, any, to(maxFilesOpen[RemoteFiles]), "Remote files open at most"},
         {"@minLocalFilesOpen", none, Int, halfOf(LocalFiles), belowMaxLocalFiles, to(minFilesOpen[LocalFiles]),
          "How many stay open when too many were"},
         {"@minRemoteFilesOpen", none, Int, halfOf(RemoteFiles), belowMaxRemoteFiles, to(minFilesOpen[RemoteFiles]),
          "The same of remote files"},
         {"@ignoreFileDateMismatches", none, Bool, false, any, to(ignoreFileDateMismatches), "Only log another time"},
         {"@ignoreFileSizeMismatches", none, Bool, false, any, to(ignoreFileSizeMismatches), "Only log another size"},
         {"@fileTimeFuzzySeconds", none, Int, 0, any, to(fileTimeFuzzySeconds), "Times so close count as equal"},
         {"@minFreeDiskSpace", none, Int64, 1073741824, any, to(minFreeDiskSpace),
          "Bytes of the disk that copies leave free"},
         {"@inMemoryKeysEnabled", none, Bool, true, any, to(inMemoryKeysEnabled),
          "Use indexes that packages keep in memory"},
     }},

    {OptionStep::Main,
     "Transport of replies",
     {
         {"@mtuPayload", none, Int, 0, payloadSize, to(pendingOptions.mtuPayload),
          "Bytes of the largest datagram, 1400 to 9000. 0: 1400, or 9000 with `@jumboFrames`"},
         {"@jumboFrames", none, Bool, false, any, to(pendingOptions.jumboFrames), "The network carries jumbo frames"},
         {"@multicastTTL", none, Int, 1, timeToLive, to(multicastTTL), "Time to live of multicast datagrams, 0 to 255"},
         {"@udpOutQsPriority", none, Int, 0, any, to(udpOutQsPriority),
          "Datagrams of a higher queue before one of the next. 0: all"},
         {"@udpSendTraceThresholdMs", none, Int, OptionDefault::builtIn(), any, to(udpSendTraceThresholdMs),
          "Log slower sends"},
         {"@udpPermitTimeout", none, Int, OptionDefault::builtIn(), any, to(udpPermitTimeout),
          "Milliseconds after which a silent sender loses its room"},
         {"@udpRequestTimeout", none, Int, OptionDefault::builtIn(), any, to(udpRequestTimeout),
          "Milliseconds after which a sender asks again"},
         {"@udpMaxPermitDeadTimeouts", none, Int, OptionDefault::builtIn(), permitDeadTimeouts,
          to(udpMaxPermitDeadTimeouts), "Lost permits after which a sender counts as gone. 0: never"},
         {"@udpRequestDeadTimeout", none, Int, OptionDefault::builtIn(), requestDeadTimeout, to(udpRequestDeadTimeout),
          "Milliseconds after which replies to a silent server are dropped. 0: never"},
         {"@udpDataSendTimeout", none, Int, OptionDefault::builtIn(), any, to(udpDataSendTimeout),
          "Milliseconds that a reply may wait to be sent"},
         {"@udpResendDelay", none, Int, OptionDefault::builtIn(), any, to(udpResendDelay),
          "Milliseconds before a datagram counts as lost"},
         {"@udpMaxClientPercent", none, Int, OptionDefault::builtIn(), any, to(udpMaxClientPercent),
          "Share of the receiver's room for one sender"},
         {"@udpFlowSocketsSize", none, Int, OptionDefault::builtIn(), any, to(udpFlowSocketsSize),
          "Bytes of the buffers of flow control"},
         {"@udpLocalWriteSocketSize", none, Int, OptionDefault::builtIn(), any, to(udpLocalWriteSocketSize),
          "Bytes of the send buffer"},
         {"@udpMaxPendingPermits", none, Int, OptionDefault::builtIn(), any, to(udpMaxPendingPermits),
          "Senders with much to send at the same time"},
         {"@udpMinSlotsPerSender", none, Int, OptionDefault::builtIn(), any, to(udpMinSlotsPerSender),
          "Datagrams that a sender may send unasked"},
         {"@udpFlowAckTimeout", none, Int, OptionDefault::builtIn(), flowAckTimeout, to(udpFlowAckTimeout),
          "Milliseconds within which data is acknowledged"},
         {"@udpResendLostPackets", none, Bool, true, any, to(udpResendLostPackets), "Send lost datagrams again"},
         {"@udpAssumeSequential", none, Bool, false, any, to(udpAssumeSequential),
          "The network keeps datagrams in order"},
         {"@udpResendAllMissingPackets", none, Bool, OptionDefault::builtIn(), any, to(udpResendAllMissingPackets),
          "Send all lost datagrams again at once"},
         {"@udpAdjustThreadPriorities", none, Bool, OptionDefault::builtIn(), any, to(udpAdjustThreadPriorities),
          "Its threads go first"},
         {"@udpAllowAsyncPermits", none, Bool, OptionDefault::builtIn(), any, to(udpAllowAsyncPermits),
          "Renew permits before they are used up"},
         {"@udpRemoveDuplicatePermits", none, Bool, OptionDefault::builtIn(), any, to(udpRemoveDuplicatePermits),
          "Accepted, without effect"},
         {"expert/@udpEncryptOnSendThread", none, Bool, OptionDefault::builtIn(), any, to(udpEncryptOnSendThread),
          "Accepted, without effect"},
         {"@udpNetworkSpeed", none, Int64, 10737418240, any, to(pendingOptions.udpNetworkSpeed),
          "Bits a second, to check the settings by"},
         {"@udpQueueSize", none, Int, 100, within<0, mostQueued>, to(pendingOptions.udpQueueSize),
          "Datagrams that a receiver has room for"},
         {"@udpSendQueueSize", none, Int, 50, within<0, mostQueued>, to(pendingOptions.udpSendQueueSize),
          "Datagrams that wait for one receiver"},
     }},

    {OptionStep::Main,
     "Directories, certificates and query sets",
     {
         {"@pluginDirectory", none, Text, OptionDefault(nullptr, "`plugins` in the package folder"), any,
          to(pendingOptions.pluginDirectory), "Directories of plug-ins, separated by `:`"},
         {"@queryDir", none, Text, OptionDefault(nullptr, "`queries` in the working directory"), any,
          to(pendingOptions.queryDir), "Directory of query libraries, unless `Directories` names one"},
         {"@certificateFileName", none, Text, none, any, to(pendingOptions.certificate),
          "Certificate that outgoing web calls show"},
         {"@privateKeyFileName", none, Text, none, any, to(pendingOptions.privateKey), "Its key"},
         {"@passphrase", none, Text, none, any, to(pendingOptions.passphrase), "The key's pass phrase"},
         {"@disableCachePrewarming", none, Bool, false, any, to(startupOptions.disableCachePrewarming),
          "Do not read ahead what the previous run had in its caches"},
         {"expert/@profileStartupFileName", none, Text, "startuptrace.svg", any,
          to(startupOptions.profileStartupFileName), "File for the flame graph of `expert/@profileStartup`"},
         {"expert/@perftrace", none, Bool, false, any, to(startupOptions.perftrace),
          "Write a flame graph of a single query"},
         {"expert/@perftraceFileName", none, Text, "perftrace.svg", any, to(startupOptions.perftraceFileName),
          "Its file"},
         {"@format", none, Text,
          OptionDefault(nullptr, "the first of `@xml`, `@csv` and `@raw` that is true, else `ascii`"), any,
          to(startupOptions.format), "Output format of a single query"},
         {"@chunkingHeap", none, Bool, true, any, noEffect, "Accepted, without effect"},
         {"@defaultVundConnectTimeout", none, Int64, 60, any, noEffect, "Accepted, without effect"},
         {"@linuxOS", none, Bool, true, any, noEffect, "Written by the node"},
         {"@querySets", none, Text, none, any, to(allQuerySetNames), "Query sets that the node serves, a comma list"},
     }},

    {OptionStep::Topology,
     "Layout of the cluster (one `QuirnServerProcess` with `@netAddress` for each node)",
     {
         {"expert/@addDummyNode", none, Bool, false, any, to(topologyOptions.addDummyNode),
          "A one-shot run without servers pretends to have a second node"},
         {"@numDataCopies", none, Int, 1, any, to(topologyOptions.numDataCopies), "Nodes that serve each channel"},
         {"@channelsPerNode", none, Int, 1, any, to(topologyOptions.channelsPerNode), "Channels of an overloaded node"},
         {"@agentConfig", "@slaveConfig", Text, "simple", any, to(topologyOptions.agentConfig),
          "`simple`: nodes take the channels in turn; `cyclic`: as many channels as nodes, copies on the next nodes; "
          "`overloaded`: several channels for each node"},
         {"@cyclicOffset", none, Int, 1, any, to(topologyOptions.cyclicOffset), "Distance of a cyclic copy"},
     }},

    {OptionStep::Farm,
     "Listeners: `QuirnFarmProcess`",
     {
         {"@port", "@servicePort", Int, 9876, portNumber, to(farmOptions.port),
          "Port. 0: run workunits from their queue. The listener with `public: false` beside that of the clients takes "
          "the "
          "port 10 above theirs"},
         {"@listenQueue", none, Int, 600, any, to(farmOptions.listenQueue), "Connections that may wait"},
         {"@numThreads", none, Int, 0, within<0, mostThreads>, to(farmOptions.numThreads),
          "Requests that run at once. Five more connections are served, and their requests refused with status 503 "
          "while all run; others wait. 0: `@serverThreads`"},
         {"@protocol", none, Text, "native", any, to(farmOptions.protocol), "Protocol; `ssl` is TLS"},
         {"@tls", none, Bool, false, any, to(farmOptions.tls), "Use TLS"},
         {"@public", none, Bool, true, any, to(farmOptions.isPublic),
          "For clients. If the configuration also has a listener with `public: false`, only that one accepts commands: "
          "it "
          "is reached from this machine alone or, on a cluster, at the address that the other nodes know"},
         {"@issuer", none, Text, OptionDefault(nullptr, "`public`, or `local` without `@public`"), any,
          to(farmOptions.issuer), "Issuer of the certificate"},
         {"@selfSigned", none, Bool, false, any, to(farmOptions.selfSigned),
          "Other nodes accept a self-signed certificate of this farm"},
         {"@disableMtls", none, Bool, false, any, to(farmOptions.disableMtls), "Ask clients for no certificate"},
         {"trusted_peers", none, Text, none, any, to(farmOptions.trustedPeers),
          "Clients whose certificates are accepted, by their common names: a comma list. For an `@issuer` other than "
          "`public`, which asks clients for no certificate"},
         {"@passphrase", none, Text, none, noneWhenEmpty, to(farmOptions.passphrase), "Pass phrase of the key file"},
         {"@certificateFileName", none, Text, none, any, to(farmOptions.certificateFileName),
          "Certificate file, when the issuer is not known"},
         {"@privateKeyFileName", none, Text, none, any, to(farmOptions.privateKeyFileName), "Its key file"},
         {"@suspended", none, Bool, false, any, to(farmOptions.suspended), "Begin without serving"},
         {"@so", none, Text, none, noneWhenEmpty, to(farmOptions.so), "Library of another protocol plug-in"},
         {"@config", none, Text, none, any, to(farmOptions.config), "Text for that plug-in"},
         {"@aclName", none, Text, none, noneWhenEmpty, to(farmOptions.aclName), "Access list"},
     }},

    {OptionStep::Access,
     "Access lists: `ACL` with `@name`, and its `Access` elements",
     {
         {"@base", none, Text, none, any, readElsewhere, "Include the list of this name here, instead of a statement"},
         {"@allow", none, Bool, true, any, to(accessOptions.allow),
          "Allow or deny. Of the elements that fit a request the last one decides"},
         {"@allowBlind", none, Bool, OptionDefault([] { return int64_t(accessOptions.allow); }, "`@allow`"), any,
          to(accessOptions.allowBlind), "The same for requests that ask not to be logged"},
         {"@ip", none, Text, none, any, to(accessOptions.ip), "Address of the client"},
         {"@mask", none, Text, none, any, to(accessOptions.mask), "Mask for it"},
         {"@query", none, Text, none, any, to(accessOptions.query),
          "Regular expression, looked for in the name of the query, and where it denies also in the text of the "
          "request"},
         {"@error", none, Text, none, any, to(accessOptions.error), "Text of a denial"},
         {"@errorCode", none, Int, OptionDefault([] { return int64_t(-1); }, "none"), any, to(accessOptions.errorCode),
          "Its error code"},
     }},

    {OptionStep::Elsewhere,
     "Other options",
     {
         {"UserMetric", none, Text, none, any, readElsewhere,
          "Elements with `@name` and `@regex`: a metric that counts matching log lines"},
         {"PreferredCluster", none, Text, none, any, readElsewhere,
          "Elements with `@name` and `@priority` (100): whose copies of files are read first"},
         {"Directories", none, Text, none, any, readElsewhere,
          "Element with `@query`, `@data`, `@data2`, `@data3`, `@data4`, `@spill` and `@temp`"},
         {"preload", none, Text, none, any, readElsewhere,
          "Elements that name the plug-ins to load. None: all; `none`: none"},
         {"storage/Plane", none, Text, none, any, readElsewhere,
          "Elements that name a place for files: `@name`, `@directory`, `@hosts` (this machine), `@default` for new "
          "files, `@defaultPersist` for persists, `@compressLogicalFiles`, `@blockedRandomIOKB`"},
         {"NAS/Mount", none, Text, none, any, readElsewhere,
          "Elements that say where files of other machines are mounted: those below `@prefix` are found below "
          "`@local`, and none outside of it"},
         {"RemoteFiles/Host", none, Text, none, any, readElsewhere,
          "Elements that say where this machine has the files of another one: those of `@address` are found below "
          "`@directory`, and none outside of it"},
         {"Environment/Cluster", none, Text, none, any, readElsewhere,
          "Elements that describe the clusters of the platform: `@name`, `@type`, `@size`, `@process`"},
         {"EnvironmentValue", none, Text, none, any, readElsewhere,
          "Elements with `@name` and `@value`, which queries can ask for"},
         {"@preferredPlanes", none, Text, none, any, readElsewhere,
          "Storage planes whose copies are read first, a comma list"},
         {"@allowedPipePrograms", none, Text, none, any, readElsewhere, "Programs that queries may start"},
         {"@tokenHosts", none, Text, "*", any, readElsewhere,
          "Hosts that the client's login may be shown to by calls of web services, a comma list"},
         {"@storeDirectory", none, Text, OptionDefault(nullptr, "`store` beside the directory of data files"), any,
          readElsewhere, "Where the embedded cluster store keeps its file"},
         {"expert/@storeBackend", none, Text, "embedded", any, readElsewhere,
          "What holds the cluster store: `embedded`, for a single machine, or `postgres`"},
         {"expert/@blockedRandomIOKB", none, Int, 0, any, readElsewhere,
          "Kilobytes that are read at once where indexes are looked up, unless the storage plane says it. 0: one page"},
         {"@storeDatabase", none, Text, none, any, readElsewhere,
          "Settings of the connection to PostgreSQL, such as `dbname=quirn user=quirn`"},
         {"@daemon", none, Bool, false, any, readElsewhere, "Run in the background"},
         {"@xml", none, Bool, false, any, readElsewhere, "See `@format`"},
         {"@csv", none, Bool, false, any, readElsewhere, "See `@format`"},
         {"@raw", none, Bool, false, any, readElsewhere, "See `@format`"},
         {"@packageFolder", none, Text, none, any, readElsewhere, "Where the platform is installed"},
         {"@heapCheckRows", none, Bool, false, any, readElsewhere, "Check every row of the process for damage; slow"},
         {"expert/@maxSeeksPerMatch", none, Int, 0, any, readElsewhere,
          "Log index reads that seek more often. 0: none"},
         {"@cacheTrackSize", none, Int64, OptionDefault(nullptr, "from the memory of the machine"), any, readElsewhere,
          "Bytes of page cache whose content is remembered for the next start. 0: none"},
         {"@warmOsCache", none, Bool, true, any, readElsewhere,
          "Read ahead what the previous run had in the page cache"},
         {"@sendMaxRate", none, Int, 0, any, readElsewhere, "KiB of requests sent in each period. 0: no limit"},
         {"@sendMaxRatePeriod", none, Int, 1, any, readElsewhere, "Milliseconds of that period"},
         {"@serverFlowPort", none, Int, 9000, any, readElsewhere, "Port for flow control at the server"},
         {"@dataPort", none, Int, 9001, any, readElsewhere, "Port for replies of agents"},
         {"@clientFlowPort", none, Int, 9002, any, readElsewhere, "Port for flow control at the agent"},
         {"@udpSendFlowOnDataPort", none, Bool, true, any, readElsewhere, "Agents ask on the data port"},
         {"@targetAliases", none, Text, none, any, readElsewhere,
          "Other names of query sets: `alias=target`, a comma list"},
         {"@maxHttpConnectionRequests", none, Int, 0, any, readElsewhere, "Requests on one HTTP connection. 0: one"},
         {"@maxHttpKeepAliveWait", none, Int, 5000, any, readElsewhere, "Milliseconds to wait for the next of them"},
         {"@ldapUser", none, Text, "quirn", any, readElsewhere, "User in whose name the node reads the cluster store"},
         {"@ldapPassword", none, Text, none, any, readElsewhere, "That user's password"},
         {"@resetWorkflow", none, Bool, false, any, readElsewhere, "Run a workunit from its beginning"},
         {"@queueNames", none, Text, OptionDefault(nullptr, "those of the cluster"), any, readElsewhere,
          "Workunit queues, a comma list"},
     }},
};

static const bool defaultsApplied = (applyOptionDefaults(), true);
