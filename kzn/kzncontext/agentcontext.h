#pragma once

#include "kzn/kznplan/queryoptions.h"
#include "platform/observe/contextlogger.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/codecontext.h"

class AgentContextLogger;
class IActivityGraph;
class IProbeManager;
class IQueryFactory;
class IQuirnQueryPacket;
class IQuirnServerActivity;
class IQuirnServerContext;
class IQuirnWriteHandler;
class IResolvedFile;
class IConstWorkUnit;
class IWorkUnit;
class IWorkUnitRowReader;
enum WUState : int;
class MemoryBuffer;
class QuirnPacketHeader;
struct IXmlWriter;
struct LibraryCallFactoryExtra;

/// One run of a query, or the work on one packet, as its activities see it. Any thread of the run.
class IQuirnAgentContext : public IQuirnContextLogger
{
public:
    virtual ICodeContext *queryCodeContext() = 0;    // what generated code sees
    virtual void checkAbort() = 0;                   // throws when the run is to end; cheap
    virtual void notifyAbort(IException *e) = 0;     // ends the run. Links; null: without a reason
    virtual void notifyException(IException *e) = 0; // links; thrown by the next throwPendingException
    virtual void throwPendingException() = 0;
    /// Whether the whole run ends, and why: its time is up, its client has left, or the node ends. Who deals with
    /// failures leaves them alone then: the answer would lack rows. New reference; null: it goes on.
    [[nodiscard]] virtual IException *getReasonToEnd() = 0;
    virtual IActivityGraph *queryChildGraph(unsigned id) = 0;            // borrowed; 0: the running graph
    virtual void noteChildGraph(unsigned id, IActivityGraph *graph) = 0; // links
    virtual quirnmem::IRowManager &queryRowManager() = 0;
    virtual const QueryOptions &queryOptions() const = 0;
    virtual uint64_t queryElapsedCycles() const = 0;
    virtual void addAgentsReplyLen(unsigned len, unsigned duplicates, unsigned resends) = 0;
    virtual const char *queryAuthToken() const = 0; // "" when none
    /// New reference. Null when an optional file does not exist.
    virtual const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) = 0;
    [[nodiscard]] virtual IQuirnWriteHandler *createWriteHandler(const char *filename, bool overwrite, bool extend,
                                                                 const StringArray &clusters,
                                                                 bool isPrivilegedUser) = 0; // new
    /// Answers an agent that asks for a file.
    virtual void onFileCallback(const QuirnPacketHeader &header, const char *lfn, bool isOpt, bool isLocal,
                                bool isPrivilegedUser) = 0;
    [[nodiscard]] virtual IActivityGraph *getLibraryGraph(const LibraryCallFactoryExtra &extra,
                                                          IQuirnServerActivity *parentActivity) = 0; // new
    // Null unless debugged
    virtual IProbeManager *queryProbeManager() const = 0;
    virtual IDebuggableContext *queryDebugContext() const = 0;
    virtual void printResults(IXmlWriter *output, const char *name, unsigned sequence) = 0; // name null: all

    // Without a workunit: nothing, false, null
    virtual void setWUState(WUState state) = 0;
    virtual bool checkWuAborted() = 0;
    [[nodiscard]] virtual IWorkUnit *updateWorkUnit() const = 0; // new reference, locked
    virtual IConstWorkUnit *queryWorkUnit() const = 0;

    virtual IQuirnServerContext *queryServerContext() = 0; // null on agents
    /// New. wuid null: the run's own results.
    [[nodiscard]] virtual IWorkUnitRowReader *
    getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence, IXmlToRowTransformer *xmlTransformer,
                         IEngineRowAllocator *rowAllocator, bool isGrouped) = 0;
    [[nodiscard]] virtual IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                                                 unsigned heapFlags) const = 0; // new reference
    virtual unsigned checkInterval() const = 0;           // ms after which long work calls checkAbort again
    virtual void noteLibrary(IQueryFactory *library) = 0; // keeps it loaded for the run
    virtual void waitsForAgents(bool) const {}            // by AgentWaitScope
    /// Appends the values that agents cannot find themselves: those that all runs share, as far as the run that
    /// computes them knows them, and with `stored` those of the request. Nothing if there are none.
    virtual void serializeValues(MemoryBuffer &, bool /*stored*/) {}
    /// On agents: what the server's activity has written by serializeConditions. Wraps it; nothing: the helper is
    /// asked.
    virtual void viewConditions(MemoryBuffer &) const {}
};

/// Around each wait for replies of agents. An agent that serves a request lets others be served meanwhile.
class AgentWaitScope
{
public:
    explicit AgentWaitScope(const IQuirnAgentContext &borrowed) : ctx(borrowed) { ctx.waitsForAgents(true); }
    ~AgentWaitScope() { ctx.waitsForAgents(false); }
    AgentWaitScope(const AgentWaitScope &) = delete;
    AgentWaitScope &operator=(const AgentWaitScope &) = delete;

private:
    const IQuirnAgentContext &ctx;
};

/// New reference. `factory` and `logctx` are borrowed and outlive it, and so does the packet.
[[nodiscard]] IQuirnAgentContext *createAgentContext(const IQueryFactory *factory, const AgentContextLogger &logctx,
                                                     IQuirnQueryPacket *packet, bool hasChildren);
