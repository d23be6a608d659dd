#pragma once

#include <cstdint>

/// Identifies a part of a file in requests to agents. It is sent in exactly this form.
struct PartNoType
{
    uint16_t partNo; // from 1; 0: all parts that the agent's channel holds
    uint16_t fileNo; // among the sub files, from 0

    bool operator==(const PartNoType &) const = default;
};
static_assert(sizeof(PartNoType) == 4);
