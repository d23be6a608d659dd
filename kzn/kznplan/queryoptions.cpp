/*
 * Keeps one table of the options that a query or a request may set, and uses it to read values
 * into QueryOptions, to refuse unknown names and to write the reference. Values come in layers:
 * setFromWorkUnit puts the workunit and then the query-set entry over what the object holds, and
 * setFromContext puts a request over that. Both read through readOption and end with makeSound and
 * an update of the trace flags. Wrong values of a workunit are passed over there and reported by
 * findWrongOption, while those of a request throw. A request can move some options in one
 * direction only, so setFromContext compares with the values it started from.
 */
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/traceoptions.h"
#include "kzn/kznplan/optionchanges.h"
#include "platform/core/error.h"
#include "platform/core/misspelt.h"
#include "platform/core/optionvalue.h"
#include "platform/observe/traceflags.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <cstring>
#include <variant>

namespace {

// ---- The options that a query or a request may set -----------------------------------------------------------------

constexpr unsigned ofWorkunit = 1;
// These are bits, so a row can name several places and be tested with `&`: `both | elementFirst`
// is 1 + 4 + 8 = 13.
constexpr unsigned ofQuerySet = 2;
constexpr unsigned ofRequest = 4;
constexpr unsigned elementFirst = 8; // applies if a request has both forms

/// A type stands for an option that is read where it is needed.
using Field = std::variant<OptionType, bool QueryOptions::*, int QueryOptions::*, unsigned QueryOptions::*,
                           memsize_t QueryOptions::*>;

/// The workunit uses the name `attribute` without its "@". Requests may give an attribute or an element.
struct Option
{
    // Begins with "@", as attributes of a tree do. Code that needs the bare name skips one
    // character with `+ 1`, so a name entered without the "@" would lose its first letter.
    const char *attribute;
    const char *element; // null: requests can only give an attribute
    // A member pointer also fixes how the value is parsed: readOption derives the expected kind
    // and range from the type of the member, so a new type in QueryOptions changes what is
    // accepted.
    Field field;
    // Bits of the places that may set the option. `elementFirst` may be added; it is not a place
    // and only turns round the lookup in setFromContext.
    unsigned places;
    // For the reference. An option without `help` is accepted, but not shown.
    const char *missing; // what applies if nobody sets it: a value, or options of the node
    // Must not be null, because describeQueryOptions looks at its first character. It becomes a
    // cell of a Markdown table, so a "|" in it would break the row.
    const char *help;
};

// The query-set entry is read only for rows with this value: the priority, the three time limits
// and the memory limit.
constexpr unsigned anywhere = ofWorkunit | ofQuerySet | ofRequest;
constexpr unsigned both = ofWorkunit | ofRequest;
// A row with one of these has its value checked by readOption but not stored. `@priority` is such
// a row because its value must be clamped and selects other defaults, so both setters read it
// themselves.
constexpr OptionType flag = OptionType::Bool, number = OptionType::Int, text = OptionType::Text;

// A new row is enough to have an option accepted, checked, stored and documented. The reference
// lists the rows in this order. If a row has no member pointer, other code must fetch the value.
const Option optionTable[] = {
    {"@priority", "_Priority", number, anywhere, "0",
     "0: low, 1: high, 2: SLA (the highest), -1: in the background. A request can only lower it"},
    {"@timeLimit", "_TimeLimit", &QueryOptions::timeLimit, anywhere, "`defaultLowPriorityTimeLimit`",
     "Milliseconds after which the query fails. 0: never. For other priorities, the default is "
     "`defaultHighPriorityTimeLimit` or `defaultSLAPriorityTimeLimit`"},
    {"@warnTimeLimit", "_WarnTimeLimit", &QueryOptions::warnTimeLimit, anywhere, "`defaultLowPriorityTimeWarning`",
     "Milliseconds after which the query is logged as slow. 0: never"},
    {"@minTimeLimit", "_MinTimeLimit", &QueryOptions::minTimeLimit, anywhere, "`defaultLowPriorityTimeMinimum`",
     "Milliseconds that the query takes at least. A faster reply is held back. Requests can ask for 10 seconds at "
     "most, and get less if many do"},
    {"@memoryLimit", "_MemoryLimit", &QueryOptions::memoryLimit, anywhere, "`defaultMemoryLimit`",
     "Row memory that the query may use, in bytes. 0: no limit"},
    {"@traceLimit", "_TraceLimit", &QueryOptions::traceLimit, both, "`traceLimit`",
     "Rows that a `trace` activity logs, unless its helper says another number"},
    {"@parallelJoinPreload", "_ParallelJoinPreload", &QueryOptions::parallelJoinPreload, both,
     "`defaultParallelJoinPreload`", "Rows that parallel joins read ahead. -1: all"},
    {"@fullKeyedJoinPreload", "_FullKeyedJoinPreload", &QueryOptions::fullKeyedJoinPreload, both,
     "`defaultFullKeyedJoinPreload`", "Rows that full keyed joins read ahead. -1: all"},
    {"@keyedJoinPreload", "_KeyedJoinPreload", &QueryOptions::keyedJoinPreload, both, "`defaultKeyedJoinPreload`",
     "Rows that half keyed joins read ahead. -1: all"},
    {"@concatPreload", "_ConcatPreload", &QueryOptions::concatPreload, both, "`defaultConcatPreload`",
     "Rows that concatenations read ahead. -1: all"},
    {"@fetchPreload", "_FetchPreload", &QueryOptions::fetchPreload, both, "`defaultFetchPreload`",
     "Rows that fetches read ahead. -1: all"},
    {"@prefetchProjectPreload", "_PrefetchProjectPreload", &QueryOptions::prefetchProjectPreload, both,
     "`defaultPrefetchProjectPreload`", "Rows that prefetch projects read ahead. -1: all"},
    {"@bindCores", "_bindCores", &QueryOptions::bindCores, both, "`coresPerQuery`",
     "Number of processor cores that the query is bound to. 0: not bound"},
    {"@strandBlockSize", "_strandBlockSize", &QueryOptions::strandBlockSize, both, "`defaultStrandBlockSize`",
     "Rows in one block of a strand. Strands are the parallel parts of an activity. A request can only raise it"},
    {"@forceNumStrands", "_forceNumStrands", &QueryOptions::forceNumStrands, both, "`defaultForceNumStrands`",
     "Number of strands of each activity. 0: the activity decides. A request can only lower it"},
    {"@heapFlags", "_HeapFlags", &QueryOptions::heapFlags, both, "0",
     "How rows are allocated. 1: several at a time, 4: each activity has a heap of its own"},
    {"@checkingHeap", "_CheckingHeap", &QueryOptions::checkingHeap, both, "`checkingHeap`",
     "Check the rows of the query for damage. This is slow"},
    {"@disableLocalOptimizations", nullptr, &QueryOptions::disableLocalOptimizations, ofWorkunit,
     "`disableLocalOptimizations`", "Read data on this machine in the same way as data on other machines"},
    {"@stripWhitespaceFromStoredDataset", "_StripWhitespaceFromStoredDataset",
     &QueryOptions::stripWhitespaceFromStoredDataset, both | elementFirst, "`defaultStripLeadingWhitespace`",
     "Ignore white space around the values of rows in a request"},
    {"@timeActivities", "_TimeActivities", &QueryOptions::timeActivities, both, "`timeActivities`",
     "Measure the time of each activity"},
    {"@allSortsMaySpill", nullptr, &QueryOptions::allSortsMaySpill, ofWorkunit, "false",
     "Sorts and joins write rows to the disk if there is not enough memory"},
    {"@traceEnabled", "_TraceEnabled", &QueryOptions::traceEnabled, both, "`traceEnabled`",
     "`trace` activities log their rows"},
    {"@failOnLeaks", "_FailOnLeaks", &QueryOptions::failOnLeaks, both, "`alwaysFailOnLeaks`",
     "Fail if an activity was not stopped"},
    {"@collectFactoryStatistics", "_CollectFactoryStatistics", &QueryOptions::collectFactoryStatistics, both,
     "`collectFactoryStatistics`", "Add what this run counts to the statistics of the query"},
    {"@noSeekBuildIndex", "_NoSeekBuildIndex", &QueryOptions::noSeekBuildIndex, both, "`noSeekBuildIndex`",
     "Write index files from beginning to end, without going back. Storage that only appends needs this"},
    {"@generateGlobalId", nullptr, &QueryOptions::generateGlobalId, ofWorkunit, "false",
     "Give an id to requests that have none. The log and calls to other services show it"},
    {"@parallelWorkflow", "_parallelWorkflow", &QueryOptions::parallelWorkflow, both, "false",
     "Run independent items of the workflow in parallel. A request can only turn it off"},
    {"@numWorkflowThreads", "_numWorkflowThreads", &QueryOptions::numWorkflowThreads, both, "1",
     "Threads of a parallel workflow. A request can only lower it"},
    {"@statsToWorkunit", "_statsToWorkunit", &QueryOptions::statsToWorkunit, ofRequest, "false",
     "Store the statistics of this run as a workunit"},
    {"@executeDependenciesSequentially", "_ExecuteDependenciesSequentially",
     &QueryOptions::executeDependenciesSequentially, both, "`executeDependenciesSequentially`",
     "Run the dependencies of an activity one after another. A request can only turn it on"},
    {"@startInputsSequentially", "_StartInputsSequentially", &QueryOptions::startInputsSequentially, both,
     "`startInputsSequentially`", "Start the inputs of an activity one after another. A request can only turn it on"},
    {"@traceActivityCharacteristics", "_TraceActivityCharacteristics", &QueryOptions::traceActivityCharacteristics,
     both, "`traceActivityCharacteristics`", "Log what activities know about the rows of their inputs"},
    {"@layoutTranslation", nullptr, text, ofWorkunit, "`fieldTranslationEnabled`",
     "How files are read whose layout differs from the one that the query expects"},
    {"@sinkMode", nullptr, text, ofWorkunit, "`sinkMode`", "How the outputs of a graph run"},
    {"@maxCsvRowSizeMb", nullptr, number, ofWorkunit, "10", "Size of the longest line of a CSV file, in MB"},
    {"@defaultIndexCompression", nullptr, text, ofWorkunit, "`lz4`",
     "Compression of the indexes that the query writes: `lz4`, `lz4hc` or `none`"},
    {"@outputLimitMb", nullptr, number, ofWorkunit, "10", "Size of the largest result of a workunit, in MB"},
    // These are for workunits from other tools.
    {"@outputLimit", nullptr, text, ofWorkunit, "", ""},
    {"@blindLogging", nullptr, text, ofWorkunit, "", ""},
    {"@BreakAtStart", nullptr, text, ofWorkunit, "", ""},
    {"@CallerId", nullptr, text, ofWorkunit, "", ""},
    {"@Debug", nullptr, text, ofWorkunit, "", ""},
    {"@expandPersistInputDependencies", nullptr, text, ofWorkunit, "", ""},
    {"@freezepersists", nullptr, text, ofWorkunit, "", ""},
    {"@scope", nullptr, text, ofWorkunit, "", ""},
    {"@targetClusterType", nullptr, text, ofWorkunit, "", ""},
    {"@traceQuirnPeakMemory", nullptr, text, ofWorkunit, "", ""},
    // These say how a request is answered, not how its query runs.
    {"@blind", "_blind", flag, ofRequest, "", ""},
    {"@break", nullptr, flag, ofRequest, "", ""},
    {"@debug", nullptr, flag, ofRequest, "", ""},
    {"@format", nullptr, text, ofRequest, "", ""},
    {"@log", nullptr, flag, ofRequest, "", ""},
    {"@perf", nullptr, flag, ofRequest, "", ""},
    {"@statsId", nullptr, text, ofRequest, "", ""},
    {"@summaryStats", nullptr, flag, ofRequest, "", ""},
    {"@traceLevel", nullptr, number, ofRequest, "", ""},
    {"@trim", nullptr, flag, ofRequest, "", ""},
    {"@uid", nullptr, text, ofRequest, "", ""},
    {"@wuid", nullptr, text, ofRequest, "", ""},
};

// ---- Reading -------------------------------------------------------------------------------------------------------

/// Reads the value into its field, if it has one. Returns null, or what the value should be. An empty value says
/// nothing, so the option keeps the value that it has.
const char *readOption(QueryOptions &options, const Option &option, const char *value)
{
    // parseOption delivers its result here, for switches too. It hides the constant `number` from
    // above. `real` is only there because parseOption takes it.
    int64_t number = 0;
    double real;
    if (!value || !value[strspn(value, " \t\r\n")])
        return nullptr;
    // The lambda is compiled once for each alternative of the variant, so `if constexpr` is
    // needed: `options.*member` would not compile for an OptionType.
    return std::visit(
        [&](auto member) -> const char * {
            if constexpr (std::is_same_v<decltype(member), OptionType>) {
                // Nothing is stored, but the caller still learns if the text does not fit the kind
                // of option.
                return parseOption(member, value, number, real);
            } else {
                auto &field = options.*member;
                using T = std::remove_reference_t<decltype(field)>;
                // `int` and `unsigned` members share OptionType::Int, so the sign has to be
                // checked separately below.
                constexpr OptionType type = std::is_same_v<T, bool>        ? OptionType::Bool
                                            : std::is_same_v<T, memsize_t> ? OptionType::Int64
                                                                           : OptionType::Int;
                // Returning before the assignment leaves the field as it was, which
                // setFromWorkUnit relies on when it ignores the result.
                if (const char *wanted = parseOption(type, value, number, real))
                    return wanted;
                // Without this, -1 for `timeLimit` would be stored as 4294967295. For
                // `concatPreload`, an `int`, -1 is valid and passes. The type is tested as well
                // because `bool` counts as unsigned in C++.
                if (std::is_unsigned_v<T> && number < 0 && type == OptionType::Int)
                    return "0 or more";
                field = T(number);
                return nullptr;
            }
        },
        option.field);
}

bool isThere(const IPropertyTree &tree, const char *name)
{
    // The first character tells where to look: "@timeLimit" is an attribute, "_TimeLimit" a child
    // element. A null name counts as absent, so rows without an element need no special case.
    return name && (*name == '@' ? tree.queryAttribute(name) != nullptr : tree.queryChildNamed(name) != nullptr);
}

/// Returns the first of the two names that the tree has, or null. An option may lack one of them.
const char *findProp(const IPropertyTree &tree, const char *name1, const char *name2)
{
    // If both are there, the first wins and the second is not looked at, so the order of the
    // arguments is the precedence.
    return isThere(tree, name1) ? name1 : isThere(tree, name2) ? name2 : nullptr;
}

/// Compares a name with the options of these places. Trace flags can be set anywhere.
MeantName compareOptions(std::string_view written, unsigned places)
{
    // Expects the name without "@", because the names it is compared with have none either. The
    // result tells whether the name exists and, if not, which one may have been meant.
    MeantName name(written);
    // One common bit is enough. Only the attribute names are compared, not the element forms with
    // "_".
    for (const Option &option : optionTable)
        if (option.places & places)
            name.compare(option.attribute + 1);
    for (const TraceOption &flag : quirnTraceOptions)
        name.compare(flag.name);
    return name;
}

// Keeps a priority from -1 to 2: 7 becomes 2, and -5 becomes -1. setFromWorkUnit uses the result
// to choose an array index, so it must not skip this.
int clampPriority(int priority) { return std::clamp(priority, -1, int(SLAPriority)); }

/// Corrects values that could do harm, because workunits and requests come from clients.
void makeSound(QueryOptions &options)
{
    // Must run after all sources have been merged, because a later value could bring back a zero
    // or a large number.
    if (!options.strandBlockSize)
        options.strandBlockSize = defaultStrandBlockSize;
    // No client may make this process start any number of threads.
    constexpr unsigned mostThreads = 256;
    // 1000 becomes 256. Smaller numbers stay, and so does 0 for `forceNumStrands`, where it means
    // that the activity decides.
    options.numWorkflowThreads = std::min(options.numWorkflowThreads, mostThreads);
    options.forceNumStrands = std::min(options.forceNumStrands, mostThreads);
    // -1 becomes 2147483647. The other preloads keep their negative values.
    if (options.prefetchProjectPreload < 0) // negative means all, but places are counted
        options.prefetchProjectPreload = INT32_MAX;
}

} // namespace

// Says that something has changed, not what. Code that remembers an earlier count can compare it
// with the current one. It is atomic, so threads may count and read without a lock.
static std::atomic<unsigned> optionChanges{0};
void noteOptionChanged() { ++optionChanges; }
unsigned countOptionChanges() { return optionChanges; }

// The order matters: the priority selects the default time limits, then the options in the table
// may replace them, and the corrections come last.
void QueryOptions::setFromWorkUnit(const IConstWorkUnit &workunit, const IPropertyTree *stateInfo)
{
    // The value that the object already has is the fallback, and the result is in turn the
    // fallback for the query-set entry, which therefore wins.
    int wanted = workunit.getOptionInt("priority", priority);
    if (stateInfo)
        wanted = stateInfo->readInt("@priority", wanted);
    // Both start equal. Later a request lowers only `dynPriority`, and `priority` remains the
    // upper bound.
    dynPriority = priority = clampPriority(wanted);
    // Without the lower bound, a priority of -1 would read before the beginning of the three
    // arrays.
    const int limits = std::max(priority, int(LowPriority)); // background runs have the limits of low priority
    // These must be set before the loop, or they would overwrite what the query asks for. A query
    // of priority 1 gets `defaultTimeLimit[1]`, but 5000 if its workunit sets `timeLimit` to 5000.
    timeLimit = unsigned(defaultTimeLimit[limits]);
    warnTimeLimit = unsigned(defaultWarnTimeLimit[limits]);
    minTimeLimit = unsigned(defaultMinTimeLimit[limits]);

    // Wrong values are refused before a query is published. If there are any, the node's values stay.
    for (const Option &option : optionTable) {
        // A new buffer for each option, so that no text of the previous one is left in it.
        StringBuffer value;
        if (option.places & ofWorkunit)
            readOption(*this, option, workunit.getOption(option.attribute + 1, value).text());
        // Read after the workunit, so the query-set entry wins where both have a value. If it
        // lacks the attribute or leaves it blank, the workunit's value stays.
        if (stateInfo && (option.places & ofQuerySet))
            readOption(*this, option, stateInfo->queryAttribute(option.attribute));
    }
    // The table has these two as text, so the loop has checked but not stored them. Here their
    // names are turned into enum values; an empty one keeps the current mode.
    StringBuffer translation, sinks;
    if (!workunit.getOption("layoutTranslation", translation).isEmpty())
        enableFieldTranslation = getTranslationMode(translation.text(), false);
    if (!workunit.getOption("sinkMode", sinks).isEmpty())
        sinkMode = getSinkMode(sinks.text());
    makeSound(*this);
    // Trace flags are not fields of this object: they are read and changed through functions of
    // their own, so this call has an effect beyond the QueryOptions.
    updateTraceFlags(loadTraceFlags(&workunit, quirnTraceOptions, queryTraceFlags()), false);
}

// Expects the name with its "@". A colon marks a name with a namespace prefix, such as "@xmlns:a",
// and "@xmlns" itself declares the default namespace.
bool isNoOption(const char *attribute)
{
    const auto isSame = [attribute](const Option &option) { return equalNoCase(option.attribute, attribute); };
    // The last test is still needed after the search of the table, because trace flags are
    // accepted too and are not in it. It compares with many names, so it runs only if the cheaper
    // tests have not decided.
    return std::none_of(std::begin(optionTable), std::end(optionTable), isSame) && !strchr(attribute, ':') &&
           strcmp(attribute, "@xmlns") != 0 && !compareOptions(attribute + 1, ofRequest).exists();
}

// Outside XML, an unknown attribute always throws. In XML, attributes may have other uses, so one
// is refused only if it resembles an option and is probably a typing error, or if there are too
// many.
static void refuseUnknownOptions(const IPropertyTree &request, bool isXml)
{
    constexpr unsigned mostOthers = 20; // because each is compared with all options
    unsigned others = 0;
    Owned<IPTreeAttributeIterator> attribute(request.getAttributes());
    for (bool more = attribute->first(); more; more = attribute->next()) {
        const char *written = attribute->queryName();
        if (!isNoOption(written))
            continue;
        const MeantName name = compareOptions(written + 1, ofRequest);
        // `others` is only counted for XML attributes that resemble nothing, because `||` stops
        // earlier for the rest. Twenty of them pass and the 21st throws. The precision in the
        // format keeps a very long name out of the message.
        if (!isXml || !name.queryMeant().empty() || ++others > mostOthers)
            throwErrorf(MSGAUD_user, errorDataValue,
                        "There is no option %.200s%s A parameter of the query has no @, and is an element in XML",
                        name.describe().c_str(), name.queryMeant().empty() ? "." : "");
    }
}

// Works on a run's copy of the query's options, since the values found here are the bounds for the
// request. Calling it on fresh defaults would measure the request against the node's settings
// instead.
void QueryOptions::setFromContext(const IPropertyTree &request, bool isXml)
{
    // With a query of priority 1, a request for 2 gets 1, and a request for 0 or -1 gets what it
    // asks for. The time limits are not chosen again for the lower priority.
    if (const char *name = findProp(request, "@priority", "_Priority"))
        dynPriority = std::min(clampPriority(request.readInt(name, priority)), priority);

    // Must be copied before the loop, which overwrites the fields. The limits below need the
    // query's own values.
    const QueryOptions own(*this);
    // Comes before the loop, so a misspelt name is reported before an option from the table is
    // stored.
    refuseUnknownOptions(request, isXml);
    for (const Option &option : optionTable) {
        if (!(option.places & ofRequest))
            continue;
        // Normally the attribute wins over the element. For `stripWhitespaceFromStoredDataset` it
        // is the other way round.
        const char *name = option.places & elementFirst ? findProp(request, option.element, option.attribute)
                                                        : findProp(request, option.attribute, option.element);
        // Without a name the value is null, which readOption accepts, so `name` is not null when
        // the message below is made.
        const char *value = name ? request.queryText(name) : nullptr;
        // When this throws, the options from earlier rows are already stored, so the object is
        // partly changed.
        if (const char *wanted = readOption(*this, option, value))
            throwErrorf(MSGAUD_user, errorDataValue, "The option %s should be %s, not '%.100s'", name, wanted, value);
    }
    // A run that is held back keeps its memory, so clients may not ask for a long time.
    constexpr unsigned longestForClientsMs = 10000;
    // If the query has 0 and the request asks for 60000, the result is 10000. If the query itself
    // has 30000, the same request gets 30000. A request for 5000 gets 5000 in both cases.
    minTimeLimit = std::min(minTimeLimit, std::max(own.minTimeLimit, longestForClientsMs));
    // Only the author knows whether several threads can run the code of the query.
    forceNumStrands = std::min(forceNumStrands, own.forceNumStrands);
    // With 4 threads in the query, a request for 8 gets 4 and a request for 2 gets 2.
    numWorkflowThreads = std::min(numWorkflowThreads, own.numWorkflowThreads);
    // `&&` lets a request turn parallel work off but not on. The two sequential options use `||`
    // for the same reason: they can be turned on but not off.
    parallelWorkflow = parallelWorkflow && own.parallelWorkflow;
    executeDependenciesSequentially = executeDependenciesSequentially || own.executeDependenciesSequentially;
    startInputsSequentially = startInputsSequentially || own.startInputsSequentially;
    // A block of one row costs as much as one of hundreds.
    strandBlockSize = std::max(strandBlockSize, own.strandBlockSize);
    // Repeated here because the request has brought new values, for example a negative
    // `prefetchProjectPreload`.
    makeSound(*this);
    updateTraceFlags(loadTraceFlags(&request, quirnTraceOptions, queryTraceFlags()), false);
}

// Sets both options from the bits, so a clear bit turns an option off even if the query had it on.
// 34 turns both on; 2 turns on the times and turns off the heap check.
void QueryOptions::setFromAgentLoggingFlags(unsigned loggingFlags)
{
    constexpr unsigned timeActivitiesFlag = 2, checkingHeapFlag = 32;
    timeActivities = loggingFlags & timeActivitiesFlag;
    checkingHeap = loggingFlags & checkingHeapFlag;
}

// Stops at the first option that is wrong. It uses the same comparison and parser as the setters,
// so what passes here is read in the same way later.
std::string findWrongOption(const IConstWorkUnit &workunit, std::string &wrong)
{
    // The two arrays belong together: the value at an index is that of the name at the same index.
    StringArray names, values;
    workunit.getOptions(names, values);
    // Only serves as a target for readOption and is thrown away; the results of the checks are
    // what counts.
    QueryOptions options;
    for (unsigned i = 0; i < names.ordinality(); ++i) {
        const char *value = values.item(i), *wanted = nullptr;
        wrong = names.item(i);
        // Trace flags exist for this comparison but have no row in the table, so their values are
        // not checked below.
        if (const MeantName name = compareOptions(names.item(i), ofWorkunit); !name.exists())
            return "There is no option " + name.describe();
        for (const Option &option : optionTable)
            if (equalNoCase(option.attribute + 1, names.item(i)))
                wanted = readOption(options, option, value);
        if (wanted)
            return "The option " + wrong + " should be " + wanted + ", not '" + value + "'";
    }
    // `wrong` now holds the last name that was checked, if there was one. Callers must therefore
    // look at the returned text, not at `wrong`, to see whether something was found.
    return {};
}

// Builds the text from the same table that the setters use, so a changed row changes the reference
// too. Only the introduction is written by hand and must be kept in step with the code.
StringBuffer &describeQueryOptions(StringBuffer &out)
{
    out.append(
        "\n## Options of a query or a request\n\n"
        "A query sets these options in its `QUIRN_QUERY`: `query.option(\"timeLimit\", \"5000\");`. A request can set "
        "most of them, with `@` before the name: `?name=Ada&@timeLimit=500` in the URL, or `{\"hello\": "
        "{\"@timeLimit\": 500, \"name\": \"Ada\"}}` in JSON. The value of the request wins over that of the query, and "
        "the value of the query over the node's option. Agents on other nodes do not learn what a request has "
        "set.\n\n| Option | Set by | Default | Meaning |\n|---|---|---|---|\n");
    for (const Option &option : optionTable) {
        if (!*option.help)
            continue;
        // `@allSortsMaySpill` gives "query", `@statsToWorkunit` gives "request" and `@timeLimit`
        // gives both. The query-set entry is not named in this column.
        const char *setBy = !(option.places & ofRequest)    ? "query"
                            : !(option.places & ofWorkunit) ? "request"
                                                            : "query, request";
        out.appendFormat("| `%s` | %s | %s | %s |\n", option.attribute + 1, setBy, option.missing, option.help);
    }
    return out;
}
