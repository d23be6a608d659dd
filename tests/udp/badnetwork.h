#pragma once

#include <sys/types.h>

/// What becomes of the datagrams that this process sends, in percent. All 0: they pass.
struct NetworkFaults
{
    unsigned lost = 0;
    unsigned repeated = 0;
    unsigned overtaken = 0; // by some that are sent later
    ssize_t longest = 0;    // bytes: longer ones get lost. 0: none
};

/// While it lives. One at a time.
class BadNetwork
{
public:
    explicit BadNetwork(NetworkFaults faults);
    ~BadNetwork();
};
