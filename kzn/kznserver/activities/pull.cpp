#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/buffered.h"

// PULL: has the whole input read before its first row goes on.

namespace {

class CQuirnServerPullActivity : public BufferingActivity
{
public:
    using BufferingActivity::BufferingActivity;

protected:
    void fill() override { keepInput(NoLimit64); }
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerPullActivityFactory(const ActivityNode &node)
{
    return new SimpleServerFactory<CQuirnServerPullActivity>(node);
}
