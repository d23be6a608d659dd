#include "kzn/kznlistener/msgcontext.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "kzn/kzn/requestids.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontrol/cascade.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznlistener/queryclass.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznprotocol/requesttree.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "platform/core/clock.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/observe/blindlog.h"
#include "platform/runtime/xmlwriter.h"

#include <cstring>

static constexpr int noPriority = -2;

void RequestLogger::setId(const char *newId, const ISpan &span)
{
    reset();
    id.clear();
    span.appendLogPrefix(id.append('{').append(newId).append('}'));
}

StringBuffer &RequestLogger::getLogPrefix(StringBuffer &out) const
{
    out.append(place);
    if (!id.isEmpty())
        return out.append(id);
    unsigned own = number;
    if (!own) { // another thread may set it at the same time
        const unsigned next = getNextInstanceId();
        own = number.compare_exchange_strong(own, next) ? next : own;
    }
    return out.append('{').append(own).append('}');
}

QuirnProtocolMsgContext::QuirnProtocolMsgContext(const SocketEndpoint &ep, const StringBuffer &place, time_t startTime)
    : ep(ep), startTime(startTime), logctx(place), activeIn(&unknownQueryStats)
{
    logctx.setBlind(blindLogging);
    unknownQueryStats.noteActive();
}

QuirnProtocolMsgContext::~QuirnProtocolMsgContext() { noteIdle(); }

CascadeManager &QuirnProtocolMsgContext::ensureCascadeManager()
{
    if (!cascade)
        cascade = std::make_unique<CascadeManager>(ep, logctx);
    return *cascade;
}

// ---- Finding the query -----------------------------------------------------------------------------------------

void QuirnProtocolMsgContext::initQuery(StringBuffer &target, const char *name)
{
    if (!name || !*name)
        throwError(errorUnknownQuery, "ERROR: Query name not specified");
    queryName.clear();
    queryName.append(name);
    query.take(globalPackageSetManager->getQueryUse(name, target));
    otherVersion.clear();
    givenUp.clear();
    faultyBefore = faultyCopiesFound;
    querySetName = target;
    if (const IQueryFactory *found = queryQueryFactory()) {
        found->checkSuspended();
        const char *globalId = logctx.queryGlobalId();
        ensureGlobalIdExists = (!globalId || !*globalId) && found->queryOptions().generateGlobalId;
        return;
    }
    logctx.logOperatorException(nullptr, nullptr, 0, "Unknown query %s", name);
    if (!globalPackageSetManager->getActivePackageCount())
        throwErrorf(errorNoPackages, "Unknown query %s (no packages active)", name);
    throwErrorf(errorUnknownQuery, "Unknown query %s%s%s", name, target.isEmpty() ? "" : ", in target ", target.text());
}

bool QuirnProtocolMsgContext::findOtherVersion()
{
    if (!otherVersion && !givenUp && !query->object->changesAnything())
        otherVersion.take(globalPackageSetManager->getOtherVersion(querySetName.text(), *query->object));
    return hasOtherVersion();
}

bool QuirnProtocolMsgContext::beginAnew(const IException &failure, unsigned runs)
{
    if (otherVersion) { // members of an array never have one, because they share the version
        logOpenly(logctx, "The request starts over with the version of %s that all nodes have", queryName.text());
        givenUp = std::move(query);
        query = std::move(otherVersion);
        return true;
    }
    if (dynamic_cast<const IGaveWay *>(&failure))
        return true;
    constexpr unsigned oftenEnough = 20; // for all files that a query may read
    if (runs > std::min(faultyCopiesFound - faultyBefore, oftenEnough) || query->object->changesAnything() ||
        !mayPass(failure))
        return false;
    logOpenly(logctx, "The request starts over without the faulty copies of %s", queryName.text());
    return true;
}

void QuirnProtocolMsgContext::rethrowWithCause() const
{
    const char *id = query->object->queryQueryName();
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    const NodeRecord::Behind *cause = nullptr;
    if (configuration)
        for (const NodeRecord::Behind &behind : configuration->queryBehind())
            if (behind.isFailure && behind.querySet == querySetName.text() && behind.query == id)
                cause = &behind;
    try {
        throw;
    } catch (IException *e) {
        if (!cause || !mayPass(*e))
            throw;
        StringBuffer message;
        if (strstr(e->errorMessage(message).text(), cause->reason.c_str()))
            throw;
        Owned<IException> failure(e);
        throwErrorf(MSGAUD_operator, e->errorCode(), "This node cannot load the published version of %s: %s. %s", id,
                    cause->reason.c_str(), message.text());
    }
}

int QuirnProtocolMsgContext::getQueryPriority() { return query ? query->object->queryOptions().priority : noPriority; }

bool QuirnProtocolMsgContext::getStripWhitespace()
{
    return query ? query->object->queryOptions().stripWhitespaceFromStoredDataset
                 : (defaultXmlReadFlags & ptr_ignoreWhiteSpace) != 0;
}

int QuirnProtocolMsgContext::getBindCores() { return query ? query->object->queryOptions().bindCores : 0; }

// ---- What the node's settings say ------------------------------------------------------------------------------

bool QuirnProtocolMsgContext::checkSetBlind(bool blind)
{
    blind = blind || blindLogging;
    logctx.setBlind(blind);
    return blind;
}

void QuirnProtocolMsgContext::verifyAllowDebug()
{
    if (!debugPermitted || !ep.port)
        throwError(errorAccessDenied, "Debug queries are not permitted on this system");
}

void QuirnProtocolMsgContext::runDebugCommand(const char *id, IPropertyTree &command, IXmlWriter &out)
{
    if (!id || !*id)
        throwError(errorDebugger, "Debug id not specified");
    uid = id;
    Owned<IDebuggerContext> session(queryQuirnDebugSessionManager()->lookupDebuggerContext(id));
    if (!session)
        throwErrorf(errorDebugger, "No active query matching context %s found", id);
    CDebugCommandHandler().doDebugCommand(&command, session.get(), out);
}

bool QuirnProtocolMsgContext::logFullQueries() { return ::logFullQueries; }
bool QuirnProtocolMsgContext::trapTooManyActiveQueries() { return ::trapTooManyActiveQueries; }

// ---- Log and span ----------------------------------------------------------------------------------------------

void QuirnProtocolMsgContext::writeLogXML(IXmlWriter &writer)
{
    writer.outputBeginNested("Tracing", true);
    logctx.writeXML(writer);
    writer.outputEndNested("Tracing");
}

void QuirnProtocolMsgContext::startSpan(const char *id, const char *querySetName, const char *name,
                                        const NameValueSet *headers, const SpanTimeStamp &started)
{
    Owned<NameValueSet> withId;
    if (headers && id && *id && !ensureGlobalIdExists && !headers->has("global-id")) {
        withId.take(new NameValueSet(true));
        withId->copyFrom(*headers);
        withId->set("global-id", id);
        headers = withId.get();
    }
    Owned<ISpan> span(createServerSpan(name && *name ? name : "run_query", headers, &started, ensureGlobalIdExists));
    span->setSpanAttribute("queryset.name", querySetName);
    logctx.setActiveSpan(span.get());
    const char *globalId = span->queryGlobalId();
    if (globalId && *globalId)
        id = globalId;
    if (id) {
        constexpr size32_t longest = 128; // like that of global ids; each line of the request's log begins with it
        uid = excerpt(id, longest);
        logctx.setId(uid.c_str(), *span);
    }
}

// ---- Statistics ------------------------------------------------------------------------------------------------

void QuirnProtocolMsgContext::noteIdle()
{
    if (activeIn)
        activeIn->noteInactive();
    if (isCombinedActive)
        combinedQueryStats.noteInactive();
    activeIn = nullptr;
    isCombinedActive = false;
}

void QuirnProtocolMsgContext::noteQueryActive()
{
    noteIdle();
    activeIn = &queryStatsOf(getQueryPriority());
    activeIn->noteActive();
    combinedQueryStats.noteActive();
    isCombinedActive = true;
}

void QuirnProtocolMsgContext::noteReading(uint64_t ns)
{
    if (query) // debug commands have none
        query->object->noteStatistic(StTimeQueryConsume, ns);
}

void QuirnProtocolMsgContext::mergeMemberStats() { query->object->mergeStats(logctx.queryStats()); }

void QuirnProtocolMsgContext::noteQuery(const char *peer, bool failed, uint64_t elapsedNs,
                                        const QueryRunFigures &figures, uint64_t bytesOut, bool continuationNeeded,
                                        unsigned requestArraySize)
{
    unsigned elapsedMs = unsigned(elapsedNs / 1000000);
    if (!activeIn) { // this is the command that follows a lock
        activeIn = &unknownQueryStats;
        activeIn->noteActive();
    }
    std::exchange(activeIn, nullptr)->noteQuery(failed, elapsedMs);
    if (std::exchange(isCombinedActive, false))
        combinedQueryStats.noteQuery(failed, elapsedMs);
    if (logctx.queryTraceLevel() && (::logFullQueries || logctx.isIntercepted()) && !queryName.isEmpty())
        logCompletion(peer, elapsedMs, figures, bytesOut, continuationNeeded, requestArraySize);
    if (query)
        query->object->noteQuery(startTime, failed, elapsedMs, figures.memused, figures.agentsReplyLen,
                                 unsigned(bytesOut));
    query.clear();
    logctx.exportStatsToSpan(failed, elapsedNs, figures.memused, figures.agentsDuplicates, figures.agentsResends);
    logctx.setActiveSpan(nullptr); // the span ends here, not when the connection does
}

/// Appends "[caller: X, local: Y]", with only the ids that exist.
static StringBuffer &appendIds(const IContextLogger &logctx, StringBuffer &out)
{
    const char *callerId = logctx.queryCallerId(), *localId = logctx.queryLocalId();
    bool hasCaller = callerId && *callerId, hasLocal = localId && *localId;
    if (!hasCaller && !hasLocal)
        return out;
    out.append('[');
    if (hasCaller)
        out.append("caller: ").append(callerId);
    if (hasLocal)
        out.append(hasCaller ? ", " : "").append("local: ").append(localId);
    return out.append(']');
}

void QuirnProtocolMsgContext::logCompletion(const char *peer, unsigned elapsedMs, const QueryRunFigures &figures,
                                            uint64_t bytesOut, bool continuationNeeded, unsigned requestArraySize) const
{
    StringBuffer members, ids, stats;
    if (requestArraySize > 1)
        members.appendFormat("(x%u)", requestArraySize);
    int priority = query ? query->object->queryOptions().priority : noPriority;
    logOpenly(logctx,
              "COMPLETE: %s%s %s%s from %s complete in %u msecs memory=%u Mb priority=%d %s resultsize=%llu "
              "continue=%d%s",
              queryName.text(), members.text(), uid.c_str(), appendIds(logctx, ids).text(), peer, elapsedMs,
              figures.memused, priority, figures.agentsText().text(), (unsigned long long)bytesOut, continuationNeeded,
              logctx.getStats(stats).text());
}
