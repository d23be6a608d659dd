#pragma once

#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznprotocol/queryname.h"
#include "kzn/kznprotocol/requesttree.h"
#include "platform/observe/monitor.h"
#include "platform/observe/span.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <functional>
#include <memory>

/// Settings of the built-in plug-in. They never change.
struct ProtocolSettings
{
    explicit ProtocolSettings(const IZorvProtocolPluginContext &ctx);

    NameValueSet targetAliases; // from each alias to the name of its query set
    unsigned maxBlockSize;      // of a request, in bytes
    PTreeReaderOptions defaultXmlReadFlags;
    unsigned numRequestArrayThreads;
    unsigned maxHttpConnectionRequests;
    unsigned maxHttpKeepAliveWait; // ms
};

/// What the requests of one client have in common. Everything is borrowed.
struct ClientConnection
{
    IZorvProtocolListener &listener;
    IZorvNativeProtocolMsgSink &sink;
    const ProtocolSettings &settings;
    IActiveQueryLimiterFactory *limiterFactory; // null: no limit
    SafeSocket *client;                         // null: standard output gets the answer
    std::function<void(const char *query)> beforeRun;
};

/// One request, from its text to its last log line.
class RequestRun final : private RowRules
{
public:
    struct Source
    {
        const StringBuffer &text; // of which the request makes its tree, and makes it again if it starts over
        HttpHelper &http;
        const IpAddress &peer;
        const char *peerName;    // the client's address as text
        bool continuationNeeded; // another block of the same native conversation follows
        bool isStatus;           // the client only asks "are you there?"
        uint64_t startNs;        // tick
    };
    enum class Outcome
    {
        answered,
        closing, // this was the last request on its connection
        // The next request uses the same message context.
        keepsLock,
        joinsLock // belongs to a client of another node
    };

    RequestRun(const ClientConnection &connection, IZorvProtocolMsgContext &msgctx, const Source &source);
    Outcome serve();

private:
    bool isHttp() const { return source.http.isHttp(); }
    void refusePages() const;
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
    void rebuildTree(PTreeReaderOptions readFlags);
    PTreeReaderOptions chooseReadFlags() const;
    void checkAccess(const char *kind) const; // "control:", "debug:" or that of queries, ""
    void checkRows(const IRequestText &rows) const override;
    void checkNamesAccess(const char *kind) const;
    bool mayCommand() const;
    void identify();
    void logRequest();
    void logFailed(const SanitizedText &text) const;
    void runDebugCommand();
    void logTooBusy() const;
    bool admit(Owned<IActiveQueryLimiter> &limiter);
    void sendHttpServerTooBusy();
    void bindThread();
    void readLogOptions();
    void readNativeOptions();
    void runMembers(PTreeReaderOptions readFlags);
    void renameTree();
    bool runMember(IPropertyTree &member, const IPropertyTree &sent, unsigned index, unsigned runs,
                   QueryRunFigures &ofMember, PTreeReaderOptions readFlags, MemberTurns *turns);
    void runNative(PTreeReaderOptions readFlags);
    void answerCaught();
    const char *statusOf(const IException &e) const; // for HTTP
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
    TextMarkupFormat mlResponseFmt = MarkupFmt_XML; // of the sections after a native reply
    StringBuffer querySetName, statsWuid;
    Owned<IPropertyTree> queryPT;
    SanitizedText sanitizedText;
    StringAttr uid;            // null if the request gives no id
    bool asksForBlind = false; // the access rules go by this; the log also by the node's rules: logctx.isBlind()
    bool hasOptions = false;
    unsigned protocolFlags;
    std::unique_ptr<PerfTracer> perf; // null unless the request asks for it

    Outcome outcome = Outcome::answered;
    std::atomic<bool> failed{false};
    bool isBound = false;    // the thread is bound to some cores
    bool isComplete = false; // the end of a native reply has been sent
    bool mustClose = false;
    unsigned requestArraySize = 0;
    uint64_t elapsedNs = 0, bytesOut = 0;
    BriefMutex figuresLock; // members add to the figures at the same time
    QueryRunFigures figures;
};
