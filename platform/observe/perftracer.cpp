// The sampling profiler. A timer for the processor time of the process sends SIGPROF to a running thread. The signal
// handler stores only the addresses of the functions on the stack. Finding the names and counting are done when the
// tracer stops.

#include "platform/core/clock.h"
#include "platform/core/process.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <map>
#include <string>
#include <sys/mman.h>
#include <sys/time.h>
#include <ucontext.h>
#include <unistd.h>

namespace {
// With 8-byte words this is 32 MiB. A stack of 20 frames takes 21 words, so about 199,700 such
// samples fit.
constexpr size_t bufferWords = size_t(4) << 20; // this only reserves addresses; memory is used as samples arrive
// In deeper stacks the outermost callers are missing, because `backtrace` begins at the innermost
// frame.
constexpr unsigned maxFrames = 100;

// The timer, the signal handler and the buffer exist once per process, so the tracer that sets
// this owns them until its `stop` ends.
std::atomic<bool> tracerBusy{false};

// The signal handler uses these. Each sample is the number of its frames, followed by the addresses, innermost first.
std::atomic<uintptr_t *> sampleBuffer{nullptr}; // null: no samples are wanted
// Grows even for samples that do not fit, so it can exceed `bufferWords`; `stop` limits it.
std::atomic<size_t> wordsUsed{0};
std::atomic<unsigned> samplesLost{0};
// Lets `stop` wait until no handler can still write to the buffer.
std::atomic<unsigned> handlersInside{0};

uintptr_t interruptedCode(const ucontext_t &context)
{
#if defined(__x86_64__)
    return uintptr_t(context.uc_mcontext.gregs[REG_RIP]);
#elif defined(__aarch64__)
    return context.uc_mcontext.pc;
#else
#error "The profiler does not know this processor's registers"
#endif
}

// Stores the interrupted address and then its callers, leaving out the frames of the signal
// handling. It returns at least 1, which lets a count of 0 mark the end of the samples, and at
// most `maxFrames`.
unsigned readStack(const ucontext_t &context, uintptr_t (&frames)[maxFrames])
{
    void *found[maxFrames]; // begins with the handler itself
    void **const end = found + backtrace(found, maxFrames);
    const uintptr_t code = interruptedCode(context);
    unsigned count = 0;
    frames[count++] = code;
    void **caller = std::find(found, end, reinterpret_cast<void *>(code));
    if (caller == end) // the thread sanitizer calls the handler later
        caller = found;
    // Starts after the match, because the interrupted address is already stored. Unlike the return
    // addresses, that one is not reduced by 1, as it is the instruction itself.
    while (++caller < end)
        // An address inside the call, because the call may be the last instruction of its function.
        frames[count++] = reinterpret_cast<uintptr_t>(*caller) - 1;
    return count;
}

// Runs in the middle of arbitrary code, which may hold the allocator's lock, so it must not
// allocate, lock or log. It restores `errno`, because the interrupted code may be about to read
// it.
void takeSample(int, siginfo_t *, void *context)
{
    int savedError = errno;
    // Must come before the buffer is loaded. Then either this handler sees null, or `stop` sees
    // the handler and waits for it.
    handlersInside.fetch_add(1);
    if (uintptr_t *buffer = sampleBuffer.load()) {
        uintptr_t frames[maxFrames];
        unsigned count = readStack(*static_cast<ucontext_t *>(context), frames);
        // Reserves a range of its own for each sample, even if handlers overlap in several
        // threads. With 3 frames at place 0, word 0 holds the 3, words 1 to 3 hold the addresses,
        // and the next sample begins at 4.
        size_t place = wordsUsed.fetch_add(count + 1);
        if (place + count + 1 <= bufferWords) {
            std::copy_n(frames, count, buffer + place + 1);
            buffer[place] = count;
        } else {
            samplesLost.fetch_add(1);
        }
    }
    handlersInside.fetch_sub(1);
    errno = savedError;
}

// Splits the time into whole seconds and microseconds: 1.5 becomes 1 and 500000. A time of 0 turns
// the timer off.
void setTimer(double seconds)
{
    itimerval timer{};
    timer.it_interval.tv_sec = time_t(seconds);
    timer.it_interval.tv_usec = suseconds_t((seconds - double(time_t(seconds))) * 1e6);
    timer.it_value = timer.it_interval;
    setitimer(ITIMER_PROF, &timer, nullptr);
}

std::string nameAddress(uintptr_t address)
{
    Dl_info info{};
    std::string name;
    if (dladdr(reinterpret_cast<void *>(address), &info) && info.dli_sname) {
        int status = 0;
        // Returns null for names that are not mangled, such as those of C functions; these are
        // used as they are.
        char *plain = abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, &status);
        name = plain ? plain : info.dli_sname;
        free(plain);
    } else {
        char text[64];
        const char *file = info.dli_fname ? sanitizeSourceFile(info.dli_fname) : "";
        // Without a symbol, the offset from the start of the loaded file identifies the place:
        // 0x7123 in a file loaded at 0x7000 gives "+0x123".
        snprintf(text, sizeof(text), "+0x%zx", size_t(address - uintptr_t(info.dli_fbase)));
        name = std::string(file).append(text);
    }
    std::replace(name.begin(), name.end(), ';', ':'); // ';' separates the frames
    return name;
}

void foldStacks(const uintptr_t *buffer, size_t words, StringBuffer &out)
{
    std::map<uintptr_t, std::string> names;
    std::map<std::string, unsigned> stacks;
    // A new mapping is filled with zeros, so a count of 0 means that a sample was reserved there
    // but did not fit. No later sample can have fitted either.
    for (size_t place = 0; place < words && buffer[place]; place += buffer[place] + 1) {
        std::string stack;
        // Goes backwards, because samples begin with the innermost frame but folded stacks with
        // the outermost.
        for (size_t i = buffer[place]; i; i--) {
            // Finding a name is slow and addresses repeat, so each name is kept. An empty one has
            // not been looked up yet.
            std::string &name = names[buffer[place + i]];
            if (name.empty())
                name = nameAddress(buffer[place + i]);
            stack.append(stack.empty() ? "" : ";").append(name);
        }
        // Counts by names and not by addresses, so samples from different places in the same
        // functions become one line.
        stacks[stack]++;
    }
    for (const auto &[stack, count] : stacks)
        out.append(stack.c_str()).append(' ').append(count).append('\n');
}
} // namespace

PerfTracer::PerfTracer() = default;
PerfTracer::~PerfTracer() { stop(); }

void PerfTracer::setInterval(double seconds)
{
    // Takes effect at the next `start`: 0 becomes 0.001, and 60 becomes 10.
    interval = seconds > 0.001 ? std::min(seconds, 10.0) : 0.001; // this also handles NaN
}

bool PerfTracer::isRunning() const { return running; }
const StringBuffer &PerfTracer::queryResult() const { return result; }

void PerfTracer::start()
{
    if (running)
        return;
    result.clear();
    // If another tracer is active, `running` stays false, so the `stop` of this one does not touch
    // the other's buffer or timer.
    if (tracerBusy.exchange(true)) {
        DBGLOG("Profiler is busy");
        return;
    }
    void *buffer = mmap(nullptr, bufferWords * sizeof(uintptr_t), PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (buffer == MAP_FAILED) {
        tracerBusy = false;
        throwOutOfMemory(bufferWords * sizeof(uintptr_t));
    }
    void *frame;
    backtrace(&frame, 1); // makes backtrace load now what it will need in the handler
    wordsUsed = 0;
    samplesLost = 0;
    // Handlers write as soon as they see the buffer, so the counters are reset before this.
    sampleBuffer = static_cast<uintptr_t *>(buffer);
    // The handler stays installed, because a signal that is still on its way would otherwise end the process.
    struct sigaction action
    {
    };
    action.sa_sigaction = takeSample;
    // SA_SIGINFO passes the context that `readStack` needs. SA_RESTART lets many interrupted
    // system calls continue instead of failing with EINTR.
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    sigaction(SIGPROF, &action, nullptr);
    // Comes after the handler is installed, because SIGPROF ends the process by default.
    setTimer(interval);
    running = true;
}

void PerfTracer::stop()
{
    if (!running)
        return;
    // The order matters: no new signals, then no buffer for late ones, then wait for the handlers
    // that already have it. Only then may the buffer be read and unmapped.
    setTimer(0);
    uintptr_t *buffer = sampleBuffer.exchange(nullptr);
    while (handlersInside.load())
        sleepMs(1);
    // The destructor also calls this method, so lack of memory must neither escape nor prevent the
    // buffer and `tracerBusy` from being released.
    try {
        foldStacks(buffer, std::min(wordsUsed.load(), bufferWords), result);
    } catch (const std::bad_alloc &) {
        logOperatorError("Not enough memory for the profiler's result");
    }
    if (unsigned lost = samplesLost.load())
        logOperatorWarning("The profiler's buffer was full: %u samples lost", lost);
    munmap(buffer, bufferWords * sizeof(uintptr_t));
    running = false;
    tracerBusy = false;
}

// ---- The flame graph ----
// Each function has a box above its caller's. The width of a box is the function's share of the samples.

namespace {
// `samples` includes those of the callees. From "a;b 3" and "a 2", `a` gets 5 and `b` gets 3.
struct Flame
{
    unsigned samples = 0;
    std::map<std::string, Flame> callees;

    // A function without callees has height 1. Boxes too narrow to be drawn count too, so the top
    // of the image can stay empty.
    unsigned height() const
    {
        unsigned highest = 0;
        for (const auto &[name, callee] : callees)
            highest = std::max(highest, callee.height());
        return highest + 1;
    }
};

Flame readFlames(const StringBuffer &folded)
{
    Flame all;
    for (const char *line = folded.text(); *line;) {
        const char *end = strchr(line, '\n');
        // Searches backwards for the space before the count, because C++ names can contain spaces
        // too, as in "f(int, char) 3". Every line must have a count and end in a newline.
        const char *count = end;
        while (*count != ' ')
            count--;
        unsigned samples = unsigned(atoi(count));
        Flame *flame = &all;
        flame->samples += samples;
        for (const char *name = line; name < count;) {
            const char *nameEnd = std::find(name, count, ';');
            flame = &flame->callees[std::string(name, nameEnd)];
            flame->samples += samples;
            // After the last name this is beyond `count`, which ends the loop.
            name = nameEnd + 1;
        }
        line = end + 1;
    }
    return all;
}

constexpr unsigned boxHeight = 16;
constexpr double graphWidth = 1200;

void drawFlame(const std::string &name, const Flame &flame, double left, unsigned bottom, double perSample,
               StringBuffer &out)
{
    double width = flame.samples * perSample;
    // Callees are no wider than their caller, so they can be left out with it. The caller still
    // moves `left` on, which keeps the other boxes in place.
    if (width < 0.3)
        return;
    // Depends only on the name, so a function has the same colour wherever it appears in the
    // graph.
    unsigned shade = unsigned(std::hash<std::string>()(name) % 100);
    StringBuffer label;
    encodeXML(name.c_str(), label);
    out.appendFormat("<g><title>%s (%u samples)</title><rect x='%.1f' y='%u' width='%.1f' height='%u' "
                     "fill='rgb(%u,%u,60)' stroke='white' stroke-width='0.5'/>",
                     label.text(), flame.samples, left, bottom - boxHeight, width, boxHeight, 205 + shade / 2,
                     90 + shade);
    // Allows 7 pixels per character: a box of 72 pixels shows up to 10, and one below 28 shows no
    // text. The name is cut before it is encoded, so that no XML escape is split.
    if (size_t fits = size_t(width / 7); fits > 3) {
        label.clear();
        encodeXML(std::min(fits, name.size()), name.c_str(), label);
        out.appendFormat("<text x='%.1f' y='%u'>%s</text>", left + 2, bottom - 4, label.text());
    }
    out.append("</g>\n");
    for (const auto &[calleeName, callee] : flame.callees) {
        // In SVG, y grows downwards, so a smaller `bottom` puts callees above their caller.
        drawFlame(calleeName, callee, left, bottom - boxHeight, perSample, out);
        left += callee.samples * perSample;
    }
}
} // namespace

void PerfTracer::writeFlameGraph(const char *svgFile)
{
    Flame all = readFlames(result);
    unsigned height = all.height() * boxHeight;
    StringBuffer svg;
    svg.appendFormat("<svg xmlns='http://www.w3.org/2000/svg' width='%.0f' height='%u' font-family='monospace' "
                     "font-size='11'>\n",
                     graphWidth, height);
    // With 5 samples, each is 240 pixels wide. Without any, the maximum avoids a division by 0,
    // and no box is drawn.
    drawFlame("all", all, 0, height, graphWidth / std::max(all.samples, 1u), svg);
    svg.append("</svg>\n");

    FILE *file = fopen(svgFile, "we");
    bool written = file && fwrite(svg.text(), 1, svg.length(), file) == svg.length();
    // Saved now, because `fclose` may change `errno`.
    int error = errno;
    // Buffered text may reach the disk only here, so a failed close also counts as a failed write.
    // An earlier error keeps its own number.
    if (file && fclose(file) != 0 && written) {
        written = false;
        error = errno;
    }
    if (!written)
        throwErrorf(error, "Cannot write flame graph to %s", svgFile);
}
