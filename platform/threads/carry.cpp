#include "platform/threads/carry.h"
#include "platform/core/atend.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/core/process.h"
#include "platform/core/runscope.h"
#include "platform/threads/cpu.h"
#include "platform/threads/faultstack.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

// ---- Job names -------------------------------------------------------------------------------------------------

static std::atomic<const char *> defaultJobName{""};
static thread_local const char *ownJobName = nullptr; // belongs to the innermost JobNameScope

void setDefaultJobName(const char *name)
{
    // No name is ever freed, because a thread may still be writing the previous one into a log line.
    static Mutex lock;
    static auto &names = *new std::deque<StringAttr>;
    LockScope block(lock);
    names.emplace_back(name ? name : "");
    defaultJobName.store(names.back().get(), std::memory_order_release);
}

const char *queryJobName() { return ownJobName ? ownJobName : defaultJobName.load(std::memory_order_acquire); }

JobNameScope::JobNameScope(const char *name) : ownName(name), previous(ownJobName)
{
    if (name)
        ownJobName = ownName.get();
}

JobNameScope::~JobNameScope() { ownJobName = previous; }

// ---- Contexts --------------------------------------------------------------------------------------------------

static std::atomic<IThreadContextCarrier *> contextCarrier{nullptr};

void setThreadContextCarrier(IThreadContextCarrier *carrier)
{
    contextCarrier.store(carrier, std::memory_order_release);
}

CarriedContext CarriedContext::capture()
{
    CarriedContext context;
    context.jobName.set(ownJobName);
    context.servedRun = currentRun;
    if (auto *carrier = contextCarrier.load(std::memory_order_acquire))
        context.captured = carrier->capture();
    return context;
}

CarriedContext::~CarriedContext()
{
    if (captured)
        run([] {}); // no thread has used it; entering and leaving the context frees it
}

void CarriedContext::run(const std::function<void()> &body)
{
    const AtEnd restoreName([previous = ownJobName] { ownJobName = previous; }); // a copy would need memory
    if (jobName.get())
        ownJobName = jobName.get();
    RunScope served(servedRun);
    void *entered = std::exchange(captured, nullptr);
    if (!entered) {
        body();
        return;
    }
    auto *carrier = contextCarrier.load(std::memory_order_acquire);
    carrier->enter(entered);
    const AtEnd leave([&] { carrier->leave(entered); });
    body();
}

// ---- Termination hooks -----------------------------------------------------------------------------------------

static constinit thread_local TerminationHook *newestHook = nullptr;

void addThreadTerminationHook(TerminationHook &hook) { hook.older = std::exchange(newestHook, &hook); }

void callThreadTerminationHooks(bool isPooled)
{
    while (TerminationHook *hook = newestHook) {
        newestHook = hook->older;
        try {
            hook->call(isPooled);
        } catch (...) {
            reportFailure("termination hook");
        }
    }
}

// ---- Failures --------------------------------------------------------------------------------------------------

void reportFailure(const char *threadName) noexcept
{
    const Owned<IException> caught(takeCaught());
    try {
        StringBuffer text;
        baseMessage(baseError, "Exception in thread %s: %s", threadName, describeError(caught.get(), text).text());
    } catch (...) { // there is no memory for the log line
        dropCaught();
    }
}

// ---- The system's threads --------------------------------------------------------------------------------------

namespace {
/// Reserves addresses for what the heap allocates together with the first memory of a thread. If the heap finds no room
/// for that, it ends the process. So a thread starts only if there is room.
class FirstMemory
{
public:
    static inline Mutex lock; // prevents others from taking the room in the meantime

    ~FirstMemory() { giveBack(); }

    /// Called on the starting thread. That thread holds the lock until the new one exists, because the stack of the new
    /// thread takes addresses, too.
    bool reserve() NEEDS_LOCK(lock)
    {
        room = mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        return room != MAP_FAILED;
    }
    void take() // called on the new thread
    {
        LockScope block(lock);
        giveBack();
        void *volatile first = malloc(1);
        free(first);
    }

private:
    void giveBack()
    {
        if (room != MAP_FAILED)
            munmap(room, length);
        room = MAP_FAILED;
    }

    static constexpr size_t length = 16 << 20;
    void *room = MAP_FAILED;
};

struct Launch
{
    char name[16]; // the system keeps only this many characters
    std::function<void()> body;
    bool isMakerBound; // the system lets the new thread run only on the cores of its maker
    FirstMemory firstMemory;
};

struct Attributes
{
    Attributes() { pthread_attr_init(&value); }
    ~Attributes() { pthread_attr_destroy(&value); }
    pthread_attr_t value;
};
} // namespace

static void *launched(void *argument)
{
    std::unique_ptr<Launch> launch(static_cast<Launch *>(argument));
    launch->firstMemory.take();
    pthread_setname_np(pthread_self(), launch->name);
    if (CpuSet all; launch->isMakerBound && readProcessCpus(all))
        bindCurrentThread(all);
    sched_param priority{};
    sched_getparam(getpid(), &priority);
    sched_setscheduler(0, sched_getscheduler(getpid()), &priority); // the maker may have another policy
    FaultStack faultStack;
    launch->body();
    return nullptr;
}

pthread_t startSystemThread(const char *name, size_t stackSize, std::function<void()> body)
{
    auto launch = std::make_unique<Launch>();
    strncpy(launch->name, name ? name : "", sizeof(launch->name) - 1);
    launch->body = std::move(body);
    launch->isMakerBound = isCurrentThreadBound();

    Attributes attributes;
    if (stackSize)
        pthread_attr_setstacksize(&attributes.value, std::max(stackSize, size_t(PTHREAD_STACK_MIN)));
    pthread_t thread;
    int error = ENOMEM;
    {
        LockScope block(FirstMemory::lock);
        if (launch->firstMemory.reserve())
            error = pthread_create(&thread, &attributes.value, launched, launch.get());
    }
    if (error)
        throwErrorf(MSGAUD_operator, error, "Could not start thread %s: %s", name ? name : "", strerror(error));
    (void)launch.release();
    return thread;
}
