#include "tests/kznquery/standins.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznplan/agentfactory.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/factory.h"

namespace {

// The base takes any number of inputs, which describeEdges reads back. No activity can be created
// from it.
class ServerStandIn final : public CQuirnServerMultiInputFactory
{
public:
    using CQuirnServerMultiInputFactory::CQuirnServerMultiInputFactory;
    IQuirnServerActivity *createActivity(IQuirnAgentContext *, IProbeManager *) const override { return nullptr; }
};

class AgentStandIn final : public ActivityFactoryOf<IAgentActivityFactory>
{
public:
    explicit AgentStandIn(const ActivityNode &node) : ActivityFactoryOf(node, actStatistics) {}
    void gatherStats(IStatisticGatherer &, int, bool) const override {}
    IQuirnAgentActivity *createActivity(AgentContextLogger &, IQuirnQueryPacket *) const override { return nullptr; }
    StringBuffer &toString(StringBuffer &out) const override { return out; }
    const char *queryQueryName() const override { return queryFactory.queryQueryName(); }
};

} // namespace

/// Has the address sanitizer accept that the creators below take the place of those in libquirn.so.
extern "C" const char *__asan_default_options();
const char *__asan_default_options() { return "detect_odr_violation=0"; }

// A const at namespace scope is local to its file unless declared extern before, so the headers
// with the creators' declarations have to be included above.
#define SERVER_STAND_IN(create) ServerActivityCreator *const create = createFactory<ServerStandIn>;
#define AGENT_STAND_IN(create) AgentActivityCreator *const create = createFactory<AgentStandIn>;

SERVER_STAND_IN(createQuirnServerRegroupActivityFactory)
SERVER_STAND_IN(createQuirnServerNonEmptyActivityFactory)
SERVER_STAND_IN(createQuirnServerIndexReadActivityFactory)
SERVER_STAND_IN(createQuirnServerKeyedJoinActivityFactory)
SERVER_STAND_IN(createQuirnServerRemoteActivityFactory)
AGENT_STAND_IN(createQuirnIndexReadActivityFactory)
AGENT_STAND_IN(createQuirnKeyedJoinIndexActivityFactory)
AGENT_STAND_IN(createQuirnKeyedJoinFetchActivityFactory)
AGENT_STAND_IN(createQuirnRemoteActivityFactory)
AGENT_STAND_IN(createQuirnDummyActivityFactory)

static void describeEdges(std::string &out, const ActivityArray &graph, const IQuirnServerActivityFactory &activity)
{
    unsigned output;
    for (unsigned i = 0; i < activity.numInputs(); ++i) {
        unsigned source = activity.getInput(i, output);
        // Inputs and dependencies name their source by its position in the array, so the id has to
        // be looked up.
        out += (i ? "," : "<") + std::to_string(graph.item(source).queryId());
        // Output 0 is left out: two reads of activity 2 give "<2,2:1".
        if (output)
            out += ":" + std::to_string(output);
    }
    for (const auto &dependency : activity.queryDependencies())
        out += "!" + std::to_string(graph.item(dependency.source).queryId());
}

std::string describeGraph(const ActivityArray *graph)
{
    std::string out;
    for (unsigned position = 0; position < graph->ordinality(); ++position) {
        const IActivityFactory &activity = graph->item(position);
        out += (position ? " " : "") + std::to_string(activity.queryId());
        // Agent factories fail this cast and are shown without edges.
        if (auto *server = dynamic_cast<const IQuirnServerActivityFactory *>(&activity))
            describeEdges(out, *graph, *server);
        unsigned childId;
        // Child queries are numbered from 0, and a null ends them. Their id is not shown.
        for (unsigned i = 0; ActivityArray *child = activity.queryChildQuery(i, childId); ++i)
            out += "{" + describeGraph(child) + "}";
    }
    return out;
}
