/*
 * Tests activities whose helper does the work with code of its own: one that gives rows, with or
 * without inputs, and one that consumes them. The input streams reach the helper through setInput;
 * it is then asked for an output stream or told to execute, and pulls the rows itself. The total
 * of the consuming helper lives in the test, so it outlasts the helper and adds up over both runs
 * of a graph.
 */
#include "platform/core/error.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/call.h"
#include "tests/kznserver/ids.h"

namespace {

struct Embedded : CVundArgOf<IHVundExternalArg>
{
    using CVundArgOf::CVundArgOf;
    void setInput(unsigned index, IRowStream *stream) override
    {
        // The maximum keeps entries with a higher index if the inputs are not set in ascending
        // order. The streams are plain pointers, which the helper does not release.
        inputs.resize(std::max<size_t>(inputs.size(), index + 1));
        inputs[index] = stream;
    }
    std::vector<IRowStream *> inputs;
};

/// The rows of its inputs, one after another; without any it gives 1.
struct Appender : Embedded
{
    using Embedded::Embedded;
    IRowStream *createOutput(IVundActivityContext *place) override
    {
        // One slave times one strand is 1, and both places are 0: the output is asked for once,
        // not once for each part.
        EXPECT_FALSE(place->isLocal());
        EXPECT_EQ(place->numSlaves() * place->numStrands(), 1u);
        EXPECT_EQ(place->querySlave() + place->queryStrand(), 0u);
        struct Rows : CInterfaceOf<IRowStream>
        {
            Rows(Appender &helper, ICodeContext *ctx) : helper(helper), ctx(ctx) {}
            const void *nextRow() override
            {
                if (helper.inputs.empty())
                    return std::exchange(given, true) ? nullptr : make(1);
                // An input that has ended is left behind for good, as next outlives the call. Its
                // null is not passed on, since a null would end the whole output too early.
                for (; next < helper.inputs.size(); ++next)
                    if (const void *row = helper.inputs[next]->nextRow())
                        return row;
                return nullptr;
            }
            const void *make(unsigned id)
            {
                Owned<IEngineRowAllocator> allocator(ctx->getRowAllocator(idMeta(), 2));
                RtlDynamicRowBuilder builder(allocator.get());
                return builder.finish(writeId(builder, id));
            }
            void stop() override {}
            Appender &helper;
            ICodeContext *ctx;
            size_t next = 0;
            bool given = false;
        };
        return new Rows(*this, ctx);
    }
};

struct Summer : Embedded
{
    explicit Summer(std::atomic<unsigned> &sum) : sum(sum) {}
    void execute(IVundActivityContext *) override
    {
        while (quirnmem::OwnedRow row{inputs.at(0)->nextRow()})
            sum += idOf(row.get());
        if (sum >= 100)
            throwError(44, "too much");
    }
    std::atomic<unsigned> &sum;
};

TEST(External, GivesAndTurnsRows)
{
    auto make = [] { return new Appender(idMeta()); };
    EXPECT_EQ(runActivity(VAKexternalsource, make, {}), "1");
    EXPECT_EQ(runActivity(VAKexternalprocess, make, {{idLayout, "1; 2"}, {idLayout, "3"}}), "1; 2; 3");
}

TEST(External, SinksRunOnceForAllWhoDependOnThem)
{
    auto run = [](const char *rows, unsigned &sum) {
        std::atomic<unsigned> total{0};
        TestGraph graph(
            "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='externalsink' in='1' _internal='1'/>"
            "<Activity id='3' kind='inlinetable' after='2'/><Activity id='4' kind='inlinetable' after='2'/>"
            "<Activity id='5' kind='workunitwrite' in='3'/><Activity id='6' kind='workunitwrite' in='4'/>");
        graph.rows(1, idLayout, rows).rows(3, idLayout, "7").rows(4, idLayout, "8");
        graph.helper(2, [&] { return new Summer(total); });
        std::string outcome = graph.run();
        sum = total;
        return outcome;
    };
    unsigned sum;
    EXPECT_EQ(run("1; 2; 3", sum), "7 / 8");
    // A run adds 1 + 2 + 3 = 6. Two activities depend on the sink, so a sum of 24 would mean that
    // it ran once for each of them.
    EXPECT_EQ(sum, 12u) << "in two runs";
    EXPECT_EQ(run("100", sum), "ERROR 44: too much (in externalsink 2)");
}

} // namespace
