// The format of the file: "QEVT", u32 version, u64 start in microseconds since 1970, and then the records. Each record
// begins with its type (u8), the thread (u32) and the nanoseconds since the start (u64). An EventFile record continues
// with an id and a size (u64 each), and a name with its zero byte. All other records continue with id, position, size
// and ns (u64 each).
//
// Each thread fills a block of its own, and a single thread writes full blocks to the file. Only the thread that a
// block belongs to takes the block's lock, except when the recording stops.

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
#include <memory>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
constexpr unsigned blockSize = 64 * 1024;
constexpr uint32_t formatVersion = 1;

struct Block
{
    Mutex lock;
    MemoryBuffer bytes GUARDED_BY(lock);
    const uint32_t threadId = uint32_t(gettid());
    unsigned recording GUARDED_BY(lock) = 0; // the number of the recording that the bytes belong to
};

struct Recording
{
    Mutex adminLock; // held during a start, pause or stop; take it before the other locks

    Mutex lock;
    Condition filled;
    // The blocks of all existing threads that have recorded something.
    std::vector<std::shared_ptr<Block>> blocks GUARDED_BY(lock);
    std::vector<MemoryBuffer> full GUARDED_BY(lock);
    bool stopping GUARDED_BY(lock) = false;

    std::thread writer;
    std::atomic<unsigned> number{0}; // counts the recordings
    std::atomic<bool> started{false};
    std::atomic<bool> nodeEvents{false}, queryEvents{false};
    std::atomic<unsigned> numEvents{0};
    uint64_t startNs = 0;
    int fd = -1;
    std::string path;
    uint64_t written = 0, maxBytes = 0;
    std::atomic<int> failure{0}; // the error number of a failed write
};

Recording &recording()
{
    static Recording *only = new Recording;
    return *only;
}

void handOver(MemoryBuffer &&bytes)
{
    Recording &r = recording();
    try {
        LockScope hold(r.lock);
        r.full.push_back(std::move(bytes));
    } catch (const std::bad_alloc &) { // ends of threads call this, and must not fail
        r.failure = ENOMEM;
    }
    r.filled.notify_one();
}

// Owns a thread's block from the thread's first record until the thread ends.
class ThreadBlock
{
public:
    ThreadBlock() : block(std::make_shared<Block>())
    {
        LockScope hold(recording().lock);
        recording().blocks.push_back(block);
    }
    ~ThreadBlock()
    {
        Recording &r = recording();
        {
            LockScope hold(block->lock);
            if (block->recording == r.number && block->bytes.length())
                handOver(std::move(block->bytes));
        }
        LockScope hold(r.lock);
        std::erase(r.blocks, block);
    }
    const std::shared_ptr<Block> block;
};

Block &threadBlock()
{
    static thread_local ThreadBlock own;
    return *own.block;
}

// Appends a record to the calling thread's block. `appendRest` writes what follows the common part.
template <class F> void appendRecord(RecordedEvent event, F appendRest)
{
    Recording &r = recording();
    Block &block = threadBlock();
    LockScope hold(block.lock);
    if (!r.started.load(std::memory_order_acquire))
        return;
    unsigned number = r.number.load(std::memory_order_relaxed);
    if (block.recording != number) {
        block.recording = number;
        block.bytes.clear();
    }
    if (!block.bytes.length())
        block.bytes.ensureCapacity(blockSize);
    block.bytes.append(uint8_t(event)).append(block.threadId).append(nsTick() - r.startNs);
    appendRest(block.bytes);
    r.numEvents.fetch_add(1, std::memory_order_relaxed);
    if (block.bytes.length() >= blockSize - 64)
        handOver(std::move(block.bytes));
}

void writeBytes(Recording &r, const MemoryBuffer &bytes)
{
    for (size_t done = 0; done < bytes.length() && !r.failure;) {
        ssize_t n = write(r.fd, bytes.toByteArray() + done, bytes.length() - done);
        if (n >= 0)
            done += size_t(n);
        else if (errno != EINTR)
            r.failure = errno;
    }
    r.written += bytes.length();
}

void writeBlocks()
{
    Recording &r = recording();
    std::vector<MemoryBuffer> batch;
    LockScope hold(r.lock);
    for (;;) {
        while (!r.stopping && r.full.empty())
            r.filled.wait(r.lock);
        if (r.full.empty()) {
            r.stopping = false;
            return;
        }
        batch.swap(r.full);
        hold.leave();
        for (const MemoryBuffer &bytes : batch)
            writeBytes(r, bytes);
        batch.clear();
        if ((r.failure || r.written >= r.maxBytes) && queryEventRecorder().isRecording()) {
            queryEventRecorder().pauseWriting();
            logOperatorWarning(r.failure, "Event recording paused: %s",
                               r.failure ? "the file cannot be written" : "the file has reached its size limit");
        }
        hold.enter();
    }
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

namespace {
struct WantedEvents
{
    explicit WantedEvents(const char *options)
    {
        StringArray items;
        splitList(options, ',', items);
        for (unsigned i = 0; i < items.length(); i++) {
            const char *item = items.item(i);
            if (equalNoCase(item, "index"))
                nodes = true;
            else if (equalNoCase(item, "query"))
                queries = true;
            else if (beginsWithNoCase(item, "maxmb="))
                maxMB = std::min(parseSize(item + 6), uint64_t(1) << 40);
            else
                throwErrorf(MSGAUD_operator, errorBadText, "Unknown event recording option %s", item);
        }
        nodes |= !queries;
    }
    bool nodes = false, queries = false;
    uint64_t maxMB = 1024;
};
} // namespace

bool EventRecorder::startRecording(const char *options, const char *filename, const char *component, bool held)
{
    Recording &r = recording();
    LockScope admin(r.adminLock);
    if (r.started)
        return false;

    const WantedEvents wanted(options);
    const StringBuffer name = filename ? StringBuffer(filename) : nameByTime(component);
    if (!isPlainName(name.text()))
        return false;
    std::string path = observe::LogWriter::query().queryDirectory() + name.text();
    // It must be a new file, because the name may come from a client, and the log files are in the same directory.
    int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0640);
    if (fd < 0) {
        logOperatorWarning(errno, "Cannot make event file %s", path.c_str());
        return false;
    }

    r.fd = fd;
    r.path = path;
    r.written = 0;
    r.maxBytes = wanted.maxMB << 20;
    r.failure = 0;
    r.numEvents = 0;
    r.startNs = nsTick();
    r.nodeEvents = wanted.nodes;
    r.queryEvents = wanted.queries;
    MemoryBuffer header;
    header.append(4, static_cast<const void *>("QEVT")).append(formatVersion).append(getTimeStampNowValue());
    writeBytes(r, header);
    r.number.fetch_add(1);
    r.writer = std::thread(writeBlocks);
    r.started.store(true, std::memory_order_release);
    active = !held;
    return true;
}

bool EventRecorder::pauseRecording(bool pause, bool audit)
{
    Recording &r = recording();
    LockScope admin(r.adminLock);
    if (!r.started)
        return false;
    if (audit)
        appendRecord(pause ? EventPaused : EventResumed, [](MemoryBuffer &out) {
            for (unsigned i = 0; i < 4; i++)
                out.append(uint64_t(0));
        });
    active = !pause;
    return true;
}

bool EventRecorder::stopRecording(EventRecordingSummary *summary)
{
    Recording &r = recording();
    LockScope admin(r.adminLock);
    if (!r.started)
        return false;
    std::vector<std::shared_ptr<Block>> blocks;
    {
        LockScope hold(r.lock);
        blocks = r.blocks;
    }
    active = false;
    r.started = false;

    // After this loop has taken a block's lock, the thread of this block knows that the recording has ended.
    for (const auto &block : blocks) {
        LockScope hold(block->lock);
        if (block->recording == r.number && block->bytes.length())
            handOver(std::move(block->bytes));
    }
    {
        LockScope hold(r.lock);
        r.stopping = true;
    }
    r.filled.notify_one();
    r.writer.join();
    if (close(r.fd) != 0 && !r.failure)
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
    if (!isRecording())
        return;
    const Recording &r = recording();
    bool isQuery = event == EventQueryStart || event == EventQueryStop;
    if (!(isQuery ? r.queryEvents : r.nodeEvents).load(std::memory_order_relaxed))
        return;
    appendRecord(event, [&](MemoryBuffer &out) { out.append(id).append(position).append(size).append(ns); });
}

void EventRecorder::recordFile(uint64_t id, const char *name, uint64_t size)
{
    appendRecord(EventFile, [&](MemoryBuffer &out) { out.append(id).append(size).append(name); });
}
