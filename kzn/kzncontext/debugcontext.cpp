/*
 * Lets a debugger hold a run that works on the server and on agents. The server's session waits in
 * its own process. A stop on an agent becomes a question, which is sent again until the answer
 * arrives; onDebugCallback replays that stop in the server's session and returns the server's
 * state, which the agent then takes over. What edges have counted on agents travels with the
 * question that reports the end of a graph. Both sides have to read and write the fields in the
 * same order.
 */
#include "kzn/kzncontext/debugcontext.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzncontext/serverrun.h"
#include "kzn/kznplan/debugging.h"
#include "kzn/kznqueue/agentlogger.h"
#include "kzn/kznqueue/callback.h"
#include "kzn/kznqueue/packet.h"
#include "platform/core/atend.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

// When an agent has stopped, it sends this question: i32 sequence, u8 state; with DebugStateGraphFinished u32 count,
// and for each edge its id and u32 count; u32 debugStateValue, u64 parent activity, u32 channel, the agent's graphs,
// the edge. The answer has the name of the question, followed by the server's state.

// ---- On the server ---------------------------------------------------------------------------------------------

void CQuirnServerDebugContext::debugInitialize(const char *id, const char *name, bool breakAtStart)
{
    // The base is set up first, because the session can be found by its id once it is registered.
    CBaseServerDebugContext::debugInitialize(id, name, breakAtStart);
    queryQuirnDebugSessionManager()->registerDebugId(id, this);
}

void CQuirnServerDebugContext::debugTerminate()
{
    queryQuirnDebugSessionManager()->deregisterDebugId(queryDebugId(), this);
    // debugCounts and debugPrintVariable hold this lock while they use the graph and `ctx`, so
    // neither is still at work once it is obtained.
    LockScope block(commandCrit);
    currentState = DebugStateUnloaded;
    running = false;
    // The exchange reads and clears the count in one step, so no thread is counted twice. With 2
    // waiting threads, it leaves 0 and calls signal(2); with 0, nothing is signalled.
    if (const unsigned count = waitingThreads.exchange(0))
        waiting.signal(count);
}

void CQuirnServerDebugContext::waitForDebugger(DebugState state, IActivityDebugContext *probe)
{
    ctx.setWUState(WUStateDebugPaused);
    {
        // The inner block ends the hold before the state is set to running again, and AtEnd ends
        // it even if the base throws.
        ctx.noteHeld(true);
        const AtEnd end([this] { ctx.noteHeld(false); });
        CBaseServerDebugContext::waitForDebugger(state, probe);
    }
    if (runMode != runAborted) // otherwise its state shows how it ends
        ctx.setWUState(WUStateDebugRunning);
}

/// Activities usually check for the end of their run themselves, but none of them does so during this wait.
bool CQuirnServerDebugContext::onDebuggerTimeout()
{
    endReason.take(ctx.getReasonToWake());
    // If another run has registered the same id, the lookup no longer leads to this session, and
    // waiting for commands would be pointless. A reason from the run itself takes precedence.
    const Owned<IDebuggerContext> session(queryQuirnDebugSessionManager()->lookupDebuggerContext(queryDebugId()));
    if (!endReason && session.get() != this)
        endReason.take(makeErrorf(errorDebugger, "Another run now uses the debug id %s", queryDebugId()));
    return bool(endReason);
}

void CQuirnServerDebugContext::throwEnded()
{
    // The field keeps its own reference, so each further thread that gets here throws the same
    // reason.
    if (endReason)
        throw endReason.getLink();
    CBaseServerDebugContext::throwEnded();
}

void CQuirnServerDebugContext::debugCounts(IXmlWriter *out, unsigned sinceSequence, bool reset)
{
    LockScope block(commandCrit);
    needStopped();
    // The agents' counts have to be merged before the base writes the figures, or the output would
    // lack them.
    if (const Owned<IDebugGraphManager> graph = getCurrentGraph())
        graph->mergeRemoteCounts(this);
    CBaseServerDebugContext::debugCounts(out, sinceSequence, reset);
}

void CQuirnServerDebugContext::debugPrintVariable(IXmlWriter *out, const char *name, const char *type)
{
    LockScope block(commandCrit);
    needStopped();
    out->outputBeginNested("Variables", true);
    // A null `type` selects both groups. With "global", just the Global element is written, and
    // with an unknown type, Variables stays empty.
    auto print = [&](const char *wanted, const char *element, int sequence) {
        if (type && !equalNoCase(type, wanted))
            return;
        out->outputBeginNested(element, true);
        ctx.printResults(out, name, unsigned(sequence));
        out->outputEndNested(element);
    };
    print("temporary", "Temporary", ResultSequenceInternal);
    print("global", "Global", ResultSequenceStored);
    out->outputEndNested("Variables");
}

/// Takes what an agent's edges have counted since its last report.
void CQuirnServerDebugContext::takeCounts(MemoryBuffer &in)
{
    unsigned number, count;
    const char *edgeId;
    // Reads the pairs as writeCounts has appended them. The test comes before the decrement, so 0
    // reads nothing and 2 reads two pairs.
    for (in.read(number); number--;) {
        in.read(edgeId).read(count);
        const Owned<IGlobalEdgeRecord> record(getEdgeRecord(edgeId));
        record->incrementCount(int(count), sequence);
    }
}

IQuirnQueryPacket *CQuirnServerDebugContext::onDebugCallback(const QuirnPacketHeader &header, size32_t length,
                                                             char *data)
{
    MemoryBuffer in;
    in.wrap(length, data);
    int callbackSequence;
    byte stateCode;
    in.read(callbackSequence).read(stateCode);
    const auto state = DebugState(stateCode);

    LockScope block(stateCrit);
    // The counts lie before the other fields, so they have to be read first, or all later reads
    // would start at the wrong place.
    if (state == DebugStateGraphFinished)
        takeCounts(in);
    unsigned stateValue, channel;
    uint64_t parentActivity;
    in.read(stateValue).read(parentActivity).read(channel);
    const Owned<IDebugGraphManager> graph = getCurrentGraph();
    REQUIRE_AS(graph, "currentGraph");
    graph->deserializeProxyGraphs(state, in, reinterpret_cast<const IActivityBase *>(parentActivity), header);
    // The end of a graph is only recorded, and the agent gets its answer without a breakpoint
    // check. For other states, checkBreakpoint may hold this thread, and the agent with it, since
    // the answer is built afterwards. An empty edge id means that the agent had no probe.
    if (state != DebugStateGraphFinished) {
        const char *edgeId;
        in.read(edgeId);
        const Owned<IActivityDebugContext> edge(*edgeId ? graph->lookupActivityByEdgeId(edgeId) : nullptr);
        debugStateValue = stateValue;
        checkBreakpoint(state, edge.get(), nullptr);
    }

    QuirnPacketHeader answerHeader(header);
    answerHeader.activityId = QUIRN_DEBUGCALLBACK;
    answerHeader.retries = 0;
    MemoryBuffer answer(sizeof(answerHeader), &answerHeader);
    StringBuffer id;
    // The agent waits under exactly this name, which both sides form from the sequence number.
    answer.append(getDebugCallbackId(callbackSequence, id).text());
    serialize(answer);
    return createQuirnPacket(answer);
}

// ---- On an agent -----------------------------------------------------------------------------------------------

/// Returns what the server's context and its activity have written into the packet.
static MemoryBuffer queryDebugBlock(const IQuirnQueryPacket &packet)
{
    // The trace starts with a byte of flags, then a byte for the trace level if its flag is set,
    // then the u16 length and the block. The block thus starts at offset 4 with a trace level, and
    // at offset 3 without one.
    MemoryBuffer trace;
    trace.wrap(packet.getTraceLength(), packet.queryTraceInfo());
    byte flags;
    trace.read(flags);
    REQUIRE_AS(flags & LOGGING_DEBUGGERACTIVE, "(*traceInfo & LOGGING_DEBUGGERACTIVE) != 0");
    if (flags & LOGGING_TRACELEVELSET)
        trace.skip(1);
    uint16_t length;
    trace.read(length);
    MemoryBuffer block;
    block.wrap(length, trace.take(length));
    return block;
}

CAgentDebugContext::CAgentDebugContext(const AgentContextLogger &logctx, const IQuirnQueryPacket &packet)
    : CBaseDebugContext(logctx), logctx(logctx), header(packet.queryHeader()), channel(header.channel)
{
    MemoryBuffer block = queryDebugBlock(packet);
    deserialize(block);
    // This follows the context's own state, so deserialize has to come first. The agent only sends
    // the number back with its questions.
    block.read(parentActivity);
}

IQuirnQueryPacket *CAgentDebugContext::onDebugCallback(const QuirnPacketHeader &, size32_t, char *)
{
    throwUnimplemented("onDebugCallback");
}

bool CAgentDebugContext::onDebuggerTimeout() { throwInternalError(); }

/// Writes the counts and forgets them here, as the server has them from now on.
void CAgentDebugContext::writeCounts(MemoryBuffer &out)
{
    // The lock covers both the number and the entries, so that they agree when takeCounts reads
    // them.
    LockScope block(tableCrit);
    out.append(edges.count());
    edges.forEach([&](const char *edgeId, IGlobalEdgeRecord *edge) { out.append(edgeId).append(edge->reset()); });
}

void CAgentDebugContext::waitForDebugger(DebugState state, IActivityDebugContext *probe)
{
    MemoryBuffer question;
    question.append(++debugSequence).append(byte(state));
    if (state == DebugStateGraphFinished)
        writeCounts(question);
    question.append(debugStateValue.load()).append(parentActivity).append(channel);
    const Owned<IDebugGraphManager> graph = getCurrentGraph();
    REQUIRE_AS(graph, "currentGraph");
    graph->serializeProxyGraphs(question);
    // An empty id stands for a stop without an edge.
    question.append(probe ? probe->queryEdgeId() : "");
    ask(question);
}

void CAgentDebugContext::ask(const MemoryBuffer &question)
{
    // The agent looks for an abort every 500 ms, but repeats the question only after 10 steps,
    // which is 5 s.
    constexpr unsigned stepMs = 500, stepsToRepeat = 10;
    constexpr bool outOfBand = true, variable = true;

    StringBuffer id;
    // The callback is registered before the first send, so that even a very quick answer finds it.
    IPendingCallback *const answer = QOQ->notePendingCallback(header, getDebugCallbackId(debugSequence, id).text());
    const AtEnd forget([answer] { QOQ->removePendingCallback(answer); });
    const QuirnPacketHeader callbackHeader(header, QUIRN_DEBUGCALLBACK, 0);
    logctx.beginWait(); // other requests can use this worker's place, above all those of the debugger itself
    const AtEnd endWait([this] { logctx.endWait(); });
    // Step 0 skips the wait and sends at once. Steps 1 to 9 only wait and check, and step 10 sends
    // again.
    for (unsigned step = 0; step == 0 || !answer->wait(stepMs); ++step) {
        if (logctx.isAborted() || shuttingDown || QOQ->isServerLost(header))
            throwError(errorServerAborted, "The debugged request was aborted");
        if (step % stepsToRepeat)
            continue;
        Owned<IMessagePacker> output(QOQ->createOutputStream(callbackHeader, outOfBand, logctx));
        void *row = output->getBuffer(question.length(), variable);
        memcpy(row, question.toByteArray(), question.length());
        output->putBuffer(row, question.length(), variable);
        output->flush();
    }
    // The answer's data is read before `forget` removes the callback at the end of the function.
    deserialize(answer->queryData());
}
