#include "kzn/kznactivities/codecontext.h"

#include "kzn/kznqueue/agentlogger.h"

IVundChildGraph *AgentCodeContext::resolveChildQuery(int64_t activityId, IHVundArg *colocal)
{
    REQUIRE(colocal == helper);
    return request->resolveChildQuery(activityId, colocal);
}

unsigned AgentCodeContext::logString(const char *text) const
{
    if (!text || !*text)
        return 0;
    logctx.CTXLOG("USER: %s", text);
    return unsigned(strlen(text));
}

const IContextLogger &AgentCodeContext::queryContextLogger() const { return logctx; }
