// Calls a library, and its runs share values.
#include "asker.cpp"
