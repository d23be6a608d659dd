#include "kzn/kzn/errors.h"
#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznquery/graphcheck.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/activities/relational.h"

#include <vector>

// Rows pass along the edges, and as the results that the activities of a graph leave for each other. A loop is part of
// the latter: it leaves its rows for its body, and reads those of the body.

namespace {

/// Gives activities the formats that follow from their inputs, from the sources on. A helper may leave its format out
/// where rows pass on, and that they come in groups where its kind decides it.
class FormatFlow
{
public:
    explicit FormatFlow(const ActivityArray &activities) : activities(activities), isSettled(activities.ordinality()) {}

    void settleAll()
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            settle(i);
            unsigned childId;
            for (unsigned j = 0; const ActivityArray *child = activities.item(i).queryChildQuery(j, childId); ++j)
                FormatFlow(*child).settleAll();
        }
    }

private:
    void settle(unsigned position)
    {
        if (isSettled[position])
            return;
        isSettled[position] = true;
        IQuirnServerActivityFactory &activity = activities.serverItem(position);
        const VundActivityKind kind = activity.getKind();
        Linked<IOutputMetaData> format(activity.queryOutputMeta());
        bool isGrouped = kind == VAKgroup || (kind != VAKdegroup && format && format->isGrouped());
        for (unsigned i = 0; i < activity.numInputs(); ++i) {
            unsigned output = 0;
            const unsigned source = activity.getInput(i, output);
            if (source == NotFound)
                continue;
            settle(source);
            Linked<IOutputMetaData> given = getOutputFormat(activities.serverItem(source), output);
            if (!format && passesRowsOn(kind, i) && activity.countOutputs())
                format.set(given.get());
            isGrouped |= keepsGroups(kind, i) && given && given->isGrouped();
        }
        if (format && format->isGrouped() != isGrouped)
            format = regrouped(activity, *format, isGrouped);
        if (format.get() != activity.queryOutputMeta())
            activity.setOutputMeta(format.get());
    }
    static Linked<IOutputMetaData> regrouped(const IQuirnServerActivityFactory &activity, IOutputMetaData &format,
                                             bool isGrouped)
    {
        const char *layout = rtlLayoutText(&format);
        StringBuffer name;
        if (!layout)
            throwErrorf(errorEdge, "Activity %s has a format that says %s", activity.describe(name).text(),
                        isGrouped ? "nothing of the groups that its rows come in" : "that its rows come in groups");
        Owned<IOutputMetaData> made(createRecordMeta(layout, isGrouped));
        return Linked<IOutputMetaData>(made.get());
    }

    const ActivityArray &activities;
    std::vector<bool> isSettled;
};

class FormatCheck
{
public:
    void check(const ActivityArray &graph)
    {
        checkEdges(graph);
        for (const Result &read : readers)
            for (const Result &written : writers)
                if (written.graphId == read.graphId && written.number == read.number)
                    compare(*written.activity, written.format.get(), *read.activity, read.format.get());
    }

private:
    struct Result
    {
        unsigned graphId; // of the graph that holds it
        unsigned number;
        const IQuirnServerActivityFactory *activity;
        Linked<IOutputMetaData> format;
    };
    static constexpr unsigned anyIteration = NotFound - 1; // of a graph loop

    /// Child queries included.
    void checkEdges(const ActivityArray &activities)
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i) {
            const IQuirnServerActivityFactory &activity = activities.serverItem(i);
            for (unsigned input = 0; input < activity.numInputs(); ++input)
                checkInput(activities, activity, input);
            noteResults(activity);
            unsigned childId;
            for (unsigned j = 0; const ActivityArray *child = activity.queryChildQuery(j, childId); ++j)
                checkEdges(*child);
        }
    }
    static void checkInput(const ActivityArray &activities, const IQuirnServerActivityFactory &activity, unsigned input)
    {
        unsigned output = 0;
        const unsigned source = activity.getInput(input, output);
        if (source == NotFound)
            return;
        Linked<IOutputMetaData> given = getOutputFormat(activities.serverItem(source), output);
        compare(activities.serverItem(source), given.get(), activity, getReadFormat(activity, input).get());
    }

    /// As what the activity reads its input; null when only its code knows.
    static Linked<IOutputMetaData> getReadFormat(const IQuirnServerActivityFactory &activity, unsigned input)
    {
        Owned<IHVundArg> helper(&activity.getHelper());
        if (auto *join = dynamic_cast<IHVundNWayMergeJoinArg *>(helper.get()))
            return Linked<IOutputMetaData>(join->queryInputMeta());
        return Linked<IOutputMetaData>(passesRowsOn(activity.getKind(), input) ? activity.queryOutputMeta() : nullptr);
    }

    void noteResults(const IQuirnServerActivityFactory &activity)
    {
        Owned<IHVundArg> helper(&activity.getHelper());
        if (auto *reader = dynamic_cast<IHVundLocalResultReadArg *>(helper.get()))
            readers.push_back(resultOf(activity, reader->querySequence()));
        else if (auto *writer = dynamic_cast<IHVundLocalResultWriteArg *>(helper.get()))
            writers.push_back(resultOf(activity, writer->querySequence()));
        else if (auto *loop = dynamic_cast<IHVundLoopArg *>(helper.get()))
            noteLoop(activity, loop->getFlags() & LFcounter);
        else if (auto *graphLoop = dynamic_cast<IHVundGraphLoopArg *>(helper.get()))
            noteGraphLoop(activity, graphLoop->getFlags() & GLFcounter);
        else if (activity.getKind() == VAKgraphloopresultread || activity.getKind() == VAKnwaygraphloopresultread)
            readers.push_back(resultOf(activity, anyIteration));
        else if (activity.getKind() == VAKgraphloopresultwrite)
            writers.push_back(resultOf(activity, anyIteration));
    }
    void noteLoop(const IQuirnServerActivityFactory &loop, bool hasCounter)
    {
        constexpr unsigned outputOfBody = 0, inputOfBody = 1, counterOfBody = 2;
        writers.push_back(resultOf(loop, inputOfBody));
        readers.push_back(resultOf(loop, outputOfBody));
        if (hasCounter)
            writers.push_back({loop.queryGraphId(), counterOfBody, &loop, Linked<IOutputMetaData>(counter.get())});
    }
    void noteGraphLoop(const IQuirnServerActivityFactory &loop, bool hasCounter)
    {
        constexpr unsigned counterOfBody = 0;
        writers.push_back(resultOf(loop, anyIteration));
        readers.push_back(resultOf(loop, anyIteration));
        if (hasCounter)
            writers.push_back({loop.queryGraphId(), counterOfBody, &loop, Linked<IOutputMetaData>(counter.get())});
    }
    static Result resultOf(const IQuirnServerActivityFactory &activity, unsigned number)
    {
        return {activity.queryGraphId(), number, &activity, Linked<IOutputMetaData>(activity.queryOutputMeta())};
    }

    static void compare(const IQuirnServerActivityFactory &giver, IOutputMetaData *given,
                        const IQuirnServerActivityFactory &reader, IOutputMetaData *read)
    {
        if (!isMisread(given, read))
            return;
        StringBuffer giverName, readerName;
        throwErrorf(errorEdge, "Activity %s has rows of \"%s\", but gets \"%s\" from %s",
                    reader.describe(readerName).text(), describeFormat(read), describeFormat(given),
                    giver.describe(giverName).text());
    }

    std::vector<Result> readers, writers;
    const Owned<IOutputMetaData> counter{new CFixedRowMeta(sizeof(unsigned))};
};

} // namespace

void settleFormats(const ActivityArray &graph)
{
    FormatFlow(graph).settleAll();
    FormatCheck().check(graph);
}
