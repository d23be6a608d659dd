// The library "teller", whose runs share the value of "thinker".
#include "teller.cpp"
