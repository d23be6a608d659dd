#include "platform/web/webcalls.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/keptfailure.h"
#include "platform/formats/markupparse.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/diskcallback.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/textwriters.h"
#include "platform/threads/thread.h"
#include "platform/tree/config.h"
#include "platform/tree/reader.h"
#include "platform/tree/xml.h"
#include "platform/web/hostblacklist.h"
#include "platform/web/httpclient.h"

#include <deque>

static constexpr int errorWebCall = 3220;
static constexpr unsigned checkEveryMs = 500;
static constexpr unsigned mostParallelCalls = 100; // for each request; every call needs a thread and connections
static constexpr char envelopeNamespace[] = "http://schemas.xmlsoap.org/soap/envelope/";

using quirnmem::OwnedRow;

namespace {

/// Keeps a response in the query's row memory, so that it counts against the query's memory limit.
class ResponseBody
{
public:
    explicit ResponseBody(IEngineRowAllocator *allocator) : allocator(allocator) {}

    void append(size_t length, const char *bytes)
    {
        if (!allocator) { // actions only check the beginning
            length = std::min(length, maxKept - std::min(maxKept, start.size()));
            start.append(bytes, length);
            return;
        }
        if (length > room - used)
            grow(length);
        memcpy(text() + used, bytes, length);
        used += length;
    }
    std::string_view view() const { return allocator ? std::string_view(text(), used) : std::string_view(start); }

private:
    static constexpr size_t maxKept = 0x10000;

    char *text() const { return const_cast<char *>(static_cast<const char *>(block.get())); }
    void grow(size_t more)
    {
        size_t wanted = std::max({used + more, room * 2, size_t(0x4000)});
        if (wanted > UINT32_MAX)
            throwOutOfMemory(wanted);
        OwnedRow larger(allocator->allocateRowset(size32_t((wanted + 7) / 8)));
        if (used)
            memcpy(const_cast<void *>(larger.get()), block.get(), used);
        block = std::move(larger);
        room = wanted;
    }

    IEngineRowAllocator *const allocator;
    OwnedRow block;
    size_t used = 0, room = 0;
    std::string start;
};

/// A host that can be called. Each call starts with the next host, and tries the others if that host fails.
struct Host
{
    std::string url, name; // name: host and port
    bool getsToken;
};

class WebCalls : public CInterfaceOf<IWSCHelper>
{
public:
    WebCalls(bool isSoap, IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
             WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger, IQuirnAbortMonitor *monitor);
    ~WebCalls() override { abort(); }

    void start() override;
    void abort() override;
    void waitUntilDone() override;
    IException *getError() override
    {
        LockScope block(lock);
        return error.getLink();
    }
    const void *nextRow() override;

private:
    class CallThread : public Thread
    {
    public:
        explicit CallThread(WebCalls &owner) : Thread("WebCall"), owner(owner) {}
        int run() override
        {
            owner.makeCalls(client);
            return 0;
        }
        HttpClient client;

    private:
        WebCalls &owner;
    };

    void findHosts();

    // ---- The threads of the calls use these
    void makeCalls(HttpClient &client);
    const void *nextInput();
    void addThread();
    void callForRow(HttpClient &client, const void *row);
    /// Throws if no host has answered.
    void callHosts(HttpClient &client, const void *row);
    bool tryHost(HttpClient &client, const Host &host, WebRequest &request, uint64_t deadline, std::string &failure);
    void noteConnection(const Host &host, const WebResponse &response);
    std::string findFailure(const WebResponse &response, std::string_view body, bool &isSameElsewhere);
    void writeRequest(const void *row, WebRequest &request);
    void addHeaders(const Host &host, WebRequest &request);
    void readRows(std::string_view body, bool isJson);
    std::string findFault(std::string_view body);
    bool hasSoapBody(std::string_view response) const;
    void addRows(std::deque<OwnedRow> &taken);
    void check();

    void fail(IException *taken);
    void log(const char *what, const std::string &url, std::string_view text);
    bool isBlind() const
    {
        auto *request = dynamic_cast<const IQuirnContextLogger *>(&logger);
        return request && request->isBlind();
    }
    template <class F> void waitFor(F isReady) NEEDS_LOCK(lock);

    const bool isSoap;
    IWSCRowProvider &provider;
    IHVundSoapActionArg &helper;
    IHVundSoapCallArg *const callHelper;
    IEngineRowAllocator *const allocator;
    const StringAttr token;
    const WSCMode mode;
    ClientCertificate *const certificate;
    const IContextLogger &logger;
    IQuirnAbortMonitor *const monitor;

    std::vector<Host> hosts;
    unsigned numParallel = 1;
    std::atomic<unsigned> nextHost{0};
    std::atomic<unsigned> numExpecting{0}; // number of threads that wait for a row
    std::atomic<bool> stopping{false};     // once it is set, no thread is added

    Mutex lock;
    std::vector<Owned<CallThread>> threads; // changed only under the lock, and no longer once `stopping` is set
    Condition changed;
    std::deque<OwnedRow> rows GUARDED_BY(lock);
    Owned<IException> error GUARDED_BY(lock); // the first error
    unsigned running GUARDED_BY(lock) = 0;    // number of threads
};

WebCalls::WebCalls(bool isSoap, IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                   WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                   IQuirnAbortMonitor *monitor)
    : isSoap(isSoap), provider(*provider), helper(*provider->queryActionHelper()),
      callHelper(provider->queryCallHelper()), allocator(allocator), token(authToken), mode(mode),
      certificate(certificate), logger(logger), monitor(monitor)
{
}

// ---- The caller's side -----------------------------------------------------------------------------------------

void WebCalls::start()
{
    REQUIRE(threads.empty());
    findHosts();
    if (mode != SCrow)
        numParallel = std::clamp(helper.getParallelCalls(), 1u, mostParallelCalls);
    addThread();
}

void WebCalls::findHosts()
{
    Owned<IPropertyTree> config(getComponentConfig());
    const char *tokenHosts = config->queryText("@tokenHosts");
    StringArray patterns, urls;
    splitList(tokenHosts ? tokenHosts : "*", ',', patterns);
    RtlText given(helper.getHosts());
    splitList(given.get(), '|', urls);
    for (unsigned i = 0; i < urls.length(); ++i) {
        Host host{urls.item(i), "", false};
        bool isSecure;
        host.name = hostOfUrl(host.url, isSecure);
        if (host.name.empty())
            throwErrorf(errorWebCall, "Call to %s failed: only http and https are possible",
                        shownUrl(host.url).c_str());
        std::string bareName = host.name.substr(0, host.name.rfind(':'));
        for (unsigned p = 0; p < patterns.length() && isSecure; ++p)
            host.getsToken |= WildMatch(bareName.c_str(), patterns.item(p), true);
        hosts.push_back(std::move(host));
    }
    if (hosts.empty())
        throwError(errorWebCall, "Call failed: no URL was given");
}

void WebCalls::addThread()
{
    LockScope block(lock);
    if (stopping || threads.size() >= numParallel)
        return;
    threads.reserve(threads.size() + 1);
    Owned<CallThread> thread(new CallThread(*this));
    thread->start(true);
    threads.push_back(std::move(thread));
    ++running;
}

void WebCalls::abort()
{
    {
        LockScope block(lock);
        stopping = true;
    }
    for (auto &thread : threads)
        thread->client.wakeUp();
    for (auto &thread : threads)
        thread->join();
    LockScope block(lock);
    rows.clear(); // swapping with an empty queue would need memory
}

template <class F> void WebCalls::waitFor(F isReady)
{
    while (!changed.wait(lock, checkEveryMs, isReady)) {
        UnlockScope free(lock);
        if (monitor)
            monitor->checkForAbort();
    }
}

void WebCalls::waitUntilDone()
{
    LockScope block(lock);
    waitFor([&]() NEEDS_LOCK(lock) { return !running; });
}

const void *WebCalls::nextRow()
{
    LockScope block(lock);
    waitFor([&]() NEEDS_LOCK(lock) { return !rows.empty() || error || !running; });
    if (error)
        throw error.getLink();
    if (rows.empty())
        return nullptr;
    const void *row = rows.front().detach();
    rows.pop_front();
    return row;
}

void WebCalls::fail(IException *taken)
{
    Owned<IException> failure(taken);
    stopping = true;
    LockScope block(lock);
    if (!error)
        error = std::move(failure);
    changed.notify_all();
}

// ---- Calls -----------------------------------------------------------------------------------------------------

void WebCalls::check()
{
    if (stopping)
        throwError(errorWebCall, "Call was aborted");
    if (monitor)
        monitor->checkForAbort();
}

void WebCalls::makeCalls(HttpClient &client)
{
    try {
        if (mode == SCrow) {
            callForRow(client, nullptr);
        } else {
            while (const void *row = nextInput()) {
                const AtEnd release([&] { provider.releaseRow(row); });
                callForRow(client, row);
            }
        }
    } catch (...) {
        fail(takeCaught());
    }
    LockScope block(lock);
    --running;
    changed.notify_all();
}

/// Returns the next row. If no other thread waits for the row after it, starts one, up to the limit.
const void *WebCalls::nextInput()
{
    if (stopping)
        return nullptr;
    const void *row;
    {
        ++numExpecting;
        const AtEnd end([this] { --numExpecting; });
        row = provider.getNextRow();
    }
    if (!row || numExpecting)
        return row;
    try {
        addThread();
    } catch (...) {
        logCaught("Could not start another thread for web calls"); // the existing threads do all the work
    }
    return row;
}

void WebCalls::callForRow(HttpClient &client, const void *row)
{
    try {
        callHosts(client, row);
    } catch (IException *e) {
        Owned<IException> failure(e);
        if (stopping || !callHelper || !allocator || !(helper.getCallFlags() & SCFonfail) || !provider.mayReplace(*e))
            throw failure.detach();
        check(); // throws if the run was aborted, because that is not a failure of the call
        RtlDynamicRowBuilder builder(allocator);
        if (size32_t size = callHelper->transformOnFail(builder, row, e)) {
            std::deque<OwnedRow> instead;
            instead.emplace_back(builder.finish(size));
            addRows(instead);
        }
    }
}

void WebCalls::callHosts(HttpClient &client, const void *row)
{
    uint64_t begun = nsTick();
    const AtEnd noteTime([&] { logger.noteStatistic(StTimeSoapcall, nsTick() - begun); });
    WebRequest request;
    writeRequest(row, request);
    unsigned limit = helper.getTimeLimit(); // in seconds
    uint64_t deadline = limit ? begun + limit * 1000000000ull : UINT64_MAX;

    unsigned rounds = std::max(1u, helper.getRetries()), first = nextHost++;
    std::string failure, lastUrl;
    bool wasTried = false;
    for (unsigned round = 0; round < rounds; ++round) {
        check(); // if all hosts fail immediately or are skipped, nothing else checks for an abort
        for (size_t i = 0; i < hosts.size(); ++i) {
            const Host &host = hosts[(first + i) % hosts.size()];
            if (provider.useBlacklister() && hostBlacklist().isOut(host.name))
                continue;
            if (nsTick() >= deadline) {
                failure = "the time limit was reached";
                round = rounds;
                break;
            }
            wasTried = true;
            lastUrl = shownUrl(host.url);
            if (tryHost(client, host, request, deadline, failure))
                return;
        }
    }
    if (!wasTried && failure.empty())
        failure = provider.getBLerror();
    throwErrorf(errorWebCall, "Call to %s failed: %s",
                lastUrl.empty() ? shownUrl(hosts[0].url).c_str() : lastUrl.c_str(), failure.c_str());
}

/// Returns false if another try may succeed. Throws if the host has answered with an error.
bool WebCalls::tryHost(HttpClient &client, const Host &host, WebRequest &request, uint64_t deadline,
                       std::string &failure)
{
    std::vector<std::string> ownHeaders = request.headers;
    addHeaders(host, request);
    request.url = host.url;
    request.connectMs = provider.getBLConnectTimeout();
    uint64_t leftMs = deadline == UINT64_MAX ? UINT32_MAX : (deadline - std::min(deadline, nsTick())) / 1000000 + 1;
    uint64_t tryMs = helper.getTimeout() ? helper.getTimeout() * 1000ull : UINT32_MAX;
    request.totalMs = unsigned(std::min<uint64_t>({leftMs, tryMs, INT32_MAX}));

    log("request", host.url, request.body);
    ResponseBody body(allocator);
    WebResponse response = client.call(
        request, [&](size_t length, const char *bytes) { body.append(length, bytes); }, [this] { check(); });
    request.headers = std::move(ownHeaders);
    noteConnection(host, response);
    bool isSameElsewhere;
    failure = findFailure(response, body.view(), isSameElsewhere);
    log("response", host.url, body.view());
    if (failure.empty()) {
        try {
            readRows(body.view(), response.contentType.find("json") != std::string::npos);
        } catch (IPTreeReadException *e) {
            Owned<IException> damage(e);
            StringBuffer text;
            throwErrorf(errorWebCall, "Call to %s failed: %s", shownUrl(host.url).c_str(),
                        e->errorMessage(text).text());
        }
        return true;
    }
    if (soapTraceLevel >= 1)
        logger.CTXLOG("Call to %s failed: %s", shownUrl(host.url).c_str(), isBlind() ? "(blind)" : failure.c_str());
    if (isSameElsewhere)
        throwErrorf(errorWebCall, "Call to %s failed: %s", shownUrl(host.url).c_str(), failure.c_str());
    return false;
}

void WebCalls::noteConnection(const Host &host, const WebResponse &response)
{
    logger.noteStatistic(StTimeSoapcallDNS, response.lookupNs);
    logger.noteStatistic(StTimeSoapcallConnect, response.connectNs);
    if (response.couldConnect)
        return hostBlacklist().noteSuccess(host.name);
    logger.noteStatistic(StNumSoapcallConnectFailures, 1);
    if (provider.useBlacklister())
        hostBlacklist().noteFailure(host.name, provider.getBLDelay(), provider.getBLRetries());
}

/// Returns why the call has failed, or an empty text if it has succeeded. Sets `isSameElsewhere` if other hosts would
/// give the same answer.
std::string WebCalls::findFailure(const WebResponse &response, std::string_view body, bool &isSameElsewhere)
{
    const bool hasSucceeded = response.status >= 200 && response.status < 300;
    std::string fault = response.status && isSoap ? findFault(body) : "";
    if (fault.empty() && hasSucceeded && isSoap && !hasSoapBody(body))
        fault = "the response is not a SOAP message";
    isSameElsewhere = !fault.empty() || (response.status && response.status < 500);
    if (!fault.empty() || hasSucceeded)
        return fault;
    return response.status ? "status " + std::to_string(response.status) : response.failure;
}

// ---- Requests --------------------------------------------------------------------------------------------------

void WebCalls::writeRequest(const void *row, WebRequest &request)
{
    auto fields = static_cast<const byte *>(row);
    const char *accept = helper.queryAcceptType(), *service = helper.queryService();
    request.isGet = !isSoap && (helper.getCallFlags() & SCFget);
    request.certificate = certificate;
    if (accept)
        request.headers.push_back(std::string("Accept: ") + accept);
    for (unsigned i = 0;; ++i) {
        char *name = nullptr, *value = nullptr;
        bool more = helper.getHeader(i, name, value);
        RtlText ownName(name), ownValue(value);
        if (!more)
            break;
        request.headers.push_back(std::string(name ? name : "") + ": " + (value ? value : ""));
    }
    if (request.isGet)
        return;
    if (!isSoap && accept && strstr(accept, "json")) {
        CommonJsonWriter writer(XWFnoindent);
        helper.writeRequest(fields, writer);
        request.body = "{" + std::string(writer.str(), writer.length()) + "}";
        request.headers.push_back("Content-Type: application/json");
        return;
    }
    CommonXmlWriter writer(XWFnoindent);
    if (service)
        writer.outputBeginNested(service, true);
    if (service && helper.queryNamespace())
        writer.outputString(unsigned(strlen(helper.queryNamespace())), helper.queryNamespace(), "@xmlns");
    helper.writeRequest(fields, writer);
    if (service)
        writer.outputEndNested(service);
    request.body.assign(writer.str(), writer.length());
    request.headers.push_back("Content-Type: text/xml; charset=utf-8");
    if (isSoap) {
        request.body.insert(0, "\"><soap:Body>").insert(0, envelopeNamespace).insert(0, "<soap:Envelope xmlns:soap=\"");
        request.body += "</soap:Body></soap:Envelope>";
        const char *action = helper.querySoapAction();
        request.headers.push_back(std::string("SOAPAction: \"") + (action ? action : "") + "\"");
    }
}

void WebCalls::addHeaders(const Host &host, WebRequest &request)
{
    for (NameValueSet *given : {logger.getClientHeaders(), logger.getSpanContext()}) {
        Owned<NameValueSet> context(given);
        if (context)
            context->forEach([&](const char *name, const char *value) {
                request.headers.push_back(std::string(name) + ": " + value);
            });
    }
    if (host.getsToken && !token.isEmpty())
        request.headers.push_back(std::string("Authorization: Bearer ") + token.get());
    // A value with a line end would add another header, so such headers are dropped.
    std::erase_if(request.headers, [](const std::string &header) {
        return header.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos;
    });
}

// ---- Responses -------------------------------------------------------------------------------------------------

/// Returns the text of a SOAP fault, or an empty text if the response is not a fault.
std::string WebCalls::findFault(std::string_view body)
{
    if (body.find("Fault") == std::string_view::npos)
        return "";
    struct Fault : IXMLSelect
    {
        void match(IColumnProvider &entry, offset_t, offset_t) override
        {
            std::string_view found;
            if (entry.queryText("faultstring", found) || entry.queryText("Reason/Text", found))
                text = found;
            if (text.empty())
                text = "SOAP fault";
        }
        std::string text;
    } fault;
    Owned<IXMLParse> parse(createXMLParse(body.data(), unsigned(body.size()), "/Envelope/Body/Fault", fault,
                                          ptr_ignoreNameSpaces | ptr_ignoreWhiteSpace, false));
    try {
        parse->next();
    } catch (IPTreeReadException *e) { // not XML, for example an error page of a proxy
        e->Release();
    }
    return fault.text;
}

/// Actions may get an empty response, and only the beginning of their responses is kept.
bool WebCalls::hasSoapBody(std::string_view response) const
{
    struct Finder final : CInterfaceOf<IPTreeNotifyEvent>
    {
        void beginNode(const char *tag, offset_t) override
        {
            ++depth;
            isEnvelope |= depth == 1 && !strcmp(tag, "Envelope");
            hasBody |= isEnvelope && depth == 2 && !strcmp(tag, "Body");
        }
        void newAttribute(const char *, const char *) override {}
        void beginNodeContent(const char *) override {}
        void endNode(const char *, size32_t, const void *, bool, offset_t) override { --depth; }
        unsigned depth = 0;
        bool isEnvelope = false, hasBody = false;
    } finder;
    if (response.empty())
        return !callHelper;
    Owned<IPTreePullReader> reader(
        createXMLPullReader(size32_t(response.size()), response.data(), finder, ptr_ignoreNameSpaces));
    try {
        while (!finder.hasBody && reader->next()) {
        }
    } catch (IPTreeReadException *e) {
        e->Release();
    }
    return finder.hasBody;
}

/// Adds all rows of the response, or none if the response is damaged.
void WebCalls::readRows(std::string_view body, bool isJson)
{
    if (!callHelper || !allocator)
        return;
    struct Rows : IXMLSelect
    {
        explicit Rows(WebCalls &calls) : calls(calls), transformer(*calls.callHelper->queryResponseTransformer()) {}
        void match(IColumnProvider &entry, offset_t, offset_t) override
        {
            NullDiskCallback callback;
            RtlDynamicRowBuilder builder(calls.allocator);
            if (size32_t size = transformer.transform(builder, &entry, &callback))
                found.emplace_back(builder.finish(size));
        }
        WebCalls &calls;
        std::deque<OwnedRow> found;
        IXmlToRowTransformer &transformer;
    } selected(*this);
    RtlText given(callHelper->getResponsePath());
    std::string path = (isSoap ? "/Envelope/Body/" : "") + std::string(given ? given.get() : "");
    auto length = unsigned(body.size());
    Owned<IXMLParse> parse(
        isJson ? createJSONParse(body.data(), length, path.c_str(), selected, ptr_none, true)
               : createXMLParse(body.data(), length, path.c_str(), selected, ptr_ignoreNameSpaces, true));
    while (parse->next())
        check();
    addRows(selected.found);
}

void WebCalls::addRows(std::deque<OwnedRow> &taken)
{
    LockScope block(lock);
    for (OwnedRow &row : taken)
        rows.push_back(std::move(row));
    changed.notify_all();
}

void WebCalls::log(const char *what, const std::string &url, std::string_view text)
{
    if ((soapTraceLevel < 5 && !(helper.getCallFlags() & SCFlogrequests)) || isBlind())
        return;
    std::string line(text);
    const std::string separator = querySoapSepString();
    for (size_t at = 0; separator != "\n" && (at = line.find('\n', at)) != std::string::npos; at += separator.size())
        line.replace(at, 1, separator);
    logger.CTXLOG("Web call %s, %s: %s", what, shownUrl(url).c_str(), line.c_str());
}

} // namespace

IWSCHelper *createSoapCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor)
{
    return new WebCalls(true, provider, allocator, authToken, mode, certificate, logger, monitor);
}

IWSCHelper *createHttpCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor)
{
    return new WebCalls(false, provider, allocator, authToken, mode, certificate, logger, monitor);
}
