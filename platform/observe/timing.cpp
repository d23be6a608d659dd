/*
 * Collects the count, total and longest time of named sections, and tracks how one thread splits
 * its time between states. A measured block ends in SectionTimes::add, either through a reference
 * that its code looked up once, or through TimeReporter::addSection, which looks up the name on
 * each call. The lock guards the map of sections, while the figures are atomics that can change
 * without it. TimeDivisionTracker takes no lock, keeps its own figures and logs them from enter.
 */
#include "platform/observe/timing.h"

#include "platform/observe/log.h"
#include "platform/observe/statistics.h"

#include <map>
#include <string>

namespace {
class NullSectionTimer final : public CInterfaceOf<ISectionTimer>
{
public:
    uint64_t beginSection() override { return 0; }
    void endSection(uint64_t) override {}
};

class TimeReporter final : public CInterfaceOf<ITimeReporter>
{
public:
    observe::SectionTimes &querySection(const char *name)
    {
        LockScope block(lock);
        // The transparent comparison finds a known name without building a std::string; only a new
        // name pays for one.
        auto place = sections.find(std::string_view(name));
        return place != sections.end() ? place->second : sections[name];
    }

    void addSection(const char *name, uint64_t ns) override { querySection(name).add(ns); }

    void forEach(const std::function<void(const char *, uint64_t, uint64_t, uint64_t)> &visit) const override
    {
        std::vector<std::pair<const char *, const observe::SectionTimes *>> found;
        {
            LockScope block(lock);
            for (const auto &[name, times] : sections)
                found.emplace_back(name.c_str(), &times);
        }
        // The pointers outlive the lock because map entries never move or go away, so visit may
        // itself add sections. Sections that have not run since the last reset are skipped. The
        // three values are read separately and can differ by a call that is being added.
        for (auto [name, times] : found)
            if (uint64_t count = times->count.load(std::memory_order_relaxed))
                visit(name, count, times->totalNs.load(std::memory_order_relaxed),
                      times->maxNs.load(std::memory_order_relaxed));
    }

    StringBuffer &getReport(StringBuffer &out) const override
    {
        forEach([&](const char *name, uint64_t count, uint64_t totalNs, uint64_t maxNs) {
            encodeXML(name, out).appendFormat(": %.1fms (%llu calls, longest %.1fms)\n", double(totalNs) / 1e6,
                                              (unsigned long long)count, double(maxNs) / 1e6);
        });
        return out;
    }

    // Sections are never removed, because the code that is measured keeps references to them.
    void reset() override
    {
        LockScope block(lock);
        for (auto &[name, times] : sections)
            times.reset();
    }

private:
    mutable Mutex lock;
    std::map<std::string, observe::SectionTimes, std::less<>> sections GUARDED_BY(lock);
};

TimeReporter &activeTimer()
{
    static TimeReporter *timer = new TimeReporter; // never destroyed, because it is used until the last destructor
    return *timer;
}
} // namespace

ISectionTimer *queryNullSectionTimer()
{
    static NullSectionTimer *timer = new NullSectionTimer;
    return timer;
}

ITimeReporter *createTimeReporter() { return new TimeReporter; }
ITimeReporter *queryActiveTimer() { return &activeTimer(); }
observe::SectionTimes &observe::activeTimerSection(const char *name) { return activeTimer().querySection(name); }

void observe::SectionTimes::add(uint64_t ns)
{
    count.fetch_add(1, std::memory_order_relaxed);
    totalNs.fetch_add(ns, std::memory_order_relaxed);
    uint64_t longest = maxNs.load(std::memory_order_relaxed);
    // A failed exchange reloads longest. If ns is 50 and longest was 30, but another thread has
    // just stored 70, the loop ends and 70 stays.
    while (ns > longest && !maxNs.compare_exchange_weak(longest, ns, std::memory_order_relaxed))
        ;
}

void observe::SectionTimes::reset()
{
    count.store(0, std::memory_order_relaxed);
    totalNs.store(0, std::memory_order_relaxed);
    maxNs.store(0, std::memory_order_relaxed);
}

TimeSection::~TimeSection()
{
    if (reporter)
        reporter->addSection(name, nsTick() - begun);
}

// The interval is widened before it is multiplied: 60000 ms gives 60000000000 ns, which does not
// fit in 32 bits.
TimeDivisionTracker::TimeDivisionTracker(const char *name, std::initializer_list<const char *> names, unsigned reportMs)
    : name(name), reportNs(uint64_t(reportMs) * 1000000), enteredAt(nsTick()), reportedAt(enteredAt)
{
    for (const char *state : names)
        states.push_back({state, 0, 0});
    REQUIRE(!states.empty());
}

void TimeDivisionTracker::enter(unsigned state)
{
    REQUIRE(state < states.size());
    uint64_t now = nsTick();
    // The elapsed time belongs to the state being left, so this must precede the change of
    // current. A report is made only here, so a long stay is logged when it ends.
    states[current].ns += now - enteredAt;
    if (now - reportedAt >= reportNs) {
        report();
        reportedAt = now;
    }
    current = state;
    enteredAt = now;
    states[state].entered++;
}

void TimeDivisionTracker::report()
{
    StringBuffer line;
    for (size_t i = 0; i < states.size(); i++) {
        State &state = states[i];
        if (i && state.entered) {
            formatStatistic(line.append(line.isEmpty() ? "" : ", "), state.ns, SMeasureTimeNs);
            line.appendFormat(" %s (%u times)", state.name, state.entered);
        }
        state.ns = 0;
        state.entered = 0;
    }
    if (!line.isEmpty())
        DBGLOG("%s spent %s", name, line.text());
}
