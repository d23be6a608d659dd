#include "kzn/kznplan/serverfactory.h"
#include "kzn/kznserver/activities.h"
#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/result.h"
#include "tests/kznactivities/support.h"

namespace {

constexpr char tableLayout[] = "unsigned4 id; string name";
uint64_t remoteLimit;

struct Remote : CVundArgOf<IHVundRemoteArg>
{
    Remote() : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(tableLayout))) {}
    void buildParentExtract(rtlRowBuilder &out) override { out.appendValue(uint32_t(3)); }
    uint64_t getRowLimit() override { return remoteLimit; }
};

/// As many rows as the extract says.
struct Table : CVundArgOf<IHVundInlineTableArg>
{
    Table() : CVundArgOf(Owned<IOutputMetaData>(createRecordMeta(tableLayout))) {}
    uint64_t getRowCount() override { return extractValue<uint32_t>(0); }
    size32_t buildRow(ARowBuilder &out, uint64_t row) override
    {
        RtlRowWriter writer(out, *queryOutputMeta()->queryTypeInfo());
        writer.put(std::to_string(row)).put("x");
        return writer.finish();
    }
};

struct Output : CVundSinkArgOf<IHVundLocalResultWriteArg>
{
    unsigned querySequence() override { return 0; }
};

} // namespace

TEST_F(AgentActivities, RunGraphsOfServerActivities)
{
    Owned<IAgentActivityFactory> factory = createFactory(
        VAKremotegraph, make<Remote>, "<att name='_remoteSubGraph' value='5'/><att name='_graphId' value='5'/>");
    auto *child = new ActivityArray;
    auto add = [&](unsigned id, VundActivityKind kind, HelperFactory helper) {
        IQuirnServerActivityFactory *activity = findServerActivity(kind)({id, 5, kind, *query, helper, *tree});
        child->append(activity);
        return activity;
    };
    add(8, VAKinlinetable, make<Table>);
    add(9, VAKlocalresultwrite, make<Output>)->setInput(0, 0, 0);
    factory->addChildQuery(5, child);

    Owned<IHVundArg> format(make<Remote>());
    for (auto [most, expected] : {std::pair(3, "0,x; 1,x; 2,x"), std::pair(2, "LIMIT")}) {
        remoteLimit = uint64_t(most);
        Owned<IMessageResult> reply;
        ASSERT_EQ(errorOf([&] { reply = serve(*factory, ""); }), "");
        ASSERT_TRUE(reply);
        EXPECT_EQ(describe(*reply, *format->queryOutputMeta()), expected);
    }
}
