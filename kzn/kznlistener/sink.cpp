/*
 * Connects a listening endpoint to the query engine: it decides who may ask, creates the context
 * of a request and runs queries, commands and debug commands with that context. The protocol code
 * asks for a context first and hands it back with each later call, where it is checked to be of
 * the engine's class before use. The sink also keeps the thread counts of its endpoint, which
 * requests on different threads change at the same time. How a query run ends is decided in
 * `onQueryMsg`, which either completes the reply or turns the failure into the error that the
 * caller should see.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kzncontrol/control.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznlistener/accesstable.h"
#include "kzn/kznlistener/msgcontext.h"
#include "kzn/kznprotocol/listener.h"
#include "kzn/kznstate/packageset.h"
#include "platform/core/caught.h"
#include "platform/core/errorof.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <typeinfo>

namespace {

// Contexts keep references to `ep` and `place` of this object, and the callback of a run captures
// `this`, so the sink has to stay alive until its requests have ended.
class QuirnProtocolMsgSink final : public CInterfaceOf<IZorvNativeProtocolMsgSink>
{
public:
    QuirnProtocolMsgSink(const SocketEndpoint &ep, unsigned poolSize, bool suspended, ListenerRole role,
                         const IpAddress &only)
        : ep(ep), poolSize(poolSize), suspended(suspended), role(role), only(only)
    {
        ep.address.getText(place).append(':').append(unsigned(ep.port));
    }
    ListenerRole getRole() const override { return role; }
    // Null means that there is no particular address, so callers need not know how an empty
    // address is represented.
    const IpAddress *queryOnlyAddress() const override { return only.isNull() ? nullptr : &only; }
    CriticalSection &getActiveCrit() override { return activeCrit; }
    bool getIsSuspended() const override { return suspended; }
    unsigned getActiveThreadCount() const override { return threadsActive; }
    unsigned getPoolSize() const override { return poolSize; }
    unsigned getMaxActiveThreads() const override { return maxThreadsActive; }
    void setMaxActiveThreads(unsigned count) override { maxThreadsActive = count; }
    // Returns the count from before the increment, so the first active thread gets 0.
    unsigned incActiveThreadCount() override { return threadsActive++; }
    void decActiveThreadCount() override { threadsActive--; }
    // Counts a thread that begins or ends holding, and returns whether the new count is still
    // within the limit. With a pool of 10 the limit is 60: the 60th holder gets true and the 61st
    // gets false, though it is counted as well. Each call with true needs one with false later, or
    // the unsigned count drifts.
    bool noteHeld(bool isHeld) override { return (isHeld ? ++threadsHeld : --threadsHeld) <= mostLent(); }
    // Capped, because `noteHeld` goes on counting beyond the limit. With a pool of 10 and 70
    // holders this returns 60.
    unsigned getLentPlaces() const override { return std::min<unsigned>(threadsHeld, mostLent()); }

    void addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                   const char *errorMsg, int errorCode) override
    {
        accessTable.add(allow, allowBlind, ip, mask, query, errorMsg, errorCode);
    }
    void checkAccess(const IpAddress &peer, const char *queryName, const IRequestText &queryText,
                     bool isBlind) override;
    void queryAccessInfo(StringBuffer &info) override { accessTable.report(info); }
    StringArray &getTargetNames(StringArray &targets) override;

    IZorvProtocolMsgContext *createMsgContext(time_t startTime) override
    {
        return new QuirnProtocolMsgContext(ep, place, startTime);
    }
    void noteQuery(IZorvProtocolMsgContext *msgctx, const char *peer, bool failed, uint64_t bytesOut,
                   uint64_t elapsedNs, const QueryRunFigures &figures, bool continuationNeeded,
                   unsigned requestArraySize) override
    {
        needContext(msgctx).noteQuery(peer, failed, elapsedNs, figures, bytesOut, continuationNeeded, requestArraySize);
    }
    void onQueryMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg, IZorvProtocolResponse *response,
                    unsigned flags, PTreeReaderOptions xmlReadFlags, const char *target, unsigned idx,
                    QueryRunFigures &figures, StringBuffer &statsWuid) override;
    void onControlMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg, IZorvProtocolResponse *response) override;
    void onDebugMsg(IZorvProtocolMsgContext *msgctx, const char *uid, IPropertyTree *msg, IXmlWriter &out) override;
    bool hasQuery(IZorvProtocolMsgContext *msgctx, const char *target, const char *name) override
    {
        StringBuffer querySet(target);
        const IQuirnContextLogger &logctx = needContext(msgctx).queryLogContext();
        // The factory is wanted just to see whether it exists; the temporary owner releases it
        // before the function returns.
        return bool(Owned<IQueryFactory>(globalPackageSetManager->getQuery(name, &querySet, nullptr, logctx)));
    }
    bool changesAnything(const IPropertyTree &command) const override { return isChangingCommand(command); }

private:
    unsigned mostLent() const { return 6 * poolSize; } // so that the threads do not run out
    static QuirnProtocolMsgContext &needContext(IZorvProtocolMsgContext *msgctx);
    void refuseCommandsOfClients() const;

    const SocketEndpoint ep;
    StringBuffer place; // HOST:PORT, for the log
    const unsigned poolSize;
    const bool suspended;
    const ListenerRole role;
    const IpAddress only;
    AccessTable accessTable;
    CriticalSection activeCrit; // guards changes of the maximum
    // These are kept apart from the members that requests only read.
    alignas(coreSpacing) std::atomic<unsigned> threadsActive{0};
    std::atomic<unsigned> maxThreadsActive{0}, threadsHeld{0};
};

// ---- Who may ask -----------------------------------------------------------------------------------------------

/// Returns whether the peer is a node of this cluster. The nodes must always be able to control each other, whatever
/// rules an operator has set.
bool isOfThisCluster(const IpAddress &peer)
{
    // Tested first, so that a local peer is recognised without a look at the topology.
    if (peer.isOnThisMachine())
        return true;
    ServerIdentifier node;
    node.netAddress = peer.queryIPv4();
    // A null address is not looked up, so a peer without a usable IPv4 address counts as a
    // stranger.
    return !node.isNull() && Owned<const ITopologyServer>(getTopology())->isServer(node);
}

/// Refuses commands from any address, because behind a proxy on this machine, all clients have the machine's address.
void QuirnProtocolMsgSink::refuseCommandsOfClients() const
{
    // The decision rests on the role of the port alone; the address of the peer plays no part.
    if (role == ListenerRole::clients)
        throwErrorf(MSGAUD_user, errorAccessDenied,
                    "Port %u is for queries. Send commands, and requests with @debug, to port %u of the node's machine",
                    ep.port, quirnPort);
}

// Returns if the request may go on and throws if not. The role of the port is tested before the
// access table, so a port for clients refuses commands even if an operator has set no rules.
void QuirnProtocolMsgSink::checkAccess(const IpAddress &peer, const char *queryName, const IRequestText &queryText,
                                       bool isBlind)
{
    // The prefix decides, in any case of letters: "Control:x" is a command, while "controlx" is a
    // query.
    const bool isCommand = beginsWithNoCase(queryName, "control:") || beginsWithNoCase(queryName, "debug:");
    if (isCommand)
        refuseCommandsOfClients();
    // Without rules, whatever has passed the test of the port is allowed.
    if (accessTable.isEmpty())
        return;
    // Nodes of the cluster skip the table for commands only; their ordinary queries are checked
    // like those of others. For a query, the first condition is already true and the topology is
    // not consulted.
    if (!isCommand || !isOfThisCluster(peer))
        accessTable.check(peer, queryName, queryText, isBlind, !blindLogging);
}

StringArray &QuirnProtocolMsgSink::getTargetNames(StringArray &targets)
{
    for (unsigned i = 0; i < allQuerySetNames.length(); i++)
        targets.append(allQuerySetNames.item(i));
    return targets;
}

// ---- Requests --------------------------------------------------------------------------------------------------

/// Throws if the context is not the engine's own, as plug-ins may have their own classes.
QuirnProtocolMsgContext &QuirnProtocolMsgSink::needContext(IZorvProtocolMsgContext *msgctx)
{
    if (!msgctx)
        throwError(errorInternal, "Protocol message context cannot be null");
    // The exact type is compared, which is enough for the cast below because no class can derive
    // from a final one. The null test has to come first, since typeid of a dereferenced null
    // pointer throws an exception of its own.
    if (typeid(*msgctx) != typeid(QuirnProtocolMsgContext)) // this class is final
        throwError(errorInternal, "Invalid protocol message context");
    return static_cast<QuirnProtocolMsgContext &>(*msgctx);
}

void needMessage(const IPropertyTree *msg)
{
    if (!msg)
        throwError(errorInternal, "Protocol message cannot be null");
}

/// Appends what an HTTP client asked to see besides its results. For native replies, the worker writes these sections.
void appendSections(QuirnProtocolMsgContext &context, const IPropertyTree &request, IZorvProtocolResponse &response,
                    const char *target, const QueryRunFigures &figures, const StringBuffer &statsWuid)
{
    if (context.getIntercept())
        context.writeLogXML(*Owned<IXmlWriter>(response.writeAppendContent(nullptr)));
    // A request without the attribute wants no summary.
    const bool wantsSummary = request.queryAttribute("@summaryStats") && request.readBool("@summaryStats");
    // Leaves before a writer is created, so that a reply without these sections gets no additional
    // content.
    if (statsWuid.isEmpty() && !wantsSummary)
        return;
    Owned<IXmlWriter> writer(response.writeAppendContent(nullptr));
    if (!statsWuid.isEmpty()) {
        writer->outputBeginNested("StatsWorkUnit", true);
        writer->outputString(statsWuid.length(), statsWuid.text(), "wuid");
        writer->outputEndNested("StatsWorkUnit");
    }
    if (!wantsSummary)
        return;
    StringBuffer summary;
    // The figures are those the caller has summed up so far, including earlier runs, and not just
    // those of the last run.
    summary.appendFormat(" COMPLETE: %s %s memory=%u Mb %s", target, context.queryUid(), figures.memused,
                         figures.agentsText().text());
    context.queryLogger().getStats(summary).append('\n');
    writer->outputString(summary.length(), summary.text(), "SummaryStats");
}

// Used both when a run ends normally after giving way and when its failure is replaced, so the
// client reads the same text in either case.
constexpr char gaveWay[] = "Requests that came earlier need the row memory. Send the request again";

// Runs the query once and completes its part of the reply. `initQuery` must have been called on
// the context, since the factory is null before that. The figures of the run are added to
// `figures` whether it succeeds or fails. A failure leaves as `IGaveWay` if the run gave way and
// its reply could be taken back; otherwise `rethrowWithCause` chooses the error.
void QuirnProtocolMsgSink::onQueryMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg,
                                      IZorvProtocolResponse *response, unsigned flags, PTreeReaderOptions xmlReadFlags,
                                      const char *target, unsigned idx, QueryRunFigures &figures,
                                      StringBuffer &statsWuid)
{
    needMessage(msg);
    QuirnProtocolMsgContext &context = needContext(msgctx);
    const ContextLogger &logctx = context.queryLogger();
    LogContextScope logging(&logctx);
    Owned<IQuirnServerContext> run(
        context.queryQueryFactory()->createContext(msg, response, flags, logctx, xmlReadFlags, target));
    // Tells the run whether at most half of the pool's size is being held. With a pool of 10, the
    // fifth holder gets true and the sixth gets false. The count covers the whole sink, so other
    // requests influence the answer.
    run->watchHolding([this](bool isHeld) {
        noteHeld(isHeld);
        return threadsHeld <= poolSize / 2;
    });
    // A run can start over with another version only while its reply can still be discarded, which
    // rules out native replies and members of a request array.
    if (!(flags & (ProtocolFlag_Native | ProtocolFlag_Member))) // nothing of the reply is sent before its end
        run->allowOtherVersion([&context] { return context.findOtherVersion(); });
    // A run that gives way is abandoned and the request is run or sent again, so a query that
    // changes something could make its changes twice.
    if (!context.queryQueryFactory()->changesAnything())
        figures.begun = run->allowToGiveWay(figures.begun);
    // Keeps the handler from adding the figures a second time when writing the sections or
    // finalizing fails after a successful run.
    bool isCounted = false;
    try {
        run->process();
        // The run returned normally although it had met a missing version, so its results may be
        // incomplete. Throwing here leads to the handler below, as if the run had failed itself.
        if (context.hasOtherVersion()) // some part of the run has handled the failure
            throwError(errorNoReply, "Not all nodes have this version of the query yet. Send the request again");
        if (run->hasGivenWay()) // as above
            throwError(MSGAUD_operator, errorTooManyActiveQueries, gaveWay);
        statsWuid.append(run->queryStatsWuid());
        const QueryRunFigures own = figuresOf(*run);
        // Added rather than assigned, because the caller passes the same object for several runs.
        figures += own;
        isCounted = true;
        if (!(flags & ProtocolFlag_Native)) {
            // Finalizing can block a member until its predecessors are done, and rows kept during
            // that time would withhold memory from them. `own` was read before the release.
            if (own.memused && (flags & ProtocolFlag_Member)) // it may have to wait for the members before it
                run->releaseRows();
            appendSections(context, *msg, *response, target, figures, statsWuid);
            response->finalize(idx);
        }
    } catch (...) {
        if (!isCounted)
            figures += figuresOf(*run);
        run->done(true);
        // The order matters: the reply is taken back only if the run gave way. If that is no
        // longer possible, the original failure goes on to the client. The caught exception is
        // dropped because the new one takes its place.
        if (run->hasGivenWay() && response->takeBack()) {
            dropCaught();
            throw new ErrorOf<IGaveWay>(MSGAUD_operator, errorTooManyActiveQueries, gaveWay);
        }
        context.rethrowWithCause();
    }
    // Stands outside the try block, so a failure in here does not make the handler call `done`
    // again. The handler always throws, so this is reached only after success.
    run->done(false);
}

// Tests the port itself, so the refusal does not depend on an earlier `checkAccess`.
void QuirnProtocolMsgSink::onDebugMsg(IZorvProtocolMsgContext *msgctx, const char *uid, IPropertyTree *msg,
                                      IXmlWriter &out)
{
    refuseCommandsOfClients();
    needMessage(msg);
    needContext(msgctx).runDebugCommand(uid, *msg, out);
}

// Answers a command with the cascade manager of the context, so a lock that one command takes is
// still held when the next command arrives with the same context.
void QuirnProtocolMsgSink::onControlMsg(IZorvProtocolMsgContext *msgctx, IPropertyTree *msg,
                                        IZorvProtocolResponse *response)
{
    refuseCommandsOfClients();
    needMessage(msg);
    QuirnProtocolMsgContext &context = needContext(msgctx);
    LogContextScope logging(&context.queryLogger());
    StringBuffer reply;
    answerControlRequest(context.ensureCascadeManager(), *this, ep, *msg, reply);
    // Comes after the answer, so the request counts as active while the lock is being taken. If
    // the command throws, this is not reached.
    if (isLockCommand(msg->queryName()))
        context.noteIdle();
    // A command without a reply adds no "Control" section.
    if (!reply.isEmpty())
        response->appendContent(MarkupFmt_XML, reply.text(), "Control");
}

} // namespace

// The caller owns the returned sink and must keep it longer than the contexts it creates.
IZorvProtocolMsgSink *createQuirnProtocolMsgSink(const IpAddress &ip, uint16_t port, unsigned poolSize, bool suspended,
                                                 ListenerRole role, const IpAddress &only)
{
    return new QuirnProtocolMsgSink(SocketEndpoint(ip, port), poolSize, suspended, role, only);
}
