#pragma once

#include "platform/core/text.h"

#include <cstdint>
#include <string>

/// What has arrived of a request whose client is slow to send the rest.
struct UnfinishedRequest
{
    /// The part of the body that was read and will not be read again.
    struct Body
    {
        StringBuffer text;
        uint64_t room = 0; // how much memory the text has
        uint64_t left = 0; // how much is missing of the body or of the current chunk
        bool hasBegun = false, isInChunk = false;
    };
    size_t size() const { return bytes.size() + body.text.length(); }

    std::string bytes;
    Body body;
    uint64_t firstWait = 0, deadline = 0; // as nsTick
    bool isContinued = false;             // the client was told to send the body
};
