#pragma once

/// A program with this runs out of memory or threads when the test wants it: the n-th allocation by `new`, or the n-th
/// start of a thread, fails, on whichever thread it happens. With 0, none fails. These return what was left of the
/// previous number. With the sanitizers they return 0, because those have their own allocators and threads.
long failAllocation(long n);
long failThreadStart(long n);
