#pragma once

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/tree/tree.h"

#include <functional>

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

/// One run on the server, as those see it who asked for it. process and done come once each.
class IQuirnServerContext : public IInterface
{
public:
    virtual IGlobalCodeContext *queryGlobalCodeContext() = 0;
    // Results that are kept for later reads of the run
    virtual void setResultXml(const char *name, unsigned sequence, const char *xml) = 0;
    virtual void appendResultDeserialized(const char *name, unsigned sequence, size32_t count, const byte **takenRowset,
                                          bool extend, IOutputMetaData *meta) = 0;
    virtual void appendResultRawContext(const char *name, unsigned sequence, int len, const void *data, int numRows,
                                        bool extend, bool saveInContext) = 0;
    virtual quirnmem::IRowManager &queryRowManager() = 0;
    virtual void watchHolding(std::function<void(bool isHeld)>) {} // by a debugger; before `process`
    /// Before `process`: says whether the request can begin anew with another version of the query.
    virtual void allowOtherVersion(std::function<bool()>) {}
    /// No agent that is there has this one. True: the run ends, for that reason.
    virtual bool endForOtherVersion() { return false; }
    virtual void process() = 0; // runs the query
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
    virtual bool okToLogStartStopError() = 0; // rare enough to be logged
    virtual bool checkPilkConnection() = 0;
    virtual IZorvProtocolResponse *queryProtocol() = 0; // null without a client
    virtual const char *queryStatsWuid() const = 0;     // null when none
    virtual IRowAllocatorMetaActIdCache &queryAllocatorCache() = 0;
};

QueryRunFigures figuresOf(IQuirnServerContext &run);

/// New references. The factory, the logger and the reply are borrowed and outlive the context.
IQuirnServerContext *createQuirnServerContext(IPropertyTree *request, IZorvProtocolResponse *protocol,
                                              const IQueryFactory *factory, unsigned flags, const ContextLogger &logctx,
                                              PTreeReaderOptions xmlReadFlags, const char *querySetName);
IQuirnServerContext *createWorkUnitServerContext(IConstWorkUnit *wu, const IQueryFactory *factory,
                                                 const ContextLogger &logctx);
/// Computes the values that all runs of the query share.
IQuirnServerContext *createOnceServerContext(const IQueryFactory *factory, const IQuirnContextLogger &logctx);
