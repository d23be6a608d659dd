// Numbers that identify requests, the priority bits that are sent with them, and the failures that come back.
#pragma once

#include <cstdint>

class IMessageUnpackCursor;

/// Returns a number that identifies one request to the agents, and all replies to it. Never 0, 1 or 2.
uint32_t getNextRuid();
/// Returns the next number for client requests in the log.
uint32_t getNextInstanceId();
/// Call this before any request runs, because a restarted node must not receive replies to requests from before the
/// restart.
void setStartRuid(unsigned restarts);
/// Has the same purpose if `restarts` is not kept: agents on other nodes may still answer requests from before the
/// restart.
void moveRuidToRandomPlace();

constexpr uint32_t QUIRN_PRIORITY_MASK = 0xC0000000; ///< the bits of a packet's activity id that carry the priority
constexpr uint32_t QUIRN_LOW_PRIORITY = 0, QUIRN_SLA_PRIORITY = 0x40000000, QUIRN_HIGH_PRIORITY = 0x80000000,
                   QUIRN_BG_PRIORITY = 0xC0000000;
/// 0 is low, 1 is high, 2 is SLA, and all others are background.
constexpr uint32_t getPriorityMask(int priority)
{
    return priority == 0   ? QUIRN_LOW_PRIORITY
           : priority == 1 ? QUIRN_HIGH_PRIORITY
           : priority == 2 ? QUIRN_SLA_PRIORITY
                           : QUIRN_BG_PRIORITY;
}

/// Throws the error that an agent reported instead of its rows. `isUser` says that the query itself has thrown it
/// there.
[[noreturn]] void throwRemoteException(IMessageUnpackCursor &reply, bool isUser = false);
