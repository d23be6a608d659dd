#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/simpleactivities.h"

namespace {

class CQuirnServerPassThroughActivity : public SeeksThrough<>
{
public:
    using SeeksThrough::SeeksThrough;

    const void *nextRow() override { return counted(inputStream->nextRow()); }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return counted(inputStream->nextRowGE(seek, numFields, wasCompleteMatch, stepExtra));
    }
    void resetEOF() override { inputStream->resetEOF(); }
    bool isPassThrough() const override { return true; }
};

} // namespace

IQuirnServerActivity *createQuirnServerPassThroughActivity(IQuirnAgentContext *ctx,
                                                           const IQuirnServerActivityFactory *factory,
                                                           IProbeManager *probeManager)
{
    return new CQuirnServerPassThroughActivity(ctx, factory, probeManager);
}
