#include "kzn/kznplan/queryoptions.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/traceoptions.h"
#include "kzn/kznplan/optionchanges.h"
#include "kzn/kznprotocol/requesttree.h"
#include "platform/observe/traceflags.h"
#include "platform/threads/cpu.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workunit.h"

#include <variant>

namespace {

// ---- The options that a query or a request may set -----------------------------------------------------------------

constexpr unsigned ofWorkunit = 1;
constexpr unsigned ofQuerySet = 2;
constexpr unsigned ofRequest = 4;
constexpr unsigned elementFirst = 8; // applies if a request has both forms

using Field =
    std::variant<bool QueryOptions::*, int QueryOptions::*, unsigned QueryOptions::*, memsize_t QueryOptions::*>;

/// The workunit uses the name `attribute` without its "@". Requests may give an attribute or an element.
struct Option
{
    const char *attribute;
    const char *element;
    Field field;
    unsigned places;
};

constexpr unsigned anywhere = ofWorkunit | ofQuerySet | ofRequest;
constexpr unsigned both = ofWorkunit | ofRequest;

const Option optionTable[] = {
    {"@timeLimit", "_TimeLimit", &QueryOptions::timeLimit, anywhere},
    {"@warnTimeLimit", "_WarnTimeLimit", &QueryOptions::warnTimeLimit, anywhere},
    {"@minTimeLimit", "_MinTimeLimit", &QueryOptions::minTimeLimit, anywhere},
    {"@memoryLimit", "_MemoryLimit", &QueryOptions::memoryLimit, anywhere},
    {"@traceLimit", "_TraceLimit", &QueryOptions::traceLimit, both},
    {"@parallelJoinPreload", "_ParallelJoinPreload", &QueryOptions::parallelJoinPreload, both},
    {"@fullKeyedJoinPreload", "_FullKeyedJoinPreload", &QueryOptions::fullKeyedJoinPreload, both},
    {"@keyedJoinPreload", "_KeyedJoinPreload", &QueryOptions::keyedJoinPreload, both},
    {"@concatPreload", "_ConcatPreload", &QueryOptions::concatPreload, both},
    {"@fetchPreload", "_FetchPreload", &QueryOptions::fetchPreload, both},
    {"@prefetchProjectPreload", "_PrefetchProjectPreload", &QueryOptions::prefetchProjectPreload, both},
    {"@bindCores", "_bindCores", &QueryOptions::bindCores, both},
    {"@strandBlockSize", "_strandBlockSize", &QueryOptions::strandBlockSize, both},
    {"@forceNumStrands", "_forceNumStrands", &QueryOptions::forceNumStrands, both},
    {"@heapFlags", "_HeapFlags", &QueryOptions::heapFlags, both},
    {"@checkingHeap", "_CheckingHeap", &QueryOptions::checkingHeap, both},
    {"@disableLocalOptimizations", nullptr, &QueryOptions::disableLocalOptimizations, ofWorkunit},
    {"@stripWhitespaceFromStoredDataset", "_StripWhitespaceFromStoredDataset",
     &QueryOptions::stripWhitespaceFromStoredDataset, both | elementFirst},
    {"@timeActivities", "_TimeActivities", &QueryOptions::timeActivities, both},
    {"@allSortsMaySpill", nullptr, &QueryOptions::allSortsMaySpill, ofWorkunit},
    {"@traceEnabled", "_TraceEnabled", &QueryOptions::traceEnabled, both},
    {"@failOnLeaks", "_FailOnLeaks", &QueryOptions::failOnLeaks, both},
    {"@collectFactoryStatistics", "_CollectFactoryStatistics", &QueryOptions::collectFactoryStatistics, both},
    {"@noSeekBuildIndex", "_NoSeekBuildIndex", &QueryOptions::noSeekBuildIndex, both},
    {"@generateGlobalId", nullptr, &QueryOptions::generateGlobalId, ofWorkunit},
    {"@parallelWorkflow", "_parallelWorkflow", &QueryOptions::parallelWorkflow, both},
    {"@numWorkflowThreads", "_numWorkflowThreads", &QueryOptions::numWorkflowThreads, both},
    {"@statsToWorkunit", "_statsToWorkunit", &QueryOptions::statsToWorkunit, ofRequest},
    {"@executeDependenciesSequentially", "_ExecuteDependenciesSequentially",
     &QueryOptions::executeDependenciesSequentially, both},
    {"@startInputsSequentially", "_StartInputsSequentially", &QueryOptions::startInputsSequentially, both},
    {"@traceActivityCharacteristics", "_TraceActivityCharacteristics", &QueryOptions::traceActivityCharacteristics,
     both},
};

// ---- Reading -------------------------------------------------------------------------------------------------------

void readValue(const IConstWorkUnit &workunit, const char *name, bool &value)
{
    value = workunit.getOptionBool(name, value);
}
template <class T> void readValue(const IConstWorkUnit &workunit, const char *name, T &value)
{
    value = T(workunit.getOptionInt64(name, int64_t(value)));
}

void readValue(const IPropertyTree &tree, const char *path, bool &value) { value = tree.readBool(path, value); }
template <class T> void readValue(const IPropertyTree &tree, const char *path, T &value)
{
    value = T(tree.readInt64(path, int64_t(value)));
}

template <class Source> void readOption(QueryOptions &options, Field field, const Source &source, const char *name)
{
    std::visit([&](auto member) { readValue(source, name, options.*member); }, field);
}

bool isThere(const IPropertyTree &tree, const char *name)
{
    return *name == '@' ? tree.queryAttribute(name) != nullptr : tree.queryChildNamed(name) != nullptr;
}

/// Returns the first of the two names that the tree has, or null.
const char *findProp(const IPropertyTree &tree, const char *name1, const char *name2)
{
    return isThere(tree, name1) ? name1 : isThere(tree, name2) ? name2 : nullptr;
}

int clampPriority(int priority) { return std::clamp(priority, -1, int(SLAPriority)); }

/// Corrects values that could do harm, because workunits and requests come from clients.
void makeSound(QueryOptions &options)
{
    if (!options.strandBlockSize)
        options.strandBlockSize = defaultStrandBlockSize;
    // No client may make this process start any number of threads.
    constexpr unsigned mostThreads = 256;
    options.numWorkflowThreads = std::min(options.numWorkflowThreads, mostThreads);
    options.forceNumStrands = std::min(options.forceNumStrands, mostThreads);
    if (options.prefetchProjectPreload < 0) // negative means all, but places are counted
        options.prefetchProjectPreload = INT32_MAX;
}

} // namespace

static std::atomic<unsigned> optionChanges{0};
void noteOptionChanged() { ++optionChanges; }
unsigned countOptionChanges() { return optionChanges; }

void QueryOptions::setFromWorkUnit(const IConstWorkUnit &workunit, const IPropertyTree *stateInfo)
{
    int wanted = workunit.getOptionInt("priority", priority);
    if (stateInfo)
        wanted = stateInfo->readInt("@priority", wanted);
    priority = clampPriority(wanted);
    updateDynPriority(priority);

    for (const Option &option : optionTable) {
        if (option.places & ofWorkunit)
            readOption(*this, option.field, workunit, option.attribute + 1);
        if (stateInfo && (option.places & ofQuerySet) && isThere(*stateInfo, option.attribute))
            readOption(*this, option.field, *stateInfo, option.attribute);
    }
    StringBuffer translation, sinks;
    if (!workunit.getOption("layoutTranslation", translation).isEmpty())
        enableFieldTranslation = getTranslationMode(translation.text(), false);
    if (!workunit.getOption("sinkMode", sinks).isEmpty())
        sinkMode = getSinkMode(sinks.text());
    makeSound(*this);
    updateTraceFlags(loadTraceFlags(&workunit, quirnTraceOptions, queryTraceFlags()), false);
}

static std::atomic<unsigned> allAskedThreads{0};

unsigned AskedThreads::limit(unsigned asked, unsigned own)
{
    if (asked <= std::max(own, 1u))
        return asked;
    const unsigned cores = getAffinityCpus(), mostOfAll = 2 * cores, wanted = std::min(asked, cores);
    unsigned others = allAskedThreads;
    do {
        if (others + wanted > mostOfAll)
            return own;
    } while (!allAskedThreads.compare_exchange_weak(others, others + wanted));
    taken += wanted;
    return std::max(wanted, own);
}

AskedThreads::~AskedThreads()
{
    if (taken)
        allAskedThreads -= taken;
}

bool QueryOptions::setFromContext(const IPropertyTree *request, AskedThreads &askedThreads)
{
    if (!request || !mayHoldOptions(*request)) {
        makeSound(*this);
        return false;
    }
    if (const char *name = findProp(*request, "@priority", "_Priority"))
        if (int wanted = clampPriority(request->readInt(name, priority)); wanted < priority)
            updateDynPriority(wanted);

    const unsigned ownMinTimeLimit = minTimeLimit, ownStrands = forceNumStrands, ownThreads = numWorkflowThreads;
    for (const Option &option : optionTable) {
        if (!(option.places & ofRequest))
            continue;
        const char *name = option.places & elementFirst ? findProp(*request, option.element, option.attribute)
                                                        : findProp(*request, option.attribute, option.element);
        if (name)
            readOption(*this, option.field, *request, name);
    }
    // A run that is held back keeps its worker, so clients may not ask for a long time.
    constexpr unsigned longestForClientsMs = 10000;
    minTimeLimit = std::min(minTimeLimit, std::max(ownMinTimeLimit, longestForClientsMs));
    forceNumStrands = askedThreads.limit(forceNumStrands, ownStrands);
    numWorkflowThreads = askedThreads.limit(numWorkflowThreads, ownThreads);
    makeSound(*this);
    updateTraceFlags(loadTraceFlags(request, quirnTraceOptions, queryTraceFlags()), false);
    return true;
}

void QueryOptions::setFromAgentLoggingFlags(unsigned loggingFlags)
{
    constexpr unsigned timeActivitiesFlag = 2, checkingHeapFlag = 32;
    timeActivities = loggingFlags & timeActivitiesFlag;
    checkingHeap = loggingFlags & checkingHeapFlag;
}

void QueryOptions::updateDynPriority(int newPriority)
{
    dynPriority = newPriority;
    // background runs have the limits of low priority
    int limits = std::clamp(newPriority, int(LowPriority), int(SLAPriority));
    timeLimit = unsigned(defaultTimeLimit[limits]);
    warnTimeLimit = unsigned(defaultWarnTimeLimit[limits]);
    minTimeLimit = unsigned(defaultMinTimeLimit[limits]);
}
