#include "kzn/kznserver/readahead.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/inputadaptors.h"
#include "platform/rowmem/row.h"
#include "tests/kznserver/ids.h"

namespace {

// ---- The puller --------------------------------------------------------------------------------------------------

/// Rows by the digits of a text, with "|" for a null and "!" for a failure.
class Digits : public CPseudoQuirnInput
{
public:
    explicit Digits(const char *text) : text(text) {}
    const void *nextRow() override
    {
        if (!*next || *next++ == '|')
            return nullptr;
        if (next[-1] == '!')
            throwError(77, "broken");
        void *row = manager->allocate(1, 0);
        *static_cast<char *>(row) = next[-1];
        return row;
    }
    void start(unsigned, const byte *, bool) override { next = text; }
    IOutputMetaData *queryOutputMeta() const override { return idMeta("|"); }

private:
    const char *const text;
    const char *next = text;
    Owned<quirnmem::IRowManager> manager{quirnmem::createRowManager()};
};

class SingleDigits : public Digits
{
    using Digits::Digits;
    void nextBatch(RowBatch &batch, const RowDemand &) override
    {
        batch.addFrom(1, [this] { return nextRow(); });
    }
};

class Receiver : public IRecordPullerCallback
{
public:
    void processRow(const void *takenRow) override
    {
        events += *static_cast<const char *>(takenRow);
        quirnmem::releaseRow(takenRow);
    }
    void processEOG() override { events += '|'; }
    void processGroup(const ConstPointerArray &takenRows, bool) override
    {
        events += '(';
        for (const void *row : takenRows)
            processRow(row);
        events += ')';
    }
    void processDone() override { events += '.'; }
    bool fireException(IException *e) override
    {
        StringBuffer text;
        events += e->errorMessage(text).text();
        return true;
    }
    std::string events;
};

TEST(RecordPuller, PullsWhatItIsAskedFor)
{
    constexpr bool grouped = true, paused = true, noThread = true;
    struct Case
    {
        bool groupAtOnce, paused, noThread;
        unsigned preload;
        const char *expected;
    };
    for (const Case &c :
         {Case{!grouped, !paused, noThread, 3, "12|"}, Case{!grouped, !paused, noThread, 99, "12|34|."},
          Case{grouped, !paused, noThread, 3, "(12)(34)"}, Case{grouped, !paused, noThread, 2, "(12)"},
          Case{grouped, paused, noThread, 3, ""}, Case{grouped, !paused, noThread, 0, ""},
          Case{grouped, !paused, !noThread, 1, "(12)(34)."}, Case{!grouped, paused, !noThread, 0, "12|34|."}}) {
        Owned<Digits> input(new Digits("12|34|"));
        Receiver receiver;
        Owned<RecordPullerThread> puller(new RecordPullerThread(c.groupAtOnce));
        puller->setInput(&receiver, 0, input.get());
        puller->connectInputStreams(nullptr, true);
        for (unsigned run = 0; run < 2; ++run) {
            receiver.events.clear();
            puller->start(0, nullptr, c.paused, c.preload, c.noThread, nullptr);
            if (!c.noThread)
                puller->expect(0, allRows);
            puller->join();
            EXPECT_EQ(receiver.events, c.expected);
            puller->stop();
            puller->reset();
        }
    }
}

TEST(RecordPuller, GetsTheSameInBatches)
{
    auto pullTwice = [](Digits &input, unsigned items) {
        Receiver receiver;
        Owned<RecordPullerThread> puller(new RecordPullerThread(false));
        puller->setInput(&receiver, 0, &input);
        puller->connectInputStreams(nullptr, true);
        puller->start(0, nullptr, false, items, true, nullptr);
        try {
            puller->pullRecords(items);
        } catch (IException *e) {
            receiver.fireException(Owned<IException>(e).get());
        }
        puller->stop();
        return receiver.events;
    };
    for (const char *text : {"12|34|", "12|3!4|", "1234!", "!12"})
        for (unsigned items = 1; items < 9; ++items) {
            Owned<Digits> single(new SingleDigits(text)), batches(new Digits(text));
            EXPECT_EQ(pullTwice(*batches, items), pullTwice(*single, items)) << text << " by " << items;
        }
}

TEST(RecordPuller, DoesNotReadOnAfterAFailure)
{
    for (const auto &[text, expected] : {std::pair{"1!23", "1broken"}, {"123!45", "123broken"}}) {
        Owned<Digits> input(new Digits(text));
        Receiver receiver;
        Owned<RecordPullerThread> puller(new RecordPullerThread(false));
        puller->setInput(&receiver, 0, input.get());
        puller->connectInputStreams(nullptr, true);
        constexpr bool noThread = true;
        puller->start(0, nullptr, false, 2, noThread, nullptr);
        for (unsigned taken = 0; taken < 3; ++taken)
            puller->expect(taken, 2);
        EXPECT_EQ(receiver.events, expected);
        puller->stop();
    }
}

// ---- Reading ahead -----------------------------------------------------------------------------------------------

/// Passes so many rows of its input on, which another thread reads.
class AheadReader : public CQuirnServerActivity
{
public:
    AheadReader(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                unsigned limit)
        : CQuirnServerActivity(ctx, factory, probeManager), ahead(new CQuirnServerReadAheadInput(ctx, 1)), limit(limit)
    {
    }
    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override
    {
        ahead->setInput(newSourceIdx, borrowed);
        CQuirnServerActivity::setInput(idx, 0, ahead.get());
    }
    IOutputMetaData *queryOutputMeta() const override { return input->queryOutputMeta(); }
    const void *nextRow() override
    {
        const void *row = taken < limit ? inputStream->nextRow() : nullptr;
        taken += row != nullptr;
        return row;
    }
    void reset() override
    {
        taken = 0;
        CQuirnServerActivity::reset();
    }

private:
    const Owned<CQuirnServerReadAheadInput> ahead;
    const unsigned limit;
    unsigned taken = 0;
};

std::string readAhead(const char *rows, unsigned limit, bool fails = false, unsigned *numRead = nullptr)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sort' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>");
    graph.rows(1, idLayout, rows).activity(2, [=](auto... with) { return new AheadReader(with..., limit); });
    if (fails)
        graph.failure(1, 9, "broken");
    const std::string outcome = graph.run(), &figures = graph.statistics(), name = "a1:NumRowsProcessed=";
    if (numRead && figures.find(name) != figures.npos)
        *numRead = unsigned(atoi(figures.c_str() + figures.find(name) + name.size())) / 2; // of two runs
    return outcome;
}

TEST(ReadAhead, GivesTheSameRows)
{
    const std::string many = listIds(1, 5000);
    EXPECT_EQ(readAhead(many.c_str(), NotFound), many);
    EXPECT_EQ(readAhead("1; 2 | 3 | 4; 5", NotFound), "1; 2 | 3 | 4; 5");
    EXPECT_EQ(readAhead("", NotFound), "");
    EXPECT_EQ(readAhead(many.c_str(), 3), "1; 2; 3"); // the puller waits for space when it is stopped
    EXPECT_EQ(readAhead(many.c_str(), 0), "");
    EXPECT_EQ(readAhead("1", NotFound, true), "ERROR 9: broken");
}

TEST(ReadAhead, ReadsHardlyMoreThanIsWanted)
{
    for (unsigned wanted : {3u, 100u}) {
        unsigned numRead = 0;
        EXPECT_EQ(readAhead(listIds(1, 5000).c_str(), wanted, false, &numRead), listIds(1, wanted));
        EXPECT_GE(numRead, wanted);
        EXPECT_LE(numRead, 3 * wanted + 10);
    }
}

TEST(ReadAhead, EndsItsThreadWhenItIsDropped)
{
    // A graph that fails may go without a stop
    TestGraph graph("<Activity id='1' kind='inlinetable'/>");
    bool ran = false;
    graph.activity(
        1,
        [&](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probes) {
            Owned<Digits> input(new Digits("123456789|1|2|3"));
            Owned<CQuirnServerReadAheadInput> ahead(new CQuirnServerReadAheadInput(ctx, 0));
            ahead->setInput(0, input.get());
            UnownedArrayOf<IEngineRowStream> streams;
            ahead->getOutputStreams(ctx, 0, streams, nullptr, true, nullptr);
            ahead->start(0, nullptr, false);
            quirnmem::OwnedRow first(ahead->nextRow());
            ran = true;
            return new AheadReader(ctx, factory, probes, 0);
        },
        false);
    EXPECT_EQ(graph.run(), "");
    EXPECT_TRUE(ran);
}

} // namespace
