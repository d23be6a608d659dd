/*
 * Tests how activities of a graph hand rows to each other through numbered results instead of
 * direct links. A test describes its graph as text, attaches rows and helpers by activity number,
 * runs it and checks the text that comes out, which holds rows or an error. Writer and reader meet
 * through the sequence number that their helpers return, and `after` puts the reader behind the
 * writer. Two activities defined here take the place of standard ones: one looks rows up in a
 * dictionary result, the other feeds a child graph and reads its output directly.
 */
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/order.h"
#include "tests/kznserver/ids.h"

namespace {

struct Read : CVundArgOf<IHVundLocalResultReadArg>
{
    explicit Read(unsigned sequence) : CVundArgOf(idMeta()), sequence(sequence) {}
    unsigned querySequence() override { return sequence; }
    const unsigned sequence;
};

struct Write : CVundArgOf<IHVundLocalResultWriteArg>
{
    explicit Write(unsigned sequence) : sequence(sequence) {}
    unsigned querySequence() override { return sequence; }
    const unsigned sequence;
};

TEST(LocalResult, IsReadAfterItWasWritten)
{
    // Activity 2 fills result 5. Number 6 lies beyond it and counts as not calculated yet, while 4
    // lies below it but was left unset, so the two mistakes give different messages.
    auto store = [](const char *rows, unsigned readSequence) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/>"
                        "<Activity id='2' kind='localresultwrite' in='1' _globalUsageCount='1'/>"
                        "<Activity id='3' kind='localresultread' after='2'/>"
                        "<Activity id='4' kind='workunitwrite' in='3'/>");
        graph.rows(1, idLayout, rows);
        graph.helper(2, [] { return new Write(5); }).helper(3, [=] { return new Read(readSequence); });
        return graph.run();
    };
    EXPECT_EQ(store("1; 2; 3", 5), "1; 2; 3");
    EXPECT_EQ(store("", 5), "");
    EXPECT_EQ(store("1", 6), "ERROR 1436: Error reading graph result 6 before it is calculated");
    EXPECT_EQ(store("1", 4), "ERROR 1436: Internal Error: Reading uninitialised graph result");
}

TEST(LocalResult, StreamReadersNeedAStream)
{
    TestGraph graph("<Activity id='1' kind='localstreamread'/><Activity id='2' kind='workunitwrite' in='1'/>");
    graph.helper(1, [] { return new Read(7); });
    // `find` gives 0 only if the text begins with the error; rows in front of it would fail the
    // test.
    EXPECT_EQ(graph.run().find("ERROR"), 0u);
}

// ---- Dictionaries ------------------------------------------------------------------------------------------------

struct WriteDictionary : CVundArgOf<IHVundDictionaryResultWriteArg>, IHVundHashLookupInfo
{
    unsigned querySequence() override { return 0; }
    IHVundHashLookupInfo *queryHashLookupInfo() override { return this; }
    // Hash and comparison share one order on `id`, so rows that compare equal also hash alike.
    // With different fields, a lookup could miss a row that is in the table.
    IHash *queryKeyHash() override { return &order; }
    ICompare *queryKeyCompare() override { return &order; }
    RtlFieldOrder order{*idMeta()->queryTypeInfo(), "id"};
};

/// Looks each row of its input up, and passes the found ones on.
class Lookup : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    const void *nextRow() override
    {
        unsigned slots = 0;
        const byte **table = nullptr;
        // Sequence 0 is the one that WriteDictionary names. The table is fetched in each call and
        // released before returning, so the activity holds no reference to it between rows.
        queryCodeContext()->resolveLocalQuery(0)->getDictionaryResult(slots, table, 0);
        const void *row = inputStream->nextRow();
        WriteDictionary keys;
        // A row without a match is released here because nobody else will get it; a match goes to
        // the caller, still owned. A null row ends the search and is returned as the end.
        while (row && !rtlFindInDictionary(keys, slots, table, row)) {
            quirnmem::releaseRow(row);
            row = inputStream->nextRow();
        }
        rtlReleaseRowset(slots, table);
        return row;
    }
};

TEST(LocalResult, CanBeADictionary)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='dictionaryresultwrite' in='1' "
                    "_globalUsageCount='1'/><Activity id='3' kind='inlinetable'/>"
                    "<Activity id='4' kind='sort' in='3' after='2'/><Activity id='5' kind='workunitwrite' in='4'/>");
    // The 5 is in the dictionary twice but is passed on once, and the output keeps the order of
    // the lookups: 1 and 6 drop out, which leaves 5, 9, 7.
    graph.rows(1, idLayout, "5; 7 | 5 | 9").rows(3, idLayout, "1; 5; 6; 9; 7");
    graph.helper(2, [] { return new WriteDictionary; });
    graph.activity(4, [](auto... with) { return new Lookup(with...); });
    EXPECT_EQ(graph.run(), "5; 9; 7");
}

// ---- As inputs and outputs of a child graph ----------------------------------------------------------------------

/// Sends its input's rows through a child graph, without results in between.
class ThroughChild : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    IOutputMetaData *queryOutputMeta() const override { return idMeta(); }
    const void *nextRow() override { return output->nextRow(); }
    void stop() override
    {
        // There is no output yet if the activity is stopped without having been started.
        if (output)
            output->stop();
        CQuirnServerActivity::stop();
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        // Clearing the pointer in the same step pairs each beforeExecute() with one
        // afterExecute(), even if reset() is called twice.
        if (std::exchange(output, nullptr))
            child().afterExecute();
    }

protected:
    void startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        child().beforeExecute();
        // The child graph has a reader for 7 (activity 21) but none for 8, so only the second call
        // finds a place for the input.
        EXPECT_FALSE(child().querySetInputResult(8, 0, input));
        EXPECT_TRUE(child().querySetInputResult(7, sourceIdx, input));
        // Selects the output by the number that activity 22 writes, 3, not by its activity number.
        IFinalQuirnInput *selected = child().startOutput(3, parentExtractSize, parentExtract, paused);
        output = connectSingleStream(ctx, selected, 0, true);
        child().execute(parentExtractSize, parentExtract); // must not read it
    }

private:
    IQuirnServerChildGraph &child() { return *ctx->queryChildGraph(20)->queryLoopGraph(); }

    IEngineRowStream *output = nullptr;
};

TEST(LocalResult, StandsForInputsAndOutputsOfAGraph)
{
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sort' in='1'/>"
                    "<Activity id='3' kind='workunitwrite' in='2'/>"
                    "<ChildQuery id='20' of='2'><Activity id='21' kind='localstreamread'/>"
                    "<Activity id='22' kind='localresultwrite' in='21' _graphId='20'/></ChildQuery>");
    graph.rows(1, idLayout, "1; 2; 3");
    graph.activity(2, [](auto... with) { return new ThroughChild(with...); });
    graph.helper(21, [] { return new Read(7); }).helper(22, [] { return new Write(3); });
    EXPECT_EQ(graph.run(), "1; 2; 3");
}

} // namespace
