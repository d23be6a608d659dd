#pragma once

// Workunits: one tree that describes a query (graphs, options, workflow, result declarations) and holds one run of it
// (state, parameters, results, exceptions, statistics).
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
// A result's element holds "@status", "@rows", "@hash", "@xmlns", "@file" and its content: by "@format" the bytes of
// its rows ("raw"), markup ("xml") or, without one, the text of a scalar.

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
    WUErrResultTooLarge = 4146
};

class IWorkUnitGraph : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual unsigned getWfid() const = 0;
    [[nodiscard]] virtual IPropertyTree *getTree(bool withStatistics) const = 0; // new reference; read only
};

/// Collects one graph's statistics; they are written when it is released, which never throws.
class IWUGraphStats : public IInterface
{
public:
    virtual IStatisticGatherer *queryGatherer() = 0;
};

/// One result as it stood when it was asked for.
class IWorkUnitResult : public IInterface
{
public:
    virtual const char *queryName() const = 0;
    virtual int getSequence() const = 0;
    virtual WUResultStatus getStatus() const = 0;
    virtual const char *queryTypeText() const = 0; // a type of the layouts; a dataset's layout stands in braces
    virtual const char *queryXmlns() const = 0;    // null when none
    virtual int64_t getInt() const = 0;
    virtual unsigned getHash() const = 0;
    virtual uint64_t getTotalRows() const = 0;
    /// Rows back to back; the value bytes of scalars. Markup goes through the transformer.
    virtual void getRaw(IDataVal &out, CXmlToRawTransformer *ifXml) const = 0;
    /// An element as the stored values of a request have it; new reference.
    [[nodiscard]] virtual IPropertyTree *getStoredValue() const = 0;
};

/// Any thread. Sees every committed change as a whole. Texts are borrowed, "" when absent, and live with the workunit.
class IConstWorkUnit : public IInterface
{
public:
    virtual const char *queryId() const = 0;
    virtual const char *queryUser() const = 0;
    virtual const char *queryJobName() const = 0;
    virtual StringBuffer &getClusterName(StringBuffer &out) const = 0; // changes during a run: copied out
    virtual WUState getState() const = 0;
    virtual bool isAborting() const = 0;         // asked for from anywhere; looks into the store at most once a second
    virtual bool isScheduled() const = 0;        // items of its workflow wait for events
    virtual unsigned getCodeVersion() const = 0; // of the helper interface; 0 = not compiled
    virtual const char *queryBuildVersion() const = 0;
    virtual const char *queryLibraryName() const = 0;
    virtual IUserDescriptor *queryUserDescriptor() const = 0; // may be null
    virtual void checkAccess(IUserDescriptor *user, bool forUpdate) const = 0;

    // options: names without regard to case
    virtual bool hasOption(const char *name) const = 0;
    virtual int getOptionInt(const char *name, int dft) const = 0;
    virtual int64_t getOptionInt64(const char *name, int64_t dft) const = 0;
    virtual bool getOptionBool(const char *name, bool dft) const = 0;
    virtual StringBuffer &getOption(const char *name, StringBuffer &out) const = 0; // unchanged when absent
    virtual void getOptions(StringArray &names, StringArray &values) const = 0;
    virtual int getApplicationInt(const char *application, const char *name, int dft) const = 0;

    // contents
    virtual IPropertyTree *queryWorkflowTree() const = 0; // borrowed; null when there is none
    virtual unsigned numGraphs(WUGraphType type) const = 0;
    [[nodiscard]] virtual IWorkUnitGraph *getGraph(unsigned idx, WUGraphType type) const = 0; // new reference
    [[nodiscard]] virtual IWorkUnitGraph *findGraph(const char *name) const = 0;              // new reference or null
    /// New reference or null. From 0 on the sequence alone counts, below 0 it and the name.
    [[nodiscard]] virtual IWorkUnitResult *getResult(const char *name, int sequence) const = 0;
    virtual IWorkUnitResult *findResult(const char *name) const = 0;  // among the numbered ones; new reference or null
    virtual StringBuffer &getParameters(StringBuffer &out) const = 0; // XML; "" = none
    virtual unsigned getExceptionSeverity(unsigned code, unsigned dft) const = 0;
    virtual void getLibraryNames(StringArray &out) const = 0;
    virtual IPropertyTree *getTraceOptions() const = 0; // headers of the span that the run belongs to; may be null
    virtual void subscribe(unsigned options) = 0;       // SubscribeOptionAbort: isAborting learns at once

    /// For update; new reference. Exclusive against all processes and threads; the thread that holds it gets the same
    /// object again. The last release commits and unlocks.
    virtual IWorkUnit *lock() const = 0;
    /// `merge`: adds to the graph's statistics, else replaces them. The name of the graph is copied.
    virtual IWUGraphStats *createGraphStats(const char *graph, StatisticCreatorType creatorType, const char *creator,
                                            unsigned wfid, unsigned subgraph, bool merge) const = 0;
    virtual IPropertyTree *getTree() const = 0; // whole, private copy, new reference
};

/// A locked workunit. Setters of results take (name, sequence, value) as those of the code context.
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
    virtual void setSessionId(SessionId id) = 0; // of a one-shot process; the run counts as failed when it dies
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
    /// `extend` appends bytes and rows.
    virtual void setResultDataset(const char *name, int seq, size_t len, const void *data, uint64_t rows,
                                  bool extend) = 0;
    virtual void setResultFile(int seq, uint64_t rows, const char *logicalName, bool asResultFile) = 0;

    virtual void addFile(const char *name, const StringArray &clusters, unsigned usageCount, WUFileKind kind) = 0;
    virtual void noteFileRead(IDistributedFile *file) = 0;
    /// Results supplied by name become parameters, unless one of that name is there.
    virtual void updateSuppliedXmlParams() = 0;
    virtual void setWorkflow(const CWorkflowItems &items) = 0;
    virtual void resetWorkflow() = 0;
    virtual void deschedule() = 0;          // no event reaches it any more
    virtual IPropertyTree *queryTree() = 0; // the locked copy, borrowed
};

class IWorkUnitFactory : public IInterface
{
public:
    virtual IConstWorkUnit *open(const char *wuid) = 0;     // null when it does not exist
    virtual IWorkUnit *openForUpdate(const char *wuid) = 0; // null when it does not exist
    virtual IWorkUnit *create(const char *application, const char *user) = 0;
    virtual bool remove(const char *wuid) = 0;
};
/// New reference. Its calls need a session with the cluster store.
[[nodiscard]] IWorkUnitFactory *getWorkUnitFactory();
/// Stored: a copy of the query's own workunit. What is put on a job queue needs no graphs, as the run takes them from
/// the library.
IWorkUnit *createQueryWorkUnit(const IConstWorkUnit &query, const char *user);
/// The same with its graphs, to be written with other things, and then again if the id is taken. Returns that.
StringBuffer addQueryWorkUnit(StoreWrites &writes, const IConstWorkUnit &query, const char *user);

/// In memory only; takes the tree over.
IWorkUnit *createLocalWorkUnit(IPropertyTree *tree);
IWorkUnit *createLocalWorkUnit(const char *xml);

IPropertyTree *queryExtendedWU(IWorkUnit *wu); // the whole tree, borrowed
void requestAbort(const char *wuid);           // from any process
void clientShutdownWorkUnit();                 // before the session ends; repeatable

/// Letters, digits and "-", which is never first: that marks a program with a query inside.
bool isWorkUnitId(const char *wuid);
void checkWorkUnitId(const char *wuid); // throws WUErrInvalidId

// These lock nothing: give a locked workunit.

[[nodiscard]] IWorkUnitResult *getWorkUnitResult(const IConstWorkUnit *wu, const char *name,
                                                 int sequence); // new reference or null
void addExceptionToWorkunit(IWorkUnit *wu, unsigned severity, const char *source, unsigned code, const char *text,
                            const char *file, unsigned line, unsigned column, unsigned activity);
/// The time now. A null scope is the global one; `wfid` puts its workflow item before the scope.
void addTimeStamp(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind, unsigned wfid = 0);
void updateWorkunitStat(IWorkUnit *wu, StatisticScopeType type, const char *scope, StatisticKind kind,
                        const char *description, uint64_t value);
void updateWorkunitTimings(IWorkUnit *wu, ITimeReporter *timings);
/// New reference. Its statistics are written to the workunit as they come; links the workunit.
[[nodiscard]] IStatisticGatherer *createGlobalStatisticGatherer(IWorkUnit *wu);

/// Chains the time of a file's last change into `crc`.
uint64_t crcLogicalFileTime(IDistributedFile *file, uint64_t crc, const char *name);
/// "~x" is x; other names get the workunit's option "scope" before them when it has one. An invalid or empty name gives
/// "". `resolveLocally`: a name with "/" is a path and stays as it is.
void expandLogicalFilename(StringBuffer &out, const char *name, const IConstWorkUnit *wu, bool resolveLocally,
                           bool ignoreForeignPrefix);
TraceFlags loadTraceFlags(const IConstWorkUnit *wu, const TraceOptions &options, TraceFlags dft);

/// Set by a batch engine, if there is one in the process.
extern void (*executeVundGraphHook)(const char *name, IConstWorkUnit &wu, const IPropertyTree *config);
void executeVundGraph(const char *name, IConstWorkUnit &wu, const IPropertyTree *config);
