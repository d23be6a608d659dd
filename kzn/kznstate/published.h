#pragma once

#include "platform/core/refcount.h"
#include "platform/threads/bycore.h"

#include <atomic>

/// An immutable object that any number of threads read while another object replaces it.
///
/// Readers never wait: they count themselves on one of two sides, in the counter of their core, read the pointer, and
/// count themselves out. The publisher sends new readers to the other side and waits until each counter of the old side
/// has been 0. It does so twice, because a reader may have chosen its side long before it counts. After that, no reader
/// can hold the old pointer any more.
template <class T> class Published
{
public:
    Published() = default;
    ~Published() { releaseIfSet(present.load()); }
    Published(const Published &) = delete;
    Published &operator=(const Published &) = delete;

    /// Keeps the present object until the end of the scope; null before the first one. Only for short work that never
    /// waits.
    class Reader
    {
    public:
        explicit Reader(const Published &from)
            : count(from.readers[from.side.load()].own()), object((++count, from.present.load()))
        {
        }
        ~Reader() { --count; }
        Reader(const Reader &) = delete;
        Reader &operator=(const Reader &) = delete;

        T *operator->() const { return object; }
        explicit operator bool() const { return object != nullptr; }
        [[nodiscard]] T *getLink() const { return linked(object); }

    private:
        std::atomic<unsigned> &count;
        T *const object;
    };

    bool isSet() const { return present.load() != nullptr; }
    /// Takes over the object. Only one thread may publish at a time, and never while it has a Reader.
    void publish(T *taken)
    {
        Owned<T> old(present.exchange(taken));
        for (int turn = 0; turn < 2; ++turn) {
            for (const auto &count : readers[side.fetch_xor(1)])
                while (count.load())
                    sched_yield();
        }
    }

private:
    std::atomic<T *> present{nullptr};
    std::atomic<unsigned> side{0};
    mutable ByCore<std::atomic<unsigned>> readers[2]; // of each side
};
