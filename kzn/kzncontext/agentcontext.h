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

/// One run of a query, or the work on one packet, as its activities see it. All threads of the run may use it.
class IQuirnAgentContext : public IQuirnContextLogger
{
public:
    virtual ICodeContext *queryCodeContext() = 0;    // the interface for generated code
    virtual void checkAbort() = 0;                   // throws if the run has to end; cheap
    virtual void notifyAbort(IException *e) = 0;     // ends the run. Links `e`; null: there is no reason
    virtual void notifyException(IException *e) = 0; // links; thrown by the next throwPendingException
    virtual void throwPendingException() = 0;
    /// Returns the reason if the whole run has to end: its time is up, its client has left, or the node is stopping.
    /// Code that handles failures must not handle them then, because the answer would lack rows. Returns a new
    /// reference, or null if the run continues.
    [[nodiscard]] virtual IException *getReasonToEnd() = 0;
    virtual IActivityGraph *queryChildGraph(unsigned id) = 0;            // borrowed; 0: the running graph
    virtual void noteChildGraph(unsigned id, IActivityGraph *graph) = 0; // links
    virtual quirnmem::IRowManager &queryRowManager() = 0;
    virtual const QueryOptions &queryOptions() const = 0;
    virtual uint64_t queryElapsedCycles() const = 0;
    virtual void addAgentsReplyLen(unsigned len, unsigned duplicates, unsigned resends) = 0;
    virtual const char *queryAuthToken() const = 0; // "" if there is none
    /// Returns a new reference. Null if an optional file does not exist.
    virtual const IResolvedFile *resolveLFN(const char *filename, bool isOpt, bool isPrivilegedUser) = 0;
    [[nodiscard]] virtual IQuirnWriteHandler *createWriteHandler(const char *filename, bool overwrite, bool extend,
                                                                 const StringArray &clusters,
                                                                 bool isPrivilegedUser) = 0; // new
    /// Answers an agent that asks for a file.
    virtual void onFileCallback(const QuirnPacketHeader &header, const char *lfn, bool isOpt, bool isLocal,
                                bool isPrivilegedUser) = 0;
    [[nodiscard]] virtual IActivityGraph *getLibraryGraph(const LibraryCallFactoryExtra &extra,
                                                          IQuirnServerActivity *parentActivity) = 0; // new
    // Null unless the run is being debugged.
    virtual IProbeManager *queryProbeManager() const = 0;
    virtual IDebuggableContext *queryDebugContext() const = 0;
    // if `name` is null, prints all
    virtual void printResults(IXmlWriter *output, const char *name, unsigned sequence) = 0;

    // Without a workunit, these do nothing, or return false or null.
    virtual void setWUState(WUState state) = 0;
    virtual bool checkWuAborted() = 0;
    [[nodiscard]] virtual IWorkUnit *updateWorkUnit() const = 0; // new reference, locked
    virtual IConstWorkUnit *queryWorkUnit() const = 0;

    virtual IQuirnServerContext *queryServerContext() = 0; // null on agents
    /// Returns a new reader. If `wuid` is null, it reads the run's own results.
    [[nodiscard]] virtual IWorkUnitRowReader *
    getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence, IXmlToRowTransformer *xmlTransformer,
                         IEngineRowAllocator *rowAllocator, bool isGrouped) = 0;
    [[nodiscard]] virtual IEngineRowAllocator *getRowAllocatorEx(IOutputMetaData *meta, unsigned activityId,
                                                                 unsigned heapFlags) const = 0; // new reference
    virtual unsigned checkInterval() const = 0;           // work that takes longer has to call checkAbort again after
                                                          // this many ms
    virtual void noteLibrary(IQueryFactory *library) = 0; // keeps the library loaded until the run ends
    virtual void waitsForAgents(bool) const {}            // called by AgentWaitScope
    /// Appends the values that agents cannot find themselves. These are the values that all runs share, as far as the
    /// run that computes them knows them, and with `stored` also those of the request. Appends nothing if there are
    /// none.
    virtual void serializeValues(MemoryBuffer &, bool /*stored*/) {}
    /// On agents, makes the buffer refer to what the server's activity has written with serializeConditions. If the
    /// buffer stays empty, the helper has to be asked.
    virtual void viewConditions(MemoryBuffer &) const {}
};

/// Has to exist during each wait for replies of agents. An agent that serves a request lets other requests be served
/// meanwhile.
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

/// Returns a new reference. `factory` and `logctx` are borrowed. They and the packet have to outlive the context.
[[nodiscard]] IQuirnAgentContext *createAgentContext(const IQueryFactory *factory, const AgentContextLogger &logctx,
                                                     IQuirnQueryPacket *packet, bool hasChildren);
