#pragma once

#include "kzn/kznplan/logger.h"
#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznstate/sharedquery.h"
#include "platform/observe/span.h"

#include <atomic>
#include <memory>
#include <string>

class CascadeManager;
class QuirnQueryStats;

/// The logger of a request. Its prefix is PLACE{ID}, followed by what the span adds. Until the request has an id, the
/// prefix has a number of the node's own, which is assigned when the first line is logged.
class RequestLogger final : public ContextLogger
{
public:
    explicit RequestLogger(const StringBuffer &place) : place(place) {} // borrowed
    void setId(const char *id, const ISpan &span);
    StringBuffer &getLogPrefix(StringBuffer &out) const override;
    bool collectingDetailedStatistics() const override { return false; }

private:
    const StringBuffer &place;
    mutable std::atomic<unsigned> number{0}; // 0: not assigned yet
    StringBuffer id;                         // as it is written in the prefix; empty until there is one
};

/// A run has ended because requests that came earlier needed its row memory.
class IGaveWay : public IException
{
};

class QuirnProtocolMsgContext final : public CInterfaceOf<IZorvProtocolMsgContext>
{
public:
    /// `place` is the name of the endpoint in the log. It belongs to the sink, like `ep`, and the sink outlives its
    /// contexts.
    QuirnProtocolMsgContext(const SocketEndpoint &ep, const StringBuffer &place, time_t startTime);
    ~QuirnProtocolMsgContext() override;

    void initQuery(StringBuffer &target, const char *queryName) override;
    /// Looks for another version at most once in a request. While the query runs, only one thread at a time may call
    /// this.
    bool findOtherVersion();
    bool hasOtherVersion() const { return bool(otherVersion); }
    /// Only call it in a handler of a run's failure. If agents lack the version that this node serves, the real reason
    /// is that this node could not load a later one, and the client gets that reason.
    [[noreturn]] void rethrowWithCause() const;
    bool beginAnew(const IException &failure, unsigned runs) override;
    void noteQueryActive() override;
    void noteReading(uint64_t ns) override;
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
    /// Returns null before initQuery.
    const IQueryFactory *queryQueryFactory() const { return query ? query->object.get() : nullptr; }
    const char *queryUid() const { return uid.c_str(); }
    void noteQuery(const char *peer, bool failed, uint64_t elapsedNs, const QueryRunFigures &figures, uint64_t bytesOut,
                   bool continuationNeeded, unsigned requestArraySize);
    CascadeManager &ensureCascadeManager();
    /// Passes the command to the run that is debugged under this id.
    void runDebugCommand(const char *uid, IPropertyTree &command, IXmlWriter &out);
    /// A connection that holds a lock and sends nothing does not count as an active request.
    void noteIdle();

private:
    void logCompletion(const char *peer, unsigned elapsedMs, const QueryRunFigures &figures, uint64_t bytesOut,
                       bool continuationNeeded, unsigned requestArraySize) const;

    const SocketEndpoint &ep;
    const time_t startTime;
    RequestLogger logctx;
    std::unique_ptr<CascadeManager> cascade; // of control commands; its locks end with it
    Owned<QueryUse> query;                   // null before initQuery
    Owned<QueryUse> otherVersion, givenUp;   // the version with which to start over, and the version of the first
                                             // run
    unsigned faultyBefore = 0;               // how many copies had proved to be faulty when the request came
    StringBuffer querySetName, queryName;
    std::string uid{"-"};
    bool ensureGlobalIdExists = false;
    QuirnQueryStats *activeIn;     // the class that counts this request as active; null if none does
    bool isCombinedActive = false; // `combinedQueryStats` also counts it as active
};
