#pragma once

#include "kzn/kznplan/logger.h"
#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznstate/sharedquery.h"
#include "platform/observe/span.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string>

class CascadeManager;
class QuirnQueryStats;

/// Its prefix is PLACE{ID}, then what the span adds. Until the request has an id, it is a number of the node's own,
/// which it gets with its first line.
class RequestLogger final : public ContextLogger
{
public:
    explicit RequestLogger(const StringBuffer &place) : place(place) {} // borrowed
    void setId(const char *id, const ISpan &span);
    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    bool collectingDetailedStatistics() const override { return false; }

private:
    const StringBuffer &place;
    mutable std::atomic<unsigned> number{0}; // 0: none yet
    StringBuffer id;                         // as it is written; empty before there is one
};

class QuirnProtocolMsgContext final : public CInterfaceOf<IZorvProtocolMsgContext>
{
public:
    /// `place` is how the log names the endpoint. Both are the sink's, which outlives its contexts.
    QuirnProtocolMsgContext(const SocketEndpoint &ep, const StringBuffer &place, time_t startTime);
    ~QuirnProtocolMsgContext() override;

    void initQuery(StringBuffer &target, const char *queryName) override;
    /// Once in a request. While the query runs, by one thread at a time.
    bool findOtherVersion();
    bool hasOtherVersion() const { return bool(otherVersion); }
    /// In a handler of a run's failure. When agents lack the version that is served here, the reason is that this node
    /// could not load a later one: the client is told of that.
    [[noreturn]] void rethrowWithCause() const;
    bool beginAnew() override;
    void noteQueryActive() override;
    void mergeMemberStats() override;
    int getQueryPriority() override;
    const IQuirnContextLogger &queryLogContext() override { return logctx; }
    bool checkSetBlind(bool blind) override;
    void verifyAllowDebug() override;
    bool logFullQueries() override;
    bool trapTooManyActiveQueries() override;
    bool getStripWhitespace() override;
    int getBindCores() override;
    void setTraceLevel(unsigned level) override { logctx.setTraceLevel(level); }
    void setIntercept(bool on) override { logctx.setIntercept(on); }
    bool getIntercept() override { return logctx.isIntercepted(); }
    void outputLogXML(IXmlStreamFlusher &out) override { logctx.outputXML(out); }
    void writeLogXML(IXmlWriter &writer) override;
    void startSpan(const char *id, const char *querySetName, const char *queryName, const NameValueSet *headers,
                   const SpanTimeStamp &started) override;

    const ContextLogger &queryLogger() const { return logctx; }
    /// Null before initQuery.
    const IQueryFactory *queryQueryFactory() const { return query ? query->object.get() : nullptr; }
    const char *queryUid() const { return uid.c_str(); }
    void noteQuery(const char *peer, bool failed, uint64_t elapsedNs, const QueryRunFigures &figures, uint64_t bytesOut,
                   bool continuationNeeded, unsigned requestArraySize);
    CascadeManager &ensureCascadeManager();
    /// For the run that is debugged under this id.
    void runDebugCommand(const char *uid, IPropertyTree &command, IXmlWriter &out);
    /// A connection that holds a lock and sends nothing is no active request.
    void noteIdle();

private:
    void logCompletion(const char *peer, unsigned elapsedMs, const QueryRunFigures &figures, uint64_t bytesOut,
                       bool continuationNeeded, unsigned requestArraySize) const;

    const SocketEndpoint &ep;
    const time_t startTime;
    RequestLogger logctx;
    std::unique_ptr<CascadeManager> cascade;    // of control commands; the locks that it holds end with it
    std::optional<ActiveSpanScope> requestSpan; // of the worker's thread
    Owned<QueryUse> query;                      // null before initQuery
    Owned<QueryUse> otherVersion, givenUp;      // to begin anew with; that of the first run
    StringAttr querySetName;
    StringAttr queryName;
    std::string uid{"-"};
    bool ensureGlobalIdExists = false;
    QuirnQueryStats *activeIn;     // the class that counts this request as active; null when none does
    bool isCombinedActive = false; // and so does `combinedQueryStats`
};
