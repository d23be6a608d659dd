#pragma once
#include <cerrno>
#include <sys/socket.h>

/// Lets other threads run. False, and at once, while some of them compute for long: each would go first for
/// milliseconds, where a thread that sleeps is woken in time.
bool letOthersRun();

/// Receives what is likely to come soon: lets other threads run before the calling one sleeps. On a busy machine it has
/// often come by then, and nobody has to wake the thread, which costs as much as all else that a datagram does.
/// `receive` gets the flags.
template <class Receive> ssize_t receiveSoon(Receive receive)
{
    for (int turn = 0; turn < 2; ++turn) {
        const ssize_t got = receive(MSG_DONTWAIT);
        if (got >= 0 || errno != EAGAIN)
            return got;
        if (!letOthersRun())
            break;
    }
    return receive(0);
}
