#include "platform/workunit/handle.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/formats/xmlname.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/conversions.h"
#include "platform/store/catalogue.h"
#include "platform/tree/xml.h"
#include "platform/workunit/results.h"
#include "platform/workunit/statistics.h"
#include "platform/workunit/workflow.h"

namespace {
const IPropertyTree *findOption(const IPropertyTree &workunit, const char *name)
{
    const IPropertyTree *options = workunit.queryChildNamed("Options");
    if (!options)
        return nullptr;
    if (const IPropertyTree *exact = options->findChild("Option", "@name", name))
        return exact;
    for (const IPropertyTree &option : eachMatch(options, "Option"))
        if (equalNoCase(option.queryAttribute("@name"), name))
            return &option;
    return nullptr;
}

/// The graphs of a workunit never change, so this reads its element without a lock.
class Graph final : public CInterfaceOf<IWorkUnitGraph>
{
public:
    Graph(WorkUnitState &state, IPropertyTree &graph)
        : state(&state), graph(&graph), name(graph.queryAttribute("@name"))
    {
    }
    const char *queryName() const override { return name.get(); }
    unsigned getWfid() const override
    {
        const IPropertyTree *tree = graph->queryChildNamed("graph");
        return tree ? unsigned(tree->readInt("@wfid")) : 0;
    }
    IPropertyTree *getTree(bool withStatistics) const override
    {
        Linked<IPropertyTree> tree(graph->queryChildNamed("graph"));
        if (!tree || !withStatistics)
            return tree.detach();
        Owned<IPropertyTree> statistics(state->getGraphStatistics(name.get()));
        if (!statistics)
            return tree.detach();
        Owned<IPropertyTree> extended(copyPTree(tree.get()));
        extended->addChild("Statistics", statistics.detach());
        return extended.detach();
    }

private:
    Linked<WorkUnitState> state;
    Linked<IPropertyTree> graph;
    StringAttr name;
};

const char *graphTypeText(WUGraphType) { return "activities"; }
} // namespace

// ---- Reading

const char *WorkUnitHandle::text(const char *attribute) const
{
    WorkUnitReading workunit(*state);
    return state->keepText(workunit->queryAttribute(attribute));
}

StringBuffer &WorkUnitHandle::getClusterName(StringBuffer &out) const
{
    WorkUnitReading workunit(*state);
    return out.append(workunit->queryAttribute("@cluster"));
}

WUState WorkUnitHandle::getState() const
{
    WorkUnitReading workunit(*state);
    return WUState(workunit->readInt("@state"));
}

unsigned WorkUnitHandle::getCodeVersion() const
{
    WorkUnitReading workunit(*state);
    return unsigned(workunit->readInt("@codeVersion"));
}

template <class T>
T WorkUnitHandle::readOption(const char *name, T dft, T (IPropertyTree::*read)(const char *, T) const) const
{
    WorkUnitReading workunit(*state);
    const IPropertyTree *option = findOption(*workunit, name);
    return option ? (option->*read)("@value", dft) : dft;
}
bool WorkUnitHandle::hasOption(const char *name) const
{
    WorkUnitReading workunit(*state);
    return findOption(*workunit, name) != nullptr;
}
int WorkUnitHandle::getOptionInt(const char *name, int dft) const
{
    return readOption(name, dft, &IPropertyTree::readInt);
}
int64_t WorkUnitHandle::getOptionInt64(const char *name, int64_t dft) const
{
    return readOption(name, dft, &IPropertyTree::readInt64);
}
bool WorkUnitHandle::getOptionBool(const char *name, bool dft) const
{
    return readOption(name, dft, &IPropertyTree::readBool);
}
StringBuffer &WorkUnitHandle::getOption(const char *name, StringBuffer &out) const
{
    WorkUnitReading workunit(*state);
    if (const IPropertyTree *option = findOption(*workunit, name))
        out.append(option->queryAttribute("@value"));
    return out;
}
void WorkUnitHandle::getOptions(StringArray &names, StringArray &values) const
{
    WorkUnitReading workunit(*state);
    for (const IPropertyTree &option : eachMatch(*workunit, "Options/Option")) {
        const char *value = option.queryAttribute("@value");
        names.append(option.queryAttribute("@name"));
        values.append(value ? value : "");
    }
}

int WorkUnitHandle::getApplicationInt(const char *application, const char *name, int dft) const
{
    WorkUnitReading workunit(*state);
    const IPropertyTree *values = workunit->findChild("Application", "@name", application);
    StringBuffer attribute("@");
    const char *value = values ? values->queryAttribute(attribute.append(name).text()) : nullptr;
    return value && *value ? int(rtlStrToInt8(size32_t(strlen(value)), value)) : dft;
}

IPropertyTree *WorkUnitHandle::queryWorkflowTree() const
{
    WorkUnitReading workunit(*state);
    return workunit->queryChildNamed("Workflow");
}

unsigned WorkUnitHandle::numGraphs(WUGraphType type) const
{
    WorkUnitReading workunit(*state);
    unsigned count = 0;
    for (const IPropertyTree &graph : eachMatch(*workunit, "Graphs/Graph"))
        count += equalNoCase(graph.queryAttribute("@type"), graphTypeText(type));
    return count;
}
IWorkUnitGraph *WorkUnitHandle::getGraph(unsigned idx, WUGraphType type) const
{
    WorkUnitReading workunit(*state);
    for (IPropertyTree &graph : eachMatch(*workunit, "Graphs/Graph"))
        if (equalNoCase(graph.queryAttribute("@type"), graphTypeText(type)) && idx-- == 0)
            return new Graph(*state, graph);
    REQUIRE(!"a graph of that number");
    return nullptr;
}

IWorkUnitResult *WorkUnitHandle::getResult(const char *name, int sequence) const
{
    return state->getResult(name, sequence);
}

IWorkUnitResult *WorkUnitHandle::findResult(const char *name) const
{
    Owned<IPropertyTree> results(state->getResults());
    int sequence = -1;
    if (results) {
        WorkUnitReading reading(*state); // avoids copying the results of a workunit in memory
        for (const IPropertyTree &result : eachMatch(*results, "Result")) {
            const char *itsName = result.queryAttribute("@name");
            if (sequence < 0 && itsName && !strcmp(itsName, name))
                sequence = result.readInt("@seq");
        }
    }
    return sequence < 0 ? nullptr : state->getResult(name, sequence);
}

StringBuffer &WorkUnitHandle::getParameters(StringBuffer &out) const
{
    WorkUnitReading workunit(*state);
    const IPropertyTree *parameters = workunit->queryChildNamed("Parameters");
    return parameters && parameters->exists("*") ? toXML(parameters, out) : out;
}

unsigned WorkUnitHandle::getExceptionSeverity(unsigned code, unsigned dft) const
{
    WorkUnitReading workunit(*state);
    const IPropertyTree *severities = workunit->queryChildNamed("Severities");
    StringBuffer wanted;
    wanted.append(code);
    const IPropertyTree *severity = severities ? severities->findChild("Severity", "@code", wanted.text()) : nullptr;
    return severity ? unsigned(severity->readInt("@severity", int(dft))) : dft;
}

void WorkUnitHandle::getLibraryNames(StringArray &out) const
{
    WorkUnitReading workunit(*state);
    for (const IPropertyTree &library : eachMatch(*workunit, "Libraries/Library"))
        out.appendUnique(library.queryAttribute("@name"));
}

IPropertyTree *WorkUnitHandle::getTraceOptions() const
{
    WorkUnitReading workunit(*state);
    const IPropertyTree *headers = workunit->queryChildNamed("TraceOptions");
    return headers ? copyPTree(headers) : nullptr;
}

IWUGraphStats *WorkUnitHandle::createGraphStats(const char *graph, StatisticCreatorType creatorType,
                                                const char *creator, unsigned wfid, unsigned subgraph, bool merge) const
{
    return createWorkUnitGraphStats(*state, {graph, creatorType, creator, wfid, subgraph, merge});
}

IPropertyTree *WorkUnitHandle::getTree() const { return state->getWholeTree(); }

// ---- Writing

void WorkUnitHandle::setText(const char *attribute, const char *value)
{
    WorkUnitChange workunit(*state);
    workunit->setAttribute(attribute, value);
}

void WorkUnitHandle::setState(WUState value)
{
    if (value == WUStateAborted)
        state->endAbort();
    WorkUnitChange workunit(*state);
    workunit->writeInt("@state", value);
    if (value == WUStateQueued)
        workunit->setAttribute("@session", nullptr); // belongs to an earlier run
    if (SessionId session = value == WUStateRunning ? state->queryRunningSession() : 0)
        workunit->writeInt64("@session", session);
    workunit->setAttribute("@stateText", nullptr);
}

void WorkUnitHandle::setOption(const char *name, const char *value)
{
    WorkUnitChange workunit(*state);
    if (const IPropertyTree *old = findOption(*workunit, name))
        return const_cast<IPropertyTree *>(old)->setAttribute("@value", value ? value : "");
    Owned<IPropertyTree> option(createPTree("Option"));
    option->setAttribute("@name", name);
    option->setAttribute("@value", value ? value : "");
    workunit->ensureChild("Options")->addChild(nullptr, option.detach());
}

void WorkUnitHandle::setDebugListener(unsigned port, const char *host)
{
    WorkUnitChange workunit(*state);
    workunit->writeInt("@debugPort", int(port));
    workunit->setAttribute("@debugHost", host);
}

void WorkUnitHandle::setSessionId(SessionId id)
{
    WorkUnitChange workunit(*state);
    workunit->writeInt64("@session", id);
}

void WorkUnitHandle::addException(unsigned severity, const char *source, unsigned code, const char *message,
                                  const char *file, unsigned line, unsigned column, unsigned activity)
{
    CDateTime now;
    now.setNow();
    StringBuffer time;
    Owned<IPropertyTree> exception(createPTree("Exception"));
    exception->writeText(nullptr, message);
    exception->setAttribute("@source", source);
    exception->setAttribute("@time", now.getText(time).text());
    exception->writeInt("@severity", int(severity));
    exception->writeInt("@code", int(code));
    if (file && *file) {
        exception->setAttribute("@file", file);
        exception->writeInt("@line", int(line));
        exception->writeInt("@column", int(column));
    }
    if (activity)
        exception->writeInt("@activity", int(activity));
    WorkUnitChange workunit(*state);
    workunit->ensureChild("Exceptions")->addChild(nullptr, exception.detach());
}

void WorkUnitHandle::setStatistic(StatisticCreatorType creatorType, const char *creator, StatisticScopeType scopeType,
                                  const char *scope, StatisticKind kind, const char *description, uint64_t value,
                                  uint64_t count, uint64_t max, StatsMergeAction action)
{
    WorkUnitChange workunit(*state);
    writeStatistic(*workunit, {creatorType, creator, scopeType, scope, kind, description, value, count, max}, action);
}

// ---- Results

template <class F> void WorkUnitHandle::writeResult(const char *name, int seq, F write)
{
    state->changeResult(name, seq, [&](IPropertyTree &result) {
        clearResult(result);
        write(result);
        result.writeInt("@status", ResultStatusCalculated);
    });
}

void WorkUnitHandle::setResultBool(const char *name, int seq, bool value)
{
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeBool(nullptr, value); });
}
void WorkUnitHandle::setResultData(const char *name, int seq, unsigned len, const void *data)
{
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeBinary(nullptr, len, data); });
}
void WorkUnitHandle::setResultDecimal(const char *name, int seq, unsigned len, unsigned precision, bool isSigned,
                                      const void *data)
{
    StringBuffer text;
    if (isSigned)
        outputXmlDecimal(data, len, precision, nullptr, text);
    else
        outputXmlUDecimal(data, len, precision, nullptr, text);
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeText(nullptr, text.text()); });
}
void WorkUnitHandle::setResultInt(const char *name, int seq, int64_t value)
{
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeInt64(nullptr, value); });
}
void WorkUnitHandle::setResultUInt(const char *name, int seq, uint64_t value)
{
    StringBuffer text;
    text.append(value);
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeText(nullptr, text.text()); });
}
void WorkUnitHandle::setResultReal(const char *name, int seq, double value)
{
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeReal(nullptr, value); });
}
void WorkUnitHandle::setResultString(const char *name, int seq, unsigned len, const char *str)
{
    StringBuffer text;
    rtlToUtf8(text, len, str);
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeText(nullptr, text.length(), text.text()); });
}
void WorkUnitHandle::setResultUnicode(const char *name, int seq, unsigned len, const UChar *str)
{
    unsigned utf8Len = 0;
    char *utf8 = nullptr;
    rtlUnicodeToUtf8X(utf8Len, utf8, len, str);
    RtlText text(utf8);
    writeResult(name, seq, [&](IPropertyTree &result) { result.writeText(nullptr, utf8Len, text.get()); });
}
void WorkUnitHandle::setResultRaw(const char *name, int seq, unsigned len, const void *data)
{
    writeResult(name, seq, [&](IPropertyTree &result) {
        result.writeBinary(nullptr, len, data);
        result.setAttribute("@format", "raw");
    });
}
/// The elements are stored in the form in which the query reads them, so the transformer is not needed.
void WorkUnitHandle::setResultSet(const char *name, int seq, bool isAll, unsigned len, const void *data,
                                  ISetToXmlTransformer *)
{
    writeResult(name, seq, [&](IPropertyTree &result) {
        result.writeBinary(nullptr, len, data);
        result.setAttribute("@format", "raw");
        if (isAll)
            result.writeBool("@isAll", true);
    });
}

void WorkUnitHandle::setResultDataset(const char *name, int seq, size_t len, const void *data, uint64_t rows,
                                      bool extend)
{
    REQUIRE(len <= UINT32_MAX);
    state->changeResult(name, seq, [&](IPropertyTree &result) {
        const char *format = result.queryAttribute("@format");
        if (!extend || !format || strcmp(format, "raw") != 0)
            clearResult(result);
        result.appendBinary(nullptr, size32_t(len), data);
        result.setAttribute("@format", "raw");
        result.setAttribute("@hash", nullptr);
        result.writeInt64("@rows", result.readInt64("@rows") + int64_t(rows));
        result.writeInt("@status", ResultStatusCalculated);
    });
}

void WorkUnitHandle::setResultFile(int seq, uint64_t rows, const char *logicalName, bool asResultFile)
{
    writeResult(nullptr, seq, [&](IPropertyTree &result) {
        result.writeInt64("@rows", int64_t(rows));
        result.setAttribute(asResultFile ? "@resultFile" : "@file", logicalName);
    });
}

// ---- Files, parameters, workflow

void WorkUnitHandle::addFile(const char *name, const StringArray &clusters, unsigned usageCount, WUFileKind kind)
{
    StringBuffer clusterList;
    Owned<IPropertyTree> file(createPTree("File"));
    file->setAttribute("@name", name);
    file->setAttribute("@clusters", clusters.join(",", clusterList).text());
    file->writeInt("@usageCount", int(usageCount));
    file->writeInt("@kind", kind);
    WorkUnitChange workunit(*state);
    IPropertyTree *files = workunit->ensureChild("Files");
    if (IPropertyTree *old = files->findChild("File", "@name", name))
        files->removeChild(old);
    files->addChild(nullptr, file.detach());
}

void WorkUnitHandle::noteFileRead(IDistributedFile *file)
{
    const char *name = file->queryName();
    WorkUnitChange workunit(*state);
    IPropertyTree *files = workunit->ensureChild("Files");
    if (files->findChild("FileRead", "@name", name))
        return;
    Owned<IPropertyTree> read(createPTree("FileRead"));
    read->setAttribute("@name", name);
    files->addChild(nullptr, read.detach());
}

void WorkUnitHandle::updateSuppliedXmlParams()
{
    Owned<IPropertyTree> results(state->getResults());
    if (!results)
        return;
    WorkUnitChange workunit(*state);
    for (const IPropertyTree &result : eachMatch(*results, "Result")) {
        const char *name = result.queryAttribute("@name");
        if (result.readInt("@seq") != ResultSequenceStored || !result.readInt("@status") || !name || !isXmlName(name))
            continue;
        IPropertyTree *parameters = workunit->ensureChild("Parameters");
        if (parameters->queryChildNamed(name))
            continue;
        Owned<IPropertyTree> parameter(copyStoredValue(result));
        parameter->rename(name);
        parameters->addChild(nullptr, parameter.detach());
    }
}

void WorkUnitHandle::setWorkflow(const CWorkflowItems &items)
{
    Owned<IPropertyTree> next(createPTree("Workflow"));
    for (unsigned i = 0; i < items.ordinality(); i++)
        items.at(i).save(*next->addChild(nullptr, createPTree("Item")));
    WorkUnitChange workunit(*state);
    state->replaceWorkflow(next.detach());
}

/// Removes the content of results, because the next run may append rows. Their declarations are kept.
void WorkUnitHandle::forgetResults()
{
    const Owned<IPropertyTree> whole(getTree());
    for (const IPropertyTree &result : eachMatch(*whole, "Results/Result"))
        if (const int sequence = result.readInt("@seq"); sequence != ResultSequenceStored && result.readInt("@status"))
            state->changeResult(result.queryAttribute("@name"), sequence, [](IPropertyTree &old) {
                clearResult(old);
                old.setAttribute("@status", nullptr);
            });
}

void WorkUnitHandle::resetWorkflow()
{
    forgetResults();
    WorkUnitChange workunit(*state);
    const IPropertyTree *now = workunit->queryChildNamed("Workflow");
    if (!now)
        return;
    Owned<IPropertyTree> next(copyPTree(now));
    for (IPropertyTree &item : eachMatch(*next, "Item"))
        for (const char *ofTheRun : {"@state", "@condition"})
            item.setAttribute(ofTheRun, nullptr);
    state->replaceWorkflow(next.detach());
}

void WorkUnitHandle::checkAccess(IUserDescriptor *user, bool forUpdate) const
{
    const char *owner = queryUser();
    const char *name = user ? user->queryUserName() : "";
    if (forUpdate && *owner && *name && strcmp(owner, name) != 0)
        throwErrorf(MSGAUD_user, WUErrAccessDenied, "Access to workunit %s denied", queryId());
}

IPropertyTree *WorkUnitHandle::queryTree() { return &*WorkUnitChange(*state); }

bool WorkUnitHandle::isScheduled() const
{
    Owned<CWorkflowItems> items(getWorkflowItems(*this));
    for (unsigned i = 0; i < items->ordinality(); i++)
        if (items->at(i).waitsForEvent() && items->at(i).eventCount)
            return true;
    return false;
}

void WorkUnitHandle::deschedule() { removeWorkflowSchedule(queryId()); }
