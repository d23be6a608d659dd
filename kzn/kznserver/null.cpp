#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/indexreadinfo.h"
#include "kzn/kznserver/simpleactivities.h"

namespace {

class CQuirnServerNullActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override { return nullptr; }
    IIndexReadActivityInfo *queryIndexReadActivity() override { return &queryDummyIndexReadInfo(); }
};

class CQuirnServerNullActivityFactory : public SimpleServerFactory<CQuirnServerNullActivity>
{
public:
    using SimpleServerFactory::SimpleServerFactory;
    void setInput(unsigned, unsigned, unsigned) override
    {
        throwError(1447, "Internal error: setInput() should not be called for null activity");
    }
};

} // namespace

IQuirnServerActivity *createQuirnServerNullActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                                    IProbeManager *probeManager)
{
    return new CQuirnServerNullActivity(ctx, factory, probeManager);
}

IQuirnServerActivityFactory *createQuirnServerNullActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerNullActivityFactory(node);
}
