#pragma once

#include "kzn/kznactivities/agentactivity.h"
#include "kzn/kznquery/activityarray.h"

class AgentContextLogger;
class IQuirnQueryPacket;

class IAgentActivityFactory : public IActivityFactory
{
public:
    /// New; it serves this one packet.
    virtual IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const = 0;
    virtual StringBuffer &toString(StringBuffer &out) const = 0; // appends
    virtual const char *queryQueryName() const = 0;
};
