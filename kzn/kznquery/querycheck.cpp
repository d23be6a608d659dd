/*
 * Checks the graphs of a query and its process. Most of it rests on one walk that starts at the
 * sinks, follows inputs and dependencies, and notes for each activity the first sink that needs
 * it. That walk tells which of several activities with the same result number comes first, whether
 * two writers can both run, and which activities never do. The checks throw on the first conflict
 * and name the activity, while the search for idle parts only returns notes. The check of a new
 * helper and that of the workflow do without the walk.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/librarycall.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznquery/graphcheck.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/steplines.h"
#include "platform/runtime/activities/disk.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/record.h"
#include "platform/runtime/steperror.h"
#include "platform/store/catalogue.h"
#include "platform/workunit/workflow.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <typeinfo>
#include <vector>

namespace {

/// Calls visit(activity, helper) for each result.
template <class F> void forEachResult(const ActivityArray &graph, F visit)
{
    for (unsigned i = 0; i < graph.ordinality(); ++i) {
        IQuirnServerActivityFactory &activity = graph.serverItem(i);
        if (activity.getKind() != VAKworkunitwrite)
            continue;
        // Released at the end of each pass, so `visit` must not keep the reference that it gets.
        Owned<IHVundArg> helper(&activity.getHelper());
        visit(activity, helperAs<IHVundWorkUnitWriteArg>(*helper, activity.queryId(), activity.getKind()));
    }
}

/// How an activity makes others run: as its input `number`, or as dependencies with this control id.
struct Way
{
    unsigned activity; // its position
    bool isInput;
    // An index from 0 for an input, otherwise the control id. Several dependencies may share an
    // id, and then they form one way.
    int number;

    // Compares `isInput` too, so input 1 and control id 1 of the same activity stay different
    // ways.
    bool operator==(const Way &) const = default;
};

/// Finds the sink for which a graph runs each activity: the first sink that needs it, counted from 1. 0: none needs it.
class RunOrder
{
public:
    /// `closed` is a way that the run does not take.
    explicit RunOrder(const ActivityArray &graph, const Way *closed = nullptr)
        : places(graph.ordinality()), graph(graph), closed(closed)
    {
        // Visits the sinks by position, and place() never overwrites an entry, so an activity that
        // several sinks share keeps the earliest. With sinks at positions 2 and 5, what both need
        // gets 3, and what only the second needs gets 6.
        for (unsigned i = 0; i < graph.ordinality(); ++i)
            if (graph.serverItem(i).isSink())
                place(i, i + 1);
    }
    /// Finds what the activity at `position` needs, as if it were the only sink.
    RunOrder(const ActivityArray &graph, unsigned position) : places(graph.ordinality()), graph(graph), closed(nullptr)
    {
        // The activity itself gets 1 as well, so it counts as needed by itself.
        place(position, 1);
    }
    // One entry for each position in the graph, not for each activity id.
    std::vector<unsigned> places;

private:
    bool isOpen(const Way &way) const { return !closed || *closed != way; }
    void place(unsigned position, unsigned sink)
    {
        // Keeps the number of an earlier sink, and walks a source with several readers only once.
        if (places[position])
            return;
        // Has to be set before the recursion, because only this mark stops a walk that comes back
        // to the same activity.
        places[position] = sink;
        const IQuirnServerActivityFactory &activity = graph.serverItem(position);
        // An input without a source gives NotFound, which must not become an index into `places`.
        for (unsigned idx = 0, num = activity.numInputs(), output = 0; idx < num; ++idx)
            if (const unsigned source = activity.getInput(idx, output);
                source != NotFound && isOpen({position, true, int(idx)}))
                place(source, sink);
        for (const auto &dependency : activity.queryDependencies())
            if (isOpen({position, false, dependency.controlId}))
                place(dependency.source, sink);
    }

    const ActivityArray &graph;
    // Read only while the constructor runs, so the caller's Way need not live longer than that.
    const Way *const closed;
};

/// Returns ways of which a run takes only one.
std::vector<Way> listAlternatives(const ActivityArray &graph, unsigned position)
{
    const IQuirnServerActivityFactory &activity = graph.serverItem(position);
    std::vector<Way> ways;
    switch (activity.getKind()) {
    case VAKif:
    case VAKchildif:
    case VAKcase:
    case VAKchildcase:
        // Each input is a branch of its own. With a single input there is one way, thus no pair
        // that could exclude anything.
        for (unsigned i = 0; i < activity.numInputs(); ++i)
            ways.push_back({position, true, int(i)});
        break;
    case VAKifaction:
        ways = {{position, false, 1}, {position, false, 2}};
        break;
    // Dependencies with other control ids are in neither way, so they count as run in both cases.
    case VAKwhen_dataset:
    case VAKwhen_action:
        ways = {{position, false, WhenSuccessId}, {position, false, WhenFailureId}};
        break;
    // No alternatives: everything that such an activity needs counts as run together.
    default:
        break;
    }
    return ways;
}

/// An activity that writes a result or a file.
struct Writer
{
    // Not owned. The graph has to outlive the writer, also while Writers keeps a copy of it.
    const ActivityArray *graph;
    unsigned position;

    const IQuirnServerActivityFactory &activity() const { return graph->serverItem(position); }
    // Walks the whole graph again on each call. With `closed`, it tells whether the writer is
    // still needed when that way is not taken.
    bool runs(const Way *closed = nullptr) const { return RunOrder(*graph, closed).places[position]; }
};

/// Returns whether a run of the query can have both. Between graphs, only those count that run without a condition.
bool runTogether(const Writer &one, const Writer &other)
{
    // A writer that is not a sink itself, such as one in a branch of an action, does not count
    // here, so another graph may reuse its name.
    if (one.graph != other.graph)
        return one.activity().isSink() && other.activity().isSink();
    if (!one.runs() || !other.runs())
        return false;
    // Two writers exclude each other if one is lost without the first way and the other without
    // the second. Take a VAKifaction with writer A under control id 1 and B under 2: closing 1
    // stops A, closing 2 stops B, so they never meet. If another sink needs A too, A survives the
    // closing of 1, and the two count as running together. The loops try each pair in both orders,
    // so it does not matter which writer is `one`.
    for (unsigned i = 0; i < one.graph->ordinality(); ++i) {
        const std::vector<Way> ways = listAlternatives(*one.graph, i);
        for (const Way &first : ways)
            for (const Way &second : ways)
                if (first != second && !one.runs(&first) && !other.runs(&second))
                    return false;
    }
    return true;
}

/// The writers that a query has, by the names or numbers of what they write.
template <class Key> class Writers
{
public:
    /// Returns a writer that runs together with `other`, or null.
    const Writer *find(const Key &key, const Writer &other)
    {
        const std::vector<Writer> &known = all[key];
        const auto found = std::find_if(known.begin(), known.end(), [&](auto &one) { return runTogether(one, other); });
        // Points into the vector, so it is valid only until the next add() under the same key.
        return found == known.end() ? nullptr : &*found;
    }
    /// Does the same, and adds the writer if there is none.
    const Writer *add(const Key &key, const Writer &writer)
    {
        const Writer *other = find(key, writer);
        // Writers that exclude each other are all kept under one key, so a later one is compared
        // with each of them. One that conflicts is not stored.
        if (!other)
            all[key].push_back(writer);
        return other;
    }

private:
    std::map<Key, std::vector<Writer>> all;
};

/// The results that a client gets.
class ResultCheck
{
public:
    void add(const ActivityArray &graph)
    {
        forEachResult(graph, [&](auto &activity, auto &result) {
            // Writer needs the position, whereas the activity only knows its id.
            add({&graph, graph.findActivityIndex(activity.queryId())}, result);
        });
    }

private:
    void add(const Writer &writer, IHVundWorkUnitWriteArg &result)
    {
        const int number = result.getSequence();
        const char *name = result.queryName();
        // Such results enter neither map, so they conflict with nothing.
        if (number < 0 || (result.getFlags() & POFextend))
            return;
        if (numbers.add(number, writer))
            throwForStep(writer.activity().queryId(),
                         makeErrorf(errorEdge, "Activity %u: another result has the number %d",
                                    writer.activity().queryId(), number));
        // Checked apart from the numbers: results 0 and 1 that run together are refused if both
        // have the same name. A result without a name is compared by number only.
        if (name && names.add(name, writer))
            throwForStep(writer.activity().queryId(),
                         makeErrorf(errorEdge, "Activity %u: another result has the name %s",
                                    writer.activity().queryId(), name));
    }

    Writers<int> numbers;
    Writers<std::string> names;
};

/// Returns the name of the file that an activity writes. Null: it writes none, or the name is only known during a run.
RtlText getWrittenFile(const IQuirnServerActivityFactory &activity)
{
    // Any one of these flags is enough to leave the file out of the comparison.
    constexpr unsigned others = VDXtemporary | VDXjobtemp | VDXvarfilename | VDXdynamicfilename | VDWextend;
    if (activity.countOutputs()) // its rows stay in memory
        return RtlText(nullptr);
    const Owned<IHVundArg> helper(&activity.getHelper());
    // Asks for the interface instead of the kind, so every activity whose helper writes a disk
    // file is covered.
    if (auto *file = dynamic_cast<IHVundDiskWriteArg *>(helper.get()))
        return RtlText(file->getFlags() & others ? nullptr : file->getFileName());
    auto *index = dynamic_cast<IHVundIndexWriteArg *>(helper.get());
    return RtlText(index ? index->getFileName() : nullptr);
}

/// Returns the name of the file whose rows an activity reads with their positions. Null is as above.
RtlText getFileWithPositions(const IQuirnServerActivityFactory &activity)
{
    const Owned<IHVundArg> helper(&activity.getHelper());
    auto *read = dynamic_cast<IHVundDiskReadBaseArg *>(helper.get());
    if (!read || read->getFlags() & (VDXvarfilename | VDXdynamicfilename))
        return RtlText(nullptr);
    const RtlRecord *rows = read->queryProjectedDiskRecordSize()->queryTypeInfo();
    // Without virtual fields in the projected record, the read does not depend on positions and is
    // not checked.
    return RtlText(rows && rows->hasVirtualFields() ? read->getFileName() : nullptr);
}

// Gives the key by which files are compared. Messages show the name as the author wrote it.
std::string expandFileName(const char *name)
{
    CDfsLogicalFileName logical;
    constexpr bool removeForeign = false, allowPath = true;
    logical.set(name, removeForeign, allowPath);
    return logical.get();
}

/// Activities of one graph run at the same time. If two of them wrote the same file, chance would decide whose rows
/// stay. If one reads positions in a file that another one replaces, they are those in the old file. This is what the
/// author means if the new file is made from its rows.
void checkWrittenFiles(const ActivityArray &graph)
{
    // Walks from `one` alone, so it also finds what is needed through other activities.
    const auto needs = [&](unsigned one, unsigned other) { return RunOrder(graph, one).places[other]; };
    Writers<std::string> writers;
    // All writers have to be known before the second loop starts, because a reader may stand
    // before its writer in the graph.
    for (unsigned i = 0; i < graph.ordinality(); ++i) {
        const IQuirnServerActivityFactory &activity = graph.serverItem(i);
        const RtlText name = getWrittenFile(activity);
        if (const Writer *other = name ? writers.add(expandFileName(name.get()), {&graph, i}) : nullptr)
            throwForStep(activity.queryId(), makeErrorf(errorEdge, "Activities %u and %u (%s) both write the file %s",
                                                        other->activity().queryId(), activity.queryId(),
                                                        getActivityText(activity.getKind()), name.get()));
    }
    for (unsigned i = 0; i < graph.ordinality(); ++i) {
        const IQuirnServerActivityFactory &activity = graph.serverItem(i);
        const RtlText name = getFileWithPositions(activity);
        const Writer *writer = name ? writers.find(expandFileName(name.get()), {&graph, i}) : nullptr;
        // A path in either direction is accepted: the writer may be made from the reader's rows,
        // or the reader may wait for the writer. Only two activities without such a link are
        // refused.
        if (writer && !needs(i, writer->position) && !needs(writer->position, i))
            throwForStep(
                activity.queryId(),
                makeErrorf(
                    errorEdge,
                    "Activity %u reads positions in the old file %s, which activity %u replaces. To read the new "
                    "file, write query.beginGraph(\"...\") before the steps that read it",
                    activity.queryId(), name.get(), writer->activity().queryId()));
    }
}

/// Returns the names of the graphs that a process runs, or null if code of its own decides that.
const std::vector<const char *> *findGraphsRun(const IOxtProcess &process)
{
    // Compares the exact type, so a class derived from CVundProcess counts as code of its own. The
    // list belongs to the process and must not be used after it is released.
    return typeid(process) == typeid(CVundProcess) ? &static_cast<const CVundProcess &>(process).queryGraphs()
                                                   : nullptr;
}

void checkCountFormat(IOutputMetaData *format)
{
    // Without a format, the size is taken as 8 and passes, so the message below never meets a null
    // format.
    const size32_t size = format ? format->getFixedSize() : sizeof(uint64_t);
    if (size != sizeof(uint64_t) && size != 1)
        throwErrorf(RtlErrBadLayout,
                    "A count has to be an unsigned8, or an unsigned1, which stops at 255. It cannot be \"%s\"",
                    format->queryTypeInfo() ? format->queryTypeInfo()->queryLayout() : "");
}

[[noreturn]] void refuseGraphName(const char *name, const MapStringToMyClass<ActivityArray> &graphs)
{
    std::string known;
    graphs.forEach(
        [&](const char *graph, ActivityArray *) { known += (known.empty() ? "" : ", ") + std::string(graph); });
    throwErrorf(errorEdge, "QUIRN_PROCESS names the graph %s, which does not exist. Graphs of this query: %s", name,
                known.empty() ? "none" : known.c_str());
}

} // namespace

IHVundArg *createFirstHelper(HelperFactory create, unsigned activityId, VundActivityKind kind)
{
    Owned<IHVundArg> helper;
    // Whatever the helper throws here is thrown again with the same audience and code, but with
    // the activity's number in front, so the author can find the step.
    try {
        helper.take(create());
        if (helper)
            helper->checkWhenLoaded();
        if (helper && (kind == VAKindexcount || kind == VAKdiskcount))
            checkCountFormat(helper->queryOutputMeta());
    } catch (IException *e) {
        // Takes over the caught exception, which is released once the new one has been built from
        // it.
        const Owned<IException> refused(e);
        throwForStep(activityId, makeErrorf(e->errorAudience(), e->errorCode(), "Activity %u: %s", activityId,
                                            messageOf(*e).c_str()));
    }
    // Stands outside the try block, so this error does not get the activity's number a second
    // time. A null helper ends here too.
    if (!helper || !helperServesKind(*helper, kind))
        rtlThrowWrongHelper(activityId, kind);
    return helper.detach();
}

void placeResults(const ActivityArray &graph)
{
    std::map<int, unsigned> numOutputs;
    // Counts first, because the walk is only worth its time if some number occurs twice.
    forEachResult(graph, [&](auto &, IHVundWorkUnitWriteArg &result) { ++numOutputs[result.getSequence()]; });
    if (std::none_of(numOutputs.begin(), numOutputs.end(),
                     [](auto &output) { return output.first >= 0 && output.second > 1; }))
        return;
    const std::vector<unsigned> places = RunOrder(graph).places;
    forEachResult(graph, [&](IQuirnServerActivityFactory &activity, IHVundWorkUnitWriteArg &result) {
        // Results with a number of their own, or a negative one, are left as they are. If two
        // activities write result 0 for the sinks at positions 2 and 5, they get the places 3 and
        // 6. One that no sink needs gets 0.
        if (result.getSequence() >= 0 && numOutputs[result.getSequence()] > 1)
            activity.setResultPlace(places[graph.findActivityIndex(activity.queryId())]);
    });
}

void checkProcess(const MapStringToMyClass<ActivityArray> &graphs, IOxtProcess &process)
{
    const std::vector<const char *> *const run = findGraphsRun(process);
    if (!run) {
        // Which graphs will run together is unknown here, so each gets a ResultCheck of its own,
        // and results are not compared between graphs.
        graphs.forEach([](const char *, ActivityArray *graph) {
            ResultCheck().add(*graph);
            checkWrittenFiles(*graph);
        });
        return;
    }
    // Shared by all graphs of the process, so a result number used in two of them is noticed.
    ResultCheck results;
    std::set<std::string> checked;
    for (const char *name : *run) {
        const ActivityArray *graph = graphs.getValue(name);
        if (!graph)
            refuseGraphName(name, graphs);
        // A graph may be run more than once. If it were added again, each of its results would
        // conflict with itself.
        if (checked.insert(name).second) {
            results.add(*graph);
            checkWrittenFiles(*graph);
        }
    }
}

std::vector<std::string> findIdleParts(const IQueryFactory &query)
{
    const ILoadedDllEntry &library = *query.queryDll();
    std::vector<std::string> notes;
    std::set<unsigned> steps;
    std::set<std::string> called;
    // Also collects the activity ids and the graphs of embedded library calls, so it has to see
    // all graphs before the two checks below.
    const auto look = [&](const ActivityArray &graph) {
        const std::vector<unsigned> places = RunOrder(graph).places;
        for (unsigned i = 0; i < graph.ordinality(); ++i) {
            const IQuirnServerActivityFactory &activity = graph.serverItem(i);
            const unsigned id = *steps.insert(activity.queryId()).first;
            StringBuffer name;
            if (!places[i])
                notes.push_back("Activity " + std::string(activity.describe(name).text()) +
                                " never runs, because nothing reads its rows" +
                                findLineOfStep(library.queryPath(), id));
            // Such a graph is run by the call and not by the process, so it must not be reported
            // as idle.
            if (auto *call = dynamic_cast<const ILibraryCallFactory *>(&activity); call && call->queryCall().embedded)
                called.insert(call->queryCall().embeddedGraphName.get());
        }
    };
    StringArray graphs;
    query.getGraphNames(graphs);
    for (unsigned i = 0; i < graphs.length(); ++i)
        forEachGraph(*query.lookupGraphActivities(graphs.item(i)), look);

    // Has to live as long as `run`, which points into it.
    const Owned<IOxtProcess> process(query.createProcess());
    const std::vector<const char *> *const run = findGraphsRun(*process);
    for (unsigned i = 0; run && i < graphs.length(); ++i)
        if (const std::string name = graphs.item(i); !called.count(name) && !std::count(run->begin(), run->end(), name))
            notes.push_back("QUIRN_PROCESS does not run the graph " + name);

    std::string unused;
    // If the library has entries fAc1 to fAc3, and the activities use 1 and 2, then 3 is reported.
    // Numbers from 1000 on are not looked up.
    for (unsigned id = 1; id < 1000; ++id) // authors count from 1
        if (!steps.count(id) && library.getEntry(("fAc" + std::to_string(id)).c_str()))
            unused += (unused.empty() ? "" : ", ") + std::to_string(id);
    if (!unused.empty())
        notes.push_back("These helpers are never used, because there are no activities with their numbers: " + unused);
    return notes;
}

void checkIsServable(const IConstWorkUnit &workunit)
{
    const IPropertyTree *workflow = workunit.queryWorkflowTree();
    if (!workflow)
        return;
    const CWorkflowItems items(workflow);
    // Stops at the first item that cannot be served, so later ones are not reported until it is
    // changed.
    for (unsigned i = 0; i < items.ordinality(); ++i) {
        const CWorkflowItem &item = items.at(i);
        if (item.mode == ItemMode::persist)
            throwError(
                errorEdge,
                "A served query cannot have mode=\"persist\". Use mode=\"once\" to keep values until the query is "
                "replaced, or write them to a file in a _data query");
        if (item.mode == ItemMode::critical)
            throwError(errorEdge, "A served query cannot have mode=\"critical\": only workunits wait for each other");
        if (item.waitsForEvent())
            throwError(errorEdge, "A served query cannot wait for an event: only workunits can");
    }
}
