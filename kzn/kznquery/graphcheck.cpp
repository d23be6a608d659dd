#include "kzn/kznquery/graphcheck.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/serverfactory.h"

#include <vector>

namespace {

[[noreturn]] void refuse(const IQuirnServerActivityFactory &activity, const char *why)
{
    StringBuffer name;
    throwErrorf(errorEdge, "Activity %s %s", activity.describe(name).text(), why);
}

/// Follows every activity to what it reads and waits for.
class GraphCheck
{
public:
    explicit GraphCheck(const ActivityArray &activities)
        : activities(activities), states(activities.ordinality(), State::unseen)
    {
    }
    void checkAll()
    {
        for (unsigned i = 0; i < activities.ordinality(); ++i)
            check(i);
    }

private:
    enum class State : char
    {
        unseen,
        entered,
        good
    };

    void check(unsigned position)
    {
        auto *activity = dynamic_cast<const IQuirnServerActivityFactory *>(&activities.item(position));
        if (!activity || states[position] == State::good) // agents' activities have no inputs
            return;
        if (states[position] == State::entered)
            refuse(*activity, "needs itself");
        states[position] = State::entered;

        if (activity->numInputs() < countNeededInputs(activity->getKind()))
            refuse(*activity, "lacks an input");
        for (unsigned i = 0; i < activity->numInputs(); ++i) {
            unsigned output = 0;
            unsigned source = activity->getInput(i, output);
            if (source != NotFound)
                check(source);
        }
        for (int source : activity->queryDependencies())
            check(unsigned(source));
        states[position] = State::good;
    }

    const ActivityArray &activities;
    std::vector<State> states;
};

} // namespace

void checkGraph(const ActivityArray &activities)
{
    GraphCheck(activities).checkAll();
    for (unsigned i = 0; i < activities.ordinality(); ++i) {
        unsigned childId;
        for (unsigned j = 0; const ActivityArray *child = activities.item(i).queryChildQuery(j, childId); ++j)
            checkGraph(*child);
    }
}
