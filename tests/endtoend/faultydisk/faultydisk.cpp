// Loaded into a program before its libraries, this is a bad disk: of the program's reads from files whose path has
// $FAULTY_DISK in it, two of 50 fail one after another, and another one gives a wrong byte.

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <unistd.h>

namespace {

bool isFaulty(int file)
{
    static const char *faulty = getenv("FAULTY_DISK");
    char link[32], path[4096];
    snprintf(link, sizeof(link), "/proc/self/fd/%d", file);
    const ssize_t length = faulty ? readlink(link, path, sizeof(path) - 1) : -1;
    path[length > 0 ? length : 0] = 0;
    return length > 0 && strstr(path, faulty);
}

template <class Read> ssize_t readBadly(Read *read, int file, void *bytes, size_t size, off_t offset)
{
    constexpr unsigned every = 50;
    static std::atomic<unsigned> reads{0};
    const unsigned turn = isFaulty(file) ? ++reads % every : 0;
    if (turn == 1 || turn == 2) {
        errno = EIO;
        return -1;
    }
    const ssize_t got = read(file, bytes, size, offset);
    if (turn == every / 2 && got > 0)
        ++static_cast<unsigned char *>(bytes)[got / 2];
    return got;
}

} // namespace

extern "C" ssize_t pread(int file, void *bytes, size_t size, off_t offset)
{
    static auto real = reinterpret_cast<ssize_t (*)(int, void *, size_t, off_t)>(dlsym(RTLD_NEXT, "pread"));
    return readBadly(real, file, bytes, size, offset);
}

extern "C" ssize_t pread64(int file, void *bytes, size_t size, off64_t offset)
{
    static auto real = reinterpret_cast<ssize_t (*)(int, void *, size_t, off64_t)>(dlsym(RTLD_NEXT, "pread64"));
    return readBadly(real, file, bytes, size, offset);
}
