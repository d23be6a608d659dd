#include "kzn/kznactivities/codecontext.h"

#include "kzn/kznqueue/agentlogger.h"
#include "platform/formats/rowtext.h"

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

const void *AgentCodeContext::fromXml(IEngineRowAllocator *allocator, unsigned len, const char *utf8,
                                      IXmlToRowTransformer *xml, bool stripWhitespace)
{
    return createRowFromXml(allocator, len, utf8, xml, stripWhitespace);
}

const void *AgentCodeContext::fromJson(IEngineRowAllocator *allocator, unsigned len, const char *utf8,
                                       IXmlToRowTransformer *xml, bool stripWhitespace)
{
    return createRowFromJson(allocator, len, utf8, xml, stripWhitespace);
}
