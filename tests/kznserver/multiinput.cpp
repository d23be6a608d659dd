/*
 * Checks when and how activities start, select and share their inputs. The sources and sinks made
 * here write what happens to them into one shared string through note(), and the tests compare
 * that string with the expected order. It must be cleared before each run, and since a run
 * executes the query twice, it then holds each sequence twice. The n-way tests instead read the
 * selected inputs through a small activity and compare rows.
 */
#include "kzn/kznserver/multiinput.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/activities/framework.h"
#include "tests/kznserver/ids.h"

#include <mutex>

// Activities with several inputs, and sinks that several activities use.

namespace {

// ---- The order of starts -----------------------------------------------------------------------------------------

std::mutex eventLock;
std::string events;

void note(const std::string &event)
{
    // Sinks that run in parallel may note events from different threads, and appending to one
    // string from two threads at once is a data race.
    std::lock_guard<std::mutex> block(eventLock);
    events += event + " ";
}

class NotingSource : public CQuirnServerActivity
{
public:
    NotingSource(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
                 QuirnSourceCharacteristics kind)
        : CQuirnServerActivity(ctx, factory, probeManager), kind(kind)
    {
    }
    const void *nextRow() override { return nullptr; }

protected:
    QuirnSourceCharacteristics getActivityCharacteristics() const override { return kind; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // Noted before the base class starts, so the string has the order in which starts begin.
        note(std::to_string(activityId));
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
    }

private:
    const QuirnSourceCharacteristics kind;
};

struct OrderedFunnel : CVundArgOf<IHVundFunnelArg>
{
    OrderedFunnel() : CVundArgOf(idMeta()) {}
    bool isOrdered() override { return true; }
};

TEST(MultiInput, StartsUrgentInputsFirstAndSlowOnesAtOnce)
{
    using enum QuirnSourceCharacteristics;
    for (bool sequentially : {false, true}) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='inlinetable'/>"
                        "<Activity id='5' kind='funnel' in='1,2,3,4'/><Activity id='6' kind='workunitwrite' in='5'/>");
        graph.options().startInputsSequentially = sequentially;
        // Activity 3 is urgent and has nothing slow before it, so it goes first; 2 is urgent too
        // but has slow dependencies, then comes 1 with its latency, and 4, with nothing special,
        // is last.
        QuirnSourceCharacteristics kinds[] = {hasRowLatency, slowDependencies | urgentStart, urgentStart, none};
        for (unsigned id = 1; id <= 4; ++id)
            graph.activity(id, [kind = kinds[id - 1]](auto... with) { return new NotingSource(with..., kind); });
        graph.helper(5, [] { return new OrderedFunnel; });
        events.clear();
        EXPECT_EQ(graph.run(), "");
        // Asked to start sequentially, the funnel ignores these traits and keeps the order of its
        // inputs.
        EXPECT_EQ(events, sequentially ? "1 2 3 4 1 2 3 4 " : "3 2 1 4 3 2 1 4 ");
    }
}

// ---- Selected inputs ---------------------------------------------------------------------------------------------

struct Range : CVundArgOf<IHVundNWayInputArg>
{
    explicit Range(std::vector<unsigned> numbers) : CVundArgOf(idMeta()), numbers(std::move(numbers)) {}
    void getSelection(VundNumberList &list) override
    {
        // No numbers stands for all inputs, which is why select({}) gives the rows of all three.
        list.isAll = numbers.empty();
        // In bytes: two numbers of four bytes each give 8. The extra byte in the allocation keeps
        // it from being a request for nothing when the list is empty.
        list.length = unsigned(numbers.size() * sizeof(unsigned));
        list.numbers = malloc(list.length + 1);
        std::copy(numbers.begin(), numbers.end(), static_cast<unsigned *>(list.numbers));
    }
    const std::vector<unsigned> numbers;
};

/// Reads the inputs that its own one selects, as n-way activities do.
class SelectionReader : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    const void *nextRow() override
    {
        // `reading` moves on only at a null, so the next call goes on with the stream that gave
        // the last row. An end of group is a null as well, so the selected inputs must have no
        // groups.
        for (; reading < input->numConcreteOutputs(); ++reading)
            if (const void *row = input->queryConcreteOutputStream(reading)->nextRow())
                return row;
        return nullptr;
    }

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // Back to the first selected input for each start, as the query runs more than once. The
        // activity's own input is started before it is asked for the inputs it selects, and these
        // are then started one by one so that nextRow can read them.
        reading = 0;
        CQuirnServerActivity::startInputs(parentExtractSize, parentExtract, paused);
        for (unsigned i = 0; i < input->numConcreteOutputs(); ++i)
            input->queryConcreteInput(i)->start(parentExtractSize, parentExtract, paused);
    }

private:
    unsigned reading = 0;
};

TEST(NWayInput, OffersTheSelectedInputs)
{
    auto select = [](std::vector<unsigned> numbers) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='inlinetable'/>"
                        "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='nwayinput' in='1,2,3'/>"
                        "<Activity id='5' kind='nwaymerge' in='4'/><Activity id='6' kind='workunitwrite' in='5'/>");
        graph.rows(1, idLayout, "1; 10").rows(2, idLayout, "2").rows(3, idLayout, "3; 30");
        graph.helper(4, [=] { return new Range(numbers); });
        graph.activity(5, [](auto... with) { return new SelectionReader(with...); });
        return graph.run();
    };
    EXPECT_EQ(select({}), "1; 10; 2; 3; 30");
    // The order of the selection counts, not that of the graph: input 3 is read to its end before
    // input 1.
    EXPECT_EQ(select({3, 1}), "3; 30; 1; 10");
    EXPECT_EQ(select({1, 1}), "ERROR 1433: Selection list for nway input can not contain duplicates");
    // Numbers go from 1 to the number of inputs, here 3, so both 4 and 0 are refused.
    EXPECT_EQ(select({2, 4}), "ERROR 1433: Index 4 in RANGE selection list is out of range");
    EXPECT_EQ(select({0}), "ERROR 1433: Index 0 in RANGE selection list is out of range");
}

// ---- Sinks -------------------------------------------------------------------------------------------------------

class UsedSink : public CQuirnServerInternalSinkActivity
{
public:
    UsedSink(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
             bool fails)
        : CQuirnServerInternalSinkActivity(ctx, factory, probeManager, 2), fails(fails)
    {
    }
    void onExecute() override
    {
        // Noted before a possible failure, so the string counts attempts and not just successes.
        note("execute");
        if (fails)
            throwError(9, "broken");
    }

private:
    const bool fails;
};

class User : public CQuirnServerInternalSinkActivity
{
public:
    User(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager)
        : CQuirnServerInternalSinkActivity(ctx, factory, probeManager, 0)
    {
    }
    void execute(unsigned parentExtractSize, const byte *parentExtract) override
    {
        // The failure of the sink this one depends on comes out of the base class's execute. It is
        // caught here so that each user leaves its own trace and the query itself still ends
        // without an error.
        try {
            CQuirnServerInternalSinkActivity::execute(parentExtractSize, parentExtract);
        } catch (IException *e) {
            // Takes over the caught reference and releases it at the end of the block.
            Owned<IException> expected(e);
            note("failed:" + std::to_string(e->errorCode()));
        }
    }
    void onExecute() override {}
};

TEST(InternalSink, WorksOnceForAllItsUsers)
{
    for (bool fails : {false, true}) {
        TestGraph graph("<Activity id='1' kind='sideeffect'/><Activity id='2' kind='sideeffect' after='1'/>"
                        "<Activity id='3' kind='sideeffect' after='1:0'/>");
        graph.options().sinkMode = SinkMode::Parallel;
        graph.activity(1, [=](auto... with) { return new UsedSink(with..., fails); });
        for (unsigned id : {2, 3})
            graph.activity(
                id, [](auto... with) { return new User(with...); }, true);
        events.clear();
        EXPECT_EQ(graph.run(), "");
        // Two users wait for one sink, yet \"execute\" must come once in each run. When it fails,
        // both users get error 9 though the work is not tried again. Their notes are alike, so it
        // does not matter which of them comes first.
        std::string once = fails ? "execute failed:9 failed:9 " : "execute ";
        EXPECT_EQ(events, once + once);
    }
}

TEST(InternalSink, OfNoUseStopsItsInput)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='workunitwrite' in='1'/>");
    // The failure would show up in the result if the input were read, so an empty result means
    // that the sink stopped it unread.
    graph.rows(1, idLayout, "1").failure(1, 9, "must not be read");
    graph.activity(2, createQuirnServerNullSinkActivity, true);
    EXPECT_EQ(graph.run(), "");
}

TEST(NullActivity, HasNoRows)
{
    TestGraph graph("<Activity id='1' kind='null'/><Activity id='2' kind='workunitwrite' in='1'/>");
    graph.helper(1, [] { return new CVundArgOf<IHVundArg>(idMeta()); });
    EXPECT_EQ(graph.run(), "");
}

} // namespace
