#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/factory.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/input.h"
#include "platform/core/caught.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/fetch.h"

namespace {

/// Runs a graph of the query on the agent's channel. One reply contains all its rows.
class CQuirnRemoteActivity final : public CQuirnAgentActivity
{
public:
    CQuirnRemoteActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const CAgentActivityFactory &factory,
                         unsigned remoteId)
        : CQuirnAgentActivity(logctx, packet, factory), remoteId(remoteId)
    {
    }

private:
    const char *kindName() const override { return "Remote"; }

    void doProcess(IMessagePacker &output) override
    {
        rtlRowBuilder extract; // has to live as long as the graph runs
        remoteHelper.buildParentExtract(extract);
        IQuirnServerChildGraph &graph = *queryContext->queryChildGraph(remoteId)->queryLoopGraph();
        Owned<IStrandJunction> junction;
        graph.beforeExecute();
        try {
            IFinalQuirnInput *input = graph.selectOutput(0);
            IEngineRowStream *rows = connectSingleStream(queryContext.get(), input, 0, junction, false);
            input->start(extract.size(), extract.bytes(), false);
            startJunction(junction.get());
            writeRows(output, *rows);
            rows->stop();
        } catch (...) {
            Owned<IException> failure(takeCaught());
            end(graph, junction.get());
            if (isAborted())
                return;
            throw failure.detach();
        }
        end(graph, junction.get());
    }
    static void end(IQuirnServerChildGraph &graph, IStrandJunction *junction)
    {
        graph.afterExecute();
        resetJunction(junction);
    }

    /// Writes all rows. One null ends a group, and two nulls in a row end the stream.
    void writeRows(IMessagePacker &output, IEngineRowStream &rows)
    {
        const uint64_t limit = remoteHelper.getRowLimit();
        for (uint64_t processed = 0; !isAborted();) {
            quirnmem::OwnedRow row(rows.nextRow());
            if (!row)
                row.take(rows.nextRow());
            if (!row)
                return;
            if (++processed > limit)
                return limitExceeded(false);
            writeRow(output, row.get());
        }
    }

    IHVundRemoteArg &remoteHelper = static_cast<IHVundRemoteArg &>(*basehelper);
    const unsigned remoteId;
};

class CQuirnRemoteActivityFactory final : public CAgentActivityFactory
{
public:
    explicit CQuirnRemoteActivityFactory(const ActivityNode &node)
        : CAgentActivityFactory(node, allStatistics, "Remote "), remoteId(node.remoteSubGraph())
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnRemoteActivity(logctx, packet, *this, remoteId));
    }

private:
    const unsigned remoteId; // id of the child query to run
};

} // namespace

AgentActivityCreator *const createQuirnRemoteActivityFactory = createFactory<CQuirnRemoteActivityFactory>;
