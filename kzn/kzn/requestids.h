// Numbers that tell requests apart, the priority bits that travel with them, and the failures that come back.
#pragma once

#include <cstdint>

class IMessageUnpackCursor;

/// Tags one request to the agents and all its replies. Never 0, 1 or 2.
uint32_t getNextRuid();
/// Numbers the client requests in the log.
uint32_t getNextInstanceId();
/// Before any request runs: a restarted node must not meet replies to its predecessor's requests.
void setStartRuid(unsigned restarts);
/// The same where `restarts` is not kept: agents elsewhere may still answer requests of the former life.
void moveRuidToRandomPlace();

constexpr uint32_t QUIRN_PRIORITY_MASK = 0xC0000000; ///< the bits of a packet's activity id that carry the priority
constexpr uint32_t QUIRN_LOW_PRIORITY = 0, QUIRN_SLA_PRIORITY = 0x40000000, QUIRN_HIGH_PRIORITY = 0x80000000,
                   QUIRN_BG_PRIORITY = 0xC0000000;
/// 0 low, 1 high, 2 SLA, all others background.
constexpr uint32_t getPriorityMask(int priority)
{
    return priority == 0   ? QUIRN_LOW_PRIORITY
           : priority == 1 ? QUIRN_HIGH_PRIORITY
           : priority == 2 ? QUIRN_SLA_PRIORITY
                           : QUIRN_BG_PRIORITY;
}

/// Throws what an agent reported in place of its rows.
[[noreturn]] void throwRemoteException(IMessageUnpackCursor &reply);
