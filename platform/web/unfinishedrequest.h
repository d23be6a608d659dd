#pragma once

#include "platform/web/requestbody.h"

#include <string>

/// What has arrived of a request whose client is slow to send the rest, or that the node has held up.
struct UnfinishedRequest
{
    bool isEmpty() const { return bytes.empty() && !body.othersOnDisk; }
    size_t size() const { return bytes.size() + body.length(); }

    std::string bytes;
    RequestBody body;
    uint64_t firstWait = 0, deadline = 0; // as nsTick
};
