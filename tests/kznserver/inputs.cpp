#include "kzn/kznplan/serveractivity.h"
#include "kzn/kznserver/inputadaptors.h"
#include "tests/kit/context.h"
#include "tests/kit/rows.h"

#include <gtest/gtest.h>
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
