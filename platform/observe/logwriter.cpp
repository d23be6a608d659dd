#include "platform/observe/logwriter.h"

#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/plainbytes.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>
#include <utility>

namespace observe {
constexpr unsigned firstFields = MSGFIELD_time | MSGFIELD_milliTime | MSGFIELD_thread | MSGFIELD_prefix;
constexpr unsigned allFields = firstFields | MSGFIELD_job;
constexpr unsigned gatherMs = 25;    // how long messages are collected under load before they are written
constexpr unsigned patienceMs = 200; // after this time, writing counts as stuck
constexpr unsigned flushMs = 2000;

constinit std::atomic<bool> logWanted{true};

LogWriter::LogWriter()
{
    stdErr.fd = STDERR_FILENO;
    stdErr.fields = firstFields;
}

LogWriter &LogWriter::query()
{
    static LogWriter &writer = *new LogWriter;
    return writer;
}

// ---- Lines ----

static bool isControl(char c) { return uint8_t(c) < ' ' || c == 0x7f; }

// Escapes a text, because a text must not be able to look like a separate log line or to control a terminal. Returns
// the text itself if it is plain, and otherwise `changed`.
static std::string_view escaped(std::string_view text, std::string &changed)
{
    while (text.ends_with('\n') || text.ends_with('\r')) // so that every remaining line break is followed by something
        text.remove_suffix(1);
    if (const char *end = text.data() + text.size(); skipPlain<'\x7f'>(text.data(), end) == end)
        return text;
    changed.clear();
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i];
        if (!isControl(c) || c == '\t') {
            changed.push_back(c);
        } else if (c == '\n') {
            changed.append("\n    | ");
        } else if (c != '\r' || text[i + 1] != '\n') {
            char code[8];
            snprintf(code, sizeof(code), "\\x%02X", uint8_t(c));
            changed.append(code);
        }
    }
    return changed;
}

void LogWriter::appendTime(std::string &out, uint64_t timeUs, bool millis)
{
    time_t second = time_t(timeUs / 1000000);
    if (second != timeSecond) {
        tm local;
        localtime_r(&second, &local);
        strftime(timeText, sizeof(timeText), "%Y-%m-%d %H:%M:%S", &local);
        timeSecond = second;
    }
    out.append(timeText);
    if (millis) {
        const unsigned ms = unsigned(timeUs / 1000 % 1000);
        const char fraction[] = {'.', char('0' + ms / 100), char('0' + ms / 10 % 10), char('0' + ms % 10)};
        out.append(fraction, sizeof(fraction));
    }
    out.push_back(' ');
}

static void appendPrefix(std::string &out, const LogEntry &entry)
{
    const char *prefix = entry.category.msgClass == LogError     ? "ERROR"
                         : entry.category.msgClass == LogWarning ? "WARNING"
                                                                 : nullptr;
    if (!prefix)
        return;
    out.append(prefix);
    if (entry.code)
        out.append(" ").append(std::to_string(entry.code));
    out.append(": ");
}

void LogWriter::appendLine(std::string &out, unsigned fields, const LogEntry &entry, uint64_t timeUs,
                           std::string_view body)
{
    if (fields & (MSGFIELD_time | MSGFIELD_milliTime))
        appendTime(out, timeUs, fields & MSGFIELD_milliTime);
    if (fields & MSGFIELD_thread)
        out.append(std::to_string(entry.thread)).push_back(' ');
    if ((fields & MSGFIELD_job) && !entry.job.empty()) {
        std::string changed;
        out.append("[").append(escaped(entry.job, changed)).append("] ");
    }
    if (fields & MSGFIELD_prefix)
        appendPrefix(out, entry);
    out.append(body).push_back('\n');
}

// ---- Messages in order ----

void LogEntries::append(std::unique_ptr<LogEntry> entry)
{
    entry->link = nullptr;
    LogEntry *added = entry.release();
    (latest ? latest->link : oldest) = added;
    latest = added;
    count++;
}

void LogEntries::appendArrived(LogEntry *newest)
{
    LogEntry *first = nullptr;
    while (newest) {
        LogEntry *before = std::exchange(newest->link, first);
        first = std::exchange(newest, before);
    }
    while (first)
        append(std::unique_ptr<LogEntry>(std::exchange(first, first->link)));
}

std::unique_ptr<LogEntry> LogEntries::takeFirst()
{
    if (!oldest)
        return nullptr;
    std::unique_ptr<LogEntry> taken(std::exchange(oldest, oldest->link));
    if (!oldest)
        latest = nullptr;
    count--;
    return taken;
}

void LogEntries::clear()
{
    while (takeFirst()) {
    }
}

void LogEntries::swap(LogEntries &other)
{
    std::swap(oldest, other.oldest);
    std::swap(latest, other.latest);
    std::swap(count, other.count);
}

// ---- Writing ----

static bool writeAll(int fd, const std::string &text, bool &midLine)
{
    size_t done = 0;
    while (done < text.size()) {
        ssize_t n = ::write(fd, text.data() + done, text.size() - done);
        if (n > 0) {
            done += size_t(n);
            midLine = text[done - 1] != '\n';
            continue;
        }
        if (n < 0 && errno == EINTR)
            continue;
        pollfd ready{fd, POLLOUT, 0}; // standard error may be a non-blocking pipe of another process
        if (n < 0 && errno == EAGAIN && poll(&ready, 1, 100) > 0)
            continue;
        return false;
    }
    return true;
}

void LineSink::write(const std::string &lines, unsigned messages)
{
    bool written;
    if (failed || midLine) {
        std::string all(midLine ? "\n" : "");
        if (failed)
            all.append(std::to_string(failed)).append(" log messages could not be written\n");
        written = writeAll(fd, all.append(lines), midLine);
    } else {
        written = writeAll(fd, lines, midLine);
    }
    failed = written ? 0 : failed + messages;
}

void LogWriter::sendToSysLog(const LogEntry &entry, std::string_view body)
{
    if (entry.category.audience != MSGAUD_operator || entry.category.msgClass == LogDebug)
        return;
    int priority = entry.category.msgClass == LogError     ? LOG_ERR
                   : entry.category.msgClass == LogWarning ? LOG_WARNING
                                                           : LOG_INFO;
    std::string text;
    appendPrefix(text, entry);
    text.append(body);
    syslog(LOG_DAEMON | priority, "%s", text.c_str());
}

// Writes the entries, with one system call for each place that gets them.
void LogWriter::write(const LogEntries &entries)
{
    LockScope block(writeLock);
    if (unsigned missing = lost.exchange(0, std::memory_order_relaxed)) {
        stdErr.noteLost(missing);
        file.noteLost(missing);
    }
    std::string toStdErr, toFile, changed;
    constexpr size_t usualLength = 160;
    if (stdErr.isOpen())
        toStdErr.reserve(entries.size() * usualLength);
    if (file.isOpen())
        toFile.reserve(entries.size() * usualLength);
    unsigned inFile = 0;
    const uint64_t now = cycleCount(), nowUs = timeStampAt(now);
    auto add = [&](const LogEntry &entry) NEEDS_LOCK(writeLock) {
        const uint64_t age = now - std::min(now, entry.cycles); // the counters of the cores may differ slightly
        const uint64_t timeUs = nowUs - cyclesToNs(age) / 1000;
        const std::string_view body = escaped(entry.text, changed);
        if (stdErr.isOpen())
            appendLine(toStdErr, stdErr.fields, entry, timeUs, body);
        if (file.isOpen()) {
            if (daily && time_t(timeUs / 1000000) >= dayEnds) {
                if (inFile)
                    file.write(toFile, inFile);
                toFile.clear();
                inFile = 0;
                followDay(timeUs);
            }
            appendLine(toFile, allFields, entry, timeUs, body);
            inFile++;
        }
        if (sysLog)
            sendToSysLog(entry, body);
    };
    for (const LogEntry *next = entries.first(); next; next = next->link) {
        const LogEntry &entry = *next;
        if (entry.droppedBefore) {
            const std::string text = std::to_string(entry.droppedBefore) + " log messages dropped";
            add({MCoperatorWarning, 0, entry.thread, entry.job, text, entry.cycles});
        }
        add(entry);
        for (MetricCounter *metric : metrics)
            metric->look(entry.text);
    }
    if (stdErr.isOpen())
        stdErr.write(toStdErr, entries.size());
    if (inFile)
        file.write(toFile, inFile);
}

// ---- The queue ----

void LogWriter::log(LogMsgCategory category, LogMsgCode code, int thread, std::string_view text) noexcept
{
    try {
        std::unique_ptr<LogEntry> added(new LogEntry{category, code, thread, queryJobName(), std::string(text)});
        if (queueing.load(std::memory_order_acquire))
            return enqueue(std::move(added));
        LogEntries alone;
        alone.append(std::move(added));
        write(alone);
    } catch (...) { // there may be no memory, but a log call never fails its caller
        dropCaught();
        noteLost();
    }
}

void LogWriter::enqueue(std::unique_ptr<LogEntry> entry)
{
    LogEntry *added = entry.release();
    // Increased before `arrived` is read, so that the line is written exactly once.
    const unsigned number = ++numWaiting;
    added->link = arrived.load(std::memory_order_relaxed);
    while (!arrived.compare_exchange_weak(added->link, added)) {
    }
    if (queueing && number <= maxWaiting && number != maxWaiting / 2 && !idle)
        return;
    LockScope block(queueLock);
    if (!queueing) { // the thread has ended in the meantime
        LogEntries batch;
        writeWaiting(batch);
        return;
    }
    while (queueing && numWaiting > maxWaiting && !makeRoom()) {
    }
    idle = false;
    block.leave(); // the woken thread takes the lock first
    filled.notify_one();
}

void LogWriter::takeArrived() { waiting.appendArrived(arrived.exchange(nullptr)); }

// Makes room in a full queue. On a busy machine the queue's thread may not run in time, so the thread that finds the
// queue full writes it. Messages are dropped only if they cannot be written for a long time. Returns false if the
// caller has to check the queue again.
bool LogWriter::makeRoom()
{
    if (!writing) {
        LogEntries batch;
        writeWaiting(batch);
        return false;
    }
    if (!stuck && emptied.wait(queueLock, patienceMs,
                               [this]() NEEDS_LOCK(queueLock) { return !writing || numWaiting <= maxWaiting; }))
        return false;
    stuck = true;
    if (dropOldest())
        return true;
    emptied.wait(queueLock);
    return false;
}

void LogWriter::writeWaiting(LogEntries &batch)
{
    takeArrived();
    batch.swap(waiting);
    numWaiting -= batch.size();
    writing = true;
    emptied.notify_all();
    {
        UnlockScope free(queueLock);
        try {
            if (!batch.empty())
                write(batch);
        } catch (...) {
            dropCaught();
            lost.fetch_add(batch.size(), std::memory_order_relaxed);
        }
        batch.clear();
    }
    writing = stuck = false;
    emptied.notify_all();
}

// Drops the oldest messages, but no errors and not the latest message. Returns false if there was nothing to drop. The
// message after a gap tells how many were dropped.
bool LogWriter::dropOldest()
{
    takeArrived();
    unsigned dropped = 0, carried = 0;
    LogEntries kept;
    while (std::unique_ptr<LogEntry> entry = waiting.takeFirst()) {
        if (dropped < dropLimit && entry->category.msgClass != LogError && !waiting.empty()) {
            dropped++;
            carried += entry->droppedBefore + 1;
            continue;
        }
        entry->droppedBefore += carried;
        carried = 0;
        kept.append(std::move(entry));
    }
    waiting.swap(kept);
    numWaiting -= dropped;
    return dropped != 0;
}

void LogWriter::runQueue()
{
    LogEntries batch;
    bool isSeldom = false; // true for the first line after a silence: the next line will probably take as long to come
    LockScope block(queueLock);
    for (;;) {
        if (writing) { // another thread found the queue full and is writing it
            emptied.wait(queueLock);
            continue;
        }
        if (!numWaiting) {
            hurry = false;
            emptied.notify_all();
            if (stopping)
                break;
            const ElapsedTimer silence;
            // `idle` is set each time, because a thread may wake this one for a message that is written already. That
            // thread has cleared `idle`.
            while (idle = true, !numWaiting && !stopping)
                filled.wait(queueLock);
            idle = false;
            isSeldom = silence.elapsedMs() > gatherMs;
            continue;
        }
        writeWaiting(batch);
        if (std::exchange(isSeldom, false))
            continue;
        // Waits a moment to collect more messages, so that busy threads do not wake this thread for each line.
        filled.wait(queueLock, gatherMs,
                    [this]() NEEDS_LOCK(queueLock) { return hurry || stopping || numWaiting >= maxWaiting / 2; });
    }
    queueing = false;
    writeWaiting(batch); // writes messages of threads that have not seen this change
}

void LogWriter::setQueue(unsigned length, unsigned drop)
{
    LockScope admin(adminLock);
    LockScope block(queueLock);
    if (length) {
        maxWaiting = std::max(length, 2u);
        dropLimit = std::max(drop, 1u);
        if (!queueing) {
            stopping = false;
            thread = std::thread([this] { runQueue(); });
            queueing = true;
        }
    } else if (queueing) {
        stopping = true;
        filled.notify_one();
        block.leave();
        thread.join();
    }
}

void LogWriter::flush()
{
    if (!queueing)
        return;
    // Checks repeatedly instead of waiting for the lock, because a crashed thread may hold it.
    ElapsedTimer timer;
    do {
        if (queueLock.tryEnter()) {
            const bool isWritten = !numWaiting && !writing;
            hurry = !isWritten;
            filled.notify_one();
            queueLock.leave();
            if (isWritten)
                return;
        }
        sleepMs(1);
    } while (timer.elapsedMs() < flushMs);
}

// ---- Where lines go ----

void LogWriter::updateWanted() { logWanted = stdErr.isOpen() || file.isOpen() || sysLog || !metrics.empty(); }

void LogWriter::closeStdErr()
{
    LockScope block(writeLock);
    stdErr.fd = -1;
    updateWanted();
}

bool LogWriter::isStdErrOpen()
{
    LockScope block(writeLock);
    return stdErr.isOpen();
}

void LogWriter::setStdErrFields(unsigned mask)
{
    LockScope block(writeLock);
    stdErr.fields = mask;
}

void LogWriter::setSysLog(bool on)
{
    LockScope block(writeLock);
    sysLog = on;
    updateWanted();
}

void LogWriter::addMetric(MetricCounter *counter)
{
    constexpr unsigned maxMetrics = 100; // each metric searches every message
    LockScope block(writeLock);
    if (metrics.size() >= maxMetrics)
        throwErrorf(MSGAUD_operator, errorBadPattern, "Too many user metrics: there can be %u", maxMetrics);
    metrics.push_back(counter);
    updateWanted();
}

void LogWriter::removeMetric(MetricCounter *counter)
{
    LockScope block(writeLock);
    std::erase(metrics, counter);
    updateWanted();
}

// Opens the file for a message that was logged at this second. Returns -1 and sets errno if that fails.
int LogWriter::openFileAt(time_t second)
{
    std::string path = filePath;
    if (daily) {
        tm local;
        localtime_r(&second, &local);
        char date[32];
        strftime(date, sizeof(date), ".%Y-%m-%d.log", &local);
        path.append(date);
        local.tm_mday++;
        local.tm_hour = local.tm_min = local.tm_sec = 0;
        local.tm_isdst = -1;
        dayEnds = mktime(&local);
    }
    return open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0640);
}

// Starts the file of a new day. If it cannot be opened, the log continues in the old file, and tries again on the next
// day.
void LogWriter::followDay(uint64_t timeUs)
{
    int next = openFileAt(time_t(timeUs / 1000000));
    if (next < 0)
        return;
    close(file.fd);
    file.fd = next;
}

static std::string workingDirectory()
{
    char path[PATH_MAX];
    std::string directory(getcwd(path, sizeof(path)) ? path : ".");
    if (directory.back() != '/')
        directory.push_back('/');
    return directory;
}

static bool isDirectory(const std::string &path)
{
    struct stat status;
    return path.back() == '/' || (stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode));
}

void LogWriter::openFile(const char *component, const char *where, StringBuffer &directory)
{
    std::string place(where ? where : "");
    const std::string systemDirectory("/var/log/quirn/");
    LockScope block(writeLock);
    const std::string oldPath = filePath, oldDirectory = fileDirectory;
    const bool oldDaily = daily;
    const time_t oldDayEnds = dayEnds;

    auto tryDirectory = [&](std::string path) NEEDS_LOCK(writeLock) {
        if (path.back() != '/')
            path.push_back('/');
        fileDirectory = path;
        filePath = path.append(component);
        daily = true;
        return openFileAt(time(nullptr));
    };
    int fd;
    if (place.empty()) {
        fd = tryDirectory(systemDirectory);
        if (fd < 0)
            fd = tryDirectory(workingDirectory());
    } else if (isDirectory(place)) {
        fd = tryDirectory(place);
    } else {
        size_t slash = place.rfind('/');
        fileDirectory = slash == std::string::npos ? workingDirectory() : place.substr(0, slash + 1);
        filePath = place;
        daily = false;
        fd = openFileAt(0);
    }
    if (fd < 0) {
        IException *error = makeErrorf(MSGAUD_operator, errno, "Cannot open log file %s", filePath.c_str());
        filePath = oldPath;
        fileDirectory = oldDirectory;
        daily = oldDaily;
        dayEnds = oldDayEnds;
        throw error;
    }
    if (file.isOpen())
        close(file.fd);
    file.fd = fd;
    updateWanted();
    directory.append(fileDirectory.c_str());
}

std::string LogWriter::queryDirectory()
{
    LockScope block(writeLock);
    return fileDirectory;
}
} // namespace observe
