// The commands of a debugger, and how a run waits for them.

#include "platform/core/error.h"
#include "platform/debugger/debuggerbases.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"

// Leaves the attribute out if the text is null, which writeStatus() uses for the edge of a running
// query.
static void writeGivenText(IXmlWriter &out, const char *name, const char *text)
{
    if (text)
        out.outputString(unsigned(strlen(text)), text, name);
}

// An empty attribute counts as a missing one. Where an empty text has a meaning of its own, as for
// "@value", the attribute is read directly.
static const char *textOf(const IPropertyTree &attributes, const char *name, const char *otherwise = nullptr)
{
    const char *text = attributes.queryAttribute(name);
    return text && *text ? text : otherwise;
}

static const char *stateText(DebugState state)
{
    switch (state) {
    case DebugStateReady:
        return "ready";
    case DebugStateGraphCreate:
        return "graph create";
    case DebugStateGraphStart:
        return "graph start";
    case DebugStateGraphEnd:
        return "graph end";
    case DebugStateGraphAbort:
        return "graph abort";
    case DebugStateEdge:
        return "edge";
    case DebugStateLimit:
        return "limit";
    case DebugStateException:
        return "exception";
    case DebugStateFailed:
        return "failed";
    case DebugStateFinished:
        return "finished";
    case DebugStateRunning:
        return "running";
    case DebugStateUnloaded:
        return "unloaded";
    case DebugStateGraphFinished:
        return "graph finished";
    }
    return "unknown";
}

CBaseServerDebugContext::CBaseServerDebugContext(const IContextLogger &logger, IPropertyTree *takenGraphs)
    : CBaseDebugContext(logger), graphs(takenGraphs)
{
}

CBaseServerDebugContext::~CBaseServerDebugContext() = default;

void CBaseServerDebugContext::debugInitialize(const char *id, const char *name, bool breakAtStart)
{
    debugId.set(id);
    queryName.set(name);
    if (breakAtStart)
        runMode = runToAny;
}

// ---- Waiting ---------------------------------------------------------------------------------------------------

void CBaseServerDebugContext::waitForDebugger(DebugState, IActivityDebugContext *probe)
{
    // The wait is cut into steps of one second, so that a thread without a debugger can ask
    // onDebuggerTimeout() whether to give up, and notices when the query is unloaded.
    static constexpr unsigned stepMs = 1000;
    {
        // writeStatus() reads the edge under the same lock from the thread that executes a
        // command.
        LockScope block(tableCrit);
        currentEdge.set(probe ? probe->queryEdgeId() : nullptr);
    }
    // The thread is counted before `running` becomes false. From then on needStopped() lets
    // commands through, and goOn() must find this thread in the count to signal it.
    ++waitingThreads;
    running = false;
    while (!waiting.wait(stepMs)) {
        // Waiting goes on while the query is loaded and onDebuggerTimeout() returns false.
        // Otherwise the run is aborted.
        if (currentState != DebugStateUnloaded && !onDebuggerTimeout())
            continue;
        runMode = runAborted;
        unsigned count = waitingThreads;
        // Takes this thread out of the count, so that goOn() does not signal for it. A failed
        // exchange reloads `count`, and the loop ends without a change if it has become 0.
        while (count && !waitingThreads.compare_exchange_weak(count, count - 1)) {
        }
        // That signal was meant for this thread, too. If it were left in the semaphore, a later
        // wait would end at once.
        if (!count) // another thread has signalled, and set the count to 0
            waiting.wait();
        break;
    }
    // After unloading, `running` stays false, and needStopped() reports the end of the query
    // instead.
    if (currentState != DebugStateUnloaded)
        running = true;
}

/// Continues the run, and returns the place from which it continues.
void CBaseServerDebugContext::goOn(IXmlWriter &out)
{
    // Set before the status is written, so that the answer already says that the query runs. If no
    // thread waits, the flag keeps its value.
    if (waitingThreads)
        running = true;
    // The status comes before the signal, because the woken threads may change state and sequence
    // at once.
    writeStatus(out, false);
    // Taking the whole count in one step gives each counted thread exactly one signal, even if one
    // of them times out at the same moment.
    if (unsigned count = waitingThreads.exchange(0))
        waiting.signal(count);
}

void CBaseServerDebugContext::needStopped() const
{
    // This test comes first, because an unloaded query may not be running either and would pass
    // the second one.
    if (currentState == DebugStateUnloaded)
        throwError(errorDebugger, "Query has ended");
    if (running)
        throwError(errorDebugger, "Command not available while query is running");
}

// ---- Commands --------------------------------------------------------------------------------------------------

struct CBaseServerDebugContext::Command
{
    const char *name;
    void (CBaseServerDebugContext::*run)(const IPropertyTree &, IXmlWriter &);
    // If true, doCommand() refuses the command while the query is running.
    bool needsStop;
};

// The status, pause and quit commands also work during a run. Names are compared without regard to
// case.
const CBaseServerDebugContext::Command CBaseServerDebugContext::commands[] = {
    {"status", &CBaseServerDebugContext::doStatus, false},
    {"run", &CBaseServerDebugContext::doRun, true},
    {"pause", &CBaseServerDebugContext::doPause, false},
    {"quit", &CBaseServerDebugContext::doQuit, false},
    {"addBreakpoint", &CBaseServerDebugContext::doAddBreakpoint, true},
    {"removeBreakpoint", &CBaseServerDebugContext::doRemoveBreakpoint, true},
    {"breakpoints", &CBaseServerDebugContext::doBreakpoints, true},
    {"edge", &CBaseServerDebugContext::doEdge, true},
    {"search", &CBaseServerDebugContext::doSearch, true},
    {"history", &CBaseServerDebugContext::doHistory, true},
    {"graph", &CBaseServerDebugContext::doGraph, true},
    {"childGraph", &CBaseServerDebugContext::doChildGraph, true},
    {"counts", &CBaseServerDebugContext::doCounts, true},
    {"variables", &CBaseServerDebugContext::doVariables, true},
};

void CBaseServerDebugContext::doCommand(const char *name, const IPropertyTree &attributes, IXmlWriter &out)
{
    // Commands are executed one after the other. Several of them take tableCrit while they hold
    // this lock, so code that holds tableCrit must not call doCommand().
    LockScope block(commandCrit);
    for (const Command &command : commands) {
        if (!equalNoCase(command.name, name))
            continue;
        if (command.needsStop)
            needStopped();
        (this->*command.run)(attributes, out);
        return;
    }
    throwErrorf(errorDebugger, "Unknown debug command %s", name);
}

void CDebugCommandHandler::doDebugCommand(IPropertyTree *command, IDebuggerContext *context, IXmlWriter &out)
{
    // Drops a namespace prefix, so "debug:run" executes "run".
    const char *name = command->queryName(), *colon = strchr(name, ':');
    context->doCommand(colon ? colon + 1 : name, *command, out);
}

void CBaseServerDebugContext::writeStatus(IXmlWriter &out, bool withDetails)
{
    out.outputBeginNested("Debug", true);
    writeGivenText(out, "@state", stateText(currentState));
    out.outputUInt(sequence, 4, "@sequence");
    out.outputBool(running, "@running");
    if (withDetails) {
        LockScope block(tableCrit);
        // While the query runs, currentEdge is only the place of an earlier stop, so it is left
        // out.
        writeGivenText(out, "@edgeId", running ? nullptr : currentEdge.get());
        writeGivenText(out, "@queryName", queryName.get());
    }
    out.outputEndNested("Debug");
}

void CBaseServerDebugContext::doStatus(const IPropertyTree &, IXmlWriter &out) { writeStatus(out, true); }

void CBaseServerDebugContext::doRun(const IPropertyTree &attributes, IXmlWriter &out)
{
    const char *until = textOf(attributes, "@until", "end");
    // runAborted cannot be asked for here, so it serves as the mark for an unknown word.
    RunMode mode = equalNoCase(until, "end")     ? runToEnd
                   : equalNoCase(until, "edge")  ? runToEdge
                   : equalNoCase(until, "graph") ? runToGraph
                                                 : runAborted;
    if (mode == runAborted)
        throwErrorf(errorDebugger, "Cannot run until %s: use end, edge or graph", until);
    const char *edgeId = textOf(attributes, "@edgeId", "");
    // All checks come before the first change, so a refused command leaves the earlier settings
    // alone.
    if (strlen(edgeId) > longestEdgeId)
        throwError(errorDebugger, "The id of the edge is too long");
    {
        LockScope block(tableCrit);
        // Without "@edgeId" this stores an empty text, which replaces the edge of an earlier run
        // command.
        runToEdgeId.set(edgeId);
    }
    stopAtExceptions = attributes.readBool("@exceptions");
    // The mode, the edge and the exception flag must be in place before goOn() wakes the waiting
    // threads.
    runMode = mode;
    goOn(out);
}

// Asks the run to stop, but does not wait until it has, so the status may still say that it is
// running.
void CBaseServerDebugContext::doPause(const IPropertyTree &, IXmlWriter &out)
{
    {
        LockScope block(tableCrit);
        runToEdgeId.clear();
    }
    // Switches to runToEdge unless the run is aborted. A plain assignment could overwrite an abort
    // that another thread sets in between. A failed exchange loads the new mode, which is then
    // tested again.
    for (RunMode mode = runMode; mode != runAborted && !runMode.compare_exchange_weak(mode, runToEdge);) {
    }
    writeStatus(out, false);
}

void CBaseServerDebugContext::doQuit(const IPropertyTree &, IXmlWriter &out)
{
    // Set before the threads are woken, so that they find the abort. If none is waiting, goOn()
    // only writes the status, and the mode stays set for the threads that run.
    runMode = runAborted;
    goOn(out);
}

// ---- Breakpoints -----------------------------------------------------------------------------------------------

static IRowMatcher *createMatcher(const IPropertyTree &attributes)
{
    const char *value = attributes.queryAttribute("@value"); // may be an empty text
    const char *field = textOf(attributes, "@field"), *condition = textOf(attributes, "@condition");
    // Without this error, a forgotten value would give no matcher, and a breakpoint would then
    // apply to rows of any content.
    if (!value && (field || condition))
        throwErrorf(errorDebugger, "%s needs a value; value='' stands for an empty text", field ? field : condition);
    if (!value)
        return nullptr;
    return createRowMatcher(field, parseRowMatchKind(condition ? condition : "equals"), value,
                            attributes.readBool("@ignoreCase"));
}

void CBaseServerDebugContext::doAddBreakpoint(const IPropertyTree &attributes, IXmlWriter &out)
{
    // The matcher and the action are parsed before anything is added, so an error in them leaves
    // the breakpoints unchanged.
    Owned<IRowMatcher> matcher(createMatcher(attributes));
    BreakpointActionMode action = parseBreakpointAction(textOf(attributes, "@action", "break"));
    Owned<IBreakpointInfo> breakpoint(new CBreakpointInfo(textOf(attributes, "@edgeId"), action, matcher.get(),
                                                          unsigned(attributes.readInt("@fromRow")),
                                                          attributes.readBool("@atEnd")));
    addBreakpoint(breakpoint.getLink());
    LockScope block(tableCrit);
    out.outputBeginNested("Breakpoint", true);
    // Returns the position in the table, which removeBreakpoint and breakpoints take as "@idx".
    out.outputUInt(findBreakpoint(*breakpoint), 4, "@idx");
    out.outputEndNested("Breakpoint");
}

void CBaseServerDebugContext::doRemoveBreakpoint(const IPropertyTree &attributes, IXmlWriter &out)
{
    const char *wanted = textOf(attributes, "@idx");
    // Without an index, all breakpoints are removed.
    const bool all = !wanted;
    char *end = nullptr;
    const unsigned long idx = all ? 0 : strtoul(wanted, &end, 10);
    std::vector<Linked<IBreakpointInfo>> removed;
    {
        LockScope block(tableCrit);
        // A character left after the number, as in "2x", is refused. "-1" becomes a huge unsigned
        // number and fails the comparison with the length.
        if (!all && (*end || idx >= breakpoints.length()))
            throwErrorf(errorDebugger, "No breakpoint %s", wanted);
        // Only collects the breakpoints. Removing them here would change the array during the
        // loop.
        for (unsigned i = 0; i < breakpoints.length(); ++i)
            if (all || i == idx)
                removed.emplace_back(breakpoints.item(i));
    }
    // Works on the objects and not on their indexes, which could shift with each removal. The
    // links in `removed` keep the objects alive until the end, and tableCrit is free again.
    for (const auto &breakpoint : removed)
        removeBreakpoint(*breakpoint);
    writeStatus(out, false);
}

void CBaseServerDebugContext::doBreakpoints(const IPropertyTree &attributes, IXmlWriter &out)
{
    LockScope block(tableCrit);
    bool all = !textOf(attributes, "@idx");
    auto idx = unsigned(attributes.readInt("@idx"));
    out.outputBeginNested("Breakpoints", true);
    // An index that does not exist gives an empty list and no error.
    for (unsigned i = 0; i < breakpoints.length(); ++i) {
        if (!all && i != idx)
            continue;
        out.outputBeginNested("Breakpoint", true);
        out.outputUInt(i, 4, "@idx");
        breakpoints.item(i)->describe(out);
        out.outputEndNested("Breakpoint");
    }
    out.outputEndNested("Breakpoints");
}

// ---- Edges and graphs ------------------------------------------------------------------------------------------

Owned<IDebugGraphManager> CBaseServerDebugContext::needGraph() const
{
    // The caller gets its own reference, so the graph stays alive during the command even if the
    // run moves on to another one.
    Owned<IDebugGraphManager> graph = getCurrentGraph();
    if (!graph)
        throwError(errorDebugger, "No graph is active");
    return graph;
}

Owned<IActivityDebugContext> CBaseServerDebugContext::needEdge(const IPropertyTree &attributes) const
{
    const char *edgeId = textOf(attributes, "@edgeId", "");
    Owned<IActivityDebugContext> edge(needGraph()->lookupActivityByEdgeId(edgeId));
    if (!edge)
        throwErrorf(errorDebugger, "No edge %s", edgeId);
    return edge;
}

void CBaseServerDebugContext::doEdge(const IPropertyTree &attributes, IXmlWriter &out)
{
    // The temporary reference from needEdge() lasts until the end of the whole statement, so the
    // edge exists while it is printed. Ten rows are the default.
    needEdge(attributes)
        ->printEdge(&out, unsigned(attributes.readInt("@startRow")), unsigned(attributes.readInt("@numRows", 10)));
}

void CBaseServerDebugContext::doSearch(const IPropertyTree &attributes, IXmlWriter &out)
{
    Owned<IRowMatcher> matcher(createMatcher(attributes));
    // Here the matcher is required, while a breakpoint can do without one.
    if (!matcher)
        throwError(errorDebugger, "A search needs a value");
    out.outputBeginNested("Search", true);
    needGraph()->searchHistories(&out, matcher.get(), attributes.readBool("@fullRows"));
    out.outputEndNested("Search");
}

void CBaseServerDebugContext::doHistory(const IPropertyTree &attributes, IXmlWriter &out)
{
    static constexpr int mostRows = 100000; // for each edge
    // Without "@rows", the capacity that was last set for all edges is used.
    int rows = attributes.readInt("@rows", int(historyCapacity));
    // Negative numbers must be refused before the conversion to unsigned, which would turn -1 into
    // 4294967295.
    if (rows < 0 || rows > mostRows)
        throwErrorf(errorDebugger, "A history can have 0 to %d rows, not %d", mostRows, rows);
    // With an edge, only its history changes, and the general capacity stays as it is.
    if (textOf(attributes, "@edgeId")) {
        needEdge(attributes)->setHistoryCapacity(unsigned(rows));
    } else {
        // Kept as the new general capacity, and also given to the current graph if there is one.
        historyCapacity = unsigned(rows);
        if (Owned<IDebugGraphManager> graph = getCurrentGraph())
            graph->setHistoryCapacity(unsigned(rows));
    }
    writeStatus(out, false);
}

/// Returns the graph that is executing, with its counts. Other graphs are returned as they were compiled.
void CBaseServerDebugContext::doGraph(const IPropertyTree &attributes, IXmlWriter &out)
{
    const char *name = textOf(attributes, "@name");
    // Within this method, the name hides the flag `running` that other methods use.
    Owned<IDebugGraphManager> running = getCurrentGraph();
    // Without a name, the executing graph is meant.
    if (running && (!name || equalNoCase(name, running->queryGraphName()))) {
        running->getXGMML(&out, unsigned(attributes.readInt("@sequence")));
        return;
    }
    // Reached if no graph is executing or another one is wanted. Without a name, the first
    // compiled graph is returned.
    for (IPropertyTree &graph : eachMatch(*graphs, "*")) {
        const char *id = graph.queryAttribute("@id");
        // The "@name" of a graph is compared only if it has no "@id".
        if (name && !equalNoCase(name, id ? id : graph.queryAttribute("@name")))
            continue;
        StringBuffer text;
        out.outputQuoted(toXML(&graph, text).text());
        return;
    }
    throwErrorf(errorDebugger, "No graph %s", name ? name : "");
}

void CBaseServerDebugContext::doChildGraph(const IPropertyTree &attributes, IXmlWriter &out)
{
    Owned<IDebugGraphManager> whole = needGraph();
    // findChildGraph() is called through CBaseDebugGraphManager, so a graph manager of another
    // class ends in the same error as an unknown name. `whole` keeps the object alive while the
    // plain pointer is in use.
    auto *graph = dynamic_cast<CBaseDebugGraphManager *>(whole.get());
    const char *name = textOf(attributes, "@name", "");
    Owned<IDebugGraphManager> child(graph ? graph->findChildGraph(name) : nullptr);
    if (!child)
        throwErrorf(errorDebugger, "No child graph %s", name);
    child->outputChildGraph(&out, unsigned(attributes.readInt("@sequence")));
}

void CBaseServerDebugContext::doCounts(const IPropertyTree &attributes, IXmlWriter &out)
{
    out.outputBeginNested("Counts", true);
    debugCounts(&out, unsigned(attributes.readInt("@since")), attributes.readBool("@reset"));
    out.outputEndNested("Counts");
}

void CBaseServerDebugContext::doVariables(const IPropertyTree &attributes, IXmlWriter &out)
{
    // A missing or empty attribute is passed on as null.
    debugPrintVariable(&out, textOf(attributes, "@name"), textOf(attributes, "@type"));
}
