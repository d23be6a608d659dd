#include "kzn/kznplan/activityarray.h"
#include "kzn/kznplan/serverfactory.h"

void ActivityArray::append(IActivityFactory *taken)
{
    unsigned position = activities.ordinality();
    activities.append(taken);
    serverItems.push_back(dynamic_cast<IQuirnServerActivityFactory *>(taken));
    positions[taken->queryId()] = position;
}

unsigned ActivityArray::findActivityIndex(unsigned id) const
{
    auto found = positions.find(id);
    return found == positions.end() ? NotFound : found->second;
}

unsigned ActivityArray::recursiveFindActivityIndex(unsigned id)
{
    unsigned known = findActivityIndex(id);
    if (known != NotFound)
        return known;
    for (unsigned position = 0; position < activities.ordinality(); ++position) {
        unsigned childId;
        for (unsigned i = 0; ActivityArray *child = item(position).queryChildQuery(i, childId); ++i)
            if (child->recursiveFindActivityIndex(id) != NotFound)
                return positions[id] = position;
    }
    return NotFound;
}

void ActivityArray::gatherStats(IStatisticGatherer &builder, int channel, bool reset) const
{
    for (IActivityFactory *factory : activities) {
        factory->gatherStats(builder, channel, reset);
        if (reset)
            factory->resetNodeProgressInfo();
    }
}
