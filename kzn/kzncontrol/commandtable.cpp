#include "kzn/kzn/signals.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/handlers.h"

static void doNothing(const ControlCall &) {} // the listener has done what there is to do

/// Defines a handler for each name, so that the error says which command it was.
#define UNIMPLEMENTED_COMMAND(name)                                                                                    \
    {                                                                                                                  \
        name, "", [](const ControlCall &) { UNIMPLEMENTED; }, ""                                                       \
    }

static constexpr char onlyTells[] = "";
static constexpr ShownAs number = ShownAs::number, hidden = ShownAs::nothing;

const std::vector<ControlGroup> controlTable = {
    {"The node",
     {
         {"alive", "", getAlive, "Shows that the node answers, and how often it was restarted", onlyTells},
         {"getBuildVersion", "", getBuildVersion, "Shows which build of Quirn is running", onlyTells},
         {"getClusterName", "", getClusterName, "Shows the `name` of the node's process", onlyTells},
         {"topology", "", getTopologyText, "Shows the configuration in use, without its secrets", onlyTells},
         {"toposerver", "`@freeze` bool", getTopoServer,
          "Shows the servers and agents of the cluster. With `@freeze`, it only records whether this list is frozen",
          "@freeze"},
         {"closedown", "", closedownNode, "Stops the node after its current requests have finished"},
         {"restart", "", restartNode,
          "Ends the process with exit status 1 after 5 seconds, so that a supervisor starts it again. There is no "
          "answer"},
     }},
    {"Queries",
     {
         {"queries", "`Query/@id` texts (all)", listQueries,
          "Lists the queries and their aliases, and shows which queries are suspended. A suspended query could not be "
          "loaded",
          onlyTells},
         {"getQueryXrefInfo", "`Query/@id` texts (all)", listQueriesWithFiles,
          "Lists the queries with the files that each activity uses", onlyTells},
         {"getQuery", "`@id` text", getQuery, "Shows the graphs of a query", onlyTells},
         {"getQueryWarningTime", "`Query/@id` text", getQueryWarningTime,
          "Shows after how many milliseconds a run of a query is logged as slow", onlyTells},
         {"activeQueries", "", listActiveQueries, "Lists the queries that are running under the debugger", onlyTells},
         {"queryPackageInfo", "", listPackages,
          "Lists the query sets and their package maps. A package map says which files the queries use", onlyTells},
     }},
    {"Statistics of queries",
     {
         {"queryStats",
          "`Query/@id` text, `Query/@action` `listGraphNames`, `selectGraph` or `allGraphs` (`allGraphs`), "
          "`Query/@name` text, `Query/@wuid` text",
          getQueryStats,
          "Shows the graphs of a query with the statistics of each activity. With `Query/@wuid`, the statistics are "
          "written into this workunit; `*` creates a workunit that is kept for a day"},
         {"queryAggregates",
          "`@from` time (the start), `@to` time (now), `Query/@id` text, `@rawStats` bool (false), `@all` bool (true)",
          getQueryAggregates,
          "Shows the number of runs, the failures and the durations of one query or of all queries in a period",
          onlyTells},
         {"activitymetrics", "", listActivityMetrics, "Shows the counters of each activity", onlyTells},
         {"resetquerystats", "`Query/@id` texts (all), `Query/@target` text", resetQueryStats,
          "Sets the statistics of activities to 0. With `Query/@target`, only queries of this query set are affected"},
     }},
    {"The cluster store",
     {
         {"state", "", getState,
          "Shows whether the cluster store is connected and where it is. Also shows hashes of what the node serves, "
          "and which queries are not served as they were published",
          onlyTells},
         {"reload", "`@forceRetry` bool (false)", reload,
          "Loads all query sets again and waits until this is done. With `@forceRetry`, it also loads queries again "
          "that failed, or that still use old settings. `Failed` elements name the queries that cannot run, with the "
          "reason. If such an element has `servedAsBefore`, the node keeps serving the previous version. If it also "
          "has `untilRestart`, the data of that version has been replaced, so that a restarted node cannot serve it"},
         {"waitForReload", "", waitForReload,
          "Waits until this node serves everything that was published before this command"},
         {"lockPilk", "", lockPilk,
          "Disconnects the node from the cluster store. The node then works from its saved state"},
         {"unlockPilk", "", unlockPilk, "Allows the node to connect to the cluster store again after `lockPilk`"},
         {"resetremotepilkcache", "", resetGroups, "Clears the cached lists of node groups"},
     }},
    {"Files and indexes",
     {
         {"numFilesToProcess", "", getNumFilesToProcess, "Shows how many files are waiting to be copied", onlyTells},
         {"listFileOpenErrors", "", listFileOpenErrors,
          "Lists the files that could not be opened at some time since the node started, and the paths of copies on "
          "this machine that cannot be read or are damaged",
          onlyTells},
         {"closeExpired", "", closeExpired, "Closes all files that were not used recently"},
         {"closeLocalExpired", "", closeLocalExpired, "Closes the files on this machine that were not used recently"},
         {"closeRemoteExpired", "", closeRemoteExpired,
          "Closes the files on other machines that were not used recently"},
         {"resetcache", "", resetAgentFiles, "Releases the files that agents looked up for single runs of queries"},
         {"cacheInfo", "`@channel` number (all), `@clear` bool (false)", getCacheInfo,
          "Lists the pages of data files in the page cache. With `@clear`, the node also clears this list", "@clear"},
         {"setCacheInfo", "`CacheInfo` elements", setCacheInfo,
          "Reads the listed pages ahead. The `CacheInfo` elements come from an answer to `cacheInfo`"},
         {"indexmetrics", "", getIndexMetrics, "Shows the counters of the index caches", onlyTells},
         {"resetindexmetrics", "", resetIndexMetrics, "Sets the counters of the index caches to 0"},
         {"clearIndexCache", "`@clearAll` bool (true)", clearIndexCache,
          "Closes open indexes. If `@clearAll` is false, only indexes that are not in use are closed"},
         {"steppingEnabled", "`@val` bool (true)", setStepping,
          "Allows or forbids index reads to skip rows that a join cannot use"},
     }},
    {"Memory",
     {
         {"quirnmemstats", "", getMemoryStats, "Shows how much row memory and how many data buffers are in use",
          onlyTells},
         {"getMemLocked", "", getMemLocked, "Shows whether the row memory is protected from being swapped out",
          onlyTells},
         {"memlock", "", lockMemory, "Protects the row memory from being swapped out"},
         {"memunlock", "", unlockMemory, "Allows the row memory to be swapped out"},
     }},
    {"Measurements and recordings",
     {
         {"metrics", "", getMetrics,
          "Shows the counters of the node. Times are in milliseconds; `lo`, `hi`, `sla` and `bg` are priorities",
          onlyTells},
         {"resetmetrics", "", resetMetrics,
          "Sets some counters of `metrics` to 0: the numbers of queries, their average times, and what `userMetric` "
          "counts. "
          "All others continue"},
         {"userMetric", "`@name` text, `@regex` text", addUserMetric,
          "Adds a counter to `metrics`. It counts the log lines that match `@regex`"},
         {"timings", "`@reset` bool (false)", getTimings,
          "Shows how long sections of the code took. With `@reset`, these times are then set to 0", "@reset"},
         {"perf", "`@time` number (60), `@interval` number (0.2)", profile,
          "Samples the process for `@time` seconds and shows the call stacks. There is one sample for each `@interval` "
          "seconds of processor time. Commands that change something have to wait"},
         {"systemMonitor", "`@interval` number (60000), `@enable` bool (true)", setSystemMonitor,
          "Logs processor, memory and disk use every `@interval` milliseconds. `@enable=0` stops this"},
         {"startEventRecording", "`@options` text, `@filename` text", startEventRecording,
          "Records events of the engine in a new file in the log directory"},
         {"pauseEventRecording", "`@audit` bool (false)", pauseEventRecording,
          "Pauses the recording of events. With `@audit`, the pause is recorded, too"},
         {"resumeEventRecording", "`@audit` bool (false)", resumeEventRecording,
          "Continues a paused recording of events. With `@audit`, this is recorded, too"},
         {"stopEventRecording", "", stopEventRecording, "Stops the recording of events"},
     }},
    {"Settings",
     {
         {"blobCacheMem", {"@val", 0, "@blobCacheMem"}},
         {"checkCompleted", {"@val", 1, "@checkCompleted"}},
         {"checkingHeap", {"@val", 1, "@checkingHeap", number}},
         {"defaultConcatPreload", {"@val", 0, "@defaultConcatPreload"}},
         {"defaultFetchPreload", {"@val", 0, "@defaultFetchPreload"}},
         {"defaultFullKeyedJoinPreload", {"@val", 0, "@defaultFullKeyedJoinPreload"}},
         {"defaultHighPriorityTimeLimit", {"@limit", 0, "@defaultHighPriorityTimeLimit"}},
         {"defaultHighPriorityTimeWarning", {"@limit", 0, "@defaultHighPriorityTimeWarning"}},
         {"defaultKeyedJoinPreload", {"@val", 0, "@defaultKeyedJoinPreload"}},
         {"defaultLowPriorityTimeLimit", {"@limit", 0, "@defaultLowPriorityTimeLimit"}},
         {"defaultLowPriorityTimeWarning", {"@limit", 0, "@defaultLowPriorityTimeWarning"}},
         {"defaultParallelJoinPreload", {"@val", 0, "@defaultParallelJoinPreload"}},
         {"defaultSLAPriorityTimeLimit", {"@limit", 0, "@defaultSLAPriorityTimeLimit"}},
         {"defaultSLAPriorityTimeWarning", {"@limit", 0, "@defaultSLAPriorityTimeWarning"}},
         {"doIbytiDelay", {"@val", 1, "@doIbytiDelay"}},
         {"fieldTranslationEnabled", {"@val", 0, "@fieldTranslationEnabled"}, setFieldTranslation},
         {"flushKeyvexCacheOnOOM", {"@val", 1, "@flushKeyvexCacheOnOOM", number}},
         {"inMemoryKeysEnabled", {"@val", 1, "@inMemoryKeysEnabled"}},
         {"kestroveLookupTimeout", {"@val", 10000, "@kestroveLookupTimeout"}},
         {"leafCacheMem", {"@val", 50, "@leafCacheMem"}},
         {"logfullqueries", {"@val", 1, "@logFullQueries"}},
         {"memoryStatsInterval", {"@val", 0, "@memoryStatsInterval"}},
         {"memtrace", {"@level", 0, "@memTraceLevel"}},
         {"memtracesizelimit", {"@val", 0, "@memTraceSizeLimit", ShownAs::itself, "@value"}},
         {"minFreeDiskSpace", {"@val", 1048576, "@minFreeDiskSpace"}},
         {"misctrace", {"@level", 0, "@miscDebugTraceLevel"}},
         {"nodeCacheMem", {"@val", 100, "@nodeCacheMem"}},
         {"parallelAggregate", {"@val", 0, "@parallelAggregate"}},
         {"preabortIndexReadsThreshold", {"@val", 100, "@preabortIndexReadsThreshold"}},
         {"preabortKeyedJoinsThreshold", {"@val", 100, "@preabortKeyedJoinsThreshold"}},
         {"setAffinity", {"@val", 0, "@affinity"}, setAffinity},
         {"setCopyResources", {"@val", 1, "@copyResources"}},
         {"simpleLocalKeyedJoins", {"@val", 1, "@simpleLocalKeyedJoins", hidden}},
         {"soapTrace", {"@level", 0, "@soapTraceLevel"}},
         {"socketCheckInterval", {"@val", 0, "@socketCheckInterval"}},
         {"testAgentFailure", {"@val", -1, "expert/@testAgentFailure", hidden}},
         {"timeActivities", {"@val", 1, "@timeActivities", number}},
         {"trace", {"@level", 0, "@traceLevel"}},
         {"traceStartStop", {"@val", 1, "@traceStartStop", number}},
         {"udptrace", {"@level", 0, "@udpTraceLevel"}},
         {"watchActivityId", {"@id", 1, "@watchActivityId", hidden}},
     }},
    {"Access",
     {
         {"aclupdate", "`ACL` element with `Access` elements", doNothing,
          "Adds access rules to the clients' port. They are lost when the node stops. If the node has only one port, "
          "the rules are for that port"},
         {"queryaclinfo", "", doNothing,
          "Shows the access rules of the clients' port. If the node has only one port, it shows the rules of this port",
          onlyTells},
         {"getACLinfo", "", doNothing, "Does nothing. Use `queryaclinfo` to see the access rules", onlyTells},
     }},
    {nullptr,
     {
         UNIMPLEMENTED_COMMAND("deleteUnneededPhysicalFiles"),
         UNIMPLEMENTED_COMMAND("deleteUnneededQueryCacheFiles"),
         UNIMPLEMENTED_COMMAND("listUnusedFiles"),
         UNIMPLEMENTED_COMMAND("queryWuid"),
         UNIMPLEMENTED_COMMAND("retrieveActivityDetails"),
         UNIMPLEMENTED_COMMAND("retrieveFileInfo"),
         UNIMPLEMENTED_COMMAND("soapInfo"),
         UNIMPLEMENTED_COMMAND("unsuspend"),
     }},
};
