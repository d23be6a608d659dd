#include "kzn/kznserver/activities/keyedjoin.h"
#include "kzn/kznserver/activities/parallellookup.h"

#include <optional>

// A keyed join whose lookups are all done in this process:
//
//     left input -> KeyedLookup -> consumer
//
// The consumer's thread does all the work. If the input is long, other threads help with the lookups.

namespace {

class LocalKeyedJoin final : public CQuirnServerKeyedJoinBase
{
public:
    LocalKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                   IProbeManager *probeManager)
        : CQuirnServerKeyedJoinBase(ctx, factory, probeManager)
    {
        isRestartable = true;
    }
    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerKeyedJoinBase::onCreate(newColocalParent);
        batch.emplace(ctx->queryRowManager(), *matchMeta, *rowAllocator);
    }
    void reset() override
    {
        CQuirnServerKeyedJoinBase::reset();
        forgetLeft();
        ownLeft.clear();
        leftBatch.clear();
    }
    void restart(const byte *newParentExtract) override
    {
        endThreads();
        CQuirnServerKeyedJoinBase::restart(newParentExtract);
        forgetLeft(); // the next ones release their memory
        parentExtract = newParentExtract;
        puller.begin();
    }

    // These receive the left rows
    void processRow(const void *takenRow) override
    {
        ownLeft.append(takenRow);
        addLeft(takenRow);
    }
    void processEOG() override
    {
        if (meta.isGrouped())
            batch->addEnd();
    }
    void processDone() override {}
    bool fireException(IException *e) override
    {
        failure.set(e);
        return true;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *newParentExtract, bool paused) override
    {
        CQuirnServerKeyedJoinBase::doStart(parentExtractSize, newParentExtract, paused);
        parentExtract = newParentExtract;
        puller.start(parentExtractSize, parentExtract, paused, unsigned(ctx->queryOptions().keyedJoinPreload), true,
                     ctx);
    }
    void endThreads() override
    {
        ownCore.giveBack();
        if (batch)
            batch->endThreads();
        for (const std::unique_ptr<Assistant> &assistant : assistants) {
            lookup.accepted += assistant->lookup.accepted;
            lookup.rejected += assistant->lookup.rejected;
        }
        lookups.clear();
        assistants.clear();
        CQuirnServerKeyedJoinBase::endThreads();
    }
    LookedUpRow *nextLookedUp() override { return batch->next(); }
    bool isNextReady() const override { return batch->hasNext() || isAtEnd(); }
    bool readMore() override
    {
        if (!batch->hasMore()) {
            batch->clear();
            ownLeft.clear();
            if (failure)
                throw failure.getLink();
            if (!puller.atEOF())
                gatherRows();
        }
        if (batch->hasMore())
            wrapped([this] { lookUpBatch(); });
        return failure || !isAtEnd();
    }

private:
    /// Holds what another thread needs to look rows up.
    struct Assistant
    {
        Assistant(LocalKeyedJoin &owner, IHVundArg &taken)
            : ownHelper(&taken), lookup(helperAs<IHVundKeyedJoinArg>(taken, owner.activityId, owner.getKind()),
                                        owner.factory.format.record, owner)
        {
            ownHelper->create(&owner.interceptedCtx, owner.colocalParent, nullptr);
            ownHelper->begin(owner.parentExtract, nullptr);
            lookup.startLike(owner.lookup);
        }
        const Owned<IHVundArg> ownHelper;
        KeyedLookup lookup;
    };

    void forgetLeft()
    {
        if (batch)
            batch->clear();
        numLeft = 0;
        failure.clear();
    }
    bool isAtEnd() const { return puller.atEOF() && !batch->hasMore(); }
    void addLeft(const void *row)
    {
        ++numLeft;
        batch->add(row);
    }
    /// Gathers several rows only if nothing else runs for the helper, because other code is not made for several
    /// threads. If threads would not help, there are few rows, and they need no row memory.
    void gatherRows()
    {
        const bool isBatchUseful = !rootIndex && !childGraphs.length() && !debugging;
        // While there are few rows, gather just enough for each lookup to overlap with the next one.
        constexpr uint64_t fewRows = 64, atOnce = 8;
        const uint64_t needed = ahead.countInput(countJoined(), numLeft);
        const uint64_t most =
            std::min(needed, numLeft < fewRows ? atOnce : std::min<uint64_t>(3 * numLeft, ParallelLookup::maxRows));
        try {
            if (!isBatchUseful)
                puller.pullRecords(1);
            else if (passesLeft() || batch->countThreadsFor(most))
                puller.pullRecords(unsigned(most));
            else
                puller.pullBatch(leftBatch,
                                 {.most = unsigned(most),
                                  .areKept = false,
                                  .expected = unsigned(std::min<uint64_t>(needed, allRows))},
                                 [this](const void *row) { addLeft(row); });
        } catch (...) {
            reportCurrent(*this); // the failure comes after the rows before it
        }
    }
    void lookUpBatch()
    {
        if (const unsigned useful = batch->countUsefulThreads()) {
            if (ownCore.isEmpty())
                ownCore.takeOne();
            CoreShare cores;
            const unsigned numThreads = cores.takeFree(useful);
            while (assistants.size() < numThreads) {
                assistants.push_back(std::make_unique<Assistant>(*this, factory.getHelper()));
                lookups.push_back(&assistants.back()->lookup);
            }
            if (numThreads)
                batch->start(lookups, numThreads, std::move(cores));
        }
        batch->lookUpNext(lookup);
    }

    std::optional<ParallelLookup> batch; // exists from onCreate on
    quirnmem::RowArray ownLeft;          // the rows that are being looked up, if they need row memory
    RowBatch leftBatch;                  // otherwise, the rows are here
    Linked<IException> failure;          // failure of the left input
    const byte *parentExtract = nullptr;
    uint64_t numLeft = 0; // number of left rows in this run
    CoreShare ownCore;
    std::vector<std::unique_ptr<Assistant>> assistants;
    std::vector<KeyedLookup *> lookups; // the lookups of the assistants
};

} // namespace

IQuirnServerActivity *createLocalKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                                           IProbeManager *probeManager)
{
    return new LocalKeyedJoin(ctx, factory, probeManager);
}
