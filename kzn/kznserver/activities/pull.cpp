#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/buffered.h"

// PULL: reads the whole input before it returns the first row.

namespace {

class CQuirnServerPullActivity : public BufferingActivity
{
public:
    using BufferingActivity::BufferingActivity;

protected:
    void fill() override { keepInput(NoLimit64); }
};

} // namespace

ServerActivityCreator *const createQuirnServerPullActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerPullActivity>>;
