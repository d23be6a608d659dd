#pragma once

#include "platform/core/refcount.h"

class IDeserializedResultStore;
class IPropertyTree;
class IQueryFactory;
class IQuirnContextLogger;
struct MissingValues;

/// The values that a query computes once for all of its runs. The server's side of the query has them, and `server` is
/// always that side. Any thread.
///
/// Whoever needs the values first starts a run that computes them, on a thread of its own. All others wait for this
/// run, each as long as its own run may. So no request can end the computation, and none waits longer than it wants to.
/// The run ends early only if the node stops, or if nobody uses this version of the query any more.
///
/// If an earlier version of the query has computed the same values, or is computing them, this one takes them over. So
/// a new version of a file does not start a step again that reads others.
///
/// A failure is thrown to all callers that have waited. If the next attempt may succeed (see mayPass), the next caller
/// starts it. Otherwise the failure is kept, and the query is suspended until it is loaded again.
class ISharedOnceContext : public IInterface
{
public:
    virtual IPropertyTree &queryOnceContext(const IQueryFactory &server, const IQuirnContextLogger &logctx) = 0;
    virtual IDeserializedResultStore &queryOnceResultStore() = 0; // only valid once they are computed
    virtual void checkOnceDone(const IQueryFactory &server, const IQuirnContextLogger &logctx) = 0;
    /// Does the same, but waits only for that time, and throws nothing.
    virtual void preload(const IQueryFactory &server, const IQuirnContextLogger &logctx, unsigned patienceMs) = 0;
    virtual bool hasValues() const = 0;
    virtual MissingValues describeLack() const = 0;
};
ISharedOnceContext *createSharedOnceContext();
