#include "kzn/kzn/settings.h"
#include "tests/kznactivities/support.h"

#include <algorithm>
#include <thread>

namespace {

constexpr char layout[] = "unsigned4 id; string name";
constexpr char sixRows[] = "1,a; 2,bb; 3,c / 4,d; 5,e; 6,f";

// What the helpers of a case do
struct Wish
{
    const char *output = layout;
    const char *condition = nullptr;
    uint64_t rowLimit = NoLimit64, choose = NoChooseLimit;
    const char *file = "a::file";
    unsigned flags = 0;
    bool grouped = false;
} wish;

/// Rows lie at any address.
template <class T> T valueAt(const void *row, unsigned index)
{
    T value;
    memcpy(&value, static_cast<const byte *>(row) + index * sizeof(T), sizeof(value));
    return value;
}

template <class T> void addAt(ARowBuilder &row, unsigned index, T more)
{
    const T value = valueAt<T>(row.row(), index) + more;
    memcpy(row.row() + index * sizeof(T), &value, sizeof(value));
}

template <class I> class FileHelper : public CVundArgOf<I>
{
public:
    explicit FileHelper(const char *output = wish.output)
        : CVundArgOf<I>(Owned<IOutputMetaData>(createRecordMeta(output))), read(createRecordMeta(layout, wish.grouped))
    {
    }
    unsigned getFlags() override { return wish.flags; }
    char *getFileName() override { return strdup(wish.file); }
    IOutputMetaData *queryDiskRecordSize() override { return read.get(); }
    void createSegmentMonitors(IIndexReadContext *target) override
    {
        const RtlRecord &fields = read->queryRecordAccessor(true);
        target->append(FFnone, createWildFilter(fields, 1));
        if (wish.condition)
            target->append(FFnone, createFieldFilter(fields, wish.condition));
    }

protected:
    static unsigned idOf(const void *row) { return valueAt<uint32_t>(row, 0); }

    const Owned<IOutputMetaData> read;
};

struct Reader : FileHelper<IHVundDiskReadArg>
{
    uint64_t getRowLimit() override { return wish.rowLimit; }
    uint64_t getChooseNLimit() override { return wish.choose; }
    bool canMatch(const void *row) override { return idOf(row) != 2; }
};

/// A row gives as many children as its id says.
struct Normalizer : FileHelper<IHVundDiskNormalizeArg>
{
    uint64_t getRowLimit() override { return wish.rowLimit; }
    uint64_t getChooseNLimit() override { return wish.choose; }
    bool first(const void *row) override
    {
        source = row;
        left = idOf(row);
        return left;
    }
    bool next() override { return --left; }
    size32_t transform(ARowBuilder &out) override
    {
        return rtlConvertRow(out, this->queryOutputMeta(), read.get(), source);
    }

    const void *source;
    unsigned left;
};

struct Counter : FileHelper<IHVundDiskCountArg>
{
    uint64_t getChooseNLimit() override { return wish.choose; }
};

/// The sum of the ids and the number of rows. None without rows.
struct Summer : FileHelper<IHVundDiskAggregateArg>
{
    Summer() : FileHelper("unsigned8 sum; unsigned8 rows") {}
    size32_t clearAggregate(ARowBuilder &out) override
    {
        any = false;
        memset(out.ensureCapacity(16, nullptr), 0, 16);
        return 16;
    }
    void processRow(ARowBuilder &out, const void *row) override
    {
        any = true;
        add(out, idOf(row), 1);
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        add(out, valueAt<uint64_t>(partial, 0), valueAt<uint64_t>(partial, 1));
        return 16;
    }
    bool processedAny() override { return any; }
    static void add(ARowBuilder &out, uint64_t sum, uint64_t rows)
    {
        addAt(out, 0, sum);
        addAt(out, 1, rows);
    }

    bool any = false;
};

/// The number of rows of even and of odd ids.
struct Grouper : FileHelper<IHVundDiskGroupAggregateArg>, IHash, ICompare
{
    Grouper() : FileHelper("unsigned4 parity; unsigned4 rows") {}
    IHash *queryHash() override { return this; }
    IHash *queryGroupHash() override { return this; }
    ICompare *queryRowGroupCompare() override { return this; }
    ICompare *queryGroupCompare() override { return this; }
    unsigned hash(const void *row) const override { return idOf(row) % 2; }
    int docompare(const void *left, const void *right) const override
    {
        return int(idOf(left) % 2) - int(idOf(right) % 2);
    }
    size32_t clearAggregate(ARowBuilder &out) override
    {
        memset(out.ensureCapacity(8, nullptr), 0, 8);
        return 8;
    }
    size32_t processFirst(ARowBuilder &out, const void *row) override
    {
        clearAggregate(out);
        addAt(out, 0, idOf(row) % 2);
        return processNext(out, row);
    }
    size32_t processNext(ARowBuilder &out, const void *) override { return add(out, 1); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        return add(out, valueAt<uint32_t>(partial, 1));
    }
    static size32_t add(ARowBuilder &out, uint32_t rows)
    {
        addAt(out, 1, rows);
        return 8;
    }
};

class DiskActivities : public AgentActivities
{
protected:
    DiskActivities()
    {
        wish = {};
        indexReadChunkSize = 60000;
        parallelAggregate = 1;
    }
    template <class Helper> std::string run(VundActivityKind kind, Wish wanted, const char *more = "")
    {
        wish = wanted;
        return ask(kind, make<Helper>, more);
    }
    std::string read(Wish wanted, const char *more = "") { return run<Reader>(VAKdiskread, wanted, more); }
};

constexpr char indexById[] = "<hint name='key' value='&lt;x>&lt;MemIndex>&lt;FieldSet>&lt;Field "
                             "name=\"id\"/>&lt;/FieldSet>&lt;/MemIndex>&lt;/x>'/>";

} // namespace

// Rows of a fixed size are built in the reply, others beside it, and those with child rows are serialised too.
TEST_F(DiskActivities, ReadFilterAndGoOnAfterEachReply)
{
    store(layout, sixRows);
    for (const char *more : {"", indexById})
        for (unsigned chunk : {60000u, 1u}) {
            indexReadChunkSize = chunk;
            const std::string between = chunk > 1 ? "; " : " + ", end = chunk > 1 ? "" : " + ";
            EXPECT_EQ(read({.condition = "id=1..3,6"}, more), "1,a" + between + "3,c" + between + "6,f" + end);
            EXPECT_EQ(read({.output = "unsigned4 id", .condition = "id=4.."}, more),
                      "4" + between + "5" + between + "6" + end);
            EXPECT_EQ(read({.output = "unsigned4 id; dataset{int1 x} none", .condition = "id=5"}, more), "5" + end);
            EXPECT_EQ(read({.condition = "id=7"}, more), "");
            EXPECT_EQ(read({.condition = "id=3..", .choose = 2}, more), "3,c" + between + "4,d");
            EXPECT_EQ(read({.condition = "id=3..", .rowLimit = 4}, more),
                      "3,c" + between + "4,d" + between + "5,e" + between + "6,f" + end);
        }
    indexReadChunkSize = 60000;
    EXPECT_EQ(read({.condition = "id=3..", .rowLimit = 2}), "3,c; 4,d; 5,e") << "the server refuses the last one";
}

TEST_F(DiskActivities, SendEachGroupInItsOwnReply)
{
    store(layout, "1,a; 3,b | 2,c | 2,d; 4,e / 5,f | 2,g");
    EXPECT_EQ(read({.grouped = true}), "1,a; 3,b + 4,e + 5,f + ");
}

TEST_F(DiskActivities, AggregateAllGroupsInAnyNumberOfStripes)
{
    for (bool grouped : {false, true}) {
        store(layout, grouped ? "1,a; 2,b | 3,c / 4,d | 5,e" : "1,a; 2,b; 3,c / 4,d; 5,e");
        for (unsigned stripes : {1, 2, 7}) {
            parallelAggregate = stripes;
            EXPECT_EQ(run<Summer>(VAKdiskaggregate, {.grouped = grouped}), "15,5");
            EXPECT_EQ(run<Summer>(VAKdiskaggregate, {.condition = "id=9", .grouped = grouped}), "");
            std::string groups = run<Grouper>(VAKdiskgroupaggregate, {.grouped = grouped});
            EXPECT_EQ(groups, "1,3; 0,2");
        }
        EXPECT_EQ(run<Counter>(VAKdiskcount, {.output = "unsigned8 n", .grouped = grouped}), "5");
        EXPECT_EQ(run<Normalizer>(VAKdisknormalize, {.condition = "id=2..3", .grouped = grouped}),
                  "2,b; 2,b; 3,c; 3,c; 3,c");
    }
    EXPECT_EQ(run<Counter>(VAKdiskcount, {.output = "unsigned8 n", .choose = 3, .grouped = true}), "3");
}

TEST_F(DiskActivities, CountNoFurtherThanAByteHolds)
{
    std::string many;
    for (unsigned i = 0; i < 300; ++i)
        many += "1,a;";
    store(layout, many);
    EXPECT_EQ(run<Counter>(VAKdiskcount, {.output = "unsigned1 n"}), "255");
}

TEST_F(DiskActivities, KeepTheChildrenOfARowTogether)
{
    store(layout, sixRows);
    indexReadChunkSize = 1;
    EXPECT_EQ(run<Normalizer>(VAKdisknormalize, {.condition = "id=2..3"}), "2,bb; 2,bb + 3,c; 3,c; 3,c + ");
    EXPECT_EQ(run<Normalizer>(VAKdisknormalize, {.condition = "id=2..3", .choose = 4}), "2,bb; 2,bb + 3,c; 3,c");
    EXPECT_EQ(run<Normalizer>(VAKdisknormalize, {.condition = "id=2..3", .rowLimit = 3}), "2,bb; 2,bb + 3,c; 3,c");
}

TEST_F(DiskActivities, FindNothingInAMissingOptionalFile)
{
    EXPECT_EQ(read({.file = "a::none", .flags = VDRoptional}), "");
    EXPECT_EQ(run<Counter>(VAKdiskcount, {.output = "unsigned8 n", .file = "a::none", .flags = VDRoptional}), "0");
    EXPECT_THAT(read({.file = "a::none"}), testing::HasSubstr("1410"));
}

TEST_F(DiskActivities, RefuseDamagedPackets)
{
    store(layout, sixRows);
    wish = {};
    Owned<IAgentActivityFactory> factory = createFactory(VAKdiskread, make<Reader>);
    using namespace std::string_literals;
    for (const std::string &damaged : {"\3\0\0\0\1\0\0"s, "\6\0\0\0\1\0\0\0\0\0"s, "\1\0\0\0\0"s})
        EXPECT_NE(errorOf([&] { serve(*factory, damaged); }), "") << damaged.size();
    context = "\5\0\0\0ab"s;
    EXPECT_NE(errorOf([&] { serve(*factory, ""); }), "");
}

TEST_F(DiskActivities, SendNothingOnceAborted)
{
    store(layout, sixRows);
    for (unsigned stripes : {1, 3}) {
        parallelAggregate = stripes;
        Owned<IAgentActivityFactory> factory = createFactory(VAKdiskaggregate, make<Summer>);
        EXPECT_FALSE(serve(*factory, "", 1, [](IQuirnAgentActivity &activity) { activity.abort(); }));
    }
}

TEST_F(DiskActivities, CountTheStatisticsOfARequestOnce)
{
    store(layout, sixRows);
    parallelAggregate = 3;
    Owned<IAgentActivityFactory> factory = createFactory(VAKdiskaggregate, make<Summer>);
    serve(*factory, "", 1, [&](IQuirnAgentActivity &) { logctx.noteStatistic(StNumDiskSeeks, 5); });
    StringBuffer activity;
    factory->getActivityMetrics(activity);
    EXPECT_THAT(activity.text(), testing::HasSubstr("NumDiskSeeks=5"));
}
