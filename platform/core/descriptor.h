#pragma once
#include "platform/core/error.h"
#include <atomic>
#include <cerrno>
#include <cstring>
#include <unistd.h>

// Throws an exception whose code is the error number and whose text is "what failed: name (reason)".
[[noreturn]] inline void throwSystemError(int error, const char *what, const char *name)
{
    throwErrorf(MSGAUD_operator, error, "%s: %s (%s)", what, name, strerrordesc_np(error));
}

// A file descriptor that any thread may close while others use it. The system gets its number back only after all calls
// have finished. So a call can never use another file that was opened with the same number in the meantime.
class Descriptor
{
public:
    explicit Descriptor(int _fd = -1) : fd(_fd) {}
    ~Descriptor() { close(); }
    // While a descriptor is moved, no other thread may use either object.
    Descriptor(Descriptor &&other) noexcept : fd(other.detach()) {}
    Descriptor &operator=(Descriptor &&other) noexcept
    {
        close();
        fd = other.detach();
        state = 0;
        return *this;
    }

    // Converts to the descriptor's number, or to -1 if it is closed.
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

    // Returns the number to code that takes over the descriptor. No other thread may use the object yet.
    int detach() { return fd.exchange(-1); }
    bool isClosed() const { return state.load(std::memory_order_acquire) & closing; }
    int query() const { return isClosed() ? -1 : fd.load(std::memory_order_relaxed); }
    // Returns the error number of the system. Returns 0 if there was no error, or if another call is still using the
    // descriptor and will close it later.
    int close() noexcept { return state.fetch_or(closing, std::memory_order_acq_rel) == 0 ? giveBack() : 0; }

private:
    static constexpr unsigned closing = 0x80000000; // the other bits count the calls that are using the descriptor

    int giveBack() const noexcept
    {
        int last = fd.exchange(-1, std::memory_order_acq_rel);
        return last >= 0 && ::close(last) != 0 && errno != EINTR ? errno : 0;
    }

    mutable std::atomic<unsigned> state{0};
    mutable std::atomic<int> fd;
};
