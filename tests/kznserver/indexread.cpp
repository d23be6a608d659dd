/*
 * Runs index-reading activities over one index of made-up people and compares the text of the
 * result with what a plain loop over the same people gives. A test puts a query into a global,
 * which the helpers read while the graph runs, so runs must not overlap. The fixture writes the
 * index as one file or as several sub files, starts agents, builds a small graph around the read
 * and returns its outcome as text. The whole suite is repeated for a table of ways to read, which
 * differ in parts, channels, row format and where the reading is done. Expected rows come from the
 * same formula that fills the index, so a change there alters both sides and also the numbers
 * written out in the tests.
 */
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/activities/project.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/agents.h"
#include "tests/kit/graph.h"
#include "tests/kit/helpers.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"

#include <map>
#include <set>
#include <sstream>

// Reads of indexes in all the ways that they can take, against a plain loop over the same rows.

namespace {

bool hasFixedRows = false; // the index, whose reader then returns many rows at once

IOutputMetaData *personMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id; string name"));
    return meta.get();
}

// A person before being written as a key. Within a city the ids are 25 apart, beginning with the
// number of the city: i = 134 gives city 3 and id 14 * 25 + 3 = 353.
struct Person
{
    unsigned city, id, age;
};
/// In the order of the keys; the ids alone have another.
Person personAt(unsigned i) { return {i / 40, i % 40 * 25 + i / 40, i * 7 % 90}; }
// 25 cities of 40 people. As id % 25 is the city and id / 25 the place within it, the ids are
// exactly 0 to 999, each once. Tests that sort by id or count keys rely on this.
constexpr unsigned numPeople = 1000;

// Builds the index in memory with the given type of name, which decides whether its rows have a
// fixed size. The rows are made in ascending order of city and id, the order of the key fields.
TestIndex makePeople(const char *nameType)
{
    const std::string layout = "bigunsigned2 city; bigunsigned4 id; payload: unsigned4 age; " + std::string(nameType) +
                               " name; bigunsigned8 place @fileposition";
    Owned<IOutputMetaData> meta(createRecordMeta(layout.c_str()));
    std::vector<std::string> rows;
    for (unsigned i = 0; i < numPeople; ++i) {
        MemoryBuffer row;
        RtlBufferRowBuilder builder(row);
        Person person = personAt(i);
        // The values must follow the order of the fields in the layout. Readers below use the same
        // positions: 0 for the city, 1 for the id, 2 for the age and 3 for the name.
        builder.finish(RtlRowWriter(builder, *meta->queryTypeInfo())
                           .put(person.city)
                           .put(person.id)
                           .put(person.age)
                           .put("n" + std::to_string(person.id))
                           .put(i)
                           .finish());
        rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
    }
    return TestIndex(layout.c_str(), rows);
}
const TestIndex &people()
{
    // Both forms are built at the first call and then kept. The longest name, "n999", has four
    // characters and so fits into string5 uncut.
    static const TestIndex index(makePeople("string")), ofFixedRows(makePeople("string5"));
    return hasFixedRows ? ofFixedRows : index;
}

struct Wanted // what a query asks for
{
    // Conditions on fields of the index, given to the engine as field filters. They can name the
    // age too, although it is payload.
    std::vector<const char *> filter = {}; // in field order
    // Checked by the helpers row by row and not given as a filter, so rows that it rejects have
    // still been found by their keys. 0 lets everybody through.
    unsigned minAge = 0;
    uint64_t rowLimit = NoLimit64, keyedLimit = NoLimit64, chooseN = NoChooseLimit;
    unsigned flags = 0;
    bool canMatchAny = true;
};
// Set at the start of a run. The helpers look here at each call rather than keep a copy, so it has
// to stay unchanged until the graph has ended.
Wanted wanted; // by the helpers that are made

// Takes a row in the layout of the index, not one that a transform has made. The field is found
// through the type information, as the two forms of the index differ in their rows.
unsigned ageOf(const void *row) { return unsigned(RtlDynRow(*people().meta->queryTypeInfo(), row).getUInt(2)); }
unsigned cityOf(const void *row) { return unsigned(RtlDynRow(*people().meta->queryTypeInfo(), row).getUInt(0)); }

// What the helpers for all kinds of index activity share: the file, its layout and the filters of
// the current query. The base class is a parameter because each kind has its own interface.
template <class Arg> struct Reads : CVundArgOf<Arg>
{
    using CVundArgOf<Arg>::CVundArgOf;
    unsigned getFlags() override { return VIRnewfilters | wanted.flags; }
    char *getFileName() override { return rtlCopyText("people"); }
    IOutputMetaData *queryDiskRecordSize() override { return people().meta.get(); }
    bool canMatchAny() override { return wanted.canMatchAny; }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        for (const char *condition : wanted.filter)
            filters->append(FFnone, createFieldFilter(*people().meta->queryTypeInfo(), condition));
    }
};
// Adds the limits. The two errors have different numbers, so the text of an outcome shows which
// limit was passed.
template <class Arg> struct LimitedReads : Reads<Arg>
{
    using Reads<Arg>::Reads;
    uint64_t getRowLimit() override { return wanted.rowLimit; }
    uint64_t getKeyedLimit() override { return wanted.keyedLimit; }
    uint64_t getChooseNLimit() override { return wanted.chooseN; }
    void onLimitExceeded() override { throwError(1, "too many rows"); }
    void onKeyedLimitExceeded() override { throwError(2, "too many keys"); }
};
size32_t writePerson(ARowBuilder &out, uint64_t id, std::string_view name)
{
    return RtlRowWriter(out, *personMeta()->queryTypeInfo()).put(id).put(name).finish();
}

// Turns one key into one person, with the age test apart in canMatch. The rows made for a passed
// limit have id 0 and the name "rows" or "keys", so a test can tell them from each other and from
// "0,n0".
struct People : LimitedReads<IHVundIndexReadArg>
{
    People() : LimitedReads(personMeta()) {}
    bool canMatch(const void *row) override { return ageOf(row) >= wanted.minAge; }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        RtlDynRow key(*people().meta->queryTypeInfo(), row);
        return writePerson(out, key.getUInt(1), key.getText(3));
    }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }
    size32_t transformOnLimitExceeded(ARowBuilder &out) override { return writePerson(out, 0, "rows"); }
    size32_t transformOnKeyedLimitExceeded(ARowBuilder &out) override { return writePerson(out, 0, "keys"); }
};

/// Each person `age % 3` times.
struct Copies : LimitedReads<IHVundIndexNormalizeArg>
{
    Copies() : LimitedReads(personMeta()) {}
    bool first(const void *row) override
    {
        // The id is kept because transform gets no source row; it writes as many copies of this id
        // as the engine steps through.
        id = RtlDynRow(*people().meta->queryTypeInfo(), row).getUInt(1);
        left = ageOf(row) % 3;
        // False when there is nothing to copy. The person with id 25 has age 7 and gives one row,
        // the one with id 50 has age 14 and gives two, and id 0 with age 0 gives none.
        return left;
    }
    // Relies on first having returned true: with left at 0 the unsigned value would wrap around
    // and rows would go on.
    bool next() override { return --left; }
    size32_t transform(ARowBuilder &out) override { return writePerson(out, id, "c"); }
    uint64_t id;
    unsigned left;
};

IOutputMetaData *numberMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned8 number"));
    return meta.get();
}
struct Count : LimitedReads<IHVundIndexCountArg>
{
    Count() : LimitedReads(numberMeta()) {}
    // Without a minimum age there is no filter on single rows, so keys can be counted without a
    // look at their age.
    bool hasFilter() override { return wanted.minAge; }
    uint64_t numValid(const void *row) override { return ageOf(row) >= wanted.minAge; }
};
struct SumOfAges : Reads<IHVundIndexAggregateArg>
{
    SumOfAges() : Reads(numberMeta()) {}
    struct Sum
    {
        // Must agree with the single unsigned8 of numberMeta, since the bytes of the row are used
        // as this struct. The sizes returned below are the 8 bytes of this field.
        uint64_t ages;
    } __attribute__((packed)); // rows may stand anywhere in a reply
    static Sum &sum(ARowBuilder &out) { return *reinterpret_cast<Sum *>(out.row()); }
    size32_t clearAggregate(ARowBuilder &out) override
    {
        sum(out).ages = 0;
        return 8;
    }
    void processRow(ARowBuilder &out, const void *row) override { sum(out).ages += ageOf(row); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        // A partial result has the same layout as the final one, so sums from several places are
        // simply added.
        sum(out).ages += static_cast<const Sum *>(partial)->ages;
        return 8;
    }
};

/// People by city.
struct Cities : Reads<IHVundIndexGroupAggregateArg>
{
    struct City
    {
        // Mirrors the layout in cityMeta byte for byte; the two have to be changed together.
        uint32_t number, people;
    } __attribute__((packed));
    static IOutputMetaData *cityMeta()
    {
        static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 city; unsigned4 people"));
        return meta.get();
    }
    Cities() : Reads(cityMeta()) {}
    static City &city(ARowBuilder &out) { return *reinterpret_cast<City *>(out.row()); }
    unsigned getNumGroupFields() override { return 1; }
    void addToGroupCount(ARowBuilder &group, uint64_t more) override { city(group).people += uint32_t(more); }
    size32_t clearAggregate(ARowBuilder &out) override
    {
        // The count has to begin at zero, since processNext reads the old count before it writes
        // the new one.
        city(out) = {};
        return sizeof(City);
    }
    size32_t processNext(ARowBuilder &out, const void *row) override
    {
        // Sets the city again for each row, which changes nothing within a group, and counts one
        // more person.
        city(out) = {cityOf(row), city(out).people + 1};
        return sizeof(City);
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        // Both sides are groups of one city, so only the people are added and the number stays.
        city(out).people += static_cast<const City *>(partial)->people;
        return sizeof(City);
    }
    // Gives the order by city for two keys (0), two groups (1) or a key against a group (2). The
    // last needs both layouts, because the city is a big-endian number of two bytes in a key and a
    // native one of four bytes in a group.
    static RtlFieldOrder &order(unsigned which)
    {
        static RtlFieldOrder ofKeys(people().meta->queryRecordAccessor(true), "city"),
            ofGroups(cityMeta()->queryRecordAccessor(true), "city"),
            ofBoth(people().meta->queryRecordAccessor(true), "city", cityMeta()->queryRecordAccessor(true), "city");
        return which == 0 ? ofKeys : which == 1 ? ofGroups : ofBoth;
    }
    IHash *queryHash() override { return &order(0); }
    IHash *queryGroupHash() override { return &order(1); }
    ICompare *queryGroupCompare() override { return &order(1); }
    ICompare *queryRowGroupCompare() override { return &order(2); }
};

// Reads the id from the start of an output row. It copies the bytes, as the row need not be
// aligned, and it works for a Seek too, which begins with the same field.
unsigned idOf(const void *person)
{
    uint32_t id;
    memcpy(&id, person, sizeof(id));
    return id;
}

/// Can be sought by id.
struct SteppedPeople : People
{
    ISteppingMeta *queryRawSteppingMeta() override
    {
        static RtlSteppingMeta byId(*people().meta->queryTypeInfo(), "id");
        return &byId;
    }
    ISteppingMeta *queryProjectedSteppingMeta() override
    {
        static RtlSteppingMeta byId(*personMeta()->queryTypeInfo(), "id");
        return &byId;
    }
    size32_t mapOutputToInput(ARowBuilder &out, const void *row, unsigned) override
    {
        // Keys hold the id as a big-endian number, so the native one is turned round: 353, or
        // 0x161, becomes the bytes 00 00 01 61.
        const uint32_t id = __builtin_bswap32(idOf(row));
        // The id stands behind the two bytes of the city. The result of 6 covers both, though the
        // bytes of the city are left as they were.
        constexpr unsigned offset = 2;
        memcpy(out.row() + offset, &id, sizeof(id));
        return offset + sizeof(id);
    }
    // The age test moves from here into transform, which returns 0 for a person who is too young.
    // This makes rows fall out only when they are transformed, while unfilteredTransform makes a
    // row for those as well.
    bool canMatch(const void *) override { return true; }
    bool transformMayFilter() override { return true; }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return ageOf(row) >= wanted.minAge ? People::transform(out, row) : 0;
    }
    size32_t unfilteredTransform(ARowBuilder &out, const void *row) override { return People::transform(out, row); }
};

// Has no factor in common with 25, so neighbouring sought ids lie in different cities: 31 is in
// city 6 and 62 in city 12. A seek therefore has to find its way across the order of the keys.
constexpr unsigned stride = 31;
/// Returns the rows with every 31st id, as a join does that has these ids on its other side.
class Seeker : public CQuirnServerActivity, private IMultipleStepSeekInfo
{
public:
    Seeker(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager,
           unsigned flags, bool isAhead, bool beginsPlainly)
        : CQuirnServerActivity(ctx, factory, probeManager), extra(flags, isAhead ? this : nullptr),
          beginsPlainly(beginsPlainly)
    {
    }
    // Walks through the places 0, 31, 62 and so on and asks its input for a row at or behind each.
    // A row behind the place is held over: if 95 comes for 62, it is still held at 93, and no new
    // seek is made if it was a match.
    const void *nextRow() override
    {
        if (beginsPlainly && !place && !held)
            held.take(inputStream->nextRow());
        for (; place < numPeople; place += stride) {
            const Seek seek{place, 0};
            // Asks again while there is no row, the row lies before the place, or it was only a
            // mismatch. A mismatch at the place itself does not settle it, as the next row may be
            // a real one.
            while (!atEnd && (!held || idOf(held.get()) < place || !isMatch)) {
                // Set before each call because the input changes it through the reference when the
                // row is not a full match.
                isMatch = true;
                held.take(inputStream->nextRowGE(&seek, 1, isMatch, extra));
                atEnd = !held;
                // The place has been passed, so no row for it can follow in order of ids. Without
                // this a mismatch further on would keep the loop asking for the same place.
                if (held && idOf(held.get()) > place)
                    break;
            }
            if (held && isMatch && idOf(held.get()) == place) {
                // Moves on first, as the return leaves the loop before its own step; otherwise the
                // next call would seek the same id again. The caller then owns the row.
                place += stride;
                return held.detach();
            }
        }
        return nullptr;
    }

protected:
    void doStart(unsigned size, const byte *extract, bool paused) override
    {
        CQuirnServerActivity::doStart(size, extract, paused);
        // Checked after the start of the base class. An input that cannot be stepped fails the
        // test here rather than at its first seek.
        REQUIRE(input->querySteppingMeta());
        place = 0;
        atEnd = false;
        held.clear();
    }

private:
    // Has the layout of an output row with an empty name: the id, then a length of 0 with no
    // characters behind it. This lets it be passed wherever a row to seek is expected.
    struct Seek // a person without a name
    {
        uint32_t id, length;
    };
    // Lists the places that will follow a seek. From 930 with a maximum of 5 it gives 961 and 992;
    // the next would be 1023, beyond the last person, so the list is complete. Filling it anew
    // invalidates pointers that querySeek gave before.
    void ensureFilled(const void *seek, unsigned, unsigned maximum) override
    {
        ahead.clear();
        unsigned id = idOf(seek) + stride;
        for (; id < numPeople && ahead.size() < maximum; id += stride)
            ahead.push_back({id, 0});
        isAll = id >= numPeople;
    }
    bool isComplete() const override { return isAll; }
    unsigned ordinality() const override { return unsigned(ahead.size()); }
    const void *querySeek(unsigned i) const override { return &ahead[i]; }

    const SmartStepExtra extra;
    const bool beginsPlainly; // as joins do, that look at the first row of each side
    unsigned place = 0;
    bool isMatch = true, atEnd = false;
    quirnmem::OwnedRow held;
    std::vector<Seek> ahead;
    bool isAll = false;
};

struct Page : CVundArgOf<IHVundFirstNArg>
{
    Page(uint64_t skip, uint64_t limit) : CVundArgOf(personMeta()), skip(skip), limit(limit) {}
    uint64_t getSkip() override { return skip; }
    uint64_t getLimit() override { return limit; }
    const uint64_t skip, limit;
};

struct Way // to read an index
{
    const char *name;
    unsigned numParts, numChannels;
    // Fields in turn: whether the file is named only at run time, whether even a local file has to
    // go through agents, which form of the index is used, and whether the file is written as a
    // small one.
    bool isDynamic, throughAgents, hasFixedRows = false, isSmall = false;
};
constexpr Way ways[] = {
    {"inProcess", 1, 1, false, false},
    {"inProcessOfFixedRows", 1, 1, false, false, true},
    {"inProcessNamedByRun", 1, 1, true, false},
    {"onePartOfAgent", 1, 1, false, true},
    {"oneChannel", 7, 1, false, false},
    {"twoChannels", 7, 2, false, false},
    {"sevenChannels", 7, 7, false, false},
    {"channelsNamedByRun", 7, 2, true, false},
    {"smallAndHere", 7, 2, false, false, false, true},
};

struct SortPeople : CVundArgOf<IHVundSortArg>
{
    SortPeople() : CVundArgOf(personMeta()) {}
    ICompare *queryRowCompare() override { return &order; }
    RtlFieldOrder order{*personMeta()->queryTypeInfo(), "id"};
};

class IndexReads : public NodeTest, public testing::WithParamInterface<Way>
{
protected:
    // Chooses the form of the index for the whole test; it has to be set before people() is first
    // asked, as layouts and files both come from there.
    IndexReads() { hasFixedRows = GetParam().hasFixedRows; }
    // Runs one query and returns its rows or its error as text. Activity 7 reads and 9 writes the
    // result; 8 is either a page or the seeker, so a test sets only one of them. A sort, as
    // activity 6, is put in only together with a page.
    template <class Helper> std::string run(VundActivityKind kind, const Wanted &now = {})
    {
        // Has to come before the agents and the graph, whose helpers take their answers from it.
        wanted = now;
        const Way &way = GetParam();
        numChannels = way.numChannels;
        // Stored under the name that the helpers return. Without it the package has no such file,
        // which is how a missing file is tested.
        if (hasFile)
            package.files["people"].take(writePeople(way.numParts).detach());
        // Declared before the graph so that it is destroyed after it; the agents outlive the reads
        // that ask them.
        LocalAgents agents(kind, make<Helper>, package, way.isDynamic, way.numChannels);
        std::string activities = "<Activity id='7' kind='" + std::to_string(kind) + "'/>";
        // A page with a limit of 0 counts as no page at all.
        if (page.second)
            activities += std::string(isSorted ? "<Activity id='6' kind='sort' in='7'/>" : "") +
                          "<Activity id='8' kind='firstn' in='" + (isSorted ? "6" : "7") +
                          "'/><Activity id='9' kind='workunitwrite' in='8'/>";
        else
            activities += seeker
                              ? "<Activity id='8' kind='filter' in='7'/><Activity id='9' kind='workunitwrite' in='8'/>"
                              : "<Activity id='9' kind='workunitwrite' in='7'/>";
        TestGraph graph(activities.c_str());
        graph.helper(7, make<Helper>).files(package, way.isDynamic);
        if (seeker)
            graph.activity(8, seeker).helper(8, [] { return new CVundArgOf<IHVundArg>(personMeta()); });
        if (page.second)
            graph.helper(8, [this] { return new Page(page.first, page.second); });
        if (isSorted)
            graph.helper(6, [] { return new SortPeople; });
        graph.options().disableLocalOptimizations = way.throughAgents;
        const std::string result = graph.run();
        statistics = graph.statistics();
        // Cuts off the part of an error that names the activity, which differs between the ways. A
        // text without it is returned whole.
        return result.substr(0, result.find(" (in ")); // who failed
    }
    std::string seek(const Wanted &now, unsigned flags, bool isAhead, bool beginsPlainly = false)
    {
        // Stays set after the run, so a later read in the same test would also go through the
        // seeker. Tests that need both read first.
        seeker = [=](auto *ctx, auto *factory, auto *probes) {
            return new Seeker(ctx, factory, probes, flags, isAhead, beginsPlainly);
        };
        return run<SteppedPeople>(VAKindexread, now);
    }
    std::string read(const Wanted &now = {}) { return run<People>(VAKindexread, now); }
    Owned<IResolvedFile> writePeople(unsigned numParts) const
    {
        // The plain case is a single file. Otherwise a file named "everybody" is put together from
        // equal copies, so each row comes once for each sub file that holds people.
        if (numSubFiles == 1 && !hasOtherLayout && !hasWholeFile)
            return people().write(directory, numParts, GetParam().isSmall);
        Owned<IResolvedFileCreator> all(createResolvedFile("everybody", nullptr, true));
        for (unsigned i = 0; i < numSubFiles; ++i)
            all->addSubFile(people().write(directory, numParts, GetParam().isSmall).get());
        if (hasWholeFile)
            all->addSubFile(people().write(directory, 1, GetParam().isSmall).get());
        // Has name and age the other way round and no rows, so it changes what can be done with
        // the whole file but not which rows it gives.
        if (hasOtherLayout)
            all->addSubFile(TestIndex("bigunsigned2 city; bigunsigned4 id; payload: string5 name; unsigned4 age; "
                                      "bigunsigned8 place @fileposition",
                                      {})
                                .write(directory)
                                .get());
        return all;
    }
    // The plain loop that reads are compared with. It goes in the order of the keys, so it fits a
    // read whose rows keep that order, not a seek by id across cities.
    static std::string expect(const std::function<bool(const Person &)> &isWanted)
    {
        std::string rows;
        for (unsigned i = 0; i < numPeople; ++i)
            if (Person person = personAt(i); isWanted(person))
                rows += (rows.empty() ? "" : "; ") + std::to_string(person.id) + ",n" + std::to_string(person.id);
        return rows;
    }

    TestPackage package;
    std::string statistics; // of the last run
    bool hasFile = true;
    unsigned numSubFiles = 1;
    bool hasOtherLayout = false; // one more sub file
    bool hasWholeFile = false;   // one more, of one part
    // One of them stands between the read and the result, when set.
    ActivityMaker seeker;
    std::pair<uint64_t, uint64_t> page{0, 0}; // rows before it, and on it
    bool isSorted = false;                    // what the page is of
};
INSTANTIATE_TEST_SUITE_P(Ways, IndexReads, testing::ValuesIn(ways),
                         [](const auto &way) { return std::string(way.param.name); });

bool isAnybody(const Person &) { return true; }

TEST_P(IndexReads, Find)
{
    EXPECT_EQ(read({{"city=3", "id=353"}}), "353,n353");
    // An id that exists, but in city 4: 354 is 14 * 25 + 4.
    EXPECT_EQ(read({{"city=3", "id=354"}}), "");
    EXPECT_EQ(read({{"id=30..300"}, 50}),
              expect([](const Person &p) { return p.id >= 30 && p.id <= 300 && p.age >= 50; }));
    EXPECT_EQ(read({{"city=2,5", "age=..10"}}),
              expect([](const Person &p) { return (p.city == 2 || p.city == 5) && p.age <= 10; }));
    EXPECT_EQ(read(), expect(isAnybody));
    EXPECT_EQ(read({.canMatchAny = false}), "");
}

TEST_P(IndexReads, PassOverRowsBeforeAPage)
{
    // Both cases leave minAge at 0 and filter through the index alone, so People makes one row for
    // each key found.
    const Wanted cities{{"city=2,5,7"}}, young{{"city=2..7", "age=..30"}};
    const std::string ofCities = expect([](const Person &p) { return p.city == 2 || p.city == 5 || p.city == 7; });
    const std::string ofYoung = expect([](const Person &p) { return p.city >= 2 && p.city <= 7 && p.age <= 30; });
    auto rowsOf = [](const std::string &all) {
        std::vector<std::string> rows;
        // At the last row find gives npos, which min brings back to the size; adding 2 then ends
        // the loop.
        for (size_t at = 0; at < all.size(); at = std::min(all.size(), all.find("; ", at)) + 2)
            rows.push_back(all.substr(at, all.find("; ", at) - at));
        return rows;
    };
    auto read = [&](Wanted now, unsigned skip, unsigned limit) {
        page = {skip, limit};
        now.flags |= VIRkeepsrows;
        return this->read(now);
    };
    for (const auto &[now, all] : {std::pair(cities, ofCities), std::pair(young, ofYoung)}) {
        const std::vector<std::string> rows = rowsOf(all);
        // The three cities have 120 rows, so the skips try the first page, one just beyond a city
        // of 40, the last row alone, the very end and far beyond it.
        for (unsigned skip : {1u, 41u, unsigned(rows.size()) - 1, unsigned(rows.size()), 500u}) {
            std::string expected;
            for (unsigned i = skip; i < std::min<size_t>(skip + 3, rows.size()); ++i)
                expected += (expected.empty() ? "" : "; ") + rows[i];
            EXPECT_EQ(read(now, skip, 3), expected) << skip;
        }
    }
    const Wanted none{{"city=99"}};
    EXPECT_EQ(read(none, 5, 3), "");
    Wanted limited = cities;
    limited.rowLimit = 50;
    // The rows passed over count for the limit: row 61 is beyond 50, while a skip of 49 needs just
    // the 50th and succeeds.
    EXPECT_EQ(read(limited, 60, 1), "ERROR 1: too many rows");
    EXPECT_EQ(read(limited, 49, 1), rowsOf(ofCities)[49]);
    limited = cities;
    limited.keyedLimit = 50;
    EXPECT_EQ(read(limited, 60, 1), "ERROR 2: too many keys");
    limited = cities;
    limited.chooseN = 50;
    // Only 50 rows are chosen, so a page of three after 49 gets one row, and a page after 60 gets
    // none.
    EXPECT_EQ(read(limited, 49, 3), rowsOf(ofCities)[49]);
    EXPECT_EQ(read(limited, 60, 3), "");
}

TEST_P(IndexReads, PassOverSubFilesBeforeAPage)
{
    numSubFiles = 3;
    constexpr unsigned inEach = 40;
    // Each sub file has 40 rows of city 1. A skip of 39 takes the last row of the first file and
    // two of the second, 85 begins within the third, 119 leaves one row and 120 none.
    for (unsigned skip : {39u, 40u, 41u, 85u, 119u, 120u}) {
        std::string expected;
        for (unsigned i = skip; i < std::min(skip + 3, numSubFiles * inEach); ++i) {
            const std::string id = std::to_string(personAt(inEach + i % inEach).id);
            expected += (i > skip ? "; " : "") + id + ",n" + id;
        }
        page = {skip, 3};
        EXPECT_EQ(read({.filter = {"city=1"}, .flags = VIRkeepsrows}), expected) << skip;
    }
}

TEST_P(IndexReads, LeaveOutWhatComesBehindAPageOfTheirSort)
{
    isSorted = true;
    // Sorted by id, the row at position n has id n, so a page of 3 after 40 is 40, 41 and 42. The
    // last two cases are a page that is cut short after one row and one that begins behind the
    // end.
    for (const auto &[skip, limit] : {std::pair(0u, 1u), {40u, 3u}, {120u, 30u}, {400u, 2u}, {999u, 9u}, {1000u, 1u}}) {
        page = {skip, limit};
        std::string expected;
        for (unsigned id = skip; id < std::min(skip + limit, numPeople); ++id)
            expected += (id == skip ? "" : "; ") + std::to_string(id) + ",n" + std::to_string(id);
        EXPECT_EQ(read(), expected) << skip;
    }
}

TEST_P(IndexReads, GoOnWhereAReplyEnded)
{
    const unsigned before = indexReadChunkSize;
    const uint64_t compressBefore = continuationCompressThreshold;
    for (unsigned chunk : {1, 200}) {
        // Small chunks split the rows over many replies. The result must be the same, and a limit
        // one below the 1000 rows must still be noticed although no single reply holds so many.
        indexReadChunkSize = chunk;
        continuationCompressThreshold = chunk; // all or some
        EXPECT_EQ(read(), expect(isAnybody));
        EXPECT_EQ(read({.rowLimit = 999}), "ERROR 1: too many rows");
    }
    // These are globals of the engine, so later tests would run with the small sizes if they were
    // not put back.
    indexReadChunkSize = before;
    continuationCompressThreshold = compressBefore;
}

TEST_P(IndexReads, KeepToTheirLimits)
{
    auto read = [&](Wanted now) {
        now.filter = {"city=1"}; // 40 rows
        return this->read(now);
    };
    const std::string all = expect([](const Person &p) { return p.city == 1; });
    EXPECT_EQ(read({.chooseN = 2}), "1,n1; 26,n26");
    EXPECT_EQ(read({.chooseN = 0}), "");
    // A limit may be reached but not passed: 40 rows are fine with 40 and too many with 39.
    EXPECT_EQ(read({.rowLimit = 40}), all);
    EXPECT_EQ(read({.rowLimit = 39}), "ERROR 1: too many rows");
    // A passed limit gives no rows at all with this flag, not the first 39; with the next one it
    // gives the single row made by the helper.
    EXPECT_EQ(read({.rowLimit = 39, .flags = VIRlimitskips}), "");
    EXPECT_EQ(read({.rowLimit = 40, .flags = VIRlimitskips}), all);
    EXPECT_EQ(read({.rowLimit = 39, .flags = VIRlimitcreates}), "0,rows");
    EXPECT_EQ(read({.keyedLimit = 39, .flags = VIRkeyedlimitcreates}), "0,keys");
    for (unsigned flags : {0u, unsigned(VIRcountkeyedlimit)}) {
        EXPECT_EQ(read({.keyedLimit = 40, .flags = flags}), all);
        EXPECT_EQ(read({.keyedLimit = 39, .flags = flags}), "ERROR 2: too many keys");
    }
}

TEST_P(IndexReads, EndWithTheRowsThatAreChosenBeforeALimit)
{
    // There are far more than three rows, yet no error may come, as the read ends with the third
    // chosen row and never gets to a fourth.
    const Wanted cases[] = {{.rowLimit = 3, .chooseN = 3},
                            {.rowLimit = 3, .chooseN = 3, .flags = VIRlimitcreates},
                            {.keyedLimit = 3, .chooseN = 3},
                            {.keyedLimit = 200, .chooseN = 3}}; // agents count so many beforehand
    for (const Wanted &now : cases) {
        EXPECT_EQ(read(now), "0,n0; 25,n25; 50,n50");
        EXPECT_EQ(run<Count>(VAKindexcount, now), "3");
    }
    EXPECT_EQ(run<Count>(VAKindexcount, {.minAge = 50, .rowLimit = 3, .chooseN = 3}), "3");
    // Here rows are copies and not keys: id 0 gives none, 25 gives one and 50 gives two, which
    // makes three.
    EXPECT_EQ(run<Copies>(VAKindexnormalize, {.rowLimit = 3, .chooseN = 3}), "25,c; 50,c; 50,c");
}

TEST_P(IndexReads, CountRowsAndNotPartsForALimit)
{
    // Makes two sub files, each with its own id 25 of one copy. Both rows must come: the limit of
    // 2 is met by rows and not used up by parts or files that have none.
    hasWholeFile = true;
    for (const Wanted &now : {Wanted{.filter = {"id=25"}, .rowLimit = 2}, Wanted{.filter = {"id=25"}, .chooseN = 2}})
        EXPECT_EQ(run<Copies>(VAKindexnormalize, now), "25,c; 25,c");
}

TEST_P(IndexReads, NeedAFileUnlessItIsOptional)
{
    hasFile = false;
    EXPECT_EQ(read({.flags = VIRoptional}), "");
    EXPECT_EQ(run<Count>(VAKindexcount, {.flags = VIRoptional}), "0");
}

TEST_P(IndexReads, Normalize)
{
    std::string all;
    unsigned numRows = 0;
    // As 90 is divisible by 3, age % 3 equals i % 3. City 1 thus gives 40 copies from its 40 keys,
    // some keys giving none and others two.
    for (unsigned i = 40; i < 80; ++i)
        for (unsigned copy = personAt(i).age % 3; copy--; ++numRows)
            all += (all.empty() ? "" : "; ") + std::to_string(personAt(i).id) + ",c";
    auto copy = [&](Wanted now) {
        now.filter = {"city=1"};
        return run<Copies>(VAKindexnormalize, now);
    };
    EXPECT_EQ(copy({}), all);
    // One less than the copies, so the limit on rows counts what transform makes, while the keyed
    // limit below counts the 40 keys.
    EXPECT_EQ(copy({.rowLimit = numRows - 1}), "ERROR 1: too many rows");
    EXPECT_EQ(copy({.keyedLimit = 40}), all);
    EXPECT_EQ(copy({.keyedLimit = 5}), "ERROR 2: too many keys");
    EXPECT_EQ(copy({.keyedLimit = 0}), all) << "0 is no limit";
    // Cuts the text before the third semicolon, which leaves the first three copies: 1 once and 26
    // twice.
    EXPECT_EQ(copy({.chooseN = 3}), all.substr(0, all.find(';', all.find(';', all.find(';') + 1) + 1)));
}

TEST_P(IndexReads, TakeAllSubFilesAsOne)
{
    numSubFiles = 2;
    const std::string once = expect([](const Person &p) { return p.city == 1; });
    EXPECT_EQ(read({{"city=1"}}), once + "; " + once);
    EXPECT_EQ(run<Count>(VAKindexcount), "2000");
    if (GetParam().numChannels > 1) // each counts its own keys
        return;
    const std::string tooMany = "ERROR 2: too many keys";
    for (uint64_t limit : {79, 80}) {
        // Few people are 80 or older, but the keyed limit counts keys before the age test. Two
        // files with 40 keys each make 80, so 79 is passed and 80 is not.
        const Wanted few{.filter = {"city=1"}, .minAge = 80, .keyedLimit = limit};
        EXPECT_EQ(read(few) == tooMany, limit < 80);
        EXPECT_EQ(run<Copies>(VAKindexnormalize, few) == tooMany, limit < 80);
        EXPECT_EQ(run<Count>(VAKindexcount, few) == tooMany, limit < 80);
    }
}

TEST_P(IndexReads, FindRowsOfOneChannelInManySubFilesByOneRequest)
{
    numSubFiles = 20;
    std::string all, city = expect([](const Person &p) { return p.city == 1; });
    for (unsigned i = 0; i < numSubFiles; ++i)
        all += (i ? "; " : "") + city;
    EXPECT_EQ(read({{"city=1"}}), all);
    const Way &way = GetParam();
    // A file of one part or a small one is read within the server, unless the way forces it
    // through agents. In that case no request is expected.
    const bool isOnAgents = way.throughAgents || (way.numParts > 1 && !way.isSmall);
    // The graph runs twice and the statistics add up both, so 2 stands for one request in each
    // run, however many sub files there are.
    const bool isOneForEachRun = statistics.find("NumAgentRequests=2\n") != std::string::npos; // there are two runs
    EXPECT_EQ(isOneForEachRun, isOnAgents) << statistics;
}

TEST_P(IndexReads, ReadSubFilesInTheirOrderWhereverTheyAre)
{
    numSubFiles = 2;
    hasWholeFile = true; // which the server itself reads
    const std::string once = expect(isAnybody);
    // Compares the order too: the rows of the whole file must come last, even when they are at
    // hand before the agents have replied.
    EXPECT_EQ(read(), once + "; " + once + "; " + once);
}

TEST_P(IndexReads, Count)
{
    unsigned old = 0, sum = 0;
    for (unsigned i = 0; i < numPeople; ++i) {
        old += personAt(i).age >= 50;
        sum += personAt(i).age;
    }
    auto count = [&](const Wanted &now) { return run<Count>(VAKindexcount, now); };
    EXPECT_EQ(count({}), "1000");
    // Up to 600 each of these cities has 24 ids, such as 3, 28 and so on to 578 for city 3; four
    // cities make 96.
    EXPECT_EQ(count({{"city=3..6", "id=..600"}}), "96");
    EXPECT_EQ(count({{"city=99"}}), "0");
    EXPECT_EQ(count({{}, 50}), std::to_string(old));
    EXPECT_EQ(count({.chooseN = 3}), "3");
    EXPECT_EQ(count({.rowLimit = 999}), "ERROR 1: too many rows");
    EXPECT_EQ(count({.rowLimit = 999, .flags = VIRlimitskips}), "0");
    // The row made in place of the others is itself counted, hence 1 and not 0.
    EXPECT_EQ(count({.rowLimit = 999, .flags = VIRlimitcreates}), "1");
    EXPECT_EQ(count({.keyedLimit = 999}), "ERROR 2: too many keys");
    EXPECT_EQ(run<SumOfAges>(VAKindexaggregate), std::to_string(sum));
    // With no rows to add up there is still one result, the value set by clearAggregate.
    EXPECT_EQ(run<SumOfAges>(VAKindexaggregate, {{"city=99"}}), "0");
}

TEST_P(IndexReads, Group)
{
    auto group = [&](VundActivityKind kind) {
        std::istringstream rows(run<Cities>(kind, {{"city=1..3", "id=..400"}}));
        std::set<std::string> sorted; // each channel brings its own when it can
        // Rows are split at the semicolons, and ws drops the blank before the next one so that
        // equal rows compare equal.
        for (std::string row; std::getline(rows >> std::ws, row, ';');)
            sorted.insert(row);
        return sorted;
    };
    // Up to 400 each city has 16 ids: for city 1 they run from 1 to 376. A city left in unmerged
    // parts would show smaller counts.
    EXPECT_THAT(group(VAKindexgroupaggregate), testing::ElementsAre("1,16", "2,16", "3,16"));
    EXPECT_THAT(group(VAKindexgroupcount), testing::ElementsAre("1,16", "2,16", "3,16"));
    // Only the number of groups is compared, as the count within a group has no meaning when just
    // its existence is asked for.
    EXPECT_EQ(group(VAKindexgroupexists).size(), 3u);
}

TEST_P(IndexReads, AreSought)
{
    // The people are visited city by city, while a seek returns them by id across cities; the map
    // brings them into that order.
    std::map<unsigned, std::string> found;
    for (unsigned i = 0; i < numPeople; ++i)
        if (Person p = personAt(i); p.city >= 2 && p.city <= 20 && p.age >= 30 && p.id % stride == 0)
            found[p.id] = std::to_string(p.id) + ",n" + std::to_string(p.id);
    std::string all;
    for (const auto &[id, text] : found)
        all += (all.empty() ? "" : "; ") + text;

    const unsigned chunkBefore = indexReadChunkSize;
    const unsigned smallest = GetParam().isDynamic ? chunkBefore : 100; // each request asks for the file
    // A set, so that the ways with a file named at run time, where both sizes are equal, do not
    // run everything twice.
    for (unsigned chunk : std::set{chunkBefore, smallest})
        for (unsigned flags : {0u, unsigned(SSEFreadAhead), unsigned(SSEFreturnMismatches),
                               SSEFreadAhead | SSEFreturnMismatches, SSEFreadAhead | SSEFonlyReturnFirstSeekMatch})
            for (bool isAhead : {false, true}) {
                indexReadChunkSize = chunk;
                SCOPED_TRACE(std::to_string(chunk) + " " + std::to_string(flags) + (isAhead ? " ahead" : ""));
                EXPECT_EQ(
                    seek({.filter = {"city=2..20"}, .minAge = 30, .flags = VIRunfilteredtransform}, flags, isAhead),
                    all);
            }
    indexReadChunkSize = chunkBefore;
    // 1000 / 31 + 1 = 33, for the ids 0 to 992.
    constexpr uint64_t most = numPeople / stride + 1; // rows that the seeks can make
    // The cities hold 760 people, so these limits are kept only if rows passed over by seeking do
    // not count.
    EXPECT_EQ(seek({.filter = {"city=2..20"}, .minAge = 30, .rowLimit = most, .keyedLimit = 4 * most}, 0, false), all);
    EXPECT_EQ(seek({.filter = {"city=2..20"}, .minAge = 30, .rowLimit = most}, 0, false, true), all);
    // With 16 the limit may or may not be passed, so no fixed outcome is given; looking ahead just
    // must not change it.
    for (uint64_t limit : {most / 2, most})
        EXPECT_EQ(seek({.filter = {"city=2..20"}, .minAge = 30, .rowLimit = limit}, SSEFreadAhead, true),
                  seek({.filter = {"city=2..20"}, .minAge = 30, .rowLimit = limit}, SSEFreadAhead, false))
            << "a limit of " << limit;
    EXPECT_EQ(seek({.filter = {"city=10"}, .flags = VIRunfilteredtransform}, SSEFreturnMismatches, false),
              expect([](const Person &p) { return p.city == 10 && p.id % stride == 0; }));
}

TEST_P(IndexReads, AreSoughtOnlyInFilesOfOneLayout)
{
    hasOtherLayout = true;
    // A plain read copes with both layouts. It comes before the seek, which leaves the seeker set.
    EXPECT_EQ(read({{"city=1"}}), expect([](const Person &p) { return p.city == 1; }));
    EXPECT_THAT(seek({.flags = VIRunfilteredtransform}, 0, false),
                testing::StartsWith("ERROR 1417: Mixture of layout translation is not available"));
}

} // namespace
