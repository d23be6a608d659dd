#include "kzn/kznprotocol/requestrun.h"
#include "kzn/kzn/errorkinds.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznprotocol/memberturns.h"
#include "platform/core/clock.h"
#include "platform/observe/blindlog.h"
#include "platform/observe/health.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/textwriters.h"
#include "platform/threads/parallel.h"
#include "platform/tree/packed.h"
#include "platform/tree/reader.h"
#include "platform/web/httpreply.h"
#include "platform/web/replybuffer.h"
#include "platform/web/safesocket.h"

#include <algorithm>
#include <optional>

static constexpr char tooManyActiveQueries[] = "Too many active queries";
static constexpr unsigned noSequence = NotFound; // for sections that are not results

/// Returns false if the action failed. The failure is logged.
template <class F> static bool logFailure(const IContextLogger &logctx, const char *what, F action)
{
    Owned<IException> failure;
    try {
        action();
        return true;
    } catch (...) {
        failure.take(takeCaught());
    }
    StringBuffer reason;
    logctx.CTXLOG("QuirnSocketWorker failed to %s socket %s", what, failure->errorMessage(reason).text());
    return false;
}

RequestRun::RequestRun(const ClientConnection &connection, IZorvProtocolMsgContext &msgctx, const Source &source)
    : connection(connection), client(connection.client), msgctx(msgctx), logctx(msgctx.queryLogContext()),
      source(source), protocolFlags(isHttp() ? 0u : ProtocolFlag_Native)
{
    if (!isHttp() || source.http.requestMarkup() == MarkupFmt_XML)
        protocolFlags |= ProtocolFlag_XmlRequest;
}

RequestRun::Outcome RequestRun::serve()
{
    try {
        dispatch();
    } catch (...) {
        answerCaught();
    }
    if (isBound)
        clearThreadAffinity();
    if (outcome != Outcome::answered)
        return outcome;
    try {
        finish();
    } catch (...) {
        logCaught("After a request");
        outcome = Outcome::closing;
    }
    return outcome;
}

/// Refuses commands from browsers. Any page or link can make an operator's browser send commands, and the browser may
/// be at an address that is allowed to do everything.
static void refuseBrowsers(const HttpHelper &http)
{
    if (http.isFromBrowser())
        throwError(errorAccessDenied, "Browsers may not send this, because any web page could make them do it. "
                                      "Use a program such as curl");
}

static bool isNodesName(const std::string &name)
{
    if (!topology)
        return false;
    LockScope block(topologyCrit);
    for (const IPropertyTree &server : eachMatch(*topology, "QuirnServerProcess"))
        if (equalNoCase(server.queryText("@netAddress"), name.c_str()))
            return true;
    return false;
}

/// Any page can give its own name the address of this node. The browser then takes the node for the server of that
/// page, and sends what the page likes without a sign that it comes from a browser. A page cannot have an address, a
/// name without a dot, or the name of a node.
static void refuseNamesOfPages(const HttpHelper &http)
{
    const char *host = http.queryHeaders().get("Host");
    std::string name(host ? host : "");
    name.resize(std::min(name.find(':'), name.size()));
    if (name.find('.') != name.npos && !IpAddress().setNumeric(name.c_str()) && !isNodesName(name))
        throwErrorf(errorAccessDenied,
                    "The name %.100s could be that of a web page. Use localhost, an IP address, or the name that the "
                    "node has as `netAddress` in its configuration",
                    name.c_str());
}

/// The operators' port takes nothing that a web page may have sent. Only load balancers may know a node of a cluster by
/// another name.
void RequestRun::refusePages() const
{
    refuseBrowsers(source.http);
    const IpAddress *only = connection.sink.queryOnlyAddress();
    if (!source.isStatus || (only && only->isLoopback()))
        refuseNamesOfPages(source.http);
}

void RequestRun::dispatch()
{
    if (connection.sink.getRole() == ListenerRole::operators)
        refusePages();
    if (source.isStatus)
        return answerStatus();
    findName();
    source.http.setUseEnvelope(request.isSoap);
    if (request.name.isEmpty()) {
        if (doTrace(traceSockets, traceMax))
            DBGLOG("missing/invalid query name from socket");
        outcome = Outcome::closing;
    } else if (equalNoCase(request.prefix.text(), "control")) {
        runControl();
    } else {
        runQuery();
    }
}

/// Answers a request that only asks for the status. Native clients ask whether the node is there, and load balancers
/// ask whether to send requests to it.
void RequestRun::answerStatus()
{
    isComplete = true;
    if (!client)
        return;
    isHealthWatched = isHealthWatched || isHttp();
    StringBuffer reasons;
    if (!isHttp() || HealthReason::getAll(reasons).isEmpty()) {
        client->write("OK", 2);
        return;
    }
    LockScope block(client->queryCrit());
    client->queryReply().setStatus("503 Service Unavailable");
    client->write(reasons.text(), reasons.length());
}

void RequestRun::findName()
{
    TextMarkupFormat markup = isHttp() ? source.http.requestMarkup() : MarkupFmt_XML;
    if (isHttp())
        checkContentType(source.http, source.text);
    findQueryName(source.text, markup, source.http, request);
    if (strcmp(request.name.text(), "__array__") == 0) {
        request.name.clear();
        throwError(errorDataValue, "JSON request array not implemented");
    }
    if (!request.name.isEmpty()) {
        checkName();
        return;
    }
    if (markup == MarkupFmt_URL)
        throwNoQuery(source.http);
    if (hasInputNode(source.http))
        return;
    const char *kind = markup == MarkupFmt_JSON ? "JSON" : "XML";
    const std::string text = excerptForLog();
    Owned<IException> e(makeErrorf(errorNone, "ERROR: Invalid %s queryName not found - received from %s:%u - %s", kind,
                                   source.peerName, connection.listener.queryPort(), text.c_str()));
    logctx.logOperatorException(e.get(), __FILE__, __LINE__, "Invalid query %s", kind);
    throw e.detach();
}

/// Finds out whether a request is blind that could not be read into a tree, so that its options are not known. It
/// counts as blind if it has the name of that option anywhere.
bool RequestRun::checkUnreadBlind()
{
    constexpr std::string_view option = "blind";
    const std::string_view text(source.text.text(), source.text.length());
    auto isSame = [](char a, char b) { return tolower(byte(a)) == b; };
    const bool isNamed = std::search(text.begin(), text.end(), option.begin(), option.end(), isSame) != text.end();
    return msgctx.checkSetBlind(asksForBlind || isNamed);
}

std::string RequestRun::excerptForLog()
{
    return checkUnreadBlind() ? "" : excerpt({source.text.text(), source.text.length()});
}

const char *RequestRun::queryTarget() const
{
    const char *target = source.http.queryTarget(), *meant = connection.settings.targetAliases.get(target);
    return meant ? meant : target;
}

void RequestRun::checkName()
{
    constexpr unsigned longest = 1000;
    if (request.name.length() > longest) {
        const std::string cut = excerpt({request.name.text(), request.name.length()}, 100);
        request.name.clear();
        throwErrorf(errorUnknownQuery, "Unknown query %s", cut.c_str());
    }
    const char *other = request.other.text();
    if (!*other || strcmp(other, "__array__") == 0)
        return;
    // In XML, the parameters may be in an element of any name.
    const bool isJson = source.http.requestMarkup() == MarkupFmt_JSON;
    if (!isJson && !connection.sink.hasQuery(&msgctx, queryTarget(), other))
        return;
    const char *name = request.name.text();
    throwErrorf(MSGAUD_user, errorDataValue, "The URL names the query %s, but the request begins with %.100s: send %s",
                name, other,
                (isJson ? "{\"" + std::string(name) + "\": {...}}" : "<" + std::string(name) + ">").c_str());
}

// ---- Control commands ------------------------------------------------------------------------------------------

void RequestRun::runControl()
{
    const char *name = request.name.text();
    if (isHttp())
        client->queryReply().setMode(name, false, source.http);
    StringBuffer command(beginsWithNoCase(name, "control:") ? "" : "control:");
    command.append(name);
    if (client)
        connection.sink.checkAccess(source.peer, command.text(), SanitizedText(), false);
    std::optional<TreeMemoryWatch> treeMemory([this](size_t bytes) { holdMemory(bytes); });
    unsigned treeFlags = equalNoCase(name, "aclupdate") ? ipt_fast | ipt_caseInsensitive : ipt_fast;
    queryPT = createQueryPTree(source.http, source.text, treeFlags, ptr_ignoreWhiteSpace | ptr_ignoreNameSpaces, name);
    queryPT->rename(command.text());
    sanitizedText.set(queryPT.get(), msgctx.checkSetBlind(false));
    if (client)
        connection.sink.checkAccess(source.peer, command.text(), sanitizedText, false);
    treeMemory.reset();
    refuseNamesOfPages(source.http);
    if (connection.sink.changesAnything(*queryPT))
        refuseBrowsers(source.http);

    Owned<IZorvProtocolResponse> response(createProtocolResponse(command.text(), client, source.http, logctx,
                                                                 protocolFlags | ProtocolFlag_Control,
                                                                 connection.settings.defaultXmlReadFlags));
    connection.sink.onControlMsg(&msgctx, queryPT.get(), response.get());
    bool locks = equalNoCase(name, "lock") || equalNoCase(name, "childlock");
    if (locks && isHttp())
        client->queryReply().setKeepAlive(true);
    response->finalize(0);
    isComplete = true;
    if (!locks)
        return;
    response.clear();
    if (isHttp())
        client->flush();
    outcome = equalNoCase(name, "lock") ? Outcome::keepsLock : Outcome::joinsLock;
}

// ---- Queries ---------------------------------------------------------------------------------------------------

/// Reserves memory for the request's tree. The tree takes many times the memory of its text, and takes long to make.
void RequestRun::holdMemory(size_t bytes)
{
    if (!client)
        return;
    client->requestRoom().add(bytes);
    if (socketCheckInterval && client->isAbandoned())
        throwError(errorClientClosed, "Client socket closed");
}

void RequestRun::runQuery()
{
    const char *name = request.name.text();
    if (isHttp()) {
        client->queryReply().setMode(name, request.isRequestArray, source.http);
        querySetName.append(queryTarget());
    }
    if (!isHttp() && (request.isSoap || request.isRequestArray))
        throwError(MSGAUD_user, errorDataValue,
                   "Envelopes and arrays of requests need HTTP. Without it, send each request by itself");
    bool isDebugCommand = equalNoCase(request.prefix.text(), "debug");
    if (!isDebugCommand)
        msgctx.initQuery(querySetName, name);
    constexpr unsigned worthIt = 0x10000;
    if (source.text.length() >= worthIt)
        checkNamesAccess(isDebugCommand ? "debug:" : "");
    PTreeReaderOptions readFlags = chooseReadFlags();
    std::optional<TreeMemoryWatch> treeMemory([this](size_t bytes) { holdMemory(bytes); });
    const uint64_t begun = cycleCount();
    buildTree(readFlags);
    identify();
    const uint64_t readingNs = cyclesToNs(cycleCount() - begun);
    const bool mayAsk = !isHttp() || hasOptions; // options may ask for the statistics
    if (!mayAsk && !msgctx.logFullQueries() && !logctx.queryActiveSpan()->isRecording()) {
        protocolFlags |= ProtocolFlag_UnseenStats;
        msgctx.noteReading(readingNs);
    } else {
        logctx.noteStatistic(StTimeQueryConsume, readingNs);
    }
    logRequest();
    treeMemory.reset();
    if (isDebugCommand) {
        runDebugCommand();
        return;
    }

    Owned<IActiveQueryLimiter> limiter;
    if (!admit(limiter))
        return;
    bindThread();
    if (isHttp())
        runMembers(readFlags);
    else
        runNative(readFlags);
}

PTreeReaderOptions RequestRun::chooseReadFlags() const
{
    PTreeReaderOptions flags = connection.settings.defaultXmlReadFlags | ptr_ignoreNameSpaces | ptr_packRows;
    bool strips = request.whitespace == WhiteSpaceHandling::Default ? msgctx.getStripWhitespace()
                                                                    : request.whitespace == WhiteSpaceHandling::Strip;
    return strips ? flags | ptr_ignoreWhiteSpace : flags & ~ptr_ignoreWhiteSpace;
}

void RequestRun::buildTree(PTreeReaderOptions readFlags)
{
    try {
        queryPT =
            createQueryPTree(source.http, source.text, ipt_caseInsensitive | ipt_fast, readFlags, request.name.text());
    } catch (IException *e) {
        Owned<IException> caught(e);
        unsigned port = connection.listener.queryPort();
        const char *kind = source.http.requestMarkup() == MarkupFmt_URL ? "address" : "XML";
        const std::string text = excerptForLog();
        logctx.logOperatorException(e, __FILE__, __LINE__, "Invalid %s received from %s:%u - %s", kind, source.peerName,
                                    port, text.c_str());
        logOpenly(logctx, "ERROR: Invalid %s received from %s:%u - %s", kind, source.peerName, port, text.c_str());
        throw caught.detach();
    }
}

/// Call this before another run, because the last one has changed the tree.
void RequestRun::rebuildTree(PTreeReaderOptions readFlags)
{
    queryPT.clear();
    buildTree(readFlags);
    sanitizedText.set(queryPT.get(), logctx.isBlind());
}

void RequestRun::checkAccess(const char *kind) const
{
    StringBuffer name(kind);
    if (client)
        connection.sink.checkAccess(source.peer, name.append(request.name).text(), sanitizedText, asksForBlind);
}

void RequestRun::checkRows(const IRequestText &rows) const
{
    if (client)
        connection.sink.checkAccess(source.peer, request.name.text(), rows, asksForBlind);
}

/// Refuses clients that may not run this, whatever the request says, before the request is read into a tree.
void RequestRun::checkNamesAccess(const char *kind) const
{
    if (!client)
        return;
    StringBuffer name(kind);
    name.append(request.name);
    try {
        connection.sink.checkAccess(source.peer, name.text(), SanitizedText(), false);
    } catch (IException *e) {
        e->Release();
        connection.sink.checkAccess(source.peer, name.text(), SanitizedText(), true); // the request may be a blind one
    }
}

bool RequestRun::mayCommand() const
{
    try {
        checkAccess("control:");
        return true;
    } catch (IException *e) {
        e->Release();
        return false;
    }
}

void RequestRun::identify()
{
    connection.beforeRun(request.name.text());
    RequestIdentity identity(*queryPT, request.isRequestArray);
    hasOptions = identity.hasOptions;
    uid.set(identity.uid);
    asksForBlind = identity.isBlind;
    sanitizedText.set(queryPT.get(), msgctx.checkSetBlind(asksForBlind));
    msgctx.startSpan(uid.get(), querySetName.text(), request.name.text(),
                     isHttp() ? &source.http.queryHeaders() : &identity.traceHeaders, received);
    const bool isDebugCommand = equalNoCase(request.prefix.text(), "debug");
    checkAccess(isDebugCommand ? "debug:" : "");
    if (identity.wantsStats && !mayCommand())
        protocolFlags |= ProtocolFlag_NoStats;
    if (isDebugCommand || identity.isDebug) {
        refuseNamesOfPages(source.http);
        refuseBrowsers(source.http);
    }
    if (identity.isDebug) {
        checkAccess("debug:"); // only clients that may let a run continue may also hold it
        msgctx.verifyAllowDebug();
    }
}

void RequestRun::logRequest()
{
    const bool isAddress = source.http.requestMarkup() == MarkupFmt_URL;
    if (msgctx.logFullQueries())
        logOpenly(logctx, "%s %s:%u %s %s %s", logctx.isBlind() ? "BLIND:" : "QUERY:", source.peerName,
                  connection.listener.queryPort(), uid.get() ? uid.get() : "-",
                  request.isRequest || request.isRequestArray ? "SoapRequest" : "", sanitizedText.fullText());
    else if (isAddress && logctx.queryTraceLevel() > 1 && isLogWanted())
        DBGLOG("%s", sanitizedText.text());
}

void RequestRun::logFailed(const SanitizedText &text) const
{
    logOpenly(logctx, "FAILED: %s%s%s", text.text(), *source.peerName ? " from " : "", source.peerName);
}

void RequestRun::runDebugCommand()
{
    CommonXmlWriter writer(0, 1);
    connection.sink.onDebugMsg(&msgctx, uid.get(), queryPT.get(), writer);
    Owned<FlushingStringBuffer> answer(new FlushingStringBuffer(client, false, MarkupFmt_XML, false, isHttp(), logctx));
    answer->startDataset("Debug", nullptr, noSequence);
    answer->append(writer.length(), writer.str());
    answer->flush(true);
    if (isHttp()) {
        const ReplyMemberScope member(*client, MarkupFmt_XML);
        answer->movePayload(*client);
    }
}

/// Logs that requests are refused. One line stands for those of some seconds: a busy node refuses thousands, and their
/// lines would push everything else out of the log.
void RequestRun::logTooBusy() const
{
    constexpr uint64_t pauseNs = 10'000'000'000;
    static std::atomic<uint64_t> nextNs{0}, unnamed{0};
    const uint64_t now = nsTick();
    uint64_t next = nextNs;
    if (now < next || !nextNs.compare_exchange_strong(next, now + pauseNs)) {
        ++unnamed;
        return;
    }
    StringBuffer others;
    if (const uint64_t count = unnamed.exchange(0))
        others.appendFormat(". %llu others were refused since the last such line", (unsigned long long)count);
    constexpr char format[] = "FAILED: %s from %s: %s%s";
    if (msgctx.trapTooManyActiveQueries())
        logctx.logOperatorException(nullptr, nullptr, 0, format, sanitizedText.text(), source.peerName,
                                    tooManyActiveQueries, others.text());
    else
        logOpenly(logctx, format, sanitizedText.text(), source.peerName, tooManyActiveQueries, others.text());
}

/// Returns false if too many requests are running. The client has then been told.
bool RequestRun::admit(Owned<IActiveQueryLimiter> &limiter)
{
    if (connection.limiterFactory)
        limiter.take(connection.limiterFactory->create(&connection.listener));
    if (!limiter || limiter->isAccepted())
        return true;
    if (!client)
        throwError(errorTooManyActiveQueries, tooManyActiveQueries);
    failed = true;
    logTooBusy();
    if (isHttp())
        sendHttpServerTooBusy();
    else
        client->sendException(errorTooManyActiveQueries, tooManyActiveQueries, logctx);
    return false;
}

void RequestRun::sendHttpServerTooBusy()
{
    static constexpr char message[] = "HTTP/1.0 503 Server Too Busy\r\n\r\nServer too busy, please try again later";
    mustClose = true;
    try {
        client->queryReply().passThrough();
        client->write(message, sizeof(message) - 1);
    } catch (IException *e) {
        Owned<IException> caught(e);
        logctx.logOperatorException(e, __FILE__, __LINE__, "Exception caught in sendHttpServerTooBusy");
    } catch (...) {
        logctx.logOperatorException(nullptr, nullptr, 0, "sendHttpServerTooBusy write failed (Unknown exception)");
    }
}

void RequestRun::bindThread()
{
    int bindCores = msgctx.getBindCores();
    if (hasOptions)
        bindCores = queryPT->readInt("@bindCores", bindCores);
    if (bindCores <= 0)
        return;
    isBound = true;
    setThreadAffinity(bindCores, WorkerKind::socket);
}

void RequestRun::readLogOptions()
{
    if (!hasOptions)
        return;
    msgctx.setIntercept(queryPT->readBool("@log"));
    msgctx.setTraceLevel(unsigned(queryPT->readInt("@traceLevel", int(logctx.queryTraceLevel()))));
}

/// Gives the tree the name of the query, because the reply repeats it.
void RequestRun::renameTree()
{
    if (strcmp(queryPT->queryName(), request.name.text()) != 0)
        queryPT->rename(request.name.text());
}

/// Runs the query, or the members of an array, each with its own response.
void RequestRun::runMembers(PTreeReaderOptions readFlags)
{
    IArrayOf<IPropertyTree> members; // empty unless it is an array
    if (request.isRequestArray) {
        constexpr size_t bytesOfMember = 256; // includes what the member's run keeps
        holdMemory(queryPT->countMatches("*") * bytesOfMember);
        splitRequest(*queryPT, request.name.text(), members);
    } else {
        readLogOptions();
        renameTree();
    }
    requestArraySize = request.isRequestArray ? members.length() : 1;
    if (source.http.readParameter(".trim", true))
        protocolFlags |= ProtocolFlag_Trim;
    const bool areSeveral = requestArraySize > 1;
    if (areSeveral)
        protocolFlags |= ProtocolFlag_Member;
    msgctx.noteQueryActive();
    std::unique_ptr<MemberTurns> turns; // only if the answers have no numbers
    if (areSeveral && wantsResultAlone(source.http))
        turns = std::make_unique<MemberTurns>();
    inParallel(requestArraySize, connection.settings.numRequestArrayThreads, [&](unsigned index) {
        const MemberTurns::Run turn(turns.get(), index); // first, because all later members wait for its end
        unsigned runs = 1;
        QueryRunFigures ofMember;
        if (request.isRequestArray) {
            while (!runMember(*createMember(*queryPT, request.name.text(), members, index), *members.item(index), index,
                              runs, ofMember, readFlags, turns.get()))
                ++runs;
            return;
        }
        while (!runMember(*queryPT, *queryPT, index, runs, ofMember, readFlags, nullptr)) {
            ++runs;
            rebuildTree(readFlags);
            renameTree();
        }
    });
    if (areSeveral)
        msgctx.mergeMemberStats();
}

/// If a member fails, its response has the error, and the others continue. Returns false if the member has to begin
/// anew. `sent` is the member without what it shares with all others. `runs` counts this run, too.
bool RequestRun::runMember(IPropertyTree &member, const IPropertyTree &sent, unsigned index, unsigned runs,
                           QueryRunFigures &ofMember, PTreeReaderOptions readFlags, MemberTurns *turns)
{
    if (requestArraySize > 1 && socketCheckInterval && client->isAbandoned()) { // nobody will read the other answers
        failed = true;
        return true;
    }
    Owned<IException> failure;
    try {
        StringBuffer inReply; // the reply has the workunit's name already
        Owned<IZorvProtocolResponse> response(createProtocolResponse(member.queryName(), client, source.http, logctx,
                                                                     protocolFlags, readFlags, turns, this));
        connection.sink.onQueryMsg(&msgctx, &member, response.get(), protocolFlags, readFlags, querySetName.text(),
                                   index, ofMember, inReply);
    } catch (...) {
        failure.take(takeCaught());
        if (msgctx.beginAnew(*failure, runs))
            return false;
    }
    {
        LockScope block(figuresLock);
        figures += ofMember;
    }
    if (!failure)
        return true;
    SanitizedText text;
    text.set(failed.exchange(true) ? &sent : &member, logctx.isBlind()); // the first line tells what all share
    logFailed(text);
    StringBuffer message;
    failure->errorMessage(message);
    logctx.logOperatorException(nullptr, nullptr, 0, "EXCEPTION: %s", message.text());
    if (turns)
        turns->waitFor(index);
    client->sendHttpException(source.http, failure.get(), request.name.text(), queryHttpStatus(*failure), int(index));
    failed = true;
    return true;
}

void RequestRun::readNativeOptions()
{
    if (const char *format = queryPT->queryText("@format")) {
        if (equalNoCase(format, "raw")) {
            protocolFlags |= ProtocolFlag_NativeRaw | (client ? ProtocolFlag_Blocked : 0u);
            mlResponseFmt = MarkupFmt_Unknown;
        } else if (equalNoCase(format, "bxml")) {
            protocolFlags |= ProtocolFlag_Blocked;
        } else if (equalNoCase(format, "ascii")) {
            protocolFlags |= ProtocolFlag_NativeAscii;
            mlResponseFmt = MarkupFmt_Unknown;
        } else if (!client && equalNoCase(format, "csv")) {
            protocolFlags |= ProtocolFlag_NativeCsv;
        } else if (!equalNoCase(format, "xml")) {
            throwErrorf(errorUnsupportedFormat, "Unsupported format specified: %.1000s", format);
        }
    }
    if (queryPT->readBool("@trim"))
        protocolFlags |= ProtocolFlag_Trim;
    readLogOptions();
    if (queryPT->readBool("@perf") && mayCommand()) { // it shows what all threads do
        perf = std::make_unique<PerfTracer>();
        perf->start();
    }
}

void RequestRun::runNative(PTreeReaderOptions readFlags)
{
    readNativeOptions();
    if (client)
        client->requestRoom().fit(); // the run may have to wait for its client
    msgctx.noteQueryActive();
    auto hasRun = [&] {
        Owned<IZorvProtocolResponse> response(createProtocolResponse(queryPT->queryName(), client, source.http, logctx,
                                                                     protocolFlags, readFlags, nullptr, this));
        try {
            connection.sink.onQueryMsg(&msgctx, queryPT.get(), response.get(), protocolFlags, readFlags,
                                       querySetName.text(), 0, figures, statsWuid);
            return true;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (!msgctx.beginAnew(*e, UINT_MAX))
                throw failure.detach();
            return false;
        }
    };
    while (!hasRun())
        rebuildTree(readFlags);
}

// ---- After the run ---------------------------------------------------------------------------------------------

/// Answers with the error that was caught. Only call it within a catch block.
void RequestRun::answerCaught()
{
    const Owned<IException> failure(takeCaught());
    try {
        answerFailure(failure.get());
    } catch (...) {
        logCaught("Answering a failed request");
        giveUpReply();
    }
}

void RequestRun::giveUpReply()
{
    mustClose = true;
    if (isHttp() && !client->bytesOut())
        client->sendRefusal(source.http, "503 Service Unavailable", errorOutOfMemory, "Out of memory");
}

const char *RequestRun::statusOf(const IException &e) const
{
    const bool isMalformed = !queryPT && dynamic_cast<const IPTreeReadException *>(&e);
    return isMalformed ? "400 Bad Request" : queryHttpStatus(e);
}

void RequestRun::answerFailure(IException *e)
{
    failed = true;
    outcome = Outcome::answered;
    isComplete = false;
    StringBuffer message;
    e->errorMessage(message);
    if (!queryPT)
        checkUnreadBlind();
    logFailed(sanitizedText);
    if (logctx.isBlind())
        logctx.CTXLOG("EXCEPTION: %d: %s", e->errorCode(), message.text());
    else
        logctx.CTXLOG("EXCEPTION: %s", message.text());
    if (!client)
        fprintf(stderr, "EXCEPTION: %s\n", message.text());
    else if (isHttp())
        client->sendHttpException(source.http, e, request.name.text(), statusOf(*e));
    else
        client->sendException(queryClientErrorCode(e), message.text(), logctx);
}

void RequestRun::finish()
{
    if (isHttp() && !logFailure(logctx, "write to", [this] { client->flush(); }))
        giveUpReply();
    noteFigures();
    connection.sink.noteQuery(&msgctx, source.peerName, failed, bytesOut, elapsedNs, figures, source.continuationNeeded,
                              requestArraySize);
    if (!isHttp() && !source.continuationNeeded) {
        if (client && !isComplete)
            logFailure(logctx, "close", [this] { sendTrailer(); });
        mustClose = true;
    }
    if (mustClose)
        outcome = Outcome::closing;
}

void RequestRun::noteFigures()
{
    elapsedNs = nsTick() - source.startNs;
    if (!client)
        return;
    bytesOut = client->bytesOut();
    if (protocolFlags & ProtocolFlag_UnseenStats)
        return;
    for (StatisticKind kind : {StTimeSocketReadIO, StTimeSocketWriteIO, StSizeSocketRead, StSizeSocketWrite,
                               StNumSocketReads, StNumSocketWrites})
        if (uint64_t value = client->getStatistic(kind))
            logctx.noteStatistic(kind, value);
}

void RequestRun::sendTrailer()
{
    if (queryPT)
        sendSections();
    client->write("\0\0\0", 4);
}

void RequestRun::sendSections()
{
    auto startSection = [this](const char *name) {
        Owned<FlushingStringBuffer> section(
            new FlushingStringBuffer(client, protocolFlags & ProtocolFlag_Blocked, mlResponseFmt,
                                     protocolFlags & ProtocolFlag_NativeRaw, false, logctx));
        section->startDataset(name, nullptr, noSequence);
        return section;
    };
    if (perf) {
        perf->stop();
        const StringBuffer &stacks = perf->queryResult();
        startSection("PerfTrace")->encodeString(stacks.length(), stacks.text(), true);
    }
    if (msgctx.getIntercept())
        msgctx.outputLogXML(*startSection("Tracing"));
    if (!statsWuid.isEmpty())
        startSection("Statistics")->appendFormat(" <wuid>%s</wuid>\n", statsWuid.text());
    if (!queryPT->readBool("@summaryStats", alwaysSendSummaryStats))
        return;
    StringBuffer summary;
    summary.appendFormat(" COMPLETE: %s %s complete in %u msecs memory=%u Mb %s resultsize=%llu continue=%d",
                         request.name.text(), uid.get() ? uid.get() : "-", unsigned(elapsedNs / 1000000),
                         figures.memused, figures.agentsText().text(), (unsigned long long)bytesOut,
                         source.continuationNeeded);
    logctx.getStats(summary);
    Owned<FlushingStringBuffer> section = startSection("SummaryStats");
    section->encodeString(summary.length(), summary.text(), true);
    section->append("\n");
}
