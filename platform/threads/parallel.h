#pragma once

/// A loop whose iterations run in parallel.
class CAsyncFor
{
public:
    virtual void Do(unsigned index) = 0;

    /// Calls Do once for each index from 0 to num - 1. Up to `maxAtOnce` calls run truly at the same time, whatever
    /// else the process does, so they may wait for each other, and may call For, too. A `maxAtOnce` of 0 counts as 1.
    /// The caller is one of the threads. If `num` or `maxAtOnce` is 1, all calls run on the caller's thread, in order.
    /// The function returns after all calls have ended, and then throws the first failure.
    /// `stopAfterFailure` starts no further calls after a failure.
    void For(unsigned num, unsigned maxAtOnce, bool stopAfterFailure = false);

protected:
    ~CAsyncFor() = default;
};

/// Does the same with a function that gets the index.
template <class F> void inParallel(unsigned num, unsigned maxAtOnce, F body, bool stopAfterFailure = false)
{
    struct Loop final : CAsyncFor
    {
        explicit Loop(F &body) : body(body) {}
        void Do(unsigned index) override { body(index); }
        F &body;
    } loop(body);
    loop.For(num, maxAtOnce, stopAfterFailure);
}
