#include "platform/threads/cpu.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <dirent.h>
#include <sched.h>
#include <set>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

static std::atomic<unsigned> affinityCpus{0}; // 0: not known yet

unsigned getAffinityCpus()
{
    unsigned cached = affinityCpus.load(std::memory_order_relaxed);
    if (cached)
        return cached;
    CpuSet cpus;
    unsigned found = readProcessCpus(cpus) ? unsigned(cpus.count()) : std::thread::hardware_concurrency();
    if (!found)
        found = 1;
    affinityCpus.store(found, std::memory_order_relaxed);
    return found;
}

void clearAffinityCpusCache() { affinityCpus.store(0, std::memory_order_relaxed); }

unsigned queryMachineCpus()
{
    long found = sysconf(_SC_NPROCESSORS_ONLN);
    return found > 0 ? unsigned(found) : 0;
}

static_assert(CpuSet().size() == CPU_SETSIZE);

static int bindThread(pid_t thread, const CpuSet &cpus)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    for (size_t i = 0; i < cpus.size(); i++)
        if (cpus[i])
            CPU_SET(i, &set);
    return sched_setaffinity(thread, sizeof(set), &set) ? errno : 0;
}

bool readProcessCpus(CpuSet &out)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    if (sched_getaffinity(getpid(), sizeof(set), &set))
        return false;
    for (size_t i = 0; i < out.size(); i++)
        out[i] = CPU_ISSET(i, &set);
    return true;
}

int setProcessCpus(const CpuSet &cpus)
{
    // A new thread gets the cores of the thread that creates it. So this repeats until it finds no new thread.
    std::set<pid_t> done;
    for (bool found = true; found;) {
        found = false;
        DIR *threads = opendir("/proc/self/task");
        if (!threads)
            return errno;
        int error = 0;
        while (dirent *entry = readdir(threads)) {
            pid_t thread = atoi(entry->d_name);
            if (!thread || !done.insert(thread).second)
                continue;
            found = true;
            int refused = bindThread(thread, cpus);
            if (refused && refused != ESRCH) // a thread may have ended in the meantime
                error = refused;
        }
        closedir(threads);
        if (error)
            return error;
    }
    clearAffinityCpusCache();
    return 0;
}

static thread_local bool isBound = false;

int bindCurrentThread(const CpuSet &cpus)
{
    CpuSet all;
    isBound = !readProcessCpus(all) || cpus != all;
    return bindThread(gettid(), cpus);
}

bool isCurrentThreadBound() { return isBound; }

int setCurrentThreadNice(int level) { return setpriority(PRIO_PROCESS, id_t(gettid()), level) ? errno : 0; }

// The C library has no function for this system call.
static constexpr int ioprioWhoProcess = 1, ioprioClassShift = 13;

int setCurrentThreadIoPriority(int priorityClass, int level)
{
    return syscall(SYS_ioprio_set, ioprioWhoProcess, gettid(), (priorityClass << ioprioClassShift) | level) ? errno : 0;
}

int readCurrentThreadIoPriority(int &priorityClass, int &level)
{
    long value = syscall(SYS_ioprio_get, ioprioWhoProcess, gettid());
    if (value < 0)
        return errno;
    priorityClass = int(value) >> ioprioClassShift;
    level = int(value) & ((1 << ioprioClassShift) - 1);
    return 0;
}
