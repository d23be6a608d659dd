#pragma once

// A workunit is a tree. It describes a query (graphs, options, workflow, result declarations), and contains one run of
// it (state, parameters, results, exceptions, statistics).
//
//   <WorkUnit id="sales" codeVersion="655" buildVersion="1.0" library="libsales.so" state="0" user="" job=""
//   cluster="">
//    <Options><Option name="timeLimit" value="5000"/></Options>
//    <Application name="LibraryModule" interfaceHash="0"/>
//    <Workflow><Item wfid="1" mode="normal"><Dependency wfid="2"/></Item><Item wfid="2" mode="once"/></Workflow>
//    <Graphs><Graph name="graph1" type="activities"><graph wfid="1"> node, edge ... </graph></Graph></Graphs>
//    <Results><Result seq="0" name="Result 1" type="{string name; int8 id}"/></Results>
//    <Parameters/> <Libraries/> <Severities/> <Files/> <Exceptions/> <Statistics/>
//   </WorkUnit>
//
// The element of a result has "@status", "@rows", "@hash", "@xmlns", "@file" and the content. "@format" tells what the
// content is: the bytes of the rows ("raw"), markup ("xml"), or the text of a scalar if there is no "@format".

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/observe/statistics.h"
#include "platform/observe/traceflags.h"
#include "platform/runtime/basics.h"
#include "platform/workunit/graphcache.h"

class CWorkflowItems;
class CXmlToRawTransformer;
class IDataVal;
class IDistributedFile;
class IPropertyTree;
class ITimeReporter;
class IWorkUnit;
class StoreWrites;
class StringArray;
struct ISetToXmlTransformer;
struct IUserDescriptor;
typedef int64_t SessionId;

enum WUState : int
{
    WUStateNew = 0,
    WUStateQueued = 1,
    WUStateRunning = 2,
    WUStateWait = 3,
    WUStateFailed = 4,
    WUStateCompleted = 5,
    WUStateAborting = 6,
    WUStateAborted = 7,
    WUStateBlocked = 8,
    WUStateDebugPaused = 14,
    WUStateDebugRunning = 15
};
enum WUResultStatus
{
    ResultStatusUndefined = 0,
    ResultStatusCalculated = 1
};
enum WUFileKind
{
    WUFileStandard = 0,
    WUFileTemporary = 1,
    WUFileOwned = 2,
    WUFileJobOwned = 3
};
enum WUGraphType
{
    GraphTypeActivities = 1
};
enum WUSubscribeOptions
{
    SubscribeOptionAbort = 2
};

enum WorkUnitError : int
{
    WUErrInvalidId = 4141,
    WUErrAccessDenied = 4142,
    WUErrNoBatchEngine = 4143,
    WUErrItemLoop = 4144,
    WUErrResultSequence = 4145,
    WUErrResultTooLarge = 4146,
    WUErrTakenOver = 4147
};

class IWorkUnitGraph : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual unsigned getWfid() const = 0;
    [[nodiscard]] virtual IPropertyTree *getTree(bool withStatistics) const = 0; // a new reference; must not be changed
};

/// Collects the statistics of one graph. They are written when this object is released, which never throws.
class IWUGraphStats : public IInterface
{
public:
    virtual IStatisticGatherer *queryGatherer() = 0;
};

/// One result, as it was when it was requested.
class IWorkUnitResult : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual int getSequence() const = 0;
    virtual WUResultStatus getStatus() const = 0;
    virtual const char *queryTypeText() const = 0; // a type as in layouts; for a dataset, the layout in braces
    virtual const char *queryXmlns() const = 0;    // null: there is none
    virtual int64_t getInt() const = 0;
    virtual unsigned getHash() const = 0;
    virtual uint64_t getTotalRows() const = 0;
    /// Returns whole rows, one after the other, or the bytes of a scalar. The transformer converts markup.
    virtual void getRaw(IDataVal &out, CXmlToRawTransformer *ifXml) const = 0;
    /// Returns a new reference to an element in the form of the stored values of a request.
    [[nodiscard]] virtual IPropertyTree *getStoredValue() const = 0;
};

/// Any thread can use it. It always shows committed changes as a whole. Texts are borrowed and live as long as the
/// workunit. A text that does not exist is "".
class IConstWorkUnit : public IInterface
{
public:
    virtual const char *queryId() const = 0;
    virtual const char *queryUser() const = 0;
    virtual const char *queryJobName() const = 0;
    virtual StringBuffer &getClusterName(StringBuffer &out) const = 0; // copied, because it can change during a run
    virtual WUState getState() const = 0;
    // Returns true if any process has asked for it. Checks the store at most once per second.
    virtual bool isAborting() const = 0;
    virtual bool isScheduled() const = 0;        // whether items of its workflow wait for events
    virtual unsigned getCodeVersion() const = 0; // the version of the helper interface; 0: it was not compiled
    virtual const char *queryBuildVersion() const = 0;
    virtual const char *queryLibraryName() const = 0;
    virtual IUserDescriptor *queryUserDescriptor() const = 0; // may be null
    virtual void checkAccess(IUserDescriptor *user, bool forUpdate) const = 0;

    // Options. Case is ignored in their names.
    virtual bool hasOption(const char *name) const = 0;
    virtual int getOptionInt(const char *name, int dft) const = 0;
    virtual int64_t getOptionInt64(const char *name, int64_t dft) const = 0;
    virtual bool getOptionBool(const char *name, bool dft) const = 0;
    // `out` is not changed if there is no such option.
    virtual StringBuffer &getOption(const char *name, StringBuffer &out) const = 0;
    virtual void getOptions(StringArray &names, StringArray &values) const = 0;
    virtual int getApplicationInt(const char *application, const char *name, int dft) const = 0;

    // Contents.
    virtual IPropertyTree *queryWorkflowTree() const = 0; // borrowed; null: there is none
    virtual unsigned numGraphs(WUGraphType type) const = 0;
    [[nodiscard]] virtual IWorkUnitGraph *getGraph(unsigned idx, WUGraphType type) const = 0; // a new reference
    /// Returns a new reference, or null. Results with sequences from 0 on are found by the sequence only, and others by
    /// sequence and name.
    [[nodiscard]] virtual IWorkUnitResult *getResult(const char *name, int sequence) const = 0;
    // Searches the numbered results; a new reference, or null.
    virtual IWorkUnitResult *findResult(const char *name) const = 0;
    virtual StringBuffer &getParameters(StringBuffer &out) const = 0; // as XML; "": there are none
    virtual unsigned getExceptionSeverity(unsigned code, unsigned dft) const = 0;
    virtual void getLibraryNames(StringArray &out) const = 0;
    virtual IPropertyTree *getTraceOptions() const = 0; // headers of the span to which the run belongs; may be null
    // With SubscribeOptionAbort, isAborting is true at once after a request.
    virtual void subscribe(unsigned options) = 0;

    /// Returns a new reference for changes. Other threads and processes are locked out. If the thread already has the
    /// lock, it gets the same object again. The last release commits and unlocks.
    virtual IWorkUnit *lock() const = 0;
    /// If `merge`, the statistics are added to those of the graph. Otherwise they replace them. The name of the graph
    /// is copied.
    virtual IWUGraphStats *createGraphStats(const char *graph, StatisticCreatorType creatorType, const char *creator,
                                            unsigned wfid, unsigned subgraph, bool merge) const = 0;
    virtual IPropertyTree *getTree() const = 0; // a new reference to a complete copy
};

/// A locked workunit. Setters of results take (name, sequence, value), like those of the code context.
class IWorkUnit : public IConstWorkUnit
{
public:
    virtual void commit() = 0;
    virtual void setState(WUState state) = 0;
    virtual void setStateText(const char *text) = 0;
    virtual void setJobName(const char *name) = 0;
    virtual void setClusterName(const char *name) = 0;
    virtual void setOption(const char *name, const char *value) = 0;
    virtual void setDebugListener(unsigned port, const char *host) = 0;
    virtual void setSessionId(SessionId id) = 0; // for a one-shot process; if it dies, the run counts as failed
    virtual void addException(unsigned severity, const char *source, unsigned code, const char *text, const char *file,
                              unsigned line, unsigned column, unsigned activity) = 0;
    virtual void setStatistic(StatisticCreatorType creatorType, const char *creator, StatisticScopeType scopeType,
                              const char *scope, StatisticKind kind, const char *description, uint64_t value,
                              uint64_t count, uint64_t max, StatsMergeAction action) = 0;

    virtual void setResultBool(const char *name, int seq, bool value) = 0;
    virtual void setResultData(const char *name, int seq, unsigned len, const void *data) = 0;
    virtual void setResultDecimal(const char *name, int seq, unsigned len, unsigned precision, bool isSigned,
                                  const void *data) = 0;
    virtual void setResultInt(const char *name, int seq, int64_t value) = 0;
    virtual void setResultUInt(const char *name, int seq, uint64_t value) = 0;
    virtual void setResultReal(const char *name, int seq, double value) = 0;
    virtual void setResultString(const char *name, int seq, unsigned len, const char *str) = 0;
    virtual void setResultUnicode(const char *name, int seq, unsigned len, const UChar *str) = 0;
    virtual void setResultRaw(const char *name, int seq, unsigned len, const void *data) = 0;
    virtual void setResultSet(const char *name, int seq, bool isAll, unsigned len, const void *data,
                              ISetToXmlTransformer *transformer) = 0;
    /// With `extend`, the bytes and rows are appended.
    virtual void setResultDataset(const char *name, int seq, size_t len, const void *data, uint64_t rows,
                                  bool extend) = 0;
    virtual void setResultFile(int seq, uint64_t rows, const char *logicalName, bool asResultFile) = 0;

    virtual void addFile(const char *name, const StringArray &clusters, unsigned usageCount, WUFileKind kind) = 0;
    virtual void noteFileRead(IDistributedFile *file) = 0;
    /// Makes parameters of the results that were supplied by name, unless there is already a parameter of this name.
    virtual void updateSuppliedXmlParams() = 0;
    virtual void setWorkflow(const CWorkflowItems &items) = 0;
    virtual void resetWorkflow() = 0;
    virtual void deschedule() = 0;          // after this, no event reaches the workunit
    virtual IPropertyTree *queryTree() = 0; // the locked copy; borrowed
};

class IWorkUnitFactory : public IInterface
{
public:
    virtual IConstWorkUnit *open(const char *wuid) = 0;     // null: it does not exist
    virtual IWorkUnit *openForUpdate(const char *wuid) = 0; // null: it does not exist
    virtual IWorkUnit *create(const char *application, const char *user) = 0;
    virtual bool remove(const char *wuid) = 0;
};
/// Returns a new reference. The factory's calls need a session with the cluster store.
[[nodiscard]] IWorkUnitFactory *getWorkUnitFactory();
/// Adds a copy of the query's own workunit to other writes. If the id is in use, call it again. Returns the id.
StringBuffer addQueryWorkUnit(StoreWrites &writes, const IConstWorkUnit &query, const char *user);

/// Makes a workunit that is only in memory. Takes ownership of the tree.
IWorkUnit *createLocalWorkUnit(IPropertyTree *tree);
IWorkUnit *createLocalWorkUnit(const char *xml);

IPropertyTree *queryExtendedWU(IWorkUnit *wu); // the whole tree; borrowed
void requestAbort(const char *wuid);           // works from any process
void clientShutdownWorkUnit();                 // call this before the session ends; may be called again

/// Accepts letters, digits and "-". The first character cannot be "-", because this marks a program that contains a
/// query.
bool isWorkUnitId(const char *wuid);
void checkWorkUnitId(const char *wuid); // throws WUErrInvalidId

// These do not lock the workunit, so it has to be locked.

[[nodiscard]] IWorkUnitResult *getWorkUnitResult(const IConstWorkUnit *wu, const char *name,
                                                 int sequence); // a new reference, or null
void addExceptionToWorkunit(IWorkUnit *wu, unsigned severity, const char *source, unsigned code, const char *text,
                            const char *file, unsigned line, unsigned column, unsigned activity);
/// Adds the current time. A null scope means the global one. `wfid` puts the workflow item before the scope.
void addTimeStamp(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind, unsigned wfid = 0);
void updateWorkunitStat(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind,
                        const char *description, uint64_t value);
void updateWorkunitTimings(IWorkUnit *wu, ITimeReporter *timings);
/// Returns a new reference. Statistics are written to the workunit as they come. Keeps a reference to the workunit.
[[nodiscard]] IStatisticGatherer *createGlobalStatisticGatherer(IWorkUnit *wu);

/// Continues `crc` with the time of the file's last change.
uint64_t crcLogicalFileTime(IDistributedFile *file, uint64_t crc, const char *name);
/// "~x" becomes "x". Other names get the workunit's option "scope" as a prefix, if it is set. An invalid or empty name
/// becomes "". With `resolveLocally`, a name with "/" is a path and is not changed.
void expandLogicalFilename(StringBuffer &out, const char *name, const IConstWorkUnit *wu, bool resolveLocally,
                           bool ignoreForeignPrefix);
TraceFlags loadTraceFlags(const IConstWorkUnit *wu, const TraceOptions &options, TraceFlags dft);

/// Set by a batch engine, if the process has one.
extern void (*executeVundGraphHook)(const char *name, IConstWorkUnit &wu, const IPropertyTree *config);
void executeVundGraph(const char *name, IConstWorkUnit &wu, const IPropertyTree *config);
