#pragma once

#include <cstdint>

class IDebugGraphManager;
class QuirnPacketHeader;

/// Returns a new graph that represents a graph on an agent, and forwards requests to it. `agent` is the header of what
/// the agent sent.
IDebugGraphManager *createProxyDebugGraphManager(unsigned graphId, const QuirnPacketHeader &agent, uint64_t proxyId);
/// Returns whether the graph represents that graph of that agent. The agent has to match, too, because each agent
/// numbers its own graphs.
bool isProxyOf(const IDebugGraphManager &graph, const QuirnPacketHeader &agent, uint64_t proxyId);
