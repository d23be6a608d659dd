#pragma once

/// A program with this runs out of memory or threads at a moment of the test's choice: the n-th allocation by `new`, or
/// start of a thread, from now on fails, whichever thread it is on. 0: none does. They return what was left of the
/// number before, and 0 with the sanitizers, whose allocators and threads are their own.
long failAllocation(long n);
long failThreadStart(long n);
