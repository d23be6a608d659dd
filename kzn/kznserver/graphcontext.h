#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznserver/graph.h"
#include "platform/core/containers.h"
#include "platform/helper/codecontextex.h"
#include "platform/threads/lock.h"

#include <atomic>

class CActivityGraph;

/// Passes every operation on to another context.
class IndirectAgentContext : public CInterfaceOf<IQuirnAgentContext>
{
public:
    explicit IndirectAgentContext(IQuirnAgentContext &borrowed) : ctx(borrowed) {}

    void CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format, va_list args) const override
        LOG_FORMAT(4, 0)
    {
        ctx.CTXLOGva(category, code, format, args);
    }
    void logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                va_list args) const override LOG_FORMAT(5, 0)
    {
        ctx.logOperatorExceptionVA(e, file, line, format, args);
    }
    void noteStatistic(StatisticKind kind, uint64_t value) const override { ctx.noteStatistic(kind, value); }
    void setStatistic(StatisticKind kind, uint64_t value) const override { ctx.setStatistic(kind, value); }
    void mergeStats(unsigned activityId, const CRuntimeStatisticCollection &from) const override
    {
        ctx.mergeStats(activityId, from);
    }
    unsigned queryTraceLevel() const override { return ctx.queryTraceLevel(); }
    const char *queryGlobalId() const override { return ctx.queryGlobalId(); }
    const char *queryLocalId() const override { return ctx.queryLocalId(); }
    const char *queryCallerId() const override { return ctx.queryCallerId(); }
    const CRuntimeStatisticCollection &queryStats() const override { return ctx.queryStats(); }
    ISpan *queryActiveSpan() const override { return ctx.queryActiveSpan(); }
    void setActiveSpan(ISpan *span) const override { ctx.setActiveSpan(span); }
    NameValueSet *getSpanContext() const override { return ctx.getSpanContext(); }
    NameValueSet *getClientHeaders() const override { return ctx.getClientHeaders(); }
    void setSpanAttribute(const char *name, const char *value) const override { ctx.setSpanAttribute(name, value); }
    void setSpanAttribute(const char *name, uint64_t value) const override { ctx.setSpanAttribute(name, value); }
    void recordStatistics(IStatisticGatherer &gatherer) const override { ctx.recordStatistics(gatherer); }
    StringBuffer &getLogPrefix(StringBuffer &out) const override { return ctx.getLogPrefix(out); }
    bool isIntercepted() const override { return ctx.isIntercepted(); }
    void CTXLOGa(TracingCategory category, const LogMsgCategory &cat, LogMsgCode code, const char *prefix,
                 const char *text) const override
    {
        ctx.CTXLOGa(category, cat, code, prefix, text);
    }
    void CTXLOGaeva(IException *e, const char *file, unsigned line, const char *prefix, const char *format,
                    va_list args) const override LOG_FORMAT(6, 0)
    {
        ctx.CTXLOGaeva(e, file, line, prefix, format, args);
    }
    void CTXLOGl(LogItem *taken) const override { ctx.CTXLOGl(taken); }
    bool isBlind() const override { return ctx.isBlind(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override { ctx.gatherStats(merged); }
    StringBuffer &getStats(StringBuffer &out) const override { return ctx.getStats(out); }
    bool collectingDetailedStatistics() const override { return ctx.collectingDetailedStatistics(); }

    ICodeContext *queryCodeContext() override { return ctx.queryCodeContext(); }
    void checkAbort() override { ctx.checkAbort(); }
    void waitsForAgents(bool begins) const override { ctx.waitsForAgents(begins); }
    void notifyAbort(IException *e) override { ctx.notifyAbort(e); }
    void notifyException(IException *e) override { ctx.notifyException(e); }
    void throwPendingException() override { ctx.throwPendingException(); }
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

protected:
    IQuirnAgentContext &ctx;
};

/// What the activities of one graph instance see when several run at once. Its own are: whether it was aborted and why,
/// the child graphs, and its name in the log. Everything else is the creating context's.
class ActivityGraphAgentContext : public IndirectAgentContext
{
public:
    ActivityGraphAgentContext(IQuirnAgentContext &ctx, ICodeContext &codeContext)
        : IndirectAgentContext(ctx), codeContext(codeContext)
    {
    }
    void setLoopCounter(unsigned counter) { loopCounter = counter; }
    void setPrefix(const char *text) { prefix.set(text); }

    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    ICodeContext *queryCodeContext() override { return &codeContext; }
    void checkAbort() override;
    void notifyAbort(IException *e) override; // the creating context goes on
    IActivityGraph *queryChildGraph(unsigned id) override;
    void noteChildGraph(unsigned id, IActivityGraph *graph) override;

private:
    SpinLock abortLock; // changes of the next two
    std::atomic<bool> aborted{false};
    Linked<IException> exception;
    unsigned loopCounter = 0; // 0 and null are not shown
    StringAttr prefix;
    ICodeContext &codeContext;
    MapToMyClass<unsigned, IActivityGraph> childGraphs; // filled before the instance runs
};

/// The same for generated code. `set` gives it the creating context's.
class ActivityGraphCodeContext : public IndirectCodeContextEx
{
public:
    ActivityGraphCodeContext(IQuirnAgentContext &agentContext, CActivityGraph &container)
        : agentContext(agentContext), container(container)
    {
    }
    IOxtGraphResults *resolveLocalQuery(int64_t activityId) override;
    IVundChildGraph *resolveChildQuery(int64_t activityId, IHVundArg *colocal) override;
    unsigned getGraphLoopCounter() const override;

private:
    IQuirnAgentContext &agentContext;
    CActivityGraph &container;
};
