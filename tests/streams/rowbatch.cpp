/*
 * Fills batches from streams that give a single row per call and checks when the filling ends. A
 * quick stream can fill a batch up to its limit, while a slow one leaves it with its first row.
 * Reading an endless stream to its end comes back only through the error of the abort check.
 */
#include "platform/streams/rowbatch.h"
#include "tests/streams/support.h"

namespace {

/// An endless stream that has no way of its own to return several rows.
class SingleRows : public CInterfaceOf<IEngineRowStream>
{
public:
    explicit SingleRows(std::function<const void *()> next) : next(std::move(next)) {}
    const void *nextRow() override { return next(); }
    void stop() override {}
    void resetEOF() override {}

private:
    const std::function<const void *()> next;
};

class Batches : public HelperTest
{
protected:
    SingleRows quick{[this] { return numberRow(1); }};
    // Gives its row only once currentMoment has changed since the call began.
    SingleRows slow{[this] {
        for (const unsigned begun = currentMoment; begun == currentMoment;)
            awaitNextMoment();
        return numberRow(1);
    }};
};

TEST_F(Batches, HaveSeveralRowsUnlessTheyAreSlow)
{
    RowBatch batch;
    unsigned most = 0;
    for (int tries = 0; tries < 100 && most < 5; ++tries) { // a moment may end at any time
        batch.fill(quick, {.most = 5});
        most = std::max(most, batch.countRows());
    }
    EXPECT_EQ(most, 5u);
    batch.fill(slow, {.most = 5});
    EXPECT_EQ(batch.countRows(), 1u);
}

TEST_F(Batches, EndWithTheirRun)
{
    struct : IRunCheck
    {
        void checkAbort() override { throwError(9, "time is up"); }
    } ended;
    const RunScope scope(&ended);
    for (SingleRows *rows : {&quick, &slow})
        EXPECT_EQ(codeOf([&] { RowCollector().readAll(*rows, false); }), 9);
}

} // namespace
