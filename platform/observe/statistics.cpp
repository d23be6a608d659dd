/*
 * Collects statistic values, merges them by the rule of their kind, and reports them as text, span
 * attributes, calls of a gatherer or bytes for other nodes. A collection has counters for the
 * kinds of its mapping and, if needed, one level of named sections; both are allocated late and
 * published with a compare-exchange. A value in cycles and its partner in time belong together:
 * merging converts one to the other if the mapping has only that one, and reports give their sum
 * as time. SharedStatistics spreads the writers over parts for the cores, and its readers merge
 * these parts into a temporary collection.
 */
#include "platform/observe/statistics.h"

#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/observe/span.h"
#include "platform/observe/statistickinds.h"
#include "platform/threads/bycore.h"

#include <cctype>
#include <map>
#include <string>
#include <vector>

using observe::kindTable;

// The address of this mapping also identifies a section, see queryNested().
static constexpr StatisticsMapping sectionStatistics{StTimeElapsed, StNumSectionRuns};

struct CRuntimeStatisticCollection::Sections
{
    // Protects the map, but not the counters in the sections. References to sections are used
    // after it is released, which works because a std::map does not move its entries.
    Mutex lock;
    /// Entries are never removed.
    std::map<std::string, CRuntimeStatisticCollection, std::less<>> byName GUARDED_BY(lock);
};

/// Complete cache lines, because different cores write the parts of a total.
static size_t roomFor(const StatisticsMapping &mapping) { return (mapping.count() + 7) / 8 * 8; }

// Several threads may get here at once. The first exchange wins, and a thread that loses frees its
// own array and uses the one that the exchange put into `others`.
CRuntimeStatisticCollection::Counter *CRuntimeStatisticCollection::makeFirst() noexcept
{
    static Counter lost[StKindCount]; // takes the values while there is no memory
    // Rounded up to a multiple of 8: the 2 kinds of a section get 8 counters, and 10 kinds get 16.
    const size_t number = roomFor(mapping), size = number * sizeof(Counter);
    Counter *made = static_cast<Counter *>(operator new(size, std::nothrow)), *others = nullptr;
    if (!made)
        return lost;
    // Must come before the exchange, because other threads may use the array as soon as it is
    // published.
    std::uninitialized_value_construct_n(made, number);
    if (counters.compare_exchange_strong(others, made, std::memory_order_acq_rel))
        return made;
    operator delete(made, size);
    return others;
}

CRuntimeStatisticCollection::~CRuntimeStatisticCollection()
{
    // The size must be the allocated one, so it is computed from the same mapping as in
    // makeFirst(). The mapping must therefore live longer than the collection.
    if (Counter *made = counters.load(std::memory_order_acquire))
        operator delete(made, roomFor(mapping) * sizeof(Counter)); // with the size, the heap finds it faster
    delete nested.load(std::memory_order_acquire);
}

// ---- Merging ----

uint64_t mergeStatistic(uint64_t old, uint64_t value, StatsMergeAction action)
{
    switch (action) {
    case StatsMergeSum:
        return old + value;
    case StatsMergeEarliest:
        // 0 means that there is no time yet, so it must not win as the smallest number. Old 0 and
        // new 7 give 7, old 7 and new 0 give 7, and old 7 and new 5 give 5.
        return !old || (value && value < old) ? value : old;
    case StatsMergeLargest:
        return std::max(old, value);
    case StatsMergeJoinBits:
        return old | value;
    default:
        return value;
    }
}

/// `value` must not be 0.
inline void CRuntimeStatisticCollection::mergeInto(Counter &counter, StatisticKind kind, uint64_t value)
{
    const StatsMergeAction rule = kindTable[kind].merge;
    if (rule == StatsMergeSum)
        return increase(counter, value);
    uint64_t old = counter.load(std::memory_order_relaxed);
    // With a single writer nothing can change between the load and the store, so the costlier
    // exchange is not needed.
    if (users == Users::oneThread)
        return counter.store(mergeStatistic(old, value, rule), std::memory_order_relaxed);
    // A failed exchange loads the current value into `old`, and the merge is repeated with it. The
    // loop also ends when merging changes nothing, for example when the largest value is 9 and 5
    // arrives.
    for (uint64_t now; (now = mergeStatistic(old, value, rule)) != old;)
        if (counter.compare_exchange_weak(old, now, std::memory_order_relaxed))
            return;
}

// Zeros are dropped at once, so merging them does not allocate counters.
void CRuntimeStatisticCollection::mergeValue(StatisticKind kind, uint64_t value)
{
    if (!value)
        return;
    if (mapping.hasKind(kind))
        mergeInto(useKnown(kind), kind, value);
    else
        mergeIntoPartner(kind, value);
}

// If the mapping has neither the kind nor its partner, the value is dropped. The partner's own
// rule applies to the converted value.
void CRuntimeStatisticCollection::mergeIntoPartner(StatisticKind kind, uint64_t value)
{
    StatisticKind partner = observe::queryKind(kind).partner;
    if (mapping.hasKind(partner))
        mergeInto(useKnown(partner), partner,
                  kindTable[kind].measure == SMeasureCycle ? cyclesToNs(value) : nsToCycles(value));
}

// Visits the sections without holding a lock, because the visitor may take the lock of another collection, or of this
// one.
template <class F> void CRuntimeStatisticCollection::forEachNested(F visit) const
{
    Sections *sections = nested.load(std::memory_order_acquire);
    if (!sections)
        return;
    // The pointers stay valid without the lock, because entries stay in the map. Sections that are
    // added during the visits are not visited.
    std::vector<std::pair<const char *, CRuntimeStatisticCollection *>> found;
    {
        LockScope block(sections->lock);
        found.reserve(sections->byName.size());
        for (auto &[name, section] : sections->byName)
            found.emplace_back(name.c_str(), &section);
    }
    for (auto [name, section] : found)
        visit(name, *section);
}

void CRuntimeStatisticCollection::merge(const CRuntimeStatisticCollection &from)
{
    from.forEachUsed([this](StatisticKind kind, const Counter &counter) {
        mergeValue(kind, counter.load(std::memory_order_relaxed));
    });
    from.forEachNested([this](const char *name, const CRuntimeStatisticCollection &section) {
        // Without this test, an empty section would create its name in this collection too and use
        // up one of the limited places.
        if (!section.isEmpty())
            queryNested(name).merge(section);
    });
}

CRuntimeStatisticCollection &CRuntimeStatisticCollection::queryNested(const char *name)
{
    constexpr unsigned maxSections = 1000; // limited, because the names can come from other nodes
    // Sections cannot contain sections. serialize() relies on this, because it writes only the
    // values of a section.
    REQUIRE(&mapping != &sectionStatistics);
    Sections *sections = nested.load(std::memory_order_acquire);
    if (!sections) {
        auto made = std::make_unique<Sections>();
        // If another thread was faster, `sections` now points to its object, and `made` frees the
        // unused one.
        if (nested.compare_exchange_strong(sections, made.get(), std::memory_order_acq_rel))
            sections = made.release();
    }
    LockScope block(sections->lock);
    auto place = sections->byName.find(std::string_view(name));
    if (place == sections->byName.end()) {
        // With 999 names present, each further unknown name is counted under "others", so there
        // are at most 1000 entries. try_emplace() returns the entry if "others" exists already.
        const char *kept = sections->byName.size() >= maxSections - 1 ? "others" : name;
        place = sections->byName.try_emplace(kept, sectionStatistics).first;
    }
    return place->second;
}

// ---- Reading ----

uint64_t CRuntimeStatisticCollection::get(StatisticKind kind) const
{
    uint64_t value = 0;
    if (const Counter *counter = findCounter(kind))
        value = counter->load(std::memory_order_relaxed);
    StatisticKind partner = observe::queryKind(kind).partner;
    // A time includes the cycles of its partner, even if the mapping has only the cycles. A query
    // for the cycle kind itself returns only what was counted in cycles.
    if (kindTable[kind].measure == SMeasureTimeNs && partner != StKindCount)
        if (const Counter *cycles = findCounter(partner))
            value += cyclesToNs(cycles->load(std::memory_order_relaxed));
    return value;
}

void CRuntimeStatisticCollection::reset()
{
    forEachUsed([](StatisticKind, Counter &counter) { counter.store(0, std::memory_order_relaxed); });
    // With several writers the marks stay, so a used counter may hold 0. Code that visits used
    // counters must therefore test the values, as isEmpty() and serializeValues() do.
    if (users == Users::oneThread)
        for (std::atomic<uint64_t> &word : used)
            word.store(0, std::memory_order_relaxed);
    // The sections are emptied but not removed, so references from queryNested() remain valid.
    forEachNested([](const char *, CRuntimeStatisticCollection &section) { section.reset(); });
}

bool CRuntimeStatisticCollection::isEmpty() const
{
    bool empty = true;
    forEachUsed(
        [&](StatisticKind, const Counter &counter) { empty = empty && !counter.load(std::memory_order_relaxed); });
    forEachNested(
        [&](const char *, const CRuntimeStatisticCollection &section) { empty = empty && section.isEmpty(); });
    return empty;
}

// Visits each measure once if its value is not 0. Cycles are converted to time.
template <class F> void CRuntimeStatisticCollection::forEachReported(F visit) const
{
    Counter *const all = counters.load(std::memory_order_acquire);
    for (unsigned i = 0; all && i < mapping.count(); i++) {
        StatisticKind kind = mapping.kindAt(i);
        StatisticKind partner = kindTable[kind].partner;
        uint64_t value;
        // If the mapping has both kinds of a pair, the cycles are skipped here and added when the
        // time is visited: 500 ns and cycles worth 300 ns give one visit with 800 ns. If it has
        // only the cycles, they are reported under the kind of the time.
        if (kindTable[kind].measure == SMeasureCycle) {
            if (mapping.hasKind(partner))
                continue;
            value = cyclesToNs(all[i].load(std::memory_order_relaxed));
            kind = partner;
        } else {
            value = all[i].load(std::memory_order_relaxed);
            if (partner != StKindCount)
                if (Counter *cycles = findCounter(partner))
                    value += cyclesToNs(cycles->load(std::memory_order_relaxed));
        }
        if (value)
            visit(kind, value);
    }
}

void CRuntimeStatisticCollection::recordStatistics(IStatisticGatherer &gatherer) const
{
    forEachReported([&](StatisticKind kind, uint64_t value) { gatherer.addStatistic(kind, value); });
    forEachNested([&](const char *name, const CRuntimeStatisticCollection &section) {
        if (section.isEmpty())
            return;
        gatherer.beginScope({ScopeSection, 0, 0, name});
        section.recordStatistics(gatherer);
        gatherer.endScope();
    });
}

// Appends "num_index_seeks" for "NumIndexSeeks", and "time_soapcall_dns" for "TimeSoapcallDNS".
static void appendSnakeCase(StringBuffer &out, const char *name)
{
    for (unsigned i = 0; name[i]; i++) {
        bool upper = isupper(name[i]);
        // A capital starts a word if it follows a character that is not a capital, or if a small
        // letter follows it. In "DNS" at the end of a name only the 'D' does. At the last letter,
        // name[i + 1] is the terminating zero.
        if (i && upper && (!isupper(name[i - 1]) || islower(name[i + 1])))
            out.append('_');
        out.append(char(tolower(name[i])));
    }
}

// `prefix` serves as the buffer for all names and is cut back after each one, so the caller gets
// it back unchanged. With an empty prefix, StTimeElapsed of the section "dns" becomes
// "dns.time_elapsed".
void CRuntimeStatisticCollection::exportToSpan(ISpan *span, StringBuffer &prefix) const
{
    if (!span || !span->isRecording())
        return;
    const unsigned prefixLength = prefix.length();
    forEachReported([&](StatisticKind kind, uint64_t value) {
        appendSnakeCase(prefix, queryStatisticName(kind));
        span->setSpanAttribute(prefix.text(), value);
        prefix.setLength(prefixLength);
    });
    forEachNested([&](const char *name, const CRuntimeStatisticCollection &section) {
        prefix.append(name).append('.');
        section.exportToSpan(span, prefix);
        prefix.setLength(prefixLength);
    });
}

StringBuffer &CRuntimeStatisticCollection::getText(StringBuffer &out) const
{
    forEachReported([&](StatisticKind kind, uint64_t value) {
        out.append(' ').append(queryStatisticName(kind)).append('=');
        formatStatistic(out, value, queryMeasure(kind));
    });
    forEachNested([&](const char *name, const CRuntimeStatisticCollection &section) {
        if (section.isEmpty())
            return;
        out.append(' ');
        // Other characters are replaced, because a space, '=' or brace in a name would look like
        // part of the format. Two runs of "a b" give " a_b={ NumSectionRuns=2 }". The cast is
        // needed because isalnum() is undefined for negative values.
        for (; *name; name++)
            out.append(isalnum((unsigned char)*name) || strchr("_-.", *name) ? *name : '_');
        section.getText(out.append("={")).append(" }");
    });
    return out;
}

// ---- Of activities ----

/// Keeps the earlier time. `earliest` and `moment` are in cycles, and `when` is the same time as `earliest` in
/// microseconds since 1970.
static void keepEarliest(uint64_t &earliest, uint64_t &when, uint64_t moment)
{
    // 0 means that the moment did not occur. Comparing cycles avoids the conversion to a timestamp
    // unless the new moment is really earlier.
    if (!moment || (earliest && earliest <= moment))
        return;
    earliest = moment;
    when = timeStampAt(moment);
}

void ActivityTotals::add(const ActivityFigures &run)
{
    sum.elapsed += run.elapsed;
    sum.total += run.total;
    sum.untilFirstRow += run.untilFirstRow;
    sum.local += run.local;
    sum.starting += run.starting;
    sum.rows += run.rows;
    sum.starts += run.starts;
    sum.characteristics |= run.characteristics;
    keepEarliest(sum.started, whenStarted, run.started);
    keepEarliest(sum.firstRow, whenFirstRow, run.firstRow);
}

// mergeValue() ignores zeros, so an activity that has not run adds nothing. It also converts
// between cycles and time where the mapping has only one of them.
void ActivityTotals::addTo(CRuntimeStatisticCollection &stats) const
{
    stats.mergeValue(StWhenStarted, whenStarted);
    stats.mergeValue(StWhenFirstRow, whenFirstRow);
    stats.mergeValue(StTimeElapsed, cyclesToNs(sum.elapsed));
    stats.mergeValue(StTimeTotalExecute, cyclesToNs(sum.total));
    stats.mergeValue(StTimeFirstExecute, cyclesToNs(sum.untilFirstRow));
    stats.mergeValue(StCycleLocalExecuteCycles, sum.local);
    stats.mergeValue(StCycleStartCycles, sum.starting);
    stats.mergeValue(StNumRowsProcessed, sum.rows);
    stats.mergeValue(StEnumActivityCharacteristics, sum.characteristics);
}

void ActivityTotals::addOutputTo(CRuntimeStatisticCollection &stats) const
{
    stats.mergeValue(StNumRowsProcessed, sum.rows);
    stats.mergeValue(StNumStarts, sum.starts);
    stats.mergeValue(StNumStops, sum.starts);
    // This is set and not added up, because sumOutput() gets here once for each part of the same
    // total.
    if (sum.starts)
        stats.set(StNumSlaves, 1);
}

// ---- Totals of many threads ----

SharedStatistics::~SharedStatistics()
{
    for (auto &part : ofCores)
        delete part.load(std::memory_order_acquire);
}

SharedStatistics::Part &SharedStatistics::part()
{
    // Cores can share a place, and a thread can move to another core after this line. A part
    // therefore still needs its lock.
    auto &place = ofCores[currentCore() % std::size(ofCores)];
    if (Part *known = place.load(std::memory_order_acquire))
        return *known;
    // Most activities of a node seldom run, so their totals are not worth the memory.
    constexpr unsigned mergesForPart = 64;
    // The count belongs to the thread and covers all objects: every 64th call that finds no part
    // makes one. Objects with many merges are thus likely to get their parts soon, while the
    // others keep using `first`.
    static constinit thread_local unsigned merges = 0;
    if (++merges % mergesForPart)
        return first;
    try {
        auto made = std::make_unique<Part>(queryMapping());
        Part *others = nullptr;
        // `made` is released only if it was stored. Otherwise it frees its part, and the one of
        // the faster thread is used.
        return place.compare_exchange_strong(others, made.get(), std::memory_order_acq_rel) ? *made.release() : *others;
    } catch (const std::bad_alloc &) { // this is called when a run ends, and must not fail
        return first;
    }
}

// Locks one part at a time, so writers wait only briefly, but a total is not a picture of a single
// moment. Parts that are created meanwhile may be missed.
template <class F> void SharedStatistics::forEachPart(F visit) const
{
    auto visitLocked = [&](Part &part) {
        LockScope block(part.lock);
        visit(part);
    };
    visitLocked(first);
    for (auto &part : ofCores)
        if (Part *known = part.load(std::memory_order_acquire))
            visitLocked(*known);
}

void SharedStatistics::sum(CRuntimeStatisticCollection &into) const
{
    forEachPart([&](const Part &part) {
        into.merge(part.stats);
        part.runs.addTo(into);
    });
}

void SharedStatistics::sumOutput(CRuntimeStatisticCollection &into) const
{
    forEachPart([&](const Part &part) { part.runs.addOutputTo(into); });
}

uint64_t SharedStatistics::get(StatisticKind kind) const
{
    // Even a single kind needs the complete sum, because the merge rules and the conversion of
    // cycles apply to the total.
    CRuntimeStatisticCollection total(queryMapping());
    sum(total);
    return total.get(kind);
}

void SharedStatistics::reset()
{
    forEachPart([](Part &part) { part.reset(); });
}

void SharedStatistics::recordStatistics(IStatisticGatherer &gatherer) const
{
    CRuntimeStatisticCollection total(queryMapping());
    sum(total);
    total.recordStatistics(gatherer);
}

StringBuffer &SharedStatistics::getText(StringBuffer &out) const
{
    CRuntimeStatisticCollection total(queryMapping());
    sum(total);
    return total.getText(out);
}

// ---- Travelling ----
// The format for other nodes: the u16 number of values, and for each its u16 kind and u64 value. Then the u16 number of
// sections, and for each its name and its values in the same form. Cycles are converted to time.

bool CRuntimeStatisticCollection::serializeValues(MemoryBuffer &out) const
{
    const unsigned start = out.length();
    uint16_t count = 0;
    out.append(count);
    forEachUsed([&](StatisticKind kind, const Counter &) {
        // If the time is used too, its own visit writes the sum, and writing it here again would
        // double it at the receiver. Otherwise the cycles are written under the kind of the time,
        // and get() converts them.
        if (kindTable[kind].measure == SMeasureCycle) {
            kind = kindTable[kind].partner;
            if (isUsed(kind)) // its time includes the cycles
                return;
        }
        if (const uint64_t value = get(kind)) {
            out.append(uint16_t(kind)).append(value);
            count++;
        }
    });
    // The number is known only now, because values of 0 are left out, so it replaces the
    // placeholder from the start.
    out.writeAt(start, count);
    return count != 0;
}

bool CRuntimeStatisticCollection::serialize(MemoryBuffer &out) const
{
    const unsigned start = out.length();
    bool any = serializeValues(out);
    const unsigned countPlace = out.length();
    uint16_t count = 0;
    out.append(count);
    forEachNested([&](const char *name, const CRuntimeStatisticCollection &section) {
        // A section without values is taken back completely, including its name and its count of
        // 0.
        const unsigned sectionStart = out.length();
        if (section.serializeValues(out.append(name)))
            count++;
        else
            out.setLength(sectionStart);
    });
    out.writeAt(countPlace, count);
    // If there is nothing at all, `out` is as before and the result is false. The caller must then
    // not let the receiver call deserializeMerge() for it, because not even the counts are there.
    if (!any && !count)
        out.setLength(start);
    return any || count;
}

template <class F> static void readValues(MemoryBuffer &in, F visit)
{
    uint16_t count, kind;
    uint64_t value;
    for (in.read(count); count; count--) {
        in.read(kind).read(value);
        // An unknown kind is skipped only after its value was read, so that the next entry starts
        // at the right place.
        if (kind < StKindCount)
            visit(StatisticKind(kind), value);
    }
}

void CRuntimeStatisticCollection::deserializeMerge(MemoryBuffer &in)
{
    // Reads everything once without merging, so that a damaged record changes nothing.
    const unsigned start = in.position();
    uint16_t sections;
    const char *name;
    auto ignore = [](StatisticKind, uint64_t) {};
    readValues(in, ignore);
    for (in.read(sections); sections; sections--)
        readValues(in.read(name), ignore);

    in.setPosition(start);
    // The received times go through mergeValue(), so they also reach a mapping that counts only
    // cycles.
    readValues(in, [this](StatisticKind kind, uint64_t value) { mergeValue(kind, value); });
    for (in.read(sections); sections; sections--) {
        in.read(name);
        // Once the limit of sections is reached, several received names can lead to the same
        // section "others", where their values are merged.
        CRuntimeStatisticCollection &section = queryNested(name);
        readValues(in, [&](StatisticKind kind, uint64_t value) { section.mergeValue(kind, value); });
    }
}
