#pragma once

class AgentContextLogger;
class IQuirnQueryPacket;

/// Answers a server that debugs a query whose child graphs run on this agent.
void doDebugRequest(const IQuirnQueryPacket &packet, const AgentContextLogger &logctx);
