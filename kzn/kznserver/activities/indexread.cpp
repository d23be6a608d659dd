#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/indexsource.h"
#include "kzn/kznserver/simpleactivities.h"

namespace {

class CQuirnServerIndexReadActivityFactory : public CQuirnServerBaseIndexActivityFactory
{
public:
    using CQuirnServerBaseIndexActivityFactory::CQuirnServerBaseIndexActivityFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (isKnownToBeEmpty())
            return createQuirnServerNullActivity(ctx, this, probeManager);
        if (isSimple && !maySkip)
            return createQuirnServerSimpleIndexReadActivity(ctx, this, probeManager);
        throwUnimplemented("reading an index through agents");
    }
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerIndexReadActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerIndexReadActivityFactory(node);
}
