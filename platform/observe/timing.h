// Timers: named sections of code, and how a thread divides its time between states.
#pragma once

#include "platform/core/clock.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <vector>

/// A named timer lent to generated code. Any thread; sections may nest.
class ISectionTimer : public IInterface
{
public:
    virtual uint64_t beginSection() = 0; // what endSection wants to have back
    virtual void endSection(uint64_t begun) = 0;
};
ISectionTimer *queryNullSectionTimer(); // borrowed; times nothing

/// Sections by name: how often, how long, and the longest.
class ITimeReporter : public IInterface
{
public:
    virtual void addSection(const char *name, uint64_t ns) = 0;
    /// Visits a copy, with no lock held.
    virtual void forEach(
        const std::function<void(const char *name, uint64_t count, uint64_t totalNs, uint64_t maxNs)> &visit) const = 0;
    virtual StringBuffer &getReport(StringBuffer &out) const = 0; // a line a section, safe inside XML
    virtual void reset() = 0;
};
[[nodiscard]] ITimeReporter *createTimeReporter(); // new reference
ITimeReporter *queryActiveTimer();                 // the process's own; borrowed, never null

/// Times a block into a reporter; both are borrowed, a null reporter is allowed.
class TimeSection
{
public:
    TimeSection(ITimeReporter *reporter, const char *name)
        : reporter(reporter), name(name), begun(reporter ? nsTick() : 0)
    {
    }
    ~TimeSection();
    TimeSection(const TimeSection &) = delete;
    TimeSection &operator=(const TimeSection &) = delete;

private:
    ITimeReporter *reporter;
    const char *name;
    uint64_t begun;
};

namespace observe {
struct SectionTimes
{
    std::atomic<uint64_t> count{0}, totalNs{0}, maxNs{0};
    void add(uint64_t ns);
    void reset();
};
SectionTimes &activeTimerSection(const char *name); // lives as long as the process

class SectionClock
{
public:
    explicit SectionClock(SectionTimes &times) : times(times), begun(nsTick()) {}
    ~SectionClock() { times.add(nsTick() - begun); }
    SectionClock(const SectionClock &) = delete;
    SectionClock &operator=(const SectionClock &) = delete;

private:
    SectionTimes &times;
    uint64_t begun;
};
} // namespace observe

/// Times the rest of the block in queryActiveTimer(). The name is looked up once for each place in the code.
#define TIME_SECTION(name) TIME_SECTION_AT(name, __LINE__)
#define TIME_SECTION_AT(name, line) TIME_SECTION_NAMED(name, line)
#define TIME_SECTION_NAMED(name, line)                                                                                 \
    static observe::SectionTimes &sectionTimes##line = observe::activeTimerSection(name);                              \
    observe::SectionClock sectionClock##line(sectionTimes##line)

/// How one thread divides its time between numbered states, logged now and then. State 0, where it starts, is never
/// reported. Names are borrowed.
class TimeDivisionTracker
{
public:
    TimeDivisionTracker(const char *name, std::initializer_list<const char *> states, unsigned reportMs = 60000);
    void enter(unsigned state);

private:
    struct State
    {
        const char *name;
        uint64_t ns;
        unsigned entered;
    };
    void report();

    const char *name;
    std::vector<State> states;
    uint64_t reportNs;
    unsigned current = 0;
    uint64_t enteredAt, reportedAt;
};
