// Fetches of records by their positions, with the agents of one or more channels.

#include "platform/runtime/activities/fetch.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/agents.h"
#include "tests/kit/datafile.h"
#include "tests/kit/helpers.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"
#include "tests/kznserver/ids.h"

#include <stdexcept>

namespace {

constexpr const char *inputLayout = "unsigned8 position; unsigned4 tag";
// Amounts that make write throw. They are also the numbers of existing records, so tests that
// expect success must ask for records below 990.
constexpr unsigned failingAmount = 990, strayAmount = 991;

// Makes the description of a layout at its first use and keeps it in the map until the program
// ends. Callers get a borrowed pointer and must not release it.
IOutputMetaData *queryMeta(const char *layout)
{
    static std::map<std::string, Owned<IOutputMetaData>> made;
    Owned<IOutputMetaData> &meta = made[layout];
    if (!meta)
        meta.take(createRecordMeta(layout));
    return meta.get();
}
const RtlRecord &input() { return *queryMeta(inputLayout)->queryTypeInfo(); }

// The settings of the helpers. A helper is made by a factory without arguments, so a test can
// reach it only through these variables, which must be set before the graph runs. The fixture's
// constructor resets them except for numAskedFor, which a test sets to 0 before it counts.
unsigned fetchFlags;
uint64_t limitOfRows;
unsigned numAskedFor;
const char *fileName, *storedLayout;

// The common end of the transforms: whatever the format, they pass on name, amount and the
// extracted fields. The two special amounts are checked first, so they fail even with a tag that
// would drop the record.
size32_t write(ARowBuilder &out, std::string_view name, uint64_t amount, const void *extracted)
{
    if (amount == failingAmount)
        throwError(77, "a failure of the query");
    if (amount == strayAmount)
        throw std::out_of_range("a mistake of the query");
    uint32_t tag;
    memcpy(&tag, extracted, sizeof(tag));
    // A size of 0 drops the record. Tags 9, 19, 29 and so on do this, which lets the input rows
    // choose what is left out.
    if (tag % 10 == 9)
        return 0;
    return RtlRowWriter(out, *queryMeta("string name; unsigned4 amount; unsigned4 tag")->queryTypeInfo())
        .put(name)
        .put(amount)
        .put(uint64_t(tag))
        .finish();
}

template <class Arg> struct Fetch : CVundArgOf<Arg>
{
    Fetch() : CVundArgOf<Arg>(queryMeta("string name; unsigned4 amount; unsigned4 tag")) {}
    unsigned getFetchFlags() override { return fetchFlags; }
    char *getFileName() override { return rtlCopyText(fileName); }
    IOutputMetaData *queryDiskRecordSize() override { return queryMeta(storedLayout); }
    uint64_t getRowLimit() override { return limitOfRows; }
    IOutputMetaData *queryExtractedMeta() override { return queryMeta("unsigned4 tag"); }
    // Reduces an input row to its tag, in the 4 bytes that queryExtractedMeta describes. The
    // transform gets these bytes with the record, and write reads them back with memcpy.
    size32_t extractFields(ARowBuilder &out, const void *row) override
    {
        const auto tag = uint32_t(RtlDynRow(input(), row).getUInt(1));
        memcpy(out.row(), &tag, sizeof(tag));
        return sizeof(tag);
    }
    uint64_t getFilePosition(const void *row) override
    {
        // Counting here shows how far the input was consumed, also for records that the transform
        // drops later.
        ++numAskedFor;
        return RtlDynRow(input(), row).getUInt(0);
    }
};
struct FetchRows : Fetch<IHVundFetchArg>
{
    // The fields are in another order than in the stored layout, so the record has to be
    // translated before transform sees it. There amount is field 0 and name is field 1.
    IOutputMetaData *queryProjectedDiskRecordSize() override { return queryMeta("unsigned4 amount; string name"); }
    size32_t transform(ARowBuilder &out, const void *record, const void *extracted, uint64_t) override
    {
        const RtlDynRow row(*queryProjectedDiskRecordSize()->queryTypeInfo(), record);
        return write(out, row.getText(1), row.getUInt(0), extracted);
    }
};
struct FetchCsv : Fetch<IHVundCsvFetchArg>
{
    unsigned getMaxColumns() override { return 2; }
    size32_t transform(ARowBuilder &out, const unsigned *lengths, const char *const *data, const void *extracted,
                       uint64_t) override
    {
        // A column is a pointer with a length, so the number is copied into a string of just that
        // length before it is parsed.
        return write(out, std::string_view(data[0], lengths[0]), std::stoul(std::string(data[1], lengths[1])),
                     extracted);
    }
};
// Finds the fields by their names and not by any syntax, so it serves the XML and the JSON format
// alike.
struct FetchXml : Fetch<IHVundXmlFetchArg>
{
    size32_t transform(ARowBuilder &out, IColumnProvider *columns, const void *extracted, uint64_t) override
    {
        std::string_view name, amount;
        columns->queryText("name", name);
        columns->queryText("amount", amount);
        return write(out, name, std::stoul(std::string(amount)), extracted);
    }
};
struct FirstRows : CVundArgOf<IHVundFirstNArg>
{
    FirstRows() : CVundArgOf(queryMeta("string name; unsigned4 amount; unsigned4 tag")) {}
    uint64_t getLimit() override { return 20; }
};

// The prefix makes the lengths vary, so that positions are not multiples of a record size: 5 gives
// "5", 7 gives "nn7" and 9 gives "nnnn9".
std::string nameOf(unsigned i) { return std::string(i % 5, 'n') + std::to_string(i); }

// The stored form of "string name; unsigned4 amount": a length of 4 bytes, the text, and 4 bytes
// for the number, both numbers in the byte order of the machine. Record 7 takes 4 + 3 + 4 = 11
// bytes.
std::string flat(unsigned i)
{
    const std::string name = nameOf(i);
    const uint32_t length = uint32_t(name.size());
    return std::string(reinterpret_cast<const char *>(&length), 4) + name +
           std::string(reinterpret_cast<const char *>(&i), 4);
}
std::string csv(unsigned i) { return nameOf(i) + "," + std::to_string(i) + "\n"; }
std::string xml(unsigned i)
{
    return "<Row><name>" + nameOf(i) + "</name><amount>" + std::to_string(i) + "</amount></Row>\n";
}
std::string json(unsigned i) { return "{\"name\": \"" + nameOf(i) + "\", \"amount\": " + std::to_string(i) + "},\n"; }

// What belongs together for one format. The text that record makes must be readable for the
// activity kind, and must hold the fields that the helper asks for.
struct Format
{
    const char *name;
    VundActivityKind kind;
    HelperFactory helper;
    std::string (*record)(unsigned);
};
const Format formats[] = {{"rows", VAKfetch, make<FetchRows>, flat},
                          {"csv", VAKcsvfetch, make<FetchCsv>, csv},
                          {"xml", VAKxmlfetch, make<FetchXml>, xml},
                          {"json", VAKjsonfetch, make<FetchXml>, json}};

class Fetches : public NodeTest
{
protected:
    Fetches()
    {
        fetchFlags = 0;
        limitOfRows = NoLimit64;
        fileName = "a::file";
        storedLayout = "string name; unsigned4 amount";
    }

    static constexpr unsigned numRecords = 1000, numParts = 7;
    // Writes the file anew in the given format and notes where each record starts. Since the
    // positions depend on the format, askFor is valid only after this call and only for this
    // format.
    void createFile(const Format &format)
    {
        std::vector<std::string> parts(numParts);
        offset_t size = 0;
        positions.clear();
        for (unsigned i = 0; i < numRecords; ++i) {
            // The part number never falls as i grows, so the parts in sequence hold the records in
            // order. Records 0 to 142 go to part 0, and record 143 starts part 1 as 143 * 7 / 1000
            // is 1.
            const unsigned part = i * numParts / numRecords;
            const bool isLocal = i % 3 == 0;
            // Every third record gets a local position, made of a flag, the part from bit 48 on
            // and the offset in that part; the others get the offset in the whole file. Both must
            // be taken before the record is appended, as they tell its start.
            positions.push_back(isLocal ? LocalPositionFlag | uint64_t(part) << 48 | parts[part].size() : size);
            parts[part] += format.record(i);
            size += format.record(i).size();
        }
        package->files["a::file"].take(writeDataFile(directory, parts).detach());
    }
    // Runs inline rows through the fetch, and through a firstn as well if isPage is set, into a
    // result. The agents are declared before the graph, so they are still there when it is
    // destroyed.
    std::string fetch(const Format &format, const std::string &rows, unsigned channels, bool isDynamic = false,
                      bool isPage = false)
    {
        LocalAgents agents(format.kind, format.helper, *package, isDynamic, channels);
        const std::string activities = "<Activity id='1' kind='inlinetable'/><Activity id='7' kind='" +
                                       std::to_string(format.kind) + "' in='1'/>" +
                                       (isPage ? "<Activity id='9' kind='firstn' in='7'/>" : "") +
                                       "<Activity id='8' kind='workunitwrite' in='" + (isPage ? "9" : "7") + "'/>";
        TestGraph graph(activities.c_str());
        graph.rows(1, inputLayout, rows.c_str())
            .helper(7, format.helper)
            .helper(9, make<FirstRows>)
            .files(*package, isDynamic);
        return graph.run();
    }
    // Gives one input row with a separator after it, so that calls can be joined with a plus.
    // Tests that build long inputs cut off the last two characters.
    std::string askFor(unsigned record, unsigned tag) const
    {
        return std::to_string(positions[record]) + "," + std::to_string(tag) + "; ";
    }

    const Owned<TestPackage> package{new TestPackage};
    std::vector<uint64_t> positions;
};

TEST_F(Fetches, BringTheRecordsAtTheirPositions)
{
    for (const Format &format : formats) {
        createFile(format);
        std::string rows, expected;
        for (unsigned tag = 0; tag < 600; ++tag) {
            // Gives 600 different records, spread over the parts and all below the failing ones.
            // As 7919 is 8 * 990 - 1, the numbers run backwards: tag 0 takes record 0, tag 1 takes
            // 989 and tag 2 takes 988.
            const unsigned record = tag * 7919 % 990;
            rows += askFor(record, tag);
            if (tag % 10 != 9)
                expected += (expected.empty() ? "" : "; ") + nameOf(record) + "," + std::to_string(record) + "," +
                            std::to_string(tag);
        }
        rows.resize(rows.size() - 2);
        for (bool isDynamic : {false, true})
            for (unsigned channels : {1, 2, 7}) {
                SCOPED_TRACE(format.name + std::to_string(channels) + (isDynamic ? " dynamic" : ""));
                const std::string found = fetch(format, rows, channels, isDynamic);
                // One channel must keep the input's order, so the texts are compared as they are.
                // With more channels the rows may arrive in another order, and both sides go
                // through rowsOf.
                if (channels == 1)
                    EXPECT_EQ(found, expected); // in the order of the input
                else
                    EXPECT_EQ(rowsOf(found), rowsOf(expected));
            }
        EXPECT_EQ(fetch(format, "", 2), "");
    }
}

TEST_F(Fetches, ReadHardlyMoreThanAPageNeeds)
{
    createFile(formats[0]);
    std::string rows;
    // Tag 0 at every 50th row leaves 4000 / 50 = 80 rows. Taking i modulo 900 keeps clear of the
    // amounts that fail.
    for (unsigned i = 0; i < 4000; ++i)
        rows += askFor(i % 900, i % 50 == 49 ? 0 : 9); // one record in 50 is not dropped
    rows.resize(rows.size() - 2);
    for (unsigned channels : {1, 7}) {
        EXPECT_EQ(rowsOf(fetch(formats[0], rows, channels)).size(), 80u);
        numAskedFor = 0;
        EXPECT_EQ(rowsOf(fetch(formats[0], rows, channels, false, true)).size(), 20u);
        // The 20th row that is kept is input row 20 * 50 = 1000, and the graph runs twice. The
        // bound leaves room for twice the need, as some rows are asked for ahead.
        constexpr unsigned runs = 2, needed = 1000;
        EXPECT_LE(numAskedFor, runs * needed * 2);
        numAskedFor = 0;
        defaultFetchPreload = -1; // all
        EXPECT_EQ(rowsOf(fetch(formats[0], rows, channels, false, true)).size(), 20u);
        // The setting is global and must be put back before the next turn of the loop and before
        // other tests.
        defaultFetchPreload = 0;
        EXPECT_EQ(numAskedFor, runs * 4000);
    }
}

TEST_F(Fetches, Fail)
{
    for (const Format &format : formats) {
        SCOPED_TRACE(format.name);
        createFile(format);
        EXPECT_THAT(fetch(format, askFor(1, 0) + askFor(failingAmount, 1), 2),
                    testing::StartsWith("ERROR 77: a failure of the query"));
        EXPECT_THAT(fetch(format, askFor(1, 0) + askFor(strayAmount, 1), 2),
                    testing::StartsWith("ERROR 1413: a mistake of the query"));
        EXPECT_THAT(fetch(format, "99999999,0", 2), testing::StartsWith("ERROR 1409: CFilePartMap: file position"));
        // The parts are numbered 0 to 6, so a local position in part 7 names a part that does not
        // exist.
        EXPECT_THAT(fetch(format, std::to_string(LocalPositionFlag | 7ULL << 48) + ",0", 2),
                    testing::StartsWith("ERROR 1410"));
        limitOfRows = 2;
        // Exactly as many rows as the limit are still allowed; the third one below is what breaks
        // it.
        EXPECT_EQ(rowsOf(fetch(format, askFor(1, 0) + askFor(900, 1), 2)).size(), 2u);
        EXPECT_THAT(fetch(format, askFor(1, 0) + askFor(900, 1) + askFor(400, 1), 2),
                    testing::HasSubstr("Row limit exceeded"));
        limitOfRows = NoLimit64;
        fileName = "a::missing";
        // A missing file that is optional counts as empty, whether its name is known beforehand or
        // only at run time.
        fetchFlags = FFdatafileoptional;
        EXPECT_EQ(fetch(format, askFor(0, 0) + askFor(1, 1), 2), "");
        EXPECT_EQ(fetch(format, askFor(0, 0) + askFor(1, 1), 2, true), "");
        fileName = "a::file";
        fetchFlags = 0;
    }
    createFile(formats[0]);
    // Position 3 lies inside the length of record 0. With the low byte first, the four bytes from
    // there are 0, '0', 0, 0, a length of 12288, which is more than the whole part holds.
    EXPECT_THAT(fetch(formats[0], "3,0", 1), testing::HasSubstr("fetch 7 cannot read the record at position 3 of a"));
    createFile(formats[2]);
    // Position 3 falls on the "w" of the first "<Row>", so what follows is not the start of an
    // element.
    EXPECT_THAT(fetch(formats[2], "3,0", 1), testing::StartsWith("ERROR 1430: XML parse error at position 3"));
}

} // namespace
