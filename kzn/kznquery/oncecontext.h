#pragma once

#include "platform/core/refcount.h"

class IDeserializedResultStore;
class IPropertyTree;
class IQueryFactory;
class IQuirnContextLogger;

/// The values that a query computes once for all of its runs, at their first use. Any thread. A failure is thrown to
/// all who have waited for it. It is kept, unless it only says that agents or memory were missing: then the next caller
/// computes them anew.
class ISharedOnceContext : public IInterface
{
public:
    virtual IPropertyTree &queryOnceContext(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
    virtual IDeserializedResultStore &queryOnceResultStore() = 0; // only once they are computed
    virtual void checkOnceDone(const IQueryFactory &query, const IQuirnContextLogger &logctx) = 0;
    virtual bool isSettled() const = 0; // there are values, or a failure that is kept
};
ISharedOnceContext *createSharedOnceContext();
