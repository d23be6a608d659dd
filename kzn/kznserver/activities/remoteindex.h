#pragma once

#include "kzn/kznserver/activities/indexsource.h"
#include "kzn/kznserver/skippableadaptor.h"

/// Base of reads of indexes that have parts on agents.
///
/// The top-level key of an index says which parts can have matches. Only the agents of their channels are asked. If the
/// index has only one part, or is small and on this machine, it is read in this process, and its results are put among
/// the replies of the agents.
class CQuirnServerIndexActivity : public IndexSourceActivity, public IQuirnServerErrorHandler
{
public:
    CQuirnServerIndexActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                              IProbeManager *probeManager, bool maySkip = false);

    void onCreate(IHVundArg *colocalParent) override;
    void stop() override;
    void reset() override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;

    // These are for reads that have no limits
    void onLimitExceeded(bool) override {}
    const void *createLimitFailRow(bool isKeyed) override;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// Asks for everything that the run needs. The limits are for the rows that the adaptor returns, not for keys.
    void processAllKeys(uint64_t rowLimit, uint64_t keyedRowLimit, uint64_t chooseNLimit);
    /// Reads a key in this process and injects the results. Returns false if no other key is needed.
    virtual bool processSingleKey(Owned<IKeyManager> keys, bool isTranslated) = 0;

    [[noreturn]] void endAtLimit(bool isKeyed)
    {
        ::endAtLimit(*this, [&] { onLimitExceeded(isKeyed); });
    }
    template <class Helper> void tellLimit(Helper &limits, bool isKeyed)
    {
        remote.skipAtLimit(indexFactory.flags, isKeyed);
        isKeyed ? limits.onKeyedLimitExceeded() : limits.onLimitExceeded();
    }

    CSkippableRemoteResultAdaptor remote;
    unsigned seekGEOffset = 0;       // offset of the first field by which the read steps; 0 if there is none
    uint64_t keyedLimit = NoLimit64; // limit for key rows that are read in this process, over all subfiles
    uint64_t keysRead = 0;

private:
    void askForParts();
    bool processKey(IKeyIndex &key, unsigned subFile, bool forceRemote);
    bool askForPartsOf(IKeyIndex &topLevelKey, unsigned subFile, bool forceRemote);
    bool findPart(unsigned partNo, unsigned subFile, bool forceRemote);
    void requestPart(unsigned partNo, unsigned subFile);
    void keepOrder(unsigned channel);
    void checkKeyedLimit(IKeyManager &keys);

    /// Matches in keys that are read in this process, if they are counted before they are read.
    uint64_t keyedCount = 0;
    unsigned lastChannel = 0; // of the last part that was asked for
};

/// Returns the rows of the adaptor, and handles its limits as the helper says.
template <class Helper> class CQuirnServerIndexReadBaseActivity : public CQuirnServerIndexActivity
{
public:
    CQuirnServerIndexReadBaseActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                                      IProbeManager *probeManager)
        : CQuirnServerIndexActivity(ctx, factory, probeManager, factory->maySkip)
    {
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(wrapped([this] { return remote.nextRow(); }));
    }
    void onLimitExceeded(bool isKeyed) override { tellLimit(readHelper, isKeyed); }
    const void *createLimitFailRow(bool isKeyed) override
    {
        return remote.makeLimitRow(indexFactory.flags, isKeyed, readHelper.queryLimitTransformExtra(),
                                   rowAllocator.get());
    }

protected:
    Helper &readHelper = helperOf<Helper>();
};

/// The complete factory of a kind whose activity needs only its factory, and no keys.
template <class Activity> class SimpleServerIndexFactory final : public CQuirnServerBaseIndexActivityFactory
{
public:
    using CQuirnServerBaseIndexActivityFactory::CQuirnServerBaseIndexActivityFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager);
    }
};
