#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/simpleactivities.h"

namespace {

class CQuirnServerPassThroughActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;

    const void *nextRow() override { return counted(inputStream->nextRow()); }
    bool isPassThrough() const override { return true; }
};

} // namespace

IQuirnServerActivity *createQuirnServerPassThroughActivity(IQuirnAgentContext *ctx,
                                                           const IQuirnServerActivityFactory *factory,
                                                           IProbeManager *probeManager)
{
    return new CQuirnServerPassThroughActivity(ctx, factory, probeManager);
}
