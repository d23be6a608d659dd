#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/observe/keepgoing.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/rowbuilder.h"

// What the forms of LOOP and graph loops have in common.

/// Returns the number of an iteration in the form that its graph reads: one row with one unsigned number.
std::unique_ptr<CGraphResult> createCounterResult(IEngineRowAllocator &counterAllocator, unsigned counter);

/// Calls `run` as one execution of the body, and cleans up after it in any case. Logs a failure and throws it again.
template <class Run>
void runLoopBody(IQuirnServerChildGraph &body, const IQuirnContextLogger &logctx, const char *textOfFailure, Run run)
{
    try {
        body.beforeExecute();
        run();
    } catch (...) {
        logctx.CTXLOG("%s", textOfFailure);
        try {
            body.afterExecute();
        } catch (...) { // the first failure is the one to report
            logCaught("Cleaning up after a loop failed");
        }
        throw;
    }
    body.afterExecute();
}

/// Applies a graph to the rows of its input, then to the result, and so on. The graph is the body of the loop. It reads
/// the rows of an iteration as its result 1, and the number of the iteration, which begins at 1, as its result 2. Its
/// output is its result 0.
class CQuirnServerLoopActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerLoopActivityFactory(const ActivityNode &node);
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    unsigned queryGraphId() const override { return loopGraphId; }

    const unsigned loopGraphId;
    const unsigned flags; // LF... flags of the helper
    const Owned<IOutputMetaData> counterMeta;

private:
    bool isParallel;
};

class CQuirnServerLoopActivity : public CQuirnServerActivity
{
public:
    CQuirnServerLoopActivity(IQuirnAgentContext *ctx, const CQuirnServerLoopActivityFactory *factory,
                             IProbeManager *probeManager);
    void onCreate(IHVundArg *colocalParent) override;
    void stop() override;

protected:
    static constexpr unsigned inputResult = 1, counterResult = 2, outputResult = 0;

    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// Does nothing if the body does not read it.
    void setCounterResult(IQuirnServerChildGraph &body, unsigned counter) const;

    IHVundLoopArg &helper = helperOf<IHVundLoopArg>();
    const unsigned loopGraphId;
    const unsigned flags;       // LF... flags of the helper
    unsigned maxIterations = 0; // for a counted loop
    bool eof = false;
    rtlRowBuilder loopExtract; // the extract that the body gets from the graph around it

private:
    Owned<IEngineRowAllocator> counterAllocator;
};

/// Only for counted loops. Returns a new reference.
[[nodiscard]] IQuirnServerActivity *
createQuirnServerParallelLoopActivity(IQuirnAgentContext *ctx, const CQuirnServerLoopActivityFactory *factory,
                                      IProbeManager *probeManager);
