// Wakes waiting threads in all processes of this machine. A counter in shared memory counts the commits.
#pragma once
#include <atomic>

class ChangeSignal
{
public:
    explicit ChangeSignal(const char *path);
    ~ChangeSignal();
    ChangeSignal(const ChangeSignal &) = delete;
    ChangeSignal &operator=(const ChangeSignal &) = delete;

    unsigned query() const { return counter->load(std::memory_order_acquire); }
    void raise();
    /// Returns at once if the counter differs from `seen`. If a process is killed between its commit and raise(),
    /// nobody is woken. So wait for a limited time, and then look again.
    void wait(unsigned seen, unsigned timeoutMs);

private:
    std::atomic<unsigned> *counter;
};
