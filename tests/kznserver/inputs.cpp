#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznserver/inputadaptors.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"
#include "tests/kit/context.h"
#include "tests/kznserver/ids.h"

#include <set>

namespace {

/// Has a stream for each of some row arrays.
class StrandedInput : public CPseudoQuirnInput
{
public:
    explicit StrandedInput(std::vector<quirnmem::RowArray> &strands)
    {
        for (quirnmem::RowArray &rows : strands) {
            auto *strand = new CPointerArrayQuirnInput;
            strand->init(unsigned(rows.length()), rows.begin());
            streams.append(strand);
        }
    }
    const void *nextRow() override { return nullptr; }
    IStrandJunction *getOutputStreams(IQuirnAgentContext *, unsigned, UnownedArrayOf<IEngineRowStream> &to,
                                      const StrandOptions *, bool, IOrderedCallbackCollection *) override
    {
        for (CPointerArrayQuirnInput *strand : streams)
            to.append(strand);
        return nullptr;
    }

private:
    IArrayOf<CPointerArrayQuirnInput> streams;
};

struct Inputs : testing::Test
{
    void parse(quirnmem::RowArray &rows, const char *text) { parseRows(rows, *allocator, text); }
    std::string next(IEngineRowStream &stream)
    {
        quirnmem::OwnedRow row(stream.nextRow());
        std::string text;
        if (row)
            appendRow(text, *meta, row.get());
        return row ? text : "null";
    }

    QueryOptions options;
    TestContext context{options};
    Owned<IOutputMetaData> meta{createTestMeta("unsigned4 id", "")};
    Owned<IEngineRowAllocator> allocator{context.getRowAllocatorEx(meta.get(), 1, 0)};
};

TEST_F(Inputs, JoinStrandsForAConsumerOfOneStream)
{
    options.strandBlockSize = 16;
    for (unsigned numStrands : {1, 3}) {
        std::vector<quirnmem::RowArray> strands(numStrands);
        std::multiset<std::string> expected, got;
        for (unsigned i = 0; i < numStrands; ++i)
            for (unsigned row = 0; row < 100; ++row) {
                parse(strands[i], std::to_string(i * 100 + row).c_str());
                expected.insert(std::to_string(i * 100 + row));
            }
        Owned<StrandedInput> input(new StrandedInput(strands));
        Owned<IStrandJunction> junction;
        IEngineRowStream *stream = connectSingleStream(&context, input.get(), 0, junction, true);
        EXPECT_EQ(bool(junction), numStrands > 1);
        startJunction(junction.get());
        for (std::string row = next(*stream); row != "null"; row = next(*stream))
            got.insert(row);
        resetJunction(junction.get());
        EXPECT_EQ(got, expected);

        std::string failure;
        try {
            connectSingleStream(&context, input.get(), 0, true);
        } catch (IException *e) {
            Owned<IException> dropped(e);
            failure = "refused";
        }
        EXPECT_EQ(failure, numStrands > 1 ? "refused" : "") << "where no junction can be kept";
    }
}

TEST_F(Inputs, OfAnArrayKeepItsGroups)
{
    quirnmem::RowArray rows;
    parse(rows, "1; 2 | 3");
    Owned<CPointerArrayQuirnInput> input(new CPointerArrayQuirnInput);
    input->init(unsigned(rows.length()), rows.begin());
    for (const char *expected : {"1", "2", "null", "3", "null", "null"})
        EXPECT_EQ(next(*input), expected);
}

} // namespace

namespace {

template <class I, class... Others> IHVundArg *makeSilent() { return new CVundArgOf<I>(idMeta()); }

} // namespace

/// With helpers that do nothing of their own. What cannot run is refused.
TEST(Kinds, RunOrAreRefusedWhateverTheirInputs)
{
#define SILENT_HELPER(name, inputs, rows, groups, ...) {#name, makeSilent<__VA_ARGS__>},
    const struct
    {
        const char *kind;
        IHVundArg *(*makeHelper)();
    } kinds[] = {ACTIVITY_KINDS(SILENT_HELPER)};
#undef SILENT_HELPER
    unsigned numKinds = 0;
    for (const auto &one : kinds) {
        const VundActivityKind kind = findActivityKind(one.kind);
        if (kind == VAKremotegraph) // needs agents
            continue;
        for (unsigned numInputs = 0; numInputs <= 2; ++numInputs) {
            const char *const in[] = {"", "in='1'", "in='1,2'"};
            const std::string sources = "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>";
            for (const char *reader : {"", "<Activity id='4' kind='workunitwrite' in='3'/>"}) {
                SCOPED_TRACE(std::string(one.kind) + " " + in[numInputs] + reader);
                TestGraph graph(
                    (sources + "<Activity id='3' kind='" + one.kind + "' " + in[numInputs] + "/>" + reader).c_str());
                graph.rows(1, idLayout, "1; 2").rows(2, idLayout, "1; 3").helper(3, one.makeHelper);
                const std::string outcome = graph.run();
                EXPECT_TRUE(numInputs >= countNeededInputs(kind) || outcome.find("ERROR") == 0) << outcome;
            }
        }
        ++numKinds;
    }
    EXPECT_GT(numKinds, 150u);
}
