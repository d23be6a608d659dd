#include "platform/threads/signals.h"
#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/core/stack.h"
#include "platform/core/text.h"
#include "platform/core/threadend.h"
#include "platform/threads/carry.h"
#include "platform/threads/faultstack.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <new>
#include <poll.h>
#include <unistd.h>
#include <vector>

// A signal handler only writes a byte to a pipe. One thread reads the pipe and does the work, so that the functions
// which it calls may lock, log and allocate.

static std::atomic<int> pipeIn{-1};
static constexpr uint8_t faultByte = 0xFF, stackByte = 0xFE; // all other bytes are signal numbers
static std::atomic<pthread_t> signalThread{0};

static void tellSignalThread(uint8_t what)
{
    int saved = errno;
    int fd = pipeIn.load(std::memory_order_relaxed);
    if (fd >= 0 && write(fd, &what, 1) < 0) {
        // The pipe is full, so thousands of requests are waiting already.
    }
    errno = saved;
}

// ---- Hardware faults -------------------------------------------------------------------------------------------

static constexpr int faultSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

static std::atomic<bool> faultsMapped{false};
static std::atomic<IExceptionHandler *> faultHandler{nullptr};
static std::atomic<bool> faulted{false};
static std::atomic<int> faultSignal{0};
static std::atomic<bool> faultShown{false}, stackShown{false};
static std::atomic<void (*)()> faultNote{nullptr}, faultEnd{nullptr};
static void *faultFrames[60];
static std::atomic<int> numFaultFrames{0};

static void callHook(const std::atomic<void (*)()> &hook)
{
    if (auto *function = hook.load())
        function();
}

FaultStack::FaultStack()
{
    stack_t now;
    if (!faultsMapped.load(std::memory_order_relaxed) || sigaltstack(nullptr, &now) || !(now.ss_flags & SS_DISABLE))
        return;
    constexpr size_t size = 64 * 1024;
    memory.reset(new (std::nothrow) char[size]);
    if (!memory) // the thread can run without it
        return;
    stack_t own{};
    own.ss_sp = memory.get();
    own.ss_size = size;
    sigaltstack(&own, nullptr);
}

FaultStack::~FaultStack()
{
    if (!memory)
        return;
    stack_t none{};
    none.ss_flags = SS_DISABLE;
    sigaltstack(&none, nullptr);
}

namespace {
class FatalSignal : public CInterfaceOf<IFatalSignalException>
{
public:
    explicit FatalSignal(int number) : number(number) {}
    int errorCode() const override { return errorInternal; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.appendFormat("Fatal signal %d", number); }
    MessageAudience errorAudience() const override { return MSGAUD_operator; }

private:
    const int number;
};
} // namespace

/// Runs on the signal thread, while the faulting thread waits.
static void showFault()
{
    Owned<IException> e(new FatalSignal(faultSignal.load()));
    try {
        StringBuffer text;
        baseMessage(baseError, "%s", describeError(e.get(), text).text());
        if (auto *handler = faultHandler.load())
            handler->fireException(e.get());
        callHook(faultEnd);
    } catch (...) {
        reportFailure("signals");
    }
    faultShown.store(true);
}

static void showStack()
{
    try {
        StringBuffer text("Stack:\n");
        baseMessage(baseError, "%s", appendFrames(text, faultFrames, numFaultFrames).text());
        callHook(faultEnd);
    } catch (...) {
        reportFailure("signals");
    }
    stackShown.store(true);
}

/// Runs on the faulting thread. It makes only system calls, because nothing else can be trusted.
static void writeFaultLine(int number, const void *address)
{
    char line[64] = "FATAL SIGNAL ";
    char *to = line + strlen(line);
    if (number >= 10)
        *to++ = char('0' + number / 10);
    *to++ = char('0' + number % 10);
    for (const char *from = " at address 0x"; *from;)
        *to++ = *from++;
    auto value = reinterpret_cast<uintptr_t>(address);
    int shift = 60;
    while (shift && !(value >> shift))
        shift -= 4;
    for (; shift >= 0; shift -= 4)
        *to++ = "0123456789abcdef"[value >> shift & 15];
    *to++ = '\n';
    if (write(STDERR_FILENO, line, size_t(to - line)) < 0) {
        // There is nobody to report this to.
    }
}

static void waitFor(const std::atomic<bool> &done)
{
    for (unsigned waited = 0; waited < 2000 && !done.load(); waited += 5) {
        timespec pause{0, 5000000};
        nanosleep(&pause, nullptr);
    }
}

static std::atomic<bool (*)(const void *)> busErrorHandler{nullptr};

static bool isMended(int number, const siginfo_t *info)
{
    auto *handler = number == SIGBUS && info->si_code > 0 ? busErrorHandler.load() : nullptr;
    const int saved = errno;
    const bool mended = handler && handler(info->si_addr);
    errno = saved;
    return mended;
}

/// Handles SIGBUS as long as other faults are left to the system.
static void caughtBusError(int number, siginfo_t *info, void *)
{
    if (isMended(number, info))
        return;
    signal(number, SIG_DFL);
    raise(number);
}

static void caughtFault(int number, siginfo_t *info, void *)
{
    if (isMended(number, info))
        return;
    if (!faulted.exchange(true)) {
        writeFaultLine(number, info->si_addr);
        faultSignal.store(number);
        if (signalThread.load() != pthread_self()) {
            callHook(faultNote);
            tellSignalThread(faultByte);
            waitFor(faultShown);
            // This comes last, because it may fail if the stack is damaged.
            numFaultFrames = backtrace(faultFrames, int(std::size(faultFrames)));
            tellSignalThread(stackByte);
            waitFor(stackShown);
        }
    } else if (signalThread.load() != pthread_self()) {
        waitFor(stackShown); // another thread's fault is being shown
    }
    // When this handler returns, the signal is raised again and ends the process where the fault happened.
    signal(number, SIG_DFL);
    raise(number);
}

// ---- Termination requests --------------------------------------------------------------------------------------

namespace {
struct AbortHandler
{
    IAbortHandler *object;
    bool (*function)();
    unsigned calls = 0;   // how many calls are in progress
    pthread_t caller = 0; // the thread of the newest call
};

class AbortHandlers
{
public:
    void add(IAbortHandler *object, bool (*function)());
    void remove(IAbortHandler *object, bool (*function)());
    /// Returns true if a handler has handled the request. Returns false also for a second request, which ends the
    /// process.
    bool request();
    void clearRequest();

private:
    bool call(const std::shared_ptr<AbortHandler> &handler);

    Mutex lock;
    Condition callEnded;
    std::vector<std::shared_ptr<AbortHandler>> handlers GUARDED_BY(lock);
    bool requested GUARDED_BY(lock) = false;
    uint64_t requestedAt GUARDED_BY(lock) = 0; // as nsTick
};
} // namespace

static AbortHandlers &abortHandlers()
{
    // Never destroyed, because the signal thread uses it until the process ends.
    static AbortHandlers &instance = *new AbortHandlers;
    return instance;
}

void AbortHandlers::add(IAbortHandler *object, bool (*function)())
{
    auto added = std::make_shared<AbortHandler>(AbortHandler{object, function});
    {
        LockScope block(lock);
        handlers.push_back(added);
        if (!requested)
            return;
    }
    call(added);
}

void AbortHandlers::remove(IAbortHandler *object, bool (*function)())
{
    LockScope block(lock);
    for (size_t i = handlers.size(); i-- > 0;) {
        auto handler = handlers[i];
        if (handler->object != object || handler->function != function)
            continue;
        handlers.erase(handlers.begin() + long(i));
        while (handler->calls && handler->caller != pthread_self())
            callEnded.wait(lock);
        return;
    }
}

bool AbortHandlers::request()
{
    std::vector<std::shared_ptr<AbortHandler>> snapshot;
    {
        LockScope block(lock);
        // One request may arrive twice, through the process and through its group.
        constexpr uint64_t sameRequestNs = 1000000000;
        if (requested && nsTick() - requestedAt > sameRequestNs) {
            baseMessage(baseWarning, "Asked again to stop: stopping immediately");
            return false;
        }
        requested = true;
        requestedAt = nsTick();
        snapshot = handlers;
    }
    bool handled = false;
    for (size_t i = snapshot.size(); i-- > 0;)
        handled = call(snapshot[i]) || handled;
    return handled;
}

bool AbortHandlers::call(const std::shared_ptr<AbortHandler> &handler)
{
    {
        LockScope block(lock);
        if (std::find(handlers.begin(), handlers.end(), handler) == handlers.end())
            return false; // it was removed in the meantime
        handler->calls++;
        handler->caller = pthread_self();
    }
    bool handled = false;
    try {
        handled = handler->object ? handler->object->onAbort() : handler->function();
    } catch (...) {
        reportFailure("signals");
    }
    LockScope block(lock);
    if (!--handler->calls)
        handler->caller = 0;
    callEnded.notify_all();
    return handled;
}

void AbortHandlers::clearRequest()
{
    LockScope block(lock);
    requested = false;
}

// ---- The signal thread -----------------------------------------------------------------------------------------

static constexpr int numSignals = 65;
static std::atomic<void (*)(int)> signalHandlers[numSignals];

static void caughtSignal(int number) { tellSignalThread(uint8_t(number)); }

static void install(int number)
{
    struct sigaction action
    {
    };
    action.sa_handler = caughtSignal;
    action.sa_flags = SA_RESTART;
    sigfillset(&action.sa_mask);
    REQUIRE(sigaction(number, &action, nullptr) == 0);
}

static void serveSignal(int number)
{
    if (auto handler = signalHandlers[number].load()) {
        handler(number);
    } else if (number == SIGTERM || number == SIGINT) {
        if (!abortHandlers().request()) {
            callHook(faultEnd);
            signal(number, SIG_DFL);
            kill(getpid(), number);
        }
    }
}

static void serveSignals(int pipeOut)
{
    signalThread.store(pthread_self());
    for (;;) {
        // This thread may catch signals, too. With the thread sanitizer, it would do so only when it has read
        // something.
        pollfd arrived{pipeOut, POLLIN, 0};
        if (poll(&arrived, 1, -1) < 0)
            continue;
        uint8_t what;
        ssize_t got = read(pipeOut, &what, 1);
        if (got < 0 && errno == EINTR)
            continue;
        if (got != 1)
            return;
        if (what == faultByte) {
            showFault();
            continue;
        }
        if (what == stackByte) {
            showStack();
            continue;
        }
        try {
            serveSignal(what);
        } catch (...) {
            reportFailure("signals");
        }
    }
}

/// Starts the signal thread, which has to exist before the first signal is caught. A forked process gets its own.
static void needSignalThread()
{
    static Mutex lock;
    static pid_t owner GUARDED_BY(lock) = 0;
    LockScope block(lock);
    if (owner == getpid())
        return;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC))
        throwErrorf(MSGAUD_operator, errno, "Could not make the signal pipe: %s", strerror(errno));
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    pthread_detach(startSystemThread("signals", 0, [out = ends[0]] { serveSignals(out); }));
    pipeIn.store(ends[1]);
    owner = getpid();
}

// ---- What is offered -------------------------------------------------------------------------------------------

static void addHandler(IAbortHandler *object, bool (*function)())
{
    needSignalThread();
    install(SIGTERM);
    install(SIGINT);
    abortHandlers().add(object, function);
}

void addAbortHandler(IAbortHandler *handler) { addHandler(handler, nullptr); }
void addAbortHandler(bool (*handler)()) { addHandler(nullptr, handler); }
void removeAbortHandler(IAbortHandler *handler) { abortHandlers().remove(handler, nullptr); }
void removeAbortHandler(bool (*handler)()) { abortHandlers().remove(nullptr, handler); }
void clearAbortRequest() { abortHandlers().clearRequest(); }

void handleSignal(int signalNumber, void (*handler)(int))
{
    REQUIRE(signalNumber > 0 && signalNumber < numSignals);
    needSignalThread();
    signalHandlers[signalNumber].store(handler);
    if (handler)
        install(signalNumber);
    else
        signal(signalNumber, SIG_DFL);
}

void setBusErrorHandler(bool (*handler)(const void *address))
{
    busErrorHandler.store(handler);
    if (faultsMapped.load())
        return;
    struct sigaction action
    {
    };
    action.sa_sigaction = caughtBusError;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigemptyset(&action.sa_mask);
    sigaction(SIGBUS, &action, nullptr);
}

void enableSEHtoExceptionMapping()
{
    faultsMapped.store(true);
    needSignalThread();
    void *frame;
    backtrace(&frame, 1);          // makes backtrace load now what it will need in a fault
    ThreadsOwn<FaultStack>::get(); // because this thread started before faults were mapped
    struct sigaction action
    {
    };
    action.sa_sigaction = caughtFault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigemptyset(&action.sa_mask);
    for (int number : faultSignals)
        sigaction(number, &action, nullptr);
}

void setSEHtoExceptionHandler(IExceptionHandler *handler) { faultHandler.store(handler); }
void setFaultNote(void (*note)()) { faultNote.store(note); }
void setFaultEnd(void (*end)()) { faultEnd.store(end); }
