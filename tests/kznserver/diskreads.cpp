// Each read of files gives the same rows however it is done: in the process, by the agents of one or more channels, or
// by a graph that runs on an agent.

#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "platform/runtime/activities/disk.h"
#include "tests/kit/agents.h"
#include "tests/kit/datafile.h"
#include "tests/kit/helpers.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"
#include "tests/kznserver/ids.h"

namespace {

// Writes files of 1000 generated rows, reads them through the disk activities and compares the
// text of the rows that come out. A writer turns a range of row numbers into one part, the fixture
// puts the parts into its package as a::file, and read() runs a graph of two activities over them.
// read() gets a helper only as a factory, so the tests steer helpers through the variables below:
// these are read whenever a helper is asked, and the fixture's constructor sets them anew for each
// test.
constexpr unsigned numRows = 1000;
unsigned helperFlags, linesBefore;
uint64_t limitOfRows, firstRows;
const char *fileName;

// Has the layout of the record "unsigned4 key; unsigned4 amount": eight bytes without padding, so
// that memcpy can move a whole row in or out. The record texts below and this struct have to
// change together.
struct Pair
{
    unsigned key, amount;
};
Pair pairOf(const void *row) // which may lie at any address of a reply
{
    Pair pair;
    // A cast to Pair would need an aligned address. In a grouped file a byte follows each row, so
    // the second row already begins at offset 9.
    memcpy(&pair, row, sizeof(pair));
    return pair;
}
// Row 123 is {3, 123}: the key repeats every ten rows, and the amount is the row's number, which
// lets a test tell each row from the others.
Pair pairAt(unsigned number) { return {number % 10, number}; }

IOutputMetaData *pairMeta()
{
    // Built on the first call and kept by the static owner. Callers get a plain pointer and must
    // not release it.
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 key; unsigned4 amount"));
    return meta.get();
}
IOutputMetaData *groupedPairMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 key; unsigned4 amount", true));
    return meta.get();
}
// Returns the size of the row, eight, which a transform passes on. A transform that returns 0
// instead drops its row.
size32_t writePair(ARowBuilder &out, unsigned key, unsigned amount)
{
    const Pair pair{key, amount};
    memcpy(out.row(), &pair, sizeof(pair));
    return sizeof(pair);
}

// The part that all helpers share. Arg is the interface of the activity's helper, and meta
// describes the rows that come out, which may differ from those on disk: Count gives a single
// number for rows that are read as pairs.
template <class Arg> struct Reads : CVundArgOf<Arg>
{
    explicit Reads(IOutputMetaData *meta = pairMeta()) : CVundArgOf<Arg>(meta) {}
    unsigned getFlags() override { return helperFlags; }
    char *getFileName() override { return rtlCopyText(fileName); }
    IOutputMetaData *queryDiskRecordSize() override { return pairMeta(); }
    void createSegmentMonitors(IIndexReadContext *conditions) override
    {
        // Both ends belong to the range, so 800 of the 1000 rows pass, 80 for each key. The
        // expected counts and sums of the tests rest on this.
        conditions->append(FFnone, createFieldFilter(pairMeta()->queryRecordAccessor(true), "amount=100..899"));
    }
};
// Adds the two limits for activities that can stop early or fail by number of rows. Sum and
// SumsByKey derive from Reads directly and have none.
template <class Arg> struct ReadsRows : Reads<Arg>
{
    using Reads<Arg>::Reads;
    uint64_t getRowLimit() override { return limitOfRows; }
    uint64_t getChooseNLimit() override { return firstRows; }
};

struct Rows : ReadsRows<IHVundDiskReadArg>
{
    using ReadsRows::ReadsRows;
    // Rows are lost at three places: the filter leaves 800, this check takes the 80 with key 5,
    // and transform drops the 80 with key 6. That leaves 640, the number on which KeepLimits
    // relies.
    bool canMatch(const void *row) override { return pairOf(row).key != 5; }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // The amount grows by one to show that the transform ran: row 100 comes out as 0,101.
        return pairOf(row).key == 6 ? 0 : writePair(out, pairOf(row).key, pairOf(row).amount + 1);
    }
    // Replaces the whole result by this one row when the limit is exceeded and helperFlags holds
    // VDRlimitcreates.
    size32_t transformOnLimitExceeded(ARowBuilder &out) override { return writePair(out, 0, 77); }
};
struct GroupedRows : Rows
{
    GroupedRows() : Rows(groupedPairMeta()) {}
    // The rows on disk are grouped too. With the plain record of the base class, the reader would
    // not expect the byte behind each row.
    IOutputMetaData *queryDiskRecordSize() override { return groupedPairMeta(); }
};
struct CsvRows : ReadsRows<IHVundCsvReadArg>
{
    struct Parameters : ICsvParameters
    {
        unsigned getHeaderLines() override { return linesBefore; }
    };
    ICsvParameters *queryCsvParameters() override
    {
        // One object can serve all tests although it is static, because getHeaderLines reads
        // linesBefore anew at each call.
        static Parameters parameters;
        return &parameters;
    }
    // Gives no condition, so text files yield all 1000 rows, beginning with 0,0, where the flat
    // ones begin at amount 100.
    void createSegmentMonitors(IIndexReadContext *) override {}
};
struct XmlRows : ReadsRows<IHVundXmlReadArg>
{
    char *getIteratorPath() override { return rtlCopyText("/Dataset/Row"); }
    void createSegmentMonitors(IIndexReadContext *) override {}
};
struct JsonRows : XmlRows
{
    // The JSON parts hold the array Row at the top, without the Dataset around it that the XML
    // parts have.
    char *getIteratorPath() override { return rtlCopyText("/Row"); }
};
// Makes as many children of a row as its key says, less the one numbered 3. The row with amount
// 104 has key 4 and gives 0,104; 1,104; 2,104. first() has to come before next() and transform(),
// which work on the parent and child number that it keeps.
struct Children : ReadsRows<IHVundDiskNormalizeArg>
{
    bool first(const void *row) override
    {
        parent = pairOf(row);
        child = 0;
        // A key of 0 means no children, and converts to false, so the row is passed over.
        return parent.key;
    }
    bool next() override { return ++child < parent.key; }
    size32_t transform(ARowBuilder &out) override { return child == 3 ? 0 : writePair(out, child, parent.amount); }
    Pair parent;
    unsigned child;
};
struct Count : ReadsRows<IHVundDiskCountArg>
{
    Count() : ReadsRows(countMeta()) {}
    static IOutputMetaData *countMeta()
    {
        static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned8 count"));
        return meta.get();
    }
    // Only key 5 is left out here. The rows with key 6, which Rows drops in its transform, count,
    // so the result is 800 - 80 = 720 and not 640.
    uint64_t numValid(const void *row) override { return pairOf(row).key != 5; }
};
/// The least key, and the sum of the amounts.
struct Sum : Reads<IHVundDiskAggregateArg>
{
    size32_t clearAggregate(ARowBuilder &out) override
    {
        // Begins a new aggregate, so the next row has to count as the first one again.
        any = false;
        return writePair(out, 0, 0);
    }
    void processRow(ARowBuilder &out, const void *row) override
    {
        // The cleared row has key 0, which would win every comparison for the least key. The first
        // row therefore puts its own key there, with amount 0, before it is merged like the
        // others.
        if (!std::exchange(any, true))
            writePair(out, pairOf(row).key, 0);
        mergeAggregate(out, row);
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        // Both sides are copied before writePair overwrites the output row. A row of the file and
        // a partial result have the same layout, which is why processRow can call this method too.
        // The amounts 100 to 899 add up to 800 * 999 / 2 = 399600.
        const Pair sum = pairOf(out.row()), more = pairOf(partial);
        return writePair(out, std::min(sum.key, more.key), sum.amount + more.amount);
    }
    bool processedAny() override { return any; }
    bool any = false;
};
struct SumsByKey : Reads<IHVundDiskGroupAggregateArg>
{
    size32_t clearAggregate(ARowBuilder &out) override { return writePair(out, 0, 0); }
    size32_t processNext(ARowBuilder &out, const void *row) override
    {
        // The cleared group has no key of its own yet, so each row writes its key again. Key 0
        // gets 100 + 110 + ... + 890 = 39600.
        return writePair(out, pairOf(row).key, pairOf(out.row()).amount + pairOf(row).amount);
    }
    // A partial sum has its key and amount where a row has them, so adding it is the same step as
    // adding a row.
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return processNext(out, partial); }
    IHash *queryHash() override { return &byKey(); }
    IHash *queryGroupHash() override { return &byKey(); }
    ICompare *queryRowGroupCompare() override { return &byKey(); }
    ICompare *queryGroupCompare() override { return &byKey(); }
    // One order does for rows and for groups, as the key is the same first field in both, and it
    // serves as the hash as well.
    static RtlFieldOrder &byKey()
    {
        static RtlFieldOrder order(pairMeta()->queryRecordAccessor(true), "key");
        return order;
    }
};

// ---- Files -------------------------------------------------------------------------------------------------------

/// The rows from `begin` to `end`, as one part.
using Writer = std::string (*)(unsigned begin, unsigned end);

std::string flat(unsigned begin, unsigned end)
{
    std::string part;
    for (; begin < end; ++begin) {
        const Pair pair = pairAt(begin);
        part.append(reinterpret_cast<const char *>(&pair), sizeof(pair));
    }
    return part;
}
/// Groups of seven rows, with an end behind each part.
std::string groups(unsigned begin, unsigned end)
{
    std::string part;
    for (; begin < end; ++begin)
        part += flat(begin, begin + 1) + char(begin % 7 == 6 || begin + 1 == end);
    return part;
}
std::string csv(unsigned begin, unsigned end)
{
    std::string part;
    // Only the part that begins with row 0 gets the header lines. The parts behind it hold nothing
    // but rows.
    for (unsigned i = 0; !begin && i < linesBefore; ++i)
        part += "key,amount\n";
    for (; begin < end; ++begin)
        part += std::to_string(pairAt(begin).key) + "," + std::to_string(begin) + "\n";
    return part;
}
std::string xml(unsigned begin, unsigned end)
{
    // Each part is a whole document with its own root, so it can be read without the others.
    std::string part = "<Dataset>";
    for (; begin < end; ++begin)
        part += "<Row><key>" + std::to_string(pairAt(begin).key) + "</key><amount>" + std::to_string(begin) +
                "</amount></Row>\n";
    return part + "</Dataset>";
}
std::string json(unsigned begin, unsigned end)
{
    std::string part = "{\"Row\": [";
    for (unsigned i = begin; i < end; ++i)
        part += (i == begin ? "" : ",") + std::string("{\"key\": ") + std::to_string(pairAt(i).key) +
                ", \"amount\": " + std::to_string(i) + "}";
    return part + "]}";
}

class DiskReads : public NodeTest
{
protected:
    DiskReads()
    {
        // A test may leave these variables changed. Each test gets a new fixture, so none sees
        // what another one left.
        helperFlags = linesBefore = 0;
        limitOfRows = NoLimit64;
        firstRows = NoChooseLimit;
        fileName = "a::file";
    }

    // The end of one part is computed by the same formula as the begin of the next, so no row is
    // lost or doubled when the division leaves a rest. With 7 parts the first ones are 0 to 142
    // and 142 to 285, each end excluded.
    void createFile(unsigned numParts, Writer write)
    {
        std::vector<std::string> parts;
        for (unsigned i = 0; i < numParts; ++i)
            parts.push_back(write(numRows * i / numParts, numRows * (i + 1) / numParts));
        package->files["a::file"].take(writeDataFile(directory, parts).detach());
    }

    struct Way
    {
        unsigned numParts, channels;
        bool isLocal = false;   // on an agent
        bool isDynamic = false; // the file becomes known when the query runs
        bool isForced = false;  // one part is read by its agent, too
    };
    // Runs the activity into a workunitwrite and returns its rows as text, or the text of the
    // error. A local way runs one graph for each channel and joins their results, as each graph
    // reads only for its channel. Other ways run one graph, with channel 0.
    std::string read(VundActivityKind kind, HelperFactory helper, const Way &way)
    {
        // Declared outside the loop, so the same agents serve the graphs of all channels and
        // outlive each of them.
        LocalAgents agents(kind, helper, *package, way.isDynamic, way.channels);
        const std::string activity = "<Activity id='7' kind='" + std::to_string(kind) + "' local='" +
                                     std::to_string(way.isLocal) + "'/><Activity id='8' kind='workunitwrite' in='7'/>";
        std::string all;
        for (unsigned channel = 1; channel <= (way.isLocal ? way.channels : 1); ++channel) {
            TestGraph graph(activity.c_str());
            graph.helper(7, helper).files(*package, way.isDynamic, way.isLocal ? channel : 0);
            graph.options().disableLocalOptimizations = way.isForced;
            const std::string rows = graph.run();
            // A channel without rows adds no separator, so the joined text splits into rows like
            // that of a single graph.
            all += (all.empty() || rows.empty() ? "" : "; ") + rows;
        }
        return all;
    }

    const Owned<TestPackage> package{new TestPackage};
};

TEST_F(DiskReads, GiveTheSameRowsInAllWays)
{
    const struct
    {
        const char *name;
        VundActivityKind kind;
        HelperFactory helper;
        Writer write;
        bool isSum;
        const char *start; // of the rows in the file's order
    } cases[] = {
        {"rows", VAKdiskread, make<Rows>, flat, false, "0,101; 1,102; 2,103; 3,104; 4,105; 7,108"},
        {"csv", VAKcsvread, make<CsvRows>, csv, false, "0,0; 1,1; 2,2; 3,3"},
        {"xml", VAKxmlread, make<XmlRows>, xml, false, "0,0; 1,1; 2,2; 3,3"},
        {"json", VAKjsonread, make<JsonRows>, json, false, "0,0; 1,1; 2,2; 3,3"},
        {"normalize", VAKdisknormalize, make<Children>, flat, false, "0,101; 0,102; 1,102; 0,103; 1,103; 2,103"},
        {"count", VAKdiskcount, make<Count>, flat, true, "720"},
        {"aggregate", VAKdiskaggregate, make<Sum>, flat, true, "0,399600"},
        {"groups", VAKdiskgroupaggregate, make<SumsByKey>, flat, true, "0,39600; 1,39680; 2,39760"}};
    // The first way has one part and one channel, so its rows come in the file's order. It has to
    // stay first, since its result is what the others are compared with.
    const Way ways[] = {
        {1, 1},       {1, 1, false, true}, {1, 2, false, false, true}, {7, 1}, {7, 2}, {7, 7}, {7, 7, false, true},
        {7, 1, true}, {7, 2, true}};
    linesBefore = 1;
    // Changed for this test only. EXPECT macros go on after a failure, so the last line still sets
    // the value for later tests.
    indexReadChunkSize = 500;
    for (const auto &c : cases) {
        std::multiset<std::string> expected;
        for (const Way &way : ways) {
            // Each channel would give a result of its own, so that the count came out as two
            // numbers instead of 720.
            if (c.isSum && way.isLocal && way.channels > 1)
                continue;
            createFile(way.numParts, c.write);
            const std::string text = read(c.kind, c.helper, way);
            // Only the start is compared with a written text. The rest is taken as the measure for
            // the other ways, as a multiset, because parts read side by side may come in any order
            // while duplicates still have to match.
            if (expected.empty()) {
                EXPECT_THAT(text, testing::StartsWith(c.start));
                expected = rowsOf(text);
            }
            EXPECT_EQ(rowsOf(text), expected) << c.name << ": " << way.numParts << " parts, " << way.channels
                                              << " channels" << (way.isLocal ? ", local" : "")
                                              << (way.isDynamic ? ", dynamic" : "") << (way.isForced ? ", forced" : "");
        }
    }
    indexReadChunkSize = 60000;
}

TEST_F(DiskReads, FindNothingInASuperfileWithoutMembers)
{
    package->files["a::file"].take(createResolvedFile("a::file", nullptr, true));
    for (const Way &way : {Way{1, 1}, Way{1, 2, true}, Way{1, 1, false, true}}) {
        EXPECT_EQ(read(VAKdiskread, make<Rows>, way), "");
        EXPECT_EQ(read(VAKcsvread, make<CsvRows>, way), "");
        // The local way with two channels joins two results, so the text may go on behind the
        // first 0.
        EXPECT_THAT(read(VAKdiskcount, make<Count>, way), testing::StartsWith("0"));
    }
}

TEST_F(DiskReads, SkipTheHeaderOfCsvBehindEmptyParts)
{
    linesBefore = 1;
    Owned<IResolvedFileCreator> super(createResolvedFile("a::file", nullptr, true));
    for (const char *text : {"", "key,amount\n1,2\n"})
        super->addSubFile(writeDataFile(directory, {text}).get());
    package->files["a::file"].set(super.get());
    for (bool onAgent : {false, true})
        EXPECT_EQ(read(VAKcsvread, make<CsvRows>, {1, 1, false, false, onAgent}), "1,2");

    // Here one file has an empty first part and no header. No later part may give up a line for
    // it: 3,4 has to stay although linesBefore is 1.
    for (const char *last : {"", "5,6\n"}) { // on the first channel, which has no other lines
        package->files["a::file"].take(writeDataFile(directory, {"", "3,4\n", last}).detach());
        EXPECT_EQ(rowsOf(read(VAKcsvread, make<CsvRows>, {3, 2})), rowsOf(*last ? "3,4; 5,6" : "3,4"));
    }
}

TEST_F(DiskReads, BeginBehindAByteOrderMark)
{
    // The quoted field shows that the mark goes before quotes are looked for, and the empty text
    // that a mark alone makes no row. Where a row has no amount, 0 is expected.
    const struct
    {
        VundActivityKind kind;
        HelperFactory helper;
        const char *text, *rows;
    } cases[] = {{VAKcsvread, make<CsvRows>, "1,2\n3,4\n", "1,2; 3,4"},
                 {VAKcsvread, make<CsvRows>, "\"1\",2", "1,2"},
                 {VAKcsvread, make<CsvRows>, "", ""},
                 {VAKxmlread, make<XmlRows>, "<Dataset><Row><key>1</key></Row></Dataset>", "1,0"},
                 {VAKjsonread, make<JsonRows>, "{\"Row\": [{\"key\": 1}]}", "1,0"}};
    for (const auto &c : cases) {
        package->files["a::file"].take(writeDataFile(directory, {"\xEF\xBB\xBF" + std::string(c.text)}).detach());
        for (bool onAgent : {false, true})
            EXPECT_EQ(read(c.kind, c.helper, {1, 1, false, false, onAgent}), c.rows) << c.text;
    }
}

TEST_F(DiskReads, FailWhereAValueDoesNotFit)
{
    // 4294967296 is 2 to the 32nd, one more than an unsigned4 can hold.
    const std::string tooLarge = "Field \"amount\": \"4294967296\" is not a valid unsigned4",
                      isObject = "amount has to be a single value";
    const struct
    {
        VundActivityKind kind;
        HelperFactory helper;
        const char *text;
        std::string says;
    } cases[] = {{VAKcsvread, make<CsvRows>, "1,2\n3,4294967296\n", tooLarge + " (line 2 of a"},
                 {VAKxmlread, make<XmlRows>,
                  "<Dataset>\n<Row><key>1</key></Row>\n<Row><amount>4294967296</amount></Row></Dataset>",
                  tooLarge + " (line 3 of a"},
                 {VAKjsonread, make<JsonRows>, "{\"Row\": [{\"key\": 1},\n {\"amount\": 4294967296}]}",
                  tooLarge + " (line 2 of a"},
                 {VAKxmlread, make<XmlRows>, "<Dataset>\n<Row><amount> <net>5</net></amount></Row></Dataset>",
                  isObject + " (line 2 of a"},
                 {VAKjsonread, make<JsonRows>, "{\"Row\": [{\"key\": 1},\n {\"amount\": {\"net\": 5}}]}",
                  isObject + " (line 2 of a"},
                 {VAKjsonread, make<JsonRows>, "{\"Row\": {\"amount\": [[5]]}}", isObject},
                 {VAKjsonread, make<JsonRows>, "{\"Row\": [{\"key\": 1}", "(file a"}};
    for (const auto &c : cases) {
        package->files["a::file"].take(writeDataFile(directory, {c.text}).detach());
        for (bool onAgent : {false, true})
            EXPECT_THAT(read(c.kind, c.helper, {1, 1, false, false, onAgent}), testing::HasSubstr(c.says)) << c.text;
    }
}

TEST_F(DiskReads, KeepGroups)
{
    std::string expected = "0,101";
    // Follows the rules of Rows by hand: row i is in group i / 7, keys 5 and 6 are left out, and
    // the amount is one higher. Rows 100 to 104 are in group 14 and row 107 in group 15, so the
    // text begins "0,101; 1,102; 2,103; 3,104; 4,105 | 7,108".
    for (unsigned i = 101, last = 100; i < 900; ++i) {
        if (pairAt(i).key == 5 || pairAt(i).key == 6)
            continue;
        // Compares with the last row that was kept. Row 125 ends its group but has key 5, so the
        // end has to survive the loss of the row that carries it.
        expected += (i / 7 == last / 7 ? "; " : " | ") + std::to_string(pairAt(i).key) + "," + std::to_string(i + 1);
        last = i;
    }
    createFile(1, groups);
    EXPECT_EQ(read(VAKdiskread, make<GroupedRows>, {1, 1}), expected);
    EXPECT_EQ(read(VAKdiskread, make<GroupedRows>, {1, 1, false, false, true}), expected);
}

TEST_F(DiskReads, KeepLimits)
{
    // With seven parts no part has more than 143 rows, so a limit of 639 can be found exceeded
    // only by counting over all of them.
    const Way ways[] = {{1, 1}, {1, 1, false, false, true}, {7, 7}};
    for (const Way &way : ways) {
        createFile(way.numParts, flat);
        auto rows = [&] { return read(VAKdiskread, make<Rows>, way); };
        auto numberOf = [&] { return rowsOf(rows()).size(); };
        firstRows = 2;
        EXPECT_EQ(numberOf(), 2u);
        firstRows = NoChooseLimit;
        // Exactly as many rows as there are is still within the limit. One less, 639, exceeds it,
        // and the flags then choose between no rows, the row of transformOnLimitExceeded and an
        // error.
        limitOfRows = 640;
        EXPECT_EQ(numberOf(), 640u);
        helperFlags = VDRlimitskips;
        EXPECT_EQ(numberOf(), 640u);
        limitOfRows = 639;
        EXPECT_EQ(rows(), "");
        helperFlags = VDRlimitcreates;
        EXPECT_EQ(rows(), "0,77");
        helperFlags = 0;
        EXPECT_THAT(rows(), testing::HasSubstr("Row limit exceeded"));

        auto count = [&] { return read(VAKdiskcount, make<Count>, way); };
        // One less than the 720 rows that numValid accepts. The count then becomes 0 where the
        // rows are skipped and 1 where one row is created instead.
        limitOfRows = 719;
        EXPECT_THAT(count(), testing::HasSubstr("Row limit exceeded"));
        helperFlags = VDRlimitskips;
        EXPECT_EQ(count(), "0");
        helperFlags = VDRlimitcreates;
        EXPECT_EQ(count(), "1");
        helperFlags = 0;
        limitOfRows = NoLimit64;
        firstRows = 5;
        EXPECT_EQ(count(), "5");
        // Both limits are 5: reading stops at the fifth row, so the row that would exceed the
        // limit is not reached and no error may come.
        limitOfRows = 5;
        EXPECT_EQ(count(), "5");
        EXPECT_EQ(numberOf(), 5u);
        limitOfRows = NoLimit64;
        firstRows = NoChooseLimit;

        fileName = "a::missing";
        helperFlags = VDRoptional;
        EXPECT_EQ(rows(), "");
        EXPECT_EQ(count(), "0");
        // The next way of the loop needs the file and the flags as they were at the start.
        fileName = "a::file";
        helperFlags = 0;
    }
}

} // namespace
