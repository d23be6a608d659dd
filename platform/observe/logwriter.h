// The writing half of the log: where the lines go, the queue in front of it, and the user metrics that count them.
// Only the sources of this folder use it.
#pragma once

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
/// A message with its job and its text behind it: one piece of memory.
struct LogEntry
{
    static std::unique_ptr<LogEntry> make(LogMsgCategory category, LogMsgCode code, int thread, std::string_view job,
                                          std::string_view text);
    static void operator delete(void *entry) { ::operator delete(entry); }

    std::string_view job() const { return {chars(), jobLength}; }
    std::string_view text() const { return {chars() + jobLength, textLength}; }

    const LogMsgCategory category;
    const LogMsgCode code;
    const int thread;
    const uint32_t jobLength, textLength;
    unsigned droppedBefore; // messages that had their place right before this one
    uint64_t cycles;        // when it was logged
    LogEntry *link;         // the one before it while it arrives, then the one after it

private:
    const char *chars() const { return reinterpret_cast<const char *>(this + 1); }
};

/// Messages in order. They are linked to each other, so that none needs memory to get from one list to another.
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
    std::unique_ptr<LogEntry> takeFirst(); // null: none is left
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

/// A place that gets whole lines. A failure to write is counted and told with the next lines that go through.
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
    bool midLine = false; // the last write ended inside a line
};

class LogWriter
{
public:
    static LogWriter &query(); // never destroyed: the log works until the last destructor has run

    void log(LogMsgCategory category, LogMsgCode code, int thread, std::string_view text) noexcept;
    void noteLost() noexcept { lost.fetch_add(1, std::memory_order_relaxed); }
    void setQueue(unsigned length, unsigned drop);
    void flush();

    void closeStdErr();
    bool isStdErrOpen();
    void setStdErrFields(unsigned mask);
    void setSysLog(bool on);
    void openFile(const char *component, const char *where, StringBuffer &directory);
    std::string queryDirectory(); // of the log file; empty before there is one

    void addMetric(MetricCounter *counter); // borrowed until removed
    void removeMetric(MetricCounter *counter);

private:
    LogWriter();
    void enqueue(std::unique_ptr<LogEntry> entry);
    bool makeRoom() NEEDS_LOCK(queueLock);
    void takeArrived() NEEDS_LOCK(queueLock);
    void writeWaiting(LogEntries &batch) NEEDS_LOCK(queueLock); // leaves it meanwhile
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

    std::atomic<unsigned> lost{0}; // messages that found no memory

    /// The queue. Messages arrive without a lock: all threads log, and one that lost the processor while it held the
    /// lock would stop the others. Whoever has `queueLock` moves them to `waiting`; it is never held while writing.
    alignas(coreSpacing) std::atomic<LogEntry *> arrived{nullptr}; // the latest
    std::atomic<unsigned> numWaiting{0};                           // in both places; counted before they arrive
    alignas(coreSpacing) std::atomic<unsigned> maxWaiting{0};
    std::atomic<bool> queueing{false};
    std::atomic<bool> idle{false}; // the thread sleeps until there is a message

    Mutex adminLock; // one change of the queue's settings at a time
    std::thread thread GUARDED_BY(adminLock);
    Mutex queueLock;
    Condition filled, emptied;
    LogEntries waiting GUARDED_BY(queueLock);
    unsigned dropLimit GUARDED_BY(queueLock) = 0;
    bool hurry GUARDED_BY(queueLock) = false;    // somebody waits for the queue to be written
    bool stopping GUARDED_BY(queueLock) = false; // the thread ends once the queue is empty
    bool writing GUARDED_BY(queueLock) = false;  // one batch at a time, so that lines keep their order
    bool stuck GUARDED_BY(queueLock) = false;    // a batch takes too long: lines are dropped until it is written

    /// What is written to.
    Mutex writeLock;
    LineSink stdErr GUARDED_BY(writeLock), file GUARDED_BY(writeLock);
    bool sysLog GUARDED_BY(writeLock) = false;
    std::vector<MetricCounter *> metrics GUARDED_BY(writeLock);
    std::string fileDirectory GUARDED_BY(writeLock);
    std::string filePath GUARDED_BY(writeLock); // whole, or without the date while a file holds one day
    bool daily GUARDED_BY(writeLock) = false;
    time_t dayEnds GUARDED_BY(writeLock) = 0;     // the second from which on the next day's file is due
    time_t timeSecond GUARDED_BY(writeLock) = -1; // the second that timeText shows
    char timeText[32] GUARDED_BY(writeLock) = "";
};
} // namespace observe
