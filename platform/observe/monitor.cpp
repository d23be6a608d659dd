/*
 * Reads the processor time, memory and page faults of the process, and has a thread log them at an
 * interval. The thread keeps its previous reading, so times and counts cover the period since the
 * last line, while memory is the current value. A start or stop hands its settings to the thread
 * under one lock, and a second lock admits only one start or stop at a time. User metrics are
 * separate: each registers a counter with the log writer for as long as it exists.
 */
#include "platform/observe/monitor.h"

#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/observe/logwriter.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

// ---- Readings ----

// Returns the text of a small file in /proc, or an empty text if it cannot be read.
static StringBuffer readProcFile(const char *path)
{
    StringBuffer text;
    int fd = open(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return text;
    // One read is enough, because the callers need only numbers near the start of the file. If it
    // fails, they parse an empty text and keep their value of 0.
    char bytes[1024];
    ssize_t length = read(fd, bytes, sizeof(bytes));
    close(fd);
    if (length > 0)
        text.append(size_t(length), bytes);
    return text;
}

static uint64_t toNs(const timeval &time) { return uint64_t(time.tv_sec) * 1000000000 + uint64_t(time.tv_usec) * 1000; }

ProcessInfo::ProcessInfo(unsigned readings)
{
    // Any value other than 0 takes all readings, not just 0xffff.
    if (!readings)
        return;
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    userNs = toNs(usage.ru_utime);
    systemNs = toNs(usage.ru_stime);
    contextSwitches = uint64_t(usage.ru_nvcsw + usage.ru_nivcsw);
    unsigned long long pages = 0;
    // The second number in statm is the resident size in pages: 2560 pages of 4096 bytes are 10
    // MiB.
    if (sscanf(readProcFile("/proc/self/statm").text(), "%*u %llu", &pages) == 1)
        residentBytes = pages * uint64_t(sysconf(_SC_PAGESIZE));
    // Linux gives `ru_maxrss` in KiB. The maximum keeps the peak from being below the resident
    // size that was just read.
    peakResidentBytes = std::max(uint64_t(usage.ru_maxrss) * 1024, residentBytes);
}

ProcessInfo ProcessInfo::operator-(const ProcessInfo &earlier) const
{
    ProcessInfo difference(*this);
    // These values are unsigned, so `earlier` must be the older reading, or the differences wrap
    // around to huge numbers.
    difference.userNs -= earlier.userNs;
    difference.systemNs -= earlier.systemNs;
    difference.contextSwitches -= earlier.contextSwitches;
    return difference;
}

// ---- Performance monitor ----

namespace {
uint64_t countPageFaults()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return uint64_t(usage.ru_minflt + usage.ru_majflt);
}

unsigned countThreads()
{
    StringBuffer status = readProcFile("/proc/self/stat");
    const char *afterName = strrchr(status.text(), ')'); // the name of the program may contain any character
    unsigned threads = 0;
    // Skips the 17 fields between the name and the number of threads.
    if (afterName)
        sscanf(afterName + 1, " %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %*u %*u %*d %*d %*d %*d %u", &threads);
    return threads;
}

class PerformanceMonitor
{
public:
    static PerformanceMonitor &query()
    {
        // Never destroyed, so `monitorEnd` can still use it while static objects are being
        // destroyed.
        static PerformanceMonitor *monitor = new PerformanceMonitor;
        return *monitor;
    }

    void start(unsigned newIntervalMs, PerfMonMode newMode, IPerfMonHook *newHook)
    {
        Linked<IPerfMonHook> old(newHook); // releases the previous hook at the end, without holding a lock
        LockScope admin(adminLock);
        {
            LockScope block(lock);
            intervalMs = std::max(newIntervalMs, 1000u);
            mode = newMode;
            std::swap(hook, old);
            // Ends the wait of a running thread, so that a new interval applies at once and not
            // only after the old one has passed.
            changes++;
            stopping = false;
        }
        wake.notify_one();
        // A running thread is kept. After a stop the thread has been joined, so a new one is
        // needed.
        if (!thread.joinable())
            thread = std::thread([this] { run(); });
    }

    void stop()
    {
        LockScope admin(adminLock);
        if (!thread.joinable())
            return;
        {
            LockScope block(lock);
            stopping = true;
        }
        wake.notify_one();
        // `adminLock` is held during this join, so `run` must not take it. `lock` is free again,
        // because the thread needs it to see `stopping`.
        thread.join();
        Linked<IPerfMonHook> old;
        LockScope block(lock);
        std::swap(hook, old);
    }

private:
    void run()
    {
        pthread_setname_np(pthread_self(), "PerfMonitor");
        ProcessInfo before(0xffff);
        uint64_t faultsBefore = countPageFaults();
        ElapsedTimer timer;
        LockScope block(lock);
        while (!stopping) {
            const unsigned seen = changes;
            // A change of settings starts a new wait but leaves the old reading and the timer
            // alone. If 60 s are changed to 10 s after 20 s, the next line comes at about 30 s and
            // covers all 30.
            if (wake.wait(lock, intervalMs, [&]() NEEDS_LOCK(lock) { return stopping || changes != seen; }))
                continue;
            Linked<IPerfMonHook> linkedHook(hook);
            const PerfMonMode wanted = mode;
            // A start need not wait for the report. The link keeps the hook alive if it is
            // replaced meanwhile.
            block.leave();

            ProcessInfo now(0xffff);
            uint64_t faults = countPageFaults();
            // An exception that left the thread would end the process. After a failure the
            // readings still move on, so the next line covers only its own interval.
            try {
                report(now, now - before, faults - faultsBefore, timer.elapsedNs(), wanted, linkedHook.get());
            } catch (...) {
                logCaught("Could not write the figures of the monitor");
            }
            before = now;
            faultsBefore = faults;
            timer.restart();
            // This may be the last reference, so it is released before the lock is taken again.
            linkedHook.clear();
            block.enter();
        }
    }

    static void report(const ProcessInfo &now, const ProcessInfo &spent, uint64_t faults, uint64_t elapsedNs,
                       PerfMonMode mode, IPerfMonHook *hook)
    {
        StringBuffer line("Monitor:");
        // The time of all threads is added up, so the share can exceed 100%: 3 s of processor time
        // within 2 s give 150%.
        if (mode & PerfMonProcess)
            line.appendFormat(" cpu=%.1f%% resident=%lluMiB peak=%lluMiB threads=%u",
                              100.0 * double(spent.userNs + spent.systemNs) / double(elapsedNs),
                              (unsigned long long)now.residentBytes >> 20,
                              (unsigned long long)now.peakResidentBytes >> 20, countThreads());
        if (mode & PerfMonExtended) {
            double load[1] = {0};
            getloadavg(load, 1);
            line.appendFormat(" contextSwitches=%llu pageFaults=%llu systemLoad=%.2f",
                              (unsigned long long)spent.contextSwitches, (unsigned long long)faults, load[0]);
        }
        // The hook appends directly to the line, so whatever it added before an exception is still
        // logged.
        try {
            if (hook)
                hook->appendFigures(line);
        } catch (IException *e) {
            logException(e, "Could not get all figures of the monitor");
            e->Release();
        }
        DBGLOG("%s", line.text());
    }

    Mutex adminLock; // held during a start or a stop
    std::thread thread GUARDED_BY(adminLock);
    Mutex lock;
    Condition wake;
    bool stopping GUARDED_BY(lock) = false;
    unsigned changes GUARDED_BY(lock) = 0; // how often the settings have changed
    unsigned intervalMs GUARDED_BY(lock) = 0;
    PerfMonMode mode GUARDED_BY(lock) = PerfMonStandard;
    Linked<IPerfMonHook> hook GUARDED_BY(lock);
};

// Joins the thread when static objects are destroyed, so that it does not go on running during the
// rest of the exit.
struct MonitorEnd
{
    ~MonitorEnd() { stopPerformanceMonitor(); }
} monitorEnd;
} // namespace

void startPerformanceMonitor(unsigned intervalMs, PerfMonMode mode, IPerfMonHook *hook)
{
    PerformanceMonitor::query().start(intervalMs, mode, hook);
}
void stopPerformanceMonitor() { PerformanceMonitor::query().stop(); }

// ---- User metrics ----

namespace {
// The log writer borrows the counter, so the destructor removes it before the member is destroyed.
// If the pattern is not valid, the counter's constructor throws before anything is registered.
class UserMetric final : public CInterfaceOf<IUserMetric>
{
public:
    explicit UserMetric(const char *regex) : counter(regex) { observe::LogWriter::query().addMetric(&counter); }
    ~UserMetric() override { observe::LogWriter::query().removeMetric(&counter); }
    int64_t getValue() const override { return counter.count.load(std::memory_order_relaxed); }
    void reset() override { counter.count.store(0, std::memory_order_relaxed); }

private:
    observe::MetricCounter counter;
};
} // namespace

IUserMetric *createUserMetric(const char *, const char *regex) { return new UserMetric(regex); }
