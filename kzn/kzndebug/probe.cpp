/*
 * Passes rows from a source to its target and keeps a record of them that a debugger can read
 * meanwhile. InputProbe is the relay: it takes one stream from the source and offers itself in its
 * place, so getOutputStreams has to run before a read, stop or resetEOF. DebugProbe sends its
 * reads through readRow and passRow, which count a value, put it to the debugger, and then return,
 * skip or end it. debuggerCallback stores values in a ring buffer and looks for a matching
 * breakpoint. Counters, history and breakpoints are shared between threads under crit, and retire
 * empties the last two.
 */
#include "kzn/kzndebug/probe.h"

#include "kzn/kznplan/input.h"
#include "kzn/kznplan/serveractivity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/meta.h"

#include <algorithm>

// ---- What the target sees --------------------------------------------------------------------------------------

InputProbe::InputProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext)
    : in(in), ends(ends), debugContext(debugContext)
{
}

// A source that names itself as its concrete input is real, and the probe then stands in for it.
// If it names another input, the queries in the header are passed through to that one.
bool InputProbe::isConcrete(unsigned idx) const
{
    if (in->queryConcreteInput(idx) != in)
        return false;
    // A source that is its own concrete input has a single one, so a higher index is an error of
    // the caller.
    REQUIRE_AS(idx == 0, "idx==0");
    return true;
}

IStrandJunction *InputProbe::getOutputStreams(IQuirnAgentContext *ctx, unsigned,
                                              UnownedArrayOf<IEngineRowStream> &streams, const StrandOptions *,
                                              bool consumerOrdered, IOrderedCallbackCollection *)
{
    inStream = connectSingleStream(ctx, in, ends.sourceIdx, junction, consumerOrdered);
    streams.append(this);
    return nullptr;
}

void InputProbe::start(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    {
        // Each run counts from 0, while maxRowSize is left alone. The lock is released before the
        // source starts, so a debugger that asks for the counters need not wait for the source.
        LockScope block(crit);
        everStarted = hasStarted = true;
        hasStopped = false;
        rowCount = 0;
    }
    in->start(parentExtractSize, parentExtract, paused);
    startJunction(junction.get());
    REQUIRE_AS(in->queryOutputMeta(), "inMeta");
}

void InputProbe::stop()
{
    {
        LockScope block(crit);
        hasStopped = true;
    }
    inStream->stop();
}

// everStarted and hasStopped keep their values, so the debugger can still see that the edge has
// run. The next start clears hasStopped.
void InputProbe::reset()
{
    {
        LockScope block(crit);
        hasStarted = false;
    }
    in->reset();
    resetJunction(junction.get());
}

// ---- The probe -------------------------------------------------------------------------------------------------

/// Appends the name of the edge, which is the same in all of its instances.
static void appendEdge(const EdgeEnds &ends, StringBuffer &out)
{
    out.appendFormat("%u_%u", ends.sourceId, ends.sourceIdx);
}

// Parts that are 0 are left out: source 5, index 0, iteration 2 and channel 3 give 5_0.2#3, but
// without iteration and channel the id is 5_0. The proxy graph reads the channel from behind the
// '#', so that part has to stay last.
static StringAttr makeEdgeId(const EdgeEnds &ends)
{
    StringBuffer id;
    appendEdge(ends, id);
    if (ends.iteration)
        id.append('.').append(ends.iteration);
    if (ends.channel)
        id.append('#').append(ends.channel);
    return StringAttr(id.text());
}

// Uses the short name, so the probes 5_0#1 and 5_0#2 both add to the record 5_0.
static IGlobalEdgeRecord *getEdgeRecord(const EdgeEnds &ends, IDebuggableContext &debugContext)
{
    StringBuffer id;
    appendEdge(ends, id);
    return debugContext.getEdgeRecord(id.text());
}

// The history gets all of its slots here, and its size is its capacity. With 0, no rows are kept
// but breakpoints still work.
DebugProbe::DebugProbe(IFinalQuirnInput *in, const EdgeEnds &ends, IDebuggableContext *debugContext)
    : InputProbe(in, ends, debugContext), edgeId(makeEdgeId(ends)), edgeRecord(getEdgeRecord(ends, *debugContext)),
      history(debugContext->getDefaultHistoryCapacity())
{
    // Comes last because the probe hands itself out: a breakpoint set during this call needs the
    // finished members.
    debugContext->checkDelayedBreakpoints(this);
}

DebugProbe::~DebugProbe() = default;

void DebugProbe::retire()
{
    // Done before crit is taken, so that a debugger thread which is still inside the probe can get
    // the lock and finish.
    proxyId.withdraw();
    LockScope block(crit);
    // From here on setBreakpoint and setHistoryCapacity do nothing, so the probe stays empty.
    // beforeDispose calls retire again, and then there are no rows or breakpoints left to give up.
    isRetired = true;
    clearHistory();
    for (const auto &breakpoint : breakpoints)
        breakpoint->noteRemoved(this);
    breakpoints.clear();
}

// ---- Rows ------------------------------------------------------------------------------------------------------

const void *DebugProbe::nextRow()
{
    return readRow([this](bool &) { return inStream->nextRow(); });
}

const void *DebugProbe::nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                                  const SmartStepExtra &stepExtra)
{
    const bool expected = wasCompleteMatch; // an input clears the flag, and another row may have to be read
    return readRow([&, this](bool &isCounted) {
        wasCompleteMatch = expected;
        const void *row = inStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra);
        // An incomplete match is passed on without raising rowCount, although the shared edge
        // record does count it.
        isCounted = wasCompleteMatch;
        return row;
    });
}

template <class Read> const void *DebugProbe::readRow(Read read)
{
    // After the end the source is not read again until start or resetEOF clears the flag.
    if (forceEOF)
        return nullptr;
    try {
        const void *row = passRow(read);
        EOGsent = !row;
        noteUse();
        return row;
    } catch (IException *e) {
        // Owns the exception while the debugger is told, so it is released if that call throws as
        // well. detach then passes it on to the reader.
        Owned<IException> failure(e);
        debugContext->checkBreakpoint(DebugStateException, this, e);
        throw failure.detach();
    }
}

/// `read` returns the next value, and whether it counts as a row.
template <class Read> const void *DebugProbe::passRow(Read read)
{
    for (;;) {
        bool isCounted = true;
        quirnmem::OwnedRow row(read(isCounted));
        // Has to come before the breakpoint check, because debuggerCallback uses the new rowCount
        // and forceEOF to fill the history entry and to match breakpoints.
        noteRead(row.get(), isCounted);
        const BreakpointActionMode action = debugContext->checkBreakpoint(DebugStateEdge, this, row.get());
        // The null that ends the stream cannot be skipped, as nothing follows it. It goes on to
        // the tests below and is returned.
        if (action == BreakpointActionSkip && !forceEOF) {
            withhold(row.get(), isCounted, &IHistoryRow::setSkipped);
            continue;
        }
        if (action == BreakpointActionLimit) {
            withhold(row.get(), isCounted, &IHistoryRow::setLimited);
            LockScope block(crit);
            forceEOF = true;
            return nullptr;
        }
        // A null that gets past this test ends a group of which nothing was sent, so the loop
        // reads on. Example with groups: of a, b, null, c the debugger skips a and b. EOGsent is
        // still true from start, so the null is dropped and the reader gets c first.
        if (row || forceEOF || !EOGsent)
            return row.detach();
    }
}

void DebugProbe::noteRead(const void *row, bool isCounted)
{
    LockScope block(crit);
    if (!row) { // readers of an input without groups do not ask for a second one
        // With groups, one null ends a group and a second one directly after it ends the stream.
        // Without groups the first null is already the end.
        forceEOF = EOGseen || !hasGroups(*in);
        EOGseen = true;
        return;
    }
    EOGseen = false;
    if (isCounted) {
        maxRowSize = std::max(maxRowSize, queryOutputMeta()->getRecordSize(row));
        ++rowCount;
    }
    edgeRecord->incrementCount(1, debugContext->querySequence());
}

// Takes back the counts that noteRead made for this value; a null had none. The mark goes on entry
// 0, so the value has to be the last one that was recorded. maxRowSize keeps the size of a
// withheld row.
void DebugProbe::withhold(const void *row, bool isCounted, void (IHistoryRow::*mark)())
{
    LockScope block(crit);
    if (historySize)
        (queryHistoryRow(0)->*mark)();
    if (!row)
        return;
    edgeRecord->incrementCount(-1, debugContext->querySequence());
    rowCount -= isCounted;
}

void DebugProbe::noteUse()
{
    const unsigned sequence = debugContext->querySequence();
    ends.sourceAct->updateTimes(sequence);
    ends.targetAct->updateTimes(sequence);
}

void DebugProbe::start(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    EOGseen = false;
    EOGsent = true;
    {
        LockScope block(crit);
        forceEOF = false;
        // InputProbe::start sets hasStarted, so this test has to run before it. Adding 0 gives the
        // edge record the current sequence before a row has passed; a restart without a reset
        // leaves it alone.
        if (!hasStarted) {
            lastSequence = debugContext->querySequence();
            edgeRecord->incrementCount(0, lastSequence);
        }
    }
    InputProbe::start(parentExtractSize, parentExtract, paused);
}

void DebugProbe::stop()
{
    InputProbe::stop();
    noteUse();
}

void DebugProbe::reset()
{
    InputProbe::reset();
    noteUse();
}

void DebugProbe::resetEOF()
{
    EOGseen = false;
    EOGsent = true;
    {
        LockScope block(crit);
        forceEOF = false;
    }
    InputProbe::resetEOF();
}

// ---- The history -----------------------------------------------------------------------------------------------

IBreakpointInfo *DebugProbe::debuggerCallback(unsigned sequence, const void *row)
{
    LockScope block(crit);
    lastSequence = sequence;
    if (!history.empty()) {
        HistoryRow &slot = history[nextHistorySlot];
        // Holds the row that is being overwritten and releases it at the end of the block.
        // Assigning a new HistoryRow clears the marks of the old entry.
        quirnmem::OwnedRow before(slot.row);
        slot = HistoryRow();
        // The history needs a link of its own, since passRow gives its link to the reader or drops
        // it.
        quirnmem::linkRow(row);
        slot.row = row;
        slot.sequence = sequence;
        slot.rowCount = rowCount;
        if (!row)
            forceEOF ? slot.setEof() : slot.setEog();
        historySize = std::min<unsigned>(historySize + 1, queryHistoryCapacity());
        nextHistorySlot = (nextHistorySlot + 1) % queryHistoryCapacity();
    }
    // The breakpoint that was set first wins, and the caller receives a link that it has to
    // release.
    for (const auto &breakpoint : breakpoints)
        if (breakpoint->matches(row, forceEOF, rowCount, queryOutputMeta()))
            return breakpoint.getLink();
    return nullptr;
}

/// Returns a row of the history. The newest row is 0.
IHistoryRow *DebugProbe::queryHistoryRow(unsigned idx) const
{
    REQUIRE_AS(idx < historySize, "idx < historySize");
    const unsigned capacity = queryHistoryCapacity();
    // nextHistorySlot is one past the newest row, and adding the capacity keeps the difference
    // from going below 0. With capacity 4 and next slot 1, row 0 is in slot 0 and row 1 in slot 3.
    return &history[(nextHistorySlot + capacity - 1 - idx) % capacity];
}

/// Keeps as many of the newest rows as fit.
void DebugProbe::setHistoryCapacity(unsigned capacity)
{
    LockScope block(crit);
    if (capacity == queryHistoryCapacity() || isRetired)
        return;
    std::vector<HistoryRow> kept;
    // Copies from old to new, so the kept rows begin at slot 0. Going from 8 full slots to 3
    // copies rows 2, 1 and 0, and the next slot is 0; going to 16 copies all 8, and the next slot
    // is 8.
    for (unsigned idx = std::min(capacity, historySize); idx--;) {
        HistoryRow &entry = static_cast<HistoryRow &>(*queryHistoryRow(idx));
        kept.push_back(entry);
        // The copy now owns the row. Without this, clearHistory would release a row that is still
        // in use.
        entry.row = nullptr;
    }
    const auto numKept = unsigned(kept.size());
    kept.resize(capacity);
    clearHistory();
    history.swap(kept);
    historySize = numKept;
    nextHistorySlot = numKept == capacity ? 0 : numKept;
}

void DebugProbe::clearHistory()
{
    // retire and setHistoryCapacity already hold crit here, so the same thread has to be able to
    // take it twice. The slots remain, and with them the capacity.
    LockScope block(crit);
    for (HistoryRow &entry : history)
        quirnmem::OwnedRow(std::exchange(entry.row, nullptr));
    historySize = nextHistorySlot = 0;
}

// ---- What the debugger asks ------------------------------------------------------------------------------------

unsigned DebugProbe::queryLastSequence()
{
    LockScope block(crit);
    return lastSequence;
}

/// Returns the probe on the edge into the source.
IActivityDebugContext *DebugProbe::queryInputActivity() const
{
    // Begins at the source and not at this probe, which would otherwise find itself. Where there
    // is no probe, it goes on through input 0 of the activity, and it gives null when the inputs
    // run out.
    for (IFinalQuirnInput *input = in; input;) {
        IFinalQuirnInput *concrete = input->queryConcreteInput(0);
        if (auto *probe = dynamic_cast<IActivityDebugContext *>(concrete))
            return probe;
        const IQuirnServerActivity *activity = concrete->queryActivity();
        input = activity ? activity->queryInput(0) : nullptr;
    }
    return nullptr;
}

static void writeText(IXmlWriter &out, const char *name, const char *text)
{
    out.outputString(unsigned(strlen(text)), text, name);
}

void DebugProbe::beginEdge(IXmlWriter &out) const
{
    out.outputBeginNested("edge", true);
    writeText(out, "@edgeId", edgeId.get());
}

void DebugProbe::writeRow(IXmlWriter &out, const IHistoryRow &entry) const
{
    out.outputBeginNested("Row", true);
    out.outputInt(entry.querySequence(), 4, "@seq");
    const std::pair<bool, const char *> flags[] = {{entry.wasSkipped(), "@skip"},
                                                   {entry.wasLimited(), "@limit"},
                                                   {entry.wasEof(), "@eof"},
                                                   {entry.wasEog(), "@eog"}};
    for (auto [isSet, name] : flags)
        if (isSet)
            out.outputBool(true, name);
    // The end of a group or stream has no row, so its entry shows just the sequence and the marks.
    if (auto row = static_cast<const byte *>(entry.queryRow())) {
        IOutputMetaData &meta = *queryOutputMeta();
        out.outputInt(entry.queryRowCount(), 4, "@count");
        out.outputInt(meta.getRecordSize(row), 4, "@size");
        meta.toXML(row, out);
    }
    out.outputEndNested("Row");
}

/// Prints the wanted rows, beginning with the oldest.
void DebugProbe::printEdge(IXmlWriter *out, unsigned startRow, unsigned numRows)
{
    LockScope block(crit);
    beginEdge(*out);
    // startRow counts back from the newest row. With 10 rows, startRow 2 and numRows 3 print rows
    // 4, 3 and 2. Limiting numRows before the addition keeps a huge value from overflowing.
    if (startRow < historySize)
        for (unsigned end = startRow + std::min(numRows, historySize - startRow); end-- > startRow;)
            writeRow(*out, *queryHistoryRow(end));
    out->outputEndNested("edge");
}

void DebugProbe::searchHistories(IXmlWriter *out, IRowMatcher *matcher, bool fullRows)
{
    LockScope block(crit);
    if (!historySize || !matcher->canMatchAny(queryOutputMeta()))
        return;
    bool isFirst = true;
    // Goes from the newest row to the oldest, unlike printEdge. The matcher takes the place of the
    // XML writer and sees each row's fields, so it has to be reset for every row.
    for (unsigned idx = 0; idx < historySize; ++idx) {
        const IHistoryRow &entry = *queryHistoryRow(idx);
        if (!entry.queryRow())
            continue;
        matcher->reset();
        queryOutputMeta()->toXML(static_cast<const byte *>(entry.queryRow()), *matcher);
        if (!matcher->matched())
            continue;
        // The element is opened at the first match, so an edge without matches writes nothing.
        if (std::exchange(isFirst, false))
            beginEdge(*out);
        if (fullRows) {
            writeRow(*out, entry);
            continue;
        }
        out->outputBeginNested("Row", true);
        out->outputInt(entry.querySequence(), 4, "@sequence");
        out->outputInt(entry.queryRowCount(), 4, "@count");
        out->outputEndNested("Row");
    }
    if (!isFirst)
        out->outputEndNested("edge");
}

void DebugProbe::getXGMML(IXmlWriter *out)
{
    LockScope block(crit);
    out->outputBeginNested("edge", false);
    ends.sourceAct->outputId(out, "@source");
    ends.targetAct->outputId(out, "@target");
    writeText(*out, "@id", edgeId.get());
    auto attribute = [out](const char *name, int64_t value) {
        out->outputBeginNested("att", false);
        writeText(*out, "@name", name);
        out->outputInt(value, 4, "@value");
        out->outputEndNested("att");
    };
    if (ends.sourceIdx)
        attribute("_sourceIndex", ends.sourceIdx);
    attribute("count", rowCount);
    attribute("maxRowSize", maxRowSize);
    attribute("_quirnStarted", everStarted);
    attribute("_started", hasStarted);
    attribute("_stopped", hasStopped);
    attribute("_eofSeen", forceEOF);
    if (!breakpoints.empty())
        attribute("_breakpoints", int64_t(breakpoints.size()));
    out->outputEndNested("edge");
}

// ---- Breakpoints -----------------------------------------------------------------------------------------------

void DebugProbe::setBreakpoint(IBreakpointInfo &breakpoint)
{
    LockScope block(crit);
    auto isSame = [&](const auto &other) { return other.get() == &breakpoint; };
    // A breakpoint is held once at most, and one that cannot apply to this row layout is ignored
    // without an error.
    if (isRetired || std::any_of(breakpoints.begin(), breakpoints.end(), isSame) ||
        !breakpoint.canApply(queryOutputMeta()))
        return;
    breakpoints.emplace_back(&breakpoint);
    breakpoint.noteSet(this);
}

void DebugProbe::removeBreakpoint(IBreakpointInfo &breakpoint)
{
    LockScope block(crit);
    // Drops the probe's link while the breakpoint is still needed below, so the caller must hold a
    // link of its own.
    std::erase_if(breakpoints, [&](const auto &other) { return other.get() == &breakpoint; });
    breakpoint.noteRemoved(this);
}
