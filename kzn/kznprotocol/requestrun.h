#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznprotocol/queryname.h"
#include "kzn/kznprotocol/requesttree.h"
#include "platform/observe/monitor.h"
#include "platform/observe/span.h"

#include <memory>

/// Settings of the built-in plug-in. They never change.
struct ProtocolSettings
{
    explicit ProtocolSettings(const IZorvProtocolPluginContext &ctx);

    NameValueSet targetAliases; // to the name of the query set that is meant
    unsigned maxBlockSize;      // bytes of a request
    PTreeReaderOptions defaultXmlReadFlags;
    unsigned numRequestArrayThreads;
    unsigned maxHttpConnectionRequests;
    unsigned maxHttpKeepAliveWait; // ms
    bool trapTooManyActiveQueries;
};

/// Hears which query a worker is busy with.
class IRequestWatcher
{
public:
    virtual void noteQuery(const char *name) = 0;

protected:
    ~IRequestWatcher() = default;
};

/// What the requests of one client have in common. All borrowed.
struct ClientConnection
{
    IZorvProtocolListener &listener;
    IZorvNativeProtocolMsgSink &sink;
    const ProtocolSettings &settings;
    IActiveQueryLimiterFactory *limiterFactory; // null: no limit
    SafeSocket *client;                         // null for a request that came from no client: it answers on stdout
    IRequestWatcher &watcher;
};

/// For when there is no memory for another answer.
void sendOutOfMemory(SafeSocket &httpClient) noexcept;

/// One request, from its text to its last log line.
class RequestRun
{
public:
    struct Source
    {
        const StringBuffer &text;
        HttpHelper &http;
        const IpAddress &peer;
        const char *peerName;    // its address as text
        bool continuationNeeded; // another block of the same native conversation follows
        bool isStatus;           // "are you there?"
        uint64_t startNs;        // tick
    };
    enum class Outcome
    {
        answered,
        closing, // this was the last one on its connection
        // The next request goes on in the same message context
        keepsLock,
        joinsLock // of a client of another node
    };

    RequestRun(const ClientConnection &connection, IZorvProtocolMsgContext &msgctx, const Source &source);
    Outcome serve();

private:
    bool isHttp() const { return source.http.isHttp(); }
    void dispatch();
    void answerStatus();
    void findName();
    void checkName();
    bool checkUnreadBlind();
    std::string excerptForLog();
    const char *queryTarget() const; // the query set that the URL names, or ""
    void runControl();
    void runQuery();
    void holdMemory(size_t bytes);
    void buildTree(PTreeReaderOptions readFlags);
    PTreeReaderOptions chooseReadFlags() const;
    void checkAccess(const char *kind) const; // "control:", "debug:" or that of queries, ""
    void checkNamesAccess(const char *kind) const;
    bool mayCommand() const;
    void identify();
    void logRequest() const;
    void runDebugCommand();
    bool admit(Owned<IActiveQueryLimiter> &limiter);
    void sendHttpServerTooBusy();
    void bindThread();
    void readLogOptions();
    void readNativeOptions();
    void runMembers(PTreeReaderOptions readFlags);
    void runNative(PTreeReaderOptions readFlags);
    void answerCaught();
    void answerFailure(IException *e);
    void giveUpReply();

    void finish();
    void noteFigures();
    void sendTrailer();
    void sendSections();

    const ClientConnection &connection;
    SafeSocket *const client;
    IZorvProtocolMsgContext &msgctx;
    const IQuirnContextLogger &logctx;
    const Source source;
    const SpanTimeStamp received;

    RequestName request;
    TextMarkupFormat mlResponseFmt = MarkupFmt_XML; // of sections behind a native reply
    StringBuffer querySetName, statsWuid;
    Owned<IPropertyTree> queryPT;
    SanitizedText sanitizedText;
    StringAttr uid; // null when the request gives none
    bool isBlind = false;
    bool hasOptions = false;
    unsigned protocolFlags;
    std::unique_ptr<PerfTracer> perf; // when asked for

    Outcome outcome = Outcome::answered;
    bool failed = false;
    bool isBound = false;    // the thread, to some cores
    bool isComplete = false; // a native reply has had its end
    bool mustClose = false;
    unsigned requestArraySize = 0;
    uint64_t elapsedNs = 0, bytesOut = 0;
    QueryRunFigures figures;
};
