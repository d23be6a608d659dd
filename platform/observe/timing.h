// Timers for named sections of code, and for how a thread divides its time between states.
#pragma once

#include "platform/core/clock.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <vector>

/// A named timer that generated code borrows. Any thread may use it, and sections may be nested.
class ISectionTimer : public IInterface
{
public:
    virtual uint64_t beginSection() = 0; // returns the value to pass to endSection
    virtual void endSection(uint64_t begun) = 0;
};
ISectionTimer *queryNullSectionTimer(); // borrowed; measures nothing

/// Tells for each named section how often it ran, how long in total, and how long at most.
class ITimeReporter : public IInterface
{
public:
    virtual void addSection(const char *name, uint64_t ns) = 0;
    /// Calls `visit` with copies of the values, without holding a lock.
    virtual void forEach(
        const std::function<void(const char *name, uint64_t count, uint64_t totalNs, uint64_t maxNs)> &visit) const = 0;
    /// Appends one line for each section, which is safe inside XML.
    virtual StringBuffer &getReport(StringBuffer &out) const = 0;
    virtual void reset() = 0;
};
[[nodiscard]] ITimeReporter *createTimeReporter(); // new reference
ITimeReporter *queryActiveTimer();                 // returns the process's own reporter; borrowed, never null

/// Adds the time of a block to a reporter. The reporter and the name are borrowed. A null reporter is allowed.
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
SectionTimes &activeTimerSection(const char *name); // exists as long as the process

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

/// Measures the rest of the block in queryActiveTimer(). Each place in the code looks up the name only once.
#define TIME_SECTION(name) TIME_SECTION_AT(name, __LINE__)
#define TIME_SECTION_AT(name, line) TIME_SECTION_NAMED(name, line)
#define TIME_SECTION_NAMED(name, line)                                                                                 \
    static observe::SectionTimes &sectionTimes##line = observe::activeTimerSection(name);                              \
    observe::SectionClock sectionClock##line(sectionTimes##line)

/// Tells how one thread divides its time between numbered states, and logs this from time to time. The thread starts in
/// state 0, which is never reported. Names are borrowed.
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
