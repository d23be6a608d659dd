// The interface between the engine and the code that speaks to clients. A protocol plug-in library sees only this
// header and that of the responses.
#pragma once

#include "kzn/kznprotocol/response.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/socket.h"

#include <ctime>
#include <functional>
#include <string_view>

class CriticalSection;
class ISyncedPropertyTree;
class NameValueSet;
class StringArray;
struct IXmlStreamFlusher;
struct SpanTimeStamp;

/// The configuration that a plug-in may read.
class IZorvProtocolPluginContext : public IInterface
{
public:
    virtual int ctxGetPropInt(const char *name, int defaultValue) const = 0;
    virtual bool ctxGetPropBool(const char *name, bool defaultValue) const = 0;
    virtual const char *ctxQueryProp(const char *name) const = 0; ///< null if the property does not exist
};

/// The costs of the runs of one request.
struct QueryRunFigures
{
    unsigned memused = 0; ///< MB
    unsigned agentsReplyLen = 0, agentsDuplicates = 0, agentsResends = 0;
    uint64_t begun = 0; ///< when the first run began, in cycles; 0: none has

    QueryRunFigures &operator+=(const QueryRunFigures &other);
    StringBuffer agentsText() const; ///< in the form for summaries and log lines
};

/// A request as XML, or nothing. The text is only written when it is asked for, because most requests are neither
/// logged nor searched. Its memory counts like that of the request.
class IRequestText
{
public:
    /// Returns the text for logs and replies: it is cut, and values may be hidden. It is borrowed and never null.
    virtual const char *text() const = 0;
    enum class Values
    {
        plain,  ///< as the query gets them: AT&T
        encoded ///< as XML has them: AT&amp;T
    };
    /// Passes the whole text to access rules, at least one piece of it. Each piece begins with the last `overlap` bytes
    /// of the one before, and SIZE_MAX asks for a single piece. It ends when `take` returns false.
    virtual void forEachPiece(Values, size_t /*overlap*/, const std::function<bool(std::string_view)> &take) const
    {
        take(text());
    }
    virtual bool isReadable() const { return true; } ///< false: any rule by content may apply to it

protected:
    ~IRequestText() = default;
};

/// One request, from its first byte to its last log line. The request's worker uses it, and members of an array share
/// it while they run.
class IZorvProtocolMsgContext : public IInterface
{
public:
    /// Finds the query or throws. `target` may name a query set, and gets the name of the one that has the query.
    virtual void initQuery(StringBuffer &target, const char *queryName) = 0;
    virtual void noteQueryActive() = 0;
    virtual void noteReading(uint64_t ns) = 0; ///< adds how long it took to read the request to the totals of its query
    virtual void mergeMemberStats() = 0;       ///< adds what all members of an array have counted to the statistics of
                                               ///< their query
    virtual int getQueryPriority() = 0;        ///< -2 before the query is found
    virtual const IQuirnContextLogger &queryLogContext() = 0;
    /// Call this after a failed run of a request, or of a member of an array. `runs` is how many there were. Returns
    /// true if the next run can do better: it leaves the copies of files alone that have proved to be faulty, or uses
    /// the version of the query that all nodes have. Or the run has given way to others, which can happen any number of
    /// times; for UINT_MAX, this is the only reason.
    virtual bool beginAnew(const IException &, unsigned /*runs*/) { return false; }
    virtual bool checkSetBlind(bool blind) = 0; ///< returns whether the request or the node's rules ask for a blind
                                                ///< run
    virtual void verifyAllowDebug() = 0;
    virtual bool logFullQueries() = 0;
    virtual bool trapTooManyActiveQueries() = 0;
    virtual bool getStripWhitespace() = 0;
    virtual int getBindCores() = 0;
    virtual void setTraceLevel(unsigned level) = 0;
    virtual void setIntercept(bool on) = 0; ///< keeps log lines for the reply
    virtual bool getIntercept() = 0;
    virtual void outputLogXML(IXmlStreamFlusher &out) = 0;
    virtual void writeLogXML(IXmlWriter &writer) = 0;
    virtual void startSpan(const char *id, const char *querySetName, const char *queryName, const NameValueSet *headers,
                           const SpanTimeStamp &started) = 0;
};

/// If a configuration has listeners that are not public, only those accept commands.
enum class ListenerRole
{
    everybody, ///< the only kind of listener that the configuration has: queries and commands
    clients,   ///< queries
    operators  ///< queries and commands, but nothing from browsers
};

/// The server side of one listener, as the plug-in sees it.
class IZorvProtocolMsgSink : public IInterface
{
public:
    virtual ListenerRole getRole() const { return ListenerRole::everybody; }
    /// Returns the address at which the listener can be reached. Null: at all addresses of this machine.
    virtual const IpAddress *queryOnlyAddress() const { return nullptr; }

    // The following functions count the requests that hold a limiter. Counting takes no lock, as it is part of every
    // request. Hold this lock to raise the maximum.
    virtual CriticalSection &getActiveCrit() = 0;
    virtual bool getIsSuspended() const = 0;
    virtual unsigned getActiveThreadCount() const = 0;
    virtual unsigned getPoolSize() const = 0;
    virtual unsigned getMaxActiveThreads() const = 0;
    virtual void setMaxActiveThreads(unsigned count) = 0;
    virtual unsigned incActiveThreadCount() = 0; ///< returns the number before the call
    virtual void decActiveThreadCount() = 0;
    /// Notes that one of the requests leaves its place, because it waits for a debugger, its client, the disk or row
    /// memory, or that this is over. Another one may run there meanwhile. Returns false if too many have left theirs,
    /// so that none runs in place of this one.
    virtual bool noteHeld(bool) { return true; }
    virtual unsigned getLentPlaces() const { return 0; }

    /// Appends a rule. The last rule that matches a request decides. Null texts are left out, and an `errorCode` of -1
    /// means that there is none.
    virtual void addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                           const char *errorMsg, int errorCode) = 0;
    /// Throws if the client may not run this. Commands are checked as "control:NAME" and "debug:NAME".
    virtual void checkAccess(const IpAddress &peer, const char *queryName, const IRequestText &queryText,
                             bool isBlind) = 0;
    virtual void queryAccessInfo(StringBuffer &info) = 0;
    virtual IZorvProtocolMsgContext *createMsgContext(time_t startTime) = 0;
    virtual StringArray &getTargetNames(StringArray &targets) = 0; ///< appends
    /// Notes that the request has ended, whatever its result.
    virtual void noteQuery(IZorvProtocolMsgContext *msgctx, const char *peer, bool failed, uint64_t bytesOut,
                           uint64_t elapsedNs, const QueryRunFigures &figures, bool continuationNeeded,
                           unsigned requestArraySize) = 0;
    /// Runs a query, and adds to the figures. `idx` is the member's number in an array. `statsWuid` gets the workunit
    /// that has the run's statistics, if there is one.
    virtual void onQueryMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg, IZorvProtocolResponse *response,
                            unsigned flags, PTreeReaderOptions xmlReadFlags, const char *target, unsigned idx,
                            QueryRunFigures &figures, StringBuffer &statsWuid) = 0;
};

class IZorvNativeProtocolMsgSink : public IZorvProtocolMsgSink
{
public:
    virtual void onControlMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg, IZorvProtocolResponse *response) = 0;
    virtual void onDebugMsg(IZorvProtocolMsgContext *msgctx, const char *uid, IPropertyTree *msg, IXmlWriter &out) = 0;
    /// Returns whether the query set has a query of that name. An empty target means any query set.
    virtual bool hasQuery(IZorvProtocolMsgContext *, const char * /*target*/, const char * /*name*/) { return false; }
    /// Returns false for control commands that only report something.
    virtual bool changesAnything(const IPropertyTree &) const { return true; }
};

class IZorvProtocolListener : public IInterface
{
public:
    virtual IZorvProtocolMsgSink *queryMsgSink() = 0;
    virtual unsigned queryPort() const = 0;
    virtual const SocketEndpoint &queryEndpoint() const = 0;
    virtual void start() = 0;         ///< returns once requests are accepted; throws if the port is not available
    virtual bool stop() = 0;          ///< returns when every request has ended; may also be called if it never
                                      ///< started
    virtual void stopListening() = 0; ///< accepts no new requests; may be called from any thread, also after a fault
    virtual void disconnectQueue() = 0;
    virtual void runOnce(const char *query) = 0; ///< serves one request on the calling thread
};

/// Counts one request of a listener from its creation to its release.
class IActiveQueryLimiter : public IInterface
{
public:
    virtual bool isAccepted() const = 0;
};
class IActiveQueryLimiterFactory : public IInterface
{
public:
    virtual IActiveQueryLimiter *create(IZorvProtocolListener *listener) = 0;
};

class IZorvProtocolPlugin : public IInterface
{
public:
    /// `protocol` is "native", "ssl" or "runOnce"; `config` and `tlsConfig` may be null.
    virtual IZorvProtocolListener *createListener(const char *protocol, IZorvProtocolMsgSink *sink, unsigned port,
                                                  unsigned listenQueue, const char *config,
                                                  const ISyncedPropertyTree *tlsConfig) = 0;
};

/// The entry function of a plug-in library. The engine's own function makes the built-in plug-in. `limiterFactory` may
/// be null.
extern "C" IZorvProtocolPlugin *loadZorvProtocolPlugin(IZorvProtocolPluginContext *ctx,
                                                       IActiveQueryLimiterFactory *limiterFactory);
void unloadZorvProtocolPlugin(); ///< unloads the built-in one; may be called again
