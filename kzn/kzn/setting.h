#pragma once
#include <atomic>

/// One process-wide value that start-up fills and a control command may change while requests read it.
/// A reader sees the old value or the new one; nothing else is ordered by it, so a read costs a plain load.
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
