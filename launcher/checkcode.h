#pragma once

// Calls the code of a helper before its query is published. Finds conditions on fields that do not exist, operations
// that are missing, and rows that are read or written in another format than they have.
//
// The code gets rows that are made up. This happens in a process of its own, because it may need things that only exist
// in a real run. If it fails in another way, or needs much time or memory, the result is unknown.

#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/serverfactory.h"
#include "launcher/askapart.h"
#include "platform/formats/csv.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/textwriters.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <string>
#include <sys/resource.h>
#include <sys/time.h>
#include <tuple>
#include <unistd.h>
#include <vector>

class CodeCheck
{
public:
    static constexpr char unusedQuery[] = "has a child query, but does not run it";

    /// Returns what is wrong with the helper of the activity. Empty: no mistake was found.
    static std::string findMistake(const ActivityArray &graph, const IQuirnServerActivityFactory &activity,
                                   bool isInChildQuery)
    {
        return askApart([&]() -> std::string {
            becomeHarmless();
            std::string last;
            // What one request causes, as with a field that it names, is told in other words for the next one.
            for (const char *value : {"", "739", "740"}) {
                CodeCheck check(activity, value);
                check.callAll(graph, isInChildQuery);
                if (!check.mistake.empty() && check.mistake == last)
                    return last;
                last = check.mistake;
            }
            return {};
        });
    }

private:
    using Formats = std::vector<IOutputMetaData *>; // null: not known

    /// All parameters of the request have the same value, which is empty or a number.
    struct Request : CRefusingCodeContext
    {
        Request(const IQuirnServerActivityFactory &activity, const char *value) : activity(activity), value(value) {}
        void getResultString(unsigned &length, char *&text, const char *, unsigned) override
        {
            length = unsigned(strlen(value));
            text = rtlCopyText(value);
        }
        bool getResultBool(const char *, unsigned) override { return *value; }
        IVundChildGraph *resolveChildQuery(int64_t wanted, IHVundArg *) override
        {
            hasAsked = true;
            unsigned id = 0;
            for (unsigned i = 0; const ActivityArray *child = activity.queryChildQuery(i, id); ++i)
                if (id == wanted)
                    return new EmptyGraph(*child);
            throwErrorf(RtlErrBadLayout, "The helper asks for child query %lld, which is not its own",
                        (long long)wanted);
        }
        const IQuirnServerActivityFactory &activity;
        const char *const value;
        bool hasAsked = false;
    };
    /// Its results have no rows, but the address of a row that is tried. So they are known where the helper puts them.
    struct EmptyGraph : CInterfaceOf<IVundChildGraph>, CInterfaceOf<IOxtGraphResults>
    {
        explicit EmptyGraph(const ActivityArray &graph) : graph(graph) {}
        IOxtGraphResults *evaluate(unsigned, const byte *) override { return linked<IOxtGraphResults>(this); }
        void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override
        {
            count = 0;
            rows = nullptr;
            for (unsigned i = 0; i < graph.ordinality(); ++i) {
                const Owned<IHVundArg> helper(&graph.serverItem(i).getHelper());
                auto *result = dynamic_cast<IHVundLocalResultWriteArg *>(helper.get());
                if (result && result->querySequence() == id)
                    rows = (const byte **)rtlTryRow(result->queryOutputMeta());
            }
        }
        void getDictionaryResult(unsigned &, const byte **&, unsigned) override { throwUnexpectedCall("dictionary"); }
        const void *getLinkedRowResult(unsigned) override { throwUnexpectedCall("row"); }
        const ActivityArray &graph;
    };
    struct Taker : IIndexReadContext
    {
        void append(IKeySegmentMonitor *) override {}
        void append(FFoption, const IFieldFilter *taken) override { taken->Release(); }
        void append(const RtlRecord &, const FieldRanges &) override {}
    };

    /// What operations get, by the types of their parameters.
    class Arguments
    {
    public:
        explicit Arguments(const Formats &rows) : rows(rows) {}
        operator const void *() { return rtlTryRow(rows[std::min(next++, rows.size() - 1)]); }
        operator const byte *() { return static_cast<const byte *>(static_cast<const void *>(*this)); }
        operator const void **()
        {
            for (const void *&row : group)
                row = *this;
            return group;
        }
        operator ARowBuilder &() { return out; }
        operator rtlRowBuilder &() { return extract; }
        operator IXmlWriter &() { return xml; }
        operator ICsvFieldWriter &() { return csv; }
        operator IIndexReadContext *() { return &taker; }
        operator unsigned &() { return numbers[nextNumber++]; }
        operator uint64_t &() { return counter; }
        operator char *&() { return text; }
        template <class Other> operator Other *() { return nullptr; }

        void restart() { next = nextNumber = 0; }

    private:
        const Formats rows; // further rows have the last one
        size_t next = 0, nextNumber = 0;
        const void *group[3];
        // How many rows there are, or which one it is. A join then gets flags, which say that both sides have a row.
        unsigned numbers[2] = {1, JTFmatchedleft | JTFmatchedright};
        uint64_t counter = 0; // the first row of a table
        char *text = nullptr;
        MemoryBuffer made;
        RtlBufferRowBuilder out{made};
        rtlRowBuilder extract;
        CommonXmlWriter xml{0};
        CSVOutputStream csv;
        Taker taker;
    };

    CodeCheck(const IQuirnServerActivityFactory &activity, const char *value)
        : activity(activity), request(activity, value), helper(&activity.getHelper())
    {
    }
    void callAll(const ActivityArray &graph, bool isInChildQuery)
    {
        attempt([&] {
            helper->create(&request, nullptr, nullptr);
            helper->begin(isInChildQuery ? rtlTryRow(activity.queryExtractFormat()) : nullptr, nullptr);
            Formats inputs;
            for (unsigned i = 0, output = 0; i < activity.numInputs(); ++i)
                if (const unsigned source = activity.getInput(i, output); source != NotFound)
                    inputs.push_back(getOutputFormat(graph.serverItem(source), output).get());
            if (canRead<IHVundDiskReadBaseArg>(inputs) && canRead<IHVundIndexReadBaseArg>(inputs)) {
                inputs.resize(std::max<size_t>(inputs.size(), 1));
                callOptional(inputs);
                callNeeded(inputs);
            }
            const bool runsWithoutAsking = as<IHVundLoopArg>() || as<IHVundGraphLoopArg>() || as<IHVundRemoteArg>();
            unsigned id;
            if (mistake.empty() && activity.queryChildQuery(0, id) && !request.hasAsked && !runsWithoutAsking)
                mistake = unusedQuery;
        });
    }
    /// Returns false if the helper says that it finds nothing. The activity then does not ask it any further.
    template <class Read> bool canRead(Formats &inputs) const
    {
        Read *const read = as<Read>();
        if (read && inputs.empty())
            inputs.push_back(read->queryProjectedDiskRecordSize());
        return !read || read->canMatchAny();
    }
    /// Some activities do not need these.
    void callOptional(const Formats &inputs)
    {
        call(output, inputs, &IHVundDiskReadBaseArg::createSegmentMonitors,
             &IHVundIndexReadBaseArg::createSegmentMonitors, &IHVundDiskReadArg::canMatch,
             &IHVundIndexReadArg::canMatch, &IHVundDiskReadArg::transform, &IHVundIndexReadArg::transform,
             &IHVundDiskCountArg::numValid, &IHVundIndexCountArg::numValid, &IHVundCompoundNormalizeExtra::first,
             &IHVundCompoundAggregateExtra::clearAggregate, &IHVundCompoundAggregateExtra::processRow,
             &IHVundRowAggregator::processFirst, &IHVundRowAggregator::processNext, &IHVundDedupArg::matches,
             &IHVundTopNArg::compareBest, &IHVundQuantileArg::transform, &IHVundPrefetchProjectArg::preTransform,
             &IHVundPrefetchProjectArg::transform, &IHVundNWayMergeJoinArg::getPosition,
             &IHVundNWayMergeJoinArg::transform, &IHVundLoopArg::entersLoop, &IHVundLoopArg::continueLoop,
             &IHVundTraceArg::accepts, &IHVundJoinCommon::match, &IHVundJoinCommon::transform,
             &IHVundJoinCommon::transformGroup, &IHVundWorkUnitWriteArg::serializeXml, &IHVundXmlWriteExtra::writeRow,
             &IHVundCsvWriteExtra::writeRow, &IHVundSoapActionArg::writeRequest,
             &IHVundPipeInputExtra::getRowCommandLine);
        call(nullptr, inputs, &IHVundHashDedupArg::createKey, &IHVundIndexWriteArg::transform,
             &IHVundFetchBaseArg::getFilePosition, &IHVundFetchBaseArg::extractFields);
        if (auto *fetch = as<IHVundFetchArg>())
            call(output, {fetch->queryProjectedDiskRecordSize(), fetch->queryExtractedMeta()},
                 &IHVundFetchArg::transform);
        if (auto *join = as<IHVundKeyedJoinArg>())
            callJoin(*join, inputs[0]);
    }
    void callJoin(IHVundKeyedJoinArg &join, IOutputMetaData *left)
    {
        // Datasets are not sent to agents, but code can read the other fields as those of the left row.
        const bool hasDatasets = left && left->queryTypeInfo() && left->queryTypeInfo()->hasDatasets();
        IOutputMetaData *const sent = hasDatasets ? nullptr : join.queryIndexReadInputMeta();
        call(nullptr, {sent}, &IHVundKeyedJoinArg::createSegmentMonitors);
        call(nullptr, {sent, join.queryProjectedIndexRecordSize()}, &IHVundKeyedJoinArg::indexMatches);
        call(nullptr, {sent, join.queryProjectedDiskRecordSize()}, &IHVundKeyedJoinArg::fetchMatches);
        call(output, {left, join.queryJoinFieldsMeta()}, &IHVundKeyedJoinArg::leftRowCanMatch,
             &IHVundKeyedJoinArg::transform, &IHVundKeyedJoinArg::transformGroup);
    }
    void callNeeded(const Formats &inputs)
    {
        areNeeded = true;
        call(output, inputs, &IHVundFilterArg::accepts, &IHVundFilterGroupArg::accepts, &IHVundProjectArg::transform,
             &IHVundCountProjectArg::transform, &IHVundFilterProjectArg::transform, &IHVundNormalizeArg::getRowCount,
             &IHVundNormalizeArg::transform, &IHVundGroupArg::sameGroup, &IHVundRollupArg::matches,
             &IHVundRollupArg::transform, &IHVundRollupGroupArg::transform, &IHVundCombineArg::transform,
             &IHVundCombineGroupArg::transform, &IHVundFirstNArg::getLimit, &IHVundLimitArg::getRowLimit,
             &IHVundIfArg::isTrue, &IHVundCaseArg::getBranchNumber, &IHVundParseArg::getSearchText,
             &IHVundXmlParseArg::getSearchText, &IHVundChooseSetsExArg::getCategory);
        call(output, {output, inputs[0]}, &IHVundIterateArg::transform);
        if (auto *process = as<IHVundProcessArg>())
            call(output, {inputs[0], process->queryRightMeta()}, &IHVundProcessArg::transform);
        if (auto *table = as<IHVundInlineTableArg>(); table && table->getRowCount())
            call(output, inputs, &IHVundInlineTableArg::buildRow);
    }
    template <class I> I *as() const { return dynamic_cast<I *>(helper.get()); }
    /// Calls those of the operations that the helper has. They get rows of these formats, and may make one of `made`.
    template <class... Operations> void call(IOutputMetaData *made, const Formats &rows, Operations... operations)
    {
        Arguments arguments(rows);
        (callOne(made, arguments, operations), ...);
    }
    template <class I, class Result, class... Parameters>
    void callOne(IOutputMetaData *made, Arguments &arguments, Result (I::*operation)(Parameters...))
    {
        I *const known = as<I>();
        if (!known)
            return;
        attempt([&] {
            arguments.restart();
            std::tuple<Parameters...> inOrder{static_cast<Parameters>(arguments)...};
            const RtlFirstRowScope scope(made ? &static_cast<ARowBuilder &>(arguments) : nullptr, made);
            std::apply([&](auto &...each) { (known->*operation)(each...); }, inOrder);
        });
    }
    template <class Ask> void attempt(Ask ask)
    {
        if (!mistake.empty())
            return;
        try {
            ask();
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            StringBuffer text;
            failure->errorMessage(text);
            if (failure->errorCode() == RtlErrBadLayout ||
                (areNeeded && failure->errorCode() == RtlErrMissingOperation))
                mistake = text.text();
        }
    }

    /// If the code crashes or never returns, this process ends silently.
    static void becomeHarmless()
    {
        constexpr unsigned patienceSeconds = 5; // for code that waits
        constexpr itimerval processorTime{{}, {0, 100000}};
        constexpr rlim_t moreMemory = 64 << 20;
        const rlimit none{0, 0}, memory{getAddressSpace() + moreMemory, RLIM_INFINITY};
        setrlimit(RLIMIT_CORE, &none);
        setrlimit(RLIMIT_AS, &memory);
        for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGALRM, SIGPROF})
            ::signal(signal, SIG_DFL);
        setitimer(ITIMER_PROF, &processorTime, nullptr);
        alarm(patienceSeconds);
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
        setrlimit(RLIMIT_NOFILE, &none); // the code cannot open files or connections
    }
    static rlim_t getAddressSpace()
    {
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages * rlim_t(sysconf(_SC_PAGESIZE));
    }

    const IQuirnServerActivityFactory &activity;
    Request request;
    const Owned<IHVundArg> helper;
    IOutputMetaData *const output = helper->queryOutputMeta();
    std::string mistake;
    bool areNeeded = false; // whether the activity always calls the operations
};
