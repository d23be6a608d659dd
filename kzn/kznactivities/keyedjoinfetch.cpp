#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/fetchactivity.h"
#include "kzn/kznactivities/keyedjoin.h"

// The half of a keyed join that fetches records: it reads the record that each key leads to. An entry consists of the
// header of the key and what the left row needs for the comparison. Each entry gets one answer, a match or an end.

namespace {

class CQuirnKeyedJoinFetchActivity final : public FetchActivity
{
public:
    using FetchActivity::FetchActivity;

private:
    const char *kindName() const override { return "KeyedJoinFetch"; }
    bool needsRowAllocator() const override { return false; }
    IHVundFetchContext &queryFetchContext() const override { return helper; }

    void doProcess(IMessagePacker &output) override
    {
        JoinFieldsWriter writer(output, codeContext, helper.queryJoinFieldsMeta(), queryId());
        const SentRows inputs(helper.queryFetchInputMeta());
        const uint64_t rowLimit = isEveryMatchOutput(factory.getKind(), helper) ? helper.getRowLimit() : NoLimit64;
        unsigned accepted = 0, rejected = 0;
        while (nextEntry()) {
            KeyedJoinHeader header;
            serializedCreate.read(sizeof(header), &header);
            const void *input = inputs.take(serializedCreate);
            const byte *record = isPartMissing() ? nullptr : readRecord(header.fpos);
            if (!record || !helper.fetchMatches(input, record)) {
                ++rejected;
                writer.writeHeader({0, header.thisGroup, KeyedJoinHeader::noPart});
                continue;
            }
            writer.writeMatch(header, [&](ARowBuilder &out) { return helper.extractJoinFields(out, record, nullptr); });
            if (++accepted > rowLimit) {
                noteStats(accepted, rejected);
                return limitExceeded(false);
            }
        }
        if (!isAborted())
            noteStats(accepted, rejected);
    }

    IHVundKeyedJoinArg &helper = static_cast<IHVundKeyedJoinArg &>(*basehelper);
};

class CQuirnKeyedJoinFetchActivityFactory final : public FetchActivityFactory
{
public:
    explicit CQuirnKeyedJoinFetchActivityFactory(const ActivityNode &node)
        : CQuirnKeyedJoinFetchActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnAgentActivity *createActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet) const override
    {
        return startActivity(new CQuirnKeyedJoinFetchActivity(logctx, packet, *this));
    }

private:
    CQuirnKeyedJoinFetchActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &helper)
        : FetchActivityFactory(node, "KEYEDJOIN FETCH ", helperAs<IHVundKeyedJoinArg>(*helper, node.id, node.kind))
    {
        REQUIRE_AS(static_cast<IHVundKeyedJoinArg &>(*helper).diskAccessRequired(), "helper->diskAccessRequired()");
    }
};

} // namespace

AgentActivityCreator *const createQuirnKeyedJoinFetchActivityFactory =
    createFactory<CQuirnKeyedJoinFetchActivityFactory>;
