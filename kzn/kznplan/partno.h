#pragma once

#include <cstdint>

/// Names a part of a file in requests to agents, and is sent as it stands here.
struct PartNoType
{
    uint16_t partNo; // from 1; 0: every part that the agent's channel holds
    uint16_t fileNo; // among the sub files, from 0

    bool operator==(const PartNoType &) const = default;
};
static_assert(sizeof(PartNoType) == 4);
