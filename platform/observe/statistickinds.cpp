/*
 * Builds the table of all statistic kinds at compile time and turns values, scopes and timer
 * labels into text. The name of a kind decides its measure, and the measure decides how values are
 * merged, except for the kinds that mergeRule() lists. Kinds that count the same thing in cycles
 * and in time are linked as partners. The query functions read the table through
 * observe::queryKind(), which checks the range. Separately, the type and name of the component are
 * kept for the whole process.
 */
#include "platform/observe/statistics.h"

#include "platform/observe/statistickinds.h"

#include <set>
#include <string>
#include <string_view>

using observe::KindInfo;

#define STATISTIC_NAME(kind) #kind,
// The table is indexed by kind, so the list must have the order of the enumeration. The assertion
// below checks only the number.
static constexpr std::string_view kindNames[] = {STATISTIC_KINDS(STATISTIC_NAME)};
static_assert(std::size(kindNames) == StKindCount);

// A kind with none of these prefixes counts as an enumeration, and mergeRule() then joins its
// bits. The prefix of a new kind is therefore part of its behaviour.
static constexpr StatisticMeasure measureByPrefix(std::string_view name)
{
    return name.starts_with("StNum")     ? SMeasureCount
           : name.starts_with("StSize")  ? SMeasureSize
           : name.starts_with("StTime")  ? SMeasureTimeNs
           : name.starts_with("StCycle") ? SMeasureCycle
           : name.starts_with("StWhen")  ? SMeasureTimestampUs
                                         : SMeasureEnum;
}

static constexpr StatsMergeAction mergeRule(StatisticKind kind, StatisticMeasure measure)
{
    switch (kind) {
    // The other timestamps keep the earliest value, but the end of several runs is the end of the
    // last one.
    case StWhenFinished:
    case StNumGroupMax:
    case StNumSlaves:
    case StNumStrands:
    case StNumScansPerRow:
    case StSizeMaxRowSize:
    case StSizeMemory:
    case StSizePeakMemory:
        return StatsMergeLargest;
    default:
        return measure == SMeasureTimestampUs ? StatsMergeEarliest
               : measure == SMeasureEnum      ? StatsMergeJoinBits
                                              : StatsMergeSum;
    }
}

// Returns whether the names are "StCycle" X "Cycles" and "StTime" X for the same X.
static constexpr bool isPair(std::string_view cycle, std::string_view time)
{
    // 7 is the length of "StCycle", and 13 is that of "StCycle" and "Cycles" together.
    // "StCycleLocalExecuteCycles" has 25 characters, so the 12 from position 7 are compared:
    // "LocalExecute", which belongs to "StTimeLocalExecute".
    return cycle.starts_with("StCycle") && cycle.ends_with("Cycles") && time.starts_with("StTime") &&
           cycle.substr(7, cycle.size() - 13) == time.substr(6);
}

static constexpr auto makeKindTable()
{
    std::array<KindInfo, StKindCount> table{};
    for (unsigned i = 0; i < StKindCount; i++) {
        StatisticMeasure measure = measureByPrefix(kindNames[i]);
        // StKindCount means that there is no partner. The loop below replaces it in both kinds of
        // each pair.
        table[i] = {kindNames[i].data() + 2, measure, mergeRule(StatisticKind(i), measure), StKindCount};
    }
    for (unsigned cycle = 0; cycle < StKindCount; cycle++)
        for (unsigned time = 0; table[cycle].measure == SMeasureCycle && time < StKindCount; time++)
            if (isPair(kindNames[cycle], kindNames[time])) {
                table[cycle].partner = StatisticKind(time);
                table[time].partner = StatisticKind(cycle);
            }
    // A throw during constant evaluation stops the compilation. The collections depend on this
    // check, because they use the partner of a cycle kind without testing it.
    for (const KindInfo &info : table)
        if (info.measure == SMeasureCycle && info.partner == StKindCount)
            throw "cycles without their time";
    return table;
}
constexpr std::array<KindInfo, StKindCount> observe::kindTable = makeKindTable();

#define STATISTIC_LISTED(kind) kind,
constinit const StatisticsMapping allStatistics{STATISTIC_KINDS(STATISTIC_LISTED)};

StatsMergeAction queryMergeMode(StatisticKind kind) { return observe::queryKind(kind).merge; }
StatisticMeasure queryMeasure(StatisticKind kind) { return observe::queryKind(kind).measure; }
const char *queryStatisticName(StatisticKind kind) { return observe::queryKind(kind).name; }

StringBuffer &formatStatistic(StringBuffer &out, uint64_t value, StatisticMeasure measure)
{
    if (measure != SMeasureTimeNs)
        return out.append(value);
    if (value < 1000)
        return out.append(value).append("ns");
    static constexpr const char *units[] = {"us", "ms", "s"};
    unsigned unit = 0;
    // `value` stays in thousandths of the current unit. 1234567890 ns become 1234567 and then 1234
    // with the unit "s", which gives "1.234s". The loop ends at seconds, so longer times have more
    // digits before the point. Digits are cut off and not rounded.
    for (; value >= 1000000 && unit < 2; unit++)
        value /= 1000;
    const unsigned fraction = unsigned(value % 1000);
    // The fraction needs its leading zeros: 1005 ns are "1.005us".
    const char digits[] = {'.', char('0' + fraction / 100), char('0' + fraction / 10 % 10), char('0' + fraction % 10)};
    return out.append(value / 1000).append(sizeof(digits), digits).append(units[unit]);
}

StringBuffer &formatGraphTimerLabel(StringBuffer &out, const char *graph, unsigned subgraph, uint64_t id)
{
    out.append("Graph ").append(graph);
    if (subgraph)
        out.append(" - ").append(subgraph);
    if (id)
        out.append(" (").append(id).append(')');
    return out;
}

StringBuffer &appendScope(StringBuffer &out, const StatisticScopeId &scope)
{
    if (scope.type == ScopeGlobal)
        return out;
    // Anything already in `out` is taken for the outer scope, so "w1" and subgraph 2 give
    // "w1:sg2".
    if (!out.isEmpty())
        out.append(':');
    switch (scope.type) {
    case ScopeWorkflow:
        return out.append('w').append(scope.id);
    case ScopeSubGraph:
        return out.append("sg").append(scope.id);
    case ScopeActivity:
        return out.append('a').append(scope.id);
    case ScopeEdge:
        return out.append('e').append(scope.id).append('_').append(scope.output);
    case ScopeChildGraph:
        return out.append("cg").append(scope.id);
    case ScopeChannel:
        return out.append("ch").append(scope.id);
    default:
        return out.append(scope.name);
    }
}

static constinit std::atomic<StatisticCreatorType> componentType{SCTnone};
static constinit std::atomic<const char *> componentName{""};

void setStatisticsComponentName(StatisticCreatorType type, const char *name)
{
    // Old names are never freed, because another thread may be reading them. There are only a few.
    static Mutex lock;
    static auto &names = *new std::set<std::string>;
    LockScope guard(lock);
    // A std::set does not move its strings, so the pointer stays valid when further names are
    // added. A repeated name uses its old entry.
    componentName = names.insert(name).first->c_str();
    componentType = type;
}
StatisticCreatorType queryStatisticsComponentType() { return componentType; }
const char *queryStatisticsComponentName() { return componentName; }
