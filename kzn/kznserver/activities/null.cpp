/*
 * Provides an activity without rows, for places that need a source: each read reports the end at
 * once.
 */
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/simpleactivities.h"

namespace {

class CQuirnServerNullActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override { return nullptr; }
    // Callers that ask for an index read get a dummy to talk to instead of null.
    IIndexReadActivityInfo *queryIndexReadActivity() override { return &queryDummyIndexReadInfo(); }
};

} // namespace

// Here the caller chooses the factory, whereas the creator below brings its own.
IQuirnServerActivity *createQuirnServerNullActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                                    IProbeManager *probeManager)
{
    return new CQuirnServerNullActivity(ctx, factory, probeManager);
}

ServerActivityCreator *const createQuirnServerNullActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerNullActivity, SourceFactory<>>>;
