#pragma once

/// What becomes of the datagrams that this process sends, in percent. All 0: they pass.
struct NetworkFaults
{
    unsigned lost = 0;
    unsigned repeated = 0;
    unsigned overtaken = 0; // by some that are sent later
};

/// While it lives. One at a time.
class BadNetwork
{
public:
    explicit BadNetwork(NetworkFaults faults);
    ~BadNetwork();
};
