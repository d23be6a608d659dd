// Maps files into memory.
//
// If a page cannot be read, the thread that reads it gets a bus error. The signal handler then fills the page, and the
// end of the mapping, with zeros. Readers check the end to find out.

#include "platform/core/descriptor.h"
#include "platform/io/localfile.h"
#include "platform/threads/signals.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

// The addresses of a mapping. The signal handler may read them at any moment. So entries are reused and never deleted.
struct Range
{
    std::atomic<uintptr_t> start{0}, end{0}; // 0: the entry is free
    std::atomic<bool> isDamaged{false};
    Range *next = nullptr;
};
std::atomic<Range *> ranges{nullptr};
Mutex rangesLock; // held while an entry is taken

uintptr_t pageSize; // set before the first entry is created

bool fillWithZeros(uintptr_t from, uintptr_t end)
{
    from &= ~(pageSize - 1);
    // This uses the system call directly. A sanitizer's mmap does things that a signal handler must not do, and treats
    // the call as a write.
    return syscall(SYS_mmap, from, end - from, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0L) != -1;
}

// Runs in a signal handler.
bool mendMapping(const void *address)
{
    const auto at = uintptr_t(address);
    for (Range *range = ranges.load(std::memory_order_acquire); range; range = range->next) {
        const uintptr_t end = range->end.load(), start = range->start.load();
        // The last check makes sure that `start` belongs to the same mapping as `end`.
        if (at < start || at >= end || range->end.load() != end)
            continue;
        range->isDamaged = true;
        return fillWithZeros(end - std::min(end - start, IMappedFile::mark), end) && fillWithZeros(at, at + 1);
    }
    return false;
}

Range &takeRange(uintptr_t start, uintptr_t end)
{
    LockScope block(rangesLock);
    Range *range = ranges.load();
    while (range && range->end.load())
        range = range->next;
    if (!range) {
        if (!ranges.load()) {
            pageSize = uintptr_t(sysconf(_SC_PAGESIZE));
            setBusErrorHandler(mendMapping);
        }
        range = new Range;
        range->next = ranges.load();
        ranges.store(range, std::memory_order_release);
    }
    range->isDamaged = false;
    range->start.store(start);
    range->end.store(end);
    return *range;
}

class MappedFile final : public CInterfaceOf<IMappedFile>
{
public:
    MappedFile(const char *name, const FileStamp &stamp, const byte *data)
        : name(name), data(data), size(size_t(stamp.size)), stamp(stamp),
          range(takeRange(uintptr_t(data), uintptr_t(data) + size))
    {
    }
    ~MappedFile() override
    {
        range.end.store(0);
        munmap(const_cast<byte *>(data), size);
    }
    const byte *queryData() const override { return data; }
    size_t querySize() const override { return size; }
    bool isDamaged() const override { return range.isDamaged; }
    bool wasChanged() override
    {
        const FileStamp now = getFileStamp(name.get());
        if (!now.isOf(stamp) || now == stamp) // another file has this name now, or nothing has changed
            return false;
        stamp = now;
        return true;
    }

private:
    const StringAttr name;
    const byte *const data;
    const size_t size;
    FileStamp stamp;
    Range &range;
};

class EmptyFile final : public CInterfaceOf<IMappedFile>
{
public:
    const byte *queryData() const override { return reinterpret_cast<const byte *>(""); }
    size_t querySize() const override { return 0; }
    bool isDamaged() const override { return false; }
    bool wasChanged() override { return false; }
};

} // namespace

IMappedFile *mapLocalFile(const char *name)
{
    Descriptor file(::open(name, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    Descriptor::Use fd(file);
    struct stat info;
    if (fd < 0 || fstat(fd, &info) != 0)
        return nullptr;
    if (!S_ISREG(info.st_mode)) {
        errno = EINVAL;
        return nullptr;
    }
    if (info.st_size == 0)
        return new EmptyFile;
    void *data = mmap(nullptr, size_t(info.st_size), PROT_READ, MAP_SHARED, fd, 0);
    return data == MAP_FAILED ? nullptr : new MappedFile(name, stampOf(info), static_cast<const byte *>(data));
}
