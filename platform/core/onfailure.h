#pragma once

#include <exception>
#include <utility>

/// Undoes a step if the block ends by an exception of any kind. `undo` must not throw. Prefer an object that owns what
/// the step has made.
template <class F> class OnFailure
{
public:
    explicit OnFailure(F undo) : undo(std::move(undo)) {}
    ~OnFailure()
    {
        if (std::uncaught_exceptions() > before)
            undo();
    }
    OnFailure(const OnFailure &) = delete;
    OnFailure &operator=(const OnFailure &) = delete;

private:
    const F undo;
    const int before = std::uncaught_exceptions();
};
