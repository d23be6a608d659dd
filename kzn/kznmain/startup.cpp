// The life of a node. Everything is started in one fixed order and stopped in another, whatever fails on the way.
#include "kzn/kzn/errors.h"

#include "kzn/kzn/process.h"
#include "kzn/kzn/requestids.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznmain/entry.h"
#include "kzn/kznmain/farms.h"
#include "kzn/kznmain/metrics.h"
#include "kzn/kznmain/options.h"
#include "kzn/kznmain/topology.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznpilk/workunitoptions.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznqueue/queue.h"
#include "kzn/kznstate/eventrecording.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "kzn/kznstate/plugins.h"
#include "kzn/kznstate/replacedagents.h"
#include "platform/core/atend.h"
#include "platform/core/buildhash.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/index/keycache.h"
#include "platform/io/file.h"
#include "platform/io/heldfiles.h"
#include "platform/io/secret.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/health.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/rowmem/rowmem.h"
#include "platform/store/backend.h"
#include "platform/store/planes.h"
#include "platform/store/storeplace.h"
#include "platform/threads/thread.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/resource.h>
#include <unistd.h>

/// This function belongs to the heap with which the programs are linked. Sanitizers and tests have another heap.
extern "C" __attribute__((weak)) int mallctl(const char *name, void *old, size_t *oldSize, void *value, size_t size);

namespace {

std::atomic<int> exitStatus{0};
StringBuffer firstFailure; // kept until the process has ended, when it is the last message

/// Writes one line that an operator can find: in the log, and on standard error wherever the log goes.
void reportFailure(int code, const char *text)
{
    exitStatus = 1;
    if (firstFailure.isEmpty())
        firstFailure.append(text);
    logInternalError("EXCEPTION: (%d): %s", code, text);
    if (!isLoggingToStdErr())
        fprintf(stderr, "EXCEPTION: (%d): %s\n", code, text);
}

/// Runs one stage of the node's life. If it throws, the error is reported, and the next stage follows.
template <class Stage> bool guarded(Stage stage)
{
    try {
        stage();
        return true;
    } catch (...) {
        const Owned<IException> failure(takeCaught());
        reportFailure(failure->errorCode(), messageOf(*failure).c_str());
    }
    return false;
}

constexpr char startQueryYaml[] = R"(
version: "1.0"
quirn:
  allFilesDynamic: true
  localAgent: true
  numChannels: 1
  queueNames: quirn.quirn
  traceLevel: 0
  server: false
  logging:
    disabled: true
)";

/// Gives protocol plug-ins access to the configuration.
class CZorvProtocolPluginCtx final : public CInterfaceOf<IZorvProtocolPluginContext>
{
public:
    int ctxGetPropInt(const char *name, int defaultValue) const override
    {
        return topology->readInt(name, defaultValue);
    }
    bool ctxGetPropBool(const char *name, bool defaultValue) const override
    {
        return topology->readBool(name, defaultValue);
    }
    const char *ctxQueryProp(const char *name) const override { return topology->queryText(name); }
};

/// Profiles one phase, and writes a flame graph. If this fails, the failure is logged, and has no other effect.
class PhaseProfile
{
public:
    void start(double seconds)
    {
        tracer.setInterval(seconds);
        tracer.start();
        started = true;
    }
    void finish(const char *phase, const char *file)
    {
        if (!started)
            return;
        started = false;
        tracer.stop();
        try {
            tracer.writeFlameGraph(file);
            DBGLOG("Flame graph for %s written to %s", phase, file);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e, "Failed to write flame graph for %s to %s", phase, file);
        }
    }

private:
    PerfTracer tracer;
    bool started = false;
};

class Node
{
public:
    Node(const char **argv, const char *defaultYaml) : argv(argv), defaultYaml(defaultYaml) {}
    void live();

private:
    void loadTopology();
    void chooseMode();
    void applyOptions();
    void startRecording();
    void startServices();
    void serve();
    void waitForAbort();
    void leave();
    void runSingleQuery();
    void stopServices();
    void releaseProcess();

    const char **const argv;
    const char *const defaultYaml;
    Owned<IFile> sentinel; ///< the file that exists while this node serves
    Owned<IQueryDll> oneShotQuery;
    Owned<IPacketDiscarder> discarder;
    Owned<IZorvProtocolPluginContext> protocolContext;
    PhaseProfile startupProfile;
};

void Node::live()
{
    bool started = guarded([this] {
        loadTopology();
        chooseMode();
        addAbortHandler(quirnAbortHandler); // it has to know the mode; before, a request to stop ends the process
        applyOptions();
        startServices();
    });
    if (started) {
        guarded([this] { runOnce ? runSingleQuery() : serve(); });
        DBGLOG("Quirn closing down");
        logCacheState();
    }
    guarded([this] { stopServices(); });
    guarded([this] { releaseProcess(); });
    removeAbortHandler(quirnAbortHandler);
    clearAbortRequest();
    if (!firstFailure.isEmpty())
        tellSystemd(("STATUS=" + std::string(firstFailure.text())).c_str());
    if (!firstFailure.isEmpty() && isLoggingToStdErr()) { // otherwise it is the last line already
        flushLog();
        fprintf(stderr, "Quirn has stopped: %s\n", firstFailure.text());
    }
}

IPropertyTree *readConfiguration(const char **argv, const char *defaultYaml)
{
    return loadConfiguration(defaultYaml, argv, "quirn", "QUIRN", "QuirnTopology.xml", &queryOptionForm());
}

void Node::loadTopology()
{
    topologyFile.clear();
    topologyFile.append(codeDirectory).append("QuirnTopology.xml");
    useOldTopology = Owned<IFile>(createFileObject(topologyFile.text()))->exists();
    topology.take(readConfiguration(argv, defaultYaml));
    readStoreOptions();
    saveTopology(startupOptions.lockPilk);
    if (const char *wuid = startupOptions.workunit.get())
        applyWorkunitOptions(wuid, topology.get());
}

/// Decides whether this process serves requests, or runs one query and ends.
void Node::chooseMode()
{
    readPlaces();
    readModeOptions();
    if (startupOptions.profileStartup)
        startupProfile.start(startupOptions.profileStartupInterval);
    const char *wuid = startupOptions.workunit.get();
    if (wuid)
        setDefaultJobName(wuid);
    if (const char *library = startupOptions.loadWorkunit.get()) {
        allowDllPath(library);
        oneShotQuery.take(createQueryDll(library));
    } else {
        oneShotQuery.take(getEmbeddedQueryDll(argv[0]));
    }

    oneShotQuirn = oneShotQuery || wuid;
    if (!oneShotQuirn && defaultYaml == startQueryYaml && !startupOptions.server)
        throwError(MSGAUD_operator, errorSettings,
                   "No query to run: name its library with --loadWorkunit=FILE, or its workunit with --workunit=ID");
    runOnce = oneShotQuirn && !startupOptions.server;
    if (runOnce) // a data program may read a file several times
        readHeldFiles();
    if (!runOnce) { // a node that serves in the same directory keeps its own file
        sentinel.take(createSentinelTarget());
        removeSentinelFile(sentinel.get());
    }
    if (wuid)
        DBGLOG("Starting quirn - wuid=%s", wuid);
    if (oneShotQuirn && !runOnce && !topology->exists("QuirnFarmProcess"))
        topology->addChild("QuirnFarmProcess", createPTree("QuirnFarmProcess"))->writeInt("@port", startupOptions.port);
}

/// Refuses a query set whose URLs are those of commands.
static void checkQuerySets()
{
    for (unsigned i = 0; i < allQuerySetNames.length(); ++i)
        if (equalNoCase(allQuerySetNames.item(i), "control"))
            throwError(MSGAUD_operator, errorSettings,
                       "querySets cannot name \"control\", because /control/NAME is the URL of a command. Publish its "
                       "queries to a query set with another name");
}

/// Raises the limit of open files. Shells commonly allow 1024, which is less than the parts of one large file.
static void raiseFileLimit()
{
    constexpr rlim_t others = 10000; // mostly connections
    const rlim_t needed = maxFilesOpen[LocalFiles] + maxFilesOpen[RemoteFiles] + others;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= needed)
        return;
    limit.rlim_cur = std::min(needed, limit.rlim_max);
    setrlimit(RLIMIT_NOFILE, &limit);
}

void Node::applyOptions()
{
    readLoggingOptions();
    quirnMetrics.take(createQuirnMetricsManager());
    if (startupOptions.updateSecretsInBackground)
        startSecretUpdateThread(0);
    for (auto &[name, regex] : startupOptions.userMetrics)
        quirnMetrics->addUserMetric(name.c_str(), regex.c_str());
    if (restarts)
        setStartRuid(restarts);
    if (traceLevel) {
        const std::string hash = getBuildHash();
        if (restarts)
            DBGLOG("Quirn restarting: restarts = %u build = %s %s", restarts.get(), queryBuildVersion(), hash.c_str());
        else
            DBGLOG("Quirn starting, build = %s %s", queryBuildVersion(), hash.c_str());
    }
    readOptions();
    checkQuerySets();
    raiseFileLimit();
    updateAffinity(startupOptions.affinity);
    if (startupOptions.recordStartupEvents || startupOptions.recordAllEvents)
        startRecording();
}

void Node::startRecording()
{
    try {
        startQuirnEventRecording(startupOptions.recordEventOptions.get(), startupOptions.recordEventFilename.get());
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(MCoperatorError, e, "Failed to start event recording");
    }
}

void Node::startServices()
{
    readStaticTopology();
    currentTopologyHash = originalTopologyHash = getTopologyHash(); // from now on, start-up does not change the
                                                                    // configuration
    if (!localAgent) {
        moveRuidToRandomPlace();
        openMulticastSocket();
    }
    if (!oneShotQuirn) {
        queryFileCache()->start();
        loadPlugins();
    }
    queryReplacedAgents().open();

    globalPackageSetManager.take(createQuirnPackageSetManager(oneShotQuery.detach()));
    ElapsedTimer loading;
    globalPackageSetManager->load();
    if (traceLevel)
        DBGLOG("Loading all packages took %ums", loading.elapsedMs());

    QOQ = createOutputQueueManager(numAgentThreads, encryptInTransit);
    QOQ->start();
    discarder.take(createPacketDiscarder());
    globalPackageSetManager->preloadOnce();
    initializeStoragePlanes(false, true);
    enableSEHtoExceptionMapping();
    setSEHtoExceptionHandler(&abortHandler);
    protocolContext.take(new CZorvProtocolPluginCtx);
}

bool hasQueries(const CQuirnPackageSetWatcher &configuration, const char *querySet)
{
    bool any = false;
    for (const CQuirnPackageSetWatcher::Binding &binding : configuration.queryBindings())
        if (binding.isActive() && strcmp(binding.manager->queryQuerySetName(), querySet) == 0)
            binding.queries->server->forEachQuery([&](const char *, const IQueryFactory *) { any = true; });
    return any;
}

/// Warns of query sets without queries. The name of such a query set may be misspelt. Or the node was started in
/// another directory than usual, and finds another store there.
void warnOfEmptySets()
{
    if (!allQuerySetNames.length())
        logOperatorWarning("No query is served: the option querySets names no query set");
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    for (unsigned i = 0; i < allQuerySetNames.length(); ++i) {
        const char *querySet = allQuerySetNames.item(i);
        if (hasQueries(*configuration, querySet))
            continue;
        StringBuffer place, failure;
        if (!getStoreFailure(failure).isEmpty()) {
            logOperatorWarning("No query of the query set %s is served before the cluster store can be reached: %s",
                               querySet, failure.text());
            continue;
        }
        logOperatorWarning(
            "No query of the query set %s is served: the cluster store (%s) has none for this node. Publish queries "
            "with quirnpublish, or start the node in the folder that has its store",
            querySet, fileNameServicePilk.isEmpty() ? "not named by the configuration" : getStorePlace(place).text());
    }
}

/// Writes the file that says that this node serves. If the disk is full, the node serves without the file.
static void tellServing(IFile *sentinel)
{
    try {
        writeSentinelFile(sentinel);
    } catch (IException *e) {
        logException(Owned<IException>(e).get());
    }
}

void Node::serve()
{
    startFarms(*protocolContext);
    warnOfEmptySets();
    if (!startupOptions.disableCachePrewarming)
        queryFileCache()->loadSavedOsCacheInfo();
    queryFileCache()->startCacheReporter();
    tellServing(sentinel.get());
    unsigned localTrees, atomTrees;
    countPTrees(localTrees, atomTrees);
    DBGLOG("Startup completed - LPT=%u APT=%u", localTrees, atomTrees);
    if (startupOptions.recordStartupEvents)
        stopQuirnEventRecording(nullptr);
    startupProfile.finish("startup", startupOptions.profileStartupFileName.get());
    waitForAbort();
    leave();
}

void Node::waitForAbort()
{
    DBGLOG("Waiting for queries");
    daemonStarted();
    addAbortHandler(&waiter);
    const AtEnd end([] { removeAbortHandler(&waiter); });
    waiter.wait();
}

/// Reports that the node is leaving, and waits. Load balancers take some seconds to notice that they have to send the
/// requests for this node to others.
void Node::leave()
{
    static HealthReason leaving("The node is shutting down");
    constexpr int enoughMs = 5000;
    leaving.set(true);
    isLeaving = true;
    const int ms = leaveTime >= 0 ? leaveTime.get() : isHealthWatched ? enoughMs : 0;
    if (!ms)
        return;
    DBGLOG("Shutting down: new requests are still served for %d ms", ms);
    sleepMs(unsigned(ms));
}

void Node::runSingleQuery()
{
    daemonStarted();
    PhaseProfile profile;
    if (startupOptions.perftrace)
        profile.start(0.2);
    agentQueryReleaseDelaySeconds = 0;
    if (const char *wuid = startupOptions.workunit.get()) {
        Owned<IZorvProtocolListener> listener(createQuirnWorkUnitListener(1, false));
        guarded([&] { listener->runOnce(wuid); });
    } else {
        Owned<IZorvProtocolPlugin> plugin(loadZorvProtocolPlugin(protocolContext.get(), nullptr));
        Owned<IZorvProtocolMsgSink> sink(createQuirnProtocolMsgSink(myNode.getIpAddress(), 0, 1, false));
        Owned<IZorvProtocolListener> listener(plugin->createListener("runOnce", sink.get(), 0, 0, nullptr, nullptr));
        StringBuffer request("<quirn format='");
        encodeXML(startupOptions.format.get(), request).append("'/>");
        guarded([&] { listener->runOnce(request.text()); });
        fflush(stdout);
    }
    if (unknownQueryStats.failedCount() || combinedQueryStats.failedCount()) // the error has been printed
        exitStatus = 1;
    profile.finish("query", startupOptions.perftraceFileName.get());
}

/// Stops everything that has been started. Requests that still run use the packages and the transport, so the listeners
/// have to stop first.
void Node::stopServices()
{
    shuttingDown = true;
    setSEHtoExceptionHandler(nullptr);
    for (auto *listener : socketListeners)
        guarded([listener] { listener->stop(); });
    socketListeners.clear();
    isEndDue = true;       // other servers then ask other agents
    storePatienceMs = 300; // a silent database must not keep the node from ending
    awaitOnceRuns();
    globalPackageSetManager.clear();
    if (discarder)
        guarded([this] { discarder->stop(); });
    discarder.clear();
    if (QOQ) {
        guarded([] {
            QOQ->stop();
            QOQ->join();
        });
        QOQ->Release();
        QOQ = nullptr;
    }
    queryReplacedAgents().close();
    protocolContext.clear();
    removeSentinelFile(sentinel.get());
    sentinel.clear();
}

void Node::releaseProcess()
{
    stopSecretUpdateThread();
    quirnMetrics.clear();
    stopPerformanceMonitor();
    stopQuirnEventRecording(nullptr);
    cleanupPlugins();
    unloadZorvProtocolPlugin();
    closeMulticastSockets();
    releaseAgentDynamicFileCache();
    stopFileCache();
    releaseQuirnStateCache();
    perfMonHook.clear();
    quirnmem::releaseQuirnHeap();
    UseSysLogForOperatorMessages(false);
    ExitModuleObjects();
}

void printUsage(const char *program)
{
    const char *file = strrchr(program, '/');
    printf("Usage: %s [options]\n"
           "\nOptions:\n"
           "  --[xml|csv|raw]           : Output format (default ascii)\n"
           "  --pilkServers=[host1,...] : List of Pilk servers to use\n"
           "  --tracelevel=[integer]    : Amount of information to dump on logs\n"
           "  --stdlog=[boolean]        : Standard log format (based on tracelevel)\n"
           "  --logfile=[filename]      : Outputs to logfile, rather than stdout\n"
           "  --help|-h                 : This message\n"
           "\nTo run one query, name its library with --loadWorkunit=FILE. docs/options.md lists all options.\n",
           file ? file + 1 : program);
}

bool asksForHelp(int argc, const char **argv)
{
    for (int i = 1; i < argc; i++)
        if (equalNoCase(argv[i], "--help") || equalNoCase(argv[i], "-h"))
            return true;
    return false;
}

/// Accepts output formats with a single dash. The configuration only knows options with two.
void rewriteFormats(int argc, const char **argv)
{
    static const char *const formats[] = {"--xml", "--csv", "--raw"};
    for (int i = 1; i < argc; i++)
        for (const char *format : formats)
            if (!strcmp(argv[i], format + 1))
                argv[i] = format;
}

/// Starts the thread with which an idle node also returns the memory that its last requests needed. This thread does
/// not survive a fork, so it is only started after the fork of a daemon.
void startHeapThread()
{
    bool on = true;
    if (mallctl)
        mallctl("background_thread", nullptr, nullptr, &on, sizeof(on));
}

/// If the configuration cannot be read, the node's start reports it.
bool asksForDaemon(const char **argv, const char *defaultYaml)
{
    try {
        return Owned<IPropertyTree>(readConfiguration(argv, defaultYaml))->readBool("@daemon");
    } catch (IException *e) {
        Owned<IException> later(e);
        return false;
    }
}

/// Returns false if this was not possible.
bool goToBackground(int argc, const char **argv, const char *defaultYaml)
{
    if (defaultYaml == startQueryYaml) // the caller of a single query waits for it, even if the node's configuration
                                       // asks for a daemon
        return checkCreateDaemon(argc, argv);
    const char *asDaemon[] = {argv[0], "--daemon"};
    return !asksForDaemon(argv, defaultYaml) || checkCreateDaemon(2, asDaemon);
}

void readCodeDirectory()
{
    char *path = getcwd(nullptr, 0);
    if (!path)
        throwErrorf(MSGAUD_operator, errorInternal, "getcwd failed (%d)", errno);
    codeDirectory.clear();
    codeDirectory.append(path);
    free(path);
    addPathSeparator(codeDirectory);
}

} // namespace

int quirn_main(int argc, const char **argv, const char *defaultYaml)
{
    exitStatus = 0;
    firstFailure.clear();
    bool ready = guarded([&] {
        if (!goToBackground(argc, argv, defaultYaml))
            throwError(MSGAUD_operator, errorInternal, "Cannot run as a daemon");
        startHeapThread();
        enableSEHtoExceptionMapping();
        init_signals();
        InitModuleObjects();
        atexit(ExitModuleObjects);
    });
    if (!ready)
        return 1;
    if (asksForHelp(argc, argv)) {
        printUsage(argv[0]);
        return 0;
    }
    rewriteFormats(argc, argv);
    srand(unsigned(time(nullptr))); // generated code may use rand()
    if (!guarded(readCodeDirectory))
        return 1;
    Node(argv, defaultYaml).live();
    return 0;
}

int start_query(int argc, const char **argv) { return quirn_main(argc, argv, startQueryYaml); }

int quirn_exit_status() { return exitStatus; }
