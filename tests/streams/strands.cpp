/*
 * Sends numbered rows through junctions that split a stream over several strands and join it
 * again, and compares what arrives with lists worked out in plain code. Source hands in the
 * numbers, Strand may sit in the middle and drop or double rows, processed() applies the same rule
 * to the expected list, and readAll() drains the far end. Most tests connect the inputs, read,
 * stop the output and reset from the reading end back to the source.
 */
#include "platform/streams/strands.h"
#include "platform/core/clock.h"
#include "tests/streams/support.h"

#include <algorithm>
#include <thread>

using quirnmem::OwnedRow;

namespace {

// Below zero, so they can't be taken for row numbers, which start at 0; processed() relies on the
// sign to let them through.
constexpr int groupEnd = -1, sectionEnd = -2, failure = -3;

class StrandTest : public HelperTest
{
protected:
    /// Gives the numbers out; the constants above stand for what they say.
    class Source : public CInterfaceOf<IEngineRowStream>
    {
    public:
        Source(StrandTest &test, std::vector<int> values) : test(test), values(std::move(values)) {}
        const void *nextRow() override
        {
            // exchange() gives the value from before: true means that another thread is still
            // inside its own call.
            EXPECT_EQ(inside.exchange(true), false) << "two threads read one input";
            // Clears the flag on each way out, the throw for a failure included; otherwise the
            // next read would be reported as a second thread.
            struct Leave
            {
                ~Leave() { inside = false; }
                std::atomic<bool> &inside;
            } leave{inside};
            if (at >= values.size() && !endless)
                return nullptr;
            int value = endless ? int(at) : values[at];
            // Moves on before a failure is thrown, so a later read goes on behind it: with {1, 2,
            // failure} the third read throws and the fourth returns null.
            ++at;
            if (value == failure)
                throwError(77, "input failed");
            return value == groupEnd     ? nullptr
                   : value == sectionEnd ? queryEndOfSectionMarker()
                                         : test.numberRow(value);
        }
        void stop() override { ++stops; }
        void resetEOF() override {}

        StrandTest &test;
        std::vector<int> values;
        size_t at = 0;
        bool endless = false;
        std::atomic<unsigned> stops{0};
        std::atomic<bool> inside{false};
    };

    /// Drops every third row and doubles every fifth, at an uneven pace.
    class Strand : public CInterfaceOf<IEngineRowStream>
    {
    public:
        Strand(StrandTest &test, IEngineRowStream *input) : test(test), input(input) {}
        const void *nextRow() override
        {
            // The copy of a doubled row goes out before anything new is read, so it directly
            // follows the first: 4, 5, 6, 7 come out as 4, 5, 5, 7.
            if (again)
                return again.detach();
            for (;;) {
                OwnedRow row(input->nextRow());
                if (!row)
                    return nullptr;
                int value = numberOf(row.get());
                if (value % 3 == 0)
                    continue;
                if (value % 5 == 0)
                    again.take(test.numberRow(value));
                if (value % 97 == 0)
                    std::this_thread::yield();
                return row.detach();
            }
        }
        void stop() override
        {
            // A copy not yet handed out would otherwise be the first row of the next run.
            again.clear();
            input->stop();
        }
        void resetEOF() override {}

        StrandTest &test;
        // Borrowed and not released here: the junction that owns this stream has to outlive the
        // strand's reading.
        IEngineRowStream *input;
        OwnedRow again;
    };
    // What the strands should make of the values, worked out without threads: {3, 5, 7, groupEnd}
    // becomes {5, 5, 7, groupEnd}. Negative marks are kept once, whatever they are divisible by.
    static std::vector<int> processed(const std::vector<int> &values)
    {
        std::vector<int> out;
        for (int value : values) {
            if (value < 0 || value % 3)
                out.push_back(value);
            if (value > 0 && value % 3 && value % 5 == 0)
                out.push_back(value);
        }
        return out;
    }
    // Ungrouped, the first null is the end. Grouped, one null closes a group and a second in a row
    // ends the stream, so 1, null, null gives {1, groupEnd}. groupEnded starts as true, so a
    // stream without rows ends at its first null.
    static std::vector<int> readAll(IEngineRowStream *stream, bool isGrouped = false)
    {
        std::vector<int> out;
        bool groupEnded = true;
        for (;;) {
            OwnedRow row(stream->nextRow());
            if (row)
                out.push_back(numberOf(row.get()));
            else if (groupEnded || !isGrouped)
                return out;
            else
                out.push_back(groupEnd);
            groupEnded = !row;
        }
    }
    static std::vector<int> range(int from, int to)
    {
        std::vector<int> out;
        for (int i = from; i < to; ++i)
            out.push_back(i);
        return out;
    }
};

TEST_F(StrandTest, SplitAndJoinedRowsAllArriveOnce)
{
    Owned<Source> source(new Source(*this, range(0, 10000)));
    Owned<IStrandJunction> splitter(createStrandJunction(*manager, 1, 4, 64, false));
    Owned<IStrandJunction> joiner(createStrandJunction(*manager, 4, 1, 16, false));
    splitter->setInputStream(0, source.get());
    for (unsigned i = 0; i < 4; ++i)
        joiner->setInputStream(i, splitter->queryOutputStream(i));
    for (unsigned run = 0; run < 3; ++run) {
        source->at = 0;
        startJunction(splitter.get());
        startJunction(joiner.get());
        std::vector<int> rows = readAll(joiner->queryOutputStream(0));
        // Neither junction is ordered, so the rows may arrive in any sequence; after sorting, lost
        // or doubled ones still show.
        std::sort(rows.begin(), rows.end());
        EXPECT_EQ(rows, source->values);
        joiner->queryOutputStream(0)->stop();
        // The stop at the single output has to reach the source once, not once for each of the
        // four paths between them.
        EXPECT_EQ(source->stops, run + 1);
        resetJunction(joiner.get());
        resetJunction(splitter.get());
    }
}

TEST_F(StrandTest, BranchKeepsTheOrder)
{
    std::vector<int> grouped;
    // Groups of seven, with 4999 alone in the last. At least four of seven successive numbers are
    // not divisible by 3, so the strands never empty a group; an empty one would give two nulls in
    // a row, which readAll() takes for the end.
    for (int i = 1; i < 5000; ++i) {
        grouped.push_back(i);
        if (i % 7 == 0)
            grouped.push_back(groupEnd);
    }
    grouped.push_back(groupEnd);
    // Block size 1 puts a block boundary after each row, blocks of 20 do not line up with the
    // groups of 7, and the last input has no rows at all.
    struct
    {
        std::vector<int> values;
        bool isGrouped;
        unsigned blockSize;
    } cases[] = {{range(1, 20000), false, 32}, {range(1, 500), false, 1}, {grouped, true, 20}, {{}, false, 10}};
    for (auto &c : cases) {
        Owned<Source> source(new Source(*this, c.values));
        Owned<IStrandBranch> branch(createStrandBranch(*manager, 3, c.blockSize, true, c.isGrouped, false, nullptr));
        Owned<IStrandJunction> splitter(branch->getInputJunction()), joiner(branch->getOutputJunction());
        splitter->setInputStream(0, source.get());
        std::vector<Owned<Strand>> strands;
        for (unsigned i = 0; i < 3; ++i) {
            strands.emplace_back(new Strand(*this, splitter->queryOutputStream(i)));
            joiner->setInputStream(i, strands.back().get());
        }
        for (unsigned run = 0; run < 2; ++run) {
            source->at = 0;
            splitter->start();
            joiner->start();
            EXPECT_EQ(readAll(joiner->queryOutputStream(0), c.isGrouped), processed(c.values));
            joiner->queryOutputStream(0)->stop();
            EXPECT_EQ(source->stops, run + 1);
            joiner->reset();
            splitter->reset();
        }
    }
}

TEST_F(StrandTest, SectionsOfSourcesTakeTurns)
{
    auto sections = [](int first, int count) {
        std::vector<int> out;
        for (int section = 0; section < count; ++section) {
            for (int i = 1; i < 50; ++i)
                out.push_back(first + section * 1000 + i);
            out.push_back(sectionEnd);
        }
        return out;
    };
    // Sources of 4, 1 and 3 sections: number / 1000 is the section, / 100 % 10 the source.
    std::vector<std::vector<int>> inputs{sections(0, 4), sections(100, 1), sections(200, 3)};
    // Section by section, each source in turn: 1 to 49, 101 to 149, 201 to 249, then 1001 to 1049
    // and 1201 to 1249, as the second source has run out. The test for value >= 0 is needed
    // because sectionEnd / 1000 is 0 and would pass for section 0.
    std::vector<int> expected;
    for (int section = 0; section < 4; ++section)
        for (int source = 0; source < 3; ++source)
            for (int value : inputs[source])
                if (value >= 0 && value / 1000 == section)
                    expected.push_back(value);

    std::vector<Owned<Source>> sources;
    for (auto &values : inputs)
        sources.emplace_back(new Source(*this, values));

    Owned<IStrandJunction> joiner(createStrandJunction(*manager, 3, 1, 10, true));
    for (unsigned i = 0; i < 3; ++i)
        joiner->setInputStream(i, sources[i].get());
    joiner->start();
    EXPECT_EQ(readAll(joiner->queryOutputStream(0)), expected);
    joiner->queryOutputStream(0)->stop();
    joiner->reset();

    // Here each strand has a source of its own, and the recombiner has to keep the same turns
    // although the strands drop and double rows.
    Owned<IStrandBranch> branch(createStrandBranch(*manager, 3, 10, true, false, true, nullptr));
    Owned<IStrandJunction> reader(branch->getInputJunction()), recombiner(branch->getOutputJunction());
    std::vector<Owned<Strand>> strands;
    for (unsigned i = 0; i < 3; ++i) {
        sources[i]->at = 0;
        reader->setInputStream(i, sources[i].get());
        strands.emplace_back(new Strand(*this, reader->queryOutputStream(i)));
        recombiner->setInputStream(i, strands.back().get());
    }
    reader->start();
    recombiner->start();
    EXPECT_EQ(readAll(recombiner->queryOutputStream(0)), processed(expected));
    recombiner->queryOutputStream(0)->stop();
    recombiner->reset();
    reader->reset();
}

TEST_F(StrandTest, EarlyStopEndsProducersAndReleasesRows)
{
    Owned<Source> source(new Source(*this, {}));
    source->endless = true;
    Owned<IStrandBranch> branch(createStrandBranch(*manager, 4, 8, true, false, false, nullptr));
    Owned<IStrandJunction> splitter(branch->getInputJunction()), joiner(branch->getOutputJunction());
    splitter->setInputStream(0, source.get());
    for (unsigned i = 0; i < 4; ++i)
        joiner->setInputStream(i, splitter->queryOutputStream(i));
    IEngineRowStream *out = joiner->queryOutputStream(0);
    // The source never runs out, so it is the stop below, not a lack of rows, that has to end the
    // producers.
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(numberOf(OwnedRow(out->nextRow()).get()), i);
    out->stop();
    out->stop();
    EXPECT_EQ(source->stops, 1u);
    EXPECT_EQ(out->nextRow(), nullptr);
    // Rows read ahead but never fetched have to be released by the time TearDown() looks for live
    // ones. Repeated resets must do no harm.
    joiner->reset();
    splitter->reset();
    joiner->reset();
}

TEST_F(StrandTest, OneStoppedOutputLeavesItsShareToTheOthers)
{
    Owned<Source> source(new Source(*this, range(0, 100)));
    Owned<IStrandJunction> splitter(createStrandJunction(*manager, 1, 2, 30, false));
    splitter->setInputStream(0, source.get());
    EXPECT_EQ(numberOf(OwnedRow(splitter->queryOutputStream(0)->nextRow()).get()), 0);
    splitter->queryOutputStream(0)->stop();
    EXPECT_EQ(source->stops, 0u);
    // Row 0 went to the first output; the other 99 all have to come here, in order.
    EXPECT_EQ(readAll(splitter->queryOutputStream(1)), range(1, 100));
    splitter->queryOutputStream(1)->stop();
    EXPECT_EQ(source->stops, 1u);
}

TEST_F(StrandTest, InputsFailureReachesTheReaderEachTime)
{
    Owned<Source> good(new Source(*this, {})), bad(new Source(*this, {1, 2, failure}));
    good->endless = true;
    for (bool isOrdered : {false, true}) {
        bad->at = 0;
        Owned<IStrandJunction> joiner(createStrandJunction(*manager, 2, 1, 4, isOrdered));
        joiner->setInputStream(0, good.get());
        joiner->setInputStream(1, bad.get());
        IEngineRowStream *out = joiner->queryOutputStream(0);
        EXPECT_EQ(errorOf([&] { readAll(out); }), "77: input failed");
        // The source does not throw twice, as it returns null once past the failure. The second
        // error has to come from the joiner, which must remember it.
        EXPECT_EQ(errorOf([&] { readAll(out); }), "77: input failed");
        out->stop();
        joiner->reset();
    }
    EXPECT_EQ(good->stops, 2u);
}

TEST_F(StrandTest, CallbacksHearOfEachBlockAndMayEndAStrand)
{
    struct Callback : IOrderedOutputCallback
    {
        // False ends the strand: with wanted at 2 the first block gives 1 < 2 and goes on, the
        // second gives 2 < 2 and stops.
        bool noteEndOfInputChunk() override { return ++chunks < wanted; }
        void noteEndOfInput() override { ++ends; }
        unsigned wanted = 100, chunks = 0, ends = 0;
    } callbacks[2];
    struct Collection : IOrderedCallbackCollection
    {
        IOrderedOutputCallback *queryCallback(unsigned strand) override { return all + strand; }
        Callback *all;
    } collection;
    collection.all = callbacks;
    callbacks[0].wanted = 2;
    Owned<Source> source(new Source(*this, range(0, 100)));
    Owned<IStrandBranch> branch(createStrandBranch(*manager, 2, 10, true, false, false, &collection));
    Owned<IStrandJunction> splitter(branch->getInputJunction()), joiner(branch->getOutputJunction());
    EXPECT_FALSE(joiner);
    splitter->setInputStream(0, source.get());
    // Two blocks of 10, then its callback ends strand 0; the other 80 rows go to strand 1 as eight
    // blocks.
    EXPECT_EQ(readAll(splitter->queryOutputStream(0)), range(0, 20));
    EXPECT_EQ(readAll(splitter->queryOutputStream(1)), range(20, 100));
    EXPECT_EQ(callbacks[1].chunks, 8u);
    EXPECT_EQ(callbacks[0].ends + callbacks[1].ends, 2u);
}

TEST_F(StrandTest, BarrierStopsTheOthersAndThrowsTheFirstFailure)
{
    struct Work : IStrandThreaded
    {
        void threadmain() override
        {
            if (fails)
                throwError(78, "strand failed");
            // Two of the three leave this loop through stopStream() alone; if the barrier did not
            // call it after the failure, waitForStrands() could not see them end.
            while (!stopped)
                sleepMs(1);
        }
        void stopStream() override { stopped = true; }
        bool fails = false;
        std::atomic<bool> stopped{false};
    } work[3];
    work[2].fails = true;
    Owned<IStrandBarrier> barrier(createStrandBarrier());
    for (Work &one : work)
        barrier->startStrand(one);
    EXPECT_EQ(errorOf([&] { barrier->waitForStrands(); }), "78: strand failed");
}

} // namespace
