#pragma once
#include <atomic>

/// A process-wide value that start-up sets, and that a control command may change while requests read it. A reader gets
/// either the old value or the new one. The access orders no other memory accesses, so a read is a plain load.
template <class T> class Setting
{
public:
    constexpr Setting(T initial = T()) : value(initial) {}
    Setting(const Setting &) = delete;
    Setting &operator=(const Setting &) = delete;

    operator T() const { return get(); }
    T get() const { return value.load(std::memory_order_relaxed); }
    Setting &operator=(T changed)
    {
        value.store(changed, std::memory_order_relaxed);
        return *this;
    }

private:
    std::atomic<T> value;
};
