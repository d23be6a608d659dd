// Wakes waiters in all processes of this machine: a counter in a shared mapping that counts commits.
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
    /// Returns at once when the counter has left `seen`. A process that was killed between its commit and raise() wakes
    /// nobody: wait for a limited time and look again.
    void wait(unsigned seen, unsigned timeoutMs);

private:
    std::atomic<unsigned> *counter;
};
