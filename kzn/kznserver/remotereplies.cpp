#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznfile/filequestion.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznqueue/callback.h"
#include "kzn/kznqueue/longrequests.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/remoteadaptor.h"
#include "platform/debugger/debugger.h"
#include "platform/observe/traceflags.h"
#include "platform/runtime/rowbuilder.h"

#include <algorithm>

// How an adaptor's reader gets its rows.
//
// Requests, and other messages to agents about them, are single datagrams that may be lost. The reader sends a request
// again if no agent acknowledges it, or if nothing follows the acknowledgement. It takes the first reply to a request
// and drops all others.
//
// An agent that has acknowledged a request may have died since, or it may have left the request to another agent whose
// short reply was lost. So the agents are asked again soon, and then less and less often. An agent that still has the
// request acknowledges it again.
//
// Only an agent that has reported an error counts as failed, and is not asked again. An agent that is silent while
// others answer does not count as failed. It is only left out once (QuirnPacketHeader::retry), so that another agent
// serves the request.
//
// If one agent could not load this version of the query, and the other agents are gone, the run ends early, provided
// that the request can start over with a version that all agents have.

namespace {

/// A message from an agent that is not a row of the result.
struct Message
{
    quirnmem::OwnedRow row;
    unsigned length = 0;

    const char *text() const { return static_cast<const char *>(row.get()); }
    explicit operator bool() const { return bool(row); }
};

Message nextMessage(IMessageUnpackCursor &rows)
{
    Message message;
    if (const RecordLengthType *place = rows.getNextLength()) {
        memcpy(&message.length, place, sizeof(message.length));
        REQUIRE(message.length <= INT32_MAX);
        message.row.take(rows.getNext(int(message.length)));
    }
    return message;
}

Message needMessage(IMessageUnpackCursor &rows)
{
    Message message = nextMessage(rows);
    if (!message)
        throwInternalError();
    return message;
}

/// Tells the agent not to wait for an answer.
void refuseCallback(const QuirnPacketHeader &header, const Message &question, const IQuirnContextLogger &logctx)
{
    StringBuffer name;
    REQUIRE(getCallbackName(header, question.text(), question.length, name));
    QOQ->sendAbortCallback(header, name.text(), logctx);
}

const QuirnPacketHeader &readHeader(const IMessageResult &reply)
{
    unsigned length;
    const void *header = reply.getMessageHeader(length);
    REQUIRE(length == sizeof(QuirnPacketHeader));
    return *static_cast<const QuirnPacketHeader *>(header);
}

} // namespace

// ---- Waiting for replies -----------------------------------------------------------------------------------------

unsigned CRemoteResultAdaptor::querySilenceLimit() const
{
    return getSilenceLimit(getPriorityMask(ctx->queryOptions().dynPriority));
}

/// Waits until one request has its rows, and handles everything else that arrives until then.
void CRemoteResultAdaptor::getNextUnpacker()
{
    CycleScope<uint64_t> timer(unpackerWaitCycles, timeActivities);
    mu.clear();
    lastActivity = msTick();
    const unsigned silenceLimit = querySilenceLimit();
    checkAbort();
    for (;;) {
        checkDelayed();
        Owned<IMessageResult> reply = receive(silenceLimit);
        checkAbort();
        if (reply && takeReply(std::move(reply)))
            return;
    }
}

Owned<IMessageResult> CRemoteResultAdaptor::receive(unsigned silenceLimit)
{
    unsigned wait = std::min(silenceLimit, longestWait());
    bool anyActivity = false;
    ctx->queryRowManager().makeRoomForReplies();
    // Within the process, no message is lost.
    const bool mayBeLost = !localAgent;
    if (mayBeLost && acknowledgeAllRequests) {
        if (msTick() - lastRetryCheck >= packetAcknowledgeTimeout / 4) {
            // Read what has arrived already, because it may contain acknowledgements.
            Owned<IMessageResult> arrived(mc->getNextResult(0, anyActivity));
            if (arrived)
                return arrived;
            retryPending(silenceLimit);
        }
        wait = std::min(wait, std::max(packetAcknowledgeTimeout / 4, 1u));
    }
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (logctx.queryTraceLevel() > 5)
        logctx.CTXLOG("Calling getNextUnpacker(%u)", wait);
    Owned<IMessageResult> reply;
    {
        AgentWaitScope waiting(*ctx);
        reply.take(mc->getNextResult(wait, anyActivity));
    }
    if (logctx.queryTraceLevel() > 6)
        logctx.CTXLOG("Called getNextUnpacker(%u), activity=%d", wait, anyActivity);
    if (reply || anyActivity) {
        lastActivity = msTick();
    } else if (mayBeLost && !acknowledgeAllRequests && msTick() - lastActivity >= silenceLimit) {
        logctx.CTXLOG("Input has stalled for %u ms - retry required?", silenceLimit);
        retryPending(silenceLimit);
        lastActivity = msTick();
    }
    return reply;
}

/// Returns true if a request has received its rows.
bool CRemoteResultAdaptor::takeReply(Owned<IMessageResult> reply)
{
    const QuirnPacketHeader &header = readHeader(*reply);
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (logctx.queryTraceLevel() > 5)
        logctx.CTXLOG("getNextUnpacker got packet %s", header.toString().text());
    Linked<Record> record = findRecord(header);
    if (!record) {
        refuse(header, *reply);
        return false;
    }
    if (header.isSpecial()) {
        handleControl(*record, header, *reply);
        return false;
    }
    takeRows(*record, header, std::move(reply));
    return true;
}

/// Returns null if nobody wants the reply any more.
Linked<CQuirnServerQueryPacket> CRemoteResultAdaptor::findRecord(const QuirnPacketHeader &header)
{
    LockScope block(pendingCrit);
    for (const Owned<Record> &record : pending)
        if (record->packet && record->packet->queryHeader().matchPacket(header))
            return Linked<Record>(record->result ? nullptr : record.get());
    return {};
}

void CRemoteResultAdaptor::refuse(const QuirnPacketHeader &header, const IMessageResult &reply)
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (header.isCallback()) {
        logctx.CTXLOG("Redundant callback on query %s", header.toString().text());
        Owned<IMessageUnpackCursor> rows(reply.getCursor(&ctx->queryRowManager()));
        return refuseCallback(header, needMessage(*rows), logctx);
    }
    if (logctx.queryTraceLevel() > 3)
        logctx.CTXLOG("Discarding packet %s - original is NULL or has result already", header.toString().text());
    reply.discard();
}

/// Called when an agent has shown that it has the request.
static void noteArrived(const CQuirnServerQueryPacket &record)
{
    const QuirnPacketHeader &header = record.packet->queryHeader();
    if (!header.staysInProcess() && !record.packet->isAcknowledged())
        FragmentLoss::noteArrived(header, record.resends != 0);
}

// ---- Rows --------------------------------------------------------------------------------------------------------

void CRemoteResultAdaptor::takeRows(Record &record, const QuirnPacketHeader &header, Owned<IMessageResult> reply)
{
    unsigned length;
    const void *metadata = reply->getMessageMetadata(length);
    Owned<Record> continuation;
    if (length) // the continuation keeps the slot
        continuation = createContinuation(record, header, length, metadata);
    else if (record.hasSlot)
        buffers[header.channel]->flowController.signal();

    noteArrived(record);
    Packets toSend;
    LockScope block(pendingCrit);
    record.result = std::move(reply);
    if (!continuation)
        return;
    auto place = std::find_if(pending.begin(), pending.end(), [&](auto &other) { return other.get() == &record; });
    if (place == pending.end()) // the run was stopped in the meantime
        return;
    record.continuation.set(continuation.get());
    Record &next = **pending.insert(std::next(place), std::move(continuation));
    // If it is delayed, it is sent when the reader or the merge needs it. Otherwise the replies of all channels would
    // arrive while the reader takes the rows of the first one.
    next.delayed = mergeOrder || ctx->queryRowManager().isMemoryShort();
    if (next.delayed && doTrace(traceSmartStepping, traceMax))
        activity.queryLogCtx().CTXLOG("Deferring continuation");
    if (!next.delayed)
        release(next, nullptr, toSend);
    block.leave();
    send(toSend);
}

Owned<CQuirnServerQueryPacket> CRemoteResultAdaptor::createContinuation(const Record &record,
                                                                        const QuirnPacketHeader &header,
                                                                        unsigned length, const void *metadata)
{
    activity.noteStatistic(StNumContinuationRequests, 1);
    activity.noteStatistic(StSizeContinuationData, length);
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    MemoryBuffer block;
    block.wrap(length, metadata);
    const bool isCorrupt = length < sizeof(unsigned) || uint64_t(block.peek<unsigned>()) + sizeof(unsigned) != length;
    if (isCorrupt || doTrace(traceQuirnPackets))
        logctx.CTXLOG("Additional data size %u on query %s", length, header.toString().text());
    if (isCorrupt) {
        logctx.CTXLOG("Additional data is corrupt");
        throwInternalError();
    }
    if (resendSequence == 0x7fff) {
        logctx.CTXLOG("ERROR: Continuation sequence wrapped");
        resendSequence = 0;
    }
    resendSequence++;

    const IQuirnQueryPacket &original = *record.packet;
    QuirnPacketHeader next = header;
    // Without this, each continuation would wait again for the agents that its request has waited for in vain
    next.putLast([&](unsigned agent) { return header.hasFailed(agent); });
    next.retries &= uint16_t(~allAgents);
    next.continueSequence = uint16_t(resendSequence);
    MemoryBuffer packet;
    packet.ensureCapacity(sizeof(next) + uint64_t(original.getTraceLength()) + length + original.getContextLength());
    packet.append(sizeof(next), &next).append(original.getTraceLength(), original.queryTraceInfo());
    packet.append(length, metadata).append(original.getContextLength(), original.queryContextData());
    Owned<Record> continuation(new Record(Owned<IQuirnQueryPacket>(createQuirnPacket(packet)), record.seq));
    continuation->hasSlot = record.hasSlot;
    return continuation;
}

// ---- Other replies -----------------------------------------------------------------------------------------------

void CRemoteResultAdaptor::handleControl(Record &record, const QuirnPacketHeader &header, const IMessageResult &reply)
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (header.activityId == QUIRN_LACKING) {
        reply.discard();
        return noteLacking(record);
    }
    if (!header.isCallback()) // an agent may ask forever without receiving the answers
        record.lastSign = msTick();
    Owned<IMessageUnpackCursor> rows(reply.getCursor(&ctx->queryRowManager()));
    switch (header.activityId) {
    case QUIRN_DEBUGCALLBACK:
        return answerDebugger(record, header, *rows);
    case QUIRN_TRACEINFO:
        return takeTraceInfo(*rows);
    case QUIRN_FILECALLBACK:
        return answerFileCallback(header, *rows);
    case QUIRN_ALIVE:
        return noteAlive(record, header);
    case QUIRN_KEYEDLIMIT_EXCEEDED:
        logctx.CTXLOG("QUIRN_KEYEDLIMIT_EXCEEDED");
        limitExceeded(true);
    case QUIRN_LIMIT_EXCEEDED:
        logctx.CTXLOG("QUIRN_LIMIT_EXCEEDED");
        limitExceeded(false);
    case QUIRN_EXCEPTION:
        return noteException(record, header, *rows);
    }
    reply.discard();
}

void CRemoteResultAdaptor::limitExceeded(bool isKeyed)
{
    endAtLimit(activity.queryLogCtx(), [&] { errorHandler.onLimitExceeded(isKeyed); });
}

void CRemoteResultAdaptor::answerDebugger(Record &record, const QuirnPacketHeader &header, IMessageUnpackCursor &rows)
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (logctx.queryTraceLevel() > 5)
        logctx.CTXLOG("Callback on query %s for debug", header.toString().text());
    const Message question = needMessage(rows);
    MemoryBuffer data(question.length, question.row.get());
    const unsigned sequence = data.peek<unsigned>();
    if (record.isOldDebugQuestion(sequence))
        return;
    Owned<IQuirnQueryPacket> response(record.getDebugResponse(sequence));
    if (!response && debugContext) {
        try {
            response.take(debugContext->onDebugCallback(
                header, data.length(), reinterpret_cast<char *>(const_cast<byte *>(data.toByteArray()))));
        } catch (...) {
            refuseCallback(header, question, logctx); // the run ends here
            throw;
        }
        if (response)
            record.setDebugResponse(sequence, response.get());
    }
    if (response)
        QOQ->sendPacket(response.get(), logctx);
}

void CRemoteResultAdaptor::answerFileCallback(const QuirnPacketHeader &header, IMessageUnpackCursor &rows)
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    const Message message = needMessage(rows);
    FileQuestion question;
    REQUIRE(question.read(message.text(), message.length));
    if (logctx.queryTraceLevel() > 5)
        logctx.CTXLOG("Callback on query %s file %s", header.toString().text(), question.name);
    const IQuirnServerActivityFactory *factory = activity.queryFactory();
    ctx->onFileCallback(header, question.name, question.isOpt, question.isLocal,
                        factory && factory->isActivityCodeSigned());
}

void CRemoteResultAdaptor::takeTraceInfo(IMessageUnpackCursor &rows)
{
    while (const Message message = nextMessage(rows)) {
        MemoryBuffer record;
        record.wrap(message.length, message.row.get());
        const byte kind = record.peek<byte>();
        switch (kind) {
        case LOG_TRACING:
        case LOG_ERROR:
            activity.queryLogCtx().CTXLOGl(new LogItem(record));
            break;
        case LOG_STATVALUES:
            record.skip(sizeof(kind));
            activity.mergeStats(record);
            break;
        case LOG_CHILDSTATS:
            record.skip(sizeof(kind) + 2 * sizeof(unsigned)); // skips the ids of the subgraph and the activity
            activity.mergeStats(record);
            break;
        }
    }
}

void CRemoteResultAdaptor::noteAlive(Record &record, const QuirnPacketHeader &header)
{
    if (doTrace(traceQuirnPackets))
        activity.queryLogCtx().CTXLOG("QUIRN_ALIVE: %s", header.toString().text());
    const uint16_t agent = header.triedAgents();
    if ((record.retries & agent) == agent) // the agent has failed since then: the latest reply is read first
        return;
    record.retries &= uint16_t(~agent);
    noteArrived(record);
    record.packet->setAcknowledged();
    record.wasHeard = true;
    record.resends = 0;
}

/// Handles the report of an agent that it does not have this version of the query. It sends this report each time it is
/// asked. After a few resends, an agent that has the version would have answered. One resend is enough if a run was
/// given up for this reason shortly before.
void CRemoteResultAdaptor::noteLacking(const Record &record)
{
    constexpr unsigned patience = 3, rememberedMs = 10000;
    static std::atomic<unsigned> lastGivenUp{0}; // msTick
    const unsigned now = msTick();
    const bool wereSilent = now - lastGivenUp < rememberedMs;
    IQuirnServerContext *run = ctx->queryServerContext();
    if (record.resends < (wereSilent ? 1 : patience) || !run || !run->endForOtherVersion())
        return;
    lastGivenUp = now;
    throw ctx->getReasonToEnd();
}

void CRemoteResultAdaptor::noteException(Record &record, const QuirnPacketHeader &header, IMessageUnpackCursor &rows)
{
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    if (logctx.queryTraceLevel() > 1)
        logctx.CTXLOG("Exception on query %s", header.toString().text());
    const bool couldOthersDoBetter = header.triedAgents() != allAgents;
    Packets toSend;
    {
        LockScope block(pendingCrit);
        if (couldOthersDoBetter && askCopies(record, true, toSend)) {
            block.leave();
            return send(toSend);
        }
    }
    record.retries |= header.triedAgents();
    if (record.currentHeader().allChannelsFailed()) {
        logctx.CTXLOG("Multiple exceptions on query - aborting");
        throwRemoteException(rows, header.retries == QUERY_ABORTED);
    }
    record.packet->clearAcknowledged(); // the other agents get the request again
}

// ---- Requests that may be lost -----------------------------------------------------------------------------------

void CRemoteResultAdaptor::retryPending(unsigned silenceLimit)
{
    const unsigned now = msTick();
    lastRetryCheck = now;
    const IQuirnContextLogger &logctx = activity.queryLogCtx();
    Packets toSend;
    LockScope block(pendingCrit);
    if (acknowledgeAllRequests && doTrace(traceQuirnPackets))
        logctx.CTXLOG("Checking %u pending packets for ack status", unsigned(pending.size()));
    for (const Owned<Record> &record : pending) {
        if (!record->isWaiting())
            continue;
        if (acknowledgeAllRequests) {
            const bool mayBeLost = !record->packet->queryHeader().staysInProcess();
            const unsigned patience = mayBeLost ? std::min(record->patience, silenceLimit) : silenceLimit;
            if (record->packet->isAcknowledged() && now - record->lastSign >= patience) {
                record->packet->clearAcknowledged();
                record->lastSign = now;
                record->patience = 2 * patience;
            }
            if (!record->packet->resendNeeded(now))
                continue;
            if (doTrace(traceAcknowledge) || doTrace(traceQuirnPackets))
                logctx.CTXLOG("Input has not been acknowledged for %u ms - retry required?",
                              unsigned(packetAcknowledgeTimeout));
            activity.noteStatistic(StNumAckRetries, 1);
        }
        repeat(*record, silenceLimit, toSend);
    }
    block.leave();
    send(toSend);
}

void CRemoteResultAdaptor::repeat(Record &record, unsigned silenceLimit, Packets &toSend)
{
    QuirnPacketHeader header = record.currentHeader();
    const bool isStranger = QOQ->isStranger();
    const unsigned patience = isStranger ? 2 : 5;
    const bool isHopeless = ++record.resends > patience && (isStranger || msTick() - record.lastSign >= silenceLimit);
    if (header.allChannelsFailed() || isHopeless) {
        Owned<IException> failure(makeErrorf(
            errorNoReply, "Failed to get response from agent(s) for %s in activity %u%s", header.toString().text(),
            activity.queryId(), isStranger ? ": the other nodes have another packet key" : ""));
        activity.queryLogCtx().logOperatorException(failure.get(), __FILE__, __LINE__, "CRemoteResultAdaptor::retry");
        throw failure.detach();
    }
    if (askCopies(record, false, toSend))
        return;
    const uint16_t retries = header.retry();
    record.retries = header.retries;
    record.packet.take(record.packet->repeat(retries)); // the previous packet may still be in use
    toSend.emplace_back(record.packet.get());
}

/// Asks the other nodes that serve the channel, if only one was asked. Returns false if there are none.
bool CRemoteResultAdaptor::askCopies(Record &record, bool hasFailed, Packets &toSend)
{
    const QuirnPacketHeader &sent = record.packet->queryHeader();
    if (localAgent || !sent.subChannels[1].isNull() || getNumAgents(sent.channel) < 2)
        return false;
    const ServerIdentifier first = sent.subChannels[0];
    const bool isSilent = !hasFailed && !record.wasHeard && !sent.staysInProcess();
    if (isSilent)
        noteNodeSilent(first);
    record.packet.take(record.packet->repeat(sent.retries & uint16_t(~allAgents)));
    QuirnPacketHeader &header = record.packet->queryHeader();
    QOQ->address(header);
    header.putFirst(first);
    constexpr unsigned asked = 1, failed = 3;
    header.retries |= hasFailed || isSilent ? failed : asked;
    record.retries = isSilent ? header.retries & uint16_t(~allAgents) : header.retries; // it is left out only once
    toSend.emplace_back(record.packet.get());
    return true;
}

// ---- The stream --------------------------------------------------------------------------------------------------

/// Moves on to the next result. Sets `allread` if there is none.
void CRemoteResultAdaptor::reload()
{
    mu.clear();
    checkDelayed();
    LockScope block(pendingCrit);
    while (pending.empty() && !allSent && !interruption) {
        if (readerSends) // no more requests will come
            throwError(MSGAUD_operator, errorNoReply, "The replies of agents do not have all rows of a join");
        sentsome.wait(pendingCrit, longestWait());
        block.leave();
        checkAbort();
        block.enter();
    }
    if (interruption)
        throw interruption.getLink();
    if (pending.empty()) {
        allread = true;
        if (doTrace(traceQuirnPackets))
            activity.queryLogCtx().CTXLOG("All read on ruid %x", ruid);
        return;
    }
    if (!pending.front()->result) {
        Packets toSend;
        if (pending.front()->delayed)
            release(*pending.front(), nullptr, toSend);
        block.leave();
        send(toSend);
        getNextUnpacker();
        return;
    }
    const Owned<Record> record = std::move(pending.front());
    pending.pop_front();
    block.leave();
    mu.take(record->result->getCursor(&ctx->queryRowManager()));
}

const void *CRemoteResultAdaptor::nextRow()
{
    if (mergeOrder) {
        static const SmartStepExtra readAhead(SSEFreadAhead);
        bool wasCompleteMatch = true;
        return nextRowGE(RemoteSeek{nullptr, nullptr, 0, 0, readAhead}, wasCompleteMatch);
    }
    CycleScope<OwnCount> timer(totalCycles, timeActivities);
    while (!allread && processed != stopAfter) {
        if (mu) {
            if (const void *row = getRow(*mu)) {
                anyInGroup = true;
                return processRow(row);
            }
            if (mu->atEOF()) // if more rows follow, the reply has groups of its own
                mu.clear();
            // The rows of a reply are a group. An end without rows before it would look like the end of the stream.
            if (meta.isGrouped() && std::exchange(anyInGroup, false))
                return nullptr;
        }
        reload();
    }
    return nullptr;
}

const void *CRemoteResultAdaptor::getRow(IMessageUnpackCursor &cursor)
{
    if (!cursor.isSerialized() || (meta.isFixedSize() && !deserializer))
        return cursor.getNext(int(meta.getFixedSize()));
    Message message = nextMessage(cursor);
    return message ? makeRow(std::move(message.row), message.length) : nullptr;
}

const void *CRemoteResultAdaptor::makeRow(quirnmem::OwnedRow received, unsigned length)
{
    if (!deserializer)
        return received.detach();
    tempRowBuffer.wrap(length, received.get());
    RtlDynamicRowBuilder builder(rowAllocator.get());
    const size32_t size = deserializer->deserialize(builder, rowSource);
    return builder.finish(size);
}

const void *CRemoteResultAdaptor::processRow(const void *taken)
{
    quirnmem::OwnedRow row(taken);
    processed++;
    if (processed > rowLimit || processed > keyedLimit) {
        row.clear();
        limitExceeded(processed <= rowLimit);
    }
    return row.detach();
}

// ---- Rows in order -----------------------------------------------------------------------------------------------

const void *CRemoteResultAdaptor::nextRowGE(const RemoteSeek &seek, bool &wasCompleteMatch)
{
    REQUIRE(mergeOrder);
    CycleScope<OwnCount> timer(totalCycles, timeActivities);
    if (allread || processed == stopAfter)
        return nullptr;
    checkDelayed(&seek);
    if (!merging)
        loadMerger();
    const void *row = merger.next(seek, wasCompleteMatch);
    allread = !row;
    return row && wasCompleteMatch ? processRow(row) : row;
}

/// Waits for the first reply to every request: only then is it known which row comes first.
void CRemoteResultAdaptor::loadMerger()
{
    auto isMissing = [this] {
        LockScope block(pendingCrit);
        REQUIRE(allSent || interruption);
        if (interruption)
            throw interruption.getLink();
        return std::any_of(pending.begin(), pending.end(),
                           [](auto &record) { return !record->result && !record->isContinuation(); });
    };
    while (isMissing())
        getNextUnpacker();
    LockScope block(pendingCrit);
    for (const Owned<Record> &record : pending)
        if (!record->isContinuation())
            merger.add(record.get());
    pending.remove_if([](const Owned<Record> &record) { return !record->isContinuation(); });
    merging = true;
}

/// Sends the request for a continuation that the merge needs next, unless it was sent already.
void CRemoteResultAdaptor::requestContinuation(Record &record, const RemoteSeek &seek)
{
    Packets toSend;
    LockScope block(pendingCrit);
    if (!record.delayed)
        return;
    if (doTrace(traceSmartStepping, traceMax))
        activity.queryLogCtx().CTXLOG("About to send continuation, from doContinuation");
    release(record, &seek, toSend);
    block.leave();
    send(toSend);
}

/// Removes a request whose reply the merge reads from now on.
void CRemoteResultAdaptor::removePending(const Record &record)
{
    LockScope block(pendingCrit);
    auto place = std::find_if(pending.begin(), pending.end(), [&](auto &other) { return other.get() == &record; });
    if (place != pending.end())
        pending.erase(place);
}
