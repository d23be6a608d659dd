#pragma once

#include <cstdint>

class IDebugGraphManager;
class QuirnPacketHeader;

/// New: stands for a graph that an agent runs, and asks it. `agent` is the header of what the agent sent.
IDebugGraphManager *createProxyDebugGraphManager(unsigned graphId, const QuirnPacketHeader &agent, uint64_t proxyId);
/// Agents number their graphs on their own.
bool isProxyOf(const IDebugGraphManager &graph, const QuirnPacketHeader &agent, uint64_t proxyId);
