/*
 * Settles the row formats of the activities in a graph, then refuses the graph if a reader expects
 * other rows than it gets. settleFormats first collects who writes and who reads numbered results.
 * It then alternates between spreading formats along the edges and spreading grouping from written
 * to read results, until nothing changes. The comparison has to come last, because it looks at the
 * formats that these rounds have stored in the activity factories. A mismatch throws an error for
 * the step of the reader.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznquery/graphcheck.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/hints.h"
#include "platform/runtime/steperror.h"

#include <algorithm>
#include <cstring>
#include <vector>

// Rows pass along the edges, and as the results that the activities of a graph leave for each other. A loop uses such
// results, too: it leaves its rows for its body, and reads the rows of the body.

namespace {

/// The results that the activities of a graph, including its child queries, leave for each other.
class PassedResults
{
public:
    struct Result
    {
        // Asks the activity anew at each call, since settling may replace its format after the
        // result was noted.
        IOutputMetaData *queryFormat() const { return ownFormat ? ownFormat : activity->queryOutputMeta(); }

        unsigned graphId; // of the graph that has the result
        unsigned number;
        IQuirnServerActivityFactory *activity;
        IOutputMetaData *ownFormat = nullptr; // null: the format of the activity
        bool isInput = false;                 // callers write it: it is an input of a library
    };

    explicit PassedResults(const ActivityArray &graph)
    {
        // The visit includes the graph itself. Comparing addresses tells it from its child
        // queries, where a result that is read cannot be an input of a library.
        forEachGraph(graph, [&](const ActivityArray &part) {
            for (unsigned i = 0; i < part.ordinality(); ++i)
                noteResults(part.serverItem(i), &part != &graph);
        });
    }
    // Visits combinations, not readers: two writers of result 0 in a graph with one reader of it
    // make two visits, and a reader without a writer makes none. That is why checkAreWritten has
    // to look for such readers itself.
    template <class F> void forEachPair(F visit) const // calls visit(written, read)
    {
        for (const Result &read : readers)
            for (const Result &written : writers)
                if (written.graphId == read.graphId && written.number == read.number)
                    visit(written, read);
    }
    /// Refuses to read what nothing writes.
    void checkAreWritten() const
    {
        for (const Result &read : readers) {
            const bool isWritten = std::any_of(writers.begin(), writers.end(), [&](const Result &written) {
                return written.graphId == read.graphId && written.number == read.number;
            });
            StringBuffer name;
            if (!isWritten && !read.isInput && read.number != anyIteration)
                throwForStep(
                    read.activity->queryId(),
                    makeErrorf(
                        errorGraphResult,
                        "Activity %s reads result %u of the child query %u, but no GraphOutput there has this number",
                        read.activity->describe(name).text(), read.number, read.graphId));
        }
    }

private:
    // Files the results of iterations under one number, so that such writes and reads meet by
    // their graph alone. checkAreWritten skips it, as it is not the number of a real result.
    static constexpr unsigned anyIteration = NotFound - 1; // any iteration of a graph loop

    void noteResults(IQuirnServerActivityFactory &activity, bool isInChildQuery)
    {
        const VundActivityKind kind = activity.getKind();
        Owned<IHVundArg> helper(&activity.getHelper());
        // The first interface that fits decides, and the kind matters only if none does. A project
        // can read several results of its child query: it is asked for formats 0, 1, 2 and so on
        // until it returns null. If it has formats for 0 and 1, two readers are noted, each with a
        // format of its own, because the output format of the project describes other rows.
        if (auto *reader = dynamic_cast<IHVundLocalResultReadArg *>(helper.get()))
            readers.push_back({activity.queryGraphId(), reader->querySequence(), &activity, nullptr, !isInChildQuery});
        else if (auto *writer = dynamic_cast<IHVundLocalResultWriteArg *>(helper.get()))
            noteWriter(activity, writer->querySequence());
        else if (auto *loop = dynamic_cast<IHVundLoopArg *>(helper.get()))
            noteLoop(activity, loop->getFlags() & LFcounter);
        else if (auto *graphLoop = dynamic_cast<IHVundGraphLoopArg *>(helper.get()))
            noteGraphLoop(activity, graphLoop->getFlags() & GLFcounter);
        else if (auto *project = dynamic_cast<IHVundProjectArg *>(helper.get()))
            for (unsigned number = 0; IOutputMetaData *format = project->queryChildFormat(number); ++number)
                readers.push_back({project->queryChildQuery(), number, &activity, format});
        else if (kind == VAKgraphloopresultread || kind == VAKnwaygraphloopresultread)
            noteReader(activity, anyIteration);
        else if (kind == VAKgraphloopresultwrite)
            noteWriter(activity, anyIteration);
    }
    void noteLoop(IQuirnServerActivityFactory &loop, bool hasCounter)
    {
        // The numbers are seen from the body, so the roles are swapped: what the body reads as 1,
        // the loop writes. Without the counter flag nothing is noted as writer of 2, and a body in
        // a child query that reads 2 is refused if isNew is set.
        constexpr unsigned outputOfBody = 0, inputOfBody = 1, counterOfBody = 2;
        noteWriter(loop, inputOfBody);
        noteReader(loop, outputOfBody);
        if (hasCounter)
            noteWriter(loop, counterOfBody, counter.get());
    }
    void noteGraphLoop(IQuirnServerActivityFactory &loop, bool hasCounter)
    {
        // This cannot clash with the rows of the iterations, which are filed under anyIteration.
        constexpr unsigned counterOfBody = 0;
        noteWriter(loop, anyIteration);
        noteReader(loop, anyIteration);
        if (hasCounter)
            noteWriter(loop, counterOfBody, counter.get());
    }
    void noteReader(IQuirnServerActivityFactory &activity, unsigned number)
    {
        // Leaves isInput false. So if isNew is set, a loop is refused when nothing writes result 0
        // of its body, even if the loop is in the outermost graph.
        readers.push_back({activity.queryGraphId(), number, &activity});
    }
    void noteWriter(IQuirnServerActivityFactory &activity, unsigned number, IOutputMetaData *ownFormat = nullptr)
    {
        writers.push_back({activity.queryGraphId(), number, &activity, ownFormat});
    }

    std::vector<Result> readers, writers;
    // Format of the counter that loops hand to their body, a single unsigned. The entries in
    // writers hold plain pointers to it, so they must not be used after this object is gone.
    const Owned<IOutputMetaData> counter{new CFixedRowMeta(sizeof(unsigned))};
};

/// Gives activities the formats that follow from what they read, beginning with the sources. A helper may leave out its
/// format if it passes rows on, and never has to say that the rows come in groups.
class FormatFlow
{
public:
    // Keeps a reference to the activities, and marks for one round only. Each round needs a new
    // object, or settle would return at once everywhere.
    explicit FormatFlow(const ActivityArray &activities) : activities(activities), isSettled(activities.ordinality()) {}

    void settleAll()
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i)
            settle(i);
    }

    /// Passes the grouping from the writers of results to their readers. Returns false if this changed nothing.
    static bool passGroups(const PassedResults &results)
    {
        bool anyLearned = false;
        results.forEachPair([&](const auto &written, const auto &read) {
            IOutputMetaData *given = written.queryFormat(), *format = read.activity->queryOutputMeta();
            // Skips readers with a format of their own, because that is not the output format of
            // the activity, which would be changed here. Grouping is only ever added, so every
            // call that returns true has turned at least one ungrouped reader into a grouped one,
            // and the rounds come to an end.
            if (read.ownFormat || !given || !given->isGrouped() || !format || format->isGrouped() ||
                !keepsGroups(read.activity->getKind(), 0))
                return;
            read.activity->setOutputMeta(regrouped(*read.activity, *format, true).get());
            anyLearned = true;
        });
        return anyLearned;
    }

private:
    void settle(unsigned position)
    {
        if (isSettled[position])
            return;
        // Marked before the inputs are visited, so that a cycle of edges cannot recurse forever,
        // and a source with several readers is settled once.
        isSettled[position] = true;
        IQuirnServerActivityFactory &activity = activities.serverItem(position);
        const VundActivityKind kind = activity.getKind();
        const Owned<IHVundArg> helper(&activity.getHelper());
        Linked<IOutputMetaData> format(activity.queryOutputMeta());
        // Grouping that the format already has is kept, so what passGroups has set survives the
        // next round. A degroup is the exception: its own format must not make it grouped again.
        bool isGrouped = activity.makesGroups() || (kind != VAKdegroup && format && format->isGrouped());
        for (unsigned i = 0; i < activity.numInputs(); ++i) {
            unsigned output = 0;
            const unsigned source = activity.getInput(i, output);
            if (source == NotFound)
                continue;
            // The source goes first, because its format and grouping are read right below.
            settle(source);
            Linked<IOutputMetaData> given = getOutputFormat(activities.serverItem(source), output);
            // The first input with a format wins. If inputs 0 and 1 are both passed on, the
            // activity takes the format of 0, and checkInput later compares the rows of 1 with it.
            if (!format && passesRowsOn(kind, *helper, i))
                format.set(given.get());
            isGrouped |= keepsGroups(kind, i) && given && given->isGrouped();
        }
        // Needed in both directions: a format taken over from a grouped input has to lose its
        // groups if the activity does not keep them.
        if (format && format->isGrouped() != isGrouped)
            format = regrouped(activity, *format, isGrouped);
        if (format.get() != activity.queryOutputMeta())
            activity.setOutputMeta(format.get());
    }
    static Linked<IOutputMetaData> regrouped(const IQuirnServerActivityFactory &activity, IOutputMetaData &format,
                                             bool isGrouped)
    {
        // A format is not changed in place, but built again from its layout text with the other
        // grouping. Without a text this is impossible, and the contradiction is reported instead.
        const char *layout = rtlLayoutText(&format);
        StringBuffer name;
        if (!layout)
            throwForStep(activity.queryId(),
                         makeErrorf(errorEdge, "Activity %s returns %s", activity.describe(name).text(),
                                    isGrouped ? "groups of rows, but its format has none"
                                              : "rows without groups, but its format has groups"));
        Owned<IOutputMetaData> made(createRecordMeta(layout, isGrouped));
        return Linked<IOutputMetaData>(made.get());
    }

    const ActivityArray &activities;
    std::vector<bool> isSettled;
};

// Compares what is given with what is read, on edges and through results. With isNew it is
// stricter: it also refuses results that nothing writes, and layouts that differ although the rows
// could be read.
class FormatCheck
{
public:
    explicit FormatCheck(bool isNew) : isNew(isNew) {}

    void check(const ActivityArray &graph, const PassedResults &results) const
    {
        forEachGraph(graph, [this](const ActivityArray &part) { checkEdges(part); });
        if (isNew)
            results.checkAreWritten();
        results.forEachPair([this](const auto &written, const auto &read) {
            compare(*written.activity, written.queryFormat(), *read.activity, read.queryFormat());
        });
    }

private:
    void checkEdges(const ActivityArray &activities) const
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            const IQuirnServerActivityFactory &activity = activities.serverItem(i);
            for (unsigned input = 0; input < activity.numInputs(); ++input)
                checkInput(activities, activity, input);
        }
    }
    void checkInput(const ActivityArray &activities, const IQuirnServerActivityFactory &activity, unsigned input) const
    {
        unsigned output = 0;
        const unsigned source = activity.getInput(input, output);
        if (source == NotFound)
            return;
        Linked<IOutputMetaData> given = getOutputFormat(activities.serverItem(source), output);
        Owned<IHVundArg> helper(&activity.getHelper());
        // The three checks do not exclude each other. A merge join has one format for all its
        // inputs, other helpers may have one for each, and rows that are passed on must also fit
        // the output format.
        if (auto *join = dynamic_cast<IHVundNWayMergeJoinArg *>(helper.get()))
            compare(activities.serverItem(source), given.get(), activity, join->queryInputMeta());
        if (auto *reader = dynamic_cast<IKnowsInputs *>(helper.get()))
            compare(activities.serverItem(source), given.get(), activity, reader->queryInputMeta(input));
        if (passesRowsOn(activity.getKind(), *helper, input))
            compare(activities.serverItem(source), given.get(), activity, activity.queryOutputMeta());
    }

    void compare(const IQuirnServerActivityFactory &giver, IOutputMetaData *given,
                 const IQuirnServerActivityFactory &reader, IOutputMetaData *read) const
    {
        // A misread is refused in any case. If just a field name differs, the graph passes unless
        // isNew is set.
        if (!isMisread(given, read) && !(isNew && haveOtherNames(given, read)))
            return;
        StringBuffer giverName, readerName;
        throwForStep(reader.queryId(), makeErrorf(errorEdge, "Activity %s has rows of \"%s\", but gets \"%s\" from %s",
                                                  reader.describe(readerName).text(), describeFormat(read),
                                                  describeFormat(given), giver.describe(giverName).text()));
    }
    /// Such rows can be read, but values would be under wrong names.
    static bool haveOtherNames(IOutputMetaData *given, IOutputMetaData *read)
    {
        // Without both texts there is nothing to compare, and the formats count as equal.
        const char *givenLayout = rtlLayoutText(given), *readLayout = rtlLayoutText(read);
        return givenLayout && readLayout && strcmp(givenLayout, readLayout) != 0;
    }

    const bool isNew;
};

} // namespace

void settleFormats(const ActivityArray &graph, bool isNew)
{
    const PassedResults results(graph);
    // One round is not enough if grouping crosses several results. Say a grouped source writes
    // result 0, whose reader feeds result 1, and all of them keep groups: the first pass marks the
    // reader of 0, the second the reader of 1, and the third finds nothing. Formats are settled
    // before each pass, so they are complete when the loop ends.
    do
        forEachGraph(graph, [](const ActivityArray &part) { FormatFlow(part).settleAll(); });
    while (FormatFlow::passGroups(results));
    FormatCheck(isNew).check(graph, results);
}
