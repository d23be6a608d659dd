// Rows that go through the body of a loop, some of them 16 times.
#include "../../docs/queries/collatz.cpp"
