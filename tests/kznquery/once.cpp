#include "kzn/kzn/errors.h"
#include "kzn/kznplan/logger.h"
#include "platform/runtime/codecontext.h"
#include "tests/kznquery/library.h"

#include <atomic>
#include <thread>

namespace {

std::atomic<unsigned> timesRun;
std::atomic<int> failure;     // 0: none
const IQueryFactory *running; // the query whose values are computed

class OnceProcess : public CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned) override
    {
        ++timesRun;
        if (failure)
            throwError(failure, "no value today");
        ctx->queryCodeContext()->executeGraph("build", false, 0, nullptr);
        ctx->queryCodeContext()->setResultInt("answer", unsigned(ResultSequenceOnce), 42, 8);
        StringContextLogger logctx;
        running->queryOnceContext(logctx); // its own code reads what it has written
    }
};

class Once : public testing::Test
{
protected:
    Once()
    {
        library.process([]() -> IOxtProcess * { return new OnceProcess; });
        library.helper(2, makePlainHelper).helper(4, makePlainHelper);
        package.files = {{"towns", 1}, {"people", 1}};
        timesRun = 0;
        load();
    }
    void load()
    {
        query.take(createServerQueryFactory("sales", library.load(), package.query(), nullptr, false, false));
        running = query.get();
    }
    std::string read() const
    {
        std::string value;
        std::string error = errorOf([&] {
            StringContextLogger logctx;
            const char *text = query->queryOnceContext(logctx).queryText("answer");
            value = text ? text : "none";
        });
        return error + value;
    }

    TestLibrary library{"liboncevalues.so", R"(<Workflow><Item wfid='1' mode='once'/></Workflow>
        <Graph name='build'><Subgraph id='1'><Activity id='2' kind='null' _fileName='towns'/></Subgraph></Graph>
        <Graph name='answer'><Subgraph id='3'><Activity id='4' kind='null' _fileName='people'/></Subgraph></Graph>
        )"};
    TestPackage package;
    Owned<IQueryFactory> query;
};

} // namespace

TEST_F(Once, ValuesAreComputedOnceForAllThreads)
{
    failure = 0;
    std::string values[4];
    std::vector<std::thread> threads;
    for (std::string &value : values)
        threads.emplace_back([&] { value = read(); });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_THAT(values, testing::Each(std::string("42")));
    EXPECT_EQ(timesRun, 1u);
}

TEST_F(Once, ValuesStayUntilTheirOwnFilesChange)
{
    failure = 0;
    EXPECT_EQ(read(), "42");
    const Owned<IQueryFactory> first = std::move(query);
    package.files["people"] = 2;
    load();
    EXPECT_NE(query.get(), first.get());
    EXPECT_EQ(read(), "42");
    EXPECT_EQ(timesRun, 1u);
    package.files["towns"] = 2;
    load();
    EXPECT_EQ(read(), "42");
    EXPECT_EQ(timesRun, 2u);
}

TEST_F(Once, AFailureIsKeptAndSuspendsAPreloadedQuery)
{
    failure = 99;
    std::string error = read();
    EXPECT_THAT(error, testing::HasSubstr("no value today"));
    EXPECT_EQ(read(), error);
    EXPECT_EQ(timesRun, 1u);
    query->preloadOnce();
    EXPECT_THAT(errorOf([&] { query->checkSuspended(); }),
                testing::StartsWith("1402: Query sales is suspended because no value today"));
}

TEST_F(Once, AFailureOfABusyMachineIsNotKept)
{
    failure = errorTimeLimit;
    EXPECT_THAT(read(), testing::StartsWith("1407: "));
    failure = 0;
    EXPECT_EQ(read(), "42");
}
