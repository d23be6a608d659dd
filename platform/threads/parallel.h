#pragma once

/// A loop whose bodies run at the same time.
class CAsyncFor
{
public:
    virtual void Do(unsigned index) = 0;

    /// Does each index from 0 to num - 1 once, up to maxAtOnce (0 counts as 1) truly at the same time whatever else
    /// runs: bodies may wait for each other, and nest. The caller is one of the threads; num 1 or maxAtOnce 1 runs on
    /// it alone, in order. Returns when every body that began has ended, then throws the first failure.
    /// stopAfterFailure: no further index is begun after a failure. shuffle: in random order.
    void For(unsigned num, unsigned maxAtOnce, bool stopAfterFailure = false, bool shuffle = false);

protected:
    ~CAsyncFor() = default;
};

/// The same for a function of the index.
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
