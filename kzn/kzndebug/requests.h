#pragma once

// What a server may ask graphs and edges on an agent. The packet has the header, the flags, "PROXY", and the bytes of
// the request.

#include "platform/core/buffer.h"

/// The fields of each request follow its type and the proxy id, which is that of an edge for DEBUGREQUEST_PRINTEDGE,
/// and otherwise that of a graph.
enum DebugRequestType : byte
{
    DEBUGREQUEST_OUTPUTCHILDGRAPH = 0,         // u32 sequence
    DEBUGREQUEST_OUTPUTLINKSFORCHILDGRAPH = 1, // text: id of the parent
    DEBUGREQUEST_LOOKUPACTIVITYBYEDGEID = 2,   // text: id of the edge
    DEBUGREQUEST_PRINTEDGE = 3,                // u32 first row, u32 number of rows
    DEBUGREQUEST_SETBREAKPOINT = 4,            // breakpoint, bool: remove it
    DEBUGREQUEST_SEARCHHISTORIES = 5,          // row matcher, bool: show whole rows
    DEBUGREQUEST_GETRESETGLOBALCOUNTS = 6
};

template <class... Fields> MemoryBuffer makeDebugRequest(DebugRequestType type, uint64_t proxyId, Fields... fields)
{
    MemoryBuffer request;
    request.append(byte(type)).append(proxyId);
    (request.append(fields), ...);
    return request;
}
