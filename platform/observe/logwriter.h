// Writes the log: contains the queue, the places that the lines go to, and the user metrics that count lines. Only the
// sources of this folder use it.
#pragma once

#include "platform/core/clock.h"
#include "platform/core/pattern.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace observe {
struct LogEntry
{
    const LogMsgCategory category;
    const LogMsgCode code;
    const int thread;
    const std::string job, text;
    const uint64_t cycles = cycleCount(); // the time at which it was logged
    unsigned droppedBefore = 0;           // how many messages were dropped right before this one
    LogEntry *link = nullptr; // the previous message while this one arrives, and the next message afterwards
};

/// A linked list of messages. So messages need no memory to move from one list to another.
class LogEntries
{
public:
    LogEntries() = default;
    ~LogEntries() { clear(); }
    LogEntries(const LogEntries &) = delete;
    LogEntries &operator=(const LogEntries &) = delete;

    unsigned size() const { return count; }
    bool empty() const { return !count; }
    const LogEntry *first() const { return oldest; }
    void append(std::unique_ptr<LogEntry> entry);
    void appendArrived(LogEntry *latest);
    std::unique_ptr<LogEntry> takeFirst(); // returns null if the list is empty
    void clear();
    void swap(LogEntries &other);

private:
    LogEntry *oldest = nullptr, *latest = nullptr;
    unsigned count = 0;
};

class MetricCounter : public CInterface
{
public:
    explicit MetricCounter(const char *regex) : pattern(regex, false) {}
    void look(std::string_view text)
    {
        if (pattern.found(text.size(), text.data()))
            count.fetch_add(1, std::memory_order_relaxed);
    }
    std::atomic<int64_t> count{0};

private:
    TextPattern pattern;
};

/// A place that complete lines are written to. If writing fails, the lost messages are counted, and the next lines that
/// are written report their number.
class LineSink
{
public:
    bool isOpen() const { return fd >= 0; }
    void write(const std::string &lines, unsigned messages);
    void noteLost(unsigned messages) { failed += messages; }

    int fd = -1;
    unsigned fields = 0;

private:
    unsigned failed = 0;
    bool midLine = false; // the last write ended in the middle of a line
};

class LogWriter
{
public:
    static LogWriter &query(); // never destroyed, because the log works until the last destructor has run

    void log(LogMsgCategory category, LogMsgCode code, int thread, std::string_view text) noexcept;
    void noteLost() noexcept { lost.fetch_add(1, std::memory_order_relaxed); }
    void setQueue(unsigned length, unsigned drop);
    void flush();

    void closeStdErr();
    bool isStdErrOpen();
    void setStdErrFields(unsigned mask);
    void setSysLog(bool on);
    void openFile(const char *component, const char *where, StringBuffer &directory);
    std::string queryDirectory(); // returns the directory of the log file, or an empty text if there is none yet

    void addMetric(MetricCounter *counter); // borrowed until it is removed
    void removeMetric(MetricCounter *counter);

private:
    LogWriter();
    void enqueue(std::unique_ptr<LogEntry> entry);
    bool makeRoom() NEEDS_LOCK(queueLock);
    void takeArrived() NEEDS_LOCK(queueLock);
    void writeWaiting(LogEntries &batch) NEEDS_LOCK(queueLock); // releases the lock while it writes
    bool dropOldest() NEEDS_LOCK(queueLock);
    void runQueue();
    void write(const LogEntries &entries);
    void appendLine(std::string &out, unsigned fields, const LogEntry &entry, uint64_t timeUs, std::string_view body)
        NEEDS_LOCK(writeLock);
    void appendTime(std::string &out, uint64_t timeUs, bool millis) NEEDS_LOCK(writeLock);
    void sendToSysLog(const LogEntry &entry, std::string_view body);
    void followDay(uint64_t timeUs) NEEDS_LOCK(writeLock);
    int openFileAt(time_t second) NEEDS_LOCK(writeLock);
    void updateWanted() NEEDS_LOCK(writeLock);

    std::atomic<unsigned> lost{0}; // how many messages were lost for lack of memory

    /// The queue. Messages arrive without a lock, because all threads log: if a thread lost its processor while it held
    /// the lock, it would stop all others. Whoever holds `queueLock` moves the messages to `waiting`. The lock is never
    /// held while writing.
    alignas(coreSpacing) std::atomic<LogEntry *> arrived{nullptr}; // the latest message
    /// How many messages are in `arrived` and `waiting`; increased before a message arrives.
    std::atomic<unsigned> numWaiting{0};
    alignas(coreSpacing) std::atomic<unsigned> maxWaiting{0};
    std::atomic<bool> queueing{false};
    std::atomic<bool> idle{false}; // the thread sleeps until there is a message

    Mutex adminLock; // held while the settings of the queue change
    std::thread thread GUARDED_BY(adminLock);
    Mutex queueLock;
    Condition filled, emptied;
    LogEntries waiting GUARDED_BY(queueLock);
    unsigned dropLimit GUARDED_BY(queueLock) = 0;
    bool hurry GUARDED_BY(queueLock) = false;    // a thread is waiting for the queue to be written
    bool stopping GUARDED_BY(queueLock) = false; // the thread ends once the queue is empty
    bool writing GUARDED_BY(queueLock) = false;  // only one batch is written at a time, to keep the order of the lines
    /// Writing a batch takes too long, so messages are dropped until it is finished.
    bool stuck GUARDED_BY(queueLock) = false;

    /// The places that the lines go to.
    Mutex writeLock;
    LineSink stdErr GUARDED_BY(writeLock), file GUARDED_BY(writeLock);
    bool sysLog GUARDED_BY(writeLock) = false;
    std::vector<MetricCounter *> metrics GUARDED_BY(writeLock);
    std::string fileDirectory GUARDED_BY(writeLock);
    /// The full path, or the part before the date if there is a file for each day.
    std::string filePath GUARDED_BY(writeLock);
    bool daily GUARDED_BY(writeLock) = false;
    time_t dayEnds GUARDED_BY(writeLock) = 0;     // the second at which the next day's file begins
    time_t timeSecond GUARDED_BY(writeLock) = -1; // the second that `timeText` contains
    char timeText[32] GUARDED_BY(writeLock) = "";
};
} // namespace observe
