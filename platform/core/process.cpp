/*
 * Asks the system about the running program and its code, turns the process into a daemon, loads
 * libraries and passes on messages. A start as a daemon spans two processes joined by a pipe:
 * checkCreateDaemon forks and keeps the write end in starterPipe, while the starting process
 * blocks in waitForDaemon until daemonStarted writes a byte. The remaining parts work without that
 * pipe. Messages, including a failed report to systemd, go through the sink that is set at that
 * moment, or to standard error.
 */
#include "platform/core/process.h"
#include "platform/core/buildhash.h"
#include "platform/core/stack.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <link.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

const char *queryBuildVersion() { return QUIRN_BUILD_VERSION; }

// A callback of dl_iterate_phdr, which calls it for one loaded object after another until it
// returns something other than 0. It picks the object that contains its own code, so the hash is
// that of a shared library if this code was linked into one.
static int findBuildHash(dl_phdr_info *object, size_t, void *hash)
{
    const uintptr_t here = uintptr_t(&findBuildHash) - object->dlpi_addr;
    const ElfW(Phdr) *const segments = object->dlpi_phdr, *const end = segments + object->dlpi_phnum;
    // The subtraction is unsigned, so one compare checks both ends: with a segment at 0x1000 of
    // size 0x800, 0x1500 gives 0x500 and is inside, while 0x0F00 wraps to a huge number.
    if (std::none_of(segments, end,
                     [&](auto &one) { return one.p_type == PT_LOAD && here - one.p_vaddr < one.p_memsz; }))
        return 0;
    // Name and content of a note are each padded to four bytes: a size of 5 takes up 8, a size of
    // 4 stays 4.
    auto aligned = [](size_t size) { return (size + 3) & ~size_t(3); };
    for (const ElfW(Phdr) *segment = segments; segment != end; ++segment) {
        if (segment->p_type != PT_NOTE)
            continue;
        const char *at = reinterpret_cast<const char *>(object->dlpi_addr + segment->p_vaddr);
        for (const char *const last = at + segment->p_memsz; at < last;) {
            const auto &note = *reinterpret_cast<const ElfW(Nhdr) *>(at);
            const char *content = at + sizeof(note) + aligned(note.n_namesz);
            if (note.n_type == NT_GNU_BUILD_ID)
                for (unsigned i = 0; i < note.n_descsz; ++i)
                    static_cast<StringBuffer *>(hash)->appendFormat("%02x", byte(content[i]));
            at = content + aligned(note.n_descsz);
        }
    }
    return 1;
}

std::string getBuildHash()
{
    StringBuffer hash;
    dl_iterate_phdr(findBuildHash, &hash);
    return hash.text();
}

static int starterPipe = -1; // set in a daemon while the process that started it waits

// Reading no byte means that every write end is closed, as when the daemon has ended, so its exit
// status is collected. After a byte, status is still 0, which counts as a normal exit with 0. A
// daemon killed by a signal gives 1.
[[noreturn]] static void waitForDaemon(pid_t daemon, int pipe)
{
    char started;
    ssize_t got;
    do
        got = read(pipe, &started, 1);
    while (got < 0 && errno == EINTR);
    int status = 0;
    if (got != 1)
        waitpid(daemon, &status, 0);
    _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 1);
}

bool checkCreateDaemon(int argc, const char **argv)
{
    bool wanted = false;
    for (int i = 1; i < argc; ++i)
        wanted |= strcmp(argv[i], "--daemon") == 0;
    if (!wanted)
        return true;

    int nowhere = open("/dev/null", O_RDWR);
    int ends[2];
    if (nowhere < 0 || pipe2(ends, O_CLOEXEC))
        return false;
    fflush(nullptr); // otherwise the child would write the buffered output to /dev/null
    pid_t child = fork();
    if (child > 0) {
        // While this process held a write end itself, the read would never see the end of the
        // pipe.
        close(ends[1]);
        waitForDaemon(child, ends[0]);
    }
    close(ends[0]);
    // With a number above those of the standard streams.
    starterPipe = fcntl(ends[1], F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    close(ends[1]);
    // If fork failed, child is -1 and the result is false. Standard error is left out here, so
    // that errors during the start stay visible.
    bool detached = child == 0 && setsid() >= 0;
    for (int stream : {STDIN_FILENO, STDOUT_FILENO})
        detached = detached && dup2(nowhere, stream) >= 0;
    // If a standard stream was closed at the start, open may have returned its number, and then it
    // has to stay open.
    if (nowhere > STDERR_FILENO)
        close(nowhere);
    return detached;
}

void tellSystemd(const char *state)
{
    const char *const path = getenv("NOTIFY_SOCKET");
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (!path || strlen(path) >= sizeof(address.sun_path))
        return;
    memcpy(address.sun_path, path, strlen(path));
    if (*path == '@') // a name without a file
        address.sun_path[0] = 0;
    // In a name without a file each byte counts, so the length must not include the zeros behind
    // it.
    const size_t length = offsetof(sockaddr_un, sun_path) + strlen(path);
    const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (sendto(socket, state, strlen(state), 0, reinterpret_cast<sockaddr *>(&address), socklen_t(length)) < 0)
        baseMessage(baseWarning, "Cannot tell systemd %s: %s", state, strerror(errno));
    close(socket);
}

void daemonStarted()
{
    tellSystemd("READY=1");
    if (starterPipe < 0)
        return;
    dup2(STDOUT_FILENO, STDERR_FILENO); // this is /dev/null
    if (write(starterPipe, "", 1) < 0) {
        // The starting process has already ended.
    }
    // With -1, a second call tells only systemd.
    close(std::exchange(starterPipe, -1));
}

StringBuffer &appendStackReport(StringBuffer &out)
{
    void *frames[100];
    int count = backtrace(frames, int(std::size(frames)));
    return appendFrames(out, frames + 1, count - 1); // leaves out this function itself
}

StringBuffer &appendFrames(StringBuffer &out, void *const *frames, int count)
{
    for (int i = 0; i < count; ++i) {
        // Zeroed, so that an address that dladdr cannot place prints "?".
        Dl_info where{};
        dladdr(frames[i], &where);
        out.appendFormat("%p %s", frames[i], where.dli_fname ? sanitizeSourceFile(where.dli_fname) : "?");
        if (where.dli_sname) {
            char *readable = abi::__cxa_demangle(where.dli_sname, nullptr, nullptr, nullptr);
            out.append(' ').append(readable ? readable : where.dli_sname);
            free(readable);
        } else if (where.dli_fbase) {
            // Without a symbol, the offset in the library still identifies the place, wherever it
            // was loaded: 0x7f0000001234 with the base 0x7f0000000000 gives +0x1234.
            out.appendFormat(" +0x%zx", size_t(uintptr_t(frames[i]) - uintptr_t(where.dli_fbase)));
        }
        out.append('\n');
    }
    return out;
}

SharedObject::~SharedObject() { unload(); }

void SharedObject::unload()
{
    // A kept library stays loaded, and only the handle is forgotten.
    if (handle && !kept)
        dlclose(handle);
    handle = nullptr;
}

bool SharedObject::load(const char *newPath, StringBuffer *reason)
{
    // The previous library goes first, even if the new one then fails to load, so pointers from an
    // earlier find may no longer be valid.
    unload();
    path.set(newPath);
    kept = false;
    if (path.isEmpty()) { // without a name, the loader would return the program itself
        if (reason)
            reason->append("no file named");
        return false;
    }
    handle = dlopen(newPath, RTLD_NOW | RTLD_LOCAL);
    if (!handle && reason)
        reason->append(dlerror());
    return handle != nullptr;
}

// dlsym with a null handle would search the whole program instead.
void *SharedObject::find(const char *symbol) const { return handle ? dlsym(handle, symbol) : nullptr; }

static std::atomic<void (*)(BaseMessageKind, const char *)> messageSink{nullptr};

void setBaseMessageSink(void (*sink)(BaseMessageKind kind, const char *text)) { messageSink = sink; }

void baseMessage(BaseMessageKind kind, const char *format, ...)
{
    StringBuffer text;
    va_list arguments;
    va_start(arguments, format);
    text.appendFormatV(format, arguments);
    va_end(arguments);
    // Loaded once, so that another thread cannot reset the sink between the test and the call. The
    // text lives only until the sink returns.
    if (auto sink = messageSink.load()) {
        sink(kind, text.text());
        return;
    }
    // Indexed by BaseMessageKind, so both must keep the same order.
    constexpr const char *prefixes[] = {"", "WARNING: ", "ERROR: "};
    text.insert(0, prefixes[kind]).append('\n');
    fwrite(text.text(), 1, text.length(), stderr);
}
