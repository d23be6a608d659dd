#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznplan/graph.h"
#include "platform/core/containers.h"
#include "platform/formats/codecontextex.h"
#include "platform/threads/lock.h"

#include <atomic>

class CActivityGraph;

constexpr unsigned sharedByRuns = unsigned(ResultSequenceOnce);

/// Passes every operation on to another context.
class IndirectAgentContext : public LogsThrough<CInterfaceOf<IQuirnAgentContext>>
{
public:
    explicit IndirectAgentContext(IQuirnAgentContext &borrowed) : ctx(borrowed) {}

    ICodeContext *queryCodeContext() override { return ctx.queryCodeContext(); }
    void checkAbort() override { ctx.checkAbort(); }
    void waitsForAgents(bool begins) const override { ctx.waitsForAgents(begins); }
    void notifyAbort(IException *e) override { ctx.notifyAbort(e); }
    void notifyException(IException *e) override { ctx.notifyException(e); }
    void throwPendingException() override { ctx.throwPendingException(); }
    IException *getReasonToEnd() override { return ctx.getReasonToEnd(); }
    IActivityGraph *queryChildGraph(unsigned id) override { return ctx.queryChildGraph(id); }
    void noteChildGraph(unsigned id, IActivityGraph *graph) override { ctx.noteChildGraph(id, graph); }
    quirnmem::IRowManager &queryRowManager() override { return ctx.queryRowManager(); }
    const QueryOptions &queryOptions() const override { return ctx.queryOptions(); }
    uint64_t queryElapsedCycles() const override { return ctx.queryElapsedCycles(); }
    void addAgentsReplyLen(unsigned len, unsigned duplicates, unsigned resends) override
    {
        ctx.addAgentsReplyLen(len, duplicates, resends);
    }
    const char *queryAuthToken() const override { return ctx.queryAuthToken(); }
    const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) override
    {
        return ctx.resolveLFN(filename, isOpt, isPrivilegedUser);
    }
    IQuirnWriteHandler *createWriteHandler(const char *filename, bool overwrite, bool extend,
                                           const StringArray &clusters, bool isPrivilegedUser) override
    {
        return ctx.createWriteHandler(filename, overwrite, extend, clusters, isPrivilegedUser);
    }
    void onFileCallback(const QuirnPacketHeader &header, const char *lfn, bool isOpt, bool isLocal,
                        bool isPrivilegedUser) override
    {
        ctx.onFileCallback(header, lfn, isOpt, isLocal, isPrivilegedUser);
    }
    IActivityGraph *getLibraryGraph(const LibraryCallFactoryExtra &extra, IQuirnServerActivity *parentActivity) override
    {
        return ctx.getLibraryGraph(extra, parentActivity);
    }
    IProbeManager *queryProbeManager() const override { return ctx.queryProbeManager(); }
    IDebuggableContext *queryDebugContext() const override { return ctx.queryDebugContext(); }
    void printResults(IXmlWriter *output, const char *name, unsigned sequence) override
    {
        ctx.printResults(output, name, sequence);
    }
    void setWUState(WUState state) override { ctx.setWUState(state); }
    bool checkWuAborted() override { return ctx.checkWuAborted(); }
    IWorkUnit *updateWorkUnit() const override { return ctx.updateWorkUnit(); }
    IConstWorkUnit *queryWorkUnit() const override { return ctx.queryWorkUnit(); }
    IQuirnServerContext *queryServerContext() override { return ctx.queryServerContext(); }
    IWorkUnitRowReader *getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence,
                                             IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                             bool isGrouped) override
    {
        return ctx.getWorkunitRowReader(wuid, name, sequence, xmlTransformer, rowAllocator, isGrouped);
    }
    IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                           unsigned heapFlags) const override
    {
        return ctx.getRowAllocatorEx(meta, activityId, heapFlags);
    }
    unsigned checkInterval() const override { return ctx.checkInterval(); }
    void noteLibrary(IQueryFactory *library) override { ctx.noteLibrary(library); }
    void serializeValues(MemoryBuffer &out, bool stored) override { ctx.serializeValues(out, stored); }

protected:
    const IQuirnContextLogger &target() const override { return ctx; }

    IQuirnAgentContext &ctx;
};

/// The context of the activities of one graph instance, if several instances run at once. It has its own child graphs,
/// its own name in the log, and its own state of having been aborted. Everything else comes from the context that it
/// was created with.
class ActivityGraphAgentContext : public IndirectAgentContext
{
public:
    ActivityGraphAgentContext(IQuirnAgentContext &ctx, ICodeContext &codeContext)
        : IndirectAgentContext(ctx), codeContext(codeContext)
    {
    }
    void setLoopCounter(unsigned counter) { loopCounter = counter; }
    void setLibrary(const char *name, unsigned sequence)
    {
        prefix.set(name);
        onceSequence = sequence;
    }
    /// Returns the sequence of a value in the run. A library has other ones for the values that all of its runs share.
    unsigned findSequence(unsigned sequence) const { return sequence == sharedByRuns ? onceSequence : sequence; }

    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    ICodeContext *queryCodeContext() override { return &codeContext; }
    void checkAbort() override;
    void notifyAbort(IException *e) override; // does not abort the context that this one was created with
    void forgetAbort();                       // call it before another run, if the failure of the last one was caught
    IActivityGraph *queryChildGraph(unsigned id) override;
    void noteChildGraph(unsigned id, IActivityGraph *graph) override;
    IWorkUnitRowReader *getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence,
                                             IXmlToRowTransformer *xmlTransformer, IEngineRowAllocator *rowAllocator,
                                             bool isGrouped) override
    {
        return ctx.getWorkunitRowReader(wuid, name, findSequence(sequence), xmlTransformer, rowAllocator, isGrouped);
    }
    void serializeValues(MemoryBuffer &out, bool stored) override;

private:
    CriticalSection abortLock; // also held while `aborted` changes
    std::atomic<bool> aborted{false};
    Linked<IException> exception GUARDED_BY(abortLock);
    unsigned loopCounter = 0; // 0 is not shown in the log, nor is an empty prefix
    StringAttr prefix;
    unsigned onceSequence = sharedByRuns;
    ICodeContext &codeContext;
    ChildGraphs childGraphs; // filled before the instance runs
};

/// The context of the generated code of one graph instance. Pass the code context of the creating graph to `set`.
class ActivityGraphCodeContext : public IndirectCodeContextEx
{
public:
    ActivityGraphCodeContext(ActivityGraphAgentContext &agentContext, CActivityGraph &container)
        : agentContext(agentContext), container(container)
    {
    }
    IOxtGraphResults *resolveLocalQuery(int64_t activityId) override;
    IVundChildGraph *resolveChildQuery(int64_t activityId, IHVundArg *colocal) override;
    unsigned getGraphLoopCounter() const override;

#define VALUE_GETTER(result, name, parameters, arguments)                                                              \
    result name parameters override                                                                                    \
    {                                                                                                                  \
        sequence = agentContext.findSequence(sequence);                                                                \
        return inner->name arguments;                                                                                  \
    }
    // clang-format off
    VALUE_GETTER(bool, getResultBool, (const char *name, unsigned sequence), (name, sequence))
    VALUE_GETTER(void, getResultData, (unsigned &len, void *&data, const char *name, unsigned sequence), (len, data, name, sequence))
    VALUE_GETTER(void, getResultDecimal, (unsigned tlen, int precision, bool isSigned, void *target, const char *name, unsigned sequence), (tlen, precision, isSigned, target, name, sequence))
    VALUE_GETTER(void, getResultDictionary, (size32_t &count, const byte **&rows, IEngineRowAllocator *allocator, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, IHVundHashLookupInfo *lookup), (count, rows, allocator, name, sequence, xml, csv, lookup))
    VALUE_GETTER(void, getResultRaw, (unsigned &len, void *&data, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (len, data, name, sequence, xml, csv))
    VALUE_GETTER(void, getResultSet, (bool &isAll, unsigned &len, void *&data, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (isAll, len, data, name, sequence, xml, csv))
    VALUE_GETTER(int64_t, getResultInt, (const char *name, unsigned sequence), (name, sequence))
    VALUE_GETTER(double, getResultReal, (const char *name, unsigned sequence), (name, sequence))
    VALUE_GETTER(void, getResultRowset, (size32_t &count, const byte **&rows, const char *name, unsigned sequence, IEngineRowAllocator *allocator, bool isGrouped, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (count, rows, name, sequence, allocator, isGrouped, xml, csv))
    VALUE_GETTER(void, getResultString, (unsigned &len, char *&text, const char *name, unsigned sequence), (len, text, name, sequence))
    VALUE_GETTER(void, getResultStringF, (int tlen, char *target, const char *name, unsigned sequence), (tlen, target, name, sequence))
    VALUE_GETTER(void, getResultUnicode, (unsigned &len, UChar *&text, const char *name, unsigned sequence), (len, text, name, sequence))
    VALUE_GETTER(char *, getResultVarString, (const char *name, unsigned sequence), (name, sequence))
    VALUE_GETTER(UChar *, getResultVarUnicode, (const char *name, unsigned sequence), (name, sequence))
    // clang-format on
#undef VALUE_GETTER

private:
    ActivityGraphAgentContext &agentContext;
    CActivityGraph &container;
};
