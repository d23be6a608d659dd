// Sorts, readers, merges, joins, aggregates.

#include "platform/runtime/activities/relational.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/totals.h"
#include "platform/streams/aggregator.h"
#include "platform/streams/inputreaders.h"
#include "platform/streams/limitedjoin.h"
#include "platform/streams/mergejoin.h"
#include "platform/streams/sortalgorithm.h"
#include "platform/streams/streammerger.h"
#include "tests/streams/support.h"

#include <algorithm>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <set>

using quirnmem::OwnedRow;
using quirnmem::RowArray;

namespace {

using Numbers = std::vector<int>;
// In a list of values this makes a source return null once, and collect writes it for a null that
// ends a group. Rows are never negative, so it cannot be mistaken for one.
constexpr int endOfGroup = -1;

/// Rows of a key and the place where they arrived, written as key * 1000 + place.
class SortingTest : public HelperTest
{
public:
    using HelperTest::make;
    using HelperTest::numberRow;

protected:
    // Plays back a list of numbers as rows. Tests rewind it by setting at to 0. Once the list is
    // used up each further call returns null, so two nulls in succession mark the end of the
    // stream.
    class Source : public CInterfaceOf<IEngineRowStream>, public ISteppedInput
    {
    public:
        COUNT_THROUGH(CInterfaceOf<IEngineRowStream>)
        Source(SortingTest &test, Numbers values) : test(test), values(std::move(values)) {}
        const void *nextRow() override
        {
            // A rejected value is passed over here, so it can only come out of nextInputRowGE, and
            // only for a caller that wants mismatches.
            while (at < values.size() && values[at] == rejected)
                ++at;
            if (at == values.size())
                return nullptr;
            int value = values[at++];
            return value == endOfGroup ? nullptr : test.numberRow(value);
        }
        void stop() override {}
        void resetEOF() override {}
        const void *nextInputRow() override { return nextRow(); }
        // Never sets match to true, so the caller has to do that before the call.
        const void *nextInputRowGE(const void *seek, unsigned numFields, bool &match,
                                   const SmartStepExtra &extra) override
        {
            ++seeks;
            // The address of a plain number serves as a row in the comparison, so no row is made
            // for a value that is skipped.
            while (at < values.size() && test.keys.docompare(&values[at], seek, numFields) < 0)
                ++at;
            // Without a wish for mismatches, at the end, or at an ordinary value, nextRow does the
            // rest, including the end of a group. Otherwise the rejected value comes back as a row
            // with match cleared, which tells the caller how far the input has got.
            if (!extra.returnMismatches() || at == values.size() || values[at] != rejected)
                return nextRow();
            match = false;
            return test.numberRow(values[at++]);
        }
        bool gatherConjunctions(ISteppedConjunctionCollector &) override { return false; }
        IInputSteppingMeta *queryInputSteppingMeta() override { return meta; }

        SortingTest &test;
        const Numbers values;
        size_t at = 0;
        unsigned seeks = 0;
        int rejected = -2; // no row, but a position
        IInputSteppingMeta *meta = nullptr;
    };
    /// By the thousands alone, or by the whole number.
    struct KeyCompare : ICompare, IRangeCompare, IHash
    {
        int docompare(const void *left, const void *right) const override
        {
            // A count of 0 turns this off. With 1 the next comparison throws, with 100 the
            // hundredth. The count is 0 after the throw, so later comparisons work again.
            if (throwsAt && !--throwsAt)
                throwError(79, "compare failed");
            // Rows 1002 and 1004 are equal here, since both have key 1. That is what makes it
            // visible whether a sort keeps equal rows in order.
            return numberOf(left) / 1000 - numberOf(right) / 1000;
        }
        int docompare(const void *left, const void *right, unsigned) const override { return docompare(left, right); }
        // Uses the key alone, because rows that docompare calls equal must have the same hash:
        // 1001 and 1002 both hash key 1.
        unsigned hash(const void *row) const override { return unsigned(numberOf(row) / 1000) * 0x9E3779B1u; }
        // Mutable because docompare is const and still has to count down.
        mutable int throwsAt = 0;
    } keys;
    struct FullCompare : ICompare
    {
        // The difference cannot overflow as long as both numbers are not negative, which holds for
        // all rows made here.
        int docompare(const void *left, const void *right) const override { return numberOf(left) - numberOf(right); }
    } full;

    struct Context : CRefusingCodeContext
    {
        IEngineRowAllocator *getRowAllocator(IOutputMetaData *meta, unsigned activityId) const override
        {
            return cache->getAllocator(meta, activityId, 0);
        }
        // Not owned. The constructor of SortingTest sets it, which has to happen before a sorter
        // asks the context for an allocator.
        IRowAllocatorMetaActIdCache *cache;
    } context;

    SortingTest() { context.cache = cache.get(); }
    // The same arguments give the same rows each time. The key jumps about below numKeys while the
    // place grows slowly: for 20000 rows and 50 keys, row 0 is 13000, row 1 is 32000, and the
    // place goes up by one every 400 rows.
    Numbers randomRows(unsigned count, unsigned numKeys)
    {
        Numbers out;
        for (unsigned i = 0; i < count; ++i)
            out.push_back(int(unsigned(i * 7919u + 13u) % numKeys * 1000 + (i * numKeys / count) % 1000));
        return out;
    }
    // Reads until a null comes first of all or directly behind another null. The first null of
    // such a pair is kept as endOfGroup, so 1002, null, 2005, null, null gives 1002, -1, 2005, -1.
    // A stream that is not empty therefore always ends in endOfGroup here.
    template <class F> static Numbers collect(F next)
    {
        Numbers out;
        for (;;) {
            OwnedRow row(next());
            if (row)
                out.push_back(numberOf(row.get()));
            else if (out.empty() || out.back() == endOfGroup)
                return out;
            else
                out.push_back(endOfGroup);
        }
    }
    static Numbers rows(Numbers values) // as collect gives them
    {
        // An empty list gets no end of group, because collect returns at once when the first thing
        // it reads is null.
        if (!values.empty())
            values.push_back(endOfGroup);
        return values;
    }
};

TEST_F(SortingTest, EveryAlgorithmSortsAndKeepsEqualRowsInOrder)
{
    for (unsigned count : {0u, 1u, 9u, 300u, 20000u}) {
        Numbers values;
        // Equal keys are 23 rows apart. Even with 20000 rows the place grows by more than one over
        // that distance (23 * 999 / 20001), so two rows with the same key never have the same
        // number, and a swap of equal rows shows up in the comparison with expected.
        for (unsigned i = 0; i < count; ++i) // the place of arrival is the low part, as far as it fits
            values.push_back(int(i * 7919u % 23 * 1000 + i * 999 / (count + 1)));
        Numbers expected = values;
        std::stable_sort(expected.begin(), expected.end(), [](int a, int b) { return a / 1000 < b / 1000; });
        // Runs over the whole enumeration up to unknownSortAlgorithm, so a kind that is added
        // between the two is tested without a change here.
        for (unsigned kind = heapSortAlgorithm; kind < unknownSortAlgorithm; ++kind) {
            Owned<Source> source(new Source(*this, values));
            Owned<ISortAlgorithm> sorter(
                createSortAlgorithm(QuirnSortAlgorithm(kind), &keys, *manager, numbers.get(), &context, "/tmp", 1));
            sorter->takeGroup(source.get());
            Numbers sorted = collect([&] { return sorter->nextSorted(); });
            EXPECT_EQ(sorted, rows(expected)) << kind;
            // Limits below, near and above the number of rows. The first rows must be those of the
            // full stable order, so among equal keys the early arrivals win. Nothing is expected
            // of the sorter beyond the limit, and reset drops what it may still hold.
            for (unsigned most : {1u, 200u, 9999u}) {
                // takeGroup has read the source to its end, so it has to be rewound before each
                // further use.
                source->at = 0;
                sorter->takeFirst(source.get(), most);
                for (unsigned i = 0; i < std::min(most, count); ++i)
                    ASSERT_EQ(numberOf(OwnedRow(sorter->nextSorted()).get()), expected[i]) << kind << " " << most;
                sorter->reset();
            }
        }
    }
    EXPECT_NE(errorOf([&] {
                  createSortAlgorithm(unknownSortAlgorithm, &keys, *manager, numbers.get(), &context, "/tmp", 1);
              }),
              "");
}

TEST_F(SortingTest, RowsAreSortedByTheirFields)
{
    Owned<IOutputMetaData> meta(createRecordMeta("string name; unsigned4 number; unsigned4 place"));
    for (const char *fields : {"number", "-name, number", "name"}) {
        const RtlFieldOrder order(*meta->queryTypeInfo(), fields);
        for (unsigned count : {30u, 30000u})
            for (unsigned threads : {1u, 3u, 4u}) {
                // Keeps the rows alive, since the arrays to be sorted hold bare pointers.
                std::vector<OwnedRow> owners;
                std::vector<void *> sorted;
                for (unsigned i = 0; i < count; ++i) {
                    const std::string name = "a common beginning" + std::to_string(i * 7919 % 50);
                    // Odd rows lose the first 17 of the 18 characters of the beginning. Row 1 is
                    // called "g19" and row 2 "a common beginning38", so there are short names as
                    // well as long ones that differ only at their very end.
                    owners.push_back(make(meta.get(), [&](RtlRowWriter &out) {
                        return out.put(std::string_view(name).substr(i % 2 * 17)).put(i * 31 % 70).put(i).finish();
                    }));
                    sorted.push_back(const_cast<void *>(owners.back().get()));
                }
                std::vector<void *> expected = sorted;
                std::stable_sort(expected.begin(), expected.end(),
                                 [&](void *left, void *right) { return order.docompare(left, right) < 0; });
                sortInParallel(sorted.data(), count, order, threads);
                // Compares pointers and not contents, so rows that are equal in the sorted fields
                // must also be in their order of arrival, whatever the number of threads.
                EXPECT_TRUE(sorted == expected) << fields << " " << count << " " << threads;
            }
    }
}

TEST_F(SortingTest, AllWorkingMemoryCounts)
{
    constexpr size_t count = 100000;
    Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 number"));
    const RtlFieldOrder byHead(*meta->queryTypeInfo(), "number");
    struct : ICompare
    {
        int docompare(const void *, const void *) const override { return 0; }
    } byCall;
    const OwnedRow row(numberRow(1));
    // Sorting moves only the pointers, so one row can stand in all 100000 places. The owner above
    // holds the only reference to it.
    std::vector<void *> rows(count, const_cast<void *>(row.get()));
    // This sort has to come first. The peak covers everything used so far, and the sort by a field
    // needs more, so in the other order the lower bound would be met without this call adding
    // anything.
    sortInParallel(rows.data(), count, byCall, 1, true);
    EXPECT_GE(manager->getPeakUsage(), count / 2 * sizeof(void *));
    sortInParallel(rows.data(), count, byHead, 1, true);
    // With pointers of 8 bytes the bound is 150000 * 16 = 2400000 bytes, against 400000 for the
    // sort that can only call the comparison: entries of two pointers for all rows, and half as
    // many again to work with.
    EXPECT_GE(manager->getPeakUsage(), (count + count / 2) * 2 * sizeof(void *));
}

TEST_F(SortingTest, AFailingCompareLosesNoRow)
{
    Numbers values = randomRows(20000, 50);
    for (auto kind : {mergeSortAlgorithm, spillingMergeSortAlgorithm})
        for (int throwsAt : {1, 100, 3000}) {
            Owned<Source> source(new Source(*this, values));
            Owned<ISortAlgorithm> sorter(
                createSortAlgorithm(kind, &keys, *manager, numbers.get(), &context, "/tmp", 1));
            keys.throwsAt = throwsAt;
            EXPECT_EQ(errorOf([&] { sorter->takeGroup(source.get()); }), "79: compare failed") << kind;
            // Should a sort end before its count runs out, the rest of the count would otherwise
            // strike in the next one.
            keys.throwsAt = 0;
        }
}

TEST_F(SortingTest, RowsThatDoNotFitGoToDisk)
{
    struct WideSource : Source
    {
        using Source::Source;
        // Like the base, but each row has the wide layout. There are no groups or rejected values
        // in these lists, so neither is looked for. detach hands the reference to the caller.
        const void *nextRow() override
        {
            if (at == values.size())
                return nullptr;
            int value = values[at++];
            return test.make(wide, [=](RtlRowWriter &out) { return out.put(value).finish(); }).detach();
        }
        // Not owned, and to be set before the first row is read.
        IOutputMetaData *wide;
    };
    // The limit is 8388608 bytes. 30000 rows of 1004 bytes need about 30 million and 40 rows of
    // 500004 bytes about 20 million, so neither fits. 5000 rows of 1004 bytes need about 5
    // million, which fits until others want memory too.
    manager->setMemoryLimit(8 << 20);
    const struct
    {
        const char *layout;
        int rows;
    } cases[] = {{"int4 value; string1000 text", 30000}, // more than the limit in all
                 {"int4 value; string1000 text", 5000},
                 {"int4 value; string500000 text", 40}};
    for (const auto &each : cases) {
        Owned<IOutputMetaData> wide(createRecordMeta(each.layout));
        Numbers values;
        // Each run of 40 rows has every key once, and the place is the number of the run. Rows
        // with the same key thus have rising places, which makes a lost order of arrival visible.
        for (int i = 0; i < each.rows; ++i)
            values.push_back(i * 7919 % 40 * 1000 + i / 40);
        Numbers expected = values;
        std::stable_sort(expected.begin(), expected.end(), [](int a, int b) { return a / 1000 < b / 1000; });
        Owned<WideSource> source(new WideSource(*this, values));
        source->wide = wide.get();
        Owned<ISortAlgorithm> sorter(
            createSortAlgorithm(spillingMergeSortAlgorithm, &keys, *manager, wide.get(), &context, "/tmp", 1));
        for (bool needsRoom : {false, true}) {
            source->at = 0;
            sorter->takeGroup(source.get());
            // Asks for 4194304 bytes while the sorter already holds its group. Together with the
            // 5020000 bytes of the middle case this is over the limit, so rows must make way after
            // they have been taken, and the result has to stay the same.
            OwnedRow other(needsRoom ? manager->allocate(4 << 20, 2) : nullptr);
            EXPECT_EQ(collect([&] { return sorter->nextSorted(); }), rows(expected)) << each.rows;
            sorter->reset();
        }
        // These rows fit into memory, so the sorter without a disk has no reason to fail.
        if (each.rows == 5000)
            continue;
        source->at = 0;
        Owned<ISortAlgorithm> inMemory(
            createSortAlgorithm(mergeSortAlgorithm, &keys, *manager, wide.get(), &context, "/tmp", 1));
        // Only the code in front of the message is compared.
        EXPECT_EQ(errorOf([&] { inMemory->takeGroup(source.get()); }).substr(0, 4), "3030");
    }
}

/// A long array of rows needs memory in one piece, which there may not be even when all rows are on disk.
TEST_F(SortingTest, ShortArraysDoWhereMemoryIsInPieces)
{
    std::vector<OwnedRow> others;
    // Fills the memory until an allocation fails. The row is allocated before emplace_back adds
    // anything, so the failing round leaves no empty entry behind.
    while (errorOf([&] { others.emplace_back(manager->allocate(50000, 2)); }).empty()) {
    }
    // Frees every second row. About half of the memory is available again, but in pieces with rows
    // between them that stay.
    for (size_t i = 0; i < others.size(); i += 2)
        others[i].clear();
    // There are more possible keys than rows, and the 100000 keys all differ. The order by the
    // whole number is then the order by key, so a plain sort gives the expected result.
    Numbers values = randomRows(100000, 1000000), expected = values;
    std::sort(expected.begin(), expected.end());
    Owned<Source> source(new Source(*this, values));
    Owned<ISortAlgorithm> sorter(
        createSortAlgorithm(spillingMergeSortAlgorithm, &keys, *manager, numbers.get(), &context, "/tmp", 1));
    ASSERT_EQ(errorOf([&] { sorter->takeGroup(source.get()); }), "");
    EXPECT_EQ(collect([&] { return sorter->nextSorted(); }), rows(expected));
}

TEST_F(SortingTest, ReadersRegroup)
{
    Numbers values{3001, endOfGroup, 1002, 3003, endOfGroup, 1004, 2005, endOfGroup};
    Numbers sorted{1002, 1004, 2005, 3001, 3003, endOfGroup};
    Numbers grouped{1002, 1004, endOfGroup, 2005, endOfGroup, 3001, 3003, endOfGroup};
    Owned<Source> source(new Source(*this, values)),
        inOrder(new Source(*this, {1002, endOfGroup, 1004, 2005, 3001, 3003}));
    // Takes over the reader, which is gone before the next one uses the same source. The rewind
    // comes after the reader was made, so this works only while making a reader reads no rows.
    auto read = [&](IRowStream *taken) {
        Owned<IRowStream> stream(taken);
        source->at = 0;
        return collect([&] { return stream->nextRow(); });
    };
    EXPECT_EQ(read(createDegroupedInputReader(source.get())), rows({3001, 1002, 3003, 1004, 2005}));
    EXPECT_EQ(read(createSortedInputReader(source.get(), createMergeSortAlgorithm(&keys))), sorted);
    EXPECT_EQ(read(createSortedGroupedInputReader(source.get(), &keys, createMergeSortAlgorithm(&keys))), grouped);
    // The group that ends between 1002 and 1004 is not kept, since both rows have key 1. Groups
    // now end just where the key changes.
    EXPECT_EQ(read(createGroupedInputReader(inOrder.get(), &keys)), grouped);
}

class Merger : public CStreamMerger
{
public:
    explicit Merger(std::vector<IEngineRowStream *> inputs) : CStreamMerger(true), inputs(std::move(inputs)) {}
    // cleanup has to run here. In the destructor of the base class the override of releaseRow
    // could no longer be reached.
    ~Merger() override { cleanup(); }

private:
    // Puts the next row of input i into pending and returns false at its end. With a seek the
    // input may skip ahead. match starts as true because an input only clears it, for a row that
    // is a mere position.
    bool pullInput(unsigned i, const void *seek, unsigned numFields, const SmartStepExtra *extra) override
    {
        bool match = true;
        pending[i] = seek ? dynamic_cast<ISteppedInput *>(inputs[i])->nextInputRowGE(seek, numFields, match, *extra)
                          : inputs[i]->nextRow();
        matches[i] = match;
        return pending[i] != nullptr;
    }
    void releaseRow(const void *row) override { quirnmem::releaseRow(row); }
    // Not owned, so the sources have to outlive the merger.
    std::vector<IEngineRowStream *> inputs;
};

TEST_F(SortingTest, MergedStreams)
{
    std::vector<Owned<Source>> sources;
    std::vector<IEngineRowStream *> streams;
    for (Numbers values : {Numbers{1000, 1001, 3000, 5000}, Numbers{}, Numbers{1002, 2000, 3001, 4000}}) {
        sources.emplace_back(new Source(*this, values));
        streams.push_back(sources.back().get());
    }
    // The sources are rewound first, because the merger may read from them as soon as its inputs
    // are set up.
    auto restart = [&](Merger &merger, bool dedup) {
        for (auto &source : sources)
            source->at = 0;
        merger.init(&keys, dedup, &keys);
        merger.initInputs(3);
    };
    Merger merger(streams);
    restart(merger, false);
    // Rows with the same key come in the order of the inputs: 1000 and 1001 from the first, then
    // 1002 from the third. The empty input in between must not disturb this.
    EXPECT_EQ(collect([&] { return merger.nextRow(); }), rows({1000, 1001, 1002, 2000, 3000, 3001, 4000, 5000}));
    restart(merger, true);
    // Just the first row of each key is left, whether the others come from the same input, as
    // 1001, or from another, as 1002 and 3001.
    EXPECT_EQ(collect([&] { return merger.nextRow(); }), rows({1000, 2000, 3000, 4000, 5000}));
    restart(merger, false);
    // One row is read before the seek, so the merger already holds rows of its inputs. It must
    // drop 1001, 1002 and 2000 and still keep 3001, which has the key that was sought.
    OwnedRow first(merger.nextRow()), seek(numberRow(3000));
    bool match = true;
    OwnedRow found(merger.nextRowGE(seek.get(), 1, match, SmartStepExtra()));
    EXPECT_EQ(numberOf(found.get()), 3000);
    EXPECT_TRUE(match);
    EXPECT_EQ(collect([&] { return merger.nextRow(); }), rows({3001, 4000, 5000}));
}

TEST_F(SortingTest, MergedStreamsDropEqualRowsBehindAPosition)
{
    Owned<Source> first(new Source(*this, {3000, 5000})), second(new Source(*this, {3001, 3002, 4000}));
    // The seek below asks for mismatches, so 3001 reaches the merger as a position with match
    // cleared. It has the same key as 3000 from the first input and is dropped. 3002 behind it has
    // to go too, although what came before it was no row.
    second->rejected = 3001;
    Merger merger({first.get(), second.get()});
    merger.init(&keys, true, &keys);
    merger.initInputs(2);
    OwnedRow seek(numberRow(2000));
    bool match = true;
    OwnedRow found(merger.nextRowGE(seek.get(), 1, match, SmartStepExtra(SSEFreturnMismatches)));
    EXPECT_EQ(numberOf(found.get()), 3000);
    EXPECT_TRUE(match);
    EXPECT_EQ(collect([&] { return merger.nextRow(); }), rows({4000, 5000}));
}

// ---- Merge joins -----------------------------------------------------------------------------------------------

struct JoinHelper : CVundArgOf<IHVundNWayMergeJoinArg>, ISteppingMeta
{
    unsigned getJoinFlags() override { return flags; }
    ICompare *queryRowCompare() override { return compare; }
    ISteppingMeta *queryStepping() override { return this; }
    unsigned getMinMatches() override { return least; }
    unsigned getMaxMatches() override { return most; }
    int64_t getPosition(const void *row) override
    {
        int value;
        memcpy(&value, row, 4);
        return value % 1000;
    }
    // A row may be 1 or 2 positions behind the row of the input before it. Of key 1, places 1, 3,
    // 5 pass with distances 2 and 2, while 1, 4, 5 fail with 3 and 1. Key 5 fails with distance 0.
    void getRange(unsigned, int64_t &low, int64_t &high) override
    {
        low = 1;
        high = 2;
    }
    // Shows in one number which rows were joined: 1001, 1003 and 1005 give 135 and then 1135.
    // count covers only the inputs that take part, so 2001 and 2002 give 2012, and 3001 alone
    // stays 3001. More than three rows would run into the key.
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        // The key, then the low digit of each row
        int made = 0, value = 0;
        for (unsigned i = 0; i < count; ++i) {
            memcpy(&value, rows[i], 4);
            made = made * 10 + value % 10;
        }
        made += value / 1000 * 1000;
        memcpy(out.ensureCapacity(4, ""), &made, 4);
        return made % 1000 == 999 ? 0 : 4;
    }
    unsigned countFields() override { return 1; }
    const SteppedField *queryFields() override
    {
        // Static because a pointer to it is handed out and has to stay valid after the call.
        static const SteppedField field{0, 4};
        return &field;
    }
    IRangeCompare *queryRangeCompare() override { return range; }

    unsigned flags = 0, least = 1, most = 0;
    ICompare *compare = nullptr;
    IRangeCompare *range = nullptr;
};

TEST_F(SortingTest, MergeJoinsOfEachKind)
{
    // Key 1 is in all inputs, 2 in the first two, 3 in the first alone, 4 in the last two, 5 in all.
    std::vector<Numbers> inputs{
        {1001, 1002, 2001, 3001, 3002, 5001}, {1003, 1004, 2002, 4001, 5001}, {1005, 4002, 5009}};
    // Runs one whole join over the current inputs and returns its rows. With a seek, the first row
    // comes from nextGE and the rest from nextRow, so both have to work on the same state.
    auto join = [&](CMergeJoinProcessor &processor, bool canSeek, const void *seek = nullptr) {
        JoinHelper stepping;
        stepping.range = &keys;
        CSteppingMeta meta;
        meta.init(&stepping, false);
        for (auto &values : inputs) {
            Owned<Source> source(new Source(*this, values));
            // A source without stepping meta can only be read row by row. The results must be the
            // same either way.
            source->meta = canSeek ? &meta : nullptr;
            processor.addInput(source.get());
        }
        processor.beforeProcessing(nullptr, &allocatorOf(numbers.get()));
        bool match = true;
        Numbers out;
        if (seek) {
            OwnedRow row(processor.nextGE(seek, 1, match, SmartStepExtra()));
            if (row)
                out.push_back(numberOf(row.get()));
        }
        while (const void *row = processor.nextRow()) {
            OwnedRow owned(row);
            out.push_back(numberOf(row));
        }
        // Some processors are used for a second join, which adds its inputs afresh, so nothing of
        // this one may remain.
        processor.afterProcessing();
        return out;
    };
    JoinHelper helper;
    helper.compare = &full;
    helper.range = &keys;
    helper.flags = MJFtransform;
    OwnedRow from2(numberRow(2000));
    for (bool canSeek : {false, true}) {
        CAndMergeJoinProcessor all(helper);
        EXPECT_EQ(join(all, canSeek), (Numbers{1135, 1145, 1235, 1245, 5119}));
        EXPECT_EQ(join(all, canSeek, from2.get()), (Numbers{5119}));
        // Flags change only between the last use of one processor and the making of the next, so
        // it does not matter when a processor reads them.
        helper.flags = MJFtransform | MJFhasrange;
        CProximityJoinProcessor near(helper);
        EXPECT_EQ(join(near, canSeek), (Numbers{1135, 1235, 1245}));
        helper.flags = MJFtransform | MJFdedup;
        CAndMergeJoinProcessor one(helper);
        EXPECT_EQ(join(one, canSeek), (Numbers{1135, 5119}));
        helper.flags = MJFleftonly;
        CAndLeftMergeJoinProcessor leftOnly(helper);
        // Key 2 is left out although the third input lacks it: one other input with the key is
        // enough for a match.
        EXPECT_EQ(join(leftOnly, canSeek), (Numbers{3001, 3002}));
        helper.flags = MJFleftouter | MJFtransform;
        CAndLeftMergeJoinProcessor leftOuter(helper);
        // A left row is joined with whichever inputs have its key: 2012 comes from the first two,
        // and 3001 and 3002 stand alone.
        EXPECT_EQ(join(leftOuter, canSeek), (Numbers{1135, 1145, 1235, 1245, 2012, 3001, 3002, 5119}));
        helper.flags = MJFmofn | MJFtransform;
        // Asks for exactly two inputs. Keys 2 and 4 qualify, keys 1 and 5 are in all three, and
        // key 3 is in one.
        helper.least = helper.most = 2;
        CMofNMergeJoinProcessor two(helper);
        EXPECT_EQ(join(two, canSeek), (Numbers{2012, 4012}));
        helper.flags = MJFtransform;
    }
    // With a single input and no transform the rows pass through unchanged, seeks and the dropping
    // of equal keys included. If two inputs must match, there can be no result.
    inputs.resize(1);
    helper.flags = helper.least = 0;
    CAndMergeJoinProcessor alone(helper);
    EXPECT_EQ(join(alone, true), inputs[0]);
    EXPECT_EQ(join(alone, true, from2.get()), (Numbers{2001, 3001, 3002, 5001}));
    helper.flags = MJFdedup;
    CAndMergeJoinProcessor firsts(helper);
    EXPECT_EQ(join(firsts, true), (Numbers{1001, 2001, 3001, 5001}));
    helper.flags = MJFmofn;
    helper.least = 2;
    CMofNMergeJoinProcessor tooFew(helper);
    EXPECT_EQ(join(tooFew, true), Numbers());

    // 1003 behind 2002 breaks the order. Inputs are counted from 0 in the message, so this one is
    // input 1.
    inputs.push_back({2002, 1003});
    helper.flags = MJFassertsorted;
    CAndMergeJoinProcessor strict(helper);
    EXPECT_EQ(errorOf([&] { join(strict, false); }), "3221: Input 1 of merge join is not sorted");
    // The error left the join before it could do this itself.
    strict.afterProcessing();
}

TEST_F(SortingTest, MergeJoinsTellAgentsWhichKeysTheyNeed)
{
    /// Rows come in replies of a few rows, without those that the join does not need.
    class Sent : public Source
    {
    public:
        using Source::Source;
        const void *nextRow() override
        {
            if (reply.empty())
                ask({}, false);
            return take();
        }
        // Rows of the last reply that lie before the seek are dropped first. Only if none is left
        // is there a new request, for the sought key and up to 7 further ones that the join says
        // it will need.
        const void *nextInputRowGE(const void *seek, unsigned, bool &, const SmartStepExtra &extra) override
        {
            while (!reply.empty() && reply.front() / 1000 < numberOf(seek) / 1000)
                reply.pop_front();
            if (!reply.empty())
                return take();
            std::set<int> wanted{numberOf(seek) / 1000};
            IMultipleStepSeekInfo *const others = extra.queryExtraSeeks();
            if (others)
                others->ensureFilled(seek, 1, 7);
            for (unsigned i = 0; others && i < others->ordinality(); ++i)
                wanted.insert(numberOf(others->querySeek(i)) / 1000);
            // If the join has named all keys it will ever need, nothing behind the last of them
            // has to be sent.
            ask(wanted, others && others->isComplete());
            return take();
        }
        bool isNextHere() const override { return reply.size() > 1 || at == values.size(); }

        size_t numSent = 0;
        int failing = -1; // the value that cannot be read

    private:
        // Collects the next reply of up to 5 rows. Among the wanted keys only these are sent, and
        // behind the last one everything is, unless isEndBehindLast. For keys 3 and 7 wanted, rows
        // of keys 3, 5, 7, 8 give 3, 7 and perhaps 8. With no wanted keys every row counts as
        // behind. A row that is passed over never comes back, so a wrong list of keys loses
        // results.
        void ask(const std::set<int> &wanted, bool isEndBehindLast)
        {
            for (; at < values.size() && reply.size() < 5; ++at) {
                const int key = values[at] / 1000;
                const bool isBehind = wanted.empty() || key > *wanted.rbegin();
                if (isBehind ? !isEndBehindLast : wanted.count(key) != 0)
                    reply.push_back(values[at]);
            }
            // Both callers ask only when the reply is empty, so each row is counted once.
            numSent += reply.size();
        }
        const void *take()
        {
            if (reply.empty())
                return nullptr;
            const int value = reply.front();
            reply.pop_front();
            // Fails when the row is taken and not when its reply is put together, just as a reader
            // notices an error on reaching the row.
            if (value == failing)
                throwError(79, "reading failed");
            return test.numberRow(value);
        }
        std::deque<int> reply;
    };

    // The fixed seed makes every run use the same inputs, so a failure can be repeated.
    std::mt19937 random(1);
    size_t numSent = 0, numRows = 0;
    for (unsigned round = 0; round < 300; ++round) {
        std::vector<Numbers> inputs(2 + random() % 2);
        // Each input has its own largest step between keys, from 1 to 32, so dense inputs meet
        // sparse ones and the join has much to skip. About one key in eight has three rows. Places
        // stay below 8, so transform can show each as one digit.
        for (Numbers &values : inputs)
            for (int key = 1, most = 1 << random() % 6; key < 100; key += 1 + int(random() % most))
                for (unsigned i = random() % 8 ? 1 : 3; i; --i)
                    values.push_back(key * 1000 + int(values.size() % 8));
        JoinHelper helper;
        helper.range = &keys;
        CSteppingMeta meta;
        meta.init(&helper, false);
        // The pointer is never used and only tells which kind of source to make. Each call gets a
        // new processor, so the two joins that are compared share no state.
        auto join = [&]<class Stream>(CMergeJoinProcessor &&processor, Stream *) {
            std::vector<Owned<Stream>> sources;
            for (const Numbers &values : inputs) {
                sources.emplace_back(new Stream(*this, values));
                sources.back()->meta = &meta;
                processor.addInput(sources.back().get());
            }
            processor.beforeProcessing(nullptr, &allocatorOf(numbers.get()));
            const Numbers found = collect([&] { return processor.nextRow(); });
            if constexpr (std::is_same_v<Stream, Sent>)
                for (size_t i = 0; i < inputs.size(); ++i) {
                    numSent += sources[i]->numSent;
                    numRows += inputs[i].size();
                }
            processor.afterProcessing();
            return found;
        };
        constexpr Sent *sent = nullptr;
        constexpr Source *whole = nullptr;
        for (unsigned kind : {MJFinner, MJFleftonly, MJFleftouter}) {
            // A left-only join has nothing to combine, so its rows are compared as they are.
            helper.flags = kind == MJFleftonly ? kind : kind | MJFtransform;
            if (kind == MJFinner)
                EXPECT_EQ(join(CAndMergeJoinProcessor(helper), sent), join(CAndMergeJoinProcessor(helper), whole));
            else
                EXPECT_EQ(join(CAndLeftMergeJoinProcessor(helper), sent),
                          join(CAndLeftMergeJoinProcessor(helper), whole));
        }
    }
    // Equal results alone would not show that keys were passed on, since sources that send
    // everything give them too. Over all rounds at least a quarter of the rows must have stayed
    // behind.
    EXPECT_LT(numSent, numRows * 3 / 4);

    // A failure comes when the join gets there, however early the row was read.
    JoinHelper helper;
    helper.range = &keys;
    CSteppingMeta meta;
    meta.init(&helper, false);
    Owned<Sent> left(new Sent(*this, {1001, 3001, 4001, 5001})),
        right(new Sent(*this, {1001, 2001, 2002, 2003, 2004, 3001, 4001, 5001}));
    left->failing = 5001;
    left->meta = right->meta = &meta;
    CAndMergeJoinProcessor processor(helper);
    processor.addInput(left.get());
    processor.addInput(right.get());
    processor.beforeProcessing(nullptr, &allocatorOf(numbers.get()));
    // 5001 directly follows 4001 in left. The rows of keys 1 and 3 must still come out first, even
    // if the join has read further ahead, and the error belongs to the third call.
    for (int value : {1001, 3001})
        EXPECT_EQ(numberOf(OwnedRow(processor.nextRow()).get()), value);
    EXPECT_EQ(errorOf([&] { processor.nextRow(); }), "79: reading failed");
    processor.afterProcessing();
}

TEST_F(SortingTest, LimitedJoinsNarrowByPrefixAndReadOneStreamTwice)
{
    Numbers right{1001, 1002, endOfGroup, 2001, 2002, 2003, endOfGroup, 3001, 3002, 3003, 3004, endOfGroup};
    Owned<Source> source(new Source(*this, right));
    Owned<CRHDualCache> cache(new CRHDualCache);
    cache->init(source.get());
    struct ParityCompare : ICompare
    {
        int docompare(const void *left, const void *right) const override
        {
            return numberOf(left) % 2 - numberOf(right) % 2;
        }
    } parity;
    Owned<IRHLimitedCompareHelper> helper(createRHLimitedCompareHelper());
    // A key with up to 2 right rows gives all of them, so 1000 and 1001 both get 1001 and 1002. A
    // larger group is narrowed by the second comparison: of the three rows of key 2, the left row
    // 2000 gets just 2002.
    helper->init(2, cache->queryOut2(), &keys, &parity);
    // The left rows come in the order of their keys, and two in succession may share a key, for
    // which the same group has to be given again. Keys 0 and 4 have no right rows and lie before
    // and behind all others.
    std::vector<std::pair<int, Numbers>> cases{{0, {}},        {1000, {1001, 1002}}, {1001, {1001, 1002}},
                                               {2000, {2002}}, {2001, {2001, 2003}}, {3001, {3001, 3003}},
                                               {4000, {}}};
    for (auto &[left, expected] : cases) {
        OwnedRow row(numberRow(left));
        RowArray found;
        helper->readCandidates(found, row.get());
        Numbers out;
        for (const void *candidate : found)
            out.push_back(numberOf(candidate));
        EXPECT_EQ(out, expected) << left;
    }
    // The search for key 4 has taken the second output to the end of the source. The first one
    // must still give everything from the start, with the ends of the groups.
    EXPECT_EQ(collect([&] { return cache->queryOut1()->nextRow(); }), right);
}

/// Totals by key: the key, the total of the places, and 0 or a text that is one character longer with each row.
struct Totals : IHVundHashAggregateExtra, IHVundRowAggregator
{
    explicit Totals(IHash &hash, ICompare &order, bool grows = false) : hash(hash), order(order), grows(grows) {}
    IHash *queryHash() override { return &hash; }
    IHash *queryGroupHash() override { return &hash; }
    ICompare *queryRowGroupCompare() override { return &order; }
    ICompare *queryGroupCompare() override { return &order; }
    size32_t processFirst(ARowBuilder &out, const void *row) override
    {
        // Row 7002 becomes 7000, 2, 0. The last 4 bytes are right for both layouts, as a number or
        // as the length of an empty string.
        const int values[3] = {at(row, 0) / 1000 * 1000, at(row, 0) % 1000, 0};
        // Throws before anything is written to out, so a failed first row should leave no group.
        if (values[1] == 666)
            throwError(80, "bad row");
        memcpy(out.ensureCapacity(sizeof values, ""), values, sizeof values);
        return sizeof values;
    }
    size32_t processNext(ARowBuilder &out, const void *row) override { return add(out, at(row, 0) % 1000); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return add(out, at(partial, 1)); }
    size32_t add(ARowBuilder &out, int more)
    {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(out.row()) % 8, 0u);
        // The old numbers are read before ensureCapacity, which may move the row. From then on
        // only the pointer it returns is used. The key is not written again, so it has to survive
        // the move.
        const int total = at(out.row(), 1) + more, length = at(out.row(), 2) + grows;
        const size32_t size = 12 + size32_t(length);
        byte *row = out.ensureCapacity(size, "");
        memcpy(row + 4, &total, 4);
        memcpy(row + 8, &length, 4);
        // Writes the whole text anew. Without grows the length stays 0 and the row keeps its 12
        // bytes.
        memset(row + 12, 'x', size_t(length));
        return size;
    }
    static int at(const void *row, size_t place)
    {
        int value;
        memcpy(&value, static_cast<const byte *>(row) + 4 * place, 4);
        return value;
    }

    IHash &hash;
    ICompare &order;
    const bool grows;
};

TEST_F(SortingTest, AggregatesByKeyInOrderOfTheFirstRow)
{
    Totals helper(keys, keys);
    for (const char *layout : {"int4 key; int4 total; int4 more", "int4 key; int4 total; string note"}) {
        Owned<IOutputMetaData> sums(createRecordMeta(layout));
        RowAggregator aggregator(helper, helper), merged(helper, helper);
        aggregator.start(&allocatorOf(sums.get()), nullptr, 1, true);
        merged.start(&allocatorOf(sums.get()), nullptr, 1, true);
        for (int i = 0; i < 5000; ++i) {
            // 7 and 500 have no common factor, so every 500 rows bring each key once. In 5000 rows
            // each key comes ten times with place 2, which makes the total of 20 below.
            OwnedRow row(numberRow((i * 7 % 500) * 1000 + 2));
            aggregator.addRow(row.get());
        }
        OwnedRow bad(numberRow(600666));
        // Key 600 is new, so this goes through processFirst. The 500 groups counted afterwards
        // show that the failed one is not among them.
        EXPECT_EQ(errorOf([&] { aggregator.addRow(bad.get()); }), "80: bad row");
        unsigned count = 0;
        while (const OwnedRow row{aggregator.nextRow()}) {
            EXPECT_EQ(numberOf(row.get()), int(count++ * 7 % 500 * 1000));
            EXPECT_EQ(Totals::at(row.get(), 1), 20);
            // Merging each total twice gives 40 for each key.
            merged.mergeElement(row.get());
            merged.mergeElement(row.get());
        }
        EXPECT_EQ(count, 500u);

        const OwnedRow last(numberRow(15000));
        Numbers before;
        // Returns only the totals with a key below 15, still in the order in which the groups
        // began: 0, 7, 14, and then 4, once the keys have passed 500 and started over.
        while (const OwnedRow row{merged.nextRowBefore(last.get(), keys)}) {
            before.push_back(numberOf(row.get()) / 1000);
            EXPECT_EQ(Totals::at(row.get(), 1), 40);
        }
        EXPECT_EQ(before, (Numbers{0, 7, 14, 4, 11, 1, 8, 5, 12, 2, 9, 6, 13, 3, 10}));
        // The 485 groups that were dropped on the way count as well.
        EXPECT_EQ(merged.numPassed(), 500u);
    }
}

TEST_F(SortingTest, RandomTotalsAreThoseOfPlainSums)
{
    std::mt19937 random(1);
    auto below = [&](unsigned limit) { return int(random() % limit); };
    struct Sum
    {
        int key, total, rows;
    };
    for (int round = 0; round < 300; ++round) {
        // Four rounds in succession cover all four combinations.
        const bool grows = round % 2, mostAreDropped = round % 4 < 2;
        Totals helper(keys, keys, grows);
        Owned<IOutputMetaData> format(
            createRecordMeta(grows ? "int4 key; int4 total; string note" : "int4 key; int4 total; int4 more"));
        RowAggregator aggregator(helper, helper);
        aggregator.start(&allocatorOf(format.get()), nullptr, 1, mostAreDropped);
        std::vector<Sum> sums;
        // From 1 to 256 keys, and a new key is drawn with a chance of one in 1 to 16 rows. So
        // there are rounds with long runs of one key and rounds where it changes with nearly every
        // row.
        const unsigned numKeys = 1u << below(9), length = 1u << below(5); // of runs with the same key
        for (int i = 0, key = 0; i < 500; ++i) {
            if (below(length) == 0)
                key = below(numKeys);
            // Stays below 600, so the place 666 that makes processFirst fail cannot occur.
            const int value = below(600);
            const OwnedRow row(numberRow(key * 1000 + value));
            aggregator.addRow(row.get());
            auto sum = std::find_if(sums.begin(), sums.end(), [&](const Sum &one) { return one.key == key; });
            // New sums go to the end, which keeps them in the order of their first rows. The
            // iterator is renewed because the insertion may move the vector.
            if (sum == sums.end())
                sum = sums.insert(sum, {key, 0, 0});
            sum->total += value;
            ++sum->rows;
        }
        for (const Sum &sum : sums) {
            const OwnedRow row(aggregator.nextRow());
            ASSERT_TRUE(row);
            // The text is empty after the first row and gets one character with each further one,
            // hence one less than the number of rows.
            const int expected[] = {sum.key * 1000, sum.total, grows ? sum.rows - 1 : 0};
            for (size_t place : {0, 1, 2})
                ASSERT_EQ(Totals::at(row.get(), place), expected[place]) << round << " " << sum.key << " " << place;
        }
        ASSERT_EQ(aggregator.nextRow(), nullptr);
    }
}

struct SumsByKey : IHVundHashAggregateExtra, IHVundRowAggregator
{
    SumsByKey(IOutputMetaData &rows, IOutputMetaData &sums, const char *made = "")
        : totals(*rows.queryTypeInfo(), "key", *sums.queryTypeInfo(), made)
    {
    }
    // Rows and totals have different layouts, so they need different orders, unlike in Totals,
    // where the key is found in the same way in both.
    IHash *queryHash() override { return &totals.queryRowOrder(); }
    IHash *queryGroupHash() override { return &totals.queryTotalOrder(); }
    ICompare *queryRowGroupCompare() override { return &totals.queryRowOrder(); }
    ICompare *queryGroupCompare() override { return &totals.queryTotalOrder(); }
    size32_t processFirst(ARowBuilder &out, const void *row) override { return totals.addFirst(out, row); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return totals.add(out, row); }
    size32_t mergeAggregate(ARowBuilder &out, const void *row) override { return totals.merge(out, row); }
    RtlTotals totals;
};

/// The aggregator computes means at the end. Other builders of totals have them after each row.
TEST_F(SortingTest, MeansAreThoseOfTotalsThatAreAlwaysComplete)
{
    Owned<IOutputMetaData> rows(createRecordMeta("unsigned4 key; unsigned4 value")),
        sums(createRecordMeta("unsigned4 key; unsigned4 value; unsigned4 rows; real8 mean; decimal13_4 exact"));
    SumsByKey helper(*rows, *sums, "mean = value / rows, exact = value / rows");
    RtlFieldOrder byMean(*sums->queryTypeInfo(), "mean", *sums->queryTypeInfo(), "mean");
    IEngineRowAllocator &allocator = allocatorOf(sums.get());
    std::mt19937 random(1);
    RowAggregator aggregator(helper, helper), merged(helper, helper);
    for (unsigned round = 0; round < 200; ++round) {
        // The periods 2, 3 and 5 have no common factor, so 30 rounds cover every combination of
        // the three.
        const bool mostAreDropped = round % 2, areMerged = round % 3 == 0, areChosen = round % 5 < 3;
        // In the order of the first rows. The builders are allocated one by one, so the pointers
        // in places stay valid when this vector grows.
        std::vector<std::unique_ptr<RtlDynamicRowBuilder>> expected;
        std::map<uint32_t, RtlDynamicRowBuilder *> places;
        aggregator.start(&allocator, nullptr, 1, mostAreDropped);
        merged.start(&allocator, nullptr, 1, mostAreDropped);
        for (unsigned i = random() % 300 + 1; i; --i) {
            const uint32_t row[] = {uint32_t(random() % 40), uint32_t(random() % 1000)};
            aggregator.addRow(row);
            // A reference to the entry itself, null for a new key, so that the assignment further
            // down also fills the map.
            RtlDynamicRowBuilder *&total = places[row[0]];
            if (total) {
                helper.processNext(*total, row);
                continue;
            }
            total = expected.emplace_back(std::make_unique<RtlDynamicRowBuilder>(&allocator)).get();
            helper.processFirst(*total, row);
        }
        RowAggregator &read = areMerged ? merged : aggregator;
        // Without merging this ends at once, as the first row is null, and the totals stay in
        // aggregator for the loop below.
        while (const OwnedRow row{areMerged ? aggregator.nextRow() : nullptr})
            merged.mergeElement(row.get());
        // The limit is the total of some group. Groups with the same mean as the limit, itself
        // included, must not come out.
        const void *last = expected[random() % expected.size()]->row();
        for (const auto &total : expected) {
            if (areChosen && byMean.docompare(total->row(), last) >= 0)
                continue;
            const OwnedRow row(areChosen ? read.nextRowBefore(last, byMean) : read.nextRow());
            ASSERT_TRUE(row);
            // Compares all bytes, so a mean computed once at the end must be exactly the one
            // computed anew after every row.
            ASSERT_EQ(memcmp(row.get(), total->row(), sums->getFixedSize()), 0) << round;
        }
        ASSERT_EQ(areChosen ? read.nextRowBefore(last, byMean) : read.nextRow(), nullptr);
    }
}

TEST_F(SortingTest, MeansOnlyHaveToFitInTheEnd)
{
    Owned<IOutputMetaData> rows(createRecordMeta("unsigned4 key; unsigned4 value")),
        sums(createRecordMeta("unsigned4 key; unsigned4 value; unsigned4 rows; decimal4_1 mean"));
    SumsByKey helper(*rows, *sums, "mean = value / rows");
    std::mt19937 random(1);
    RowAggregator aggregator(helper, helper);
    for (unsigned round = 0; round < 300; ++round) {
        aggregator.start(&allocatorOf(sums.get()), nullptr, 1);
        const unsigned number = random() % 9 + 1;
        unsigned total = 0;
        for (unsigned i = 0; i < number; ++i) {
            // About a third of the values are 5000. After such a first row the mean is 5000, too
            // much for decimal4_1, and zeros that follow may bring it down again.
            const uint32_t row[] = {1, random() % 3 ? 0 : 5000u};
            aggregator.addRow(row);
            total += row[1];
        }
        OwnedRow row;
        const std::string error = errorOf([&] { row.take(aggregator.nextRow()); });
        // The mean fits below 1000. 5000 over 6 rows is 833.3 and gives no error, while 5000 over
        // 5 rows is 1000 and must fail with 3109 when the total is read.
        ASSERT_EQ(error.substr(0, 4), total < 1000 * number ? "" : "3109") << total << " / " << number;
        // Drops what a failed read may have left, before the next round starts.
        aggregator.reset();
    }
}

/// Many groups need no table while they are sorted.
TEST_F(SortingTest, SortedTotalsMayEndOutOfOrder)
{
    Owned<IOutputMetaData> rows(createRecordMeta("unsigned4 key; unsigned4 value")),
        sums(createRecordMeta("unsigned4 key; unsigned4 value; unsigned4 rows"));
    SumsByKey helper(*rows, *sums);
    std::mt19937 random(1);
    RowAggregator aggregator(helper, helper), merged(helper, helper);
    for (const unsigned numSorted : {1000u, 3000u, 9000u, 20000u}) {
        struct Sum
        {
            uint32_t key, value, rows;
        };
        std::vector<Sum> expected;
        std::map<uint32_t, size_t> places;
        // The remainder is 0 only for 20000, so just the input that is sorted throughout is
        // started without the hint that most rows are dropped.
        aggregator.start(&allocatorOf(sums.get()), nullptr, 1, numSorted % 2000);
        merged.start(&allocatorOf(sums.get()), nullptr, 1);
        for (uint32_t i = 0, key = 0; i < 20000; ++i) {
            // Keys rise by 0 to 2 at first and are then drawn at random, so that from there on
            // rows may belong to groups begun long before. With 20000 the keys never fall.
            key = i < numSorted ? key + random() % 3 : uint32_t(random() % 30000);
            const uint32_t row[] = {key, i};
            aggregator.addRow(row);
            // Holds an index and not a pointer, because expected moves as it grows. For a known
            // key emplace changes nothing and gives its place.
            const auto [place, isNew] = places.emplace(key, expected.size());
            if (isNew)
                expected.push_back({key, 0, 0});
            expected[place->second].value += i;
            ++expected[place->second].rows;
        }
        for (const Sum &sum : expected) {
            const OwnedRow row(aggregator.nextRow());
            ASSERT_TRUE(row);
            // Sum has three fields of 4 bytes and no padding, just as the layout of sums, so the
            // bytes can be compared directly.
            ASSERT_EQ(memcmp(row.get(), &sum, sizeof sum), 0) << numSorted << " " << sum.key;
            merged.mergeElement(row.get());
        }
        ASSERT_EQ(aggregator.nextRow(), nullptr);
        // Merging each total once must change neither the values nor the order of the groups.
        for (const Sum &sum : expected)
            ASSERT_EQ(memcmp(OwnedRow(merged.nextRow()).get(), &sum, sizeof sum), 0) << numSorted << " " << sum.key;
    }
}

} // namespace
