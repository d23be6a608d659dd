#pragma once

#include <chrono>
#include <thread>

/// Returns whether a condition becomes true within some twenty seconds.
template <class Condition> bool soon(Condition condition)
{
    using namespace std::chrono_literals;
    for (int i = 0; i < 4000; ++i, std::this_thread::sleep_for(5ms))
        if (condition())
            return true;
    return false;
}
