#pragma once

#include "kzn/kzncontext/agentcontext.h"
#include "platform/core/runscope.h"

/// Lets a thread continue until the run itself ends. Use it for work that others need, too, not only the reader for
/// which this thread happens to work.
class WholeRun : public IRunCheck
{
public:
    explicit WholeRun(IQuirnAgentContext *borrowed) : ctx(borrowed) {}
    void checkAbort() override { ctx->checkAbort(); }

private:
    IQuirnAgentContext *const ctx;
};
