#pragma once

#include <utility>

/// Calls `last` when the block ends in any way. `last` must not throw. For what only a failure has to undo, see
/// onfailure.h.
template <class F> class AtEnd
{
public:
    explicit AtEnd(F last) : last(std::move(last)) {}
    ~AtEnd() { last(); }
    AtEnd(const AtEnd &) = delete;
    AtEnd &operator=(const AtEnd &) = delete;

private:
    const F last;
};
