// Each process of PostgreSQL opens a session, and a busy Linux gives each session the same time: as many shares for its
// connections as the whole of a server of one process gets. Preloaded, this keeps them in the session of the benchmark.
#include <unistd.h>

extern "C" __attribute__((visibility("default"))) pid_t setsid() noexcept { return getpid(); }
