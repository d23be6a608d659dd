// Loaded into a program before its libraries, this is a service that may ask its system for little: it does not get the
// addresses of its machine, or files below /sys/fs. And the disk fails where the node has saved its state.

#include <cerrno>
#include <cstring>
#include <dlfcn.h>
#include <sys/stat.h>

struct ifaddrs;

extern "C" int getifaddrs(ifaddrs **)
{
    errno = EAFNOSUPPORT;
    return -1;
}

extern "C" int open(const char *path, int flags, mode_t mode)
{
    static auto real = reinterpret_cast<int (*)(const char *, int, mode_t)>(dlsym(RTLD_NEXT, "open"));
    if (strncmp(path, "/sys/fs/", strlen("/sys/fs/")) != 0)
        return real(path, flags, mode);
    errno = EACCES;
    return -1;
}

extern "C" int stat(const char *path, struct stat *out)
{
    static auto real = reinterpret_cast<int (*)(const char *, struct stat *)>(dlsym(RTLD_NEXT, "stat"));
    if (!strstr(path, "QuirnLocalState.xml"))
        return real(path, out);
    errno = EIO;
    return -1;
}
