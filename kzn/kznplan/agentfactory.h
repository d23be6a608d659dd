#pragma once

#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/agentactivity.h"

class AgentContextLogger;
class IQuirnQueryPacket;

class IAgentActivityFactory : public IActivityFactory
{
public:
    /// Returns a new activity, which serves only this packet.
    virtual IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const = 0;
    virtual StringBuffer &toString(StringBuffer &out) const = 0; // appends
    virtual const char *queryQueryName() const = 0;
    IAgentActivityFactory *queryAgentFactory() final { return this; }
};
