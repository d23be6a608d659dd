#pragma once

#include "platform/core/text.h"

#include <cstdint>
#include <string>

/// What has come of a request whose client lets others wait for the rest.
struct UnfinishedRequest
{
    /// What has been read of it, and will not be again.
    struct Body
    {
        StringBuffer text;
        uint64_t left = 0; // of all, or of the present chunk
        bool hasBegun = false, isInChunk = false;
    };
    size_t size() const { return bytes.size() + body.text.length(); }

    std::string bytes;
    Body body;
    uint64_t firstWait = 0, deadline = 0; // ns ticks
    bool isContinued = false;             // the client knows that the body is wanted
};
