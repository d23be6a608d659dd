#pragma once

#include "platform/core/refcount.h"

class IDeserializedResultStore;
class IPropertyTree;
class IQueryFactory;
class IQuirnContextLogger;

/// The values that a query computes once for all of its runs, at their first use. Any thread; a failure is kept and
/// thrown to every caller.
class ISharedOnceContext : public IInterface
{
public:
    virtual IPropertyTree &queryOnceContext(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
    virtual IDeserializedResultStore &queryOnceResultStore() = 0; // only once they are computed
    virtual void checkOnceDone(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
};
ISharedOnceContext *createSharedOnceContext();
