#pragma once

#include "platform/io/socket.h"

/// Returns the socket on which this node's agents receive requests, and from which it sends its own; null if it is not
/// open. The socket stays valid until the process ends, but may be closed and replaced.
IUdpSocket *queryAgentSocket();
void reopenAgentSocket();

/// Most requests for which this node is not the first agent are served by another one. They and the notices about them
/// can come to a socket of their own, where they wake no thread. Call this to have them come there, or no longer. It
/// does nothing if the system cannot separate them.
void separateStandby(bool on);
IUdpSocket *queryStandbySocket(); ///< null if it is not open, or if the system cannot separate them

constexpr unsigned maxAgentPacketSize = 65507; // the longest datagram
