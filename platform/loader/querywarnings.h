// The compiler reads this before the code of a query, and warns only of what comes after it.
#include "platform/loader/querylib.h"

#pragma GCC diagnostic warning "-Wshadow" // finds a new variable in place of a member
