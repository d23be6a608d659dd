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

void ActivityArray::makePlan() const
{
    Plan made; // if memory runs out, the next run begins again
    for (unsigned target = 0; target < ordinality(); ++target) {
        const IQuirnServerActivityFactory &factory = serverItem(target);
        for (unsigned i = 0, sourceIdx; i < factory.numInputs(); ++i)
            if (const unsigned source = factory.getInput(i, sourceIdx); source != NotFound)
                made.edges.push_back({source, sourceIdx, target, i, false});
        const auto &dependencies = factory.queryDependencies();
        for (unsigned i = 0; i < dependencies.size(); ++i)
            made.edges.push_back({dependencies[i].source, dependencies[i].sourceIdx, target, i, true});
        if (factory.isSink())
            made.sinks.push_back(target);
    }
    plan = std::move(made);
}

void ActivityArray::gatherStats(IStatisticGatherer &builder, int channel, bool reset) const
{
    for (IActivityFactory *factory : activities) {
        factory->gatherStats(builder, channel, reset);
        if (reset)
            factory->resetNodeProgressInfo();
    }
}
