#pragma once

// Query code calls the engine through these interfaces.

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/basics.h"

class IContextLogger;
class ISectionTimer;
class SocketEndpoint;
class StringArray;
class StringBuffer;
struct ICsvToRowTransformer;
struct IDebuggableContext;
struct IDistributedFileTransaction;
struct IEngineContext;
struct IEngineRowAllocator;
struct IHVundArg;
struct IHVundHashLookupInfo;
struct IOutputMetaData;
struct IOxtGraphResults;
struct ISetToXmlTransformer;
struct IUserDescriptor;
struct IVundChildGraph;
struct IWorkUnit;
struct IXmlToRowTransformer;

enum : int
{
    ResultSequenceStored = -1,
    ResultSequencePersist = -2,
    ResultSequenceInternal = -3,
    ResultSequenceOnce = -4
};
inline bool isSpecialResultSequence(unsigned s) { return int(s) < 0; }

// This is a binary contract with compiled queries. So the order of the operations is fixed, and there is no reference
// count.
// Values are read by (name, sequence). A missing scalar is 0, false or empty. On an agent, helpers must not write
// results, change the workunit or execute graphs: these calls fail with 1413.
struct ICodeContext
{
    virtual const char *loadResource(unsigned id) = 0;
    virtual bool getResultBool(const char *name, unsigned sequence) = 0;
    // Reads hex text with 2 digits for each byte. An odd last digit is ignored.
    virtual void getResultData(unsigned &len, void *&data, const char *name, unsigned sequence) = 0;
    virtual void getResultDecimal(unsigned tlen, int precision, bool isSigned, void *target, const char *name,
                                  unsigned sequence) = 0;
    virtual void getResultDictionary(size32_t &count, const byte **&rows, IEngineRowAllocator *, const char *name,
                                     unsigned sequence, IXmlToRowTransformer *, ICsvToRowTransformer *,
                                     IHVundHashLookupInfo *) = 0;
    virtual void getResultRaw(unsigned &len, void *&data, const char *name, unsigned sequence, IXmlToRowTransformer *,
                              ICsvToRowTransformer *) = 0;
    virtual void getResultSet(bool &isAll, unsigned &len, void *&data, const char *name, unsigned sequence,
                              IXmlToRowTransformer *, ICsvToRowTransformer *) = 0;
    virtual int64_t getResultInt(const char *name, unsigned sequence) = 0;
    virtual double getResultReal(const char *name, unsigned sequence) = 0;
    virtual void getResultRowset(size32_t &count, const byte **&rows, const char *name, unsigned sequence,
                                 IEngineRowAllocator *, bool isGrouped, IXmlToRowTransformer *,
                                 ICsvToRowTransformer *) = 0;
    virtual void getResultString(unsigned &len, char *&text, const char *name, unsigned sequence) = 0;
    // The text is padded or cut to `tlen`.
    virtual void getResultStringF(int tlen, char *target, const char *name, unsigned sequence) = 0;
    virtual void getResultUnicode(unsigned &units, UChar *&text, const char *name, unsigned sequence) = 0;
    virtual char *getResultVarString(const char *name, unsigned sequence) = 0;
    virtual UChar *getResultVarUnicode(const char *name, unsigned sequence) = 0;
    virtual void setResultBool(const char *name, unsigned sequence, bool) = 0;
    virtual void setResultData(const char *name, unsigned sequence, int len, const void *) = 0;
    virtual void setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                                  const void *) = 0;
    virtual void setResultInt(const char *name, unsigned sequence, int64_t, unsigned size) = 0;
    virtual void setResultRaw(const char *name, unsigned sequence, int len, const void *) = 0;
    virtual void setResultReal(const char *name, unsigned sequence, double) = 0;
    virtual void setResultSet(const char *name, unsigned sequence, bool isAll, unsigned len, const void *,
                              ISetToXmlTransformer *) = 0;
    virtual void setResultString(const char *name, unsigned sequence, int len, const char *) = 0;
    virtual void setResultUInt(const char *name, unsigned sequence, uint64_t, unsigned size) = 0;
    virtual void setResultUnicode(const char *name, unsigned sequence, int len, const UChar *) = 0;
    virtual void setResultVarString(const char *name, unsigned sequence, const char *) = 0;
    virtual void setResultVarUnicode(const char *name, unsigned sequence, const UChar *) = 0;
    virtual unsigned getResultHash(const char *name, unsigned sequence) = 0; // not supported: always fails with 1413
    virtual uint64_t getDatasetHash(const char *logicalName, uint64_t crc) = 0;
    virtual char *getClusterName() = 0;
    virtual char *getEnv(const char *name, const char *defaultValue) = 0;
    virtual char *getGroupName() = 0;
    virtual char *getJobName() = 0;
    virtual char *getJobOwner() = 0;
    virtual unsigned getNodeNum() = 0;
    virtual unsigned getNodes() = 0;
    virtual char *getOS() = 0;
    virtual char *getPlatform() = 0;
    virtual unsigned getPriority() const = 0;
    virtual char *getWuid() = 0;
    virtual void addWuException(const char *text, unsigned code, unsigned severity, const char *source) = 0;
    virtual void addWuAssertFailure(unsigned code, const char *text, const char *filename, unsigned lineno,
                                    unsigned column, bool isAbort) = 0;
    virtual char *getExpandLogicalName(const char *logicalName) = 0;
    virtual uint64_t getFileOffset(const char *logicalName) = 0;         // not supported: fails with 1413
    virtual char *getFilePart(const char *logicalPart, bool create) = 0; // not supported: fails with 1413 or 1417
    virtual IDistributedFileTransaction *querySuperFileTransaction() = 0;
    virtual IUserDescriptor *queryUserDescriptor() = 0; // may be null
    virtual void executeGraph(const char *name, bool realVund, unsigned parentExtractSize,
                              const void *parentExtract) = 0;
    virtual unsigned getGraphLoopCounter() const = 0; // 0: this is not an iteration of a graph loop
    [[nodiscard]] virtual IVundChildGraph *resolveChildQuery(int64_t activityId,
                                                             IHVundArg *colocal) = 0; // a new reference
    virtual IOxtGraphResults *resolveLocalQuery(int64_t activityId) = 0;              // borrowed
    virtual unsigned logString(const char *) const = 0; // returns the length of what was logged
    virtual const IContextLogger &queryContextLogger() const = 0;
    virtual IDebuggableContext *queryDebugContext() const = 0; // may be null
    [[nodiscard]] virtual IEngineRowAllocator *getRowAllocator(IOutputMetaData *,
                                                               unsigned activityId) const = 0; // new reference
    virtual const char *cloneVString(const char *) const = 0; // the copy is in the row heap
    virtual const char *cloneVString(unsigned len, const char *) const = 0;
    virtual const void *fromXml(IEngineRowAllocator *, unsigned len, const char *utf8, IXmlToRowTransformer *,
                                bool stripWhitespace) = 0;
    virtual void getRowXML(unsigned &len, char *&text, IOutputMetaData &, const void *row, unsigned flags) = 0;
    // Not supported: fails with 1413 or 1417.
    virtual void getExternalResultRaw(unsigned &len, void *&data, const char *wuid, const char *stepname,
                                      unsigned sequence, IXmlToRowTransformer *, ICsvToRowTransformer *) = 0;
    virtual char *queryIndexMetaData(const char *logicalName, const char *path) = 0; // not supported: fails with 1413
    virtual IEngineContext *queryEngineContext() = 0;                                // null on agents
    virtual char *getPilkServers() = 0;
    [[nodiscard]] virtual IWorkUnit *updateWorkUnit() const = 0; // a new reference to the locked workunit, or null
    virtual const void *fromJson(IEngineRowAllocator *, unsigned len, const char *utf8, IXmlToRowTransformer *,
                                 bool stripWhitespace) = 0;
    virtual void getRowJSON(unsigned &len, char *&text, IOutputMetaData &, const void *row, unsigned flags) = 0;
    virtual unsigned getExternalResultHash(const char *wuid, const char *stepname, unsigned sequence) = 0;
    // Returns a borrowed timer that lives as long as the context.
    virtual ISectionTimer *registerTimer(unsigned activityId, const char *name) = 0;
    // Returns a new reference.
    [[nodiscard]] virtual IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *, unsigned activityId,
                                                                 unsigned heapFlags) const = 0;
    virtual void addWuExceptionEx(const char *text, unsigned code, unsigned severity, unsigned audience,
                                  const char *source) = 0;
    virtual unsigned getElapsedMs() const = 0;
    virtual unsigned getWorkflowId() const = 0; // 0: no graph is being executed
    virtual ISectionTimer *registerStatsTimer(unsigned activityId, const char *name, unsigned statsOption) = 0;
};
extern ICodeContext *const rtlNoRequest; // all of its operations throw
// If a helper is tried, it can get values of this request already in its constructor. Null in all other cases.
extern ICodeContext *rtlEarlyRequest;

struct IGlobalCodeContext // the order of the operations is fixed; no reference count
{
    virtual ICodeContext *queryCodeContext() = 0;
    virtual void fail(int code, const char *text) = 0; // only records the failure; the caller has to throw
    virtual bool isResult(const char *name, unsigned sequence) = 0;
    virtual unsigned getWorkflowIdDeprecated() = 0; // not supported: fails with 1413, as fileExists and deleteFile do
    virtual void doNotify(const char *name, const char *text) = 0;
    virtual int queryLastFailCode() = 0;
    virtual void getLastFailMessage(unsigned &outLen, char *&outStr, const char *tag) = 0;
    virtual bool fileExists(const char *filename) = 0;
    virtual void deleteFile(const char *logicalName) = 0;
    virtual void selectCluster(const char *cluster) = 0;
    virtual void restoreCluster() = 0;
    virtual void setWorkflowCondition(bool) = 0;
    virtual void returnPersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile) = 0;
    virtual void setResultDataset(const char *name, unsigned sequence, unsigned len, const void *data, unsigned numRows,
                                  bool extend) = 0;
    virtual void getEventName(unsigned &outLen, char *&outStr) = 0;
    virtual void getEventExtra(unsigned &outLen, char *&outStr, const char *tag) = 0;
    virtual void doNotify(const char *name, const char *text, const char *target) = 0;
};

typedef void (*QueryTermCallback)(const char *id);
struct IEngineContext // the order of the operations is fixed; no reference count
{
    virtual uint64_t getGlobalUniqueIds(unsigned num, SocketEndpoint *foreignNode) = 0;
    virtual bool allowPilkAccess() const = 0;
    virtual StringBuffer &getQueryId(StringBuffer &result, bool isShared) const = 0;
    virtual void onTermination(QueryTermCallback, const char *id, bool isShared) const = 0;
    virtual void getManifestFiles(const char *type, StringArray &files) const = 0;
    virtual bool allowTrebbAccess() const = 0;
};

struct IOxtGraphResults : IInterface // row sets and rows are returned with a new reference
{
    virtual void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) = 0;
    // `count` is the number of slots.
    virtual void getDictionaryResult(unsigned &count, const byte **&rows, unsigned id) = 0;
    virtual const void *getLinkedRowResult(unsigned id) = 0;
};

struct IVundChildGraph : IInterface // evaluate returns a new reference
{
    virtual IOxtGraphResults *evaluate(unsigned parentExtractSize, const byte *parentExtract) = 0;
};

struct IVundActivityContext // tells embedded code where it runs
{
    virtual bool isLocal() const { return false; }
    virtual unsigned numSlaves() const { return 1; }
    virtual unsigned numStrands() const { return 1; }
    virtual unsigned querySlave() const { return 0; }
    virtual unsigned queryStrand() const { return 0; }
};
