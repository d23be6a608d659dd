#pragma once

#include "kzn/kznserver/activities/indexsource.h"
#include "kzn/kznserver/skippableadaptor.h"

/// Base of the reads of indexes that agents have parts of.
///
/// The top-level key of an index says which parts can hold matches; the agents of their channels are asked for these
/// alone. An index of one part is read here, and what it gives stands among the agents' replies.
class CQuirnServerIndexActivity : public IndexSourceActivity, public IQuirnServerErrorHandler
{
public:
    CQuirnServerIndexActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                              IProbeManager *probeManager, bool maySkip = false);

    void onCreate(IHVundArg *colocalParent) override;
    void stop() override;
    void reset() override;
    void gatherStats(CRuntimeStatisticCollection &merged) const override;

    // Of reads that have no limits
    void onLimitExceeded(bool) override {}
    const void *createLimitFailRow(bool isKeyed) override;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// Asks for all that the run needs. These limits are on the rows that the adaptor returns, not on keys.
    void processAllKeys(uint64_t rowLimit, uint64_t keyedRowLimit, uint64_t chooseNLimit);
    /// Reads a key in this process and injects what it finds. False: no other key is needed.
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
    unsigned seekGEOffset = 0;       // of the first field by which the read steps; 0: none
    uint64_t keyedLimit = NoLimit64; // of key rows that are read here, over all sub files
    uint64_t keysRead = 0;

private:
    void askForParts();
    bool processKey(IKeyIndex &key, unsigned subFile, bool forceRemote);
    void askForPartsOf(IKeyIndex &topLevelKey, unsigned subFile);
    void requestPart(unsigned partNo, unsigned subFile);
    void checkKeyedLimit(IKeyManager &keys);

    uint64_t keyedCount = 0; // matches of keys that are read here, when they are counted beforehand
};

/// Returns the rows that the adaptor has, and handles their limits, which are the helper's.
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
    Helper &readHelper = kindHelper<Helper>();
};

/// The whole factory of a kind that needs nothing but its factory, and no keys either.
template <class Activity> class SimpleServerIndexFactory final : public CQuirnServerBaseIndexActivityFactory
{
public:
    using CQuirnServerBaseIndexActivityFactory::CQuirnServerBaseIndexActivityFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new Activity(ctx, this, probeManager);
    }
};
