#include "platform/runtime/contextbases.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/runtime.h"
#include "platform/runtime/textwriters.h"
#include "support.h"
#include "tests/kit/globalcontext.h"

// The query library of the introduction: what authors write has to compile and run as it stands.
static Owned<IOutputMetaData> people(createRecordMeta("unsigned4 id; string name; real8 score"));
struct People : CVundArgOf<IHVundInlineTableArg>
{
    People() : CVundArgOf(people.get()) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return RtlRowWriter(out, *people->queryTypeInfo()).put(i).put("n" + std::to_string(i)).put(i * 1.5).finish();
    }
};
struct ByScore : CVundArgOf<IHVundSortArg>
{
    RtlFieldOrder order{*people->queryTypeInfo(), "-score, name"};
    ByScore() : CVundArgOf(people.get()) {}
    ICompare *queryRowCompare() override { return &order; }
};
struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
{
    Result() : CVundArgOf(people.get()) {}
    int getSequence() override { return 0; }
};
QUIRN_HELPER(2, People)
QUIRN_HELPER(3, ByScore)
QUIRN_HELPER(4, Result)
QUIRN_PROCESS("graph1", "graph2")

TEST_F(RowTest, HandWrittenHelpersWork)
{
    Owned<IHVundArg> table(fAc2()), sort(fAc3()), result(fAc4());
    auto &people2 = helperAs<IHVundInlineTableArg>(*table, 2, VAKinlinetable);
    std::vector<quirnmem::OwnedRow> rows;
    for (uint64_t i = 0; i < people2.getRowCount(); i++) {
        RtlDynamicRowBuilder builder(&allocatorOf(people.get()));
        rows.emplace_back(builder.finish(people2.buildRow(builder, i)));
    }
    ICompare &order = *helperAs<IHVundSortArg>(*sort, 3, VAKsort).queryRowCompare();
    EXPECT_GT(order.docompare(rows[0].get(), rows[1].get()), 0);
    CommonXmlWriter xml(XWFnoindent);
    helperAs<IHVundWorkUnitWriteArg>(*result, 4, VAKworkunitwrite)
        .serializeXml(static_cast<const byte *>(rows[1].get()), xml);
    EXPECT_STREQ(xml.str(), "<id>1</id><name>n1</name><score>1.5</score>");
}

TEST(Helpers, KindsAndInterfacesMatch)
{
    Owned<IHVundArg> table(fAc2());
    EXPECT_TRUE(helperServesKind(*table, VAKinlinetable));
    EXPECT_TRUE(helperServesKind(*table, VAKnull));
    EXPECT_FALSE(helperServesKind(*table, VAKsort));
    EXPECT_EQ(errorOf([&] { helperAs<IHVundSortArg>(*table, 7, VAKsort); }),
              "3106: Activity 7 (sort) has a helper for another kind of activity");

    // A spilled CSV read keeps its node's kind.
    struct Spilled : CVundArgOf<IHVundDiskReadArg>
    {
    };
    Owned<IHVundArg> spilled(new Spilled);
    EXPECT_TRUE(helperServesKind(*spilled, VAKcsvread));
    EXPECT_FALSE(helperServesKind(*spilled, VAKdiskcount));
}

TEST(Helpers, MissingOperationsSaySo)
{
    CVundArgOf<IHVundDiskReadArg> *read = new CVundArgOf<IHVundDiskReadArg>;
    Owned<IHVundArg> keeper(read);
    EXPECT_EQ(
        errorOf([&] { read->getFileName(); }),
        "3101: The helper lacks the function getFileName. Write it with the parameters that it has in the interface");
    EXPECT_EQ(errorOf([&] { read->onLimitExceeded(); }), "3108: Row limit exceeded");
    MemoryBuffer buffer;
    RtlBufferRowBuilder builder(buffer);
    EXPECT_TRUE(errorOf([&] { read->transform(builder, ""); }).starts_with("1413:"));
    EXPECT_EQ(read->getDiskFormatCrc(), 0u);
}

TEST(Helpers, BeginAsZerosInEachRequest)
{
    struct Counter : CVundArgOf<IHVundFilterArg>
    {
        unsigned seen; // without a first value
    };
    for (int request = 0; request < 3; ++request) {
        const Owned<Counter> helper(new Counter); // in the memory of the one before
        EXPECT_EQ(helper->seen, 0u);
        helper->seen = 7;
    }
}

TEST(CodeContext, IsForwardedOrRefused)
{
    struct Context : CRefusingCodeContext
    {
        std::string executed;
        void executeGraph(const char *name, bool, unsigned, const void *) override { executed += name; }
        unsigned getWorkflowId() const override { return 1; }
        unsigned getElapsedMs() const override { return 5; }
    } context;
    struct Global : PlainGlobalContext
    {
        ICodeContext *context;
        ICodeContext *queryCodeContext() override { return context; }
        bool isResult(const char *, unsigned) override { return true; }
    } global;
    global.context = &context;
    GlobalCodeContextExtra item(&global, 42);
    EXPECT_TRUE(item.isResult("", 0));
    EXPECT_EQ(item.queryCodeContext()->getWorkflowId(), 42u);
    EXPECT_EQ(item.queryCodeContext()->getElapsedMs(), 5u);

    Owned<IOxtProcess> process(createProcess());
    process->perform(&item, 0);
    EXPECT_EQ(context.executed, "graph1graph2");
    EXPECT_EQ(errorOf([&] { item.queryCodeContext()->getWuid(); }), "1413: Unexpected call to getWuid");
    IndirectCodeContext unset;
    EXPECT_EQ(errorOf([&] { unset.getOS(); }),
              "1413: getOS needs a request. The constructor of a helper has none: call it in onStart or later");
}
