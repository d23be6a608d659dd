#pragma once

#include "platform/core/refcount.h"

class IDeserializedResultStore;
class IPropertyTree;
class IQueryFactory;
class IQuirnContextLogger;

/// The values that a query computes once for all of its runs, when they are first used. Any thread. A failure is thrown
/// to all callers that have waited. It is kept, unless its only cause was a lack of agents or memory. In that case the
/// next caller computes the values again.
///
/// When a new version of the query is loaded, it takes over the values of the version before, if the graphs that have
/// computed them would read the same files with the same settings.
class ISharedOnceContext : public IInterface
{
public:
    virtual IPropertyTree &queryOnceContext(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
    virtual IDeserializedResultStore &queryOnceResultStore() = 0; // only valid once they are computed
    virtual void checkOnceDone(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
    virtual bool isSettled() const = 0; // there are values, or a failure that is kept
};
ISharedOnceContext *createSharedOnceContext();
