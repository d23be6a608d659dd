#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "platform/core/runscope.h"

/// For work that others want, too, than the reader whose thread happens to do it: it ends with the run alone.
class WholeRun : public IRunCheck
{
public:
    explicit WholeRun(IQuirnAgentContext *borrowed) : ctx(borrowed) {}
    void checkAbort() override { ctx->checkAbort(); }

private:
    IQuirnAgentContext *const ctx;
};
