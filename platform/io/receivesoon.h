#pragma once
#include <cerrno>
#include <sys/socket.h>

/// Lets other threads run. Returns immediately if threads are computing for a long time, because each of them could
/// then run first for milliseconds. A thread that sleeps is woken earlier in that case.
void letOthersRun();

/// Receives data that will probably arrive soon. Before the calling thread sleeps, it lets other threads run. On a busy
/// machine the data has often arrived after that, so the thread does not have to be woken. Waking a thread costs as
/// much as everything else that a datagram needs. `receive` gets the flags. `mayBeThere`: the data may have arrived
/// before the call.
template <class Receive> ssize_t receiveSoon(Receive receive, bool mayBeThere)
{
    if (mayBeThere) {
        const ssize_t got = receive(MSG_DONTWAIT);
        if (got >= 0 || errno != EAGAIN)
            return got;
    }
    letOthersRun();
    return receive(0);
}
