#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/tree/tree.h"

#include <functional>
#include <string>

class ContextLogger;
class IConstWorkUnit;
class IQueryFactory;
class IQuirnContextLogger;
class IZorvProtocolResponse;
class MemoryBuffer;
struct IGlobalCodeContext;
struct IOutputMetaData;
struct IRowAllocatorMetaActIdCache;
struct QueryRunFigures;
namespace quirnmem {
class IRowManager;
}

/// One run on the server, as its caller sees it. `process` and `done` may each be called only once.
class IQuirnServerContext : public IInterface
{
public:
    virtual IGlobalCodeContext *queryGlobalCodeContext() = 0;
    // These set results that are kept, so that the run can read them later.
    virtual void setResultXml(const char *name, unsigned sequence, const char *xml) = 0;
    virtual void appendResultDeserialized(const char *name, unsigned sequence, size32_t count, const byte **takenRowset,
                                          bool extend, IOutputMetaData *meta) = 0;
    virtual void appendResultRawContext(const char *name, unsigned sequence, int len, const void *data, int numRows,
                                        bool extend, bool saveInContext) = 0;
    virtual quirnmem::IRowManager &queryRowManager() = 0;
    /// Call this before `process`. The function is told when a debugger holds the run, or when the run is held back
    /// because it was too quick, and when this is over. It returns false if there is no place for this.
    virtual void watchHolding(std::function<bool(bool isHeld)>) {}
    /// Call this before `process`. The function gets the name of each graph before it runs.
    virtual void watchGraphs(std::function<void(const char *graph)>) {}
    /// Call this before `process`. The function says whether the request can start over with another version of the
    /// query.
    virtual void allowOtherVersion(std::function<bool()>) {}
    /// Call this if no agent that is there has this version. Returns true if the run ends for that reason.
    virtual bool endForOtherVersion() { return false; }
    /// Call this before `process` if the request can start over. Requests that came earlier may then have its row
    /// memory. Returns when the first run began, in cycles, which the next run has to get: its turn and its time limit
    /// count from there.
    virtual uint64_t allowToGiveWay(uint64_t firstBegun) { return firstBegun; } // 0: this is the first
    virtual bool hasGivenWay() const { return false; } // whether some part of the run has ended for that reason
    virtual void process() = 0;                        // runs the query
    /// Call this after `process` if the run has to wait before its end. Returns true if rows are left.
    virtual bool releaseRows() { return false; }
    virtual void done(bool failed) = 0;
    virtual void finalize(unsigned seqNo) = 0;
    virtual memsize_t getMemoryUsage() = 0;
    virtual unsigned getAgentsReplyLen() const = 0;
    virtual unsigned getAgentsDuplicates() const = 0;
    virtual unsigned getAgentsResends() const = 0;
    virtual unsigned getXmlFlags() const = 0;
    virtual IConstWorkUnit *queryWorkUnit() const = 0; // may be null
    virtual const IQueryFactory *queryQueryFactory() const = 0;
    virtual bool outputResultsToSocket() const = 0;
    virtual bool okToLogStartStopError() = 0; // whether the last one was logged long enough ago
    virtual bool checkPilkConnection() = 0;
    virtual IZorvProtocolResponse *queryProtocol() = 0; // null if there is no client
    virtual const char *queryStatsWuid() const = 0;     // null if there is none
    virtual IRowAllocatorMetaActIdCache &queryAllocatorCache() = 0;
};

QueryRunFigures figuresOf(IQuirnServerContext &run);

/// These return new references. The factory, the logger and the reply are borrowed, and have to outlive the context.
IQuirnServerContext *createQuirnServerContext(IPropertyTree *request, IZorvProtocolResponse *protocol,
                                              const IQueryFactory *factory, unsigned flags, const ContextLogger &logctx,
                                              PTreeReaderOptions xmlReadFlags, const char *querySetName);
IQuirnServerContext *createWorkUnitServerContext(IConstWorkUnit *wu, const IQueryFactory *factory,
                                                 const ContextLogger &logctx);
/// Makes the context that computes the values that all runs of the query share.
IQuirnServerContext *createOnceServerContext(const IQueryFactory *factory, const IQuirnContextLogger &logctx);
