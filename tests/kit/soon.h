#pragma once

#include <chrono>
#include <thread>

/// How long a busy machine may take for what others do in a moment.
constexpr unsigned soonMs = 20000;

/// Returns whether a condition becomes true within that time.
template <class Condition> bool soon(Condition condition, unsigned ms = soonMs)
{
    using namespace std::chrono_literals;
    for (unsigned i = 0; i < ms / 5; ++i, std::this_thread::sleep_for(5ms))
        if (condition())
            return true;
    return false;
}
