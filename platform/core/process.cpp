#include "platform/core/process.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

#ifndef QUIRN_BUILD_VERSION
#define QUIRN_BUILD_VERSION "0.1.0"
#endif

const char *queryBuildVersion() { return QUIRN_BUILD_VERSION; }

bool checkCreateDaemon(int argc, const char **argv)
{
    bool wanted = false;
    for (int i = 1; i < argc; ++i)
        wanted |= strcmp(argv[i], "--daemon") == 0;
    if (!wanted)
        return true;

    int nowhere = open("/dev/null", O_RDWR);
    if (nowhere < 0)
        return false;
    fflush(nullptr); // else the child would send what is still buffered to /dev/null
    pid_t child = fork();
    if (child > 0)
        _exit(0);
    bool detached = child == 0 && setsid() >= 0;
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        detached = detached && dup2(nowhere, stream) >= 0;
    if (nowhere > STDERR_FILENO)
        close(nowhere);
    return detached;
}

StringBuffer &appendStackReport(StringBuffer &out)
{
    void *frames[100];
    int count = backtrace(frames, int(std::size(frames)));
    for (int i = 1; i < count; ++i) { // not this function itself
        Dl_info where{};
        dladdr(frames[i], &where);
        out.appendFormat("%p %s", frames[i], where.dli_fname ? sanitizeSourceFile(where.dli_fname) : "?");
        if (where.dli_sname) {
            char *readable = abi::__cxa_demangle(where.dli_sname, nullptr, nullptr, nullptr);
            out.append(' ').append(readable ? readable : where.dli_sname);
            free(readable);
        } else if (where.dli_fbase) {
            out.appendFormat(" +0x%zx", size_t(uintptr_t(frames[i]) - uintptr_t(where.dli_fbase)));
        }
        out.append('\n');
    }
    return out;
}

SharedObject::~SharedObject() { unload(); }

void SharedObject::unload()
{
    if (handle && !kept)
        dlclose(handle);
    handle = nullptr;
}

bool SharedObject::load(const char *newPath, StringBuffer *reason)
{
    unload();
    path.set(newPath);
    kept = false;
    if (path.isEmpty()) { // the loader would answer with the program itself
        if (reason)
            reason->append("no file named");
        return false;
    }
    handle = dlopen(newPath, RTLD_NOW | RTLD_LOCAL);
    if (!handle && reason)
        reason->append(dlerror());
    return handle != nullptr;
}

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
    if (auto sink = messageSink.load()) {
        sink(kind, text.text());
        return;
    }
    constexpr const char *prefixes[] = {"", "WARNING: ", "ERROR: "};
    text.insert(0, prefixes[kind]).append('\n');
    fwrite(text.text(), 1, text.length(), stderr);
}
