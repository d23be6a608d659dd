#pragma once

#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/observe/keepgoing.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/rowbuilder.h"

// What the forms of LOOP share, and graph loops with them.

/// The number of an iteration as its graph reads it: one row of one unsigned.
Owned<IGraphResult> createCounterResult(IEngineRowAllocator &counterAllocator, unsigned counter);

/// Runs `run` as one execution of the body, which is tidied up afterwards in any case. A failure is logged first.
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
        } catch (...) { // the first failure is the one to tell
            logCaught("Cleaning up after a loop failed");
        }
        throw;
    }
    body.afterExecute();
}

/// Applies a graph to its input's rows, then to what came out of it, and so on. The graph, the loop's body, reads the
/// rows of an iteration as its result 1 and the iteration's number, from 1, as result 2. Its result 0 is the output.
class CQuirnServerLoopActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerLoopActivityFactory(const ActivityNode &node);
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    unsigned queryGraphId() const override { return loopGraphId; }

    const unsigned loopGraphId;
    const unsigned flags; // LF..., of the helper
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

    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    void setCounterResult(IQuirnServerChildGraph &body, unsigned counter) const; // if the body reads it

    IHVundLoopArg &helper = helperOf<IHVundLoopArg>();
    const unsigned loopGraphId;
    const unsigned flags;       // LF..., of the helper
    unsigned maxIterations = 0; // of a counted loop
    bool eof = false;
    rtlRowBuilder loopExtract; // what the body sees of the graph around it

private:
    const Linked<IOutputMetaData> counterMeta;
    Owned<IEngineRowAllocator> counterAllocator;
};

/// Counted loops only. New reference.
[[nodiscard]] IQuirnServerActivity *
createQuirnServerParallelLoopActivity(IQuirnAgentContext *ctx, const CQuirnServerLoopActivityFactory *factory,
                                      IProbeManager *probeManager);
