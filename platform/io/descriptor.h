// What files and sockets share inside this library.
#pragma once
#include "platform/core/error.h"
#include <atomic>
#include <cstring>
#include <unistd.h>

// The error number as code and "what failed: name (reason)" as text.
[[noreturn]] inline void throwSystemError(int error, const char *what, const char *name)
{
    throwErrorf(error, "%s: %s (%s)", what, name, strerrordesc_np(error));
}

// A system descriptor that any thread may close while others use it. Its number is given back only when no call is
// inside, so a call can never reach a file that was opened under the same number meanwhile.
class Descriptor
{
public:
    explicit Descriptor(int _fd) : fd(_fd) {}
    Descriptor(const Descriptor &) = delete;
    Descriptor &operator=(const Descriptor &) = delete;
    ~Descriptor() { close(); }

    // -1 once it is closed.
    class Use
    {
    public:
        explicit Use(const Descriptor &_owner) : owner(_owner)
        {
            if (!(owner.state.fetch_add(1, std::memory_order_acq_rel) & closing))
                fd = owner.fd.load(std::memory_order_relaxed);
        }
        ~Use()
        {
            if (owner.state.fetch_sub(1, std::memory_order_acq_rel) == (closing | 1))
                owner.giveBack();
        }
        Use(const Use &) = delete;
        Use &operator=(const Use &) = delete;
        operator int() const { return fd; }

    private:
        const Descriptor &owner;
        int fd = -1;
    };

    // For a maker that hands the number on; nobody else may use it yet.
    int detach() { return fd.exchange(-1); }
    bool isClosed() const { return state.load(std::memory_order_acquire) & closing; }
    int query() const { return isClosed() ? -1 : fd.load(std::memory_order_relaxed); }
    // The error number that the system reports, 0 when there is none or when a call still inside closes it later.
    int close() noexcept { return state.fetch_or(closing, std::memory_order_acq_rel) == 0 ? giveBack() : 0; }

private:
    static constexpr unsigned closing = 0x80000000; // the other bits count the calls inside

    int giveBack() const noexcept
    {
        int last = fd.exchange(-1, std::memory_order_acq_rel);
        return last >= 0 && ::close(last) != 0 && errno != EINTR ? errno : 0;
    }

    mutable std::atomic<unsigned> state{0};
    mutable std::atomic<int> fd;
};
