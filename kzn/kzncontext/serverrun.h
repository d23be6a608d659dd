#pragma once

// The context of a run on the server. Only kzncontext uses this file. Its functions are in servercontext.cpp (the run),
// serverresults.cpp (what it writes), serverfiles.cpp (files and the cluster store) and serverservices.cpp (everything
// else that generated code asks for).

#include "kzn/kzncontext/extensions.h"
#include "kzn/kzncontext/querycontext.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kzncontext/workflow.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznfile/writehandler.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "platform/observe/termination.h"
#include "platform/runtime/helperbase.h"
#include "platform/store/catalogue.h"

#include <vector>

class CQuirnServerDebugContext;
class IZorvNativeProtocolResponse;
class IZorvProtocolResultsWriter;
class SafeSocket;

class CQuirnServerContext : public CQuirnContextBase,
                            public IQuirnServerContext,
                            public IGlobalCodeContext,
                            public IEngineContext
{
public:
    COUNT_THROUGH(CQuirnContextBase)

    /// The context of a client's request.
    CQuirnServerContext(IPropertyTree *request, IZorvProtocolResponse *protocol, const IQueryFactory *factory,
                        unsigned flags, const ContextLogger &logctx, PTreeReaderOptions xmlReadFlags,
                        const char *querySetName);
    /// The context of a workunit. Without one, it computes the values that all runs share.
    CQuirnServerContext(IConstWorkUnit *wu, const IQueryFactory *factory, const IQuirnContextLogger &logctx);
    ~CQuirnServerContext() override;

    // The run.
    ICodeContext *queryCodeContext() override { return this; }
    IQuirnServerContext *queryServerContext() override { return this; }
    IGlobalCodeContext *queryGlobalCodeContext() override { return this; }
    IEngineContext *queryEngineContext() override { return this; }
    void watchHolding(std::function<bool(bool isHeld)> watcher) override { holdingWatcher = std::move(watcher); }
    bool noteHeld(bool isHeld) { return !holdingWatcher || holdingWatcher(isHeld); }
    void watchGraphs(std::function<void(const char *graph)> watcher) override { graphWatcher = std::move(watcher); }
    void executeGraph(const char *name, bool realVund, unsigned parentExtractSize, const void *parentExtract) override
    {
        if (graphWatcher)
            graphWatcher(name);
        CQuirnContextBase::executeGraph(name, realVund, parentExtractSize, parentExtract);
    }
    void allowOtherVersion(std::function<bool()> hasOther) override { hasOtherVersion = std::move(hasOther); }
    bool endForOtherVersion() override;
    uint64_t allowToGiveWay(uint64_t firstBegun) override;
    bool hasGivenWay() const override { return gaveWay; }
    uint64_t cameAt() const override { return isOnce ? 0 : startCycles; }
    bool mayStartOver() const override;
    void leavePlace() override;
    void process() override;
    bool releaseRows() override;
    void done(bool failed) override;
    void finalize(unsigned seqNo) override;
    void serializeValues(MemoryBuffer &out, bool stored) override;
    /// For a thread that waits while no other thread checks the run. Returns a new reference, or null if it may
    /// continue to wait.
    IException *getReasonToWake();
    bool okToLogStartStopError() override;
    quirnmem::IRowManager &queryRowManager() override { return useRowManager(); }
    memsize_t getMemoryUsage() override;
    unsigned getAgentsReplyLen() const override { return totAgentsReplyLen; }
    unsigned getAgentsDuplicates() const override { return totAgentsDuplicates; }
    unsigned getAgentsResends() const override { return totAgentsResends; }
    IConstWorkUnit *queryWorkUnit() const override { return workUnit.get(); }
    const IQueryFactory *queryQueryFactory() const override { return factory; }
    IZorvProtocolResponse *queryProtocol() override { return protocol; }
    const char *queryStatsWuid() const override { return statsWu ? statsWu->queryId() : nullptr; }
    IRowAllocatorMetaActIdCache &queryAllocatorCache() override
    {
        useRowManager();
        return *allocatorMetaCache;
    }
    unsigned getPriority() const override { return unsigned(options.priority); }
    unsigned getNodeNum() override { return 0; }

    // Results.
    void setResultBool(const char *name, unsigned sequence, bool value) override;
    void setResultData(const char *name, unsigned sequence, int len, const void *data) override;
    void setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                          const void *value) override;
    void setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size) override;
    void setResultRaw(const char *name, unsigned sequence, int len, const void *data) override;
    void setResultReal(const char *name, unsigned sequence, double value) override;
    void setResultSet(const char *name, unsigned sequence, bool isAll, unsigned len, const void *data,
                      ISetToXmlTransformer *transformer) override;
    void setResultString(const char *name, unsigned sequence, int len, const char *text) override;
    void setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size) override;
    void setResultUnicode(const char *name, unsigned sequence, int len, const UChar *text) override;
    void setResultVarString(const char *name, unsigned sequence, const char *text) override;
    void setResultVarUnicode(const char *name, unsigned sequence, const UChar *text) override;
    void setResultDataset(const char *name, unsigned sequence, unsigned len, const void *data, unsigned numRows,
                          bool extend) override;
    void setResultXml(const char *name, unsigned sequence, const char *xml) override;
    void appendResultDeserialized(const char *name, unsigned sequence, size32_t count, const byte **takenRowset,
                                  bool extend, IOutputMetaData *meta) override;
    void appendResultRawContext(const char *name, unsigned sequence, int len, const void *data, int numRows,
                                bool extend, bool saveInContext) override;
    void printResults(IXmlWriter *output, const char *name, unsigned sequence) override;
    unsigned getXmlFlags() const override;
    bool outputResultsToSocket() const override { return protocol != nullptr; }
    bool isResult(const char *name, unsigned sequence) override;

    // Files and the cluster store.
    const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) override;
    IQuirnWriteHandler *createWriteHandler(const char *filename, bool overwrite, bool extend,
                                           const StringArray &clusters, bool isPrivilegedUser) override;
    void onFileCallback(const QuirnPacketHeader &header, const char *lfn, bool isOpt, bool isLocal,
                        bool isPrivilegedUser) override;
    char *getExpandLogicalName(const char *logicalName) override;
    uint64_t getDatasetHash(const char *logicalName, uint64_t crc) override;
    char *getFilePart(const char *logicalPart, bool create) override;
    bool checkPilkConnection() override;
    char *getPilkServers() override;
    bool allowPilkAccess() const override;
    bool allowTrebbAccess() const override { return workUnit.get() != nullptr; }
    IUserDescriptor *queryUserDescriptor() override;
    IDistributedFileTransaction *querySuperFileTransaction() override;
    uint64_t getGlobalUniqueIds(unsigned num, SocketEndpoint *foreignNode) override;
    unsigned getExternalResultHash(const char *wuid, const char *stepname, unsigned sequence) override;
    void getExternalResultRaw(unsigned &len, void *&data, const char *wuid, const char *stepname, unsigned sequence,
                              IXmlToRowTransformer *xml, ICsvToRowTransformer *csv) override;
    void doNotify(const char *name, const char *text) override { doNotify(name, text, nullptr); }
    void doNotify(const char *name, const char *text, const char *target) override;

    // Who runs the query, and where.
    char *getWuid() override;
    char *getJobName() override;
    char *getJobOwner() override;
    char *getClusterName() override;
    char *getGroupName() override;
    char *getPlatform() override;
    char *getEnv(const char *name, const char *defaultValue) override;
    unsigned getNodes() override;
    void selectCluster(const char *cluster) override;
    void restoreCluster() override;
    StringBuffer &getQueryId(StringBuffer &result, bool isShared) const override;
    void getManifestFiles(const char *type, StringArray &files) const override;
    void onTermination(QueryTermCallback callback, const char *id, bool isShared) const override;

    // The workflow, and failures.
    void getEventName(unsigned &outLen, char *&outStr) override;
    void getEventExtra(unsigned &outLen, char *&outStr, const char *tag) override;
    void getLastFailMessage(unsigned &outLen, char *&outStr, const char *tag) override;
    int queryLastFailCode() override;
    void setWorkflowCondition(bool value) override;
    void returnPersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile) override;
    void fail(int code, const char *text) override;
    void addWuException(const char *text, unsigned code, unsigned severity, const char *source) override;
    void addWuExceptionEx(const char *text, unsigned code, unsigned severity, unsigned audience,
                          const char *source) override;
    void addWuAssertFailure(unsigned code, const char *text, const char *filename, unsigned lineno, unsigned column,
                            bool isAbort) override;

    // These are not implemented.
    unsigned getWorkflowIdDeprecated() override;
    bool fileExists(const char *filename) override;
    void deleteFile(const char *logicalName) override;

protected:
    void checkLimits() override;
    void beginGraph() override;
    void endGraph(const ProcessInfo &startProcessInfo, uint64_t startTimeStamp, uint64_t graphStartCycles,
                  bool aborting) override;
    void checkClientsRows(IOutputMetaData &format, bool isGrouped, std::string_view rows) override;
    IWorkUnitRowReader *createStreamedRawRowReader(IEngineRowAllocator *rowAllocator, bool isGrouped,
                                                   const char *id) override;

private:
    enum LogActReset : byte
    {
        LogResetSkip,
        LogResetOK,
        LogResetInit // not decided yet
    };

    SafeSocket *queryClient() const;       // null if there is none
    SafeSocket *queryNativeClient() const; // null also for HTTP

    // Creation.
    void prepare();
    void initDebugMode(bool breakAtStart, const char *debugUID);
    void connectStatsWorkUnit(const IPropertyTree &request);
    void startWorkUnit();
    void readParameters(IConstWorkUnit &wu);
    bool findNames(const IPropertyTree &request);

    // The run.
    void perform(IOxtProcess &process);
    void performDebugged(IOxtProcess &process);
    void runWorkflow(IOxtProcess &process);
    void tellUnreadNames();
    void finishFailedRun(IException *e);
    void doPostProcess();
    void holdBack(uint64_t minNs);
    void warnOfSlowRun(unsigned elapsedMs);
    void checkClient(unsigned now);
    void deschedule(IWorkUnit &wu);
    void setWuStats(IWorkUnit &wu, bool failed);
    void recordException(IException *e);

    // Results.
    Owned<IPropertyTree> copyValues(int sequence) NEEDS_LOCK(contextCrit); // for agents
    void claimValue(IPropertyTree &tree, const char *name, unsigned sequence) NEEDS_LOCK(contextCrit);
    template <class Keep, class Send> void setResult(const char *name, unsigned sequence, Keep keep, Send send);
    template <class Update> void updateResults(unsigned sequence, Update update);
    void noteLostUpdate(IException *e);
    void forgetItem(unsigned item);
    void cutKeptResult(const ResultExtensions::Piece &piece) NEEDS_LOCK(contextCrit);
    unsigned queryWritingItem() const { return runningItem ? runningItem : graphItem.load(); }

    IDistributedFile *findNewFile(const char *expandedName); // new reference; null: this run has written no such file
    const IResolvedFile *findKnownVersion(const char *name) const NEEDS_LOCK(resolveCrit); // see KnownVersions

    IQuirnPilkHelper &usePilk();
    IQuirnPilkHelper &needPilk(const char *operation); // throws 1424 if there is no connection

    // These are null if there is no client.
    IZorvProtocolResponse *const protocol = nullptr; // belongs to the sink
    IZorvProtocolResultsWriter *results = nullptr;   // belongs to the protocol
    const char *const querySetName = nullptr;        // belongs to the caller
    const unsigned protocolFlags = 0;
    std::set<std::string> newNames; // of the request's parameters, and of its attributes that are no options
    const bool isOnce = false;
    std::function<void(const char *graph)> graphWatcher;
    std::function<bool(bool isHeld)> holdingWatcher;
    IRunCheck *outerRun = nullptr; // null unless `isOnce`; ends the run when nobody needs the values any more
    CQuirnServerDebugContext *debugSession = nullptr; // the same as `debugContext`; null unless the run is being
                                                      // debugged
    bool sendHeartBeats = false;
    Owned<CQuirnWorkflowMachine> workflow; // null: the process object runs as a whole
    Owned<ITimeReporter> myTimer;          // null if its times are not wanted

    Mutex versionLock;                     // held while hasOtherVersion is called
    std::function<bool()> hasOtherVersion; // null: it has to be this version
    std::atomic<bool> isVersionGone{false};
    bool canStartOver = false, hasStartedOver = false; // the request
    std::atomic<bool> gaveWay{false};

    std::atomic<unsigned> warnLimit{0};                             // ms since the start; 0: no limit
    std::atomic<unsigned> lastSocketCheckTime{0}, lastHeartBeat{0}; // ms since the start
    std::atomic<LogActReset> actResetLogState{LogResetInit};

    std::atomic<unsigned> graphItem{0}; // the item that runs the present graph. No item runs on that graph's own
                                        // threads
    ResultExtensions keptExtensions GUARDED_BY(contextCrit);

    Mutex pilkUpdateCrit; // also guards updates of the workunit's results
    ResultExtensions workunitExtensions GUARDED_BY(pilkUpdateCrit);
    Owned<IQuirnPilkHelper> pilkHelperLink GUARDED_BY(pilkUpdateCrit);
    Linked<IException> lostUpdate; // of results that only the workunit has; reported when the run has ended

    CriticalSection resolveCrit;
    MapStringToMyClass<const IResolvedFile> fileCache GUARDED_BY(resolveCrit); // by expanded name; see endGraph
    std::atomic<bool> hasCachedFiles{false};
    Owned<IDistributedFileTransaction> superfileTransaction GUARDED_BY(resolveCrit);
    Owned<INewFiles> newFiles; // null until the run writes a file; published when the run has ended

    // Only the run's own thread changes these.
    std::vector<StringAttr> clusterNames; // to be restored, the latest last; the last one is the cluster that the
                                          // queries describe
    int clusterWidth = -1;                // the cluster's nodes; -1: not known yet

    mutable BriefMutex callbacksCrit;
    mutable IArrayOf<TerminationCallbackInfo> callbacks GUARDED_BY(callbacksCrit); // called when the context ends
};
