// The format of the file: "QEVT", u32 version, u64 start in microseconds since 1970, and then the records. Each record
// begins with its type (u8), the thread (u32) and the nanoseconds since the start (u64). An EventFile record continues
// with an id and a size (u64 each), and a name with its zero byte. All other records continue with id, position, size
// and ns (u64 each).

#include "platform/observe/eventrecorder.h"

#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/observe/log.h"
#include "platform/observe/logwriter.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

namespace {
constexpr unsigned blockSize = 64 * 1024;
constexpr uint32_t formatVersion = 1;

struct Recording
{
    Mutex lock;
    int fd GUARDED_BY(lock) = -1;        // -1: no recording is running
    MemoryBuffer bytes GUARDED_BY(lock); // to be written next
    uint64_t startNs GUARDED_BY(lock) = 0, written GUARDED_BY(lock) = 0, maxBytes GUARDED_BY(lock) = 0;
    unsigned numEvents GUARDED_BY(lock) = 0;
    int failure GUARDED_BY(lock) = 0; // the error number of a failed write
    std::string path GUARDED_BY(lock);

    void writeOut() NEEDS_LOCK(lock)
    {
        for (size_t done = 0; done < bytes.length() && !failure;) {
            const ssize_t n = write(fd, bytes.toByteArray() + done, bytes.length() - done);
            if (n >= 0)
                done += size_t(n);
            else if (errno != EINTR)
                failure = errno;
        }
        written += bytes.length();
        bytes.clear();
    }
};

Recording &recording()
{
    static Recording *only = new Recording;
    return *only;
}

struct RecordingEnd
{
    ~RecordingEnd() { queryEventRecorder().stopRecording(nullptr); }
} recordingEnd;

bool isPlainName(const char *name) { return *name && *name != '.' && !strchr(name, '/') && !strchr(name, '\\'); }
} // namespace

EventRecorder &queryEventRecorder()
{
    static constinit EventRecorder recorder;
    return recorder;
}

static StringBuffer nameByTime(const char *component)
{
    StringBuffer name(component);
    CDateTime now;
    now.setNow();
    now.dropFraction();
    now.getText(name.append("-events-"));
    return name.append(".evt");
}

static uint64_t readLimit(const char *options)
{
    uint64_t maxMB = 1024;
    StringArray items;
    splitList(options, ',', items);
    for (unsigned i = 0; i < items.length(); i++) {
        const char *item = items.item(i);
        if (!beginsWithNoCase(item, "maxmb="))
            throwErrorf(MSGAUD_operator, errorBadText, "Unknown event recording option %s", item);
        maxMB = std::min(parseSize(item + 6), uint64_t(1) << 40);
    }
    return maxMB << 20;
}

bool EventRecorder::startRecording(const char *options, const char *filename, const char *component, bool held)
{
    Recording &r = recording();
    LockScope block(r.lock);
    if (r.fd >= 0)
        return false;
    r.maxBytes = readLimit(options);
    const StringBuffer name = filename ? StringBuffer(filename) : nameByTime(component);
    if (!isPlainName(name.text()))
        return false;
    r.path = observe::LogWriter::query().queryDirectory() + name.text();
    // It must be a new file, because the name may come from a client, and the log files are in the same directory.
    r.fd = open(r.path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0640);
    if (r.fd < 0) {
        logOperatorWarning(errno, "Cannot make event file %s", r.path.c_str());
        return false;
    }
    r.written = r.numEvents = 0;
    r.failure = 0;
    r.startNs = nsTick();
    r.bytes.append(4, static_cast<const void *>("QEVT")).append(formatVersion).append(getTimeStampNowValue());
    active = !held;
    return true;
}

bool EventRecorder::pauseRecording(bool pause, bool audit)
{
    if (audit)
        add(pause ? EventPaused : EventResumed, {0, 0, 0, 0});
    Recording &r = recording();
    LockScope block(r.lock);
    if (r.fd < 0)
        return false;
    active = !pause;
    return true;
}

bool EventRecorder::stopRecording(EventRecordingSummary *summary)
{
    Recording &r = recording();
    LockScope block(r.lock);
    if (r.fd < 0)
        return false;
    active = false;
    r.writeOut();
    if (close(std::exchange(r.fd, -1)) != 0 && !r.failure)
        r.failure = errno;
    if (r.failure)
        logOperatorError(r.failure, "Event file %s is incomplete", r.path.c_str());
    if (summary) {
        summary->numEvents = r.numEvents;
        summary->filename.set(r.path.c_str());
        summary->totalSize = r.written;
    }
    return true;
}

void EventRecorder::record(RecordedEvent event, uint64_t id, uint64_t position, uint64_t size, uint64_t ns)
{
    if (isRecording())
        add(event, {id, position, size, ns});
}

void EventRecorder::recordFile(uint64_t id, const char *name, uint64_t size) { add(EventFile, {id, size}, name); }

void EventRecorder::add(RecordedEvent event, std::initializer_list<uint64_t> numbers, const char *name)
{
    static thread_local const uint32_t threadId = uint32_t(gettid());
    Recording &r = recording();
    LockScope block(r.lock);
    if (r.fd < 0)
        return;
    r.bytes.append(uint8_t(event)).append(threadId).append(nsTick() - r.startNs);
    for (const uint64_t number : numbers)
        r.bytes.append(number);
    if (name)
        r.bytes.append(name);
    ++r.numEvents;
    if (r.bytes.length() < blockSize)
        return;
    r.writeOut();
    if (isRecording() && (r.failure || r.written >= r.maxBytes)) {
        active = false;
        logOperatorWarning(r.failure, "Event recording paused: %s",
                           r.failure ? "the file cannot be written" : "the file has reached its size limit");
    }
}
