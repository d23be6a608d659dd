#pragma once

#include "platform/io/socket.h"

/// The socket on which this node's agents receive requests, and from which it sends its own. Null: not open. It stays
/// valid until the process ends, but may be closed and replaced.
IUdpSocket *queryAgentSocket();
void reopenAgentSocket();

constexpr unsigned maxAgentPacketSize = 65507; // the longest datagram
