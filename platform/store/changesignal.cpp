/*
 * Maps one page of a file into every process that opens it, and uses the first number in it as a
 * futex. raise() adds one and then wakes the sleepers; wait() sleeps only while the number still
 * equals what its caller read before.
 */
#include "platform/store/changesignal.h"
#include "platform/core/descriptor.h"
#include <climits>
#include <fcntl.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/syscall.h>

static constexpr size_t mappedSize = 4096;
static_assert(sizeof(std::atomic<unsigned>) == sizeof(unsigned), "the kernel looks at the plain number");

ChangeSignal::ChangeSignal(const char *path)
{
    Descriptor file(open(path, O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (file.query() < 0)
        throwSystemError(errno, "Cannot open", path);
    // An existing file of this size keeps its count; a new one starts with zero.
    if (ftruncate(file.query(), mappedSize) != 0)
        throwSystemError(errno, "Cannot write", path);
    void *mapped = mmap(nullptr, mappedSize, PROT_READ | PROT_WRITE, MAP_SHARED, file.query(), 0);
    if (mapped == MAP_FAILED)
        throwSystemError(errno, "Cannot map", path);
    counter = static_cast<std::atomic<unsigned> *>(mapped);
}

ChangeSignal::~ChangeSignal() { munmap(counter, mappedSize); }

void ChangeSignal::raise()
{
    counter->fetch_add(1, std::memory_order_acq_rel);
    syscall(SYS_futex, counter, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

void ChangeSignal::wait(unsigned seen, unsigned timeoutMs)
{
    // For example, 1500 ms become 1 s and 500000000 ns.
    timespec limit{time_t(timeoutMs / 1000), long(timeoutMs % 1000) * 1000000};
    syscall(SYS_futex, counter, FUTEX_WAIT, seen, &limit, nullptr, 0);
}
