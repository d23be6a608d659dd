#pragma once

#include "platform/io/socket.h"

/// Returns the socket on which this node's agents receive requests, and from which it sends its own; null if it is not
/// open. The socket stays valid until the process ends, but may be closed and replaced.
IUdpSocket *queryAgentSocket();
void reopenAgentSocket();

constexpr unsigned maxAgentPacketSize = 65507; // the longest datagram
